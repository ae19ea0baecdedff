/*
 * Takes single buffer descriptors through copying, heap and contiguous allocation, and mapping of
 * a shared file. The tests compare whole descriptors, often starting from one filled with stale
 * values, so that a field the code forgets to write is noticed. Platform calls are counted, made
 * to fail or taken away to show which of them a step needs and in what order they run. The fixture
 * resets the platform before each test, and its file outlives the descriptors that refer to it.
 */
#include "zox/buf_desc.h"

#include <gmock/gmock.h>

#include <cstring>
#include <tuple>

#include "mosk.h"
#include "plon.h"
#include "support/log_capture.h"
#include "support/shared_file.h"

namespace {

// Gathers the fields into one tuple, so that a single comparison covers them all.
auto Fields(const buf_desc_t& d) { return std::tuple(d.fd, d.addr, d.size, d.offset, d.value64, d.map_mode); }

// Just the file descriptor is given and the rest become zero. It is -1 because 0 is a valid file
// descriptor.
constexpr buf_desc_t kNull = {-1};
// No field is zero or -1, so a value left over from here cannot pass for a null one.
constexpr buf_desc_t kStale = {3, 0x1000, 64, 8, 0x123456789, BUF_DESC_MAP_GET};

void Touch(const buf_desc_t& desc) { std::memset(reinterpret_cast<void*>(desc.addr), 7, desc.size); }

class BufDesc : public testing::Test {
 protected:
  // Not a multiple of the 4096-byte page, so a size rounded up to whole pages would differ from
  // it.
  static constexpr uint32_t kSize = 5000;

  void SetUp() override { platform_reset(); }

  // Must stay above `unmapped_`: members are initialised in order of declaration, and that one
  // asks this file for its descriptor.
  const test::SharedFile file_{8192};
  const buf_desc_t unmapped_ = {file_.fd(), 0, kSize};
};

TEST_F(BufDesc, ACopyTakesAllButTheMapModeEvenFromItself) {
  buf_desc_t expected = kStale, desc = kStale;
  expected.map_mode = 0;
  // Source and destination are the same object, so clearing the destination before reading the
  // source would lose the values.
  EXPECT_EQ(buf_desc_init_from_desc(&desc, &desc), 0);
  EXPECT_EQ(Fields(desc), Fields(expected));
  EXPECT_FALSE(buf_desc_is_null(&desc));

  EXPECT_EQ(buf_desc_init_from_desc(nullptr, &desc), 1);
  // A null source is an error, yet the destination is still written: it becomes the null
  // descriptor.
  EXPECT_EQ(buf_desc_init_from_desc(&desc, nullptr), 1);
  EXPECT_EQ(Fields(desc), Fields(kNull));
  EXPECT_TRUE(buf_desc_is_null(&desc));
}

TEST_F(BufDesc, HeapBuffers) {
  const struct {
    uint32_t size, alignment;
    // Alignments 0 and 1 both ask for nothing special, 24 is refused as it is not a power of two,
    // and a size of 0 fails at either alignment.
    int status;
  } kCases[] = {{100, 0, 0}, {100, 1, 0}, {100, 4096, 0}, {100, 24, 1}, {0, 0, 1}, {0, 64, 1}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << c.size << " at " << c.alignment);
    buf_desc_t desc = kStale;
    ASSERT_EQ(buf_desc_heap_aligned_alloc_init(&desc, c.size, c.alignment), c.status);
    if (c.status == 0) {
      // The address cannot be known beforehand, so it is compared with itself here and checked for
      // alignment next.
      EXPECT_EQ(Fields(desc), Fields({-1, desc.addr, c.size}));
      EXPECT_EQ(desc.addr % std::max(c.alignment, 1u), 0u);
      Touch(desc);
      buf_desc_heap_alloc_destroy(&desc);
    }
    EXPECT_EQ(Fields(desc), Fields(kNull));
  }
}

TEST_F(BufDesc, AContiguousBufferFollowsTheHeaderPageOfItsRegion) {
  // One header page is added and the sum is rounded up to whole pages: 4096 + 1 gives 8192, 4096 +
  // 4096 stays 8192, and 4096 + 4097 gives 12288.
  for (const auto& [size, region_size] : {std::pair{1u, 8192u}, {4096u, 8192u}, {4097u, 12288u}}) {
    buf_desc_t desc = kStale;
    ASSERT_EQ(buf_desc_contig_alloc_uncached_init(&desc, size), 0);
    EXPECT_EQ(Fields(desc), Fields({-1, desc.addr, size}));
    EXPECT_EQ(desc.addr % 4096, 0u);
    Touch(desc);

    // The region's id sits at the start of the header page. It is read now because the destroy
    // takes that page away with the region.
    const auto region = *reinterpret_cast<mosk_mem_region_t*>(desc.addr - 4096);
    mosk_mem_region_attr_t attr;
    ASSERT_EQ(mosk_mem_region_attr_get(region, &attr), 0);
    EXPECT_EQ(attr.size, region_size);
    EXPECT_EQ(attr.cache, 1u);
    EXPECT_EQ(buf_desc_contig_alloc_destroy(&desc), 0);
    EXPECT_NE(mosk_mem_region_attr_get(region, &attr), 0);
    EXPECT_TRUE(buf_desc_is_null(&desc));
  }
}

TEST_F(BufDesc, AFailedContiguousAllocationSaysWhy) {
  const LogCapture log;
  // With the header page added, this size no longer fits in 32 bits. It is reported like a failed
  // create, with code 1.
  EXPECT_EQ(contig_alloc(0xffffffff), nullptr);
  platform_fail("mosk_mem_region_create", 0, 5);
  EXPECT_EQ(contig_alloc(1), nullptr);
  platform_fail("mosk_mem_pool_attach", 0, -2);
  EXPECT_EQ(contig_alloc(1), nullptr);
  EXPECT_THAT(log.Texts(),
              testing::ElementsAre("Failed to create the DDR memory region mapping. The error code is: 1.\n",
                                   "Failed to create the DDR memory region mapping. The error code is: 5.\n",
                                   "Failed to attach the DDR memory region. The error code is: -2.\n"));
}

TEST_F(BufDesc, UnmapCleansExactlyTheBufferBeforeThePutWhenAskedTo) {
  for (bool clean_on_unmap : {false, true}) {
    platform_reset();
    buf_desc_t desc = unmapped_;
    ASSERT_EQ(buf_desc_map_get(&desc, clean_on_unmap), 0);
    // Mapping again succeeds without a second get, as the count of 1 below shows.
    ASSERT_EQ(buf_desc_map_get(&desc, clean_on_unmap), 0);
    Touch(desc);
    // Runs during the unmap, at the moment of the clean, when no put may have happened yet. It
    // keeps a copy of the descriptor because the unmap clears the address.
    const PlatformSink<PlatformCacheClean> sink([mapped = desc](const PlatformCacheClean& clean) {
      EXPECT_EQ(std::tie(clean.address, clean.size, clean.operation, clean.cache),
                std::tuple(mapped.addr, kSize, 0u, 1u));
      EXPECT_EQ(platform_calls("PLON_mmap_put"), 0u);
    });
    EXPECT_EQ(buf_desc_unmap(&desc), 0);

    EXPECT_EQ(Fields(desc), Fields(unmapped_));
    EXPECT_EQ(file_.ByteAt(kSize - 1), 7);
    EXPECT_EQ(platform_calls("mosk_mem_cache_clean"), clean_on_unmap ? 1u : 0u);
    EXPECT_EQ(platform_calls("PLON_mmap_get"), 1u);
    EXPECT_EQ(platform_calls("PLON_mmap_put"), 1u);
  }
}

TEST_F(BufDesc, APlainMappingIsNeverReleased) {
  buf_desc_t desc = unmapped_;
  ASSERT_EQ(buf_desc_map(&desc), 0);
  EXPECT_EQ(buf_desc_unmap(&desc), 0);
  // The unmap reported success but kept the address, and the memory behind it can still be
  // written.
  Touch(desc);
  EXPECT_EQ(file_.ByteAt(kSize - 1), 7);
}

TEST_F(BufDesc, FailedMappingCallsLeaveTheDescriptorAlone) {
  buf_desc_t desc = unmapped_;
  platform_fail("PLON_mmap", 0, -1);
  platform_fail("PLON_mmap_get", 0, 9);
  EXPECT_EQ(buf_desc_map(&desc), 1);
  EXPECT_EQ(buf_desc_map_get(&desc, false), 9);
  EXPECT_EQ(Fields(desc), Fields(unmapped_));

  ASSERT_EQ(buf_desc_map_get(&desc, false), 0);
  platform_fail("PLON_mmap_put", 0, 8);
  EXPECT_EQ(buf_desc_unmap(&desc), 8);
  // After a failed put the descriptor still counts as mapped, so the unmap can be repeated.
  EXPECT_EQ(desc.map_mode, 1u);
  EXPECT_EQ(buf_desc_unmap(&desc), 0);
}

TEST_F(BufDesc, AbsentMappingCallsFailOnlyWhereTheyAreNeeded) {
  const PlatformCallAbsent no_map(plon.mmap);
  const PlatformCallAbsent no_get(plon.mmap_get);
  const PlatformCallAbsent no_put(plon.mmap_put);
  // `mapped` was obtained by a get and so needs the put, whereas `no_file` has no file and
  // succeeds without the calls.
  buf_desc_t desc = unmapped_, mapped = kStale, no_file = kNull;
  EXPECT_EQ(buf_desc_map(&desc), 1);
  EXPECT_EQ(buf_desc_map_get(&desc, false), 1);
  EXPECT_EQ(buf_desc_unmap(&mapped), 1);
  EXPECT_EQ(buf_desc_map_get(&no_file, false), 0);
  EXPECT_EQ(buf_desc_unmap(&no_file), 0);
}

}  // namespace
