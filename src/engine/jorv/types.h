// The records that the FINT and the MVR adapter have in common. Each adapter offers them under its
// own namespace as well.
#pragma once

#include <cstdint>

namespace zod {

// What Wait stores: 0 when the run succeeded.
using Status = uint32_t;

namespace hw {

struct BufDesc {
  uintptr_t addr = 0;
  uint32_t size = 0;
};

struct BufProp {
  uint32_t size = 0;
  uint32_t align = 0;
};

// Rows of per-block elements: the address a multiple of 128, the stride a multiple of 32.
struct MetaBuf {
  uintptr_t addr = 0;
  uint32_t size = 0;
  uint32_t stride = 0;  // bytes, at most 65535
};

enum class ProcMode : uint32_t {
  kAsync = 0,  // Process returns once the run has started, and the caller calls Wait
  kSync = 1,   // Process waits for the run
};

struct VoteParams {
  uint32_t thread_clock_hz = 0;
  uint32_t total_clock_hz = 0;
  uint32_t bandwidth = 0;  // bytes per second
};

}  // namespace hw
}  // namespace zod
