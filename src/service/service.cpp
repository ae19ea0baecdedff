// The life cycle of a context: init, scratch, open and close, reset, low power.
#include "service/service.h"

#include <vector>

#include "engine/fint/zod_fint.h"
#include "engine/mvr/mvr_hw.h"
#include "service/controls.h"
#include "service/ports.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

using namespace zod::service;

ZodServiceContext::~ZodServiceContext() {
  // Init sets initialized_ as its last step, so after a failed Init there is no tuning to
  // terminate here.
  if (initialized_) zod_mc_config_tuning_term(&tuning_);
}

int ZodServiceContext::Init(bool secure) {
  const zod_driver_params_t params = {
      .usecase_options_en = 1,
      .secure = secure,
      .fint_supported = zod::fint::ZodFint::Supported(),
      .mvr_supported = zod::hw::mvr::Mvr::Supported(),
  };
  if (const int status = driver_.Init(params)) return ZOX_FAIL(status, "%s: Failed to initialize the ZOD driver\n");
  if (zod_mc_config_tuning_init(&tuning_) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to initialize zod_mc_config_tuning\n");
  }
  initialized_ = true;
  return ZOX_OK;
}

// ---- Scratch ----

auto ZodServiceContext::PlanScratch(const char* reporter, ParamList params) const -> std::optional<ScratchPlan> {
  // The plan is not stored: the two queries and SetScratch each derive it from the params they are
  // given, so the buffers match only if the host passes the same params each time.
  ScratchPlan plan{};
  if (GetWorstcaseDriverUsecaseParamsFromKolo(params, plan.worst_case) != ZOX_OK) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to retrieve driver usecase params\n", reporter);
    return std::nullopt;
  }
  if (driver_.GetNumScratchReq(plan.worst_case, plan.num_bufs) != ZOX_OK) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to retrieve number of required scratch buffers\n", reporter);
    return std::nullopt;
  }
  return plan;
}

// A failed plan also reads as 0; only the log tells it from a use case that needs no scratch.
uint32_t ZodServiceContext::GetNumScratchReq(ParamList params) const {
  const std::optional<ScratchPlan> plan = PlanScratch(__func__, params);
  return plan ? plan->num_bufs : 0;
}

void ZodServiceContext::GetScratchReq(ParamList params, uint32_t* sizes, int32_t num_sizes) {
  if (sizes == nullptr) return ZOX_ERROR("%s: Null pointer received\n");
  const std::optional<ScratchPlan> plan = PlanScratch(__func__, params);
  if (!plan) return;
  // The host's array may be longer than needed; the surplus entries are not written.
  if (plan->num_bufs > num_sizes) return ZOX_ERROR("%s: Insufficient number of scratch requirement buffers provided\n");

  std::vector<zod_buf_prop_t> props(plan->num_bufs);
  if (driver_.GetScratchReq(plan->worst_case, props.data(), plan->num_bufs) != ZOX_OK) {
    return ZOX_ERROR("%s: Failed to retrieve the scratch requirements\n");
  }
  for (int i = 0; i < plan->num_bufs; ++i) {
    // Only sizes go back to the host, so it could not learn of an alignment above
    // kKoloScratchAlign. SetScratch checks the addresses against that same constant.
    if (props[i].alignment > kKoloScratchAlign) return ZOX_ERROR("%s: Unsupported buffer alignment requirement\n");
    sizes[i] = props[i].size;
  }
}

uint32_t ZodServiceContext::SetScratch(ParamList params, const HostScratchBuf* bufs, int32_t num_bufs) {
  if (bufs == nullptr) return ZOX_FAIL(KOLO_FAILED, "%s: Null pointer received\n");
  const std::optional<ScratchPlan> plan = PlanScratch(__func__, params);
  if (!plan) return KOLO_FAILED;
  if (plan->num_bufs > num_bufs) return ZOX_FAIL(KOLO_FAILED, "%s: Insufficient number of scratch buffers provided\n");

  // All descriptors are built before the driver is called, so a misaligned buffer is refused
  // before the driver's scratch is touched. Buffers beyond plan->num_bufs are neither checked nor
  // passed on.
  std::vector<zod_buf_desc_t> descs;
  for (int i = 0; i < plan->num_bufs; ++i) {
    const HostScratchBuf& buf = bufs[i];
    if (!zox::IsPointerAligned(buf.address, kKoloScratchAlign)) {
      return ZOX_FAIL(KOLO_FAILED, "%s: Received scratch buffer %d not aligned to %d\n", i, kKoloScratchAlign);
    }
    descs.push_back({buf.fd, reinterpret_cast<uintptr_t>(buf.address), buf.size, buf.offset});
  }
  if (driver_.SetScratch(plan->worst_case, descs.data(), plan->num_bufs) != ZOX_OK) {
    return ZOX_FAIL(KOLO_FAILED, "%s: Failed to set the scratch\n");
  }
  return KOLO_OK;
}

uint32_t ZodServiceContext::UnsetScratch() {
  if (driver_.UnsetScratch() != ZOX_OK) return ZOX_FAIL(KOLO_FAILED, "%s: Failed to unset the scratch\n");
  return KOLO_OK;
}

// ---- Use case ----

uint32_t ZodServiceContext::OpenUsecase(const HostPortDesc* in_port, const HostPortDesc* out_port, ParamList params) {
  if (in_port == nullptr || out_port == nullptr) return ZOX_FAIL(KOLO_NULL_PORT, "%s: Null pointer received\n");

  // Built aside: until the driver is asked, a refusal leaves an earlier use case running.
  const HostPortDesc in = CopyPortFormat(*in_port);
  const HostPortDesc out = CopyPortFormat(*out_port);
  image_fmt_desc_t in_desc;
  image_fmt_desc_t out_desc;
  if (GetImageFmtDesc(in, in_desc) != ZOX_OK)
    return ZOX_FAIL(KOLO_FAILED, "%s: Unable to set input image_fmt_desc_t\n");
  if (GetImageFmtDesc(out, out_desc) != ZOX_OK) {
    return ZOX_FAIL(KOLO_FAILED, "%s: Unable to set output image_fmt_desc_t\n");
  }
  zod_driver_usecase_params_t usecase;
  HostUsecaseOptions options;
  if (GetDriverUsecaseParamsFromKolo(in, out, params, usecase, options) != ZOX_OK) return KOLO_FAILED;

  if (driver_.OpenUsecase(usecase) != ZOX_OK) return ZOX_FAIL(KOLO_FAILED, "%s: Failed to open usecase\n");
  // The driver has to begin the use case at the start of a stream, which is also what is_reset_
  // tells the requirement queries. If it cannot, the new use case is closed again.
  if (ResetImpl() != ZOX_OK) {
    driver_.CloseUsecase();
    return ZOX_FAIL(KOLO_FAILED, "%s: Failed to reset driver\n");
  }

  // Stored only once open and reset have both succeeded, so that port, descriptors and options
  // describe the same use case. The output port is kept with its rounded size, as PlanCall passes
  // it to GetKoloPlaneAttributes.
  out_port_ = out;
  in_fmt_desc_ = in_desc;
  out_fmt_desc_ = out_desc;
  usecase_ = usecase;
  host_opts_ = options;
  // Controls of an earlier use case do not carry over. The external downscale descriptor may be
  // empty here; GetExtDsFrames refuses a process call for which it is still unset.
  controls_ = {kDefaultDynCtrls, DefaultMcConfigParams(usecase, options), options.ext_ds_fmt_desc};
  return KOLO_OK;
}

// Only the driver is told: usecase_, the ports and the format descriptors keep their values until
// the next successful open.
uint32_t ZodServiceContext::CloseUsecase() {
  if (driver_.CloseUsecase() != ZOX_OK) return ZOX_FAIL(KOLO_FAILED, "%s: Failed to close usecase\n");
  return KOLO_OK;
}

uint32_t ZodServiceContext::Reset() {
  ZOX_LOG(ZOX_LOG_HIGH, "%s: Driver reset requested\n", __func__);
  if (ResetImpl() != ZOX_OK) return ZOX_FAIL(KOLO_FAILED, "%s: Failed to reset driver\n");
  return KOLO_OK;
}

int ZodServiceContext::ResetImpl() {
  // Set before the driver is asked, so it holds even if the reset fails: the next requirement
  // query then asks for the inputs of a whole start.
  is_reset_ = true;
  if (const int status = driver_.Reset()) return ZOX_FAIL(status, "%s: Failed to reset driver\n");
  return ZOX_OK;
}

uint32_t ZodServiceContext::Lpm(bool enter) {
  // A change that fails half way is rolled back, so that all modules are in the same state.
  if (enter && driver_.EnterSleep() != ZOX_OK) {
    // The result of the undo is not looked at: the call reports failure either way.
    driver_.ExitSleep();
    return ZOX_FAIL(KOLO_FAILED, "%s: Failed to enter sleep\n");
  }
  if (!enter && driver_.ExitSleep() != ZOX_OK) {
    driver_.EnterSleep();
    return ZOX_FAIL(KOLO_FAILED, "%s: Failed to exit sleep\n");
  }
  return KOLO_OK;
}
