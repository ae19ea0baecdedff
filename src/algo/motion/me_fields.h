// What the kernels of motion estimation work on: pictures of a pyramid, fields of mv16_t_ and their info words.
//
// One vector type carries several units:
//
//   field                                      | an entry covers | a unit is
//   incoming vectors, results, 32x32 seeds     | 8x8 or 32x32    | 1 pixel
//   low-resolution vectors, their predictions  | 64x64           | 1 pixel (1/16 of a pixel of the 1/16 level)
//   pre-pass vectors                           | 32x32           | 1/2 pixel (1/16 of a pixel of the 1/8 level)
//   global fields, translations                | 32x32           | 4 pixels
//   affine models                              | -               | 1 pixel, from the frame's centre, y first
//
// A vector leads from a block of the `source` picture to its match in the `target`.
#pragma once

#include <cstdint>
#include <cstdlib>

#include "algo/core/views.h"
#include "algo/motion/gradients.h"
#include "sebu.h"

using me_info_t = uint16_t;

namespace zod::algo {

// The info word of a low-resolution vector.
constexpr me_info_t kMeReliable = 1 << 0;
constexpr me_info_t kMeSupported = 1 << 1;    // agrees with its neighbours, or was replaced by their average
constexpr me_info_t kMeBothWays = 1 << 2;     // the opposite direction's vector cancels it
constexpr me_info_t kMeUnexplained = 1 << 6;  // by the affine models so far
constexpr me_info_t kMeInlier = 1 << 7;       // of the model that is being fitted
constexpr me_info_t kMeKept = 1 << 15;        // by the clean-up

// The info word of a global vector.
constexpr me_info_t kMeTrusted[] = {1 << 8, 1 << 9, 1 << 10};  // the first, second and third field's vector
constexpr me_info_t kMePriorities = 0xF << 11;                 // two bits for the place of each dominant field:
constexpr me_info_t kMeFirstLeads = 1 << 11 | 2 << 13;
constexpr me_info_t kMeSecondLeads = 2 << 11 | 1 << 13;

inline void SetBits(me_info_t& word, me_info_t bits, bool on) {
  word = static_cast<me_info_t>(on ? word | bits : word & ~bits);
}

using LumaPlane = mc::Plane<const uint8_t>;

constexpr int kMeBlock = 8;          // the side of the blocks that are matched on the reduced pictures
constexpr int kNoMatch = 100000000;  // stands for the SAD of a block that would leave the picture

// One picture at one level of the pyramid with what the searches need of it; built once, used in both directions.
struct MeLevel {
  LumaPlane luma;
  const uint8_t* means = nullptr;  // of the 8x8 box at every position; null: worked out where needed
  int means_pitch = 0;
  const me_grad_t* grad = nullptr;  // only a source needs them
};

// Whether a search may look at the 8x8 block that starts here. It never takes the last row or column of positions.
inline bool IsSearchable(LumaPlane picture, int x, int y) {
  return x >= 0 && x < picture.cols - kMeBlock && y >= 0 && y < picture.rows - kMeBlock;
}

constexpr mv16_t_ Mv16(int x, int y) { return {static_cast<int16_t>(x), static_cast<int16_t>(y)}; }

inline int Length(mv16_t_ v) { return std::abs(v.x) + std::abs(v.y); }
inline int Distance(mv16_t_ a, mv16_t_ b) { return std::abs(a.x - b.x) + std::abs(a.y - b.y); }

}  // namespace zod::algo
