/*
 * Checks that the scratch size computed in advance is exactly what the arena later uses up. The
 * same pieces must be added to the requirement and allocated from the arena in the same order,
 * because padding depends on what came before.
 */
#include "zox/memory/scratch.h"

#include <gtest/gtest.h>

#include "support/buffers.h"
#include "support/log_capture.h"

namespace {

TEST(Scratch, RequirementAndArenaAgreeByteForByte) {
  // The minimum alignment of 128 overrides the 4 of the second piece: 360 is padded to 384, and
  // one byte makes 385. The third starts at 4096 and ends at 4196. The empty one still pads up to
  // 4352.
  const struct {
    uint32_t bytes, alignment, size_after;
  } kPieces[] = {{360, 4, 360}, {1, 4, 385}, {100, 4096, 4196}, {0, 256, 4352}};
  zox::ScratchReq req;
  ASSERT_EQ(req.Init(128), 0);
  for (const auto& piece : kPieces) {
    req.Add(piece.bytes, piece.alignment);
    EXPECT_EQ(req.size, piece.size_after);
  }
  EXPECT_EQ(req.max_align, 4096u);

  const test::Buffer buffer(req.size, 0, req.max_align);
  zox::ScratchArena arena;
  ASSERT_EQ(arena.Init(buffer.data(), req.size, 128), 0);
  for (const auto& piece : kPieces) {
    uint8_t* carved;
    ASSERT_EQ(arena.Alloc(piece.bytes, piece.alignment, &carved), 0);
    EXPECT_EQ(carved, buffer.data() + piece.size_after - piece.bytes);
  }
  EXPECT_EQ(arena.remaining, 0u);
}

TEST(Scratch, ARequirementSaturates) {
  zox::ScratchReq req;
  req.Init(128);
  // The first sum passes 32 bits and sticks at the maximum. Later pieces must neither lower it nor
  // wrap it around, even the largest one.
  for (uint64_t bytes : {uint64_t{0x100000000}, uint64_t{0}, uint64_t{1}, UINT64_MAX}) {
    req.Add(bytes, 1);
    EXPECT_EQ(req.size, UINT32_MAX);
  }
}

TEST(Scratch, AFailedPieceChangesNothing) {
  const test::Buffer buffer(0x40 + 1000);
  // Starting 64 bytes past an aligned address forces 64 bytes of padding, so 100 bytes end at 164
  // and leave 836.
  uint8_t* const start = buffer.data() + 0x40;
  zox::ScratchArena arena;
  ASSERT_EQ(arena.Init(start, 1000, 128), 0);
  uint8_t* piece;
  ASSERT_EQ(arena.Alloc(100, 1, &piece), 0);
  EXPECT_EQ(piece, start + 64);

  const struct {
    uint64_t bytes;
    uint32_t alignment;
    int status;
  } kCases[] = {{0xfffffff0, 1, 1}, {UINT64_MAX, 1, 1}, {809, 1, 1}, {1, 4096, 1}, {1, 192, 1}, {0, 4096, 0}};
  // The next piece needs 28 bytes of padding, which leaves 808: 809 fails and 808 fits. The empty
  // piece succeeds though its padding does not fit, yields null and moves nothing.
  for (const auto& c : kCases) {
    EXPECT_EQ(arena.Alloc(c.bytes, c.alignment, &piece), c.status) << c.bytes << " at " << c.alignment;
    EXPECT_EQ(piece, nullptr);
    EXPECT_EQ(arena.ptr, start + 164);
    EXPECT_EQ(arena.remaining, 836u);
  }
  EXPECT_EQ(arena.Alloc(808, 1, &piece), 0);
}

TEST(Scratch, InitChecksItsArguments) {
  const LogCapture log;
  uint8_t buffer[16];
  void* piece;
  zox::ScratchArena arena;
  EXPECT_EQ(arena.Init(nullptr, 0, 128), 0);
  EXPECT_EQ(arena.Alloc(0, 1, &piece), 0);
  EXPECT_EQ(arena.Init(nullptr, 16, 128), 2);
  EXPECT_EQ(arena.Alloc(1, 1, &piece), 1);
  EXPECT_EQ(arena.Init(buffer, 16, 24), 1);
  EXPECT_EQ(arena.ptr, buffer);

  zox::ScratchReq req = {5, 8, 16};
  EXPECT_EQ(req.Init(0), 1);
  EXPECT_EQ(req.max_align, 16u);
  // Init sets the minimum alignment but does not reset the size gathered so far.
  EXPECT_EQ(req.Init(4), 0);
  EXPECT_EQ(req.size, 5u);
  EXPECT_EQ(log.Count("Init: Invalid minimum alignment specified\n"), 2u);
}

TEST(Scratch, GcdAndLcm) {
  // The last pair has a product of 2^32, so a multiplication in 32 bits before the division would
  // give 0.
  const struct {
    uint32_t a, b, gcd, lcm;
  } kCases[] = {{48, 180, 12, 720}, {192, 256, 64, 768}, {0, 7, 7, 0}, {0, 0, 0, 0}, {1u << 20, 4096, 4096, 1u << 20}};
  for (const auto& c : kCases) {
    EXPECT_EQ(zox::Gcd(c.a, c.b), c.gcd);
    EXPECT_EQ(zox::Lcm(c.a, c.b), c.lcm);
  }
}

}  // namespace
