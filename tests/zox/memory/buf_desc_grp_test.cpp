/*
 * Builds buffer descriptor groups from sizes, from other descriptors and through callbacks, then
 * checks the statuses, the elements and what a destroy or a failure leaves behind. A group that
 * was destroyed or could not be built is expected to be null. The tests share the platform's call
 * counters and armed failures, so a test that counts calls resets them first.
 */
#include <gmock/gmock.h>

#include "support/log_capture.h"
#include "support/shared_file.h"
#include "zox/buf_desc.h"

namespace {

using testing::ElementsAre;

bool IsNull(const buf_desc_grp_t& grp) { return grp.descs == nullptr && grp.num_descs == 0; }

std::vector<bool> Mapped(const buf_desc_grp_t& grp) {
  std::vector<bool> mapped;
  for (uint32_t i = 0; i < grp.num_descs; ++i) mapped.push_back(grp.descs[i].addr != 0);
  return mapped;
}

TEST(BufDescGroup, AllocatesEachSizeAndIsCopiedWithoutItsBuffers) {
  const uint32_t sizes[] = {10, 5000};
  buf_desc_grp_t heap, aligned, contiguous, copy;
  ASSERT_EQ(buf_desc_grp_heap_alloc_init(&heap, sizes, 2), 0);
  ASSERT_EQ(buf_desc_grp_heap_aligned_alloc_init(&aligned, sizes, 1024, 2), 0);
  ASSERT_EQ(buf_desc_grp_contig_alloc_init(&contiguous, sizes, 2), 0);
  ASSERT_EQ(buf_desc_grp_init_from_desc_grp(&copy, &aligned), 0);
  // The braces copy the four structs but not the arrays behind them, so the loop reads the same
  // elements and frees nothing.
  for (const buf_desc_grp_t& grp : {heap, aligned, contiguous, copy}) {
    ASSERT_EQ(grp.num_descs, 2u);
    EXPECT_EQ(grp.descs[1].size, 5000u);
  }
  EXPECT_EQ(copy.descs[1].addr, aligned.descs[1].addr);
  EXPECT_EQ(copy.descs[1].addr % 1024, 0u);

  // The copy points at the buffers of `aligned`, so it takes the plain destroy and leaves them to
  // the heap destroy below.
  buf_desc_grp_destroy(&copy);
  buf_desc_grp_heap_alloc_destroy(&heap);
  buf_desc_grp_heap_alloc_destroy(&aligned);
  buf_desc_grp_contig_alloc_destroy(&contiguous);
  for (const buf_desc_grp_t& grp : {heap, aligned, contiguous, copy}) EXPECT_TRUE(IsNull(grp));
}

TEST(BufDescGroup, NeedsASourceUnlessItIsEmpty) {
  buf_desc_grp_t grp;
  EXPECT_EQ(buf_desc_grp_init(nullptr, nullptr, 0), 1);
  EXPECT_EQ(buf_desc_grp_init(&grp, nullptr, 0), 0);
  EXPECT_EQ(buf_desc_grp_init(&grp, nullptr, 1), 1);
  EXPECT_EQ(buf_desc_grp_init_from_desc_grp(&grp, nullptr), 1);
  EXPECT_EQ(buf_desc_grp_heap_alloc_init(&grp, nullptr, 1), 1);
  EXPECT_EQ(buf_desc_grp_init_using_cb(&grp, 1, nullptr, nullptr, nullptr), 1);
  EXPECT_TRUE(IsNull(grp));
}

TEST(BufDescGroup, AFailedAllocationFreesThoseBeforeIt) {
  platform_reset();
  const LogCapture log;
  // The middle size cannot get a region. By then the first element has one, which must be deleted
  // again, and the third is not tried: one create and one delete.
  const uint32_t sizes[] = {4096, 0xffffffff, 4096};
  buf_desc_grp_t grp;
  EXPECT_EQ(buf_desc_grp_contig_alloc_init(&grp, sizes, 3), 1);
  EXPECT_TRUE(IsNull(grp));
  EXPECT_EQ(platform_calls("mosk_mem_region_create"), 1u);
  EXPECT_EQ(platform_calls("mosk_mem_region_delete"), 1u);
}

TEST(BufDescGroup, CallbacksMakeAndUndoTheElements) {
  using Indices = std::vector<uint32_t>;
  const auto third_fails = [](buf_desc_t*, uint32_t index, void*) { return index == 2 ? 9 : 0; };
  const auto note = [](buf_desc_t*, uint32_t index, void* ctx) { static_cast<Indices*>(ctx)->push_back(index); };
  Indices destroyed;
  buf_desc_grp_t grp;
  EXPECT_EQ(buf_desc_grp_init_using_cb(&grp, 4, third_fails, nullptr, nullptr), 9);
  // Index 2 fails, so the destroy callback gets 0 and 1 but not the failed element. The
  // one-element group below adds the last 0.
  EXPECT_EQ(buf_desc_grp_init_using_cb(&grp, 4, third_fails, note, &destroyed), 9);
  EXPECT_TRUE(IsNull(grp));
  ASSERT_EQ(buf_desc_grp_init_using_cb(&grp, 1, third_fails, note, &destroyed), 0);
  buf_desc_grp_destroy_using_cb(&grp, note, &destroyed);
  EXPECT_THAT(destroyed, ElementsAre(0, 1, 0));
}

TEST(BufDescGroup, MapsAllOrNoneAndUnmapsOnlyARangeInsideIt) {
  const test::SharedFile file(4096);
  const buf_desc_t desc = {file.fd(), 0, 4096};
  const buf_desc_t descs[] = {desc, desc, desc};
  buf_desc_grp_t grp;
  ASSERT_EQ(buf_desc_grp_init(&grp, descs, 3), 0);

  // Two gets pass and the third returns 9, so the first two mappings must be undone. That uses the
  // failure up, and the same call succeeds next.
  platform_fail("PLON_mmap_get", 2, 9);
  EXPECT_EQ(buf_desc_grp_map_get(&grp, false), 9);
  EXPECT_THAT(Mapped(grp), ElementsAre(false, false, false));

  EXPECT_EQ(buf_desc_grp_map_get(&grp, false), 0);
  EXPECT_EQ(buf_desc_grp_unmap_range(nullptr, 0, 1), 1);
  // The last argument is an end index, not a count: 4 lies beyond the three elements, while 1, 2
  // unmaps element 1 alone.
  EXPECT_EQ(buf_desc_grp_unmap_range(&grp, 0, 4), 1);
  EXPECT_EQ(buf_desc_grp_unmap_range(&grp, 1, 2), 0);
  EXPECT_THAT(Mapped(grp), ElementsAre(true, false, true));
  EXPECT_EQ(buf_desc_grp_unmap(&grp), 0);
  EXPECT_THAT(Mapped(grp), ElementsAre(false, false, false));

  EXPECT_EQ(buf_desc_grp_map(&grp), 0);
  EXPECT_THAT(Mapped(grp), ElementsAre(true, true, true));
  buf_desc_grp_destroy(&grp);
}

}  // namespace
