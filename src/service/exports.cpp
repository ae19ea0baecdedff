// The exported functions. Each traces its entry and exit, checks its context and passes the call on.
#include <cstring>
#include <memory>
#include <new>

#include "driver/timing.h"
#include "kolo_svc.h"
#include "service/ports.h"
#include "service/service.h"
#include "service/tuning_params.h"
#include "zox/os/log.h"
#include "zox/os/no_throw.h"

using namespace zod::service;

namespace {

// Runs `work` as the exported function `name`, unless the pointer that it cannot do without is null.
template <typename Work>
uint32_t RunChecked(const char* name, const void* required, Work work) {
  // The name is passed in, so that the log shows the exported function and not this helper.
  ZOX_LOG(ZOX_LOG_LOW, "%s: Enter\n", name);
  if (required == nullptr) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Null pointer received\n", name);
    return KOLO_FAILED;
  }
  // An exception must not reach the host through the exported interface; KOLO_FAILED is the result
  // in its place.
  const uint32_t result = zox::NoThrow(name, KOLO_FAILED, work);
  ZOX_LOG(ZOX_LOG_LOW, "%s: Exit\n", name);
  return result;
}

}  // namespace

// ---- Without a context ----

uint32_t kolo_svc_get_ctx_size_zod() {
  ZOX_TRACE("%s: Enter\n");
  ZOX_TRACE("%s: Exit\n");
  // A fixed value, independent of the real size of the context, which kolo_svc_init_zod allocates
  // itself.
  return 1;
}

void kolo_svc_set_logflag_zod(uint32_t mask) {
  ZOX_TRACE("%s: Enter\n");
  zox_log_set_mask(mask);
  ZOX_TRACE("%s: Exit\n");
}

// Accepts every update without reading its arguments, so even a null context or list gives
// KOLO_OK.
uint32_t kolo_svc_usecase_params_check_update_zod(ZodServiceContext*, const HostUsecaseParam*, int32_t) {
  ZOX_TRACE("%s: Enter\n");
  ZOX_TRACE("%s: Exit\n");
  return KOLO_OK;
}

// Only the output is required. The three other pointers are ignored and may be null, and the
// reported needs are zero.
uint32_t kolo_svc_get_perf_requirements_zod(const void*, const void*, const void*, HostPerfReq* perf) {
  return RunChecked(__func__, perf, [&] {
    perf->clock = 0;
    perf->bandwidth = 0;
    return KOLO_OK;
  });
}

uint32_t kolo_svc_query_zod_mbi_req_zod(uint32_t ext_mbi_format, const HostPortDesc* port,
                                        const HostUsecaseParam* params, int32_t count, HostMbiProps props[2]) {
  ZOX_TRACE("%s: Enter\n");
  // A missing port has a status of its own, while missing properties give the general failure.
  if (port == nullptr) return ZOX_FAIL(KOLO_NULL_PORT, "%s: Null pointer received\n");
  if (props == nullptr) return ZOX_FAIL(KOLO_FAILED, "%s: Null pointer received\n");

  // The query brings a single port, so one copy of its format stands for both input and output.
  const HostPortDesc even_port = CopyPortFormat(*port);
  zod_driver_usecase_params_t usecase;
  HostUsecaseOptions options;
  // The properties are derived from the translated use case, so the second call runs only if the
  // first succeeded. Either failure reaches the host as KOLO_FAILED.
  if (GetDriverUsecaseParamsFromKolo(even_port, even_port, {params, count}, usecase, options) != ZOX_OK ||
      GetKoloMbiProps(ext_mbi_format, usecase, props) != ZOX_OK) {
    return KOLO_FAILED;
  }
  ZOX_TRACE("%s: Exit\n");
  return KOLO_OK;
}

// ---- Life cycle ----

uint32_t kolo_svc_init_zod(ZodServiceContext** ctx_out, uint32_t secure) {
  ZOX_TRACE("%s: Enter\n");
  if (ctx_out == nullptr) return ZOX_FAIL(KOLO_FAILED, "%s: Null pointer received\n");
  // The smart pointer owns the context until Init has succeeded, so each early return below frees
  // it. The caller's pointer is written only at the end and stays untouched on failure.
  std::unique_ptr<ZodServiceContext> ctx(new (std::nothrow) ZodServiceContext);
  if (ctx == nullptr) return ZOX_FAIL(KOLO_FAILED, "%s: Failed to allocate zod implementation\n");
  if (zox::NoThrow(__func__, ZOX_FAILED, [&] { return ctx->Init(secure != 0); }) != ZOX_OK) {
    return ZOX_FAIL(KOLO_FAILED, "%s: Failed to initialize zod implementation\n");
  }
  *ctx_out = ctx.release();
  ZOX_TRACE("%s: Exit\n");
  return KOLO_OK;
}

// Ends the life of the context; the host must not use the pointer again. A null context is
// reported as a failure, not ignored as a plain delete would do.
uint32_t kolo_svc_deinit_zod(ZodServiceContext* ctx) {
  return RunChecked(__func__, ctx, [&] {
    delete ctx;
    return KOLO_OK;
  });
}

uint32_t kolo_svc_get_scratch_bufs_req_zod(ZodServiceContext* ctx, const HostUsecaseParam* params, int32_t count) {
  // The result is a number of buffers, not a status, so an exception is caught here first and
  // counts as 0 instead of KOLO_FAILED. The name is captured because __func__ inside a lambda
  // would name the lambda's own call operator.
  const auto count_bufs = [&] { return ctx->GetNumScratchReq({params, count}); };
  return RunChecked(__func__, ctx, [&, name = __func__] { return zox::NoThrow(name, 0, count_bufs); });
}

// Nothing is returned, so a failure shows only in the log, and a null context leaves `sizes` as it
// was.
void kolo_svc_get_scratch_bufs_len_zod(ZodServiceContext* ctx, const HostUsecaseParam* params, int32_t count,
                                       uint32_t* sizes, int32_t num_sizes) {
  RunChecked(__func__, ctx, [&] {
    ctx->GetScratchReq({params, count}, sizes, num_sizes);
    return KOLO_OK;
  });
}

uint32_t kolo_svc_set_scratch_bufs_zod(ZodServiceContext* ctx, const HostUsecaseParam* params, int32_t count,
                                       const HostScratchBuf* bufs, int32_t num_bufs) {
  return RunChecked(__func__, ctx, [&] { return ctx->SetScratch({params, count}, bufs, num_bufs); });
}

uint32_t kolo_svc_unset_scratch_bufs_zod(ZodServiceContext* ctx) {
  return RunChecked(__func__, ctx, [&] { return ctx->UnsetScratch(); });
}

// Only the context is checked here; the ports and parameters go on to OpenUsecase as they are. The
// unnamed number is ignored.
uint32_t kolo_svc_open_zod(ZodServiceContext* ctx, uint32_t, const HostPortDesc* in_port, const HostPortDesc* out_port,
                           const HostUsecaseParam* params, int32_t count) {
  return RunChecked(__func__, ctx, [&] { return ctx->OpenUsecase(in_port, out_port, {params, count}); });
}

uint32_t kolo_svc_close_zod(ZodServiceContext* ctx) {
  return RunChecked(__func__, ctx, [&] { return ctx->CloseUsecase(); });
}

uint32_t kolo_svc_lpm_zod(ZodServiceContext* ctx, uint32_t enter) {
  return RunChecked(__func__, ctx, [&] { return ctx->Lpm(enter != 0); });
}

// ---- Frames ----

uint32_t kolo_svc_get_inout_bufs_req_zod(ZodServiceContext* ctx, const HostDynCtrls* dyn, uint32_t max,
                                         HostBufReq* req) {
  return RunChecked(__func__, ctx, [&] { return ctx->GetInOutReq(dyn, max != 0, req); });
}

uint32_t kolo_svc_process_zod(ZodServiceContext* ctx, const HostDynCtrls* dyn, const void*, const void*,
                              const HostFrameGroup* in_group, HostFrameGroup* out_group, HostBufReq* req) {
  // The timing wraps the work inside the check, so a call with a null context is not timed. As
  // above, the name is captured outside the lambda to keep that of the exported function.
  const auto process = [&] { return ctx->Process(dyn, in_group, out_group, req); };
  return RunChecked(__func__, ctx, [&, name = __func__] { return zod::driver::impl::Timed(name, process); });
}

uint32_t kolo_svc_process_reset_zod(ZodServiceContext* ctx) {
  return RunChecked(__func__, ctx, [&] { return ctx->Reset(); });
}

// ---- Tuning ----

void kolo_svc_get_num_tuning_params_zod(uint32_t* count) {
  // Needs no context, because the count is a constant; the required pointer is the output itself.
  RunChecked(__func__, count, [&] {
    *count = kNumTuningParams;
    return KOLO_OK;
  });
}

uint32_t kolo_svc_get_tuning_params_zod(void* buffer, uint32_t size) {
  ZOX_TRACE("%s: Enter\n");
  if (buffer == nullptr) return ZOX_FAIL(KOLO_FAILED, "%s: Null pointer received\n");
  // The table is copied whole or not at all: a buffer one byte short stays untouched. In a longer
  // buffer only the front is written.
  if (size < sizeof kTuningDescriptors) return KOLO_BAD_TUNING_CONTENT;
  std::memcpy(buffer, kTuningDescriptors.data(), sizeof kTuningDescriptors);
  ZOX_TRACE("%s: Exit\n");
  return KOLO_OK;
}

uint32_t kolo_svc_apply_tuning_params_frombuff_zod(ZodServiceContext* ctx, const void* buffer, uint32_t size) {
  ZOX_TRACE("%s: Enter\n");
  // The buffer is judged before the context, so a call with both wrong returns
  // KOLO_BAD_TUNING_BUFFER.
  if (buffer == nullptr || size < kMinTuningBufferSize) {
    return ZOX_FAIL(KOLO_BAD_TUNING_BUFFER, "%s: Invalid input parameters\n");
  }
  if (ctx == nullptr) return ZOX_FAIL(KOLO_FAILED, "%s: Null pointer received\n");
  // The records change the tuning held by this context, and the status of applying them is
  // returned unchanged.
  const uint32_t status = ApplyTuningRecords(__func__, buffer, size, ctx->tuning());
  ZOX_TRACE("%s: Exit\n");
  return status;
}
