/*
 * Checks how arrays and luma planes move between ordinary memory and a heap laid over a test
 * buffer. Loading an array allocates a block, copies the data in, points the descriptor at it and
 * keeps the old pointer in alternate. Saving copies back and stays staged; unloading copies back,
 * frees the block and restores the pointer. The heap starts empty for each test, so the first
 * block is expected at the buffer's first byte.
 */
#include "algo/runtime/vtcm_stage.h"

#include <gtest/gtest.h>

#include "support/algo_frame.h"
#include "support/fields.h"
#include "support/log_capture.h"

namespace test {
namespace {

class Staging : public testing::Test {
 protected:
  static constexpr uint32_t kHeapBytes = 64 * 1024;

  Staging() { heap_tab_init(&heap, fast_memory.address(), kHeapBytes, 0); }
  ~Staging() override { heap_tab_done(&heap); }

  uint32_t Used() { return heap_tab_get_total_used_size(&heap); }

  // Declared before heap, which hands out addresses inside it; the 0x55 fill shows where zeroing
  // stopped.
  const Buffer fast_memory{kHeapBytes, 0x55, kHeapBytes};
  heap_tab_t heap;
};

TEST_F(Staging, AnArrayGoesInAndComesBackChanged) {
  Vectors field(3, 16, PanVectors(1, 2));
  field.staged = 0;
  MvArrDesc_s* desc = field.desc();
  mv_t_* const home = desc->row<mv_t_>(0);
  // Nothing is staged yet, so both calls report 1, which is failure here; 0 is success.
  EXPECT_EQ(VtcmUnloadMv(&heap, desc), 1);
  EXPECT_EQ(VtcmSaveMv(&heap, desc), 1);

  ASSERT_EQ(VtcmLoadMv(&heap, desc, 1), 0);
  EXPECT_EQ(Used(), 1536u);
  EXPECT_TRUE(desc->data == fast_memory.data() && desc->alternate == home && desc->staged);
  EXPECT_EQ(desc->at<mv_t_>(2, 15), Mv(1, 2));

  desc->at<mv_t_>(0, 0) = {3, 4};
  EXPECT_EQ(VtcmSaveMv(&heap, desc), 0);
  EXPECT_EQ(home[0], Mv(3, 4));
  // Column 255 lies outside the 16 visible columns but inside the 512-byte row, so its return
  // shows that more than the visible part is copied.
  desc->at<mv_t_>(2, 255) = {5, 6};
  EXPECT_EQ(VtcmUnloadMv(&heap, desc), 0);
  EXPECT_TRUE(desc->data == home && desc->alternate == nullptr && !desc->staged);
  EXPECT_EQ(field(2, 255), Mv(5, 6));
  EXPECT_EQ(Used(), 0u);
}

TEST_F(Staging, AllocatesZeroedBlocksAndCopies) {
  // Two rows of 2048 bytes make 4096, so byte 4095 is the last one cleared.
  MvArrDesc_s stats = {.rows = 2};
  EXPECT_EQ(VtcmAllocZeroDruskStats(&heap, &stats, 1), fast_memory.address());
  EXPECT_TRUE(stats.data == nullptr && fast_memory[4095] == 0 && fast_memory[4096] == 0x55);
  EXPECT_EQ(VtcmFreeDruskStats(&heap, &stats), 0);
  EXPECT_EQ(stats.alternate, nullptr);

  Field<uint16_t> info(4, 20, 7);
  MvArrDesc_s copy = {};
  EXPECT_EQ(VtcmAllocCopyInfo(&heap, &copy, info.desc(), 0), fast_memory.address());
  EXPECT_TRUE(copy.data == copy.alternate && copy.rows == 4 && copy.cols == 20 && !copy.staged);
  EXPECT_EQ(copy.at<uint16_t>(3, 19), 7);
}

TEST_F(Staging, EachKindHasItsRowSize) {
  const struct {
    decltype(&VtcmAllocMv) alloc;
    decltype(&VtcmFreeMv) free;
    uint32_t row_bytes;
  } kKinds[] = {{VtcmAllocMv, VtcmFreeMv, 512},
                {VtcmAllocMv16, VtcmFreeMv16, 1024},
                {VtcmAllocMeInfo, VtcmFreeMeInfo, 512},
                {VtcmAllocDruskStats, VtcmFreeDruskStats, 2048},
                {VtcmAllocInfo, VtcmFreeInfo, 512},
                {VtcmAllocInfoAux1, VtcmFreeInfoAux1, 512},
                {VtcmAllocTempDiff, VtcmFreeTempDiff, 2048}};
  // Each round expects the first address again, which holds only if the free before it returned
  // the block.
  for (const auto& kind : kKinds) {
    MvArrDesc_s array = {.rows = 3, .cols = 16};
    EXPECT_EQ(kind.alloc(&heap, &array, 1), fast_memory.address());
    EXPECT_EQ(Used(), 3 * kind.row_bytes);
    EXPECT_EQ(kind.free(&heap, &array), 0);
  }
}

TEST_F(Staging, ALumaPlaneTakesItsVisibleRows) {
  AlgoFrame frame(200, 30, 9);
  FrameBuf buf = *frame.buf();
  FrameBufDim dim = *frame.dim();
  // More scanlines than the 30 visible rows: the size must stay 256 * 30 = 7680 bytes, not 256 *
  // 32 = 8192.
  dim.scanlines = 32;
  ASSERT_EQ(VtcmLoadLumaFrame(&heap, &buf, &dim, 1), 0);
  EXPECT_EQ(Used(), 256u * 30);
  ++buf.luma[5];
  EXPECT_EQ(VtcmUnloadLumaFrame(&heap, &buf, &dim), 0);
  EXPECT_EQ(frame.luma(5, 0), 10);

  EXPECT_EQ(VtcmAllocZeroLumaFrame(&heap, &buf, &dim, 1), fast_memory.address());
  EXPECT_TRUE(fast_memory[256 * 30 - 1] == 0 && fast_memory[256 * 30] == 0x55);
  EXPECT_EQ(VtcmFreeLumaFrame(&heap, &buf, &dim), 0);
  EXPECT_EQ(Used(), 0u);
}

TEST_F(Staging, AnArrayThatDoesNotFitStaysWhereItIs) {
  // One vector is enough behind a descriptor of 135 x 240, because the request for 135 * 512 =
  // 69120 bytes exceeds the heap's 65536 and no copy is made.
  mv_t_ home;
  MvArrDesc_s field = {.data = &home, .rows = 135, .cols = 240};
  LogCapture log;
  EXPECT_EQ(VtcmLoadMv(&heap, &field, 1), 1);
  EXPECT_TRUE(log.Contains("VtcmAllocMv Error: Heap allocation size=69120 faild!\n")) << log.Text();
  EXPECT_TRUE(field.data == &home && !field.staged);
}

}  // namespace
}  // namespace test
