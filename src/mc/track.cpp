#include "mc/track.h"

#include <algorithm>
#include <cmath>

#include "mc/lines.h"
#include "mc/margin.h"
#include "sebu.h"

namespace mc {
namespace {

// The constants are not delicate: halving or doubling one moves the result by about 0.1 dB.
constexpr int kGreyLevel = BlockMatcher::kGreyLevel;
constexpr int kGoodEnough = 2 * kGreyLevel;  // below this, a search would only follow the noise
constexpr int kStillSad = 32;                // of a block's own 8x8 pixels
constexpr int kBadMatch = 4 * kGreyLevel;
constexpr int kWorstObjectMatch = 24 * kGreyLevel;  // living things deform
constexpr int kOtherMotion = 8;                     // vectors at least this far apart belong to different things
constexpr int kDisagreement = 16;
constexpr int kDeviationCap = 32;  // a neighbour that is farther off is another thing, and pulls no harder
// In sixteenths:
constexpr int kDeviationPrice = 8;  // of a quarter pixel's distance from one neighbour
constexpr int kStepHandicap = 18;
constexpr int kDoubtPerGreyLevel = 12;
constexpr int kDoubtOfNoGain = 8;  // of the full weight, when the motion matches no better than none
constexpr int kBendShare = 12;

// Stores what decide(matcher, row, col) makes of each block of the rows.
template <class Decide>
void DecideBlocks(const Tracking& tracking, MatchField out, RowRange rows, const Decide& decide) {
  for (int row = rows.begin; row < rows.end; ++row) {
    for (int col = 0; col < out.vectors.cols; ++col) {
      decide(BlockMatcher(tracking.moment, row, col), row, col).Store(out, row, col);
    }
  }
  RepeatEdges(out.vectors, rows, kFieldMargin);
}

bool StaysStill(const Tracking& tracking, int row, int col, Vec v) {
  return v == Vec{} && tracking.rest.At(row, col).still;
}

int DeviationPrice(const Neighbours& neighbours, Vec v) {
  return neighbours.Deviation(v, kDeviationCap) * kDeviationPrice / 16;
}

// Does v, which matches with `error`, show something that u does not: a thing in front of what moves along u?
bool PassesBefore(const BlockMatcher& match, Vec v, int error, Vec u) {
  return Distance(v, u) >= kOtherMotion && error <= kWorstObjectMatch &&
         !match.IsExplainedBy(v, u, 2 * error + kBadMatch);
}

// The block in which the centre of this one is after `time` / 256 intervals along v.
Vec BlockReached(int row, int col, Vec v, int time) {
  const auto along = [&](int block, int speed) { return block + ((kQuartersPerBlock / 2 + (speed * time >> 8)) >> 5); };
  static_assert(kQuartersPerBlock == 1 << 5);
  return {along(col, v.x), along(row, v.y)};
}

// Remembers the vectors that were tried for a block; when it is full, the later ones may be tried again.
class Tried {
 public:
  explicit Tried(Vec first) { std::fill(std::begin(vectors_), std::end(vectors_), first); }

  bool IsNew(Vec v) {
    const __m128i four = FourTimes(v);
    __m128i known = _mm_setzero_si128();
    for (int i = 0; i < kRoom; i += 4) known = _mm_or_si128(known, _mm_cmpeq_epi32(LoadFour(vectors_ + i), four));
    if (FourBits(known) != 0) return false;
    if (count_ < kRoom) vectors_[count_++] = v;
    return true;
  }

 private:
  static constexpr int kRoom = 16;
  Vec vectors_[kRoom];
  int count_ = 1;
};

// The vectors that were carried to a block and its eight neighbours and are other motion than `ground`: each different
// one is handed out once.
class CarriedAround {
 public:
  CarriedAround(Plane<const Carried> carried, int row, int col, Vec ground) {
    for (int i = 0; i < kBlocks; ++i) {
      const Carried& here = carried.At(row + i / 3 - 1, col + i % 3 - 1);
      fours_[i] = LoadFour(here.vectors);
      const __m128i far =
          _mm_cmpgt_epi32(FourDistances(fours_[i], FourTimes(ground)), _mm_set1_epi32(kOtherMotion - 1));
      left_ |= uint64_t{FourBits(far) & ((1u << here.count) - 1)} << 4 * i;
    }
  }

  bool AnyLeft() const { return left_ != 0; }

  Vec Take() {
    const Vec v = reinterpret_cast<const Vec*>(fours_)[__builtin_ctzll(left_)];
    for (int i = 0; i < kBlocks; ++i) left_ &= ~(uint64_t{FourBits(_mm_cmpeq_epi32(fours_[i], FourTimes(v)))} << 4 * i);
    return v;
  }

 private:
  static constexpr int kBlocks = 9;
  __m128i fours_[kBlocks];
  uint64_t left_ = 0;
};

// A block that leaves one frame by more than two pixels more than the other comes from the other alone.
int NextWeightAtEdges(const BlockPlan& block, int row, int col, int rows, int cols) {
  const auto outside = [&](Vec offset) {
    const int x = col * kQuartersPerBlock + offset.x, y = row * kQuartersPerBlock + offset.y;
    return std::max({0, -x, -y, x - (cols - 1) * kQuartersPerBlock, y - (rows - 1) * kQuartersPerBlock});
  };
  const int previous_worse_by = outside(block.path.to_previous) - outside(block.path.to_next);
  return previous_worse_by > 8 ? kFullWeight : previous_worse_by < -8 ? 0 : block.next_weight;
}

int16_t Median3(int16_t a, int16_t b, int16_t c) { return std::max(std::min(a, b), std::min(std::max(a, b), c)); }

// The median of 3x3 vectors, x and y apart, for `count` blocks of a row.
void MedianRow(const Vec* row, ptrdiff_t stride, int count, Vec* medians) {
  const int16_t* above = reinterpret_cast<const int16_t*>(row - stride);
  const int16_t* own = reinterpret_cast<const int16_t*>(row);
  const int16_t* below = reinterpret_cast<const int16_t*>(row + stride);
  int16_t* __restrict out = reinterpret_cast<int16_t*>(medians);
  for (int i = 0; i < 2 * count; ++i) {
    const auto least = [&](int at) { return std::min(std::min(above[at], own[at]), below[at]); };
    const auto middle = [&](int at) { return Median3(above[at], own[at], below[at]); };
    const auto most = [&](int at) { return std::max(std::max(above[at], own[at]), below[at]); };
    out[i] = Median3(std::max(std::max(least(i - 2), least(i)), least(i + 2)),
                     Median3(middle(i - 2), middle(i), middle(i + 2)),
                     std::min(std::min(most(i - 2), most(i)), most(i + 2)));
  }
}

}  // namespace

[[gnu::flatten]] SEBU_CLONES void MeasureRest(const Moment& moment, Plane<Rest> rest, RowRange rows) {
  const Plane<const uint8_t> previous = moment.previous.whole(), next = moment.next.whole();
  for (int row = rows.begin; row < rows.end; ++row) {
    for (int col = 0; col < rest.cols; ++col) {
      const int y = row * kBlockSize, x = col * kBlockSize;
      const int own_sad = sebu::Sad8x8(&previous.At(y, x), previous.stride, &next.At(y, x), next.stride);
      rest.At(row, col) = {static_cast<uint16_t>(BlockMatcher(moment, row, col)({})), own_sad <= kStillSad};
    }
  }
}

[[gnu::flatten]] SEBU_CLONES void ChooseVectors(const Tracking& tracking, MatchField out, RowRange rows) {
  const Proposals proposals = tracking.proposals;
  DecideBlocks(tracking, out, rows, [&](const BlockMatcher& match, int row, int col) {
    const Rest rest = tracking.rest.At(row, col);
    if (rest.still) return Winner{{}, rest.error};

    const Vec forward = proposals.forward.At(row, col), backward = proposals.backward.At(row, col);
    Neighbours around[] = {{proposals.forward, row, col}, {proposals.backward, row, col}};
    Winner best;
    const auto consider = [&](Vec v) {
      for (Neighbours& neighbours : around) neighbours.Drop(v);
      best.Consider(v, std::min(Distance(v, forward), 64), [&](Vec) { return v == Vec{} ? rest.error : match(v); });
    };
    consider(forward);
    if (best.cost > kGoodEnough && backward != forward) consider(backward);
    for (Neighbours& neighbours : around) {
      while (best.cost > kGoodEnough && neighbours.AnyLeft()) consider(neighbours.Take());
    }
    if (best.cost > kGoodEnough) consider({});
    return best;
  });
}

Believable BelievableFor(const Tones& previous, const Tones& next) {
  static_assert(kToneUnit == kGreyLevel);
  const int grey_level = GreyLevelFor(previous, next), grain = std::min(previous.grain, next.grain);
  return {kBadMatch / kGreyLevel * grey_level, std::clamp(2 * grain, 16 * grey_level, kWorstObjectMatch)};
}

SEBU_CLONES Evidence WeighEvidence(const Tracking& tracking, Believable limits, MatchField field, RowRange rows) {
  Evidence evidence;
  for (int row = rows.begin; row < rows.end; ++row) {
    for (int col = 0; col < field.errors.cols; ++col) {
      const int error = field.errors.At(row, col);
      const bool changing = tracking.rest.At(row, col).error > limits.bad_match;
      const int apart = Distance(tracking.proposals.forward.At(row, col), tracking.proposals.backward.At(row, col));
      // The two proposals are found independently, and agree except where there is nothing to find. A bad match on
      // which they agree is grain, unless it is very bad.
      const int believable_error = apart > kDisagreement ? limits.bad_match : limits.worst_match;
      evidence.changing += changing;
      evidence.baffled += changing & (error > believable_error);
    }
  }
  return evidence;
}

int TrustOf(Evidence evidence, int blocks) {
  // Real cuts had 32 % and more of baffled blocks, most of them over 80; the wildest motion that could
  // still be followed had about 30 %.
  constexpr int kTurmoilPercent = 22, kCutPercent = 34;
  // A few moving things do not speak for the frame.
  const int percent = 100 * evidence.baffled / std::max(evidence.changing, blocks / 3 + 1);
  return std::clamp(kFullWeight * (kCutPercent - percent) / (kCutPercent - kTurmoilPercent), 0, kFullWeight);
}

[[gnu::flatten]] SEBU_CLONES void PolishVectors(const Tracking& tracking, int step, MatchField in, MatchField out,
                                                RowRange rows) {
  DecideBlocks(tracking, out, rows, [&](const BlockMatcher& match, int row, int col) {
    Winner best = Winner::From(in, row, col);
    if (StaysStill(tracking, row, col, best.vector)) return best;
    Neighbours neighbours(in.vectors, row, col);
    best.cost += DeviationPrice(neighbours, best.vector);
    if (best.cost <= kGoodEnough) return best;

    neighbours.Drop(best.vector);
    while (neighbours.AnyLeft()) {
      const Vec v = neighbours.Take();
      best.Consider(v, DeviationPrice(neighbours, v), match);
    }
    if (best.cost <= kGoodEnough) return best;

    // Samples between the pixels are smoother and match better even where they are wrong: a step must win by an eighth.
    StepAround([&, centre = best.vector](Vec direction) {
      const Vec v = centre + direction * step;
      const int error = match(v);
      best.Offer(v, error, (error + DeviationPrice(neighbours, v)) * kStepHandicap / 16);
      return error;
    });
    return best;
  });
}

[[gnu::flatten]] SEBU_CLONES void LookFarther(const Tracking& tracking, MatchField in, MatchField out, RowRange rows) {
  DecideBlocks(tracking, out, rows, [&](const BlockMatcher& match, int row, int col) {
    Winner best = Winner::From(in, row, col);
    if (best.error <= kBadMatch || StaysStill(tracking, row, col, best.vector)) return best;
    const Neighbours neighbours(in.vectors, row, col);
    best.cost += DeviationPrice(neighbours, best.vector);
    Tried tried(best.vector);
    for (int distance : {1, 2, 3, 5, 8}) {
      for (Vec direction : kDirections) {
        const Vec block = Vec{col, row} + direction * distance;
        if (!in.vectors.Contains(block.y, block.x)) continue;
        const Vec v = in.vectors.At(block.y, block.x);
        if (tried.IsNew(v)) best.Consider(v, DeviationPrice(neighbours, v), match);
      }
    }
    return best;
  });
}

void CarryProposals(const Tracking& tracking, Plane<Carried> carried) {
  for (int row = -1; row <= carried.rows; ++row) {
    for (int col = -1; col <= carried.cols; ++col) carried.At(row, col).count = 0;
  }
  const auto carry = [&](int row, int col, Vec v, int time) {
    // Where hardly anything changes, a long vector is no moving thing but a guess in a plain area.
    if (Length(v) >= kOtherMotion && tracking.rest.At(row, col).error <= kBadMatch) return;
    const Vec block = BlockReached(row, col, v, time);
    if (!carried.Contains(block.y, block.x)) return;
    auto& [vectors, count] = carried.At(block.y, block.x);
    if (count < 4 && std::find(vectors, vectors + count, v) == vectors + count) vectors[count++] = v;
  };
  for (int row = 0; row < carried.rows; ++row) {
    for (int col = 0; col < carried.cols; ++col) {
      carry(row, col, tracking.proposals.forward.At(row, col), tracking.moment.phase);
      carry(row, col, tracking.proposals.backward.At(row, col), tracking.moment.phase - kFullPhase);
    }
  }
}

// A thing that moves farther than its own size leaves a place between where the ground matches perfectly in both
// frames: by matching alone it would vanish. It returns if the ground's vector cannot explain its patches.
[[gnu::flatten]] SEBU_CLONES void RestoreObjects(const Tracking& tracking, Plane<const Carried> carried,
                                                 MatchField field, RowRange rows) {
  DecideBlocks(tracking, field, rows, [&](const BlockMatcher& match, int row, int col) {
    Winner best = Winner::From(field, row, col);
    const Vec ground = best.vector;
    const bool is_overlay = StaysStill(tracking, row, col, ground) && best.error > kBadMatch;  // still amid motion
    if (is_overlay) return best;

    best.cost = INT32_MAX;
    for (CarriedAround others(carried, row, col, ground); others.AnyLeft();) {
      const Vec v = others.Take();
      // Most fail the test even if they matched perfectly, and that is the cheaper thing to find out.
      if (!PassesBefore(match, v, 0, ground)) continue;
      const int error = match(v);
      if (error < best.cost && PassesBefore(match, v, error, ground)) best = {v, error, error};
    }
    return best;
  });
}

[[gnu::flatten]] SEBU_CLONES void JudgeVectors(const Tracking& tracking, int fade, int trust, MatchField field,
                                               Plane<BlockPlan> plan, RowRange rows) {
  for (int row = rows.begin; row < rows.end; ++row) {
    for (int col = 0; col < plan.cols; ++col) {
      const BlockMatcher match(tracking.moment, row, col);
      const auto without_fade = [&](int error, Vec v) {
        return fade > kGreyLevel ? error - std::min({error, fade, match.BrightnessChange(v)}) : error;
      };
      const Vec v = field.vectors.At(row, col);
      const int error = without_fade(field.errors.At(row, col), v);
      const int error_at_rest = without_fade(tracking.rest.At(row, col).error, {});

      // The less the motion gains over standing still, the more the blend counts. But where a moving thing hides a
      // ground that matches as well, the blend would make it transparent.
      int ratio = std::min(kFullWeight * error / (error_at_rest + kGreyLevel / 4), kFullWeight);
      if (ratio >= kFullWeight / 4 && PassesBefore(match, v, error, {})) ratio = 0;
      const int doubt = ratio * ratio * kDoubtOfNoGain / (16 * kFullWeight) +
                        std::min(error / kGreyLevel, 32) * kDoubtPerGreyLevel / 16;
      plan.At(row, col).confidence = static_cast<uint8_t>(std::max(kFullWeight - doubt, 0) * trust / kFullWeight);
    }
  }
}

void MeasureChanges(Plane<const Vec> vectors, Plane<const Vec> earlier, int elapsed, Plane<Vec> changes,
                    RowRange rows) {
  for (int row = rows.begin; row < rows.end; ++row) {
    for (int col = 0; col < vectors.cols; ++col) {
      const Vec v = vectors.At(row, col), origin = BlockReached(row, col, v, -elapsed);
      const Vec change = earlier.Contains(origin.y, origin.x) ? v - earlier.At(origin.y, origin.x) : Vec{};
      changes.At(row, col) =
          2 * Length(change) <= Length(v) ? change : Vec{};  // more is another thing, not another speed
    }
  }
  RepeatEdges(changes, rows, kFieldMargin);
}

[[gnu::flatten]] SEBU_CLONES void PlanPaths(int phase, Plane<const Vec> vectors, Plane<const Vec> changes,
                                            Plane<BlockPlan> plan, RowRange rows) {
  // A parabola leaves the straight path by t (1 - t) / 2 of the change. Only three quarters of that are taken:
  // unevenly timed frames look like changes of speed, too. In 1/65536.
  const int share = phase * (kFullPhase - phase) * kBendShare / 32;
  const auto bend_of = [&](int change) { return (change * share + (1 << 15)) >> 16; };
  Vec medians[MapCorners::kMaxBlocks];
  for (int row = rows.begin; row < rows.end; ++row) {
    if (changes.data != nullptr) MedianRow(changes.Row(row), changes.stride, changes.cols, medians);
    for (int col = 0; col < plan.cols; ++col) {
      const Vec bend = {bend_of(medians[col].x), bend_of(medians[col].y)};
      const Path straight = Path::Along(vectors.At(row, col), phase);
      BlockPlan& block = plan.At(row, col);
      block.path = {straight.to_previous + bend, straight.to_next + bend};
      block.next_weight = static_cast<uint8_t>(NextWeightAtEdges(block, row, col, plan.rows, plan.cols));
    }
  }
}

}  // namespace mc
