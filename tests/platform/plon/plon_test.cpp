#include "plon.h"

#include <gtest/gtest.h>

#include "platform_test.h"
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

TEST(PlonPower, AClientLivesFromItsFirstAcceptedRequestToItsEnd) {
  std::string events;
  PlatformSink<PlatformPowerRequest> requests([&](const PlatformPowerRequest& request) {
    events += std::to_string(request.bytes[0]) + (request.accepted ? " " : "-refused ");
  });
  PlatformSink<PlatformPowerEnd> ends([&](const PlatformPowerEnd&) { events += "end "; });
  int first, second;
  PlonPowerRequest known(PLON_POWER_DCVS), unknown(PlonPowerType{2});

  EXPECT_NE(PLON_power_set(nullptr, &known), 0);
  EXPECT_NE(PLON_power_set(&first, nullptr), 0);
  EXPECT_NE(PLON_power_set(&first, &unknown), 0);
  platform_fail("PLON_power_set", 0, 9);
  EXPECT_EQ(PLON_power_set(&first, &known), 9);
  EXPECT_EQ(platform_power_clients(), 0u);

  for (int* client : {&first, &second, &first}) EXPECT_EQ(PLON_power_set(client, &known), 0);
  EXPECT_EQ(platform_power_clients(), 2u);
  EXPECT_EQ(PLON_power_destroy_client(&first), 0);
  EXPECT_NE(PLON_power_destroy_client(&first), 0);
  EXPECT_NE(PLON_power_destroy_client(nullptr), 0);
  EXPECT_EQ(PLON_power_destroy_client(&second), 0);
  EXPECT_EQ(platform_power_clients(), 0u);
  EXPECT_EQ(events, "2-refused 5-refused 5 5 5 end end ");
}

}  // namespace
