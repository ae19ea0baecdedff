// Writes down, in their order, the votes that reach the platform and the engines:
//
//   dcvs apptype zimb{per thread, total, bytes/s, bus %} pumo{total, per thread} end     "!" marks a refusal
//   brel{clock, bytes/s} frc{per thread, total, bytes/s} mvr{the same}
#pragma once

#include <cstring>
#include <set>
#include <string>
#include <utility>

#include "platform_test.h"
#include "plon.h"

namespace test {

class VoteRecorder {
 public:
  // All since the last time, each followed by a blank.
  std::string Take() { return std::exchange(text_, ""); }
  // The same without the values.
  std::string TakeNames() {
    std::string names = Take();
    for (size_t at; (at = names.find('{')) != std::string::npos;) names.erase(at, names.find('}') + 1 - at);
    return names;
  }

 private:
  template <typename Field>
  static uint64_t At(const PlatformPowerRequest& request, size_t offset) {
    Field value;
    std::memcpy(&value, &request.bytes[offset], sizeof value);
    return value;
  }

  void Note(const std::string& name, std::initializer_list<uint64_t> values = {}) {
    std::string list;
    for (const uint64_t value : values) list += (list.empty() ? "{" : ", ") + std::to_string(value);
    text_ += name + (list.empty() ? " " : list + "} ");
  }

  void NotePower(const PlatformPowerRequest& request) {
    const std::string mark = request.accepted ? "" : "!";
    switch (request.bytes[0]) {
      case PLON_POWER_DCVS:
        return Note(mark + "dcvs");
      case PLON_POWER_APPTYPE:
        return Note(mark + "apptype");
      case PLON_POWER_MIPS_BW:
        return Note(mark + "zimb", {At<uint32_t>(request, 12), At<uint32_t>(request, 16), At<uint64_t>(request, 24),
                                    At<uint16_t>(request, 32)});
      case PLON_POWER_PUMO_CLOCK:
        return Note(mark + "pumo", {At<uint32_t>(request, 20), At<uint32_t>(request, 24)});
      default:
        other_clients_.insert(request.client);
    }
  }

  std::string text_;
  std::set<const void*> other_clients_;  // the scene classifier's
  PlatformSink<PlatformPowerRequest> power_{[this](const auto& request) { NotePower(request); }};
  PlatformSink<PlatformPowerEnd> ends_{[this](const auto& end) {
    if (other_clients_.erase(end.client) == 0) Note("end");
  }};
  PlatformSink<PlatformBrelVote> brel_{[this](const auto& vote) { Note("brel", {vote.clock, vote.bandwidth}); }};
  PlatformSink<PlatformJorvVote> jorv_{[this](const auto& vote) {
    Note(vote.engine, {vote.thread_hz, vote.total_hz, vote.bytes_per_s});
  }};
};

}  // namespace test
