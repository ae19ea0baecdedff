#include "driver/inputs/proc_ops.h"

#include <gtest/gtest.h>

#include "driver/data/frame_view.h"
#include "driver/driver_rig.h"
#include "driver/outputs/output_step.h"
#include "mosk.h"
#include "support/log_capture.h"

namespace driver_test {
namespace {

using namespace zod::driver::impl;
using test::DescOf;

TEST(TranslateImage, RefusesWhatItCannotDo) {
  const struct {
    image_fmt_t from, to;
    uint32_t to_height;
    const char* message;
  } cases[] = {
      {IMAGE_FMT_NV12, IMAGE_FMT_NV12, 40, "source resolution 64x32 and destination resolution 64x40 differ"},
      {IMAGE_FMT_NV12, IMAGE_FMT_P010, 32, "Unable to translate format 1 to 17"},
      {IMAGE_FMT_NV12_BREL, IMAGE_FMT_TP10_BREL, 32, "Unable to translate format 7 to 22"},
      {IMAGE_FMT_NV12_BREL, IMAGE_FMT_NV12, 32, "BreldmaApp is required for decode"},
      {IMAGE_FMT_NV12, IMAGE_FMT_NV12_BREL, 32, "BreldmaApp is required for encode"},
  };
  for (const auto& c : cases) {
    LogCapture log;
    OwnedImage from(DescOf(c.from, 64, 32)), to(DescOf(c.to, 64, c.to_height));
    EXPECT_EQ(TranslateImage(from.image, to.image, nullptr, {}), ZOX_FAILED);
    EXPECT_TRUE(log.Contains(c.message)) << log.Text();
  }
}

TEST(TranslateImage, FlushesTheSourceBeforeACopyAndTheDestinationAfterIt) {
  OwnedImage from(DescOf(IMAGE_FMT_NV12, 64, 32), 9), to(DescOf(IMAGE_FMT_NV12, 64, 32, 128, 32));
  using Flush = std::tuple<uintptr_t, size_t, int>;  // with the destination's first pixel at that moment
  std::vector<Flush> flushes;
  PlatformSink<PlatformCacheClean> sink([&](const PlatformCacheClean& clean) {
    EXPECT_EQ(clean.operation, MOSK_MEM_CACHE_FLUSH_INVALIDATE);
    flushes.emplace_back(clean.address, clean.size, to.memory[0]);
  });
  ASSERT_EQ(TranslateImage(from.image, to.image, nullptr, {true, true}), ZOX_OK);
  ASSERT_EQ(TranslateImage(from.image, to.image, nullptr, {}), ZOX_OK);
  EXPECT_EQ(flushes, (std::vector<Flush>{{from.memory.address(), from.memory.size(), 0},
                                         {to.memory.address(), to.memory.size(), 9}}));
}

TEST(PadLinearImage, RepeatsTheLastColumnAndRowUpToWholeBlocks) {
  constexpr uint32_t kWidth = 10, kHeight = 6, kStride = 32, kScanlines = 12;
  image_fmt_desc_t desc;
  ASSERT_EQ(image_fmt_nv12_get_desc_padded(kWidth, kHeight, kStride, kScanlines, &desc), ZOX_OK);
  OwnedImage before(desc), frame(desc);
  before.Randomize(1);
  frame.Randomize(1);
  PadLinearImage(frame.image, 8);

  for (uint32_t plane : {0, 1}) {
    const uint32_t unit = plane + 1;  // bytes of an element, and the subsampling
    for (uint32_t y = 0; y < kScanlines / unit; ++y) {
      for (uint32_t x = 0; x < kStride; ++x) {
        const bool in_blocks = x < 16 && y < 8 / unit;
        const uint32_t from_x = in_blocks ? std::min(x, kWidth - unit + x % unit) : x;
        const uint32_t from_y = in_blocks ? std::min(y, kHeight / unit - 1) : y;
        ASSERT_EQ(frame.Row(plane, y)[x], before.Row(plane, from_y)[from_x]) << plane << " " << x << " " << y;
      }
    }
  }
}

TEST(FrameView, NeedsRoomForTheRoundedSize) {
  image_fmt_desc_t desc;
  ASSERT_EQ(image_fmt_nv12_get_desc_padded(62, 30, 128, 40, &desc), ZOX_OK);
  const OwnedImage frame(desc);
  FrameView view;
  ASSERT_EQ(InitResAlignedImage(&frame.image, 8, 8, view), ZOX_OK);
  EXPECT_EQ(std::pair(view->image.fmt_desc.width, view->image.fmt_desc.height), std::pair(64u, 32u));
  EXPECT_EQ(image_get_plane_ptr(&view->image, 1), frame.Row(1, 0));

  LogCapture log;
  EXPECT_EQ(InitResAlignedImage(&frame.image, 8, 48, view), ZOX_FAILED);
  EXPECT_EQ(InitResAlignedImage(nullptr, 8, 8, view), ZOX_OK);
  EXPECT_EQ(ImageOf(view), nullptr);
}

TEST(ProcAction, FollowsEquivalenceAndTheCopyControls) {
  enum SetKind { kLeadingCopy, kCopyBypassed, kNoCopyDue };
  const struct {
    SetKind set;
    Equiv equiv;
    uint32_t left_copy, right_copy;
    ProcAction action;
    uint32_t flags;
  } cases[] = {
      {kLeadingCopy, {0, 0}, 0, 0, ProcAction::kInterpolate, 0x01},
      {kLeadingCopy, {1, 0}, 1, 0, ProcAction::kCopyPrev, 0x03},
      {kLeadingCopy, {1, 0}, 0, 1, ProcAction::kNothing, 0x02},
      {kLeadingCopy, {0, 1}, 1, 1, ProcAction::kCopyNext, 0x05},
      {kLeadingCopy, {0, 1}, 1, 0, ProcAction::kNothing, 0x04},
      {kCopyBypassed, {1, 0}, 0, 1, ProcAction::kNothing, 0x02},
      {kCopyBypassed, {1, 1}, 0, 1, ProcAction::kCopyNext, 0x07},
      {kNoCopyDue, {1, 0}, 0, 0, ProcAction::kCopyPrev, 0x03},
  };
  for (const auto& c : cases) {
    zod_dynamic_ctrls_t dyn{.interp_rate = 2,
                            .input_copy_bypass = c.set == kCopyBypassed,
                            .left_frame_copy = c.left_copy,
                            .right_frame_copy = c.right_copy};
    OutputSetMgr set;
    set.Init({.max_interp_rate = 2, .multi_out_batch_en = true, .advance_out_frame_seq = c.set == kNoCopyDue});
    ASSERT_EQ(set.NextSet(dyn, false), ZOX_OK);

    zod_driver_out_release_meta_t meta{};
    const GenerateZodOutputsParams params{set.GetOutputBatchMgr(), {}, &meta};
    UpdateOutReleaseMeta(ZOX_OK, dyn, params, c.equiv, 1);
    EXPECT_EQ(GetProcAction(params.batch_mgr, dyn, 1, c.equiv), c.action) << &c - cases;
    EXPECT_EQ(meta.outputs[1].flags, c.flags) << &c - cases;
  }
}

}  // namespace
}  // namespace driver_test
