// The bilinear upscale: what it accepts, and which rows go to upscale_row.h.
#include <algorithm>
#include <initializer_list>
#include <utility>

#include "image_plane/bands.h"
#include "image_plane/checks.h"
#include "image_plane/upscale_row.h"
#include "sebu.h"
#include "zox/image/plane_sizes.h"
#include "zox/memory/align.h"
#include "zox/plane_kernels.h"

namespace zox::plane {
namespace {

using Layout = image_plane_upscale_pix_layout_t;

// Also the second dimension of UpscaleFactor::row, which is indexed by components - 1; raising it
// takes more kernels in that table.
constexpr uint32_t kMaxComponents = 2;
constexpr uint32_t kMostBands = 3;  // more only wait for the memory

// Borrows a descriptor and a layout. The entry points build it from unchecked arguments, so either
// pointer may be null, and the methods may be called only once the checks have passed the pointers
// they read.
struct Picture {
  const image_plane_desc_t* desc;
  const Layout* layout;

  // 8 bits take one byte and 10 bits take two.
  uint32_t SampleBytes() const { return DivUp(layout->bitwidth, 8); }
  // Null for a plane that the layout does not have.
  uint8_t* Row(uint32_t plane, size_t y) const {
    return plane < layout->num_planes ? layout->planes[plane] + y * desc->stride : nullptr;
  }
};

// Null when no factor gives exactly this width.
const UpscaleFactor* FindFactor(uint64_t in_width, uint64_t out_width) {
  for (const UpscaleFactor& factor : upscale_scale_factors) {
    if (in_width * factor.num == out_width * factor.denom) return &factor;
  }
  return nullptr;
}

// Room for denom + 1 lines of 16-bit sums for each thread. The rows here need none, but callers lay their memory out by
// this size.
uint64_t ScratchBytes(uint64_t in_width, uint32_t num, uint32_t denom, uint32_t components, uint32_t threads) {
  // For a width of 600 at 3 / 2 with two components: 1200 bytes round up to 1280, DivUp(3, 2)
  // doubles them to 2560, and the components make it 5120.
  const uint64_t line = CappedProduct(CappedProduct(AlignUp(2 * in_width, 256), DivUp(num, denom)), components);
  // The example goes on with denom + 1 = 3 lines, 15360 bytes, plus one vector, for each thread.
  // Denom is widened first so that adding 1 cannot wrap.
  return CappedProduct(CappedProduct(line, uint64_t{denom} + 1) + sebu::kVectorBytes, threads);
}

bool CheckLayouts(const Layout* in, const Layout* out) {
  constexpr char kPixels[] = "check_pix_layout_valid", kPlanes[] = "check_valid_plane_layout";
  // Must come first, as everything below reads through both pointers.
  if (!CheckPresent(kPlanes, in, out)) return false;
  const uint32_t components = in->components_per_pix;
  if (components != out->components_per_pix) {
    return ZOX_FAIL_AS(kPixels, false,
                       "%s: Invalid components per pixels, input and output components per pixels value must match \n");
  }
  if (in->bitwidth != out->bitwidth) {
    return ZOX_FAIL_AS(kPixels, false, "%s: Invalid bitwidth, input and output bitwidth value must match \n");
  }
  // Testing the input is enough, because the bit widths are known to be equal by now.
  if (in->bitwidth != 8 && in->bitwidth != 10) {
    return ZOX_FAIL_AS(kPixels, false, "%s: Invalid bitwidth value: %lu\n", in->bitwidth);
  }
  if (components == 0 || components > kMaxComponents) {
    return ZOX_FAIL_AS("check_valid_components_per_pix", false, "%s: Unsupported components per pixel: %lu\n",
                       components);
  }
  for (const Layout* layout : {in, out}) {
    // Components are either all interleaved in one plane or have a plane each. Input and output
    // may differ in this.
    if (layout->num_planes != 1 && layout->num_planes != components) {
      return ZOX_FAIL_AS("check_valid_num_planes", false, "%s: Unsupported number of planes: %lu\n",
                         layout->num_planes);
    }
    if (!CheckPlanes(kPlanes, layout->planes, layout->num_planes, sebu::kVectorBytes - 1)) return false;
  }
  return true;
}

bool CheckDescSuitsLayout(const Picture& picture) {
  if (!CheckDesc(picture.desc)) return false;
  const uint64_t bpp = picture.desc->bpp_num;
  // Ties bpp to the layout: two components of 10 bits need a bpp of 4 when interleaved in one
  // plane, and of 2 in two planes. The product is 64 bits wide, so a huge bpp cannot wrap into a
  // match.
  if (bpp * picture.layout->num_planes != picture.layout->components_per_pix * picture.SampleBytes()) {
    return ZOX_FAIL_AS(kDescCheck, false,
                       "%s: Invalid bpp %lu, product of bpp and num_planes must equal the components per pixel\n", bpp);
  }
  return CheckStride(*picture.desc, sebu::kVectorBytes - 1);
}

bool check_in_out_desc_supported(const image_plane_desc_t& in, const image_plane_desc_t& out, uint32_t sample_bytes) {
  if (!image_plane_upscale_bilinear_query_in_out_res_supported(in.width, in.height, out.width, out.height) ||
      !FitsU32(RowBytes(in)) || !FitsU32(RowBytes(out))) {
    return ZOX_FAIL(false, "%s: Invalid in/out resolution pair %lux%lu to %lux%lu\n", in.width, in.height, out.width,
                    out.height);
  }
  const UpscaleFactor* factor = FindFactor(in.width, out.width);
  // Later code dereferences the result of FindFactor without a test, so a width without an exact
  // factor has to be refused here.
  if (factor == nullptr) return false;
  // FindFactor looks at widths alone, so the height needs its own test: at 3 / 2, an input of 5
  // rows is refused.
  if (in.height % factor->denom != 0) {
    return ZOX_FAIL(
        false,
        "%s: Invalid in resolution %lux%lu.Input width and height must be divisible by the scale factor denominator\n ",
        in.width, in.height);
  }
  // The first entry speaks for both component counts, since the table leaves the whole 2-byte row
  // of 3 / 2 null.
  return factor->row[sample_bytes - 1][0] != nullptr ||
         ZOX_FAIL(false, "%s: Invalid configuration, 1.5x scaling is not supported for 10b pixels\n");
}

bool check_upscale_params(const Picture& in, const Picture& out, const image_plane_scratch_info_t* scratch,
                          const image_plane_thread_info_t* threads) {
  // The order matters: the layouts are checked before SampleBytes reads them, and the descriptors
  // before they are dereferenced for the resolution test.
  if (!CheckLayouts(in.layout, out.layout) || !CheckDescSuitsLayout(in) || !CheckDescSuitsLayout(out) ||
      !check_in_out_desc_supported(*in.desc, *out.desc, in.SampleBytes()) || !CheckThreadInfo(threads)) {
    return false;
  }
  const uint32_t width = in.desc->width, components = in.layout->components_per_pix;
  const UpscaleFactor& factor = *FindFactor(width, out.desc->width);
  // An empty width asks for no scratch at all; ScratchBytes would still count one vector for each
  // thread.
  return CheckScratch(
      scratch, width == 0 ? 0 : ScratchBytes(width, factor.num, factor.denom, components, ThreadsNamed(threads)));
}

bool IsEmpty(const image_plane_desc_t& desc) { return desc.width == 0 || desc.height == 0; }

// One pass over the input. Two outputs have the same size; one is planar and the other is not.
void Upscale(const Picture& in, std::initializer_list<Picture> outs, const image_plane_thread_info_t* threads) {
  if (IsEmpty(*in.desc)) return;
  // The first output stands for all of them, so callers may pass two only if their sizes are
  // equal.
  const image_plane_desc_t& size = *outs.begin()->desc;
  const UpscaleFactor& factor = *FindFactor(in.desc->width, size.width);
  const uint32_t components = in.layout->components_per_pix;
  // The checks have ruled out the null entries and kept both indices within 0 and 1.
  const auto upscale_row = factor.row[in.SampleBytes() - 1][components - 1];
  const uint64_t bytes = uint64_t{size.width} * size.height * components * in.SampleBytes() * outs.size();

  RunBands(threads, kMostBands, size.height, bytes, [&](Band band) {
    for (size_t y = band.first_row; y < band.end_row; ++y) {
      // At 3 / 2, output row 4 lies at 8 / 3: above is row 2, below is row 3 with weight 2 of 3.
      // The last output row has no input row beneath it, so below is clamped and the bottom row is
      // blended with itself.
      const size_t above = y * factor.denom / factor.num, below = std::min<size_t>(above + 1, in.desc->height - 1);
      // Row(1, ...) is null for a one-plane input, which tells the kernel that the components are
      // interleaved. The output pointers not named here start as null, meaning not wanted.
      UpscaleRows rows = {.above = {in.Row(0, above), in.Row(1, above)},
                          .below = {in.Row(0, below), in.Row(1, below)},
                          .below_weight = static_cast<uint32_t>(y * factor.denom % factor.num),
                          .width = in.desc->width};
      for (const Picture& out : outs) {
        // Each kind of output has one slot in `rows`. An interleaved and a planar output can
        // therefore share a kernel call, while two of the same kind would replace each other's
        // pointers.
        if (out.layout->num_planes == 1) {
          rows.joined = out.Row(0, y);
        } else {
          for (uint32_t plane : {0, 1}) rows.split[plane] = out.Row(plane, y);
        }
      }
      upscale_row(rows);
    }
  });
}

constexpr char kThreadedStep[] = "upscale_bilinear_sebu_mt";

}  // namespace
}  // namespace zox::plane

using namespace zox::plane;

uint32_t image_plane_upscale_bilinear_get_scratch_size(uint32_t in_width, uint32_t, uint32_t num, uint32_t denom,
                                                       uint32_t, uint32_t, uint32_t components_per_pix,
                                                       uint32_t num_threads) {
  // DivUp would divide by a zero denom. The unnamed parameters have no influence on the size.
  return denom == 0 ? 0 : zox::Saturate(ScratchBytes(in_width, num, denom, components_per_pix, num_threads));
}

uint32_t image_plane_upscale_bilinear_query_in_out_res_supported(uint32_t in_width, uint32_t in_height,
                                                                 uint32_t out_width, uint32_t out_height) {
  for (const UpscaleFactor& factor : upscale_scale_factors) {
    // One factor has to fit both directions: 640x360 to 1280x1080 is refused, being 2 across and 3
    // down. Bit depth is not considered here.
    if (zox::CappedProduct(in_width, factor.num, factor.denom) == out_width &&
        zox::CappedProduct(in_height, factor.num, factor.denom) == out_height) {
      return 1;
    }
  }
  return 0;
}

uint32_t image_plane_upscale_bilinear_get_max_components_per_pix() { return kMaxComponents; }

int32_t image_plane_upscale_bilinear(const image_plane_desc_t* in_desc, const Layout* in_layout,
                                     const image_plane_desc_t* out_desc, const Layout* out_layout,
                                     const image_plane_scratch_info_t* scratch_info,
                                     const image_plane_thread_info_t* thread_info) {
  const Picture in = {in_desc, in_layout}, out = {out_desc, out_layout};
  if (!check_upscale_params(in, out, scratch_info, thread_info)) return ZOX_FAILED;
  // Comes before the group check, so an empty picture succeeds whatever state the thread group is
  // in.
  if (IsEmpty(*in_desc)) return ZOX_OK;
  if (!CheckGroupReady(kThreadedStep, thread_info)) return ZOX_FAILED;
  Upscale(in, {out}, thread_info);
  return ZOX_OK;
}

int32_t image_plane_upscale_bilinear_ref(const image_plane_desc_t* in_desc, const Layout* in_layout,
                                         const image_plane_desc_t* out_desc, const Layout* out_layout,
                                         const image_plane_scratch_info_t* scratch_info,
                                         const image_plane_thread_info_t* thread_info) {
  const Picture in = {in_desc, in_layout}, out = {out_desc, out_layout};
  if (!check_upscale_params(in, out, scratch_info, thread_info)) return ZOX_FAILED;
  // Runs without thread info, though the checks above sized the scratch by what the caller passed.
  // Upscale itself returns early for empty input.
  Upscale(in, {out}, nullptr);
  return ZOX_OK;
}

int32_t image_plane_upscale_bilinear_dual(const image_plane_desc_t* in_desc, const Layout* in_layout,
                                          const image_plane_desc_t* a_desc, const Layout* a_layout,
                                          const image_plane_desc_t* b_desc, const Layout* b_layout,
                                          const image_plane_scratch_info_t* scratch_info,
                                          const image_plane_thread_info_t* thread_info) {
  const Picture in = {in_desc, in_layout};
  Picture first = {a_desc, a_layout}, second = {b_desc, b_layout};
  // Puts the output with fewer planes first, which sets the order of checking and of separate
  // passes. The pointers are tested because no check has run yet; if one is null, the loop below
  // reports it.
  if (in_layout && a_layout && b_layout && b_layout->num_planes > a_layout->num_planes) std::swap(first, second);
  // Both outputs are checked before either is written, so a bad second output leaves the first
  // untouched.
  for (const Picture& out : {first, second}) {
    if (!check_upscale_params(in, out, scratch_info, thread_info)) return ZOX_FAILED;
  }
  if (IsEmpty(*in_desc)) return ZOX_OK;
  if (!CheckGroupReady(kThreadedStep, thread_info)) return ZOX_FAILED;

  // Comparing widths is enough: each output has passed with a single factor for both directions
  // from the same input.
  const bool same_size = a_desc->width == b_desc->width;
  // Applies only to equal sizes. Outputs of different sizes go on to separate passes, and the
  // reference version has no such limit.
  if (same_size && in_layout->bitwidth == 10) {
    return ZOX_FAIL_AS("upscale_bilinear_sebu_range", ZOX_FAILED, "%s: Dual upscale is not supported in 10 bit mode\n");
  }
  // Differing plane counts mean one interleaved and one planar output, which a single pass can
  // fill. With equal counts both would need the same slot, so each gets a pass of its own.
  if (same_size && a_layout->num_planes != b_layout->num_planes) {
    Upscale(in, {first, second}, thread_info);
  } else {
    for (const Picture& out : {first, second}) Upscale(in, {out}, thread_info);
  }
  return ZOX_OK;
}

int32_t image_plane_upscale_bilinear_dual_ref(const image_plane_desc_t* in_desc, const Layout* in_layout,
                                              const image_plane_desc_t* a_desc, const Layout* a_layout,
                                              const image_plane_desc_t* b_desc, const Layout* b_layout,
                                              const image_plane_scratch_info_t* scratch_info,
                                              const image_plane_thread_info_t* thread_info) {
  const Picture in = {in_desc, in_layout}, a = {a_desc, a_layout}, b = {b_desc, b_layout};
  for (const Picture& out : {a, b}) {
    if (!check_upscale_params(in, out, scratch_info, thread_info)) return ZOX_FAILED;
  }
  // Takes one pass for each output even where the threaded version would share one, so it also
  // accepts two 10-bit outputs of equal size.
  for (const Picture& out : {a, b}) Upscale(in, {out}, nullptr);
  return ZOX_OK;
}
