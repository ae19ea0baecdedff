/*
 * Creates threads with and without a stack of their own and checks what the OS was given, what the
 * join returns and what a failed create leaves behind. Every thread that starts is joined in the
 * same test, which also makes its results readable.
 */
#include "zox/thread.h"

#include <gtest/gtest.h>

#include <cstring>

#include "mosk.h"
#include "platform_test.h"

namespace {

void SetFlag(void* flag) { *static_cast<bool*>(flag) = true; }

// Runs a thread, and returns the attributes that the OS was given.
mosk_thread_attr_t OsAttrFor(const zox_thread_attr_t* attr) {
  mosk_thread_attr_t seen;
  // Copies the attributes out during the create call, as the OS receives them.
  const PlatformSink<mosk_thread_attr_t> sink([&](const mosk_thread_attr_t& os_attr) { seen = os_attr; });
  uint32_t thread = 0;
  bool ran = false;
  EXPECT_EQ(zox_thread_impl_create(&thread, attr, SetFlag, &ran), 0);
  // The join has to come before `ran` is read, since the thread writes it without any lock.
  EXPECT_EQ(zox_thread_impl_join(thread, nullptr), 0);
  EXPECT_TRUE(ran);
  return seen;
}

TEST(Thread, AttributesReachTheOs) {
  const mosk_thread_attr_t defaults = OsAttrFor(nullptr);
  EXPECT_EQ(defaults.priority, MOSK_THREAD_PRIORITY_DEFAULT);
  EXPECT_EQ(defaults.thread_mode, 1);

  uint64_t stack[16];
  zox_thread_attr_t attr = {.priority = 70, .stack_addr = stack, .stack_size = sizeof(stack), .thread_mode = 2};
  // Fills all 16 bytes of the name and leaves no terminator. The OS gets 15 characters and a
  // terminator instead.
  std::memcpy(attr.name, "sixteen letters!", 16);
  const mosk_thread_attr_t given = OsAttrFor(&attr);
  EXPECT_EQ(given.priority, 70);
  EXPECT_STREQ(given.name, "sixteen letters");
  EXPECT_EQ(given.stack_addr, stack);
  EXPECT_EQ(given.stack_size, sizeof(stack));
  EXPECT_EQ(given.thread_mode, 2);

  // An unknown mode is not refused but becomes 0.
  attr.thread_mode = 3;
  EXPECT_EQ(OsAttrFor(&attr).thread_mode, 0);
}

TEST(ThreadWithOwnStack, WritesItsStackIntoTheAttributes) {
  zox_threadx_t thread;
  zox_thread_attr_t attr;
  bool ran = false;
  ASSERT_EQ(zox_threadx_impl_create(&thread, &attr, SetFlag, &ran), 0);
  EXPECT_EQ(attr.stack_size, 32768u);
  EXPECT_NE(attr.stack_addr, nullptr);
  EXPECT_EQ(attr.stack_addr, thread.stack);
  EXPECT_EQ(zox_threadx_impl_join(&thread, nullptr), 0);
  EXPECT_TRUE(ran);
}

TEST(ThreadWithOwnStack, PassesTheExitStatusOn) {
  zox_threadx_t thread;
  // Ends the thread through the OS call instead of returning, so that there is a status for the
  // join to pass on.
  const auto exits = [](void*) { mosk_thread_exit(1); };
  ASSERT_EQ(zox_threadx_impl_create(&thread, nullptr, exits, nullptr), 0);
  int32_t exit_status = 0;
  EXPECT_EQ(zox_threadx_impl_join(&thread, &exit_status), 0);
  EXPECT_EQ(exit_status, 1);
}

TEST(ThreadWithOwnStack, AFailedCreateLeavesNothingForTheJoinToFree) {
  // Mode 2 is refused with -1 and a stack size of 1004 with 1. The empty attributes are accepted
  // and get as far as the OS, whose 12 comes back.
  const struct {
    zox_thread_attr_t attr;
    int status;
  } kCases[] = {{{.thread_mode = 2}, -1}, {{.stack_size = 1004}, 1}, {{}, 12}};
  // Taken by value, because the create call may write into the attributes and the table is const.
  for (auto c : kCases) {
    platform_reset();
    platform_fail("mosk_thread_create", 0, 12);
    zox_threadx_t thread;
    EXPECT_EQ(zox_threadx_impl_create(&thread, &c.attr, SetFlag, nullptr), c.status);
    EXPECT_EQ(thread.stack, nullptr);
    // With the stack pointer null, the join has nothing to wait for or free and reports success.
    EXPECT_EQ(zox_threadx_impl_join(&thread, nullptr), 0);
  }
}

}  // namespace
