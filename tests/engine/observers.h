// What the tests of the engine adapters look at: messages, cache cleans and other events of the platform.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "mosk.h"
#include "platform_test.h"
#include "support/log_capture.h"
#include "support/recorder.h"

namespace test {

using Messages = std::vector<std::string>;

// The lines so far, without the reporting function's name and the line end. Empties the log.
inline Messages TakeMessages(LogCapture& log) {
  Messages messages;
  for (std::string text : log.Texts()) {
    text.erase(0, text.find(": ") + 2);
    if (!text.empty() && text.back() == '\n') text.pop_back();
    messages.push_back(text);
  }
  log.Clear();
  return messages;
}

inline Messages operator+(Messages first, const Messages& then) {
  first.insert(first.end(), then.begin(), then.end());
  return first;
}

using Range = std::pair<uintptr_t, uint32_t>;  // address, size

// The ranges that were flushed and invalidated in the data cache, in order.
struct CleanRecorder {
  std::vector<Range> ranges;
  PlatformSink<PlatformCacheClean> sink{[this](const PlatformCacheClean& clean) {
    if (clean.operation == MOSK_MEM_CACHE_FLUSH_INVALIDATE && clean.cache == MOSK_MEM_DCACHE) {
      ranges.emplace_back(clean.address, clean.size);
    }
  }};
};

template <class Memory>
Range RangeOf(const Memory& memory) {
  return {memory.address(), static_cast<uint32_t>(memory.size())};
}

// `count` values of a wire format, from a byte offset on.
template <class Value, class Block>
std::vector<Value> ValuesAt(const Block& block, size_t offset, size_t count) {
  const auto* first = reinterpret_cast<const Value*>(reinterpret_cast<const char*>(&block) + offset);
  return {first, first + count};
}

}  // namespace test
