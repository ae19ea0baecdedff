// Each refinement kernel in its obvious form, by its plain name and by its SEBU_ names; and pairs to run them on.
#pragma once

#include <string>

#include "algo/refine/plain_refine.h"
#include "algo/refine/refine.h"

namespace refine_twins {

using namespace plain_refine;

// One work area serves all vector forms, so their calls must follow one another and not run at the
// same time.
inline void* const kArea = WorkArea::bytes;
constexpr uint32_t kAreaSize = WorkArea::kSize;

// The names of the fields that differ.
inline std::string Differences(const Pair& a, const Pair& b) {
  // An empty result means that the fields are equal. The settings, the pictures and the vectors in
  // before are not compared, so pairs that differ in those can still count as equal.
  const std::pair<const char*, bool> fields[] = {
      {"mv ", a.mv == b.mv},         {"mv32 ", a.mv32 == b.mv32},         {"info ", a.info == b.info},
      {"zero ", a.zero == b.zero},   {"next ", a.stats[0] == b.stats[0]}, {"prev ", a.stats[1] == b.stats[1]},
      {"match ", a.match == b.match}};
  std::string names;
  for (const auto& [name, equal] : fields) names += equal ? "" : name;
  return names;
}

// Ties one reference to its kernel forms. The tests call obvious without a check, so it must be
// set. All three are plain function pointers, so a lambda stored here cannot capture anything.
struct Twin {
  const char* name;
  void (*obvious)(Pair&);
  void (*named)(Pair&);   // either of these two
  void (*vector)(Pair&);  // may be null
};

inline const Twin kCrossCheck = {
    "cross check", [](Pair& s) { CrossCheck(s.mv, s.info, s.cfg.xchk8); },
    [](Pair& s) { MVCrossCheck(s.mv.bwd.desc(), s.mv.fwd.desc(), s.info.desc(), &s.cfg.xchk8); },
    [](Pair& s) {
      // The forward result gets words of its own, because a call handles one direction. They start
      // with all bits set, so a forward flag that is not cleared on failure shows up.
      Words second(s.rows, s.cols, 0xFFFF);
      SEBU_MVCrossCheckDir_vtcm_all(s.mv.bwd.desc(), s.mv.fwd.desc(), s.info.desc(), &s.cfg.xchk8, 0, kArea, 128);
      SEBU_MVCrossCheckDir_vtcm_all(s.mv.fwd.desc(), s.mv.bwd.desc(), second.desc(), &s.cfg.xchk8, 1, kArea, 128);
      // Takes just the forward flag from second. The other bits, set from the start, would
      // otherwise reach s.info and appear as a difference.
      SEBU_MergeInfo(s.info.desc(), second.desc(), zod::algo::kInfoFwdPassed);
    }};

// Refines one direction in place, 0 for backward and 1 for forward. The status is returned for the
// refusal test, and the area size is a parameter so that the test can pass one that is too small.
inline int VectorRefine32(Pair& s, uint32_t dir, uint32_t area_size = kAreaSize) {
  return SEBU_Refinement32x32Dir_vtcm_all(s.mv32[dir].desc(), s.info32.desc(), s.quarter.prev.frame(),
                                          s.quarter.next.frame(), s.quarter.prev.dim(), &s.cfg, dir, kArea, area_size);
}

inline const Twin kRefine32 = {"32x32 refinement", Refine32,
                               [](Pair& s) {
                                 Refinement32x32(s.mv32.bwd.desc(), s.mv32.fwd.desc(), s.info32.desc(),
                                                 s.quarter.prev.frame(), s.quarter.next.frame(), s.quarter.prev.dim(),
                                                 &s.cfg);
                               },
                               [](Pair& s) {
                                 for (uint32_t dir : {0, 1}) VectorRefine32(s, dir);
                               }};

// Has no vector form, because that form gives other values in zero and needs its own reference,
// kVectorRefine8.
inline const Twin kRefine8 = {"8x8 refinement", [](Pair& s) { Refine8(s, false); },
                              [](Pair& s) {
                                // The kernel takes the statistics of the previous picture first,
                                // so stats[1] comes before stats[0]. Swapped, the two directions
                                // would trade places.
                                Frames& f = s.frames8();
                                Refinement8x8(s.mv.bwd.desc(), s.mv.fwd.desc(), s.mv32.bwd.desc(), s.mv32.fwd.desc(),
                                              s.info.desc(), s.info32.desc(), f.prev.frame(), f.next.frame(),
                                              f.prev.dim(), &s.cfg, 0, s.stats[1].desc(), s.stats[0].desc(),
                                              s.zero.desc(), s.match.desc());
                              },
                              nullptr};

// The direction selects the vectors of both levels and the statistics alike. The match field is a
// separate argument, so the two directions can write to different ones and be merged afterwards.
inline int VectorRefine8(Pair& s, uint32_t dir, uint32_t quota, Sads& match, uint32_t area_size = 2048) {
  Frames& f = s.frames8();
  return SEBU_Refinement8x8Dir_stats_vtcm_m_all(s.mv[dir].desc(), s.mv32[dir].desc(), s.info.desc(), s.info32.desc(),
                                                f.prev.frame(), f.next.frame(), f.prev.dim(), &s.cfg, 0, dir, quota,
                                                kArea, area_size, s.stats[dir].desc(), s.zero.desc(), match.desc());
}

inline const Twin kVectorRefine8 = {"8x8 refinement, vector form", [](Pair& s) { Refine8(s, true); }, nullptr,
                                    [](Pair& s) {
                                      // Filled with 7 and not 0, so that a component merged
                                      // without having been written would show.
                                      Sads second(s.rows, s.cols, {7, 7, 7, 7});
                                      VectorRefine8(s, 0, 0, s.match);
                                      // Backward runs in one call with quota 0, forward in two
                                      // parts with the second part first. The result must
                                      // therefore not depend on the order of the parts.
                                      for (uint32_t half : {2, 1}) VectorRefine8(s, 1, half, second);
                                      SEBU_MergeSadComps(s.match.desc(), second.desc());
                                    }};

inline const Twin kSmallObjects = {
    "small objects", [](Pair& s) { SmallObjects(s, false); },
    [](Pair& s) { SmallObjectHandling(s.stats[1].desc(), s.stats[0].desc(), s.match.desc(), &s.cfg, s.info.desc()); },
    nullptr};

// As in the 8x8 refinement, one direction runs whole and the other in two parts, the second first.
// Both directions mark the same info words, so a call has to keep the bits set by the calls before
// it.
inline const Twin kVectorSmallObjects = {
    "small objects, vector form", [](Pair& s) { SmallObjects(s, true); }, nullptr,
    [](Pair& s) {
      SEBU_SmallObjectHandling(s.stats[0].desc(), s.match.desc(), &s.cfg, s.info.desc(), 0, 0);
      for (int half : {2, 1})
        SEBU_SmallObjectHandling(s.stats[1].desc(), s.match.desc(), &s.cfg, s.info.desc(), 1, half);
    }};

// Runs the four phases band by band. A phase finishes both bands before the next one begins,
// because a confirmed block also affects its neighbours, and these may lie across the cut between
// the bands.
inline void OverlaysInBands(Pair& s) {
  MvArrDesc_s *bwd = s.mv.bwd.desc(), *fwd = s.mv.fwd.desc(), *old_bwd = s.before.bwd.desc();
  MvArrDesc_s *old_fwd = s.before.fwd.desc(), *info = s.info.desc(), *prev = s.stats[1].desc();
  MvArrDesc_s *next = s.stats[0].desc(), *zero = s.zero.desc();
  // For 17 rows the bands are 5 to 22 and -1 to 5. They reach past the field on both sides, so the
  // kernels have to hold the bounds to its rows, and the lower band comes first so that no phase
  // can rely on going from top to bottom.
  const std::pair<int, int> bands[] = {{s.rows / 3, s.rows + 5}, {-1, s.rows / 3}};
  for (auto [a, b] : bands) SEBU_OSD_handling_K1(bwd, old_bwd, old_fwd, info, &s.cfg, prev, next, zero, a, b);
  for (auto [a, b] : bands) {
    SEBU_OSD_handling_K2(bwd, fwd, old_bwd, old_fwd, info, &s.cfg, prev, next, zero, s.first_frame, a, b);
  }
  for (auto [a, b] : bands) SEBU_OSD_handling_K3(bwd, fwd, info, &s.cfg, prev, next, zero, a, b);
  for (auto [a, b] : bands) SEBU_OSD_handling_K4(bwd, info, a, b);
}

inline const Twin kOverlays = {"overlays", Overlays,
                               [](Pair& s) {
                                 OSD_handling(s.mv.bwd.desc(), s.mv.fwd.desc(), s.before.bwd.desc(),
                                              s.before.fwd.desc(), s.info.desc(), &s.cfg, s.stats[1].desc(),
                                              s.stats[0].desc(), s.zero.desc(), s.first_frame);
                               },
                               OverlaysInBands};

inline int VectorCrosshair(Pair& s, uint32_t area_size = 512) {
  return SEBU_CrosshairDetection(s.full.prev.frame(), s.full.next.frame(), s.full.prev.dim(), s.mv.bwd.desc(),
                                 s.mv.fwd.desc(), s.before.bwd.desc(), s.before.fwd.desc(), s.info.desc(), &s.cfg,
                                 s.first_frame, kArea, area_size);
}

// Runs one band of one phase; a number other than 2 or 3 means the first. Pictures, earlier
// vectors and the work area go to phase 1 alone, so area_size has no effect on the others.
inline int CrosshairPhase(Pair& s, int phase, int quota, int bands, uint32_t area_size = 512) {
  MvArrDesc_s *bwd = s.mv.bwd.desc(), *fwd = s.mv.fwd.desc(), *info = s.info.desc();
  if (phase == 3) return SEBU_CrosshairDetection_K3(bwd, fwd, info, &s.cfg, quota, bands);
  if (phase == 2) return SEBU_CrosshairDetection_K2(s.full.prev.dim(), bwd, fwd, info, &s.cfg, quota, bands);
  return SEBU_CrosshairDetection_K1(s.full.prev.frame(), s.full.next.frame(), s.full.prev.dim(), bwd, fwd,
                                    s.before.bwd.desc(), s.before.fwd.desc(), info, &s.cfg, s.first_frame, kArea,
                                    area_size, quota, bands);
}

inline const Twin kCrosshair = {"crosshair", Crosshair,
                                [](Pair& s) {
                                  CrosshairDetection(s.full.prev.frame(), s.full.next.frame(), s.full.prev.dim(),
                                                     s.mv.bwd.desc(), s.mv.fwd.desc(), s.before.bwd.desc(),
                                                     s.before.fwd.desc(), s.info.desc(), &s.cfg, s.first_frame);
                                },
                                [](Pair& s) { VectorCrosshair(s); }};

inline const Twin kCrosshairInBands = {"crosshair in bands", Crosshair, nullptr, [](Pair& s) {
                                         // Gives 1 to 8 bands, the range that the phases accept,
                                         // so that varied widths also vary the split: 15 columns
                                         // give 8 bands, 16 give 1.
                                         const int bands = 1 + s.cols % 8;
                                         // All bands complete a phase before the next starts, and
                                         // they run from the last to the first, so a band cannot
                                         // count on the one above it being done.
                                         for (int phase : {1, 2, 3}) {
                                           for (int q = bands; q >= 1; --q) CrosshairPhase(s, phase, q, bands);
                                         }
                                       }};

// Noise that moves, with a flat band in which candidates tie and a few pixels that stand still.
inline Frames PanningFrames(int width, int height, int dx, int dy, Random& random) {
  Luma prev(width, height, random.Next());
  for (auto [y, x] : Rectangle(0, height / 5, 0, width - 1)) prev(y, x) = 90;
  // The copy is moved after the flat band is drawn, so the band pans along with the noise.
  Frames frames = {prev, prev.MovedBy(dx, dy)};
  for (int i = 0; i < width * height / 40; ++i) {
    const int y = random.Between(0, height - 2), x = random.Between(0, width - 2);
    // Copies three pixels in an L shape, (0, 0), (0, 1) and (1, 0) from the corner, at their old
    // place. The corner is drawn up to height - 2 and width - 2, so that the shape stays inside
    // the picture.
    for (int k = 0; k < 3; ++k) frames.next(y + k / 2, x + k % 2) = prev(y + k / 2, x + k % 2);
  }
  return frames;
}

// A panning picture with objects and outliers, cross-checked, and with SADs around the default thresholds.
inline Pair RandomPair(int width, int height, int wild_percent, Random& random) {
  Pair s(ObjectsWithOutliers(height / 8, (width + 7) / 8, {-8, 4}, wild_percent, random));
  s.before = ObjectsWithOutliers(s.rows, s.cols, {-8, 4}, wild_percent, random);
  // The move halves with the picture: (8, -4), (4, -2), (2, -1). At full size all three are undone
  // by the backward vector (-8, 4) given to the objects.
  s.full = PanningFrames(width, height, 8, -4, random);
  s.half = PanningFrames(width / 2, height / 2, 4, -2, random);
  s.quarter = PanningFrames(width / 4, height / 4, 2, -1, random);
  // The shift binds before the mask. The noise must be in place before the cross-check, which
  // would otherwise have its flags overwritten; the bits left over show whether kernels treat
  // foreign bits as the reference does.
  s.info.Fill([&](int, int) { return random.Next() >> 16 & 0x1FEF; });
  CrossCheck(s.mv, s.info, s.cfg.xchk8);
  CrossCheck(s.mv32, s.info32, s.cfg.xchk32);
  // Mostly multiples of 64 up to 1536. About 8 draws in 256 use 2500 instead and reach 24 x 2500 =
  // 60000, which still fits into 16 bits.
  const auto sad = [&]() -> uint16_t { return random.Between(0, 24) * (random.Byte() < 8 ? 2500 : 64); };
  for (Sads* field : {&s.stats[0], &s.stats[1], &s.zero, &s.match}) {
    field->Fill([&](int, int) { return sad_comps_t{sad(), sad(), sad(), sad()}; });
  }
  return s;
}

}  // namespace refine_twins
