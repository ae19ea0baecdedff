/*
 * Checks the memory layout of motion vector grids and video frames: how many bytes each needs,
 * where its parts start and which sizes are refused. A size is asked for first, then a setup call
 * binds a descriptor to a caller's buffer or to the heap, and the resulting pointers are compared
 * with plain offsets. Where a setup is refused, the descriptor must stay as it was.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "algo/core/frame_buf.h"
#include "algo/core/mv_array.h"
#include "algo/core/views.h"
#include "support/buffers.h"
#include "support/log_capture.h"
#include "zod_mv.h"

namespace {

TEST(MvArray, SetSizes) {
  // A row takes 256 elements whatever the width, and 256 bytes precede the first row. In the
  // pyramid cases the smaller levels add 3 * ((rows + 2) / 4) rows: 9 rows add 6, and 10 add 9.
  // The last case needs 2^21 * 256 * 8 bytes, which is 2^32 and no longer fits the result.
  const struct {
    uint32_t element_size;
    int cols, rows;
    bool pyramid;
    uint32_t bytes;
  } cases[] = {
      {2, 240, 135, true, 121600},
      {4, 240, 135, true, 242944},
      {8, 240, 135, true, 485632},
      {2, 120, 68, true, 61184},
      {2, 240, 240, false, 123136},
      {2, 16, 9, true, 256 + 512 * (9 + 6)},
      {2, 16, 10, true, 256 + 512 * (10 + 9)},
      {2, 256, 8, false, 256 + 512 * 8},
      {2, 15, 8, false, 0},
      {2, 257, 8, false, 0},
      {2, 16, 7, false, 0},
      {2, 16, 241, false, 0},
      {1 << 21, 16, 8, false, 0},
  };
  LogCapture log;
  for (const auto& c : cases) {
    EXPECT_EQ(MvArrayGetBufSize(c.element_size, c.cols, c.rows, c.pyramid), c.bytes) << c.cols << " x " << c.rows;
  }
  EXPECT_TRUE(log.Contains("MvArrayGetBufSize: invalid width 257\n"));
}

TEST(MvArray, SingleLevel) {
  LogCapture log;
  EXPECT_EQ(MvArrDescGetSize(2, 256, 240), 122880u);
  EXPECT_EQ(MvArrDescGetSize(2, 257, 8), 0u);
  EXPECT_EQ(MvArrDescGetSize(2, 100, -1), 0u);
  EXPECT_EQ(MvArrDescGetAllocBufSize(2, 100, 241), 0u);

  const uint32_t size = MvArrDescGetAllocBufSize(2, 5, 3);
  test::Buffer buffer(size);
  MvArrDesc_s level{};
  EXPECT_EQ(MvArrDescBufSetup(&level, 2, 5, 3, buffer.data(), size - 1), -1);
  // Setup is stricter than the size query: 241 columns are refused here, though 256 have a size
  // above.
  EXPECT_EQ(MvArrDescBufSetup(&level, 2, 241, 3, buffer.data(), size), -1);
  EXPECT_EQ(level.data, nullptr);
  ASSERT_EQ(MvArrDescBufSetup(&level, 2, 5, 3, buffer.data(), size), 0);

  level.at<mv_t_>(2, 4) = {7, -9};
  // Row 2 starts two rows of 512 bytes behind the 256 leading ones, and column 4 lies 4 * 2 bytes
  // further; x is stored before y.
  EXPECT_EQ(buffer[256 + 2 * 512 + 4 * 2], 7);
  const mc::Plane<mc::Mv> view = zod::algo::MvView(level);
  EXPECT_EQ(view.At(view.rows - 1, view.cols - 1), (mc::Mv{7, -9}));
}

TEST(MvArray, PyramidLevelsLieWhereExpected) {
  test::Buffer buffer(121600, 0xA5);
  MvArrSetDesc_s set{};
  LogCapture log;
  EXPECT_EQ(MvArrayBufSetup(&set, 2, 240, 135, true, buffer.data(), 121599), -1);
  EXPECT_EQ(MvArrayBufSetup(&set, 2, 256, 8, false, buffer.data(), 121600), -1);
  EXPECT_EQ(set.base, 0u);

  ASSERT_EQ(MvArrayBufConfig(&set, 2, 240, 135, true, buffer.data()), 0);
  // Each level halves the one before and rounds up: 135, 68, 34. Level 0 ends at 256 + 135 * 512 =
  // 69376. Level 2 begins only 256 bytes after level 1 and lies beside it in the same rows, of
  // which level 1 uses 240 bytes.
  const int expected[kMvLevels][3] = {{256, 135, 240}, {69376, 68, 120}, {69632, 34, 60}};
  for (int i = 0; i < kMvLevels; ++i) {
    EXPECT_EQ(set.level[i].data, buffer.data() + expected[i][0]);
    EXPECT_EQ(set.level[i].rows, expected[i][1]);
    EXPECT_EQ(set.level[i].cols, expected[i][2]);
  }
  // The buffer began as 0xA5, so the setup must have cleared all of it, including the leading
  // bytes and the gaps.
  EXPECT_EQ(std::count(buffer.begin(), buffer.end(), 0), 121600);

  ASSERT_EQ(MvArrayBufSetup(&set, 2, 240, 135, false, buffer.data(), 121600), 0);
  EXPECT_EQ(set.level[1].data, nullptr);
}

TEST(MvArray, OnTheHeap) {
  MvArrSetDesc_s set{};
  ASSERT_EQ(MvArrayBufAllocate(&set, 4, 45, 30, true), 0);
  EXPECT_EQ(set.base % 256, 0u);
  EXPECT_EQ(set.level[2].cols, 12);
  EXPECT_EQ(set.level[2].rows, 8);
  MvArrayBufClear(&set);
  MvArrayBufDeallocate(&set);
  EXPECT_EQ(set.base, 0u);
  EXPECT_EQ(set.level[2].data, nullptr);
}

TEST(FrameBuffer, Dimensions) {
  LogCapture log;
  FrameBufDim dim{};
  EXPECT_EQ(FrameBufDimSetup(&dim, 1900, 1900, 1080, 0), -1);
  EXPECT_TRUE(log.Contains("FrameBufDimSetup(): invalid stride 1900 \n"));
  EXPECT_EQ(FrameBufDimSetup(&dim, 65536, 65536, 65536, 0), -1);
  EXPECT_EQ(FrameBufDimSetup(&dim, 65536, 65536, 49152, 0), -1);  // the luma plane alone would fit 32 bits
  EXPECT_EQ(dim.stride, 0u);

  ASSERT_EQ(FrameBufDimSetup(&dim, 1900, 1920, 1080, 1080), 0);
  EXPECT_EQ(dim.width, 1900u);
  EXPECT_EQ(dim.block_rows, 136u);
  EXPECT_EQ(FrameBufGetSize(&dim), 1920u * 1080 * 3 / 2);
}

TEST(FrameBuffer, NeedsRoomForItsPlanes) {
  FrameBufDim dim;
  FrameBufDimSetup(&dim, 128, 128, 32, 0);
  test::Buffer buffer(6144);
  FrameBuf frame{};
  EXPECT_EQ(FrameBufConfig(&frame, &dim, buffer.data(), 6143), -1);
  EXPECT_EQ(FrameBufConfig(&frame, &dim, nullptr, 6144), -1);
  ASSERT_EQ(FrameBufConfig(&frame, &dim, buffer.data(), 6144), 0);
  EXPECT_EQ(frame.chroma, buffer.data() + 4096);
  EXPECT_EQ(FrameBufLumaConfig(&frame, &dim, buffer.data(), 4095), -1);
  ASSERT_EQ(FrameBufLumaConfig(&frame, &dim, buffer.data(), 4096), 0);
  EXPECT_EQ(frame.chroma, nullptr);
}

TEST(FrameBuffer, CopiesAsMuchAsTheSmallerFrameHas) {
  FrameBufDim small_dim, large_dim;
  FrameBufDimSetup(&small_dim, 128, 128, 2, 2);
  FrameBufDimSetup(&large_dim, 128, 128, 4, 4);
  FrameBuf small, large;
  ASSERT_EQ(FrameBufAllocate(&small_dim, &small), 0);
  ASSERT_EQ(FrameBufAllocate(&large_dim, &large), 0);
  // Two rows of 128 make 256 bytes of luma with 128 of chroma right behind them, so one fill
  // covers both planes.
  std::fill_n(small.luma, 384, 7);

  FrameBufCopy(&large_dim, &large, &small_dim, &small);
  // After the swap the smaller frame's record holds the larger buffer, so index 256 may be read.
  // The bytes beyond the copied part still have their initial values, 0 for luma and 128 for
  // chroma.
  FrameBufSwap(&small_dim, &small, &large);
  EXPECT_EQ(small.luma[255], 7);
  EXPECT_EQ(small.luma[256], 0);
  EXPECT_EQ(small.chroma[127], 7);
  EXPECT_EQ(small.chroma[128], 128);
  FrameBufDeallocate(&small_dim, &small);
  FrameBufDeallocate(&large_dim, &large);
}

}  // namespace
