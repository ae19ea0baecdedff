// What the tests of the plane kernels share: planes that own their bytes, and tables of refused calls.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "image_plane/plane_twins.h"
#include "support/log_capture.h"
#include "zox/memory/align.h"

namespace plane_twins {

using Rows = std::vector<std::vector<int>>;

// Numbers of 1 or 2 bytes, `components` to an element, in rows that are aligned to 128 bytes.
struct Plane {
  static constexpr uint8_t kFresh = 0xEE;

  Plane(int width, int height, int bytes = 1, int components = 1)
      : desc(Desc(width, height, bytes * components, zox::AlignUp(width * bytes * components, 128))),
        buffer(size_t{desc.stride} * height, kFresh),
        bytes(bytes),
        numbers(width * components) {}
  // The rows' values, each shifted left.
  explicit Plane(const Rows& rows, int bytes = 1, int shift = 0) : Plane(rows[0].size(), rows.size(), bytes) {
    Draw([&](int i, int y) { return rows[y][i] << shift; });
  }

  uint8_t* Row(int y = 0) const { return buffer.data() + y * desc.stride; }

  template <class Value>
  void Draw(Value value) {
    for (uint32_t y = 0; y < desc.height; ++y) {
      for (int i = 0; i < numbers; ++i) Put(Row(y), i, bytes, value(i, y));
    }
  }

  Rows Values(int shift = 0) const {
    Rows rows(desc.height);
    for (uint32_t y = 0; y < desc.height; ++y) {
      for (int i = 0; i < numbers; ++i) rows[y].push_back(Get(Row(y), i, bytes) >> shift);
    }
    return rows;
  }

  // The rows' bytes, weighted 1, 2, ... `period`, 1, ... and summed.
  uint32_t Digest(uint32_t period = 251) const {
    uint32_t sum = 0, weight = 0;
    for (uint32_t y = 0; y < desc.height; ++y) {
      for (const uint8_t *at = Row(y), *end = at + numbers * bytes; at < end; ++at) {
        weight = weight == period ? 1 : weight + 1;
        sum += weight * *at;
      }
    }
    return sum;
  }

  bool Untouched() const {
    return std::all_of(buffer.begin(), buffer.end(), [](uint8_t b) { return b == kFresh; });
  }

  image_plane_desc_t desc;
  test::Buffer buffer;
  int bytes;
  int numbers;  // in a row
};

// Slopes with a little texture, from component `first` on. With 10 bits the bits below the value are not 0.
inline Plane TestPicture(int width, int height, int bytes = 1, int components = 1, int first = 0) {
  Plane plane(width, height, bytes, components);
  plane.Draw([&](int i, int y) {
    const int x = i / components, value = 7 * x + 13 * y + x * y / 32 + 64 * (first + i % components);
    return bytes == 1 ? value : value % 1024 * 64 + x % 64;
  });
  return plane;
}

// A new Call is valid: it has Run() and an `out` plane. `spoil` makes it one that is refused.
template <class Call>
struct Refusal {
  void (*spoil)(Call&);
  std::string log;  // all of it, or its start if that ends in "0x"
};

template <class Call>
void ExpectRefusals(const std::vector<Refusal<Call>>& refusals) {
  ASSERT_EQ(Call().Run(), 0);
  for (const Refusal<Call>& refusal : refusals) {
    SCOPED_TRACE(testing::Message() << "row " << &refusal - refusals.data());
    Call call;
    refusal.spoil(call);
    LogCapture log;
    EXPECT_EQ(call.Run(), 1);
    const size_t address = log.Text().find("0x");
    EXPECT_EQ(log.Text().substr(0, address == std::string::npos ? address : address + 2), refusal.log);
    EXPECT_TRUE(call.out.Untouched());
  }
}

inline constexpr char kNoThreads[] = "check_thread_info_valid: Invalid thread info, num_threads must be at least 1.\n";
inline constexpr char kNoGroup[] = "check_thread_info_valid: Invalid thread info, thread_group may not be NULL.\n";
inline constexpr char kNoDesc[] = "check_valid_plane_desc: Received NULL args\n";
inline constexpr char kFraction[] = "check_valid_plane_desc: Unsupported bpp, denom must be 1 but got 3\n";

// Thread infos that no operation takes.
inline zox_thread_group_t group_without_workers = {}, busy_group = {.num_threads = 2, .busy = 1};
inline const image_plane_thread_info_t kZeroThreads = {&group_without_workers, 0}, kNullGroup = {nullptr, 2},
                                       kNoWorkers = {&group_without_workers, 2}, kBusy = {&busy_group, 2};

}  // namespace plane_twins

// The `spoil` of a Refusal: statements about the call `c`.
#define SPOIL(...) [](auto& c) { __VA_ARGS__; }
