/*
 * Turns a key into a vote by walking nested maps, one level per field of the key, down to a leaf
 * that maps frame areas to votes. FindLinearInterpVoteConfig makes that walk twice, for the output
 * rate below the key's and for the one above, and blends the two results. The small searches
 * handle one level each and hand back pointers or references into the table, while VoteMapLookup
 * chains them and copies the entries it ends on. A miss travels up as null or an empty optional
 * and becomes ZOX_FAILED.
 */
#include "driver/vote/vote_lookup.h"

#include <cmath>
#include <iterator>
#include <optional>

#include "driver/vote/saturating_cast.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl::vote {
namespace {

// In units of the factor itself. With entries at 1, 1.5 and 2, a factor of 1.6 finds 1.5, while
// 1.25 is 0.25 from both neighbours and fails.
constexpr float kUpscaleTolerance = 0.2f;

constexpr char kLookup[] = "VoteMapLookup";
constexpr char kNoEntry[] = "%s: Unable to find appropriate entry in the map\n";
constexpr char kUsingLastEntry[] = "%s: Warning no lower bound entry found, using last valid entry\n";

// ---- The searches of one level. They give what the entry holds, or null. ----

enum class Match { kExact, kAtOrAbove };

// kExact fails on a missing key. kAtOrAbove rounds up, and past the last key falls back to that
// key, so it fails only on an empty map: with 30, 45 and 60, a value of 40 finds 45 and 75 finds
// 60.
template <typename Map>
const typename Map::mapped_type* FindMapIter(const Map& map, typename Map::key_type value,
                                             Match match = Match::kExact) {
  const auto found = map.lower_bound(value);
  if (found != map.end() && (match == Match::kAtOrAbove || found->first == value)) return &found->second;
  // The empty test must come before the fallback below, which dereferences rbegin().
  if (match == Match::kExact || map.empty()) return ZOX_FAIL(nullptr, kNoEntry);
  ZOX_LOG(ZOX_LOG_MEDIUM, kUsingLastEntry, __func__);
  return &map.rbegin()->second;
}

// Holds references to the map's own entries, so it is valid only while the map lives and keeps
// them.
template <typename Map>
struct Bracket {
  const typename Map::value_type& lower;
  const typename Map::value_type& upper;
};

// The first entry at or above `value`, and the one before it. Beyond either end of the map both are that end.
template <typename Map>
std::optional<Bracket<Map>> FindBracket(const Map& map, typename Map::key_type value) {
  if (map.empty()) return std::nullopt;
  const auto upper = map.lower_bound(value);
  if (upper == map.end()) return Bracket<Map>{*map.rbegin(), *map.rbegin()};
  // On an exact match `upper` is the match and `lower` is still the entry before it: with 60, 90
  // and 120, a value of 90 gives 60 and 90.
  return Bracket<Map>{upper == map.begin() ? *upper : *std::prev(upper), *upper};
}

// The map is sorted, so the nearest entry must be one of the two around the value.
const InterpBypassEnMap* FindMapIterNearest(const UpscaleFactorMap& map, float value, float tolerance) {
  const auto around = FindBracket(map, value);
  if (!around) return ZOX_FAIL(nullptr, kNoEntry);
  // Only a value beyond the last entry gets this warning, and the tolerance still applies to it:
  // with 2 as the last factor, 2.1 is served and 2.5 fails.
  if (around->upper.first < value) ZOX_LOG(ZOX_LOG_MEDIUM, kUsingLastEntry, __func__);
  const auto distance = [&](const UpscaleFactorMap::value_type& entry) { return std::fabs(entry.first - value); };
  // The comparison is strict, so a tie goes to the upper entry.
  const auto& nearest = distance(around->upper) > distance(around->lower) ? around->lower : around->upper;
  if (distance(nearest) > tolerance) return ZOX_FAIL(nullptr, kNoEntry);
  return &nearest.second;
}

// Fails only for an empty leaf. An area above the largest entry gets that entry twice; judging
// whether it is too large is left to the caller, who has max_frame_area for it.
std::optional<Bracket<FrameAreaMap>> FindVoteConfigPair(const FrameAreaMap& leaf, int32_t frame_area) {
  if (const auto pair = FindBracket(leaf, frame_area)) return pair;
  return ZOX_FAIL_AS(kLookup, std::nullopt, "%s: Unable to retrieve the VoteConfig pair with frame area = %d\n",
                     frame_area);
}

// ---- The descent. Each step passes a null on, so only the level that failed reports. ----

template <typename Map>
const typename Map::mapped_type* Descend(const Map* map, typename Map::key_type value, const char* message,
                                         Match match = Match::kExact) {
  if (map == nullptr) return nullptr;
  const auto* next = FindMapIter(*map, value, match);
  // FindMapIter has reported a general miss by now; this message adds which level it was and the
  // value sought.
  return next != nullptr ? next : ZOX_FAIL_AS(kLookup, nullptr, message, value);
}

// Returns the whole entry, not just its map, because the rate found is later needed as an end
// point for the interpolation.
const InterpRateMap::value_type* FindRates(const VoteMap& table, const VoteUsecase& key, const VoteMapPathOpts& opts) {
  const auto* by_half_res =
      Descend(&table, key.latency_mode, "%s: Unable to retrieve the HalfResModeEnMap with latency mode = %d\n");
  const auto* by_input =
      Descend(by_half_res, key.half_res_mode_en, "%s: Unable to retrieve the FpsMap with half res mode enable = %d\n");
  // Rounding up gives the vote of a rate at least as high where there is one: 24 inputs/s are
  // served by the entry for 30.
  const auto* by_output =
      Descend(by_input, key.input_frame_rate, "%s: Unable to retrieve the InterpRateMap with input frame rate = %d\n",
              Match::kAtOrAbove);
  if (by_output == nullptr) return nullptr;
  const auto around = FindBracket(*by_output, key.output_frame_rate);
  if (!around) {
    return ZOX_FAIL_AS(kLookup, nullptr, "%s: Unable to retrieve the FintEnMap with output frame rate = %d\n",
                       key.output_frame_rate);
  }
  // `around` is local, but its members refer to entries of the table, so these addresses outlive
  // it.
  return opts.use_upper_bound ? &around->upper : &around->lower;
}

const FrameAreaMap* FindBypassOrNormal(const InterpBypassEnMap& by_bypass, bool bypass) {
  if (!bypass) {
    return Descend(&by_bypass, false, "%s: Unable to retrieve the FrameAreaMap with interp bypass enable = %d\n");
  }
  // FindMapIter is called directly because a miss is not final here: the entry without bypass is
  // tried next.
  if (const FrameAreaMap* leaf = FindMapIter(by_bypass, true)) return leaf;
  ZOX_LOG(ZOX_LOG_MEDIUM,
          "%s: FrameAreaMap with interp bypass enabled not found, attempting to retrieve the FrameAreaMap with interp "
          "bypass disabled\n",
          kLookup);
  if (const FrameAreaMap* leaf = FindMapIter(by_bypass, false)) return leaf;
  return ZOX_FAIL_AS(kLookup, nullptr, "%s: Unable to retrieve the FrameAreaMap with interp bypass disabled\n");
}

// The levels must be taken in the order in which LeafOf nests them. Several neighbouring ones are
// keyed by flags, so the compiler would not notice two swapped fields of the key.
const FrameAreaMap* FindLeaf(const FintEnMap& by_fint, const VoteUsecase& key) {
  const auto* by_mvr = Descend(&by_fint, key.fint_en, "%s: Unable to retrieve the MvrEnMap with fint enable = %d\n");
  const auto* by_gme = Descend(by_mvr, key.mvr_en, "%s: Unable to retrieve the GmeEnMap with mvr enable = %d\n");
  const auto* by_fmt = Descend(by_gme, key.gme_en, "%s: Unable to retrieve the BppMap with gme enable = %d\n");
  const auto* by_brel =
      Descend(by_fmt, key.frame_fmt, "%s: Unable to retrieve the FrameFmtMap with frame format = %d\n");
  const auto* by_portrait =
      Descend(by_brel, key.brel_en, "%s: Unable to retrieve the PortraitEnMap with brel enable = %d\n");
  const auto* by_upscale = by_portrait ? FindMapIter(*by_portrait, key.portrait_en) : nullptr;
  const auto* by_bypass = by_upscale ? FindMapIterNearest(*by_upscale, key.upscale_factor, kUpscaleTolerance) : nullptr;
  return by_bypass ? FindBypassOrNormal(*by_bypass, key.interp_bypass_en) : nullptr;
}

// Rejects only enumerators at or past kInvalid. The rates, factor and area need no check, as the
// searches cope with values that have no entry.
int CheckVoteUsecase(const VoteUsecase& key) {
  if (key.latency_mode >= VoteLatencyMode::kInvalid) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid vote usecase latency mode\n");
  }
  if (key.frame_fmt >= VoteFrameFmt::kInvalid) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid vote usecase frame format\n");
  return ZOX_OK;
}

// Walks one path and reduces its two leaf entries to one vote. With entries at 921600 and 2073600,
// an area of 1497600 lies halfway between their votes.
int FindLinearInterpFrameAreaVoteConfig(const VoteMap& table, const VoteUsecase& key, const VoteMapPathOpts& opts,
                                        VoteConfig& out, VoteMetadata& metadata) {
  const VoteMapLookupResult found = VoteMapLookup(table, key, opts);
  if (found.status != ZOX_OK) {
    return ZOX_FAIL(found.status, "%s: Unable to perform vote map lookup for %s output frame rate path\n",
                    opts.use_upper_bound ? "upperbound" : "lowerbound");
  }
  LinearInterpVoteConfig(out, key.frame_area, found.lower.first, found.lower.second, found.upper.first,
                         found.upper.second);
  // The rate is that of the path, not the key's, since the caller interpolates between the rates
  // of two paths.
  metadata = {found.output_frame_rate, found.max_frame_area};
  return ZOX_OK;
}

}  // namespace

// The stages run in the order of the nesting, and each failure returns at once with only the
// status set.
VoteMapLookupResult VoteMapLookup(const VoteMap& table, const VoteUsecase& key, const VoteMapPathOpts& opts) {
  if (CheckVoteUsecase(key) != ZOX_OK) return {ZOX_FAILED};
  const InterpRateMap::value_type* at_rates = FindRates(table, key, opts);
  if (at_rates == nullptr) return {ZOX_FAILED};
  const FrameAreaMap* leaf = FindLeaf(at_rates->second, key);
  if (leaf == nullptr) return {ZOX_FAILED};
  const auto pair = FindVoteConfigPair(*leaf, key.frame_area);
  if (!pair) return {ZOX_FAILED};
  // The leaf cannot be empty here, or FindVoteConfigPair would have failed, so rbegin() is valid.
  return {ZOX_OK, at_rates->first, leaf->rbegin()->first, pair->lower, pair->upper};
}

int FindLinearInterpVoteConfig(const VoteMap& table, const VoteUsecase& key, VoteConfig& out, VoteMetadata& metadata) {
  // Both paths write to locals, which keeps `out` and `metadata` untouched if the second one
  // fails.
  VoteConfig lower_vote, upper_vote;
  VoteMetadata lower, upper;
  if (const int status =
          FindLinearInterpFrameAreaVoteConfig(table, key, {.use_upper_bound = false}, lower_vote, lower)) {
    return status;
  }
  // This path can fail although the first succeeded, because the flags may lead to a leaf under
  // one output rate and not under the other.
  if (const int status =
          FindLinearInterpFrameAreaVoteConfig(table, key, {.use_upper_bound = true}, upper_vote, upper)) {
    return status;
  }

  const int32_t rate = key.output_frame_rate;
  LinearInterpVoteConfig(out, rate, lower.output_frame_rate, lower_vote, upper.output_frame_rate, upper_vote);
  // The largest area is blended like the vote. If the paths at 60 and 120 frames/s end at 2000000
  // and 1000000, a key of 90 gets 1500000.
  const float max_area =
      LinearInterp(rate, lower.output_frame_rate, upper.output_frame_rate, lower.max_frame_area, upper.max_frame_area);
  // Reports the key's own rate, even where it lies beyond the table and the vote is that of the
  // end.
  metadata = {rate, SaturatingCast<int32_t>(max_area)};

  constexpr char kTitle[] = "Final Vote";
  VoteConfigDebug(out, kTitle);
  ZOX_LOG(ZOX_LOG_MEDIUM, "--- %s Metadata ---\n", kTitle);
  ZOX_LOG(ZOX_LOG_MEDIUM, "Output frame rate: %d\n", metadata.output_frame_rate);
  ZOX_LOG(ZOX_LOG_MEDIUM, "Max frame area: %d\n", metadata.max_frame_area);
  return ZOX_OK;
}

}  // namespace zod::driver::impl::vote
