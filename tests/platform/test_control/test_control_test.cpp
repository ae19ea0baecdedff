#include <gtest/gtest.h>

#include "platform_test.h"

namespace {

int ExampleCall() {
  if (auto forced = platform_enter(__func__)) return *forced;
  return 0;
}

TEST(TestControl, OneLaterCallFailsAndAllAreCounted) {
  platform_reset();
  ExampleCall();
  platform_fail("ExampleCall", 2, -7);
  for (int expected : {0, 0, -7, 0}) EXPECT_EQ(ExampleCall(), expected);
  EXPECT_EQ(platform_calls("ExampleCall"), 5u);
  EXPECT_EQ(platform_calls("AnotherCall"), 0u);
}

TEST(TestControl, ResetDropsCountsAndFailuresAndRestoresEachSwitchOnce) {
  static int restored;
  restored = 0;
  const auto restore = [] { ++restored; };
  platform_on_reset(restore);
  platform_on_reset(restore);
  platform_fail("ExampleCall", 1, -7);
  ExampleCall();

  platform_reset();
  platform_reset();
  EXPECT_EQ(restored, 1);
  EXPECT_EQ(platform_calls("ExampleCall"), 0u);
  EXPECT_EQ(ExampleCall(), 0);
  EXPECT_EQ(ExampleCall(), 0);
}

TEST(TestControl, TheNewestSinkGetsTheEvents) {
  std::vector<int> outer, inner;
  {
    PlatformSink<int> outer_sink([&](int event) { outer.push_back(event); });
    {
      PlatformSink<int> inner_sink([&](int event) { inner.push_back(event); });
      EXPECT_TRUE(PlatformSink<int>::Report(1));
    }
    EXPECT_TRUE(PlatformSink<int>::Report(2));
  }
  EXPECT_FALSE(PlatformSink<int>::Report(3));
  EXPECT_EQ(inner, std::vector{1});
  EXPECT_EQ(outer, std::vector{2});
}

}  // namespace
