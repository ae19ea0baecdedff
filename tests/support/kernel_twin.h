// The one comparison of a fast kernel with its obvious form. A kernel is a row of a table of KernelTwin:
//
//   tests:  for (const KernelTwin& twin : kTwins) EXPECT_EQ(test::CompareTwins(twin), "");
//   bench/: for (const KernelTwin& twin : kTwins) bench::ReportTwin(twin);
//
// Keep the table and the obvious forms in a header beside the test, so that bench/ can include it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>

#include "support/buffers.h"

namespace test {

// What both forms are called with. Each plane has `height` rows of `width` samples; a kernel uses what it needs.
struct TwinCall {
  const uint8_t* in[4];
  uint8_t* out;
  ptrdiff_t stride;  // bytes, of all planes
  int width;
  int height;
  uint32_t random;  // for the kernel's other arguments, such as a phase
};

// The sizes that a kernel accepts.
struct TwinShape {
  int min_width = 1;
  int max_width = 300;
  int width_step = 1;
  int min_height = 1;
  int max_height = 20;
  int height_step = 1;
  int bytes_per_sample = 1;  // the most that one of its planes needs
  int row_alignment = 1;     // bytes; also the least that rows are padded to
};

struct KernelTwin {
  const char* name;
  std::function<void(const TwinCall&)> plain;
  std::function<void(const TwinCall&)> fast;
  TwinShape shape = {};
};

// Random inputs and an output with guard bytes around it. Seed 0 gives aligned rows without padding.
class TwinPlanes {
 public:
  TwinPlanes(const KernelTwin& twin, int width, int height, uint32_t seed = 0);
  TwinCall Call() const { return call_; }
  const Buffer& guarded_output() const { return output_; }

 private:
  Buffer inputs_[4];
  Buffer output_;
  TwinCall call_;
};

// Runs both forms on random sizes, strides and contents, extreme values among them, and compares every byte of the
// output and around it. Returns "" or a description of the first difference.
std::string CompareTwins(const KernelTwin& twin, int rounds = 40);

}  // namespace test
