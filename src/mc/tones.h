// What a frame's luma is like as a whole, and what follows from that for all thresholds on errors.
//
//   ToneSums sums;
//   sums.Add(luma, rows);       // for each band, from any thread
//   const int grey_level = GreyLevelFor(previous_tones, sums.tones());
#pragma once

#include <atomic>
#include <cstdint>

#include "mc/plane.h"

namespace mc {

inline constexpr int kToneUnit = 256;  // one grey level

struct Tones {
  int mean = 0;
  int contrast = 0;  // the standard deviation
  int grain = 0;     // the mean difference of neighbouring pixels
};

class ToneSums {
 public:
  // Reads one pixel of the margin.
  void Add(Plane<const uint8_t> luma, RowRange rows);
  Tones tones() const;

 private:
  std::atomic<uint64_t> count_ = 0, sum_ = 0, squares_ = 0, steps_ = 0;
};

// The difference that means as much between these frames as one grey level does between ordinary ones: kToneUnit, or
// down to an eighth of it in dim pictures, where wrong vectors match well too.
int GreyLevelFor(const Tones& previous, const Tones& next);

}  // namespace mc
