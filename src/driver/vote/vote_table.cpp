// The table's contents: what a few reference use cases need, and the rules that scale it to all others. Most values are
// therefore derived, and were never measured.
//
// Beyond the largest area of its leaf a use case gets no new frames. These are the limits that kolo_svc_open_zod names:
//
//   2073600, 8294400       mode0::kSizes
//   14021984               SameSizeAreas: a frame of 2512 rows
//   2979840; 1458000       UpscaleAreas, 1.5 times the size: the last of kOtherAreas; where IsFlatOut
//   1876598                UpscaleAreas, twice the size: a frame of 919 rows
//   921600, 518400         the same at 45 and 60 inputs/s, with the rate doubled
//   1658880                the same above 60 inputs/s: an element of kOtherAreas
#include "driver/vote/vote_table.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

namespace zod::driver::impl::vote {

FrameAreaMap& LeafOf(VoteMap& table, const VoteUsecase& key) {
  FintEnMap& at_rates = table[key.latency_mode][key.half_res_mode_en][key.input_frame_rate][key.output_frame_rate];
  BppMap& with_engines = at_rates[key.fint_en][key.mvr_en][key.gme_en];
  return with_engines[key.frame_fmt][key.brel_en][key.portrait_en][key.upscale_factor][key.interp_bypass_en];
}

namespace {

// ---- From needs to a vote ----

// Bandwidths in 10^6 bytes/s.
struct Need {
  double zimb_bandwidth;
  double zimb_mcps;
  double pumo_mcps;  // 0: the matrix unit rests
  double dma_bandwidth;
  double engine_bandwidth;  // of FINT and of MVR
  double fint_mcps;
  double mvr_mcps;
};

// The compute core has seven clock levels; all other units step through five together. MHz.
constexpr float kZimbClocks[] = {288, 403, 489, 624, 691, 796, 854};
constexpr struct {
  float pumo, dma, fint_and_mvr;
} kUnitClocks[] = {
    {499.2f, 131.25f, 296}, {672, 245.76f, 444}, {806.2f, 350, 593}, {979.2f, 525, 800}, {979.2f, 614.4f, 1000},
};

struct ClockLevels {
  int zimb;
  int units;
};

VoteConfig MakeVote(const Need& need, ClockLevels levels, float zimb_bus_utilization) {
  const auto params = [](double bandwidth, float bus_utilization, double mcps, float clock) {
    return VoteParams{static_cast<float>(bandwidth), bus_utilization, static_cast<float>(std::round(mcps)), clock};
  };
  const auto& clocks = kUnitClocks[levels.units];
  return {
      .zimb = params(need.zimb_bandwidth, zimb_bus_utilization, need.zimb_mcps, kZimbClocks[levels.zimb]),
      .pumo = need.pumo_mcps > 0 ? params(0, 100, need.pumo_mcps, clocks.pumo) : VoteParams{0, 0, 0, 0},
      .breldma = {static_cast<float>(need.dma_bandwidth), 100, clocks.dma, std::floor(clocks.dma / 2)},
      .fint = params(need.engine_bandwidth, 100, need.fint_mcps, clocks.fint_and_mvr),
      .mvr = params(need.engine_bandwidth, 100, need.mvr_mcps, clocks.fint_and_mvr),
  };
}

// ---- Latency mode 0: every format, orientation and choice of MVR, at five pairs of rates and four sizes ----

namespace mode0 {

constexpr int32_t k720p = 1280 * 720;

// The needs are those of 30 to 60 frames/s.
struct Size {
  int32_t area;
  bool half_res;
  bool large;  // the larger of the two sizes of its leaf
  float zimb_bus_utilization;
  double zimb_mcps;  // without MVR
  double fint_mcps;
  double mvr_mcps;
};
constexpr Size kSizes[] = {
    {k720p, false, false, 12.049379f, 325, 13, 9},
    {1920 * 1080, false, true, 19.317097f, 712, 40.5, 22},
    {2560 * 1440, true, false, 27, 379, 52, 9},
    {3840 * 2160, true, true, 38.868008f, 831, 505 / 3.0, 22},
};

// The arrays have an element for each of kSizes.
struct Rates {
  int32_t in, out;
  double zimb_load;  // relative to 30 to 60
  ClockLevels levels[std::size(kSizes)];
  float ocra_fps[std::size(kSizes)];
};
constexpr Rates kRates[] = {
    {30, 60, 1, {{0, 0}, {1, 1}, {0, 0}, {3, 2}}, {178, 80, 178, 154.5f}},
    {30, 90, 1.1, {{0, 0}, {2, 2}, {1, 1}, {3, 3}}, {178, 80, 178, 103}},
    {30, 120, 1.2, {{1, 1}, {3, 2}, {2, 1}, {4, 3}}, {178, 80, 178, 154.5f}},
    {45, 90, 1.5, {{1, 1}, {4, 3}, {2, 1}, {5, 3}}, {179, 80, 179, 125}},
    {60, 120, 2, {{2, 2}, {5, 4}, {3, 2}, {6, 4}}, {180, 125, 180, 187.5f}},
};

// At 1280x720 and 30 to 60 frames/s.
struct Format {
  VoteFrameFmt fmt;
  bool brel;
  double dma_bandwidth[2];     // landscape, portrait
  double engine_bandwidth[2];  // without MVR, with it
};
constexpr Format kFormats[] = {
    {VoteFrameFmt::k8Bit, false, {61.126976, 62.4}, {93.54984, 148.2752}},
    {VoteFrameFmt::k8Bit, true, {55.77269, 57.1}, {75.92633, 120.3}},
    {VoteFrameFmt::kP010, false, {122.3, 124.87462}, {204.8, 324.66561}},
    {VoteFrameFmt::kP010, true, {98.2, 100.3}, {166.2, 263.5}},
    {VoteFrameFmt::kTp10, false, {81.5, 83.2}, {124.7, 197.7}},
    {VoteFrameFmt::kTp10, true, {74.4, 76.1}, {101.2, 160.4}},
};

constexpr double kZimbBandwidths[std::size(kZimbClocks)] = {5414.4, 8371.2, 8371.2, 10944, 12748.8, 14745.6, 16896};
constexpr double kZimbShareWithMvr = 0.726;

VoteConfig Vote(const Rates& rates, size_t size_index, const Format& format, bool mvr, bool portrait) {
  const Size& size = kSizes[size_index];
  const ClockLevels levels = rates.levels[size_index];
  const Need need = {
      .zimb_bandwidth = kZimbBandwidths[levels.zimb],
      .zimb_mcps = size.zimb_mcps * rates.zimb_load * (mvr ? kZimbShareWithMvr : 1),
      .dma_bandwidth = format.dma_bandwidth[portrait] * (size.large ? 2.25 : 1) * rates.in / 30,
      .engine_bandwidth = format.engine_bandwidth[mvr] * size.area / k720p * rates.out / 60,
      .fint_mcps = size.fint_mcps * (rates.out - rates.in) / 30,
      .mvr_mcps = mvr ? size.mvr_mcps * rates.in / 30 : 0,
  };
  VoteConfig vote = MakeVote(need, levels, size.zimb_bus_utilization);
  // The heaviest use cases do ask the vision engine for 1250 and 1875 frames/s.
  const bool heaviest = mvr && size.large && rates.in == 60;
  vote.ocra.operational_fps = rates.ocra_fps[size_index] * (heaviest ? 10 : 1);
  return vote;
}

void AddLeaves(VoteMap& table, const Rates& rates, const Format& format, bool mvr, bool portrait) {
  for (size_t i = 0; i < std::size(kSizes); ++i) {
    const VoteUsecase key = {.latency_mode = VoteLatencyMode::kMode0,
                             .half_res_mode_en = kSizes[i].half_res,
                             .input_frame_rate = rates.in,
                             .output_frame_rate = rates.out,
                             .fint_en = true,
                             .mvr_en = mvr,
                             .gme_en = true,
                             .frame_fmt = format.fmt,
                             .brel_en = format.brel,
                             .portrait_en = portrait,
                             .upscale_factor = 1};
    LeafOf(table, key)[kSizes[i].area] = Vote(rates, i, format, mvr, portrait);
  }
}

void AddTo(VoteMap& table) {
  for (const Rates& rates : kRates) {
    for (const Format& format : kFormats) {
      for (const bool mvr : {false, true}) {
        for (const bool portrait : {false, true}) AddLeaves(table, rates, format, mvr, portrait);
      }
    }
  }
}

}  // namespace mode0

// ---- Latency modes 1 and 2: 8-bit BREL frames at half resolution with MVR, at the same or the double rate ----

namespace mode12 {

struct Rate {
  int32_t fps;        // of the input
  int zimb_level[2];  // landscape, portrait
  int units_level;
  bool interpolates;  // false: frames are only upscaled
};
constexpr Rate kRates[] = {
    {30, {0, 0}, 0, true},  {45, {1, 2}, 1, true},   {60, {3, 4}, 2, true},
    {90, {5, 5}, 3, false}, {120, {6, 6}, 4, false},
};

struct Mode {
  bool doubles;  // the output rate is twice the input rate, not the same
  float upscale;
  bool bypass;
  bool gme;  // for portrait frames only
};
constexpr Mode kModes[] = {
    {.upscale = 1},
    {.upscale = 1.5f},
    {.upscale = 1.5f, .bypass = true},
    {.upscale = 2},
    {.upscale = 2, .bypass = true},
    {.doubles = true, .upscale = 1},
    {.doubles = true, .upscale = 1, .gme = true},
    {.doubles = true, .upscale = 1.5f},
    {.doubles = true, .upscale = 2},
};

// What leads to one leaf.
struct Path : Mode {
  VoteLatencyMode latency;
  Rate rate;
  bool portrait;

  bool Exists() const { return (rate.interpolates || (Upscales() && !doubles)) && (portrait || !gme); }
  bool Upscales() const { return upscale > 1; }
  // Where nothing is interpolated, a bypass saves nothing.
  bool Bypasses() const { return bypass && rate.interpolates; }
  // 60 to 120 frames/s at 1.5 times the size takes all that the compute core has, whatever the frame.
  bool IsFlatOut() const { return rate.fps == 60 && doubles && upscale == 1.5f; }
  // On all other paths the two latency modes have equal leaves.
  bool DiffersFromMode1() const {
    if (latency != VoteLatencyMode::kMode2) return false;
    return rate.fps == 30 || (portrait && !gme && (!Upscales() || (rate.fps == 45 && doubles && upscale == 1.5f)));
  }
};

// The areas of a leaf are mostly those of 20:9 frames, each with its neighbour that is one pixel smaller both ways.
// The others come from this list.
constexpr int32_t kOtherAreas[] = {518400,  921600,  1152000, 1156644, 1282880, 1359116, 1437552,
                                   1458000, 1656960, 1658880, 1659744, 2073036, 2524288, 2526420,
                                   2527723, 2529857, 2592000, 2786560, 2979840};

void AddWideFrame(std::vector<int32_t>& areas, int height) {
  const int width = (20 * height / 9) & ~1;
  areas.insert(areas.end(), {(width - 1) * (height - 1), width * height});
}

// Frames of falling heights. All but the first, which is the limit for interpolation, are `offset` rows lower.
void AddWideFrames(std::vector<int32_t>& areas, int count, int tallest, int step, int offset) {
  AddWideFrame(areas, tallest);
  for (int i = 1; i < count; ++i) AddWideFrame(areas, tallest - step * i - offset);
}

// Gives the leaves of different paths different areas.
int AreaOffset(const Path& path) {
  return 4 * path.rate.units_level + (path.portrait && !path.gme ? 2 : 0) + (path.Bypasses() ? 1 : 0) +
         (path.Upscales() && path.doubles ? 20 : 0) + (path.DiffersFromMode1() ? 20 : 0);
}

std::vector<int32_t> SameSizeAreas(const Path& path) {
  constexpr int kTallest = 2512;
  std::vector<int32_t> areas;
  if (path.gme) {
    AddWideFrames(areas, 11, kTallest, 177, AreaOffset(path));
    areas.push_back(5632000);
    if (path.DiffersFromMode1()) areas.insert(areas.end(), {1919 * 1078, 1920 * 1079});
  } else {
    AddWideFrames(areas, 12, kTallest, 149, AreaOffset(path));
    AddWideFrame(areas, 720);
  }
  return areas;
}

std::vector<int32_t> UpscaleAreas(const Path& path) {
  const bool by_two = path.upscale == 2;
  if (path.IsFlatOut()) return {1152000, 1458000};
  if (by_two && path.doubles && path.rate.fps > 30) return {path.rate.fps == 45 ? 921600 : 518400};

  // The ends of this factor's stretch of kOtherAreas, and a run from between them.
  const int offset = AreaOffset(path);
  const int first = by_two ? 0 : 2;
  const int last = by_two ? 9 : 18;
  const int run_length = (path.rate.interpolates && !path.doubles ? 3 : 2) +
                         (path.DiffersFromMode1() && !(by_two && path.doubles) ? 1 : 0);
  const int32_t* run = &kOtherAreas[first + 1 + offset % (last - first - run_length)];
  std::vector<int32_t> areas(run, run + run_length);
  areas.insert(areas.end(), {kOtherAreas[first], kOtherAreas[last]});

  const int wide_frames = path.doubles ? 5 : 2;
  if (!path.rate.interpolates) {
    AddWideFrame(areas, (by_two ? 860 : 1158) - offset);
  } else if (by_two) {
    AddWideFrames(areas, wide_frames, 919, 20, offset);
  } else {
    AddWideFrames(areas, wide_frames, 1158 - offset, 50, 0);
  }
  return areas;
}

// A need at one area and rate. It grows in step with both, but stays within kLeastNeed and kGreatestNeed.
struct Reference {
  Need need;
  double area;
  double fps;
};
constexpr Reference kSameSize = {{680, 215, 0, 45, 330, 120, 9}, 2667664, 30};
constexpr Reference kWithGme = {{839.32904, 263, 0, 47.191124, 280.96613, 50, 10}, 2667664, 30};
constexpr Reference kUpscale = {{1232.1594, 197, 12, 122.639435, 118.80137, 7, 6}, 1152000, 30};
constexpr Reference kUpscaleBypassed = {{1048.4951, 88, 12, 78.33782, 89.664825, 43, 0}, 1152000, 30};
constexpr Reference kFlatOut = {{34292.094, 579, 46, 91.51507, 708.78455, 102, 19}, 1152000, 120};
constexpr Need kLeastNeed = {296.56345, 86, 12, 19.599014, 89.664825, 7, 3};
constexpr Need kGreatestNeed = {34292.094, 909, 263, 815.9086, 1587.5438, 1060, 38};

const Reference& ReferenceOf(const Path& path) {
  if (!path.Upscales()) return path.gme ? kWithGme : kSameSize;
  if (path.IsFlatOut()) return kFlatOut;
  return path.Bypasses() ? kUpscaleBypassed : kUpscale;
}

VoteConfig Vote(const Path& path, int32_t area) {
  const Reference& reference = ReferenceOf(path);
  const bool flat_out = path.IsFlatOut();
  double load = area / reference.area * path.rate.fps / reference.fps;
  if (path.Upscales() && path.doubles) load *= 2;
  if (path.DiffersFromMode1()) load *= 1.02;
  if (path.portrait && !path.gme && !flat_out) load *= 1.04;

  const auto scaled = [&](double Need::*field, double factor) {
    return std::clamp(reference.need.*field * factor, kLeastNeed.*field, kGreatestNeed.*field);
  };
  const Need need = {
      .zimb_bandwidth = scaled(&Need::zimb_bandwidth, flat_out ? 1 : load),
      .zimb_mcps = scaled(&Need::zimb_mcps, flat_out ? 1 : load),
      .pumo_mcps = path.Upscales() ? scaled(&Need::pumo_mcps, path.upscale == 2 ? 4 * load : load) : 0,
      .dma_bandwidth = scaled(&Need::dma_bandwidth, load),
      .engine_bandwidth = scaled(&Need::engine_bandwidth, load),
      .fint_mcps = scaled(&Need::fint_mcps, load),
      .mvr_mcps = path.rate.interpolates && !path.bypass ? scaled(&Need::mvr_mcps, load) : 0,
  };
  if (flat_out) return MakeVote(need, {.zimb = 6, .units = 4}, 43);
  return MakeVote(need, {path.rate.zimb_level[path.portrait], path.rate.units_level}, 100);
}

void AddLeaf(VoteMap& table, const Path& path) {
  if (!path.Exists()) return;
  FrameAreaMap& leaf = LeafOf(table, {.latency_mode = path.latency,
                                      .half_res_mode_en = true,
                                      .input_frame_rate = path.rate.fps,
                                      .output_frame_rate = path.rate.fps * (path.doubles ? 2 : 1),
                                      .fint_en = true,
                                      .mvr_en = true,
                                      .gme_en = path.gme,
                                      .frame_fmt = VoteFrameFmt::k8Bit,
                                      .brel_en = true,
                                      .portrait_en = path.portrait,
                                      .upscale_factor = path.upscale,
                                      .interp_bypass_en = path.bypass});
  for (const int32_t area : path.Upscales() ? UpscaleAreas(path) : SameSizeAreas(path)) leaf[area] = Vote(path, area);
}

void AddTo(VoteMap& table) {
  for (const VoteLatencyMode latency : {VoteLatencyMode::kMode1, VoteLatencyMode::kMode2}) {
    for (const Rate& rate : kRates) {
      for (const Mode& mode : kModes) {
        for (const bool portrait : {false, true}) AddLeaf(table, {mode, latency, rate, portrait});
      }
    }
  }
}

}  // namespace mode12
}  // namespace
}  // namespace zod::driver::impl::vote

namespace zod::driver::synchronous::impl {

vote::VoteMap CreateVoteMapEkto() {
  vote::VoteMap table;
  vote::mode0::AddTo(table);
  vote::mode12::AddTo(table);
  return table;
}

vote::VoteMap CreateVoteMapDebug() { return {}; }

}  // namespace zod::driver::synchronous::impl
