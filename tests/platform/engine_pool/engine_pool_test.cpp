#include "engine_pool/engine_pool.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

// More callers than the pool has room for; plain counters, so that the thread sanitizer checks the hand-over.
TEST(EnginePool, RunsEveryTaskOnceForManyCallersAtATime) {
  constexpr int kRounds = 200, kRows = 37;
  std::vector<std::vector<int>> visits(12, std::vector<int>(kRows));
  std::vector<std::thread> callers;
  for (std::vector<int>& own : visits) {
    callers.emplace_back([&own] {
      for (int round = 0; round < kRounds; ++round) {
        engine_pool::RunBands(kRows, 1 + round % 40, [&](mc::RowRange rows) {
          for (int row = rows.begin; row < rows.end; ++row) ++own[row];
        });
      }
    });
  }
  for (std::thread& caller : callers) caller.join();
  for (const std::vector<int>& own : visits) EXPECT_EQ(own, std::vector<int>(kRows, kRounds));
}

TEST(EnginePool, AForkedChildExitsWithoutTheThreads) {
  engine_pool::RunBands(8, 1, [](mc::RowRange) {});
  GTEST_FLAG_SET(death_test_style, "fast");  // forks right here
  EXPECT_EXIT(std::exit(0), testing::ExitedWithCode(0), "");
}

}  // namespace
