// From the host's ports and its list of use-case parameters to the driver's use case.
#pragma once

#include <cstdint>
#include <optional>

#include "driver/records.h"
#include "kolo_svc.h"

namespace zod::service {

// The host's list; empty when `entries` is null or `count` is not positive.
struct ParamList {
  const HostUsecaseParam* entries;
  int32_t count;
};

// The host gives fallback strengths in percent; the tables have a row for every ten.
constexpr uint16_t kMaxFallbackPercent = 100;
constexpr uint16_t FallbackStrengthOf(uint16_t percent) { return percent / 10; }

// The parameters that stay with the service.
struct HostUsecaseOptions {
  bool mvr_no_overlap = false;
  bool camera_2x_into_1x_mv = false;
  bool camera_gfb_decision_disable = false;
  std::optional<uint16_t> local_fb_strength_level;  // 0 to 10
  std::optional<image_fmt_desc_t> ext_ds_fmt_desc;  // given: the controls may not change it
  uint32_t max_num_initial_frame_repeats = 0;
};

// After a failure of these two, which they have logged, the results are of no use.
int GetDriverUsecaseParamsFromKolo(const HostPortDesc& in_port, const HostPortDesc& out_port, ParamList params,
                                   zod_driver_usecase_params_t& usecase, HostUsecaseOptions& options);
// The use case that needs the most scratch under `params`.
int GetWorstcaseDriverUsecaseParamsFromKolo(ParamList params, zod_driver_usecase_params_t& usecase);

// Describes the metadata buffers of a HostMbiFormat for `usecase`: at full, then at low resolution.
int GetKoloMbiProps(uint32_t ext_mbi_format, const zod_driver_usecase_params_t& usecase, HostMbiProps props[2]);

}  // namespace zod::service
