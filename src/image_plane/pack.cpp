// Packing: several planes, element by element, into one.
#include <algorithm>

#include "image_plane/bands.h"
#include "image_plane/checks.h"
#include "image_plane/interleave.h"
#include "zox/image/plane_sizes.h"
#include "zox/mem.h"
#include "zox/memory/align.h"
#include "zox/plane_kernels.h"

namespace zox::plane {
namespace {

// Borrowed pointers for one call, handed by reference through the checks and into each band. One
// descriptor serves all input planes, so they share width, stride and element size. Entries of
// `in` may be null at the tail and are then packed as zeros.
struct image_plane_pack_params_t {
  const image_plane_desc_t* in_desc;
  const void* const* in;
  uint32_t num_planes;
  const image_plane_desc_t* out_desc;
  void* out;
};

constexpr size_t kBlock = 512;                          // columns at a time
// Has to cover the largest block: 512 columns of 2 bytes are 1024 bytes. PackRow points each block
// of a missing plane at the start of this array, so it need not be as long as a row.
alignas(64) constexpr uint8_t kZeros[kBlock * 2] = {};  // a block of a missing plane

// One loop over more than 8 planes is not vectorised: those are first joined in fours.
template <size_t kPlanes, size_t kBytes>
SEBU_CLONES void PackRow(const image_plane_pack_params_t& request, size_t y) {
  // Keeps the output of a block within 8192 bytes, which also bounds `fours` on the stack: 32
  // planes of 2 bytes give 8192 / 64 = 128 columns, while 8 planes of 2 bytes still get the full
  // 512.
  constexpr size_t kColumns = std::min(kBlock, 8192 / (kPlanes * kBytes));
  const size_t width = request.in_desc->width, row_start = y * request.in_desc->stride;
  for (size_t x = 0; x < width; x += kColumns) {
    const size_t count = std::min(kColumns, width - x);
    const void* rows[kPlanes];
    for (size_t k = 0; k < kPlanes; ++k) {
      rows[k] = request.in[k] ? static_cast<const uint8_t*>(request.in[k]) + row_start + x * kBytes : kZeros;
    }
    // Each input column becomes kPlanes elements: at column 512, three planes of 1 byte continue
    // at byte 1536 of the output row.
    void* const out = static_cast<uint8_t*>(request.out) + y * request.out_desc->stride + x * kPlanes * kBytes;
    if constexpr (kPlanes <= 8) {
      Interleave<kPlanes, kBytes>(rows, out, count);
    } else {
      alignas(64) uint8_t fours[kPlanes / 4][kColumns * 4 * kBytes];
      for (size_t k = 0; k < kPlanes / 4; ++k) {
        Interleave<4, kBytes>(rows + 4 * k, fours[k], count);
        // Slot k lies at or before 4 * k, so this overwrites only pointers that have been read;
        // the next join starts at 4 * k + 4.
        rows[k] = fours[k];
      }
      // Four neighbouring planes now move as one unit, which keeps the plane order: 16 planes of 2
      // bytes are 4 streams of 8-byte units here.
      Interleave<kPlanes / 4, 4 * kBytes>(rows, out, count);
    }
  }
}

struct Packer {
  uint32_t num_planes;
  void (*row[2])(const image_plane_pack_params_t&, size_t y);  // for elements of 1 and of 2 bytes
};

template <size_t kPlanes>
constexpr Packer kPacker = {kPlanes, {PackRow<kPlanes, 1>, PackRow<kPlanes, 2>}};
constexpr Packer kPackers[] = {kPacker<1>, kPacker<2>, kPacker<3>, kPacker<4>, kPacker<8>, kPacker<16>, kPacker<32>};

// Null for a count outside the table, 0 included, so Pack has to deal with zero planes before it
// uses the result.
const Packer* FindPacker(uint32_t num_planes) {
  for (const Packer& packer : kPackers) {
    if (packer.num_planes == num_planes) return &packer;
  }
  return nullptr;
}

// Multiplied in 64 bits, so that a large width cannot wrap before the size is tested or saturated.
uint64_t ScratchBytes(uint32_t width, uint32_t bpp) { return AlignUp(uint64_t{width} * bpp, sebu::kVectorBytes); }

// Callers know the scratch as a row of zeros, which is allocated when they give none. Packing does without that row,
// but answers as if it had one, and clears the scratch that it is given.
bool CheckScratchInfo(const image_plane_desc_t* in_desc, const image_plane_scratch_info_t* scratch) {
  // Check calls this ahead of CheckDescs, so the descriptor must be tested here before its width
  // is read.
  if (in_desc == nullptr) return ZOX_FAIL_AS("Init", false, "%s: Received NULL input plane desc.\n");
  const uint64_t bytes = ScratchBytes(in_desc->width, in_desc->bpp_num);
  // A size of zero fails here too, so a picture of width 0 is accepted only when the caller brings
  // scratch.
  if (scratch == nullptr) {
    return (bytes != 0 && FitsU32(bytes)) ||
           ZOX_FAIL_AS("Init", false, "%s: Failed to allocate memory for shared scratch.\n");
  }
  if (!IsPointerAligned(scratch->ptr, sebu::kVectorBytes)) {
    return ZOX_FAIL(false, "%s: Scratch memory is improperly aligned.\n");
  }
  if (!CheckScratch(scratch, bytes, __func__)) return false;
  // This happens before the plane count, the descriptors and the plane pointers are checked: a
  // call that fails on those has still cleared its scratch.
  zox_opt_memset(scratch->ptr, 0, bytes);
  return true;
}

bool CheckDescs(const image_plane_pack_params_t& request) {
  for (const image_plane_desc_t* desc : {request.in_desc, request.out_desc}) {
    // Without the max, a bpp of 0 would wrap to a mask of all ones.
    if (!CheckDesc(desc) || !CheckStride(*desc, std::max(desc->bpp_num, 1u) - 1)) return false;
  }
  constexpr char kName[] = "check_valid_in_out_plane_desc";
  const image_plane_desc_t &in = *request.in_desc, &out = *request.out_desc;
  // An output row holds exactly one row of each input plane: four planes with rows of 200 bytes
  // need an output row of 800.
  const uint64_t row_bytes = CappedProduct(RowBytes(in), request.num_planes);
  if (!FitsU32(row_bytes) || row_bytes != RowBytes(out)) {
    return ZOX_FAIL_AS(kName, false, "%s: Invalid output plane byte width\n");
  }
  return in.height == out.height ||
         ZOX_FAIL_AS(kName, false, "%s: Received mismatching plane heights in: %lu, out: %lu\n", in.height, out.height);
}

bool check_valid_plane_ptrs(const image_plane_pack_params_t& request) {
  if (!CheckPresent(__func__, request.in)) return false;
  // Missing planes may only follow the given ones. With {a, b, null, null} two planes are given;
  // {a, null, c, null} stops at one and is refused for index 2.
  const uint32_t given = std::find(request.in, request.in + request.num_planes, nullptr) - request.in;
  for (uint32_t i = given; i < request.num_planes; ++i) {
    if (request.in[i] != nullptr) return ZOX_FAIL(false, "%s: Received non NULL plane ptr in index %d", i);
  }
  const uint32_t mask = request.in_desc->bpp_num - 1;
  return CheckPlanes(__func__, request.in, given, mask) && CheckPlanes(__func__, &request.out, 1, mask);
}

bool Check(const image_plane_pack_params_t& request, const image_plane_scratch_info_t* scratch,
           const image_plane_thread_info_t* threads) {
  if (!CheckScratchInfo(request.in_desc, scratch)) return false;
  if (!image_plane_pack_query_num_planes_supported(request.num_planes)) {
    return ZOX_FAIL_AS("check_valid_num_planes", false, "%s: Invalid number of planes: %lu\n", request.num_planes);
  }
  return CheckDescs(request) && check_valid_plane_ptrs(request) && CheckThreadInfo(threads);
}

int32_t Pack(const image_plane_pack_params_t& request, const image_plane_thread_info_t* threads) {
  if (!CheckGroupReady("pack_sebu_mt", threads)) return ZOX_FAILED;
  const image_plane_desc_t& in = *request.in_desc;
  // Empty work succeeds before the bpp is looked at. Zero planes must leave here, since FindPacker
  // would return null for them.
  if (in.width == 0 || in.height == 0 || request.num_planes == 0) return ZOX_OK;
  if (!image_plane_pack_query_bpp_in_supported(in.bpp_num)) {
    return ZOX_FAIL_AS("pack_sebu_range", ZOX_FAILED, "%s: Unable to resolve pack fptr\n");
  }
  const auto pack_row = FindPacker(request.num_planes)->row[in.bpp_num - 1];
  // A row of output depends only on the same row of the inputs, so bands can run in any order.
  RunBands(threads, kMaxBands, in.height, RowBytes(*request.out_desc) * in.height, [&](Band band) {
    for (uint32_t y = band.first_row; y < band.end_row; ++y) pack_row(request, y);
  });
  return ZOX_OK;
}

}  // namespace
}  // namespace zox::plane

using namespace zox::plane;

// Zero planes count as supported: the call is then valid and packs nothing.
uint32_t image_plane_pack_query_num_planes_supported(uint32_t num_planes) {
  return num_planes == 0 || FindPacker(num_planes) != nullptr;
}

uint32_t image_plane_pack_query_bpp_in_supported(uint32_t bpp) { return bpp == 1 || bpp == 2; }

uint32_t image_plane_pack_get_scratch_size(uint32_t width, uint32_t bpp) {
  return zox::Saturate(ScratchBytes(width, bpp));
}

int32_t image_plane_pack(const image_plane_desc_t* in_desc, const void* const* in_ptrs, uint32_t num_planes,
                         const image_plane_desc_t* out_desc, void* out_ptr,
                         const image_plane_scratch_info_t* scratch_info, const image_plane_thread_info_t* thread_info) {
  const image_plane_pack_params_t request = {in_desc, in_ptrs, num_planes, out_desc, out_ptr};
  return Check(request, scratch_info, thread_info) ? Pack(request, thread_info) : ZOX_FAILED;
}

int32_t image_plane_pack_ref(const image_plane_desc_t* in_desc, const void* const* in_ptrs, uint32_t num_planes,
                             const image_plane_desc_t* out_desc, void* out_ptr,
                             const image_plane_scratch_info_t* scratch_info,
                             const image_plane_thread_info_t* thread_info) {
  const image_plane_pack_params_t request = {in_desc, in_ptrs, num_planes, out_desc, out_ptr};
  if (!Check(request, scratch_info, thread_info)) return ZOX_FAILED;
  // The bpp is tested ahead of Pack, so an unsupported one fails here even for an empty picture.
  // Pack gets no thread info, although Check has examined what the caller gave.
  return image_plane_pack_query_bpp_in_supported(in_desc->bpp_num) ? Pack(request, nullptr) : ZOX_FAILED;
}
