/*
 * Exercises the user DMA layer on a simulated engine that can be held, made to fail and asked how
 * often it was called. Most tests fill descriptor holders, submit them and compare the copied
 * bytes, the links between descriptors or the logged messages. The fixture resets the platform
 * before a test and waits for idle after it. A holder must be initialized before each submission,
 * since submitting uses it up.
 */
#include "zox/userdma.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "support/buffers.h"
#include "support/kernel_twin.h"
#include "support/log_capture.h"
#include "support/recorder.h"
#include "userdma_engine.h"

namespace {

using testing::ElementsAre;
using testing::FieldsAre;

// A status that is neither idle nor running, which is what the submit path checks for.
constexpr int32_t kEngineError = 2;

class UserDma : public testing::Test {
 protected:
  UserDma() { platform_reset(); }
  // Runs before the members go, so a chain that is still held can finish while its holders and
  // cells exist.
  ~UserDma() override { zox_userdma_wait_for_idle(); }

  // Holder i hands cell i on to cell i + 1, so the first value reaches the end only if all run in order.
  void InitRelay() {
    for (int i = 0; i < 4; ++i) {
      const zox_userdma_1d_params_t params{&cells[i], &cells[i + 1], 1};
      ASSERT_EQ(zox_userdma_desc_init_1d(&holders[i], &params), ZOX_OK);
    }
  }

  uintptr_t DescAddress(int i) const { return reinterpret_cast<uintptr_t>(holders[i].desc); }

  uint8_t cells[5] = {7};
  // Zeroed holders count as not initialized, which the refusal test relies on.
  zox_userdma_desc_t holders[4] = {};
  LogCapture log;
};

TEST_F(UserDma, DescriptorsHaveTheEnginesFormat) {
  // The length fills the low 24 bits of the control word, so 0xabcdef shows up there unchanged
  // below the flag byte.
  const zox_userdma_1d_params_t run{cells, cells + 1, 0xabcdef, /*bypass_src=*/1, 0};
  ASSERT_EQ(zox_userdma_desc_init_1d(&holders[0], &run), ZOX_OK);
  EXPECT_EQ(holders[0].desc->control, 0x60abcdefu);

  // Sizes and strides share a word in pairs, the later value in the upper 16 bits: 0x10 and 0x20
  // become 0x00200010.
  const zox_userdma_2d_params_t rect{cells, cells + 1, 0x10, 0x20, 0x30, 0x40, 0, /*bypass_dst=*/1};
  ASSERT_EQ(zox_userdma_desc_init_2d(&holders[1], &rect), ZOX_OK);
  EXPECT_EQ(holders[1].desc->control, 0x51000000u);
  EXPECT_EQ(holders[1].desc->roi, 0x00200010u);
  EXPECT_EQ(holders[1].desc->strides, 0x00400030u);
  // A low bit set in either address survives the OR, so one remainder checks the alignment of
  // both.
  EXPECT_EQ((DescAddress(0) | DescAddress(1)) % 32, 0u);

  // Only the low 24 bits of the new length may land; its 0xff must not disturb the flag byte 0x51.
  set_dma_desc_length(holders[1].desc, 0xff000005);
  EXPECT_EQ(holders[1].desc->control, 0x51000005u);
}

TEST_F(UserDma, CopiesRunsLongerThanOneDescriptor) {
  // One descriptor describes at most 2^24 - 1 = 16777215 bytes, so these 16777221 need at least
  // two.
  constexpr uint32_t kSize = (1 << 24) + 5;
  const test::Buffer src(kSize), dst(kSize);
  test::Random(1).Fill(src.data(), kSize);

  EXPECT_EQ(zox_userdma_memcpy(dst.data(), src.data(), kSize), ZOX_OK);
  EXPECT_TRUE(std::equal(src.begin(), src.end(), dst.begin()));
  // Otherwise the second comparison would pass on the bytes of the first copy.
  dst.Fill(0);
  EXPECT_EQ(DMA_memcopy(dst.data(), src.data(), kSize), USERDMA_IDLE);
  EXPECT_TRUE(std::equal(src.begin(), src.end(), dst.begin()));

  // The smallest length that no longer fits into 24 bits must be refused, not cut to 0.
  const zox_userdma_1d_params_t params{src.data(), dst.data(), 1 << 24};
  EXPECT_EQ(zox_userdma_desc_init_1d(&holders[0], &params), ZOX_FAILED);
  dma_desc_t desc;
  EXPECT_EQ(DMA_memcopy_ex(dst.data(), src.data(), 1 << 24, &desc, 0, 0, 0), ZOX_FAILED);
}

TEST_F(UserDma, CopiesARectangleAndNothingElse) {
  const test::KernelTwin twin{
      "rectangle",
      [](auto& c) {
        // Source rows are packed while destination rows lie a stride apart, so the bytes between
        // them must stay as they were.
        for (int y = 0; y < c.height; ++y) std::copy_n(c.in[0] + y * c.width, c.width, c.out + y * c.stride);
      },
      [](auto& c) { zox_userdma_memcpy_rect(c.out, c.width, c.height, c.stride, c.in[0], c.width); }};
  EXPECT_EQ(test::CompareTwins(twin), "");
}

TEST_F(UserDma, RefusesRectanglesThatItCannotDescribe) {
  // Each size and stride has 16 bits, so 65535 is the largest. The row with width 70000 has equal
  // strides, which keeps the stride-below-width checks from refusing it first.
  const struct {
    uint32_t width, height, dst_stride, src_stride;
    const char* message;
  } cases[] = {
      {2000, 1, 2048, 1920, "zox_userdma_desc_init_2d: Source stride may not be less than width\n"},
      {2000, 1, 1920, 2048, "zox_userdma_desc_init_2d: Destination stride may not be less than width\n"},
      {70000, 1, 70000, 70000, "70000 exceeds"},
      {1, 65536, 1, 1, "65536 exceeds"},
      {1, 2, 65537, 1, "65537 exceeds"},
      {1, 2, 1, 65538, "65538 exceeds"},
  };
  for (const auto& c : cases) {
    log.Clear();
    EXPECT_EQ(zox_userdma_memcpy_rect(cells + 1, c.width, c.height, c.dst_stride, cells, c.src_stride), ZOX_FAILED);
    EXPECT_THAT(log.Texts(), ElementsAre(testing::HasSubstr(c.message),
                                         "zox_userdma_memcpy_rect: Failed to initialize userdma descriptor\n"));
  }
  // The refusal comes before the engine starts; a copy of these sizes would run far past the five
  // cells.
  EXPECT_EQ(platform_calls("userdma_start"), 0u);
}

TEST_F(UserDma, LinksASecondBatchBehindARunningOne) {
  InitRelay();
  platform_hold_userdma();
  ASSERT_EQ(zox_userdma_desc_batch_submit(holders, 3), ZOX_OK);
  EXPECT_EQ(get_dma_desc_next(holders[2].desc), 0u);
  ASSERT_EQ(zox_userdma_desc_submit(&holders[3]), ZOX_OK);
  // The fourth descriptor is hooked onto the end of the held chain, so the engine is not started a
  // second time.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(get_dma_desc_next(holders[i].desc), DescAddress(i + 1));
  EXPECT_EQ(platform_calls("userdma_start"), 1u);

  // Starts as true, so that the false below must have been written by the call.
  bool done = true;
  EXPECT_EQ(zox_userdma_desc_is_done(&holders[0], &done), ZOX_OK);
  EXPECT_FALSE(done);
  EXPECT_THAT(cells, ElementsAre(7, 0, 0, 0, 0));

  // The engine stays busy for five polls, so polling has to continue past a running state.
  platform_hold_userdma(/*polls=*/5);
  EXPECT_EQ(zox_userdma_desc_poll(&holders[3]), ZOX_OK);
  EXPECT_THAT(cells, ElementsAre(7, 7, 7, 7, 7));
  EXPECT_EQ(zox_userdma_desc_is_done(&holders[0], &done), ZOX_OK);
  EXPECT_TRUE(done);
}

TEST_F(UserDma, EachThreadHasItsOwnChain) {
  InitRelay();
  platform_hold_userdma();
  ASSERT_EQ(zox_userdma_desc_submit(&holders[2]), ZOX_OK);
  // Joining first keeps the two submissions in order. Holder 0 must not be linked behind holder 2,
  // which belongs to the chain of the main thread.
  std::thread([this] { EXPECT_EQ(zox_userdma_desc_submit(&holders[0]), ZOX_OK); }).join();
  EXPECT_EQ(platform_calls("userdma_link"), 0u);
  EXPECT_THAT(cells, ElementsAre(7, 7, 0, 0, 0));
}

TEST_F(UserDma, RefusesABatchWithAUsedOrEmptyHolder) {
  EXPECT_EQ(zox_userdma_desc_submit(&holders[0]), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("zox_userdma_desc_batch_submit: Descriptor 0 must be initialized before submitting\n"));

  InitRelay();
  // This submission uses up holder 1, so the batch below fails at index 1.
  ASSERT_EQ(zox_userdma_desc_submit(&holders[1]), ZOX_OK);
  EXPECT_EQ(zox_userdma_desc_batch_submit(holders, 3), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Descriptor 1 must be initialized"));
  // Holder 0 was ready, but cell 1 is still 0: the batch is refused as a whole, before its first
  // copy.
  EXPECT_THAT(cells, ElementsAre(7, 0, 0, 0, 0));

  EXPECT_EQ(zox_userdma_desc_batch_submit(holders, 0), ZOX_OK);
  EXPECT_EQ(zox_userdma_desc_batch_submit(holders, -1), ZOX_FAILED);
  EXPECT_EQ(zox_userdma_desc_batch_submit(nullptr, 1), ZOX_NULL_ARG);
}

// The holder of the finished copy is gone, and the running chain would never reach it.
TEST_F(UserDma, DoesNotLinkBehindAFinishedCopy) {
  ASSERT_EQ(zox_userdma_memcpy(cells + 1, cells, 1), ZOX_OK);
  InitRelay();
  platform_hold_userdma();
  // Started directly, so the layer does not know this descriptor and still has the finished copy
  // as its last one.
  userdma_start(holders[0].desc);
  EXPECT_EQ(zox_userdma_desc_submit(&holders[1]), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Last descriptor not found for linking. Submission failed\n"));
}

TEST_F(UserDma, ReportsAnEngineInError) {
  // The second argument is how many calls succeed before the one that fails. The failure happens
  // once, so the next copy gets past its poll and fails at the wait instead.
  platform_fail("userdma_poll", 0, kEngineError);
  EXPECT_EQ(zox_userdma_memcpy(cells + 1, cells, 1), ZOX_FAILED);
  platform_fail("userdma_wait", 0, kEngineError);
  EXPECT_EQ(zox_userdma_memcpy(cells + 1, cells, 1), ZOX_FAILED);
  EXPECT_THAT(log.Texts(), ElementsAre("zox_userdma_desc_batch_submit: DMA not idle or running. Submission failed\n",
                                       "zox_userdma_memcpy: Failed to submit userdma descriptor\n",
                                       "zox_userdma_memcpy: Failed to wait for userdma idle state\n"));

  InitRelay();
  platform_hold_userdma();
  ASSERT_EQ(zox_userdma_desc_submit(&holders[0]), ZOX_OK);
  // The engine is held, so polling repeats and meets the error after three good answers.
  platform_fail("userdma_poll", 3, kEngineError);
  EXPECT_EQ(zox_userdma_desc_poll(&holders[0]), ZOX_FAILED);
}

TEST_F(UserDma, PreparesTheCallersDescriptorsAndFlushesWhatIsBypassed) {
  test::Recorder<PlatformCacheClean> cleans;
  const test::Buffer src(256), middle(128), dst(8);
  // Each byte equals its index, so the expected output names the offsets it came from.
  for (int i = 0; i < 256; ++i) src[i] = static_cast<uint8_t>(i);

  alignas(DMA_DESC_ALIGN) dma_desc_t run;
  alignas(DMA_DESC_ALIGN) dma_desc_2d_t rect;
  ASSERT_EQ(DMA_memcopy_ex(middle.data(), src.data(), 128, &run, 1, /*bypass_dst=*/1, 0), ZOX_OK);
  ASSERT_EQ(DMA_memcopy_2D_ex(dst.data(), middle.data(), &rect, 2, 2, /*dst_stride=*/4, /*src_stride=*/30,
                              /*dst_width_offset=*/1, /*src_width_offset=*/10, 1, 0, /*bypass_src=*/1),
            ZOX_OK);
  EXPECT_THAT(cleans.events,
              ElementsAre(FieldsAre(middle.address(), 192, 2, 1), FieldsAre(middle.address(), 128, 2, 1)));
  // Preparing has cleaned the cache but copied nothing; a finished run would have left 1 here.
  EXPECT_EQ(middle[1], 0);

  userdma_start(&run);
  // The rectangle reads what the run writes into the middle buffer, so it must come second.
  userdma_link(&run, &rect);
  EXPECT_EQ(userdma_wait(), USERDMA_IDLE);
  // Source rows start at 10 and 30 + 10 = 40, destination rows at 1 and 4 + 1 = 5.
  EXPECT_THAT(std::vector(dst.begin(), dst.end()), ElementsAre(0, 10, 11, 0, 0, 40, 41, 0));
}

TEST_F(UserDma, InitSetsTheStallsAndKeepsTheRest) {
  uint32_t config = 0;
  set_dma_dm2_cfg_outstanding_transactions_write(&config, 0x84);
  userdma_set_dm2(config);
  DMA_Init();
  // The 0x84 set beforehand is kept in the top byte, while DMA_Init supplies the low bits.
  EXPECT_EQ(userdma_get_dm2(), 0x84000003u);
}

}  // namespace
