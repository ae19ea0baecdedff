// Finds, for each 8x8 block of a new frame, the motion that passes through it. The incoming fields are only
// proposals in whole pixels; here they are tried on the frames themselves.
//
// | Pass            | What it does                                                                              |
// |-----------------|-------------------------------------------------------------------------------------------|
// | MeasureRest     | once for a pair of frames: how does each block fare without any motion?                   |
// | ChooseVectors   | the best of the proposals around the block, and of no motion                              |
// | WeighEvidence   | is there motion to be found at all, or is this a cut?                                     |
// | PolishVectors   | neighbours' winners, then steps of a fraction of a pixel                                  |
// | LookFarther     | blocks that still match badly try vectors up to eight blocks away: text, thin things      |
// | CarryProposals  | notes where each proposal's own path leads; for the next pass                             |
// | RestoreObjects  | brings back small fast things behind which the ground matches as well                     |
// | JudgeVectors    | how far is each vector to be trusted, against a plain blend?                              |
// | MeasureChanges  | with the interval before: what speeds up, slows down or turns?                            |
// | PlanPaths       | the paths along which predict.h draws, bent by those changes                              |
//
// A pass writes the given block rows and reads, of other rows, only what earlier passes wrote.
// Vectors and errors are those of block_match.h. All vector fields have kFieldMargin.
#pragma once

#include <cstdint>

#include "mc/block_match.h"
#include "mc/plane.h"
#include "mc/predict.h"
#include "mc/tones.h"
#include "mc/vec.h"

namespace mc {

struct Rest {
  uint16_t error;  // of no motion
  bool still;      // the block's own pixels are the same in both frames: a logo or a subtitle stays whole over a pan
};

// The motion at the output's phase as found from the previous and from the next frame.
struct Proposals {
  Plane<const Vec> forward;
  Plane<const Vec> backward;  // turned round: it too leads from the previous to the next frame
};

// The first few different proposals whose paths pass through a block.
struct alignas(32) Carried {
  Vec vectors[4];
  int count;
};

// What all passes look at.
struct Tracking {
  Moment moment;
  Plane<const Rest> rest;
  Proposals proposals;
};

void MeasureRest(const Moment& moment, Plane<Rest> rest, RowRange rows);

void ChooseVectors(const Tracking& tracking, MatchField out, RowRange rows);

// Counts blocks. Black bars and a still ground say nothing about a cut, so only the changing ones matter.
struct Evidence {
  int changing = 0;
  int baffled = 0;  // changing, and no vector was found that can be believed
};

// The errors above which a match between two frames is bad, and too bad even for grain.
struct Believable {
  int bad_match;
  int worst_match;
};

Believable BelievableFor(const Tones& previous, const Tones& next);
Evidence WeighEvidence(const Tracking& tracking, Believable limits, MatchField field, RowRange rows);

// In the motion of a whole frame of so many blocks: kFullWeight as a rule, less in turmoil, 0 at a cut.
int TrustOf(Evidence evidence, int blocks);

// `step` counts quarter pixels.
void PolishVectors(const Tracking& tracking, int step, MatchField in, MatchField out, RowRange rows);
void LookFarther(const Tracking& tracking, MatchField in, MatchField out, RowRange rows);
// For the whole field at once.
void CarryProposals(const Tracking& tracking, Plane<Carried> carried);
void RestoreObjects(const Tracking& tracking, Plane<const Carried> carried, MatchField field, RowRange rows);

// `fade` is the change of the frames' mean luma, as an error. Fills the confidences of the plan, up to `trust`.
void JudgeVectors(const Tracking& tracking, int fade, int trust, MatchField field, Plane<BlockPlan> plan,
                  RowRange rows);

// `earlier` holds the vectors of a moment `elapsed` / 256 intervals before this one.
void MeasureChanges(Plane<const Vec> vectors, Plane<const Vec> earlier, int elapsed, Plane<Vec> changes, RowRange rows);

// `changes` may be empty: then the paths stay straight. Corrects the plan's weights where a path leaves a frame.
void PlanPaths(int phase, Plane<const Vec> vectors, Plane<const Vec> changes, Plane<BlockPlan> plan, RowRange rows);

}  // namespace mc
