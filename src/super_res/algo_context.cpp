// The algorithm part's life cycle, limits and controls, and how it lays out its scratch.
#include <algorithm>

#include "mosk.h"
#include "super_res/algo.h"
#include "super_res/limits.h"
#include "super_res/scale.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

using zod::super_res::CheckState;
using zod::super_res::IsAlive;

namespace {

constexpr uint32_t kVectorBytes = 128;
constexpr uint32_t kWorkerStackSize = 65536;

// Made on entry; Done() traces the cycles since then.
class CycleTrace {
 public:
  int32_t Done(const char* reporter) const {
    ZOX_LOG(ZOX_LOG_LOW, "%s cycles: %llu\n", reporter, mosk_get_core_pcycles() - start_);
    return ZOX_OK;
  }

 private:
  const uint64_t start_ = mosk_get_core_pcycles();
};

bool IsSupported(const super_res_algo_ctx_t* ctx, image_fmt_t fmt) {
  return IsAlive(ctx) && (fmt == IMAGE_FMT_NV12 || fmt == IMAGE_FMT_NV21 || fmt == IMAGE_FMT_P010);
}

void GetLimits(const super_res_algo_ctx_t* ctx, image_fmt_t fmt, decltype(super_res_nn_get_in_limits) get_nn_limits,
               super_res_limits_t* limits) {
  if (limits == nullptr || !IsSupported(ctx, fmt)) return super_res_limits_nullify(limits);
  get_nn_limits(&ctx->nn, limits);
  limits->addr_alignment = std::max(limits->addr_alignment, kVectorBytes);
  limits->stride_alignment = std::max(limits->stride_alignment, kVectorBytes);
}

// ---- The pieces of the scratch. The kernels' are sized for the largest factor and the widest samples. ----

uint32_t UpscaleScratchSize(uint32_t in_width, uint32_t in_height, uint32_t num_threads) {
  return image_plane_upscale_bilinear_get_scratch_size(in_width, in_height, 3, 1, 3, 1, /*components_per_pix=*/2,
                                                       num_threads);
}

uint32_t PostProcScratchSize(uint32_t out_width, uint32_t num_threads) {
  return super_res_post_proc_get_scratch_size(out_width, /*d2s=*/3, /*bpp=*/2, num_threads);
}

int32_t GetDownshiftedDesc(uint32_t width, uint32_t height, image_fmt_desc_t* desc) {
  return image_fmt_nv12_get_desc(width, height, zox::AlignUp(width, kVectorBytes), height, desc);
}

int32_t get_y_up_bilinear_fmt_desc(uint32_t width, uint32_t height, image_fmt_t fmt, image_fmt_desc_t* desc) {
  const int32_t bytes = get_bytes_per_comp_from_image_fmt(fmt);
  if (bytes == 0)
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to get y_up_bilinear fmt descriptor, Invalid fmt: %ld\n", fmt);
  const auto get_desc = bytes == 1 ? image_fmt_nv12_y_get_desc : image_fmt_p010_y_get_desc;
  return get_desc(width, height, zox::AlignUp(width * bytes, kVectorBytes), height, desc);
}

}  // namespace

int32_t super_res_algo_init(super_res_algo_ctx_t* ctx) {
  const CycleTrace trace;
  if (ctx == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args\n");
  if (const int32_t status = super_res_nn_init(&ctx->nn)) return status;
  super_res_post_proc_get_default_ctrls(&ctx->post_proc_ctrls);
  ctx->state = SUPER_RES_INITIALIZED;
  return trace.Done(__func__);
}

void super_res_algo_destroy(super_res_algo_ctx_t* ctx) {
  const CycleTrace trace;
  if (ctx != nullptr) {
    if (ctx->state == SUPER_RES_PREPARED && super_res_algo_unprepare(ctx) != ZOX_OK) {
      ZOX_ERROR("%s: Failed to unprepare SuperRes session\n");
    }
    super_res_nn_destroy(&ctx->nn);
  }
  trace.Done(__func__);
}

int32_t super_res_algo_prepare(super_res_algo_ctx_t* ctx) {
  const CycleTrace trace;
  if (const int32_t status = CheckState(__func__, "prepare", SUPER_RES_INITIALIZED, ctx)) return status;
  if (const int32_t status = super_res_nn_load_modules(&ctx->nn)) {
    return ZOX_FAIL(status, "%s: Failed to load nn modules\n");
  }
  ctx->state = SUPER_RES_PREPARED;
  return trace.Done(__func__);
}

int32_t super_res_algo_unprepare(super_res_algo_ctx_t* ctx) {
  const CycleTrace trace;
  if (const int32_t status = CheckState(__func__, "unprepare", SUPER_RES_PREPARED, ctx)) return status;
  if (const int32_t status = super_res_nn_unload_modules(&ctx->nn)) {
    return ZOX_FAIL(status, "%s: Failed to unload nn modules\n");
  }
  ctx->state = SUPER_RES_INITIALIZED;
  return trace.Done(__func__);
}

uint32_t super_res_algo_query_in_fmt_supported(const super_res_algo_ctx_t* ctx, image_fmt_t fmt) {
  return IsSupported(ctx, fmt);
}

uint32_t super_res_algo_query_out_fmt_supported(const super_res_algo_ctx_t* ctx, image_fmt_t fmt) {
  return IsSupported(ctx, fmt);
}

void super_res_algo_get_in_limits(const super_res_algo_ctx_t* ctx, image_fmt_t fmt, super_res_limits_t* limits) {
  GetLimits(ctx, fmt, super_res_nn_get_in_limits, limits);
}

void super_res_algo_get_out_limits(const super_res_algo_ctx_t* ctx, image_fmt_t fmt, super_res_limits_t* limits) {
  GetLimits(ctx, fmt, super_res_nn_get_out_limits, limits);
}

void super_res_algo_get_worst_case_in_limits(const super_res_algo_ctx_t* ctx, super_res_limits_t* limits) {
  super_res_algo_get_in_limits(ctx, IMAGE_FMT_NV12, limits);
}

void super_res_algo_get_worst_case_out_limits(const super_res_algo_ctx_t* ctx, super_res_limits_t* limits) {
  super_res_algo_get_out_limits(ctx, IMAGE_FMT_NV12, limits);
}

int32_t super_res_algo_get_scratch_size(const super_res_algo_ctx_t* ctx, uint32_t* size) {
  if (!IsAlive(ctx) || size == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args\n");
  const uint32_t num_threads = sebu_contexts();
  super_res_limits_t in, out;
  super_res_algo_get_worst_case_in_limits(ctx, &in);
  super_res_algo_get_worst_case_out_limits(ctx, &out);
  image_fmt_desc_t downshifted = {}, bilinear = {};
  GetDownshiftedDesc(in.max_width, in.max_height, &downshifted);
  get_y_up_bilinear_fmt_desc(out.max_width, out.max_height, IMAGE_FMT_P010, &bilinear);

  const uint32_t pieces[] = {
      UpscaleScratchSize(in.max_width, in.max_height, num_threads),
      num_threads * kWorkerStackSize,
      image_fmt_desc_get_total_plane_size(&downshifted),
      super_res_nn_get_worst_case_in_tensor_size(&ctx->nn),
      super_res_nn_get_worst_case_out_tensor_size(&ctx->nn),
      2 * kSuperResMaxInStride * in.max_height,
      image_fmt_desc_get_total_plane_size(&bilinear),
      PostProcScratchSize(out.max_width, num_threads),
  };
  const uint32_t alignment =
      std::max({in.addr_alignment, in.stride_alignment, out.addr_alignment, out.stride_alignment});
  *size = 0;
  for (const uint32_t piece : pieces) *size += zox::AlignUp(piece, alignment);
  return ZOX_OK;
}
