/*
 * Checks the layout and flags of buffers that are allocated or laid over given memory, and the
 * copying and 4:1 reduction of buffer sets strip by strip.
 */
#include "algo/kernels/strip_buf.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "support/buffers.h"

namespace {

TEST(StripBuf, AllocationChoosesStrideAndFlags) {
  const struct {
    // The stride is the width rounded up to the alignment: 40 at 32 gives 64, 9 at 4 gives 12.
    // Alignment 0 leaves the width as it is.
    uint32_t width, alignment, stride, flags;
  } kCases[] = {{100, 0, 100, 0x11}, {100, 128, 128, 0x16}, {40, 32, 64, 0x1e}, {64, 16, 64, 0x1f}, {9, 4, 12, 0x10}};
  for (const auto& c : kCases) {
    mirtGenBuffer buffer;
    ASSERT_NE(mirtGenBufferAllocate(&buffer, c.width, 10, 1, c.alignment), nullptr);
    EXPECT_EQ(buffer.stride, c.stride);
    EXPECT_EQ(buffer.flags, c.flags) << c.width;
    mirtGenBufferDeAllocate(&buffer);
    EXPECT_EQ(buffer.data, nullptr);
  }
  mirtGenBuffer buffer;
  // 65536 * 65537 is 2^32 + 65536. In 32 bits that wraps to 65536, so the call has to fail rather
  // than hand out a far too small block.
  EXPECT_EQ(mirtGenBufferAllocate(&buffer, 65536, 65537, 1, 0), nullptr);
}

TEST(StripBuf, ANarrowedViewTouchesOnlyItsColumns) {
  const test::Buffer memory(64 * 4, 9);
  mirtGenBuffer buffer;
  mirtGenBufferSetup(&buffer, memory.data(), 64, 2, 128, 1);
  EXPECT_EQ(buffer.flags, 0x06);
  mirtGenBufferSetup(&buffer, memory.data(), 64, 4, 64, 1);
  EXPECT_EQ(buffer.flags, 0x0f);

  // The view keeps stride 64 but is only 8 wide, so rows must be cleared one at a time. One run of
  // 8 * 4 = 32 bytes would clear bytes 16 to 47 instead.
  mirtGenBufferViewH(&buffer, 16, 8);
  mirtGenBufferZero(&buffer);
  for (size_t i = 0; i < memory.size(); ++i) EXPECT_EQ(memory[i], i % 64 / 8 == 2 ? 0 : 9) << i;
}

TEST(StripBuf, StripsAreCopiedAndScaledOneByOne) {
  mirtGenBufferSet stacked, interleaved, small;
  const test::Buffer memory(256 * 8 * 3);
  for (size_t i = 0; i < memory.size(); ++i) memory[i] = static_cast<uint8_t>(10 + i / (256 * 8));
  mirtGenBufferSetSetup(&stacked, memory.data(), 256, 8, 3, 256, 1);
  ASSERT_NE(mirtGenBufferSetAllocateIntlv(&interleaved, 256, 8, 4, 1, 16), nullptr);
  ASSERT_NE(mirtGenBufferSetAllocate(&small, 64, 2, 4, 1, 16), nullptr);

  mirtGenBuffer strip;
  EXPECT_EQ(mirtBufferGetStrip(&interleaved, &strip, 2), 0x06);
  // Interleaved strips lie side by side: strip 2 starts at 2 * 256 = 512, and a row step spans all
  // four, 4 * 256 = 1024.
  EXPECT_TRUE(strip.data == interleaved.data + 512 && strip.stride == 1024 && strip.height == 8);

  mirtGenBufferZero(&interleaved);
  // Copying begins at strip 1 on both sides, and -1 takes what the source has left, strips 1 and
  // 2. Strips 0 and 3 therefore stay zero.
  mirtGenBufferSetCopy(&interleaved, &stacked, -1, 1, 1);
  EXPECT_EQ(ScaleDownSetx4_smooth(&interleaved, &small, nullptr), 0);
  const int kStripValues[] = {0, 11, 12, 0};
  for (int i = 0; i < 4; ++i)
    EXPECT_EQ(std::count(small.data + 128 * i, small.data + 128 * (i + 1), kStripValues[i]), 128);

  EXPECT_EQ(ScaleDownSetx4_smooth_planes(&stacked, &small, 0, 0, 0, nullptr), -1);
  // These numbers reach past the three strips of stacked, although small has four.
  EXPECT_EQ(ScaleDownSetx4_smooth_planes(&stacked, &small, 1, 0, 3, nullptr), -1);
  // stacked is not released, because its bytes belong to memory.
  mirtGenBufferDeAllocate(&interleaved);
  mirtGenBufferDeAllocate(&small);
}

}  // namespace
