// Each step of an output, for both directions: in its obvious form, by its plain names and by its SEBU_ names.
#pragma once

#include "algo/project/plain_project.h"
#include "algo/project/project.h"

namespace project_twins {

using namespace plain_project;

// Every wrapper below hands its kernel this one scratch area, so two vector kernels must not use
// it at the same time. Each wrapper has its own default for the area argument, and a caller can
// pass another value.
inline void* const kArea = WorkArea::bytes;

// One call of each vector form. They return its status.

inline int VectorProject(Output& s, int dir, uint32_t area = 2048) {
  return SEBU_project_mv8_vtcm_ver2(s.source[dir].desc(), s.projected[dir].desc(), s.info.desc(), s.flags.desc(), s.t,
                                    dir, kArea, area);
}

// The map goes over as a bare pointer to its first element, without a descriptor, so the caller
// has to size it for the block grid, as kCoverMap does with rows by cols.
inline int VectorDivergence(Output& s, int dir, Field<uint8_t>& map, uint32_t area = 256) {
  return SEBU_find_divergence_areas_border_vtcm(s.source[dir].desc(), s.info.desc(), s.width, s.height, &map(0, 0), dir,
                                                s.t, &s.box, &s.cfg.occlusion, kArea, area);
}

// The own direction comes first and the opposite one, 1 - dir, second, for source as well as
// projected. The snapshot has to be set before the call, which kCoverMap does. Nothing reads
// progress afterwards; it is there because the kernel takes an address.
inline int VectorFixOcclusions(Output& s, int dir, uint32_t area = 128) {
  int32_t progress;
  return SEBU_FixOccludedAreas_vtcm(s.source[dir].desc(), s.source[1 - dir].desc(), s.projected[dir].desc(),
                                    s.projected[1 - dir].desc(), s.snapshot.desc(), s.info.desc(), s.t, dir,
                                    &s.cfg.projection, kArea, area, &progress);
}

// One kernel does here what the named form splits into FillHoles and MarkCoverUncoverFallback, so
// a single call leaves its direction both filled and marked.
inline int VectorFillAndMark(Output& s, int dir, uint32_t area = 256) {
  int32_t progress;
  return SEBU_MarkCoverUncoverFallback_FillHoles_vtcm(s.source[dir].desc(), s.projected[dir].desc(), s.info.desc(),
                                                      s.flags.desc(), s.t, dir, &s.cfg.projection, kArea, area,
                                                      &progress);
}

inline int VectorMedian(Output& s, int dir, uint32_t area = 10240) {
  // The filter reads this copy while it writes into projected. Without it, blocks filtered earlier
  // would feed the medians of their neighbours.
  Vectors copy = s.projected[dir];
  return SEBU_WeightedMedianFilter(copy.desc(), s.projected[dir].desc(), s.info.desc(), dir, &s.cfg.projection, kArea,
                                   area);
}

// quota numbers a share of the work from 1 up to bands. A call covers only its share, so a caller
// has to go through all quotas in both directions to get the full step.
inline int VectorFixOverlays(Output& s, int dir, int quota, int bands, uint32_t area = 1024) {
  return SEBU_FixOSDAreas(s.source[dir].desc(), nullptr, s.projected[dir].desc(), s.projected[1 - dir].desc(),
                          s.snapshot.desc(), s.info.desc(), s.flags.desc(), dir, s.t, &s.cfg.projection, kArea, area,
                          quota, bands);
}

inline int VectorFactors(Output& s, uint32_t area = 1024) {
  return SEBU_CoverUncoverFactorComputation(s.snapshot.desc(), s.info.desc(), s.raw.desc(), nullptr, &s.cfg, kArea,
                                            area);
}

inline int VectorFactorsPart(Output& s, int part, int quota, int bands, uint32_t area = 1024) {
  // Any part other than 1 picks the second kernel.
  const auto kernel =
      part == 1 ? SEBU_CoverUncoverFactorComputation_mt_part1 : SEBU_CoverUncoverFactorComputation_mt_part2;
  return kernel(s.snapshot.desc(), s.info.desc(), s.raw.desc(), nullptr, &s.cfg, kArea, area, quota, bands);
}

inline int VectorModulate(Output& s, uint32_t area = 1024) {
  return SEBU_ModulateBlendWeights(s.raw.desc(), s.blend.desc(), s.t, &s.cfg, kArea, area);
}

using Step = void (*)(Output&);

// Three ways to run one step, all with the same signature, so that a caller can start each from an
// equal Output and compare what they leave. Step is a plain function pointer, so the lambdas below
// may capture nothing and find all they need in the Output. They drop the status of the vector
// kernels; whoever wants it calls the wrapper directly.
struct Twin {
  const char* name;
  Step obvious;
  Step named;
  Step vector;
};

inline const Twin kProject = {"projection", Project,
                              [](Output& s) {
                                for (int d : {0, 1})
                                  Project_mv8(s.source[d].desc(), s.projected[d].desc(), s.info.desc(), s.flags.desc(),
                                              s.t, d);
                              },
                              [](Output& s) {
                                for (int dir : {0, 1}) VectorProject(s, dir);
                              }};

inline const Twin kCoverMap = {"cover map", CoverMap,
                               [](Output& s) {
                                 CoverUncoverMap(s.source.bwd.desc(), s.source.fwd.desc(), s.width, s.height,
                                                 s.info.desc(), s.t, &s.box, &s.cfg.occlusion);
                                 // Keeps the marks as they stand right after the map. The
                                 // occlusion and overlay fixes take this snapshot beside the live
                                 // info.
                                 s.snapshot = s.info;
                               },
                               [](Output& s) {
                                 Field<uint8_t> maps[2] = {{s.rows, s.cols}, {s.rows, s.cols}};
                                 for (int dir : {0, 1}) VectorDivergence(s, dir, maps[dir]);
                                 // Both maps must be done before the merge. Only maps[0] goes on
                                 // to the next kernel, so the merged result has to be there. The
                                 // size is given as cols, rows, the reverse of the Field
                                 // constructor.
                                 SEBU_Divergence_Merge(&maps[0](0, 0), &maps[1](0, 0), s.cols, s.rows);
                                 // The thirds run as 3, 1, 2. To agree with the other forms, no
                                 // third may depend on an earlier one having run.
                                 for (int q : {3, 1, 2})
                                   SEBU_CoverUncoverMap_border_nodiv_vtcm(&maps[0](0, 0), s.info.desc(), s.t,
                                                                          &s.cfg.occlusion, q, 3);
                                 s.snapshot = s.info;
                               }};

inline const Twin kFixOcclusions = {"occlusion fix", FixOcclusions,
                                    [](Output& s) {
                                      // When d is 1, the opposite field passed is projected[0] as
                                      // the first call left it, so swapping the directions can
                                      // change the result.
                                      for (int d : {0, 1}) {
                                        FixOccludedAreas(s.source[d].desc(), s.source[1 - d].desc(),
                                                         s.projected[d].desc(), s.projected[1 - d].desc(),
                                                         s.snapshot.desc(), s.info.desc(), s.t, d, &s.cfg.projection);
                                      }
                                    },
                                    [](Output& s) {
                                      for (int dir : {0, 1}) VectorFixOcclusions(s, dir);
                                    }};

inline const Twin kFillAndMark = {
    "holes and fallback marks", FillAndMark,
    [](Output& s) {
      // Holes are filled in both directions before anything is marked. The vector form fills and
      // marks direction 0 and then direction 1, so the two agree only while the marks of one
      // direction do not affect the filling of the other.
      for (int d : {0, 1}) FillHoles(s.source[d].desc(), s.projected[d].desc(), s.info.desc(), s.flags.desc(), d);
      for (int d : {0, 1}) {
        MarkCoverUncoverFallback(s.source[d].desc(), s.projected[d].desc(), s.info.desc(), s.t, d, &s.cfg.projection);
      }
    },
    [](Output& s) {
      for (int dir : {0, 1}) VectorFillAndMark(s, dir);
    }};

inline const Twin kMedian = {"weighted median", Median,
                             [](Output& s) {
                               for (int dir : {0, 1}) {
                                 Vectors copy = s.projected[dir];
                                 WeightedMedianFilter(copy.desc(), s.projected[dir].desc(), s.info.desc(), dir,
                                                      &s.cfg.projection);
                               }
                             },
                             [](Output& s) {
                               for (int dir : {0, 1}) VectorMedian(s, dir);
                             }};

inline const Twin kFixOverlays = {"overlay fix", FixOverlays,
                                  [](Output& s) {
                                    for (int d : {0, 1}) {
                                      FixOSDAreas(s.source[d].desc(), nullptr, s.projected[d].desc(),
                                                  s.projected[1 - d].desc(), s.snapshot.desc(), s.info.desc(),
                                                  s.flags.desc(), d, s.t, &s.cfg.projection);
                                    }
                                  },
                                  [](Output& s) {
                                    // The calls run as quota 2 for directions 0 and 1, then quota
                                    // 1 for 0 and 1, whereas the named form completes direction 0
                                    // over the whole field first. Each call also gets the opposite
                                    // projected field, so the bands must not disturb one another.
                                    for (int quota : {2, 1}) {
                                      for (int dir : {0, 1}) VectorFixOverlays(s, dir, quota, 2);
                                    }
                                  }};

inline const Twin kFactors = {"cover/uncover factors", Factors,
                              [](Output& s) {
                                s.snapshot = s.info;
                                CoverUncoverFactorComputation(s.snapshot.desc(), s.info.desc(), s.raw.desc(), nullptr,
                                                              &s.cfg);
                              },
                              [](Output& s) {
                                // The snapshot from the cover map may be older than the present
                                // marks, so it is taken afresh for the kernels, which read it
                                // beside info.
                                s.snapshot = s.info;
                                // An odd number of rows goes to the one-call kernel, an even one
                                // to the two-part kernels: 21 rows make one call, 20 rows make 2
                                // parts times 4 quotas, so 8 calls. The cast to void drops the
                                // status, as a Step returns nothing.
                                if (s.rows % 2 == 1) return void(VectorFactors(s));
                                // Part 1 goes through all its quotas before part 2 starts.
                                for (int part : {1, 2}) {
                                  for (int quota : {4, 2, 1, 3}) VectorFactorsPart(s, part, quota, 4);
                                }
                              }};

inline const Twin kModulate = {"blend weights", Modulate,
                               [](Output& s) { ModulateBlendWeights(s.raw.desc(), s.blend.desc(), s.t, &s.cfg); },
                               [](Output& s) { VectorModulate(s); }};

// Run in this order on one Output, the steps feed each other: kCoverMap sets the snapshot for both
// fixes, and kFactors works on the raw field that kModulate takes next.
inline const Twin* const kSteps[] = {&kProject, &kCoverMap,    &kFixOcclusions, &kFillAndMark,
                                     &kMedian,  &kFixOverlays, &kFactors,       &kModulate};

// What post-processing hands over for objects and outliers on a panning ground: cross-checked, with the occlusion marks
// of phase 0 and some large-SAD flags.
inline Output RandomOutput(int rows, int cols, int wild_percent, int t, Random& random) {
  Output s(ObjectsWithOutliers(rows, cols, Mv(random.Between(-20, 20), 4), wild_percent, random), 0);
  // The named form makes the marks whichever form is to be tested, so all start from the same
  // input. It also takes the snapshot, which therefore lacks the flags added below.
  kCoverMap.named(s);
  // 0x0180 is bits 7 and 8, one for each direction, so a block gets neither, either or both. OR
  // keeps the marks already set.
  s.info.Fill([&](int r, int c) { return s.info(r, c) | (random.Next() >> 16 & 0x0180); });
  s.t = t;
  return s;
}

}  // namespace project_twins
