// Frame analysis that answers what a test tells it to, and notes what it was asked. It shows how the two modules act on
// those answers, without pictures that would bring them about.
//
//   Script script;                  // before the rig; one at a time
//   script.interp_factor = 0;
//   rig.Process();
#pragma once

#include <cstdint>
#include <deque>
#include <vector>

#include "algo/core/blk_info.h"
#include "zod_mv.h"

namespace test {

struct Script {
  Script();
  ~Script();
  Script(const Script&) = delete;

  // ---- The answers ----

  enum class Scene { kSame, kChange, kFailure };
  std::deque<Scene> scenes;  // one for each run of the classifier; after them kSame
  int32_t classifier_config_status = 0;
  uint32_t interp_factor = 64;
  bool scrolls = false;
  zod::algo::GlobalFallbackResult global = {};
  black_border_coords_t picture = {};
  bool escalates = false;  // the local fallback update raises the factor to 64

  // ---- The questions ----

  struct Classifier {
    int open = 0;
    int runs = 0;
    const uint8_t* scratch = nullptr;
    uint32_t scratch_size = 0;
    const uint8_t* frame = nullptr;
    uint32_t frame_size = 0;
  } classifier;
  int measurements = 0;              // of the smart fallback
  std::vector<bool> fresh_history;   // at each run of the global fallback
  int local_factor = -1;             // the global factor that the local fallback last saw
  std::vector<int32_t> update_args;  // of the local fallback update: all its numbers, in their order
  int32_t map_factor = -1;           // the global factor from which the last fallback map was made
};

}  // namespace test
