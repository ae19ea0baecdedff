/*
 * Exercises the C functions that convert between linear and compressed images, against a simulated
 * platform that counts calls and can be told to fail. The fixture initialises one context and owns
 * a linear, a compressed and a decoded image; tests open the context, encode from the first into
 * the second and decode into the third. Comparing linear with decoded then proves the round trip.
 * Return values are 0 for success and 1 for refusal, and the log text shows which check refused.
 */
#include <gmock/gmock.h>

#include "platform_test.h"
#include "support/log_capture.h"
#include "support/owned_image.h"
#include "support/recorder.h"
#include "zox/appv1_breldma.h"
#include "zox/image_plane.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;

class BrelFunctions : public testing::Test {
 protected:
  BrelFunctions() {
    platform_reset();
    EXPECT_EQ(zox_appv1_breldma_init(&ctx_), 0);
    // Random content makes the comparison meaningful: decoded_ starts out as zeros, so it can
    // match only after a real decode.
    linear_.Randomize(1);
  }
  // Runs after tests that have already closed the context too. Close then returns 1, which is
  // ignored here.
  ~BrelFunctions() override {
    zox_appv1_breldma_close(&ctx_);
    zox_appv1_breldma_destroy(&ctx_);
  }

  int Encode() { return zox_appv1_breldma_encode(&ctx_, linear_.image.buf, compressed_.image.buf); }
  int Decode() { return zox_appv1_breldma_decode(&ctx_, compressed_.image.buf, decoded_.image.buf); }

  LogCapture log_;
  zox_appv1_breldma_t ctx_ = nullptr;
  // Luma occupies 256 * 32 = 8192 bytes although its 24 visible rows need only 6144, so code that
  // derives the chroma position from the height would read the wrong bytes.
  const image_fmt_desc_t desc_ = DescOf(IMAGE_FMT_NV21, 64, 24, 256, 32);  // chroma behind padded luma
  OwnedImage linear_{desc_};
  OwnedImage decoded_{desc_};
  OwnedImage compressed_{DescOf(IMAGE_FMT_NV21_BREL, 64, 24)};
};

TEST_F(BrelFunctions, AFrameSurvivesAcrossALowPowerPeriod) {
  ASSERT_EQ(zox_appv1_breldma_open(&ctx_, &desc_), 0);
  ASSERT_EQ(Encode(), 0);
  EXPECT_EQ(platform_calls("mosk_mem_cache_clean"), 2u);
  ASSERT_EQ(zox_appv1_breldma_enter_lpm(&ctx_), 0);
  // In low power the context refuses to decode, but the compressed image stays valid and decodes
  // after the exit.
  EXPECT_EQ(Decode(), 1);
  EXPECT_TRUE(log_.Contains("zox_appv1_breldma_decode : unable to decode frame (0x"));
  ASSERT_EQ(zox_appv1_breldma_exit_lpm(&ctx_), 0);
  ASSERT_EQ(Decode(), 0);
  EXPECT_EQ(image_planes_compare_all(linear_.planes(), decoded_.planes(), nullptr), 0);
}

TEST_F(BrelFunctions, ASecondCloseLeavesOtherSessionsAlone) {
  ASSERT_EQ(zox_appv1_breldma_open(&ctx_, &desc_), 0);
  ASSERT_EQ(zox_appv1_breldma_close(&ctx_), 0);
  zox_appv1_breldma_t other = nullptr;
  ASSERT_EQ(zox_appv1_breldma_init(&other), 0);
  ASSERT_EQ(zox_appv1_breldma_open(&other, &desc_), 0);
  // The context has no session left, so it must report failure and not touch the one that other
  // has opened. That one still closes with 0 below.
  EXPECT_EQ(zox_appv1_breldma_close(&ctx_), 1);
  EXPECT_EQ(log_.Text(), "zox_appv1_breldma_close : unable to close the breldma application");
  EXPECT_EQ(zox_appv1_breldma_close(&other), 0);
  zox_appv1_breldma_destroy(&other);
}

TEST_F(BrelFunctions, NoSessionIsLostByOpeningAgain) {
  ASSERT_EQ(zox_appv1_breldma_open(&ctx_, &desc_), 0);
  ASSERT_EQ(zox_appv1_breldma_open(&ctx_, &desc_), 0);
  // Leaving low power without having entered it succeeds and adds no session either.
  ASSERT_EQ(zox_appv1_breldma_exit_lpm(&ctx_), 0);
  EXPECT_EQ(platform_brel_sessions(), 1u);
  // Opening again has to close the old session first. When that close fails, the open is refused
  // and the old session stays usable, as the encode shows.
  platform_fail("nDmaApp2_close", 0, 1);
  EXPECT_EQ(zox_appv1_breldma_open(&ctx_, &desc_), 1);
  EXPECT_EQ(Encode(), 0);
  EXPECT_EQ(zox_appv1_breldma_close(&ctx_), 0);
  EXPECT_EQ(platform_brel_sessions(), 0u);
}

TEST_F(BrelFunctions, EachDirectionKeepsItsOwnGeometry) {
  test::Recorder<PlatformBrelOpen> opens;
  ASSERT_EQ(zox_appv1_breldma_open(&ctx_, &desc_), 0);
  ASSERT_EQ(Encode(), 0);
  ASSERT_EQ(zox_appv1_breldma_close(&ctx_), 0);

  OwnedImage wide(DescOf(IMAGE_FMT_NV12, 320, 16, 512, 16)), wide_compressed(DescOf(IMAGE_FMT_NV12_BREL, 320, 16));
  // The first description serves decoding and the second encoding. One session covers both with
  // the larger of each dimension: 64x24 and 320x16 open as 320x24, and again so after low power.
  ASSERT_EQ(zox_appv1_breldma_open_dual_desc(&ctx_, &desc_, &wide.image.fmt_desc), 0);
  ASSERT_EQ(zox_appv1_breldma_enter_lpm(&ctx_), 0);
  ASSERT_EQ(zox_appv1_breldma_exit_lpm(&ctx_), 0);
  EXPECT_THAT(opens.events, ElementsAre(FieldsAre(1, 64, 24), FieldsAre(1, 320, 24), FieldsAre(1, 320, 24)));
  EXPECT_EQ(zox_appv1_breldma_encode(&ctx_, wide.image.buf, wide_compressed.image.buf), 0);
  ASSERT_EQ(Decode(), 0);
  EXPECT_EQ(image_planes_compare_all(linear_.planes(), decoded_.planes(), nullptr), 0);
}

TEST_F(BrelFunctions, RefusesGeometriesThatTheEngineCannotDo) {
  // Cases pass the checks that come before the one they aim at. Width 0 is a multiple of 32 yet
  // below the minimum, 1920x1080 fails only by its stride, and 65792 is 257 * 256, so the stride
  // check lets it through to the last one.
  const std::pair<image_fmt_desc_t, std::string> cases[] = {
      {DescOf(IMAGE_FMT_P010, 128, 16), "unsupported image format used"},
      {DescOf(IMAGE_FMT_NV12, 16, 16), "width must be a multiple of 32, but received 16"},
      {DescOf(IMAGE_FMT_NV12, 0, 16), "width must be at least 32, but received 0"},
      {DescOf(IMAGE_FMT_NV12, 2048, 1084), "height must be a multiple of 8, but received 1084"},
      {DescOf(IMAGE_FMT_NV12, 256, 8), "height must be at least 16, but received 8"},
      {DescOf(IMAGE_FMT_NV12, 1920, 1080), "stride must be a multiple of 256, but received 1920"},
      {DescOf(IMAGE_FMT_NV12, 64, 16, 65792, 16), "unsupported frame 64x16 with stride 65792 and scanlines 16"},
  };
  for (const auto& [desc, message] : cases) {
    // The text is compared as a whole, so messages of the previous case must go first.
    log_.Clear();
    EXPECT_EQ(zox_appv1_breldma_open(&ctx_, &desc), 1);
    EXPECT_EQ(log_.Text(), "init_dma_prop : " + message);
  }
  EXPECT_EQ(zox_appv1_breldma_open(&ctx_, nullptr), 1);
  EXPECT_EQ(zox_appv1_breldma_open(nullptr, &desc_), 1);
  platform_fail("vpDmaApp2_open", 0, 1);
  EXPECT_EQ(zox_appv1_breldma_open(&ctx_, &desc_), 1);
  EXPECT_TRUE(log_.Contains("zox_appv1_breldma_open : unable to open the breldma application"));
  // A failed open leaves nothing that could encode.
  EXPECT_EQ(Encode(), 1);
}

TEST_F(BrelFunctions, WritesNothingWhenABufferIsMissingOrShort) {
  ASSERT_EQ(zox_appv1_breldma_open(&ctx_, &desc_), 0);
  ASSERT_EQ(Encode(), 0);
  const std::vector<uint8_t> encoded = compressed_.Bytes();
  // New content means that an encode which ran in spite of the error would change the compressed
  // bytes compared at the end.
  linear_.Randomize(2);
  // Sets the call counts back, so that the cache cleans of the successful encode above don't count
  // below.
  platform_reset();

  // One byte too few is enough for a refusal. First both linear buffers are short, then the
  // compressed one, and each time both directions must fail, which makes the four messages counted
  // below.
  --linear_.image.buf->size;
  --decoded_.image.buf->size;
  EXPECT_EQ(Encode(), 1);
  EXPECT_EQ(Decode(), 1);
  ++linear_.image.buf->size;
  ++decoded_.image.buf->size;
  --compressed_.image.buf->size;
  EXPECT_EQ(Encode(), 1);
  EXPECT_EQ(Decode(), 1);
  EXPECT_EQ(log_.Count(" : unable to "), 4u);

  EXPECT_EQ(zox_appv1_breldma_encode(&ctx_, nullptr, compressed_.image.buf), 1);
  decoded_.image.buf->addr = 0;
  EXPECT_EQ(Decode(), 1);
  EXPECT_EQ(log_.Count(" : Invalid buffer pointers (0x"), 2u);
  EXPECT_EQ(platform_calls("mosk_mem_cache_clean"), 0u);
  EXPECT_EQ(compressed_.Bytes(), encoded);
  EXPECT_THAT(decoded_.Bytes(), testing::Each(0));
}

}  // namespace
}  // namespace test
