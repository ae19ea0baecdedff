// The per-block records through which refinement, projection, fallback and interpolation talk to each other.
//
// The backward field (direction 0) holds, for each 8x8 block of the next frame, a vector into the previous frame; the
// forward field (direction 1) the opposite. Whatever takes both takes the backward one first.
//
// Two names mislead. An UNCOVER mark is content that only the PREVIOUS frame shows, a COVER mark content that only
// the NEXT frame shows. So the "cover weight", byte 0 of a blend pair, is the weight of the NEXT frame.
#pragma once

#include <cstdint>

// One word of an info field; the bits are the kInfo... below.
using blk_info_t = uint16_t;

// One record of the four SAD fields of a frame pair. Self-SAD is a measure of texture (mc/window_search.h).
//
//   field           | c0                      | c1                       | c2                  | c3
//   stats_next_x1   | statistics              | low byte: mean luma      | SAD, backward match | self-SAD of the block
//   stats_prev_x1   | statistics              | low byte: mean luma      | SAD, forward match  | self-SAD of the block
//   sad_comps_zero  | -                       | SAD without motion       | at 1 pixel sideways | at 1 pixel up or down
//   sad_comps_match | self-SAD, forward match | self-SAD, backward match | 0                   | 0
struct sad_comps_t {
  uint16_t c0;
  uint16_t c1;
  uint16_t c2;
  uint16_t c3;
};
static_assert(sizeof(sad_comps_t) == 8);

namespace zod::algo {

constexpr int kBlockLog2 = 3;
constexpr int kBlockSize = 1 << kBlockLog2;  // pixels

constexpr uint32_t kBackward = 0;
constexpr uint32_t kForward = 1;

// ---- The info field ----

constexpr blk_info_t kInfoBwdOccupied = 1 << 0;       // a backward vector was projected onto the block
constexpr blk_info_t kInfoBwdProjectedPass = 1 << 1;  // and it had passed the cross check
constexpr blk_info_t kInfoFwdOccupied = 1 << 2;
constexpr blk_info_t kInfoFwdProjectedPass = 1 << 3;
constexpr blk_info_t kInfoLocalFallback = 1 << 4;  // also a scratch mark inside overlay handling
constexpr blk_info_t kInfoUncover = 1 << 5;        // of the frame pair (phase 0)
constexpr blk_info_t kInfoCover = 1 << 6;
constexpr blk_info_t kInfoBwdLargeSad = 1 << 7;  // or moved by the 8x8 refinement
constexpr blk_info_t kInfoFwdLargeSad = 1 << 8;
constexpr blk_info_t kInfoUncoverAtPhase = 1 << 9;  // at the output's phase
constexpr blk_info_t kInfoCoverAtPhase = 1 << 10;
constexpr blk_info_t kInfoBwdPassed = 1 << 11;  // the block's backward vector passed the cross check
constexpr blk_info_t kInfoFwdPassed = 1 << 12;
constexpr blk_info_t kInfoBwdSmallObject = 1 << 13;
constexpr blk_info_t kInfoFwdSmallObject = 1 << 14;
constexpr blk_info_t kInfoOcclusionFallback = 1 << 15;  // also a scratch mark inside overlay and crosshair handling

constexpr blk_info_t kInfoAnyUncover = kInfoUncover | kInfoUncoverAtPhase;
constexpr blk_info_t kInfoAnyCover = kInfoCover | kInfoCoverAtPhase;

// What belongs to the frame pair and outlives one output.
constexpr blk_info_t kInfoPairBits = kInfoLocalFallback | kInfoUncover | kInfoCover | kInfoBwdLargeSad |
                                     kInfoFwdLargeSad | kInfoBwdPassed | kInfoFwdPassed | kInfoBwdSmallObject |
                                     kInfoFwdSmallObject;

// The bits that exist once for each direction.
struct DirectionBits {
  blk_info_t occupied;
  blk_info_t projected_pass;
  blk_info_t large_sad;  // the same bit in the projection flags
  blk_info_t passed;
  blk_info_t small_object;
  blk_info_t unmatched;  // the occlusion mark of content that this direction cannot find in the other frame
  blk_info_t unmatched_at_phase;
};

constexpr DirectionBits BitsOf(uint32_t direction) {
  return direction == kBackward
             ? DirectionBits{kInfoBwdOccupied, kInfoBwdProjectedPass, kInfoBwdLargeSad,
                             kInfoBwdPassed,   kInfoBwdSmallObject,   kInfoCover,
                             kInfoCoverAtPhase}
             : DirectionBits{kInfoFwdOccupied,    kInfoFwdProjectedPass, kInfoFwdLargeSad,   kInfoFwdPassed,
                             kInfoFwdSmallObject, kInfoUncover,          kInfoUncoverAtPhase};
}

constexpr uint32_t Opposite(uint32_t direction) { return direction == kBackward ? kForward : kBackward; }

// ---- The second info field ----

constexpr uint16_t kAuxEdge = 1 << 0;  // the block has texture

// ---- The projection flags of one output ----

constexpr uint16_t kPrjBwdOverlayHit = 1 << 5;          // the backward vector comes from next to a still overlay
constexpr uint16_t kPrjBwdLargeSad = kInfoBwdLargeSad;  // of the block whose vector was projected here
constexpr uint16_t kPrjFwdLargeSad = kInfoFwdLargeSad;

// ---- The divergence map: a byte per block ----

constexpr uint8_t kDivBwdReliable = 1 << 0;  // found between vectors that passed the cross check
constexpr uint8_t kDivFwdReliable = 1 << 1;
constexpr uint8_t kDivBwdUnreliable = 1 << 2;
constexpr uint8_t kDivFwdUnreliable = 1 << 3;

// ---- The two maps of an output ----

constexpr int kPhaseNext = 256;  // phases run from 0 (previous frame) to this
constexpr int kFullWeight = 64;
constexpr int kFullFallback = 64;

// The two weights add up to kFullWeight.
struct BlendPair {
  uint8_t cover;    // of the next frame
  uint8_t uncover;  // of the previous frame
};

struct FallbackEntry {
  uint8_t factor;  // 0 (interpolate) to kFullFallback (show an input frame)
  uint8_t unused;
};

// ---- The global fallback of a frame pair ----

enum class GlobalFallbackType : uint8_t { kNone = 0, kSceneChange = 1, kMotion = 2 };

struct GlobalFallbackResult {
  GlobalFallbackType type;
  uint16_t factor;  // 0 to kFullFallback
};

}  // namespace zod::algo
