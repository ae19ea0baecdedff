/*
 * Checks the copy and fill routines against plain byte loops. Each entry of the table pairs a
 * simple reference with the routine under test, and the shared twin comparison runs both on the
 * same call data and reports a difference as text. Rectangles are tried with tight and with padded
 * rows, and a separate test covers empty requests.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "support/kernel_twin.h"
#include "zox/mem.h"

namespace {

using test::TwinCall;

// The strides count bytes from one row to the next, so they may exceed the width. With a height of
// 1 they have no effect, and the linear copies pass 0.
void PlainCopy(const TwinCall& c, int width, int height, ptrdiff_t out_stride, ptrdiff_t in_stride) {
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) c.out[y * out_stride + x] = c.in[0][y * in_stride + x];
  }
}

void PlainFill(const TwinCall& c, int width, int height, ptrdiff_t stride) {
  // Just the low byte of the random value is used, while the routines under test get the value
  // whole.
  for (int y = 0; y < height; ++y) std::fill_n(c.out + y * stride, width, static_cast<uint8_t>(c.random));
}

constexpr test::TwinShape kAlignedRows = {.row_alignment = 128};

// The last two entries expect whole blocks of 128 bytes: a width of 300 gives 300 / 128 * 128 =
// 256, and the other 44 bytes must stay untouched.
const test::KernelTwin kTwins[] = {
    {"copy", [](auto& c) { PlainCopy(c, c.width, 1, 0, 0); }, [](auto& c) { zox_opt_memcpy(c.out, c.in[0], c.width); }},
    {"fill", [](auto& c) { PlainFill(c, c.width, 1, 0); }, [](auto& c) { zox_opt_memset(c.out, c.random, c.width); }},
    {"copy into padded rows", [](auto& c) { PlainCopy(c, c.width, c.height, c.stride, c.width); },
     [](auto& c) { zox_opt_memcpy_rect(c.out, c.width, c.height, c.stride, c.in[0], c.width); }},
    {"copy out of padded rows", [](auto& c) { PlainCopy(c, c.width, c.height, c.width, c.stride); },
     [](auto& c) { zox_opt_memcpy_rect(c.out, c.width, c.height, c.width, c.in[0], c.stride); }},
    {"copy tight rows", [](auto& c) { PlainCopy(c, c.width, c.height, c.width, c.width); },
     [](auto& c) { zox_opt_memcpy_rect(c.out, c.width, c.height, c.width, c.in[0], c.width); }},
    {"fill padded rows", [](auto& c) { PlainFill(c, c.width, c.height, c.stride); },
     [](auto& c) { zox_opt_memset_rect(c.out, c.width, c.height, c.stride, c.random); }},
    {"fill tight rows", [](auto& c) { PlainFill(c, c.width, c.height, c.width); },
     [](auto& c) { zox_opt_memset_rect(c.out, c.width, c.height, c.width, c.random); }},
    {"copy whole vectors", [](auto& c) { PlainCopy(c, c.width / 128 * 128, 1, 0, 0); },
     [](auto& c) { Vmemcpy(c.out, c.in[0], c.width); }, kAlignedRows},
    {"fill whole vectors", [](auto& c) { PlainFill(c, c.width / 128 * 128, 1, 0); },
     [](auto& c) { Vmemset(c.out, c.random, c.width); }, kAlignedRows},
};

TEST(CopyAndFill, WriteTheRequestedBytesAndNoOthers) {
  for (const test::KernelTwin& twin : kTwins) EXPECT_EQ(test::CompareTwins(twin), "");
}

TEST(CopyAndFill, NeedNoBuffersWhenThereIsNothingToDo) {
  EXPECT_EQ(zox_opt_memcpy(nullptr, nullptr, 0), nullptr);
  EXPECT_EQ(zox_opt_memset(nullptr, 1, 0), nullptr);
  // One zero dimension is enough for null buffers to be accepted, be it the width or the height.
  zox_opt_memcpy_rect(nullptr, 0, 4, 8, nullptr, 8);
  zox_opt_memset_rect(nullptr, 8, 0, 8, 1);
}

}  // namespace
