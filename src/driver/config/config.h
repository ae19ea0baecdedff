// Turns a use case into what the driver builds for it: the descriptor of its data, and the use case of each module.
//
// Both come in two forms:
//
//   strict     to open a use case: every rule applies, every descriptor is exactly what this use case needs
//   flexible   to size the scratch for a worst case: next to no rule applies, and descriptors are large enough for all
//              that it stands for (both orientations, square frames, linear and compressed)
#pragma once

#include <utility>

#include "driver/data/data.h"
#include "driver/modules.h"
#include "driver/records.h"
#include "driver/vote/vote_config.h"
#include "zox/image_limits.h"

namespace zod::driver::impl {

// The algorithm and the optical flow see frames rounded up to whole blocks.
constexpr int kAlgoBlockSize = kFullResBlockSize;

// `usecase` as the driver acts on it: without `usecase_options_en`, all its options are 0.
zod_driver_usecase_params_t EffectiveUsecase(const zod_driver_params_t& params,
                                             const zod_driver_usecase_params_t& usecase);

// The driver itself makes the processing-size frames, with the vision engine's downscaler.
bool InternalDownscaleEnabled(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase);
// The host supplies them.
bool ExternalDownscaleEnabled(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase);

// The algorithm, or the optical flow, reads `in_linear_image` and not `in_copy_image`.
bool AlgoReadsLinearFrames(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase);
bool FlowReadsLinearFrames(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase);

// The host's motion metadata has a low-resolution part that is used.
inline bool TakesLowResMbi(const zod_driver_usecase_params_t& usecase) {
  return usecase.low_res_mbi_en && !usecase.low_res_mbi_disable;
}

// The algorithm never sees such frames; where it would, it gets NV12.
constexpr bool Is10Bit(image_fmt_t fmt) {
  return fmt == IMAGE_FMT_P010 || fmt == IMAGE_FMT_P010_BREL || fmt == IMAGE_FMT_TP10_BREL;
}

// Refuses, naming size and limit, outputs that are too small or too large for the modules.
int CheckFrameSize(const zod_driver_usecase_params_t& usecase);
// The same for frames that the scratch cannot hold. With its padding, one can take more than another of a larger area.
int CheckFrameSize(const zod_driver_usecase_params_t& usecase, const DriverData::Desc& desc, const DriverData& data);

// All of these return {status, result}.

std::pair<int, ModulesConfig> GetDriverModulesConfig(const zod_driver_params_t& params);
std::pair<int, ImageLimits> GetAlgoTopImageLimits(int block_size);

// One element in each batch that the use case needs; a pipeline multiplies them by what it keeps in flight.
std::pair<int, DriverData::Desc> GetDriverDataDesc(const zod_driver_params_t& params,
                                                   const zod_driver_usecase_params_t& usecase);
std::pair<int, DriverData::Desc> GetDriverDataDescFlexible(const zod_driver_params_t& params,
                                                           const zod_driver_usecase_params_t& usecase);

std::pair<int, ModulesUsecaseConfig> GetDriverModulesUsecaseConfig(const zod_driver_params_t& params,
                                                                   const zod_driver_usecase_params_t& usecase,
                                                                   const vote::VoteConfig& vote_config);
std::pair<int, ModulesUsecaseConfig> GetDriverModulesUsecaseConfigFlexible(const zod_driver_params_t& params,
                                                                           const zod_driver_usecase_params_t& usecase,
                                                                           const vote::VoteConfig& vote_config);

}  // namespace zod::driver::impl
