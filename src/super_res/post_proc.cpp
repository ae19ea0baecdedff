/*
 * Combines the network's tensor with a bilinear plane of the output's size into the output plane.
 * Both entry points bundle their arguments, pass them through one chain of checks and hand them to
 * Run, which splits the output rows into bands for PostProcRows. The factor between tensor and
 * output is not an argument but follows from their widths. Where there is smoothing, each band
 * works in its own window of lines, cut from the caller's scratch memory or from a buffer
 * allocated for the call.
 */
#include "super_res/post_proc.h"

#include <algorithm>
#include <memory>
#include <new>

#include "image_plane/bands.h"
#include "image_plane/checks.h"
#include "sebu.h"
#include "super_res/post_proc_rows.h"
#include "zox/image/plane_sizes.h"
#include "zox/memory/align.h"

namespace zod::super_res {
namespace {

using namespace zox::plane;

constexpr super_res_post_proc_ctrls_t kDefaultCtrls = {1.0f, -1.0f, 1.0f};
constexpr super_res_post_proc_ctrls_limits_t kLimits = {0.0f, 2.0f, -1.0f, 1.0f};
// Within these and the controls' limits, the residual of an 8-bit value fits 32 bits.
constexpr float kMaxQuantScale = 0.04f;
constexpr int32_t kMaxQuantOffset = 255;
constexpr uint32_t kMaxD2s = 3;
// A byte of output costs about as much as this many that a plane kernel writes.
constexpr uint32_t kByteCost = 4;

constexpr char kRangeStep[] = "post_proc_sebu_range";

// False for a NaN.
bool Within(float value, float min, float max) { return value >= min && value <= max; }

// Rounding up to a whole vector keeps later lines as aligned as the first. With vectors of 128
// bytes, for instance, 1000 one-byte samples take 1024.
uint64_t LineStride(uint32_t width, uint32_t bpp) { return zox::AlignUp(uint64_t{width} * bpp, sebu::kVectorBytes); }

// For each thread 2 x d2s - 1 lines, which hold a LineWindow wherever there is smoothing, and room to align them.
uint64_t ScratchBytes(uint32_t width, uint32_t d2s, uint32_t bpp, uint32_t threads) {
  // Factor 1 gives 1 line, 2 gives 3 and 3 gives 5. Zero is set apart because the subtraction
  // would wrap.
  const uint64_t lines = d2s == 0 ? 0 : 2 * uint64_t{d2s} - 1;
  return zox::CappedProduct(zox::CappedProduct(LineStride(width, bpp), lines) + sebu::kVectorBytes, threads);
}

bool CheckSampleDesc(const image_plane_desc_t* desc) {
  if (!CheckDesc(desc)) return false;
  return super_res_post_proc_query_bpp_supported(desc->bpp_num) ||
         ZOX_FAIL_AS(kDescCheck, false, "%s: Unsupported bpp %lu.\n", desc->bpp_num);
}

bool CheckTensorAndOutput(const PostProcArgs& args) {
  constexpr char kName[] = "check_valid_in_out_plane_desc", kWidth[] = "check_d2s_factor_valid_width";
  if (!CheckSampleDesc(args.tensor_desc) || !CheckSampleDesc(args.out_desc)) return false;
  const image_plane_desc_t &in = *args.tensor_desc, &out = *args.out_desc;
  // At 10 bits the two may differ, as with a one-byte tensor and a two-byte output.
  if (args.params->bitwidth == 8 && in.bpp_num != out.bpp_num) {
    return ZOX_FAIL_AS(kName, false, "%s: Invalid bpp, input bpp %lu and output bpp %lu may not differ\n", in.bpp_num,
                       out.bpp_num);
  }
  // An empty tensor has no factor to infer, so the rest is skipped, and Run later returns without
  // writing.
  if (in.width == 0) return true;
  // A tensor row holds blocks of d2s x d2s samples, one for d2s output pixels across, so its width
  // is d2s times the output's. An output of 1920 x 1080 at factor 3 takes a tensor of 5760 x 360:
  // 5760 / 1920 is 3, and 360 x 3 is 1080.
  if (!zox::IsAligned(in.width, out.width)) {
    return ZOX_FAIL_AS(kWidth, false, "%s: Invalid Non-integral d2s_factor for in width %lu and out width %lu\n",
                       in.width, out.width);
  }
  const uint64_t d2s = args.D2s();
  // A whole ratio is not enough: 5763 over 1921 is 3, yet 1921 pixels do not divide into blocks of
  // 3.
  if (out.width % d2s != 0) {
    return ZOX_FAIL_AS(kWidth, false, "%s: In width %lu must be divisible by %lu\n", in.width, d2s * d2s);
  }
  if (in.height * d2s != out.height) {
    return ZOX_FAIL_AS("check_d2s_factor_valid_height", false,
                       "%s: Invalid height dimensions in %lu and out %lu for inferred d2s_factor %lu\n", in.height,
                       out.height, d2s);
  }
  return d2s <= kMaxD2s || ZOX_FAIL_AS(kName, false, "%s: Unsupported inferred d2s factor %lu\n", d2s);
}

// Nothing is scaled at this stage, so the plane must match the output in size and in bytes per
// sample.
bool CheckBilinear(const PostProcArgs& args) {
  constexpr char kName[] = "check_valid_bilinear_plane_desc";
  if (!CheckSampleDesc(args.bilinear_desc)) return false;
  const image_plane_desc_t &in = *args.bilinear_desc, &out = *args.out_desc;
  if (in.bpp_num != out.bpp_num) {
    return ZOX_FAIL_AS(kName, false, "%s: Invalid bpp, bilinear bpp %lu and output bpp %lu may not differ\n",
                       in.bpp_num, out.bpp_num);
  }
  if (in.width != out.width) {
    return ZOX_FAIL_AS(kName, false, "%s: Invalid bilinear width, width %lu must match output width %lu\n", in.width,
                       out.width);
  }
  if (in.height != out.height) {
    return ZOX_FAIL_AS(kName, false, "%s: Invalid bilinear height, height %lu must match output height %lu\n",
                       in.height, out.height);
  }
  // 8 bits need one byte and 10 need two. A bitwidth of 9 also passes with two bytes and is
  // refused later by CheckParams.
  return zox::DivUp(args.params->bitwidth, 8) == in.bpp_num ||
         ZOX_FAIL_AS(kName, false, "%s: Invalid bpp %lu for bitwidth %d", in.bpp_num, args.params->bitwidth);
}

// Asks for alignment to one sample, not to a vector. A null is refused even for an empty plane.
bool CheckPointer(const void* plane, const image_plane_desc_t& desc) {
  constexpr char kName[] = "check_valid_plane_ptr";
  if (plane == nullptr) return ZOX_FAIL_AS(kName, false, "%s: Received NULL plane ptr\n");
  return zox::IsPointerAligned(plane, desc.bpp_num) ||
         ZOX_FAIL_AS(kName, false, "%s: Received unaligned plane ptr %p\n", plane);
}

bool CheckQuantisation(float scale, int32_t offset) {
  constexpr char kName[] = "validate_quant_params";
  if (!Within(scale, 0.0f, kMaxQuantScale)) {
    return ZOX_FAIL_AS(kName, false, "%s: Quantization scale must be in the range %f to %f, but got %f instead\n", 0.0f,
                       kMaxQuantScale, scale);
  }
  return (offset >= -kMaxQuantOffset && offset <= kMaxQuantOffset) ||
         ZOX_FAIL_AS(kName, false, "%s: Quantization offset must be in the range %d to %d, but got %ldinstead\n",
                     -kMaxQuantOffset, kMaxQuantOffset, offset);
}

constexpr char kParamsCheck[] = "check_valid_scalar_params";

bool CheckParams(const super_res_post_proc_params_t& params) {
  if (super_res_post_proc_validate_ctrls(&params.ctrls) != ZOX_OK) {
    return ZOX_FAIL_AS(kParamsCheck, false, "%s: Received invalid controls\n");
  }
  if (!CheckQuantisation(params.quant_scale, params.quant_offset)) {
    return ZOX_FAIL_AS(kParamsCheck, false, "%s: Received invalid quantization params\n");
  }
  return params.bitwidth == 8 || params.bitwidth == 10 ||
         ZOX_FAIL_AS(kParamsCheck, false, "%s: Recieved invalid bitwidth %d", params.bitwidth);
}

// The order matters. Params come first because the tensor and bilinear checks read the bitwidth,
// descriptors come before the pointers that are measured against them, and the factor enters the
// scratch size after the widths have been accepted.
bool Check(const PostProcArgs& args, const image_plane_scratch_info_t* scratch,
           const image_plane_thread_info_t* threads) {
  return CheckPresent(kParamsCheck, args.params) && CheckTensorAndOutput(args) && CheckBilinear(args) &&
         CheckPointer(args.tensor, *args.tensor_desc) && CheckPointer(args.out, *args.out_desc) &&
         CheckPointer(args.bilinear, *args.bilinear_desc) && CheckParams(*args.params) && CheckThreadInfo(threads) &&
         CheckScratch(scratch,
                      ScratchBytes(args.out_desc->width, args.D2s(), args.out_desc->bpp_num, ThreadsNamed(threads)));
}

bool IsEmpty(const PostProcArgs& args) { return args.tensor_desc->width == 0 || args.tensor_desc->height == 0; }

int32_t Run(const PostProcArgs& args, const image_plane_scratch_info_t* scratch,
            const image_plane_thread_info_t* threads) {
  if (IsEmpty(args)) return ZOX_OK;
  const image_plane_desc_t& out = *args.out_desc;
  const size_t line_stride = LineStride(out.width, out.bpp_num), window_bytes = LineWindow::kLines * line_stride;
  std::unique_ptr<uint8_t[]> own;
  uint8_t* windows = nullptr;  // one for each band
  if (args.Smooths() && scratch != nullptr) {
    // Scratch memory need not start on a vector boundary; ScratchBytes has counted an extra vector
    // for this step up.
    windows = reinterpret_cast<uint8_t*>(zox::AlignUp(reinterpret_cast<uintptr_t>(scratch->ptr), sebu::kVectorBytes));
  } else if (args.Smooths()) {
    // A band's index picks its window below, so it has to stay under this number of windows.
    const size_t bytes = window_bytes * std::min(ThreadsNamed(threads), kMaxBands);
    // A size beyond 32 bits is not tried: `own` stays null and takes the same path as a failed
    // allocation.
    if (zox::FitsU32(bytes)) own.reset(new (std::nothrow) uint8_t[bytes]);
    windows = own.get();
    if (windows == nullptr) {
      ZOX_LOG(ZOX_LOG_ALWAYS, "%s: Failed to allocate line buffer of size: %zu\n", "line_view_t", bytes);
      return ZOX_FAIL_AS(kRangeStep, ZOX_FAILED, "%s: Unable to create line view\n");
    }
  }
  // The cost tells RunBands how much work there is: 1920 x 1080 one-byte pixels count as 2,073,600
  // x 4 = 8,294,400. The bands use locals by reference, and `own` frees the windows on return, so
  // RunBands has to finish them first.
  RunBands(threads, kMaxBands, out.height, zox::RowBytes(out) * out.height * kByteCost, [&](Band band) {
    PostProcRows(args, band.first_row, band.end_row,
                 {windows ? windows + band.index * window_bytes : nullptr, line_stride});
  });
  return ZOX_OK;
}

}  // namespace
}  // namespace zod::super_res

using namespace zod::super_res;

int32_t super_res_post_proc_get_default_ctrls(super_res_post_proc_ctrls_t* ctrls) {
  if (!CheckPresent(__func__, ctrls)) return ZOX_FAILED;
  *ctrls = kDefaultCtrls;
  return ZOX_OK;
}

int32_t super_res_post_proc_ctrls_get_limits(super_res_post_proc_ctrls_limits_t* limits) {
  if (!CheckPresent(__func__, limits)) return ZOX_FAILED;
  *limits = kLimits;
  return ZOX_OK;
}

int32_t super_res_post_proc_validate_ctrls(const super_res_post_proc_ctrls_t* ctrls) {
  if (!CheckPresent(__func__, ctrls)) return ZOX_FAILED;
  // Unpacked by position: the fields are floats, so a new order in either struct would compile and
  // swap their meaning unnoticed.
  const auto [gain, lower, upper] = *ctrls;
  const auto [gain_min, gain_max, clip_min, clip_max] = kLimits;
  if (!Within(gain, gain_min, gain_max)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Residual gain must be in the range %f to %f, but got %f instead\n", gain_min,
                    gain_max, gain);
  }
  if (!Within(lower, clip_min, clip_max)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Residual clip lower bound must be in the range %f to %f, but got %f instead\n",
                    clip_min, clip_max, lower);
  }
  if (!Within(upper, clip_min, clip_max)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Residual clip upper bound must be in the range %f to %f, but got %f instead\n",
                    clip_min, clip_max, upper);
  }
  // Equal bounds pass. NaNs have been refused above, so they cannot slip through this comparison.
  if (lower > upper) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Invalid residual clip bound provided, the residual clip upper bound must be greater than or "
                    "equal to the lower bound\n");
  }
  return ZOX_OK;
}

uint32_t super_res_post_proc_query_d2s_factor_supported(uint32_t d2s) { return d2s <= kMaxD2s; }

uint32_t super_res_post_proc_query_bpp_supported(uint32_t bpp) { return bpp == 1 || bpp == 2; }

// Saturates, so that a size beyond 32 bits does not come back as a small one. Width 1000, factor
// 2, one byte and 4 threads, with 128-byte vectors, need (3 x 1024 + 128) x 4 = 12,800 bytes.
uint32_t super_res_post_proc_get_scratch_size(uint32_t width, uint32_t d2s, uint32_t bpp, uint32_t num_threads) {
  return zox::Saturate(ScratchBytes(width, d2s, bpp, num_threads));
}

int32_t super_res_post_proc(const image_plane_desc_t* tensor_desc, const void* tensor,
                            const image_plane_desc_t* bilinear_desc, const void* bilinear,
                            const image_plane_desc_t* out_desc, void* out, const super_res_post_proc_params_t* params,
                            const image_plane_scratch_info_t* scratch_info,
                            const image_plane_thread_info_t* thread_info) {
  const PostProcArgs args = {tensor_desc, tensor, bilinear_desc, bilinear, out_desc, out, params};
  if (!Check(args, scratch_info, thread_info) || !CheckGroupReady("post_proc_sebu_mt", thread_info)) return ZOX_FAILED;
  // The checks allow two-byte tensors at 10 bits, but this entry has no routine for them. With
  // nothing to process the call still succeeds.
  if (tensor_desc->bpp_num != 1 && !IsEmpty(args)) {
    return ZOX_FAIL_AS(kRangeStep, ZOX_FAILED, "%s: Unable to resolve process fptr\n");
  }
  return Run(args, scratch_info, thread_info);
}

// Checks scratch and threads like the other entry but then uses neither: Run gets nulls, so
// smoothing works in a buffer of its own. Two-byte tensors are let through to PostProcRows.
int32_t super_res_post_proc_ref(const image_plane_desc_t* tensor_desc, const void* tensor,
                                const image_plane_desc_t* bilinear_desc, const void* bilinear,
                                const image_plane_desc_t* out_desc, void* out,
                                const super_res_post_proc_params_t* params,
                                const image_plane_scratch_info_t* scratch_info,
                                const image_plane_thread_info_t* thread_info) {
  const PostProcArgs args = {tensor_desc, tensor, bilinear_desc, bilinear, out_desc, out, params};
  return Check(args, scratch_info, thread_info) ? Run(args, nullptr, nullptr) : ZOX_FAILED;
}
