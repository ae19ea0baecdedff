/*
 * Checks the debugging helpers by the text they print, the status they return and the log mask
 * they leave. Most tests collect the output in a LogCapture, while the checksum line goes to
 * standard output and is captured there.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "support/log_capture.h"
#include "zod_debug_hooks.h"

namespace {

TEST(DebugHooks, PrintersWriteLinesOfSixteenWhateverTheMask) {
  int8_t bytes[128];
  std::iota(bytes, bytes + 128, -2);
  LogCapture log;
  zox_log_set_mask(0);
  printduh("small", bytes);
  // The bytes -2, -1, 0, 1 are read in pairs, low byte first: fe ff becomes fffe, and 00 01
  // becomes 100 without a leading zero.
  EXPECT_EQ(log.Text(), "small\nfffe 100 302 504\n");

  log.Clear();
  printvb_dec("vector", bytes);
  ASSERT_EQ(log.Texts().size(), 9u);
  EXPECT_EQ(log.Texts()[1], "-2 -1 0 1 2 3 4 5 6 7 8 9 10 11 12 13\n");
  EXPECT_TRUE(log.Contains(" 124 125\n\n"));
}

TEST(DebugHooks, ComparatorsNameTheDifference) {
  uint8_t a[128] = {}, b[256] = {}, mask[128] = {};
  b[64 + 3] = 0x2A;
  LogCapture log;
  // The results run opposite ways: 1 means equal here, but a mismatch in compare_vect_byte. A
  // length of 67 stops just before the differing byte.
  EXPECT_EQ(check_vector(a, b, 67), 1);
  EXPECT_EQ(compare_vect_byte("sum", a, b, mask), 0);
  EXPECT_EQ(check_vector(a, b, 68), 0);
  EXPECT_EQ(check_vector_32(a, b, 64), 0);
  EXPECT_EQ(log.Text(), "i=67, 0x0 - 0x2a\ni=35, 0x0 - 0x2a\n");

  mask[67] = 1;
  EXPECT_EQ(compare_vect_byte("sum", a, b, mask), 1);
  EXPECT_TRUE(log.Contains("Error: sum vectors mismatch byte 67 !\n") && log.Contains("v2\n"));
}

TEST(DebugHooks, SwitchTracesAndReadTheMachine) {
  LogCapture restores_the_mask(0x3f);
  log_stop();
  EXPECT_EQ(zox_log_get_mask(), 0x38u);
  log_resume();
  EXPECT_EQ(zox_log_get_mask(), 0x3fu);

  testing::internal::CaptureStdout();
  print_crc("luma", "\1\2\3", 3, 4, 5);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "luma(4, 5) crc=6\n");

  uintptr_t base;
  uint32_t size;
  EXPECT_EQ(Get_VTCM_Info(&base, &size), 0);
  ASSERT_EQ(size, 16u << 20);
  EXPECT_TRUE(base != 0 && base % size == 0);
}

}  // namespace
