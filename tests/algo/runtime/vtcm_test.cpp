/*
 * Exercises the fast-memory context against a simulated platform that counts calls, tracks held
 * blocks and can be told to fail. A context is initialised from a request, acquired, read through
 * its pointer and size, released and destroyed; HeapTabMgr wraps acquisition in a scope and sets
 * up a heap on the block. The fixture destroys the context before it counts held blocks, so a
 * block still out at that point fails the test.
 */
#include <gtest/gtest.h>

#include <array>

#include "algo/runtime/heap_tab_mgr.h"
#include "compute_resource.h"
#include "platform_test.h"
#include "support/log_capture.h"
#include "zod_vtcm.h"

namespace {

using zod::algo::utils::HeapTabMgr;
using Words = std::array<uint32_t, 3>;

constexpr uint32_t KiB = 1024, MiB = 1024 * KiB;

class FastMemory : public testing::Test {
 protected:
  FastMemory() { platform_reset(); }
  ~FastMemory() override {
    zod_vtcm_destroy(&ctx_);
    EXPECT_EQ(platform_vtcm_blocks_held(), 0u);
    platform_reset();
  }

  // Destroying first lets a test call this repeatedly; before the first call it works on the
  // zeroed ctx_.
  int Init(zod_vtcm_params params = {4 * MiB}) {
    zod_vtcm_destroy(&ctx_);
    return zod_vtcm_init(&ctx_, &params);
  }

  LogCapture log_;
  zod_vtcm_ctx ctx_{};
  heap_tab_t heap_{};
};

// A run's size is page size times count. In the first case 4 KiB * 512 and 64 KiB * 32 both give 2
// MiB, and the earlier entry wins. In the third, 256 pages of 16 MiB would overflow 32 bits, so
// 255 are reported. With no usable run the call fails and info stays zero.
TEST_F(FastMemory, InfoIsTheFirstLargestRunOfPages) {
  const struct {
    std::vector<PlatformVtcmPages> pages;
    Words info;
  } cases[] = {
      {{{4 * KiB, 512}, {64 * KiB, 32}, {MiB, 1}}, {2 * MiB, 4 * KiB, 512}},
      {{{64 * KiB, 0}, {256 * KiB, 16}, {4 * MiB, 2}}, {8 * MiB, 4 * MiB, 2}},
      {{{MiB, 1}, {16 * MiB, 256}}, {255 * 16 * MiB, 16 * MiB, 255}},  // 2^32 bytes
      {{{64 * KiB, 0}, {0, 5}}, {}},
  };
  for (const auto& c : cases) {
    platform_set_vtcm_pages(c.pages);
    zod_vtcm_info info{};
    EXPECT_EQ(zod_vtcm_get_info(&info), c.info[0] != 0 ? ZOX_OK : ZOX_FAILED);
    EXPECT_EQ((Words{info.size, info.max_page_size, info.page_count}), c.info);
  }
}

// The count claims 100000 entries, so a reader has to stop at the array's bound; the one filled
// entry gives 2 MiB.
TEST_F(FastMemory, InfoReadsNoMoreEntriesThanALayoutHas) {
  const PlatformCallAbsent restore(compute_res.query_VTCM);
  compute_res.query_VTCM = [](uint32_t, uint32_t*, compute_res_vtcm_layout_t* layout, uint32_t*,
                              compute_res_vtcm_layout_t*) {
    *layout = {.count = 100000, .pages = {{MiB, 2}}};
    return 0;
  };
  zod_vtcm_info info;
  ASSERT_EQ(zod_vtcm_get_info(&info), ZOX_OK);
  EXPECT_EQ(info.size, 2 * MiB);
}

// A min_size of zero means that the full size is needed. In the first case the second request thus
// needs all of its 2 MiB, which beats the other's 1 MiB; in the third the 8 MiB minimum equals the
// size and is written as zero again. Size and page size take the larger value.
TEST_F(FastMemory, MergedRequestsSatisfyBoth) {
  const struct {
    zod_vtcm_req a, b;
    Words both;
  } cases[] = {
      {{4 * MiB, MiB, 0}, {2 * MiB, 0, 64 * KiB}, {4 * MiB, 2 * MiB, 64 * KiB}},
      {{0, 0, 0}, {3 * MiB, MiB, 0}, {3 * MiB, MiB, 0}},
      {{8 * MiB, 0, 0}, {4 * MiB, 2 * MiB, 64 * KiB}, {8 * MiB, 0, 64 * KiB}},
  };
  for (const auto& c : cases) {
    zod_vtcm_req out;
    zod_vtcm_combine_req(&out, &c.a, &c.b);
    EXPECT_EQ((Words{out.size, out.min_size, out.min_page_size}), c.both);
  }
  zod_vtcm_params all = {MiB, 0, 0, 0, 1, 99};
  const zod_vtcm_params persistent = {KiB, 0, 0, 5};
  // The output is also the first input here. A persistent value of 5 comes out as 1.
  zod_vtcm_combine_params(&all, &all, &persistent);
  EXPECT_EQ((Words{all.size, all.persistent, all.timeout_us}), (Words{MiB, 1, 0}));
}

TEST_F(FastMemory, OneReleaseUndoesAnyNumberOfAcquisitions) {
  for (const uint32_t persistent : {0, 1}) {
    ASSERT_EQ(Init({4 * MiB, 0, 0, persistent}), ZOX_OK);
    EXPECT_EQ(zod_vtcm_acquire(&ctx_, 0), ZOX_OK);
    EXPECT_EQ(zod_vtcm_acquire(&ctx_, 0), ZOX_OK);
    EXPECT_EQ(platform_vtcm_blocks_held(), 1u);
    EXPECT_NE(zod_vtcm_get_const_ptr(&ctx_), nullptr);
    EXPECT_EQ(zod_vtcm_get_size(&ctx_), 4 * MiB);
    zod_vtcm_release(&ctx_);
    EXPECT_EQ(platform_vtcm_blocks_held(), 0u);
    EXPECT_EQ(zod_vtcm_get_ptr(&ctx_), nullptr);
    // Counts add up over both rounds: 0 after the plain one, 1 after the persistent one.
    EXPECT_EQ(platform_calls("compute_resource_release_cached"), persistent);
  }
  Init({0});
  EXPECT_EQ(platform_calls("compute_resource_release"), 2u);  // the second ends the reservation
}

TEST_F(FastMemory, ARequestForNothingNeedsNoPlatform) {
  const PlatformCallAbsent absent(compute_res.attr_init);
  ASSERT_EQ(Init({0}), ZOX_OK);
  EXPECT_EQ(zod_vtcm_acquire(&ctx_, 0), ZOX_OK);
  EXPECT_TRUE(zod_vtcm_acquired(&ctx_));
  EXPECT_EQ(zod_vtcm_get_size(&ctx_), 0u);
  EXPECT_EQ(Init(), ZOX_FAILED);
  EXPECT_EQ(log_.Text(), "zod_vtcm_init: PLON_compute_res_attr_init failed");
}

TEST_F(FastMemory, AFailingCallLeavesNothingHeld) {
  const struct {
    std::string call;
    int result;
    uint32_t persistent;
  } cases[] = {{"attr_set_vtcm_param_v2", 1, 0},
               {"attr_set_cache_mode", 1, 0},
               {"acquire", 0, 0},
               {"acquire", 0, 1},
               {"acquire_cached", 1, 1},
               {"attr_get_vtcm_ptr_v2", 1, 0},
               {"attr_get_vtcm_ptr_v2", 1, 1}};
  for (const auto& c : cases) {
    log_.Clear();
    platform_fail(("compute_resource_" + c.call).c_str(), 0, c.result);
    // Some calls are made by init and others by acquire, so either may report the failure; acquire
    // is tried only when init succeeded.
    EXPECT_TRUE(Init({MiB, 0, 0, c.persistent}) == ZOX_FAILED || zod_vtcm_acquire(&ctx_, 0) == ZOX_FAILED) << c.call;
    EXPECT_TRUE(log_.Contains("PLON_compute_res_" + c.call + " failed")) << c.call;
    EXPECT_FALSE(zod_vtcm_acquired(&ctx_));
    EXPECT_EQ(platform_vtcm_blocks_held(), 0u);
  }
}

TEST_F(FastMemory, AScopeLeavesItAsItWasFound) {
  ASSERT_EQ(Init(), ZOX_OK);
  for (const bool held : {false, true}) {
    for (const bool lend : {false, true}) {
      if (held) zod_vtcm_acquire(&ctx_, 0);
      {
        HeapTabMgr scope(&heap_, &ctx_);
        ASSERT_EQ(scope.HeapTabSetup(), ZOX_OK);
        EXPECT_EQ(heap_tab_get_total_available_size(&heap_), 4 * MiB);
        // Lending gives the block back early; the scope's end must then acquire it again if it was
        // held on entry.
        if (lend) scope.Release();
        EXPECT_EQ(platform_vtcm_blocks_held(), lend ? 0u : 1u);
      }
      EXPECT_EQ(zod_vtcm_acquired(&ctx_), held);
      EXPECT_EQ(heap_tab_allocate(&heap_, 128, 0), 0u);
    }
  }
}

TEST_F(FastMemory, AScopeSaysWhenItCannotGetItBack) {
  ASSERT_EQ(Init(), ZOX_OK);
  zod_vtcm_acquire(&ctx_, 0);
  {
    HeapTabMgr scope(&heap_, &ctx_);
    scope.HeapTabSetup();
    scope.Release();
    // Set after Release, so that the failure hits the attempt made when the scope ends.
    platform_fail("compute_resource_acquire", 0, 0);
  }
  EXPECT_TRUE(log_.Contains("Vtcm could not be reaquired upon exit\n"));
}

TEST_F(FastMemory, AScopeWithoutAHeapGivesItBack) {
  // 16380 KiB is three pages each of 4 MiB, 1 MiB, 256 KiB, 64 KiB, 16 KiB and 4 KiB.
  ASSERT_EQ(Init({16 * MiB - 4 * KiB}), ZOX_OK);  // 18 pages
  HeapTabMgr scope(&heap_, &ctx_);
  EXPECT_EQ(scope.HeapTabSetup(), ZOX_FAILED);
  EXPECT_TRUE(log_.Contains("HeapTabSetup: Unable to initialize the heap tab\n"));
  // The scope is still alive here, so HeapTabSetup itself gave the block back.
  EXPECT_FALSE(zod_vtcm_acquired(&ctx_));
}

TEST(VtcmDestroy, ReleasesTheHandleOnce) {
  platform_reset();
  const zod_vtcm_params params = {.size = 4096, .persistent = 1};
  zod_vtcm_ctx ctx;
  ASSERT_EQ(zod_vtcm_init(&ctx, &params), ZOX_OK);
  zod_vtcm_destroy(&ctx);
  zod_vtcm_destroy(&ctx);
  EXPECT_EQ(platform_calls("compute_resource_release"), 1u);
}

}  // namespace
