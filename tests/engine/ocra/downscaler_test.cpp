/*
 * Runs the downscaler against a platform library whose calls can be counted and made to fail, and
 * checks pixels, status codes and log lines. A Rig owns the images, the use case parameters and
 * the scaler; Open hands the parameters over and Scale runs one source and destination pair.
 * Images are registered only while the use case is closed, so a test adds them and changes the
 * parameters before it calls Open. The log gathers in the fixture, and TakeMessages empties it, so
 * the next check starts from nothing. The Rig dies with the test body, before the fixture counts
 * what is still open on the library.
 */
#include "engine/ocra/downscaler.h"

#include <deque>

#include "brel_layout.h"
#include "engine/ocra/ocra_test_support.h"
#include "support/allocation_count.h"

namespace test {
namespace {

using namespace zod::downscaler_ocra;
using zod::ocra::downscaler_alpha::Interpolation;
using DownScalerTest = OcraTest;

struct Rig {
  Rig() { EXPECT_EQ(scaler.Init({}), 0); }

  // A registered image.
  OwnedImage& Image(uint32_t width, uint32_t height, image_fmt_t fmt = IMAGE_FMT_NV12_Y) {
    // A deque keeps references to its elements valid when it grows at the end, so a test can hold
    // src while it adds dst.
    OwnedImage& image = images.emplace_back(EngineDescOf(fmt, width, height));
    EXPECT_EQ(scaler.RegisterBuf(SessionBufOf(image.memory)), 0);
    return image;
  }
  int32_t Open() { return scaler.OpenUsecase(usecase); }
  int32_t Scale(const OwnedImage& src, OwnedImage& dst, Interpolation interpolation = {}, ProcOpts opts = {}) {
    return scaler.Process({.interpolation = interpolation, .src = &src.image}, {&dst.image}, opts);
  }

  std::deque<OwnedImage> images;
  UsecaseParams usecase = {.fmts = {IMAGE_FMT_NV12_Y, IMAGE_FMT_NV12_Y},
                           .max_src_width = 1920,
                           .max_src_height = 1080,
                           .min_dst_width = 16,
                           .min_dst_height = 16};
  // Declared last and so destroyed first, while the images that it has registered still have their
  // memory.
  DownScaler scaler;
};

TEST_F(DownScalerTest, AveragesFourPixelsWithoutAllocating) {
  Rig rig;
  OwnedImage &src = rig.Image(64, 64), &dst = rig.Image(32, 32);
  // The four pixels add up to 101, and a quarter of that is 25.25, which is stored as 25.
  src.Row(0, 0)[0] = 10, src.Row(0, 0)[1] = 20;
  src.Row(0, 1)[0] = 30, src.Row(0, 1)[1] = 41;
  ASSERT_EQ(rig.Open(), 0);
  {
    CleanRecorder cleans;
    ASSERT_EQ(rig.Scale(src, dst, {}, {.flush_dst = true}), 0);
    // One range only: the source is not cleaned, because flush_dst is the only option set.
    EXPECT_EQ(cleans.ranges, std::vector{RangeOf(dst.memory)});
  }
  EXPECT_EQ(dst.memory[0], 25);

  // Counted after a first run, so what is allocated once while opening or starting up does not
  // matter here.
  const uint64_t before = AllocationCount();
  rig.Scale(src, dst);
  EXPECT_EQ(AllocationCount(), before);
}

TEST_F(DownScalerTest, HandsTheInterpolationOptionToTheEngine) {
  Rig rig;
  OwnedImage &src = rig.Image(64, 64), &dst = rig.Image(16, 16);
  src.memory[0] = 160;  // in the corner of its 4x4 cell, which bilinear samples do not reach
  ASSERT_EQ(rig.Open(), 0);
  // From 64 to 16 the factor is 4, so a cell has 16 pixels and its average is 160 / 16 = 10.
  // Option 1 gives 0 because its samples miss the corner.
  for (const auto& [option, value] : {std::pair{1u, 0}, {0u, 10}, {2u, 10}}) {
    ASSERT_EQ(rig.Scale(src, dst, Interpolation(option)), 0);
    EXPECT_EQ(dst.memory[0], value);
  }
}

TEST_F(DownScalerTest, ReadsACompressedFrameOnceItIsWritten) {
  Rig rig;
  rig.usecase.fmts = {IMAGE_FMT_NV21_BREL, IMAGE_FMT_NV21};
  OwnedImage &src = rig.Image(64, 64, IMAGE_FMT_NV21_BREL), &dst = rig.Image(32, 32, IMAGE_FMT_NV21);
  src.memory.Fill(90);
  ASSERT_EQ(rig.Open(), 0);
  // The memory holds pixels but no finished compressed frame yet, so the library fails and the
  // scaler turns its code 5 into status 1.
  EXPECT_EQ(rig.Scale(src, dst), 1);
  EXPECT_EQ(TakeMessages(log_),
            (Messages{"Failed to process using downscaler, ret: 5", "Failed to process using downscaler"}));
  brel::Frame(src.memory.data(), *brel::FormatOf(IMAGE_FMT_NV21_BREL), 64, 64).Finish();
  EXPECT_EQ(rig.Scale(src, dst), 0);
  EXPECT_EQ(dst.Row(0, 31)[31], 90);
}

TEST_F(DownScalerTest, WritesACompressedLumaThatCanBeRead) {
  Rig rig;
  rig.usecase.fmts = {IMAGE_FMT_NV12_Y, IMAGE_FMT_NV12_Y_BREL};
  OwnedImage &src = rig.Image(64, 64), &dst = rig.Image(32, 32, IMAGE_FMT_NV12_Y_BREL);
  src.memory.Fill(90);
  ASSERT_EQ(rig.Open(), 0);
  ASSERT_EQ(rig.Scale(src, dst), 0);
  // The output is read back through the layout helper, since its bytes are not plain rows of
  // pixels.
  const brel::Frame written(dst.memory.data(), *brel::FormatOf(IMAGE_FMT_NV12_Y_BREL), 32, 32);
  EXPECT_TRUE(written.IsWritten());
  EXPECT_EQ(written.luma().Row(31)[31], 90);
}

TEST_F(DownScalerTest, RepeatsTheEdgeUpToStrideAndScanlines) {
  Rig rig;
  OwnedImage &src = rig.Image(40, 36), &dst = rig.Image(20, 18);
  // Random content makes neighbours differ, so a wrong edge pixel would show.
  src.Randomize(1);
  ASSERT_EQ(rig.Open(), 0);
  ASSERT_EQ(rig.Scale(src, dst), 0);
  // The destination is 20x18, but its stride is 128 and it has 32 scanlines. The pixel at (100,
  // 25), for example, has to repeat the one at (19, 17).
  for (uint32_t y = 0; y < 32; ++y) {
    for (uint32_t x = 0; x < 128; ++x) ASSERT_EQ(dst.Row(0, y)[x], dst.Row(0, std::min(y, 17u))[std::min(x, 19u)]);
  }
}

TEST_F(DownScalerTest, HoldsSizesAgainstTheUsecaseAndTheFactor) {
  // Each refused case breaks one rule. 1920 / 240 is exactly 8 and passes, while 1920 / 239 is
  // about 8.03. 1921 would enlarge the width, 1922 is above the maximum of 1920, and 14 is below
  // the minimum of 16 although the factor 64 / 14 is allowed.
  const struct {
    uint32_t src_width, dst_width, dst_height;
    Messages messages;
  } cases[] = {
      {1920, 240, 135, {}},
      {1920, 1920, 1080, {}},
      {1920, 239, 135, {"Invalid downscale configuration 1920x1080 to 239x135, maximum supported scale factor is 8"}},
      {1920, 1921, 540, {"Invalid downscale configuration 1920x1080 to 1921x540"}},
      {1922,
       960,
       540,
       {"Image dimensions 1922x1080 larger than max provided in usecase parameters 1920x1080", "Invalid source image"}},
      {64,
       14,
       540,
       {"Image dimensions 14x540 smaller than min provided in usecase parameters 16x16", "Invalid destination image"}},
  };
  for (const auto& c : cases) {
    Rig rig;
    OwnedImage &src = rig.Image(c.src_width, 1080), &dst = rig.Image(c.dst_width, c.dst_height);
    src.memory.Fill(70);
    ASSERT_EQ(rig.Open(), 0);
    const bool valid = c.messages.empty();
    EXPECT_EQ(rig.Scale(src, dst), valid ? 0 : 1);
    // The last pixel of the last row tells whether the whole image was written; a refused run
    // leaves it at 0.
    EXPECT_EQ(dst.Row(0, c.dst_height - 1)[c.dst_width - 1], valid ? 70 : 0);
    EXPECT_EQ(TakeMessages(log_), valid ? Messages{} : c.messages + Messages{"Invalid process parameters"});
  }
}

TEST_F(DownScalerTest, RefusesImagesThatItCannotUse) {
  Rig rig;
  OwnedImage &image = rig.Image(64, 64), &other_format = rig.Image(64, 64, IMAGE_FMT_NV21_Y);
  // The first has the right stride and scanlines but is not registered, so it gets as far as the
  // translation. The second fails earlier, at the limits.
  OwnedImage unregistered(EngineDescOf(IMAGE_FMT_NV12_Y, 64, 64)), tight(DescOf(IMAGE_FMT_NV12_Y, 64, 64));
  ASSERT_EQ(rig.Open(), 0);
  EXPECT_EQ(rig.scaler.Process({}, {&image.image}, {}), 2);
  EXPECT_TRUE(log_.Contains("CheckProcParams: Received NULL images"));
  EXPECT_EQ(rig.Scale(other_format, image), 1);
  EXPECT_TRUE(log_.Contains("CheckImageSrc: Image format 5 does not match format provided in usecase parameters 2"));
  EXPECT_EQ(rig.Scale(image, tight), 1);
  EXPECT_TRUE(log_.Contains("CheckImageDst: Given image not compatible with image limits"));
  EXPECT_EQ(rig.Scale(unregistered, image), 1);
  EXPECT_TRUE(log_.Contains("Process: Failed to translate source image"));
  // All four refusals come before the library is asked to scale anything.
  EXPECT_EQ(platform_calls("kovaScaledown_Sync"), 0u);
}

TEST_F(DownScalerTest, MixesOnlyFormatsOfOneFamily) {
  EXPECT_TRUE(DownScaler::FmtDescSupported({IMAGE_FMT_NV12_Y_BREL, IMAGE_FMT_NV12_Y}));
  EXPECT_FALSE(DownScaler::FmtDescSupported({IMAGE_FMT_NV12, IMAGE_FMT_NV21}));
  EXPECT_EQ(DownScaler::GetImageLimits({IMAGE_FMT_P010_Y, IMAGE_FMT_P010_Y}).first, 1);
  Rig rig;
  rig.usecase.fmts = {IMAGE_FMT_NV12, IMAGE_FMT_NV12_Y};
  // Refused already at opening, and the messages run from the innermost check outwards.
  EXPECT_EQ(rig.Open(), 1);
  EXPECT_EQ(TakeMessages(log_), (Messages{"Unsupported format descriptor", "Invalid usecase parameters",
                                          "Failed to open downscaler usecase"}));
}

TEST_F(DownScalerTest, GoesThroughItsStates) {
  Rig rig;
  OwnedImage &src = rig.Image(64, 64), &dst = rig.Image(32, 32);
  // Ties status to log: a step without messages must return 0, one with messages must return 1.
  // Taking the messages also clears them for the next step.
  const auto expect = [&](int32_t status, const Messages& messages) {
    EXPECT_EQ(status, messages.empty() ? 0 : 1);
    EXPECT_EQ(TakeMessages(log_), messages);
  };
  expect(rig.Scale(src, dst), {"Cannot process using a closed usecase"});
  expect(rig.Open(), {});
  // Opening twice is accepted and does not create a second instance.
  expect(rig.Open(), {});
  EXPECT_EQ(platform_kova_usage().instances, 1u);
  expect(rig.scaler.RegisterBuf(SessionBufOf(src.memory)), {"Cannot register buffer while usecase is active"});
  expect(rig.scaler.DeRegisterBufs(), {"Cannot deregister buffers while usecase is active"});
  expect(rig.scaler.EnterSleep(), {});
  expect(rig.Scale(src, dst), {"Cannot process while the session is stopped"});
  expect(rig.scaler.ExitSleep(), {});
  // Event 7 is not fatal: the next run succeeds. Only event 0 below ends the session.
  platform_kova_post_event(0, 7);
  log_.Clear();
  expect(rig.Scale(src, dst), {});

  platform_kova_post_event(0, 0);
  log_.Clear();
  const Messages fatal = {"Received async fatal session event", "Invalid session state"};
  expect(rig.Scale(src, dst), fatal);
  expect(rig.scaler.ExitSleep(), fatal);
  // After the fatal event closing still works, and it has to come before DeRegisterBufs, which
  // refuses while the use case is active.
  expect(rig.scaler.CloseUsecase(), {});
  expect(rig.Open(), fatal);
  expect(rig.scaler.RegisterBuf(SessionBufOf(src.memory)), fatal);
  expect(rig.scaler.DeRegisterBufs(), {});
}

TEST_F(DownScalerTest, OpensAgainAfterAFailureOfTheLibrary) {
  for (const char* call : {"kovaInitScaledown", "kovaStartSession", "kovaStopSession", "kovaDeInitScaledown"}) {
    SCOPED_TRACE(call);
    Rig rig;
    OwnedImage &src = rig.Image(64, 64), &dst = rig.Image(32, 32);
    platform_fail(call, 0, 7);
    // Covers both kinds of failure: if Open fails, the close is skipped; if Open returns 0, the
    // failure has to show in CloseUsecase. The armed call fails once, so the second Open succeeds.
    EXPECT_EQ(rig.Open() || rig.scaler.CloseUsecase(), true);
    EXPECT_EQ(rig.Open(), 0);
    EXPECT_EQ(rig.Scale(src, dst), 0);
  }
}

// Nothing closes the use case here, so the destructor has to do it at the end of the body,
// although the first stop fails.
TEST_F(DownScalerTest, LeavesNothingBehindWhenItsSessionWillNotStopAtFirst) {
  Rig rig;
  rig.Image(64, 64);
  ASSERT_EQ(rig.Open(), 0);
  platform_fail("kovaStopSession", 0, 7);  // for the destructor; the fixture looks at what is left
}

TEST_F(DownScalerTest, RefusesEverythingAfterAFailedInit) {
  for (const char* call : {"kovaCreateSession", "kovaScaledownQueryConfigIndices"}) {
    // Not a Rig, whose constructor expects Init to succeed.
    DownScaler scaler;
    platform_fail(call, 0, 7);
    // A braced list is evaluated from left to right, so Init fails first and the other calls meet
    // a scaler without a session.
    for (const int32_t status :
         {scaler.Init({}), scaler.RegisterBuf({}), scaler.DeRegisterBufs(), scaler.OpenUsecase({}),
          scaler.Process({}, {}, {}), scaler.CloseUsecase(), scaler.EnterSleep(), scaler.ExitSleep()}) {
      EXPECT_EQ(status, 1) << call;
    }
  }
}

}  // namespace
}  // namespace test
