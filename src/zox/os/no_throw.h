// Turns an exception into a status. The library throws nothing itself, but the standard library does when memory is
// short. No exception may leave an exported function or a thread, or skip the undoing of a half-done step:
//
//   const int status = NoThrow(__func__, ZOX_FAILED, [&] { return TakeScratch(bufs); });
//   if (status != ZOX_OK) UnsetScratch();
#pragma once

#include <exception>
#include <utility>

#include "zox/os/log.h"

namespace zox {

// What `work` returns; or `failure`, with a message in the name of `reporter`.
template <class Work>
auto NoThrow(const char* reporter, decltype(std::declval<Work>()()) failure, Work work) {
  try {
    return work();
  } catch (const std::exception& error) {
    return ZOX_FAIL_AS(reporter, failure, "%s: Out of resources: %s\n", error.what());
  }
}

}  // namespace zox
