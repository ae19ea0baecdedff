// Lets a test go on only once another thread has reached a platform call, such as one that blocks.
#pragma once

#include <thread>

#include "platform_test.h"

namespace test {

inline void AwaitCalls(const char* call, uint32_t count = 1) {
  while (platform_calls(call) < count) std::this_thread::yield();
}

}  // namespace test
