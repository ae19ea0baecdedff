/*
 * Wraps one KOVA scaler behind integer statuses. Two config managers each own a KOVA list: one is
 * filled when a use case opens and handed to the scaler's initialisation, the other is refilled
 * for every run. Init must come first, because it has the library resolve the names of the list
 * entries. After that the order is OpenUsecase, Process as often as needed, and CloseUsecase, with
 * scaler_ carrying the library's handle between them.
 */
#include "engine/ocra/downscaler_kova.h"

#include <new>

#include "engine/ocra/translate_image.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::ocra::downscaler_alpha::impl {

using utils::kIgnoreChromaOrder;
using utils::ScalerKey;

int32_t UsecaseConfigMgr::Init() {
  if (const int32_t ret = list_.Query(kovaScaledownQueryConfigIndices, kUsecaseConfigs)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to query KOVA configuration indices, ret: %d\n", ret);
  }
  return ZOX_OK;
}

// The numbers are copied into the list, but the two formats go in by address. They therefore live
// in members, which stay valid for as long as the list is used, and it does no harm that the
// addresses are stored before the translation below fills them in.
int32_t UsecaseConfigMgr::SetUsecaseParams(const UsecaseParams& params) {
  list_[ScalerKey::kActualFps].number = params.actual_fps;
  list_[ScalerKey::kOperationalFps].number = params.operational_fps;
  list_[ScalerKey::kMaxSrcWidth].number = params.max_src_width;
  list_[ScalerKey::kMaxSrcHeight].number = params.max_src_height;
  list_[ScalerKey::kMinDstWidth].number = params.min_dst_width;
  list_[ScalerKey::kMinDstHeight].number = params.min_dst_height;
  list_[ScalerKey::kSrcFormat].pointer = &src_format_;
  list_[ScalerKey::kDstFormat].pointer = &dst_format_;
  if (utils::TranslateImageFmt(params.fmts.src(), src_format_, kIgnoreChromaOrder)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to translate source format\n");
  }
  if (utils::TranslateImageFmt(params.fmts.dst(), dst_format_, kIgnoreChromaOrder)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to translate destination format\n");
  }
  return ZOX_OK;
}

int32_t ProcConfigMgr::Init() {
  if (const int32_t ret = list_.Query(kovaScaledownQueryConfigIndices, kProcConfigs)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to query KOVA configuration indices, ret: %d\n", ret);
  }
  return ZOX_OK;
}

void ProcConfigMgr::SetProcParams(const InParams& in) {
  // Gives 1 for kBilinear and 0 for kAreaAverage; the list holds the address of this member, not
  // the value.
  bilinear_ = in.interpolation == Interpolation::kBilinear;
  list_[Key::kInterpolation].pointer = &bilinear_;
}

int32_t OcraImpl::Init() {
  if (usecase_config_.Init()) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize usecase config manager\n");
  if (proc_config_.Init()) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize proc config manager\n");
  return ZOX_OK;
}

int32_t OcraImpl::OpenUsecase(const UsecaseParams& params) {
  if (const int32_t status = usecase_config_.SetUsecaseParams(params)) {
    return ZOX_FAIL(status, "%s: Failed to set config manager usecase parameters\n");
  }
  scaler_ = kovaInitScaledown(session_, usecase_config_.list(), nullptr, 0);
  // A handle of 0 means that no scaler was made.
  if (scaler_ == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to Init KOVA downscaler\n");
  return ZOX_OK;
}

int32_t OcraImpl::CloseUsecase() {
  // On failure scaler_ keeps its handle, so the close can be tried again.
  if (kovaDeInitScaledown(scaler_)) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to DeInit KOVA downscaler\n");
  scaler_ = 0;
  return ZOX_OK;
}

int32_t OcraImpl::Process(const InParams& in, const OutParams& out) {
  proc_config_.SetProcParams(in);
  _kovaImage src;
  if (const int32_t status = utils::TranslateImage(*in.src, src, bufs_, kIgnoreChromaOrder)) {
    return ZOX_FAIL(status, "%s: Failed to translate source image\n");
  }
  _kovaImage dst;
  if (const int32_t status = utils::TranslateImage(*out.dst, dst, bufs_, kIgnoreChromaOrder)) {
    return ZOX_FAIL(status, "%s: Failed to translate destination image\n");
  }
  // The call is synchronous, so src and dst can live on the stack. The library's own code is only
  // logged; the caller gets ZOX_FAILED.
  if (const int32_t ret = kovaScaledown_Sync(scaler_, &src, &dst, proc_config_.list())) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to process using downscaler, ret: %d\n", ret);
  }
  return ZOX_OK;
}

std::unique_ptr<OcraImpl> CreateOcraIntf(const ocra::impl::SessionImpl& session) {
  // Only the session's native handle is kept, and OpenUsecase uses it later, so the session has to
  // exist until then. If Init fails, the unique_ptr frees the half-made engine.
  std::unique_ptr<OcraImpl> engine(new (std::nothrow) OcraImpl(session.native_handle()));
  if (!engine) return ZOX_FAIL(nullptr, "%s: Failed to create KOVA scaler implementation\n");
  if (engine->Init()) return ZOX_FAIL(nullptr, "%s: Failed to initialize KOVA scaler implementation\n");
  return engine;
}

}  // namespace zod::ocra::downscaler_alpha::impl
