// Picture quality as a number: every second frame of a clip is dropped, made again on the engine road, and compared.
#pragma once

#include <string>
#include <vector>

#include "support/pictures.h"

namespace test {

// PSNR of the mean squared error over all re-created frames, and that of a plain blend.
struct Quality {
  double luma;
  double luma_of_blend;
  double chroma;
  double chroma_of_blend;
};

Quality MeasureQuality(const std::vector<Picture>& clip);

struct QualityScene {
  std::string name;
  Scene scene;
  double least_psnr;  // of the luma
};

std::vector<QualityScene> QualityScenes();

// 21 frames of 640x480.
std::vector<Picture> DrawClip(const Scene& scene);

}  // namespace test
