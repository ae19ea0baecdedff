/*
 * Turns the session's calls into calls on one BreldmaApp that the context owns from init to
 * destroy. Questions about support and limits need no context: the format is widened to its pair
 * and BreldmaApp answers statically. Both ways of opening meet in one helper. Open, close, the
 * conversions and the sleep calls use the app unchecked, so init must have succeeded before them.
 */
#include "super_res/dma_part.h"

#include <memory>
#include <new>

#include "super_res/limits.h"
#include "zox/os/log.h"

using zox::breldma_app::BreldmaApp;
using zox::breldma_app::FmtDesc;
using zox::breldma_app::UsecaseParams;

namespace {

constexpr zox::breldma_app::ProcOpts kCleanBoth = {.clean_src = true, .clean_dst = true};

// `worst` is null for a session of one's own.
int32_t super_res_dma_open_common(BreldmaApp& app, const UsecaseParams* worst, const UsecaseParams& usecase,
                                  const buf_desc_t& scratch) {
  const zox::breldma_app::BufDesc buf = {scratch.addr, scratch.size};
  // With a worst case the app gets both parameter sets, otherwise only those of the use case.
  const int32_t status = worst != nullptr ? app.OpenUsecaseShared(*worst, usecase, buf) : app.OpenUsecase(usecase, buf);
  return status == ZOX_OK ? ZOX_OK : ZOX_FAIL(status, "%s: Failed to open BRELDMA App usecase, ret: %d\n", status);
}

}  // namespace

int32_t super_res_dma_init(super_res_dma_ctx_t* ctx) {
  std::unique_ptr<BreldmaApp> app(new (std::nothrow) BreldmaApp);
  // A failed allocation becomes ZOX_NO_MEMORY here, so both failures leave by the same path, and
  // the unique_ptr frees an app whose Init failed.
  if (const int32_t status = app != nullptr ? app->Init() : ZOX_NO_MEMORY) {
    return ZOX_FAIL(status, "%s: Failed to initialize BRELDMA app instance, ret: %d\n", status);
  }
  // The context is written only on success; after a failure it still holds what it held before.
  ctx->app = app.release();
  return ZOX_OK;
}

// The pointer is cleared as it is deleted, so a repeated call, or one with a null app, deletes
// null and does nothing.
void super_res_dma_destroy(super_res_dma_ctx_t* ctx) { delete std::exchange(ctx->app, nullptr); }

// The context keeps ownership; the pointer is good until destroy.
BreldmaApp* super_res_get_breldma_app_from_ctx(super_res_dma_ctx_t* ctx) { return ctx->app; }

zox::breldma_app::BufProp super_res_dma_get_scratch_prop() { return BreldmaApp::GetScratchBufProp(); }

FmtDesc super_res_dma_get_fmt_desc(image_fmt_t fmt) {
  // The mapping is used in both directions. IMAGE_FMT_NV12_BREL is itself compressed, so its
  // counterpart goes first as the linear half; for a linear format the counterpart goes second.
  const image_fmt_t counterpart = image_fmt_to_brel_inv_(fmt);
  return image_fmt_is_brel(fmt) ? FmtDesc(counterpart, fmt) : FmtDesc(fmt, counterpart);
}

bool super_res_dma_query_fmt_supported(image_fmt_t fmt) {
  return BreldmaApp::FmtDescSupported(super_res_dma_get_fmt_desc(fmt));
}

int32_t super_res_dma_get_limits(image_fmt_t fmt, super_res_limits_t* limits) {
  if (limits == nullptr) return ZOX_FAILED;
  // Done before the query, so that a caller who ignores the status is left with limits that no
  // image meets.
  super_res_limits_nullify(limits);
  const auto [status, image_limits] =
      BreldmaApp::GetImageLimits(super_res_dma_get_fmt_desc(fmt), /*relaxed_dims=*/true);
  if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to get image limits, ret: %d\n", status);
  super_res_get_limits_from_image_limits(image_limits, limits);
  return ZOX_OK;
}

int32_t super_res_dma_get_worst_case_limits(super_res_limits_t* limits) {
  if (limits == nullptr) return ZOX_FAILED;
  ImageLimits joint;
  for (const image_fmt_t fmt : {IMAGE_FMT_NV12_BREL, IMAGE_FMT_P010_BREL, IMAGE_FMT_TP10_BREL}) {
    const auto [status, of_pair] = BreldmaApp::GetImageLimits(super_res_dma_get_fmt_desc(fmt), /*relaxed_dims=*/true);
    if (status != ZOX_OK) return ZOX_FAIL(status, "%s: Failed to get image limits, ret: %d\n", status);
    // Each pass narrows the result to what the earlier pairs accept as well. `limits` is written
    // only after the loop, so an error midway leaves it alone.
    joint &= of_pair;
  }
  super_res_get_limits_from_image_limits(joint, limits);
  return ZOX_OK;
}

int32_t super_res_dma_open(super_res_dma_ctx_t* ctx, FmtDesc, UsecaseParams usecase, const buf_desc_t* scratch) {
  return super_res_dma_open_common(*ctx->app, nullptr, usecase, *scratch);
}

int32_t super_res_dma_open_shared(super_res_dma_ctx_t* ctx, FmtDesc, UsecaseParams worst, UsecaseParams requested,
                                  const buf_desc_t* scratch) {
  return super_res_dma_open_common(*ctx->app, &worst, requested, *scratch);
}

int32_t super_res_dma_close(super_res_dma_ctx_t* ctx) { return ctx->app->CloseUsecase(); }

int32_t super_res_dma_decode(super_res_dma_ctx_t* ctx, const image_t* brel, image_t* linear) {
  return ctx->app->Decode(*brel, *linear, kCleanBoth);
}

int32_t super_res_dma_encode(super_res_dma_ctx_t* ctx, const image_t* linear, image_t* brel) {
  return ctx->app->Encode(*linear, *brel, kCleanBoth);
}

int32_t super_res_dma_enter_lpm(super_res_dma_ctx_t* ctx) { return ctx->app->EnterSleep(); }

int32_t super_res_dma_exit_lpm(super_res_dma_ctx_t* ctx) { return ctx->app->ExitSleep(); }
