#include "plon.h"

#include <gtest/gtest.h>

#include "support/shared_file.h"

namespace {

TEST(PlonLog, EveryMessageIsOneLineOnStandardError) {
  testing::internal::CaptureStderr();
  PLON_debug_runtime(3, "a.cpp", 1, "%s: with a line end\n", "First");
  PLON_debug_v2(2, "b.cpp", 2, "without one: %d", 7);
  PLON_debug("plain 100%\n", 2, "c.cpp", 3);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "a.cpp:1: First: with a line end\nb.cpp:2: without one: 7\nc.cpp:3: plain 100%\n");
}

TEST(PlonMapping, AFileHasOneCountedMapping) {
  const test::SharedFile file(8192);
  void *first = nullptr, *second = nullptr;
  ASSERT_EQ(PLON_mmap_get(file.fd(), &first, nullptr), 0);
  ASSERT_EQ(PLON_mmap_get(file.fd(), &second, nullptr), 0);
  EXPECT_EQ(first, second);

  EXPECT_EQ(PLON_mmap_put(file.fd()), 0);
  static_cast<uint8_t*>(first)[8191] = 7;
  EXPECT_EQ(file.ByteAt(8191), 7);
  EXPECT_EQ(PLON_mmap_put(file.fd()), 0);
  EXPECT_NE(PLON_mmap_put(file.fd()), 0);
}

TEST(PlonMapping, RefusesWhatIsNotThere) {
  const test::SharedFile file(4096), empty(0);
  void* address = nullptr;
  EXPECT_NE(PLON_mmap_get(-1, &address, nullptr), 0);
  EXPECT_NE(PLON_mmap_get(empty.fd(), &address, nullptr), 0);
  EXPECT_EQ(PLON_mmap(nullptr, 4097, PLON_PROT_READ, 0, file.fd(), 0), MAP_FAILED);
}

}  // namespace
