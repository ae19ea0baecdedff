// The networks by themselves; then whole frames of a session, against the 33 ms that a frame has at 30 frames/s.
#include "super_res.h"

#include <cstdlib>

#include "engine_pool/engine_pool.h"
#include "neml/graph.h"
#include "networks/weights.h"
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
  // P010 stores a sample in two bytes. A row of 2880 one-byte samples is padded to 2944 bytes, the
  // next multiple of 128, while 1920 samples of P010 take 3840 bytes and need no padding.
  const uint32_t row_bytes = frame.width * (frame.fmt == IMAGE_FMT_P010 ? 2 : 1);
  return test::DescOf(frame.fmt, frame.width, frame.height, zox::AlignUp(row_bytes, 128), frame.height);
}

// Opens the session for one pair of formats and closes it again, so that main can pass the same
// session from one frame size to the next. Images and opening stay outside the stopwatch.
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

// On one core.
template <class Binary>
void BenchNetwork(const char* name, const Binary& binary, int width, int height) {
  // The weights object is itself the serialized graph. Its size comes from its type, which is why
  // this is a template and takes no pointer. at(0) throws if nothing was read.
  const neml::Graph graph = neml::ReadGraphs(&binary, sizeof binary).at(0);
  // The network gives `outputs` values for each block of input. The division drops a remainder, so
  // width and height should be whole blocks; a block of 16, for instance, would make 120 x 68 =
  // 8160 places of 1920x1088.
  const size_t places = width / graph.block * (height / graph.block);
  test::Buffer in(width * height * neml::kInputChannels), out(places * graph.outputs);
  test::Random(1).Fill(in.data(), in.size());
  engine_pool::LimitThreads(1);
  // Both timings share graph, input and output buffer, and differ in the convolution routine
  // alone.
  const auto time = [&](neml::ConvolveRow convolve) {
    return bench::BestMs([&] { neml::Execute(graph, in.data(), width, height, out.data(), convolve); }, 10);
  };
  const double ms = time(neml::FastestConvolveRow()), plain_ms = time(neml::ConvolveRowPlain);
  bench::Report(name, ms, {{"plain loops", plain_ms}});
  // Counts one multiplication for each weight at each place. Millions per millisecond are
  // thousands of millions per second: 5000 million in 50 ms make 100 G/s.
  const double millions = places * binary.CountWeights() / 1e6;
  std::printf("  = %.0f G multiplications/s, plain loops %.0f\n", millions / ms, millions / plain_ms);
}

}  // namespace

int main() {
  constexpr image_fmt_t kNv12 = IMAGE_FMT_NV12, kP010 = IMAGE_FMT_P010, kBrel = IMAGE_FMT_NV12_BREL;
  BenchNetwork("network 2/1, 1920x1088, one core", networks::kScale2Over1, 1920, 1088);
  BenchNetwork("network 3/1, 1280x736, one core", networks::kScale3Over1, 1280, 736);
  BenchNetwork("network 3/2, 1920x1088, one core", networks::kScale3Over2, 1920, 1088);

  test::SuperResSession session;
  BenchFrame(session, "1920x1080 to 3840x2160", {kNv12, 1920, 1080}, {kNv12, 3840, 2160});
  BenchFrame(session, "  10 bits", {kP010, 1920, 1080}, {kP010, 3840, 2160});
  BenchFrame(session, "  compressed output", {kNv12, 1920, 1080}, {kBrel, 3840, 2160});
  BenchFrame(session, "  compressed output, latency 1", {kNv12, 1920, 1080}, {kBrel, 3840, 2160}, 1);
  BenchFrame(session, "1280x720 to 3840x2160", {kNv12, 1280, 720}, {kNv12, 3840, 2160});
  BenchFrame(session, "1920x1080 to 2880x1620", {kNv12, 1920, 1080}, {kNv12, 2880, 1620});
}
