// The table touches no memory unless told to clear it, so most addresses here are made up.
#include "heap_tab.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>
#include <vector>

#include "platform_test.h"
#include "support/buffers.h"
#include "support/log_capture.h"

namespace {

constexpr uint32_t KiB = 1024, MiB = 1024 * KiB;

// Starts with a zeroed table and ends it after the test, even where the test never set it up or
// has already ended it. The log is declared before the table and outlives the destructor's body,
// so messages from ending the table are still captured.
class HeapTab : public testing::Test {
 protected:
  ~HeapTab() override { heap_tab_done(&heap_); }

  std::vector<uintptr_t> Borders() const { return {heap_.border, heap_.border + heap_.border_count}; }

  LogCapture log_;
  heap_tab_t heap_{};
};

TEST_F(HeapTab, FirstFitWithAndWithoutCrossingPages) {
  ASSERT_EQ(heap_tab_init(&heap_, 0x300000, 6 * MiB, 0), ZOX_OK);
  EXPECT_EQ(Borders(), (std::vector<uintptr_t>{0x400000, 0x800000}));
  // Only 1 MiB lies before the border at 0x400000, so a block of 1.5 MiB that may not cross it
  // starts there. The next request may cross and fits exactly into the gap left at the front.
  EXPECT_EQ(heap_tab_allocate(&heap_, 3 * MiB / 2, 1), 0x400000u);
  EXPECT_EQ(heap_tab_allocate(&heap_, MiB, 0), 0x300000u);
  EXPECT_EQ(heap_tab_allocate(&heap_, MiB, 1), 0x580000u);
  // Free space runs from 0x680000 to 0x900000, which is 0x280000. Without crossing 0x800000 the
  // larger piece is 0x180000.
  EXPECT_EQ(heap_tab_get_max_available_size(&heap_, 0), 0x280000u);
  EXPECT_EQ(heap_tab_get_max_available_size(&heap_, 1), 0x180000u);
  EXPECT_EQ(heap_.node_count, 4u);

  EXPECT_EQ(heap_tab_free(&heap_, 0x400000), ZOX_OK);
  // The freed hole has 1.5 MiB, and the border splits the free end into 1.5 and 1 MiB. So 2 MiB
  // fit nowhere without crossing, although more than that is free in total.
  EXPECT_EQ(heap_tab_allocate(&heap_, 2 * MiB, 1), 0u);
  EXPECT_EQ(log_.Text(), "heap_tab_allocate Error: Not enough memory \n");
  EXPECT_EQ(heap_tab_get_total_used_size(&heap_), 2 * MiB);

  uint32_t size = 0;
  EXPECT_EQ(heap_tab_allocate_max_size(&heap_, &size, 0), 0x680000u);
  EXPECT_EQ(size, 0x280000u);
}

TEST_F(HeapTab, PagesAreAsLargeAsTheirAddressAllows) {
  ASSERT_EQ(heap_tab_init(&heap_, 4 * KiB, 64 * KiB, 0), ZOX_OK);
  // Pages of 4 KiB lead up to 16 KiB, where the address allows pages of 16 KiB. The range ends at
  // 68 KiB, so 64 KiB is still a border inside it.
  EXPECT_EQ(Borders(), (std::vector<uintptr_t>{8 * KiB, 12 * KiB, 16 * KiB, 32 * KiB, 48 * KiB, 64 * KiB}));
}

TEST_F(HeapTab, TooManyPagesLeaveAClearedTable) {
  // Starting 4 KiB lower than the last call of this test adds one border, 15 in all, which no
  // longer fit.
  EXPECT_EQ(heap_tab_init(&heap_, 0x1001000, 4 * MiB, 0), ZOX_FAILED);
  EXPECT_TRUE(log_.Contains("HEAP_TAB_MAX_BORDER needs to be incresed"));
  EXPECT_EQ(heap_tab_allocate(&heap_, 4096, 0), 0u);
  EXPECT_EQ(heap_tab_free(&heap_, 0x1001000), ZOX_FAILED);
  EXPECT_EQ(heap_tab_init(&heap_, 0x1002000, 4 * MiB - 4 * KiB, 0), ZOX_OK);  // 14 borders
}

TEST_F(HeapTab, EndingItTwiceIsHarmless) {
  platform_reset();
  heap_tab_init(&heap_, MiB, MiB, 0);
  EXPECT_EQ(heap_tab_done(&heap_), ZOX_OK);
  EXPECT_EQ(heap_tab_done(&heap_), ZOX_OK);
  // The mutex must be destroyed once, however often the table is ended.
  EXPECT_EQ(platform_calls("mosk_mutex_destroy"), 1u);
}

TEST_F(HeapTab, FreeNeighboursMergeAndUnknownBlocksAreIgnored) {
  heap_tab_init(&heap_, MiB, MiB, 0);
  uintptr_t blocks[3];
  for (uintptr_t& block : blocks) block = heap_tab_allocate(&heap_, KiB, 0);
  heap_tab_free(&heap_, blocks[0]);
  heap_tab_free(&heap_, blocks[2]);
  // Block 2 has merged with the free rest, which leaves free, used, free. Freeing the middle one
  // joins all three.
  EXPECT_EQ(heap_.node_count, 3u);
  heap_tab_free(&heap_, blocks[1]);
  EXPECT_EQ(heap_.node_count, 1u);
  // An unknown address is logged but still returns ZOX_OK.
  EXPECT_EQ(heap_tab_free(&heap_, blocks[0]), ZOX_OK);
  EXPECT_EQ(log_.Text(), "heap_tab_free Error: Address 0x100000 to be freed not found.\n");
  EXPECT_EQ(heap_tab_allocate(&heap_, MiB, 0), MiB);
}

TEST_F(HeapTab, AFullTableRefusesOnlyWhatNeedsASplit) {
  heap_tab_init(&heap_, MiB, MiB, 0);
  // Each allocation splits the free rest, so 127 blocks make 128 nodes. A further split is
  // refused, but taking the whole rest of 897 KiB needs no new node.
  for (int i = 0; i < 127; ++i) ASSERT_NE(heap_tab_allocate(&heap_, KiB, 0), 0u);
  EXPECT_EQ(heap_tab_allocate(&heap_, KiB, 0), 0u);
  EXPECT_TRUE(log_.Contains("HEAP_TAB_MAX needs to be incresed"));
  EXPECT_EQ(heap_tab_allocate(&heap_, MiB - 127 * KiB, 0), MiB + 127 * KiB);
}

TEST_F(HeapTab, PrintingTracesTheNodesAndKeepsTheLowestLevel) {
  heap_tab_init(&heap_, MiB, MiB, 0);
  const uintptr_t block = heap_tab_allocate(&heap_, KiB, 0);
  LogCapture traces(ZOX_LOG_LOW);
  heap_tab_print(&heap_);
  heap_tab_free(&heap_, block);
  heap_tab_print(&heap_);
  EXPECT_TRUE(traces.Contains("addr=0x100000, size=1024, used=1\n"));
  // The lowest level stays after the block is freed: 1048576 - 1024 = 1047552.
  EXPECT_TRUE(traces.Contains("total_used=0, minimal available=1047552\n"));
}

TEST_F(HeapTab, ANullTableIsReported) {
  EXPECT_EQ(heap_tab_init(nullptr, MiB, MiB, 0), ZOX_FAILED);
  EXPECT_EQ(heap_tab_allocate(nullptr, KiB, 0), 0u);
  EXPECT_EQ(heap_tab_get_total_used_size(nullptr), 0u);
  EXPECT_TRUE(log_.Contains("heap_tab_get_total_used_size: Error Heap is NULL!\n"));
}

TEST_F(HeapTab, ThreadsGetBlocksOfTheirOwn) {
  test::Buffer memory(64 * KiB, 0xA5);
  ASSERT_EQ(heap_tab_init(&heap_, memory.address(), 64 * KiB, 1), ZOX_OK);
  EXPECT_EQ(std::count(memory.begin(), memory.end(), 0), 64 * KiB);

  std::vector<std::thread> threads;
  for (uint8_t id = 1; id <= 4; ++id) {
    threads.emplace_back([this, id] {
      test::Random random(id);
      for (int i = 0; i < 500; ++i) {
        // Four threads hold at most 4 x 4 KiB of the 64 KiB at a time, so running out of memory is
        // not expected.
        const int size = random.Between(1, 4096);
        const uintptr_t address = heap_tab_allocate(&heap_, size, i % 2);
        ASSERT_NE(address, 0u);
        auto* const bytes = reinterpret_cast<uint8_t*>(address);
        std::fill_n(bytes, size, id);
        // Each thread writes its own number, so a block shared with another thread would show
        // foreign bytes.
        EXPECT_EQ(std::count(bytes, bytes + size, id), size);
        heap_tab_free(&heap_, address);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(heap_.node_count, 1u);
}

TEST_F(HeapTab, OnlyAnEmptyBlockMayLieAtAddress0) {
  // Address 0 is what a failed allocation returns, so a block there could not be told from a
  // failure. An empty range has nothing to hand out or to clear.
  EXPECT_EQ(heap_tab_init(&heap_, 0, 4 * KiB, 0), ZOX_FAILED);
  EXPECT_EQ(heap_tab_get_total_available_size(&heap_), 0u);
  EXPECT_EQ(heap_tab_init(&heap_, 0, 0, 1), ZOX_OK);
}

}  // namespace
