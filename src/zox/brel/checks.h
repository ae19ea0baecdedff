// What the BREL DMA engine accepts: format pairs, image limits, and the checks of use cases and images against
// them. Every check returns 0, or logs what is wrong and returns 1.
#pragma once

#include <utility>

#include "zox/brel/breldma_app.h"

namespace zox::breldma_app {

// Every use case is opened with all of these; the limits and checks below take them for granted.
inline constexpr Features kFeatures{.even_heights = true, .cross_depth = true, .padding = true};

bool IsSupportedPair(FmtDesc fmt);
bool IsCrossDepthPair(FmtDesc fmt);
std::pair<Status, ImageLimits> GetImageLimitsImpl(FmtDesc fmt, bool relaxed_dims);

Status CheckUsecaseParams(const UsecaseParams& usecase, const ImageLimits& limits);
Status CheckWorstUsecaseParams(const UsecaseParams& worst, const UsecaseParams& requested);
Status CheckImages(const UsecaseParams& usecase, const image_t& linear, const image_t& brel);
Status CheckPadParams(const UsecaseParams& usecase, const image_t& brel, const PaddingParams& padding);

}  // namespace zox::breldma_app
