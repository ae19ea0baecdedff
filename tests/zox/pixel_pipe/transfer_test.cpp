// Transfers of planes and of ROIs.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "support/allocation_count.h"
#include "support/log_capture.h"
#include "support/owned_image.h"
#include "support/recorder.h"
#include "zox/image_plane.h"
#include "zox/pixel_pipe/pixel_pipe.h"

namespace zox::pixel_pipe {
namespace {

using test::DescOf;
using test::OwnedImage;
using testing::ElementsAre;
using testing::FieldsAre;

constexpr Engine kLinearEngines[] = {Engine::VectorCopy, Engine::UserDma, Engine::Memcpy};
// The transfer is complete when the call returns, so a test may compare bytes at once.
constexpr TransferRoiOpts kBlocking{.blocking = 1};
// Fills memory before a transfer, so that bytes nobody wrote can be recognized.
constexpr uint8_t kUntouched = 0xee;

// An open pipe, a random frame of 96x48 in planes of 112 bytes by 52 and 24 rows, and a tile of 80 bytes by 32 rows.
class Transfer : public testing::Test {
 protected:
  // The reset comes first, so that holds and failures of an earlier test do not reach the new
  // usecase.
  Transfer() {
    platform_reset();
    frame.Randomize(1);
    Open(Engine::UserDma);
  }

  // May be called on a pipe that is already open; the new usecase replaces the old one. The
  // assertion needs a function that returns void, so it cannot stand in the constructor itself.
  void Open(Engine engine, image_fmt_t fmt = IMAGE_FMT_NV12) {
    ASSERT_EQ(pipe.OpenUsecase({{engine, 0, fmt}, 96, 48}, {}), ZOX_OK);
  }

  // Activating again without deactivating is allowed, and the tests use it to change plane or
  // direction.
  void Activate(uint32_t plane, Direction direction = Direction::kImageToRegion) {
    ASSERT_EQ(pipe.ActivateRoiMode(frame.image, {direction, plane}), ZOX_OK);
  }

  // True only if all 2560 bytes still have the fill value, so a single changed byte is enough to
  // make it false.
  bool TileIsUntouched() const { return std::count(tile.begin(), tile.end(), kUntouched) == 80 * 32; }

  LogCapture log;
  OwnedImage frame{DescOf(IMAGE_FMT_NV12, 96, 48, 112, 52)};
  test::Buffer tile{80 * 32, kUntouched};
  // Takes the address of the tile, so it must be declared after it.
  const LinearRegionDesc region{.address = tile.address(), .stride = 80, .scanlines = 32};
  // Declared last and so destroyed first: its destructor may still wait for a transfer that uses
  // the frame and the tile, and may write to the log.
  PixelPipe pipe;
};

TEST_F(Transfer, PlanesOfEveryFormatThroughEveryEngine) {
  for (const Engine engine : kLinearEngines) {
    for (const image_fmt_t fmt : {IMAGE_FMT_NV12, IMAGE_FMT_NV21_VU, IMAGE_FMT_P010, IMAGE_FMT_P010_Y,
                                  IMAGE_FMT_P010_UV, IMAGE_FMT_RGB8_PLANAR}) {
      // The source is 30x10 with default strides, while the destination has 128 bytes and 12 rows.
      // An engine has to step each side by its own stride.
      const OwnedImage src(DescOf(fmt, 30, 10));
      src.Randomize(fmt);
      // Both start with the same fill, so comparing all the bytes also shows writes into the
      // padding.
      OwnedImage dst(DescOf(fmt, 30, 10, 128, 12), kUntouched), expected(dst.image.fmt_desc, kUntouched);
      image_planes_copy_to_all(src.planes(), expected.planes());

      Open(engine, fmt);
      // Only the transfer lies between the two counts. Its status is kept and checked later, so
      // that the test macros cannot add allocations of their own.
      const uint64_t allocations = test::AllocationCount();
      const Status status = pipe.TransferPlanes(src.image, dst.image, {});
      EXPECT_EQ(test::AllocationCount(), allocations);
      EXPECT_EQ(status, ZOX_OK);
      EXPECT_EQ(dst.Bytes(), expected.Bytes()) << "format " << fmt;
    }
  }
}

TEST_F(Transfer, OnlyTheChosenPlanes) {
  OwnedImage dst(DescOf(IMAGE_FMT_NV12, 96, 48)), expected(dst.image.fmt_desc);
  // The end plane is exclusive, so 1 to 1 is an empty range: it succeeds and writes nothing.
  EXPECT_EQ(pipe.TransferPlanes(frame.image, dst.image, {.first_plane = 1, .end_plane = 1}), ZOX_OK);
  EXPECT_EQ(dst.Bytes(), expected.Bytes());
  image_planes_copy_to(frame.planes(), 1, expected.planes(), 1, 1);
  // 1 to 2 is the chroma plane alone; luma must keep its initial bytes.
  EXPECT_EQ(pipe.TransferPlanes(frame.image, dst.image, {.first_plane = 1, .end_plane = 2}), ZOX_OK);
  EXPECT_EQ(dst.Bytes(), expected.Bytes());
}

TEST_F(Transfer, RefusesPlanesOfImagesThatDoNotFit) {
  // Each destination has one thing wrong. 98x48 is larger than the usecase allows, while 64x48
  // would be allowed but differs from the source. A luma image passes the check against the NV12
  // usecase and fails only in the comparison with the source.
  const struct {
    image_fmt_desc_t dst;
    const char* message;
  } cases[] = {
      {DescOf(IMAGE_FMT_NV21, 96, 48), "CheckImage: Provided linear image format 4, does not match"},
      {DescOf(IMAGE_FMT_NV12_BREL, 96, 48), "CheckImage: Provided brel image format 7, does not match"},
      {DescOf(IMAGE_FMT_NV12, 98, 48), "98x48 exceeds max specified during usecase initialization 96x48"},
      {DescOf(IMAGE_FMT_NV12, 64, 48), "96x48 mismatches destination image resolution 64x48"},
      {DescOf(IMAGE_FMT_NV12_Y, 96, 48), "Source and destination formats do not match"},
  };
  for (const auto& c : cases) {
    OwnedImage dst(c.dst);
    // A refused transfer must not have written any plane, so the bytes are compared with this
    // copy.
    const std::vector<uint8_t> before = dst.Bytes();
    EXPECT_EQ(pipe.TransferPlanes(frame.image, dst.image, {}), ZOX_FAILED);
    EXPECT_TRUE(log.Contains(c.message)) << log.Text();
    EXPECT_EQ(dst.Bytes(), before);
  }
}

TEST_F(Transfer, PlanesAndRoiModeExcludeEachOther) {
  OwnedImage dst(frame.image.fmt_desc);
  Activate(0);
  EXPECT_EQ(pipe.TransferPlanes(frame.image, dst.image, {}), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("TransferPlanes: Roi Mode is active"));
  EXPECT_EQ(pipe.DeActivateRoiMode(), ZOX_OK);

  // The first wait succeeds and the second fails, so plane 0 goes through and the message must
  // name plane 1.
  platform_fail("userdma_wait", 1, 2);
  EXPECT_EQ(pipe.TransferPlanes(frame.image, dst.image, {}), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("TransferPlanes: Error transferring plane 1\n"));
  EXPECT_EQ(pipe.TransferRoi({}, region, {}), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("TransferRoi: ROI mode must be activated to transfer a ROI\n"));
}

TEST_F(Transfer, RoisInBothDirections) {
  // The last four numbers are the expected place in the plane. For chroma in frame units, row 10
  // becomes 5 and 32 rows become 16, while column 20 is pair 10 and so byte 20 again. In plane
  // units nothing is halved: column 20 is byte 40, and 7 pairs are 14 bytes. The padding case ends
  // exactly at byte 112 and row 52. A height of 0 succeeds and copies nothing.
  const struct {
    uint32_t plane;
    RoiDesc roi;
    int row, byte, bytes, rows;  // in the plane
  } cases[] = {
      {0, {RoiType::kFrameUnits, 3, 5, 64, 32}, 3, 5, 64, 32},
      {1, {RoiType::kFrameUnits, 10, 20, 64, 32}, 5, 20, 64, 16},
      {1, {RoiType::kPlaneUnits, 10, 20, 7, 3}, 10, 40, 14, 3},
      {0, {RoiType::kFrameUnits, 48, 96, 16, 4}, 48, 96, 16, 4},  // the padding
      {0, {RoiType::kFrameUnits, 0, 0, 16, 0}, 0, 0, 16, 0},
  };
  LinearRegionDesc shifted = region;
  // With an offset of 3, row y of the tile starts at 3 + 80 * y. The largest case ends at 3 + 31 *
  // 80 + 64 = 2547, still inside the 2560 bytes.
  shifted.offset = 3;
  for (const Engine engine : kLinearEngines) {
    Open(engine);
    for (const auto& c : cases) {
      // The round before left the frame overwritten with the fill value, so it needs its content
      // back.
      frame.Randomize(1);
      tile.Fill(kUntouched);
      const OwnedImage frame_after(frame.image.fmt_desc, kUntouched);
      std::vector<uint8_t> tile_after(tile.size(), kUntouched);
      // Builds both expected results from the frame before any transfer: the tile after the way
      // out, and the frame after the way back.
      for (int y = 0; y < c.rows; ++y) {
        const uint8_t* row = frame.Row(c.plane, c.row + y) + c.byte;
        std::copy_n(row, c.bytes, &tile_after[shifted.offset + y * shifted.stride]);
        std::copy_n(row, c.bytes, frame_after.Row(c.plane, c.row + y) + c.byte);
      }

      Activate(c.plane);
      EXPECT_EQ(pipe.TransferRoi(c.roi, shifted, kBlocking), ZOX_OK);
      EXPECT_EQ(std::vector(tile.begin(), tile.end()), tile_after);
      // Wipes the source, so that the second transfer has to bring the bytes back from the tile
      // and must not touch anything around them.
      frame.memory.Fill(kUntouched);
      Activate(c.plane, Direction::kRegionToImage);
      EXPECT_EQ(pipe.TransferRoi(c.roi, shifted, kBlocking), ZOX_OK);
      EXPECT_EQ(frame.Bytes(), frame_after.Bytes());
    }
  }
}

TEST_F(Transfer, RefusesRoisThatLeaveThePlaneOrTheRegion) {
  // The bounds are those of the memory, 112 bytes by 52 and 24 rows. Row 45 + 8 = 53 and column
  // 105 + 8 = 113 are each one too far; chroma row 21 + 4 = 25 is too, and 53 + 4 = 57 pairs make
  // 114 bytes. INT32_MAX must be refused although adding 8 to it does not fit into an int. The
  // last rows exceed the region's stride, its scanlines, and the two planes of NV12.
  const struct {
    uint32_t plane;
    RoiDesc roi;
    const char* message = "TransferRoi: Invalid roi parameters\n";
  } cases[] = {
      {0, {.row = -1, .width = 8, .height = 8}},
      {0, {.col = -1, .width = 8, .height = 8}},
      {0, {.width = -8, .height = 8}},
      {0, {.width = 8, .height = -8}},
      {0, {.row = 45, .width = 8, .height = 8}},
      {0, {.col = 105, .width = 8, .height = 8}},
      {1, {.row = 42, .width = 8, .height = 8}},
      {1, {RoiType::kPlaneUnits, 0, 53, 4, 4}},
      {0, {.row = INT32_MAX, .col = INT32_MAX, .width = 8, .height = 8}},
      {0, {.width = 82, .height = 8}, "CheckRoi: Roi byte width (82) exceeds the linear region stride (80)\n"},
      {0, {.width = 8, .height = 34}, "outside the bounds of the linear region descriptor\n"},
      {2, {.width = 8, .height = 8}, "get_lin_image_bpp: Invalid image plane index 2\n"},
  };
  for (const auto& c : cases) {
    log.Clear();
    Activate(c.plane);
    // Even with `unchecked` the bounds hold; that option only waives the step of the ROI size.
    EXPECT_EQ(pipe.TransferRoi(c.roi, region, {.unchecked = true, .blocking = 1}), ZOX_FAILED);
    EXPECT_TRUE(log.Contains(c.message)) << log.Text();
    EXPECT_TRUE(TileIsUntouched());
  }
}

TEST_F(Transfer, RefusesMemoryThatIsNotThere) {
  const RoiDesc roi{.width = 8, .height = 8};
  const OwnedImage luma(DescOf(IMAGE_FMT_NV12_Y, 96, 48));
  // Activating accepts a plane that the image does not have; the transfer is what refuses it.
  ASSERT_EQ(pipe.ActivateRoiMode(luma.image, {.plane = 1}), ZOX_OK);
  EXPECT_EQ(pipe.TransferRoi(roi, region, kBlocking), ZOX_FAILED);
  // While ROI mode is active, the plane transfers below would fail for that reason instead.
  EXPECT_EQ(pipe.DeActivateRoiMode(), ZOX_OK);

  image_t unmapped;
  // Has a file descriptor and a size but no address, so the image can be set up while its planes
  // have no memory to copy.
  const buf_desc_t file{.fd = 3, .size = frame.image.buf->size};
  ASSERT_EQ(image_init(&unmapped, &frame.image.fmt_desc, &file), ZOX_OK);
  EXPECT_EQ(pipe.TransferPlanes(unmapped, frame.image, {}), ZOX_FAILED);
  EXPECT_EQ(pipe.TransferPlanes(frame.image, unmapped, {}), ZOX_FAILED);
}

TEST_F(Transfer, OddSizesNeedUnchecked) {
  Activate(0);
  // NV12 wants even widths, and this holds for its luma plane too, where 63 bytes could be copied.
  EXPECT_EQ(pipe.TransferRoi({.width = 63, .height = 2}, region, kBlocking), ZOX_FAILED);
  EXPECT_THAT(log.Texts(),
              ElementsAre("CheckRoiLimits: Invalid ROI width (63)\n", "TransferRoi: Error transferring roi\n"));
  EXPECT_EQ(pipe.TransferRoi({.width = 63, .height = 2}, region, {.unchecked = true, .blocking = 1}), ZOX_OK);
  EXPECT_FALSE(TileIsUntouched());
}

TEST_F(Transfer, AnUnblockedRoiNeedsAWaitWithEveryEngine) {
  const RoiDesc roi{.width = 8, .height = 8};
  for (const Engine engine : kLinearEngines) {
    log.Clear();
    Open(engine);
    Activate(0);
    // Preset to a failure, so that the ZOX_OK below must have come from Wait, which has no
    // transfer to wait for here.
    Status status = -1;
    EXPECT_EQ(pipe.Wait(&status), ZOX_OK);
    EXPECT_EQ(status, ZOX_OK);
    EXPECT_EQ(pipe.TransferRoi(roi, region, {}), ZOX_OK);
    // Engines that finish within the call follow the same rule, so callers need not know which
    // engine they have.
    EXPECT_EQ(pipe.TransferRoi(roi, region, {}), ZOX_FAILED);
    EXPECT_TRUE(log.Contains("Wait() must be called before transferring a roi again\n"));
    EXPECT_EQ(pipe.Wait(), ZOX_OK);
    EXPECT_EQ(pipe.TransferRoi(roi, region, {}), ZOX_OK);
  }
}

TEST_F(Transfer, WhatEndsARunningTransferWaitsForIt) {
  Status (*const endings[])(PixelPipe&) = {
      [](PixelPipe& p) { return p.Wait(); }, [](PixelPipe& p) { return p.DeActivateRoiMode(); },
      [](PixelPipe& p) { return p.EnterSleep(); }, [](PixelPipe& p) { return p.CloseUsecase(); }};
  for (const WaitType wait_type : {WaitType::kEngineIdle, WaitType::kPoll}) {
    for (const auto end : endings) {
      // Also sets the call counts back, so that the number of waits below belongs to this round
      // alone.
      platform_reset();
      platform_hold_userdma(/*polls=*/10);
      tile.Fill(kUntouched);
      Open(Engine::UserDma);
      Activate(0);
      ASSERT_EQ(pipe.TransferRoi({.width = 8, .height = 8}, region, {.wait_type = wait_type}), ZOX_OK);
      // The engine is held, so a changed tile after the ending shows that the ending itself
      // waited.
      EXPECT_TRUE(TileIsUntouched());
      EXPECT_EQ(end(pipe), ZOX_OK);
      EXPECT_FALSE(TileIsUntouched());
      // The wait type chosen at the transfer decides how the ending waits: polling must not call
      // userdma_wait at all.
      EXPECT_EQ(platform_calls("userdma_wait"), wait_type == WaitType::kPoll ? 0u : 1u);
    }
  }
}

TEST_F(Transfer, FlushesWhatTheOptionsAskFor) {
  constexpr CacheClean kFlush = CacheClean::kFlushAndInvalidate;
  test::Recorder<PlatformCacheClean> cleans;
  OwnedImage dst(DescOf(IMAGE_FMT_NV12, 96, 48));
  const auto whole = [](const OwnedImage& image) {
    return FieldsAre(image.memory.address(), image.memory.size(), 2, 1);
  };

  EXPECT_EQ(pipe.TransferPlanes(frame.image, dst.image, {.clean_src = kFlush}), ZOX_OK);
  EXPECT_EQ(pipe.TransferPlanes(frame.image, dst.image, {.clean_dst = kFlush}), ZOX_OK);
  EXPECT_EQ(pipe.ActivateRoiMode(frame.image, {.cache_clean = kFlush}), ZOX_OK);
  // The region starts at offset 16, and 4 rows of 80 bytes make the 320 bytes to flush. An
  // uncached region needs no flush, so the second round adds no event.
  for (const uint32_t uncached : {0, 1}) {
    const LinearRegionDesc shifted{tile.address(), 16, uncached, 80, 32};
    EXPECT_EQ(pipe.TransferRoi({.width = 8, .height = 4}, shifted, {.blocking = 1, .cache_clean = kFlush}), ZOX_OK);
  }
  EXPECT_THAT(cleans.events,
              ElementsAre(whole(frame), whole(dst), whole(frame), FieldsAre(tile.address() + 16, 320, 2, 1)));
}

TEST_F(Transfer, PlacesALaterTileInTheRegionOfTheFirst) {
  const LinearRegionDesc start{.address = 4096, .offset = 7, .stride = 256, .scanlines = 128};
  const RoiDesc later{.row = 64, .col = 96};
  // The result depends on the plane, which is only known once ROI mode is active.
  EXPECT_EQ(pipe.GetFrameLinearRegionDesc({}, later, start).first, ZOX_FAILED);
  Activate(0);
  // Only the offset moves: 64 rows of 256 bytes plus 96 columns are 16480.
  EXPECT_THAT(pipe.GetFrameLinearRegionDesc({}, later, start),
              FieldsAre(ZOX_OK, FieldsAre(4096, 7 + 16480, 0, 256, 128)));
  Activate(1);
  const LinearRegionDesc moved = pipe.GetFrameLinearRegionDesc({}, later, start).second;
  // Chroma has half the rows, and 96 columns are 48 pairs of 2 bytes: 32 * 256 + 96 = 8288.
  EXPECT_EQ(moved.offset, 7u + 8288);
  // The way back subtracts the same distance, so the start may also lie behind the tile asked for.
  EXPECT_EQ(pipe.GetFrameLinearRegionDesc(later, {}, moved).second.offset, 7u);
  // Rows and columns in different units have no common distance, so mixed types are refused.
  EXPECT_EQ(pipe.GetFrameLinearRegionDesc({RoiType::kPlaneUnits}, later, start).first, ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Roi type must match between roi_start_desc (1) and roi_desc (0)\n"));
}

}  // namespace
}  // namespace zox::pixel_pipe
