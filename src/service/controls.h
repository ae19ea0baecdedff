// The host's per-call controls in the driver's terms: its dynamic controls, and the choice of a McConfig.
#pragma once

#include "driver/records.h"
#include "kolo_svc.h"
#include "service/usecase_params.h"

namespace zod::service {

// What holds after open, until the host brings valid controls: twice the rate.
constexpr zod_dynamic_ctrls_t kDefaultDynCtrls = {.interp_rate = 1, .left_frame_copy = 1, .right_frame_copy = 1};
McConfigParams DefaultMcConfigParams(const zod_driver_usecase_params_t& usecase, const HostUsecaseOptions& options);

// These update their last argument, unless `host` is not valid.
void TranslateDynamicCtrls(const HostDynCtrls& host, const zod_driver_usecase_params_t& usecase,
                           zod_dynamic_ctrls_t& dyn);
void SelectMcConfig(const HostDynCtrls& host, McConfigParams& params);

// Whether super resolution takes them. It judges by itself only when it draws, which may be a call later.
int CheckScalingControls(const zod_driver_usecase_params_t& usecase, const McScalingParams& scaling);

void LogControls(const char* reporter, bool eos_triggered, const zod_dynamic_ctrls_t& dyn,
                 const McConfigParams& params);

}  // namespace zod::service
