// What every exported header needs: fixed-width integers, the export marks and the common statuses.
#pragma once

#include <cstddef>
#include <cstdint>

// The library exports what its declaration marks, and nothing else.
#define ZOX_CXX_API __attribute__((visibility("default")))  // a function or table in a namespace, or a template
#define ZOX_API extern "C" ZOX_CXX_API                      // a plain function or table
#define ZOX_CLASS_API ZOX_CXX_API                           // a class

// Every operation returns an int. Statuses of lower floors pass up unchanged.
constexpr int ZOX_OK = 0;
constexpr int ZOX_FAILED = 1;
constexpr int ZOX_NULL_ARG = 2;
constexpr int ZOX_NO_MEMORY = 3;
constexpr int ZOX_UNSUPPORTED_FORMAT = 5;
constexpr int ZOX_UNSUPPORTED_RESOLUTION = 6;
constexpr int ZOX_INVALID_INPUT = 9;     // a frame is not of the open use case
constexpr int ZOX_INVALID_OUTPUT = 10;   // likewise
constexpr int ZOX_INVALID_SCRATCH = 11;  // missing, too small or not mappable
constexpr int ZOX_WRONG_STATE = 12;

namespace zox {

using Status = int;  // one of the above

// The last member of a record that points into itself. It takes no room, and the record cannot be copied or moved.
struct Pinned {
  Pinned() = default;
  Pinned(const Pinned&) = delete;
  Pinned& operator=(const Pinned&) = delete;
};

}  // namespace zox
