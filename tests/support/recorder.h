// Keeps the platform's events of one kind, for as long as it lives:
//
//   test::Recorder<PlatformCacheClean> cleans;   // then look at cleans.events
#pragma once

#include <vector>

#include "platform_test.h"

namespace test {

template <class Event>
struct Recorder {
  std::vector<Event> events;
  PlatformSink<Event> sink{[this](const Event& event) { events.push_back(event); }};
};

}  // namespace test
