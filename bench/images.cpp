// BREL transfers and the plane checksum, against a memcpy of the same linear 1920x1080 frame.
#include <cstdlib>
#include <string>

#include "support/owned_image.h"
#include "timing.h"
#include "zox/brel/breldma_app.h"
#include "zox/image_plane.h"

namespace {

using namespace zox::breldma_app;

constexpr uint32_t kWidth = 1920;
constexpr uint32_t kHeight = 1080;

// A call that fails early would look like a very fast one, so any status but ZOX_OK ends the
// program, inside the timed calls too.
void Require(int status) {
  if (status != ZOX_OK) std::exit(EXIT_FAILURE);
}

void BenchTransfers(const std::string& name, FmtDesc fmt) {
  test::OwnedImage linear(test::DescOf(fmt.linear(), kWidth, kHeight));
  test::OwnedImage compressed(test::DescOf(fmt.brel(), kWidth, kHeight));
  linear.Randomize(1);
  const uint32_t scratch_size = BreldmaApp::GetScratchBufProp().size;
  // The scratch memory is declared before the app, so it is destroyed after it and outlives the
  // app's use of it.
  const test::Buffer scratch(scratch_size);
  BreldmaApp app;
  // The app is initialised first and then opened for one pair of formats and one size. Each call
  // of BenchTransfers does this with an app of its own, outside the timed part.
  Require(app.Init());
  Require(app.OpenUsecase({fmt, kWidth, kHeight}, {scratch.address(), scratch_size}));

  // The yardstick copies the linear image of this pair, so P010 is measured against a larger copy
  // than NV12.
  const bench::Yardstick copy{"memcpy", bench::MemcpyMs(linear.memory.size())};
  const double encode_ms = bench::BestMs([&] { Require(app.Encode(linear.image, compressed.image, {})); });
  // Decoding reads what the last encode left in `compressed`, so encoding has to be timed first.
  // It writes back over the linear image.
  const double decode_ms = bench::BestMs([&] { Require(app.Decode(compressed.image, linear.image, {})); });
  bench::Report(("encode " + name).c_str(), encode_ms, {copy});
  bench::Report(("decode " + name).c_str(), decode_ms, {copy});
}

void BenchChecksum() {
  const test::OwnedImage frame(test::DescOf(IMAGE_FMT_NV12, kWidth, kHeight));
  frame.Randomize(1);
  uint64_t sum = 0;
  const double ms = bench::BestMs([&] { Require(image_planes_get_crc_all(frame.planes(), &sum)); });
  bench::Report("image_planes_get_crc_all", ms, {{"memcpy", bench::MemcpyMs(frame.memory.size())}});
}

}  // namespace

int main() {
  BenchTransfers("NV12, BREL NV12", {IMAGE_FMT_NV12, IMAGE_FMT_NV12_BREL});
  BenchTransfers("P010, BREL P010", {IMAGE_FMT_P010, IMAGE_FMT_P010_BREL});
  BenchTransfers("P010, BREL TP10", {IMAGE_FMT_P010, IMAGE_FMT_TP10_BREL});
  BenchTransfers("NV12, BREL P010 (cross-depth)", {IMAGE_FMT_NV12, IMAGE_FMT_P010_BREL});
  BenchTransfers("NV12, BREL TP10 (cross-depth)", {IMAGE_FMT_NV12, IMAGE_FMT_TP10_BREL});
  BenchChecksum();
}
