/*
 * Sums up sampled luma rows, turns the sums into mean, contrast and grain, and derives from two
 * frames' tones the scale for error thresholds.
 */
#include "mc/tones.h"

#include <algorithm>
#include <cmath>

#include "sebu.h"

namespace mc {

SEBU_CLONES void ToneSums::Add(Plane<const uint8_t> luma, RowRange rows) {
  constexpr int kRowsPerSample = 4;  // that tells them well enough
  uint64_t count = 0, sum = 0, squares = 0, steps = 0;
  for (int y = rows.begin; y < rows.end; y += kRowsPerSample) {
    const uint8_t* row = luma.Row(y);
    uint32_t row_sum = 0, row_squares = 0, row_steps = 0;
    for (int x = 0; x < luma.cols; ++x) {
      row_sum += row[x];
      row_squares += row[x] * row[x];
      row_steps += std::abs(row[x] - row[x + 1]);
    }
    count += luma.cols;
    sum += row_sum;
    squares += row_squares;
    steps += row_steps;
  }
  // The four sums are not updated as one, so tones() must wait until every band has been added.
  count_ += count;
  sum_ += sum;
  squares_ += squares;
  steps_ += steps;
}

Tones ToneSums::tones() const {
  // Needs a count above zero. The mean is rounded down, so its square cannot exceed the mean
  // square and the unsigned difference never wraps.
  const uint64_t mean = sum_ * kToneUnit / count_, variance = squares_ * kToneUnit * kToneUnit / count_ - mean * mean;
  return {static_cast<int>(mean), static_cast<int>(std::sqrt(variance)), static_cast<int>(steps_ * kToneUnit / count_)};
}

int GreyLevelFor(const Tones& previous, const Tones& next) {
  // Of ordinary pictures, in grey levels. With more grain than this the errors are large whatever the contrast is.
  constexpr int kContrast = 40, kGrain = 4;
  // A contrast of 20 grey levels is 5120 here, and 5120 / 40 gives 128, half of kToneUnit.
  const int by_contrast = std::max(previous.contrast, next.contrast) / kContrast;
  const int by_grain = std::min(previous.grain, next.grain) / kGrain;
  return std::clamp(std::max(by_contrast, by_grain), kToneUnit / 8, kToneUnit);
}

}  // namespace mc
