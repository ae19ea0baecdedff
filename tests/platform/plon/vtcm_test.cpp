#include <gtest/gtest.h>

#include <thread>

#include "compute_resource.h"
#include "platform_test.h"
#include "support/allocation_count.h"
#include "support/await_calls.h"

namespace {

constexpr uint32_t kMiB = 1 << 20;
constexpr uint32_t kNoWait = 0;

struct Request {
  explicit Request(uint32_t size = 4 * kMiB, uint32_t min_size = 0, bool cached = false) {
    compute_res.attr_init(&attr);
    compute_res.attr_set_vtcm_param_v2(&attr, size, 0, min_size);
    compute_res.attr_set_cache_mode(&attr, cached);
  }
  ~Request() { compute_res.release(handle); }

  bool Acquire(uint32_t timeout_us = kNoWait) { return (handle = compute_res.acquire(&attr, timeout_us)) != 0; }

  // Null when no memory is held.
  uint8_t* Memory() {
    void* address = nullptr;
    return compute_res.attr_get_vtcm_ptr_v2(&attr, &address, &granted) == 0 ? static_cast<uint8_t*>(address) : nullptr;
  }

  compute_res_attr_t attr;
  uint32_t handle = 0;
  uint32_t granted = 0;
};

class Vtcm : public testing::Test {
  void SetUp() override { platform_reset(); }
  void TearDown() override {
    EXPECT_EQ(platform_vtcm_blocks_held(), 0u);
    platform_reset();
  }
};

TEST_F(Vtcm, ReportsOnePageOfABlockOrThePagesOfATest) {
  uint32_t size = 0;
  compute_res_vtcm_layout_t layout;
  platform_set_vtcm_pages({{65536, 0}, {4 * kMiB, 2}});
  ASSERT_EQ(compute_res.query_VTCM(0, &size, &layout, nullptr, nullptr), 0);
  ASSERT_EQ(layout.count, 2u);
  EXPECT_EQ(layout.pages[1].page_size, 4 * kMiB);
  EXPECT_EQ(layout.pages[1].page_count, 2u);

  platform_reset();
  ASSERT_EQ(compute_res.query_VTCM(0, &size, &layout, nullptr, nullptr), 0);
  EXPECT_EQ(size, 16 * kMiB);
  ASSERT_EQ(layout.count, 1u);
  EXPECT_EQ(layout.pages[0].page_size, 16 * kMiB);
  EXPECT_EQ(layout.pages[0].page_count, 1u);
}

TEST_F(Vtcm, EachHolderGetsAnAlignedBlockOfItsOwn) {
  Request first(16 * kMiB), second(16 * kMiB);
  for (Request* request : {&first, &second}) {
    ASSERT_TRUE(request->Acquire());
    EXPECT_EQ(reinterpret_cast<uintptr_t>(request->Memory()) % (16 * kMiB), 0u);
    request->Memory()[0] = request->Memory()[16 * kMiB - 1] = 1;
  }
  EXPECT_NE(first.Memory(), second.Memory());
}

TEST_F(Vtcm, ReusesItsBlockWithoutAllocatingAndNamesItInTheConfigurationTable) {
  const uint32_t table = get_cfgbase() * 32;
  const uintptr_t base = uintptr_t{memphy(table, 56)} << 16;
  EXPECT_EQ(memphy(table, 60), 16384u);
  Request().Acquire();

  const uint64_t allocations = test::AllocationCount();
  Request request;
  ASSERT_TRUE(request.Acquire());
  EXPECT_EQ(test::AllocationCount(), allocations);
  EXPECT_EQ(reinterpret_cast<uintptr_t>(request.Memory()), base);
}

TEST_F(Vtcm, GrantsLessOnlyToWhoAcceptsLess) {
  platform_set_vtcm_size(2 * kMiB);
  const struct {
    uint32_t size, min_size, granted;
  } kCases[] = {{kMiB, 0, kMiB}, {4 * kMiB, 0, 0}, {4 * kMiB, kMiB, 2 * kMiB}, {4 * kMiB, 3 * kMiB, 0}};
  for (const auto& c : kCases) {
    Request request(c.size, c.min_size);
    EXPECT_EQ(request.Acquire(), c.granted != 0);
    request.Memory();
    EXPECT_EQ(request.granted, c.granted) << c.size << ", at least " << c.min_size;
  }
}

TEST_F(Vtcm, ACachedHandleHoldsMemoryOnlyBetweenItsCachedCalls) {
  Request request(kMiB, 0, /*cached=*/true);
  ASSERT_TRUE(request.Acquire());
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(request.Memory(), nullptr);
    ASSERT_EQ(compute_res.acquire_cached(request.handle, kNoWait), 0);
    EXPECT_NE(request.Memory(), nullptr);
    EXPECT_EQ(compute_res.release_cached(request.handle), 0);
  }
  EXPECT_EQ(compute_res.release(request.handle), 0);
  EXPECT_NE(compute_res.acquire_cached(request.handle, kNoWait), 0);
  EXPECT_NE(compute_res.release(request.handle), 0);
}

TEST_F(Vtcm, WithNoBlockLeftACallerTimesOutOrIsWokenByARelease) {
  platform_set_vtcm_blocks(1);
  Request request;
  std::thread waiter;
  {
    const PlatformHeldVtcmBlock held;
    EXPECT_FALSE(request.Acquire(/*timeout_us=*/1));
    waiter = std::thread([&] { request.Acquire(UINT32_MAX); });
    test::AwaitCalls("compute_resource_acquire", 2);
  }
  waiter.join();
  EXPECT_NE(request.Memory(), nullptr);
}

}  // namespace
