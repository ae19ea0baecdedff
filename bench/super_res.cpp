// Whole frames of a super-resolution session, against the 33 ms that a frame has at 30 frames/s.
#include "super_res.h"

#include <cstdlib>

#include "support/owned_image.h"
#include "support/super_res_session.h"
#include "timing.h"
#include "zox/memory/align.h"

namespace {

constexpr double kFramePeriodMs = 1000.0 / 30;

void Require(int status) {
  if (status != ZOX_OK) std::exit(EXIT_FAILURE);
}

// Linear frames are laid out so that they are used in place.
image_fmt_desc_t Layout(const super_res_frame_desc_t& frame) {
  const uint32_t row_bytes = frame.width * (frame.fmt == IMAGE_FMT_P010 ? 2 : 1);
  return test::DescOf(frame.fmt, frame.width, frame.height, zox::AlignUp(row_bytes, 128), frame.height);
}

void BenchFrame(test::SuperResSession& session, const char* name, const super_res_frame_desc_t& from,
                const super_res_frame_desc_t& to, uint32_t latency = 0) {
  test::OwnedImage in(Layout(from)), out(Layout(to));
  in.Randomize(1);
  Require(session.Open({.in = from, .out = to}));
  const double ms = bench::MedianMs([&] { Require(super_res_process(session, &in.image, &out.image, latency)); }, 30);
  bench::Report(name, ms, {{"frame period", kFramePeriodMs}});
  std::printf("  = %.1f x real time\n", kFramePeriodMs / ms);
  Require(session.Close());
}

}  // namespace

int main() {
  constexpr image_fmt_t kNv12 = IMAGE_FMT_NV12, kP010 = IMAGE_FMT_P010, kBrel = IMAGE_FMT_NV12_BREL;
  test::SuperResSession session;
  BenchFrame(session, "1920x1080 to 3840x2160", {kNv12, 1920, 1080}, {kNv12, 3840, 2160});
  BenchFrame(session, "  10 bits", {kP010, 1920, 1080}, {kP010, 3840, 2160});
  BenchFrame(session, "  compressed output", {kNv12, 1920, 1080}, {kBrel, 3840, 2160});
  BenchFrame(session, "  compressed output, latency 1", {kNv12, 1920, 1080}, {kBrel, 3840, 2160}, 1);
  BenchFrame(session, "1280x720 to 3840x2160", {kNv12, 1280, 720}, {kNv12, 3840, 2160});
  BenchFrame(session, "1920x1080 to 2880x1620", {kNv12, 1920, 1080}, {kNv12, 2880, 1620});
}
