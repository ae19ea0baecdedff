// The small pieces under a session: limits, scale factors, the scratch manager, thread groups.
#include "super_res/limits.h"

#include <gtest/gtest.h>

#include <cstring>

#include "super_res/scale.h"
#include "super_res/scratch_mgr.h"
#include "super_res/thread_groups.h"
#include "support/buffers.h"
#include "support/log_capture.h"

namespace {

// Exercises helpers directly, mostly at the edge where a value is just accepted or just refused.
// Each test builds its own state on the stack and later calls work on what earlier ones left, so
// the order of calls inside a test matters. Expected limits are compared as raw bytes, which
// covers all fields at once.
bool Same(const super_res_limits_t& a, const super_res_limits_t& b) { return std::memcmp(&a, &b, sizeof(a)) == 0; }

TEST(Limits, Intersect) {
  const super_res_limits_t b = {32, 16, 4096, 4096, 2, 3, 4096, 96};
  super_res_limits_t a = {0, 0, 2560, 2560, 1, 2, 128, 128};
  // The output is also the first input, so the fields are combined in place. Minimums take the
  // larger value, maximums the smaller, and alignments their least common multiple: 2 and 3 give
  // 6, 128 and 96 give 384.
  super_res_limits_get_intersection(&a, &b, &a);
  EXPECT_TRUE(Same(a, {32, 16, 2560, 2560, 2, 6, 4096, 384}));
  super_res_limits_universify(&a);
  super_res_limits_get_intersection(&a, &b, &a);
  EXPECT_TRUE(Same(a, {32, 16, 4096, 4096, 0, 0, 4096, 0}));
  EXPECT_EQ(super_res_limits_query_width_compliant(&a, 64), 0u) << "nothing is aligned to 0";
  super_res_limits_get_intersection(&b, nullptr, &a);
  EXPECT_TRUE(a.min_width == UINT32_MAX && a.max_height == 0);
}

TEST(Limits, AcceptAndRoundUp) {
  const super_res_limits_t limits = {30, 16, 1368, 64, 3, 4, 128, 96};
  for (const auto& [width, height, accepted] :
       {std::array{30u, 16u, 1u}, {1368, 64, 1}, {27, 16, 0}, {1371, 16, 0}, {31, 16, 0}, {30, 18, 0}, {30, 68, 0}}) {
    EXPECT_EQ(super_res_limits_query_res_compliant(&limits, width, height), accepted) << width << "x" << height;
  }
  EXPECT_EQ(super_res_limits_get_upper_compliant_width(&limits, 10), 30u);
  EXPECT_EQ(super_res_limits_get_upper_compliant_width(&limits, 1367), 1368u);
  // Rounding up does not stop at the maximum: 65 becomes 68 although 64 is the greatest height
  // accepted.
  EXPECT_EQ(super_res_limits_get_upper_compliant_height(&limits, 65), 68u);
  EXPECT_EQ(super_res_limits_get_upper_compliant_stride(&limits, 97), 192u);
}

TEST(Scale, AnOddSizeIsNotItsOwnScaledSize) {
  super_res_scale_t scale = {7, 7};
  // At factor 1 the scaled size of 1921 is the next even number, 1922. A failed call must leave
  // the scale alone, so the 7 survives.
  EXPECT_EQ(get_scale_factor(1921, 1081, 1921, 1081, &scale), ZOX_FAILED);
  EXPECT_EQ(scale.num, 7u);
  EXPECT_EQ(get_scale_factor(1922, 1082, 1921, 1081, &scale), ZOX_OK);
  EXPECT_EQ(scale.num, 1u);
}

TEST(ScratchMgr, ABlockThatDoesNotFitChangesNothing) {
  scratch_mgr_t mgr;
  ASSERT_EQ(scratch_mgr_init(&mgr, 0x1001, 200), ZOX_OK);
  EXPECT_EQ(scratch_mgr_alloc(&mgr, 100, 128), 0u);
  EXPECT_EQ(scratch_mgr_init(&mgr, 0, 16), ZOX_FAILED);
  // Fits to the byte: 0x1080 + 73 and 0x1001 + 200 are both 0x10c9. This holds only if the two
  // failed calls above moved nothing.
  EXPECT_EQ(scratch_mgr_alloc(&mgr, 73, 128), 0x1080u);
  EXPECT_EQ(scratch_mgr_alloc(&mgr, 1, 1), 0u);
}

TEST(ThreadGroups, RefuseTooManyThreadsAndStacksThatDoNotDivide) {
  const test::Buffer stack(32768);
  zox_thread_group_t group = {};
  LogCapture log;
  EXPECT_EQ(super_res_thread_group_init(&group, 9, 0, nullptr, 9 * 32768), ZOX_FAILED);
  // 32768 bytes cannot be split evenly among three threads.
  EXPECT_EQ(super_res_thread_group_init(&group, 3, 0, stack.data(), 32768), ZOX_FAILED);
  EXPECT_EQ(log.Text(),
            "Number of threads 9 requested exceeds the max allowed 8.\n"
            "Failed to set stack for thread group, ret: 1\n");
  ASSERT_EQ(super_res_thread_group_init(&group, 8, 0, nullptr, 8 * 32768), ZOX_OK);
  EXPECT_EQ(super_res_thread_group_execute(&group, 9, nullptr, 1), ZOX_OK);
  super_res_thread_group_destroy(&group);
}

}  // namespace
