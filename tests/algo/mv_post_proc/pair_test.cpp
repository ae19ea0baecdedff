// What a frame pair's vectors, info words and metadata come out as, in every form.
#include "algo/mv_post_proc/pair.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "algo/kernels/image_scale.h"
#include "algo/kernels/image_stats.h"
#include "algo/mv_post_proc/rig.h"
#include "support/allocation_count.h"
#include "support/log_capture.h"

namespace test::post_proc {
namespace {

using testing::Each;

// Pushes synthetic frame pairs through a Rig and checks what comes out, often by comparing two
// runs that must agree. ProcessPair makes one checked call and returns a copy of the output;
// RunClip chains it over the pictures made by Clip, with LoadPair supplying frames and noisy
// vectors, and ExpectSame compares two such runs pair by pair. The module's context carries state
// from pair to pair, so the order of calls matters, and setting frame_seq_no to 0 begins a new
// sequence. Tests on EveryForm repeat for the entries of kForms, those on EveryRoad for the setups
// of kRoads.
constexpr uint16_t kCheckAndObjectBits = 0x7800;
// Index of the last of the 22 words in Result::metadata. It reads 0 for a still pair and 1 for a
// pan of 8 pixels.
constexpr int kGradientModeWord = 21;

class EveryForm : public testing::TestWithParam<Form> {};
INSTANTIATE_TEST_SUITE_P(, EveryForm, testing::ValuesIn(kForms), [](const auto& info) {
  std::string name = info.param.name;
  std::replace(name.begin(), name.end(), ' ', '_');
  return name;
});

// Makes one call that has to succeed, and checks that it keeps the fast memory acquired but leaves
// no block in the heap table. A test that expects an error status has to call rig.Process()
// itself.
Result ProcessPair(Rig& rig) {
  EXPECT_EQ(rig.Process(), ZOX_OK);
  EXPECT_TRUE(zod_vtcm_acquired(&rig.resources.vtcm));
  EXPECT_EQ(rig.ctx().heap.head, nullptr);
  return rig.Output();
}

// ---- Incoming vectors ----

TEST_P(EveryForm, StillVectorsPassEverywhere) {
  Rig rig({.form = GetParam()});
  const Result result = ProcessPair(rig);
  for (const auto& field : result.mv) EXPECT_THAT(field, Each(mv_t_{0, 0}));
  // Of the four masked bits, 0x1800 is bits 11 and 12, one per direction, both set; bits 13 and 14
  // have to stay clear.
  for (const uint16_t word : result.info) ASSERT_EQ(word & kCheckAndObjectBits, 0x1800);
  EXPECT_THAT(result.info_aux, Each(0));
  EXPECT_EQ(result.metadata[kGradientModeWord], 0);
}

TEST_P(EveryForm, APanFailsOnlyWhereItLeavesTheFrame) {
  for (const bool me : {false, true}) {
    Rig rig({.form = GetParam(), .me = me});
    rig.ShowPan({-8, 0});
    const Result result = ProcessPair(rig);
    EXPECT_THAT(result.mv[BW], Each(mv_t_{8, 0}));
    EXPECT_THAT(result.mv[FW], Each(mv_t_{-8, 0}));
    EXPECT_EQ(result.mv32[BW], std::vector(8 * 4, mv_t_{8, 0}));
    EXPECT_EQ(result.mv32[FW], std::vector(8 * 4, mv_t_{-8, 0}));
    for (size_t i = 0; i < result.info.size(); ++i) {
      // In column 0 the forward vector of -8 points out of the frame while the backward one of +8
      // stays inside, so the backward bit 0x0800 is left. In column 31, pixels 248 to 255, it is
      // the other way round and the forward bit 0x1000 is left.
      ASSERT_EQ(result.info[i] & kCheckAndObjectBits, i % 32 == 0 ? 0x0800 : i % 32 == 31 ? 0x1000 : 0x1800) << i;
    }
    EXPECT_EQ(result.metadata[kGradientModeWord], 1);
  }
}

// With mv_dir set, the module must ignore the set of the other direction, filled with 0x5A here,
// and write the negated vectors in its place. Components are 8 bits wide, so {-128, 5} becomes
// {-128, -5}: 128 does not fit and wraps back to -128.
TEST_P(EveryForm, OneDirectionIsMadeOfTheOther) {
  const struct {
    uint32_t mv_dir;
    mv_t_ in[2];
    mv_t_ out[2];
  } cases[] = {{kMvDirectionForward, {{0x5A, 0x5A}, {3, -2}}, {{-3, 2}, {3, -2}}},
               {kMvDirectionBackward, {{-128, 5}, {0x5A, 0x5A}}, {{-128, 5}, {-128, -5}}}};
  for (const auto& c : cases) {
    Rig rig({.form = GetParam(), .mv_dir = c.mv_dir});
    rig.FillVectors(c.in[BW], c.in[FW]);
    const Result result = ProcessPair(rig);
    for (const uint32_t direction : {BW, FW}) EXPECT_THAT(result.mv[direction], Each(c.out[direction]));
  }
}

// A half-resolution vector counts double: {10, 0} stands for {20, 0}, which is far enough from the
// incoming zero vector to replace it, while {2, 0} gives {4, 0} and does not with the threshold at
// 4.
TEST_P(EveryForm, HalfResolutionVectorsOverruleThoseThatDisagree) {
  Rig rig({.form = GetParam()});
  rig.config.interp.MV2X_DIFF_THR = 4;
  const auto merged = [&](uint32_t pair, bool camera, std::optional<mv_t_> half) {
    rig.in.frame_seq_no = pair;
    rig.in.in_ctrl.feature_flags = camera ? kMcFeatureCamera : 0;
    rig.in.mv_in_x2 = half ? &rig.half_vectors.pair : nullptr;
    for (const uint32_t direction : {BW, FW}) FillGrid(rig.half_vectors[direction], half.value_or(mv_t_{}));
    Result result = ProcessPair(rig);
    EXPECT_EQ(result.mv[BW], result.mv[FW]);
    return result.mv[BW];
  };
  const mv_t_ far = {10, 0}, near = {2, 0}, zero = {};
  EXPECT_THAT(merged(0, true, far), Each(mv_t_{20, 0}));
  EXPECT_THAT(merged(1, true, std::nullopt), Each(zero)) << "those of the last pair do not count";
  EXPECT_THAT(merged(2, true, near), Each(zero));
  EXPECT_THAT(merged(3, false, far), Each(zero));
  merged(0, true, std::nullopt);
  EXPECT_THAT(merged(1, true, far), Each(zero)) << "the sequence began without";
}

TEST_P(EveryForm, FullSearchIgnoresTheIncomingSets) {
  Rig rig({.form = GetParam(), .me = true, .full_search = true}, DefaultConfig(0, /*smart_strength=*/5));
  const Result clean = ProcessPair(rig);
  EXPECT_EQ(rig.out.skip, 0u);
  rig.in.frame_seq_no = 0;
  rig.FillNoisyVectors({20, 9}, 1);
  EXPECT_STREQ(ProcessPair(rig).Difference(clean), "");
}

// ---- Whole sequences ----

constexpr mv_t_ kPan = {8, -4};

// A pan with a cut in the middle.
std::vector<Picture> Clip(const RigSetup& setup, int frames) {
  const Scene pan = Pan(kPan.x, kPan.y), other = Disc(setup.width, setup.height);
  std::vector<Picture> clip;
  // The cut comes after frame number frames / 2. With 5 frames, 0 to 2 show the pan and 3 and 4
  // the disc, so pair 2 spans the cut; with 2 frames both show the pan and there is no cut.
  for (int t = 0; t < frames; ++t) clip.push_back(Draw(t <= frames / 2 ? pan : other, t, setup.width, setup.height));
  return clip;
}

// The pair number also seeds the noise, so a pair gets the same vectors in whichever rig or run it
// is loaded. They follow the pan even across the cut. frame_seq_no is left alone.
void LoadPair(Rig& rig, const std::vector<Picture>& clip, size_t pair) {
  rig.Show(clip[pair], clip[pair + 1]);
  rig.FillNoisyVectors(kPan, pair);
}

std::vector<Result> RunClip(Rig& rig, const std::vector<Picture>& clip) {
  std::vector<Result> results;
  // Makes the first pair open a new sequence, so a rig that has already run can be used again.
  rig.in.frame_seq_no = 0;
  for (size_t pair = 0; pair + 1 < clip.size(); ++pair) {
    LoadPair(rig, clip, pair);
    results.push_back(ProcessPair(rig));
  }
  return results;
}

std::vector<Result> RunClip(const RigSetup& setup, const McConfig& config, const std::vector<Picture>& clip) {
  Rig rig(setup, config);
  return RunClip(rig, clip);
}

void ExpectSame(const std::vector<Result>& a, const std::vector<Result>& b, const char* what) {
  for (size_t pair = 0; pair < a.size(); ++pair)
    EXPECT_STREQ(a[pair].Difference(b[pair]), "") << what << ", pair " << pair;
}

struct Road {
  const char* name;
  RigSetup setup;
  uint32_t feature_flags = 0;
  int pairs = 4;
};

// Between them the setups reach a padded stride, 256 KiB of fast memory instead of 4 MiB, blocks
// cut by the frame edge (514 pixels are 64 blocks of 8 and 2 pixels of a 65th), the searches and
// the engine.
constexpr Road kRoads[] = {
    {"FullHd", {.width = 1920, .height = 1080, .stride = 2048}, 0, 10},
    {"Smallest", {.vtcm_size = 256 << 10}},
    {"CutBlocks", {.width = 514, .height = 136, .me = true}},
    {"Estimation", {.width = 360, .height = 200, .me = true, .gpu_mbi = true}},
    {"FullSearch", {.width = 360, .height = 200, .me = true, .full_search = true}},
    {"Engine", {.width = 640, .height = 360, .me = true, .engine = true}},
    {"Gaming", {.width = 360, .height = 200}, kMcFeatureMvrNoOverlap},
};

class EveryRoad : public testing::TestWithParam<Road> {};
INSTANTIATE_TEST_SUITE_P(, EveryRoad, testing::ValuesIn(kRoads), [](const auto& info) { return info.param.name; });

TEST_P(EveryRoad, AllFormsAgree) {
  RigSetup setup = GetParam().setup;
  const McConfig config = DefaultConfig(GetParam().feature_flags);
  const std::vector<Picture> clip = Clip(setup, GetParam().pairs + 1);
  std::vector<Result> first;
  for (const Form& form : kForms) {
    setup.form = form;
    const std::vector<Result> results = RunClip(setup, config, clip);
    // kForms begins with the reference, so its results are the measure for the rest; in that first
    // round they are compared with themselves.
    if (first.empty()) first = results;
    ExpectSame(results, first, form.name);
  }
}

TEST(Sequence, RefinementRemovesOutliers) {
  const RigSetup setup = {.form = kSixWorkers, .width = 640, .height = 360};
  const Result result = RunClip(setup, DefaultConfig(), Clip(setup, 3))[0];
  const auto share = [](const std::vector<mv_t_>& field, mv_t_ truth) {
    return std::count(field.begin(), field.end(), truth) / static_cast<double>(field.size());
  };
  // The frame has 80 x 45 = 3600 blocks, so at most 35 of them may miss the true vector.
  EXPECT_GT(share(result.mv[FW], kPan), 0.99);  // nine in ten came in right
  EXPECT_GT(share(result.mv[BW], {-kPan.x, -kPan.y}), 0.99);
}

// An unsupported BLK_STRIDE has to act like EN_REF = 0 for its level, with an error in the log and
// the call still succeeding. For ref8 the outcome depends on the flag: 8 is refused without
// kMcFeatureMvrNoOverlap and 4 with it.
TEST_P(EveryForm, ATunedPitchThatDoesNotSuitTheFramesLeavesItsLevelAlone) {
  const struct {
    RefineConfig McConfig::*level;
    uint32_t feature_flags;
    uint8_t pitch;
  } cases[] = {{&McConfig::ref8, 0, 8}, {&McConfig::ref8, kMcFeatureMvrNoOverlap, 4}, {&McConfig::ref32, 0, 4}};
  const RigSetup setup = {.form = GetParam()};
  const std::vector<Picture> clip = Clip(setup, 2);
  for (const auto& c : cases) {
    McConfig tuned = DefaultConfig(c.feature_flags), switched_off = tuned;
    (tuned.*c.level).BLK_STRIDE = c.pitch;
    (switched_off.*c.level).EN_REF = 0;
    LogCapture log;
    ExpectSame(RunClip(setup, tuned, clip), RunClip(setup, switched_off, clip), "tuned");
    EXPECT_EQ(log.Count("Error: Unsupported refinement configuration"), 1u);
  }
}

TEST_P(EveryForm, ANewSequenceForgetsTheOld) {
  const RigSetup setup = {.form = GetParam(), .me = true};
  const std::vector<Picture> clip = Clip(setup, 4);
  Rig rig(setup, DefaultConfig());
  rig.config.fallback.EN_GFB = 0;
  const std::vector<Result> fresh = RunClip(rig, clip);

  zod_mv_post_proc_ctx_t& c = rig.ctx();
  c.gfb.factor = 40;
  c.lfb_edge_count = c.me[FW].dominant_translation[1] = 7;
  ExpectSame(RunClip(rig, clip), fresh, "second run");
  EXPECT_EQ(c.me[FW].dominant_translation[1], 0);
}

// Either gate alone must do. The first call gets past the start of the sequence, so the second has
// to drop the planted factor because of the gate and not as part of a new sequence.
TEST_P(EveryForm, WithoutTheGlobalFallbackItsLastDecisionIsDropped) {
  for (uint8_t FallbackConfig::*gate : {&FallbackConfig::EN_FB, &FallbackConfig::EN_GFB}) {
    Rig rig({.form = GetParam()}, DefaultConfig());
    ProcessPair(rig);
    rig.ctx().gfb.factor = zod::algo::kFullFallback;
    rig.ctx().gfb_state.large_motion = 1;
    rig.config.fallback.*gate = 0;
    ProcessPair(rig);
    EXPECT_EQ(std::pair(rig.out.gfb_factor, rig.out.lfb_large_motion), std::pair(0u, 0));
  }
}

TEST_P(EveryForm, FramesMayHaveAnotherStrideThanTheUsecase) {
  const RigSetup setup = {.form = GetParam(), .me = true};
  const std::vector<Picture> clip = Clip(setup, 3);
  const std::vector<Result> expected = RunClip(setup, DefaultConfig(), clip);
  Rig rig(setup, DefaultConfig());
  ASSERT_EQ(rig.Configure(UsecaseOf({.form = GetParam(), .stride = 512, .me = true})), ZOX_OK);
  ExpectSame(RunClip(rig, clip), expected, "wider use case");
}

TEST_P(EveryForm, WithoutTheEngineACallAllocatesNothing) {
  Rig rig({.form = GetParam(), .me = true}, DefaultConfig(kMcFeatureMvrNoOverlap, 5));
  // A thread allocates while it starts: wait until all have.
  const std::vector<zox_thread_job_t> idle_jobs(RigSetup().pool_threads, {[](void*) {}, nullptr});
  ASSERT_EQ(zod_thread_group_execute(&rig.resources.workers, idle_jobs.data(), idle_jobs.size(), 1), ZOX_OK);

  const uint64_t before = AllocationCount();
  // Two calls cover the opening pair and a following one. The bitwise | runs the second whatever
  // the first returns, and the status is checked after the count is read again, so no assertion on
  // it comes between the two readings.
  const int32_t status = rig.Process() | rig.Process();
  EXPECT_EQ(AllocationCount(), before);
  EXPECT_EQ(status, ZOX_OK);
}

TEST_P(EveryForm, ZeroMotionSadsAreNotThoseOfAnOlderPair) {
  Rig rig({.form = GetParam()}, DefaultConfig());
  LoadPair(rig, Clip({}, 2), 0);
  ProcessPair(rig);
  // Reads the components of a block as one 64-bit word, so a block passes if at least one of them
  // is not zero; the later check for 0 needs them all cleared.
  EXPECT_THAT(GridOf<uint64_t>(rig.ctx().sad_zero), Each(testing::Ne(0u)));
  rig.config.ref8.EN_COMPUTE_TEMP = 0;
  ProcessPair(rig);
  EXPECT_THAT(GridOf<uint64_t>(rig.ctx().sad_zero), Each(0u));
}

TEST(Sequence, OnlyTheReferenceHasShiftSadsAndObeysTheSmallObjectSwitch) {
  for (const Form& form : {kReference, kSequential, kSixWorkers}) {
    Rig rig({.form = form}, DefaultConfig());
    rig.config.fallback.FBK_SMALL_OBJ_FB_EN = rig.config.ref8.MIN_PIX_SAD_THR = rig.config.ref8.SMJ_SCALE_FACTOR = 0;
    LoadPair(rig, Clip({}, 2), 0);
    const Result result = ProcessPair(rig);
    const auto marked = [](uint16_t word) { return (word & zod::algo::kInfoBwdSmallObject) != 0; };
    // Holds in both directions: the reference must mark no block with the switch off, and the
    // other forms must mark at least one in spite of it.
    EXPECT_EQ(std::none_of(result.info.begin(), result.info.end(), marked), form.use_ref) << form.name;
    EXPECT_EQ(rig.ctx().sad_zero.at<sad_comps_t>(8, 8).c2 != 0, form.use_ref) << form.name;
  }
}

// ---- What is kept of the last call's next frame ----

std::vector<uint8_t> PixelsOf(const FrameBuf& plane, const FrameBufDim& dim, uint32_t height) {
  std::vector<uint8_t> pixels;
  for (uint32_t y = 0; y < height; ++y) {
    pixels.insert(pixels.end(), plane.luma + y * dim.stride, plane.luma + y * dim.stride + dim.width);
  }
  return pixels;
}

// Makes each level from the frame itself by the plain kernels, one by one.
void ExpectImagesOfFrame(const zod_mv_post_proc_ctx_t& c, uint32_t frame) {
  const AlgoFrame a = FrameLike(c.dim), b = FrameLike(c.dim), work = FrameLike(c.dim), x4 = FrameLike(c.dim);
  // Each level is compared as soon as it is made, because a and b are overwritten by the steps
  // that follow. The plain image is read with the level's own stride, not that of the full frame
  // it was allocated as.
  const auto expect = [&](const FrameBuf* levels, const AlgoFrame& plain, const FrameBufDim& dim, const char* name) {
    EXPECT_TRUE(PixelsOf(levels[frame], dim, dim.height) == PixelsOf(*plain.buf(), dim, dim.height)) << name << frame;
  };
  const FrameBuf *source = &c.frame[frame], *pa = a.buf(), *pb = b.buf(), *pwork = work.buf();
  // The lpf level is halved in height and keeps its full width and stride.
  FrameBufDim half_height = c.dim;
  half_height.height /= 2;

  downscale_x2(source, &c.dim, pa, &c.mc_x2_dim);
  expect(c.mc_x2, a, c.mc_x2_dim, "mc_x2 ");
  downscale_x2(pa, &c.mc_x2_dim, pb, &c.mc_x4_dim);
  expect(c.mc_x4, b, c.mc_x4_dim, "mc_x4 ");
  lpf_3x3(source, pwork, pa, &c.dim, kBinomial3x3);
  downscale_x2_vrt(pa, &c.dim, pb, &half_height);
  expect(c.lpf, b, half_height, "lpf ");
  // x4 gets an image of its own because both the x16 and the x8 level are made from it.
  downscale_x4x2(pb, &half_height, x4.buf(), &c.x4_dim, pwork);
  expect(c.x4, x4, c.x4_dim, "x4 ");
  downscale_x4_ver2(x4.buf(), &c.x4_dim, pa, &c.x16_dim);
  lpf_3x3(pa, pwork, pb, &c.x16_dim, kBinomial3x3);
  expect(c.x16_lpf, b, c.x16_dim, "x16_lpf ");
  downscale_x2(x4.buf(), &c.x4_dim, pa, &c.x8_dim);
  lpf_3x3(pa, pwork, pb, &c.x8_dim, kBinomial3x3);
  expect(c.x8_lpf, b, c.x8_dim, "x8_lpf ");

  const MvArrDesc_s stats = {.data = pwork->luma, .rows = c.stats[frame].level[0].rows, .cols = 32};
  zod::algo::ComputeBlockStats(source->luma, c.dim, stats, {0, stats.rows});
  const auto own = GridOf<zod::algo::BlockStats>(c.stats[frame].level[0]), plain = GridOf<zod::algo::BlockStats>(stats);
  EXPECT_TRUE(std::equal(own.begin(), own.end(), plain.begin(),
                         [](auto x, auto y) { return x.mean == y.mean && x.deviation == y.deviation; }))
      << "statistics " << frame;
}

// Images kept from one call must serve the next only if they belong to its previous frame. For
// each entry a pair is loaded, the odd call is made and the next pair of the clip is processed
// normally. Five entries use up 10 pairs, or 11 of the 12 frames.
TEST_P(EveryForm, PyramidAndStatisticsAreThoseOfThePairWhateverTheLastCallDid) {
  const struct {
    const char* name;
    void (*call)(Rig&);
  } last_calls[] = {
      {"an ordinary pair", [](Rig& r) { r.Process(); }},
      {"none, but its number is left out", [](Rig& r) { ++r.in.frame_seq_no; }},
      {"only upscaling",
       [](Rig& r) {
         r.in.super_res_only = 1;
         r.Process();
         r.in.super_res_only = 0;
       }},
      {"a refused call",
       [](Rig& r) {
         LogCapture quiet;
         // Without a configuration the call is refused, but Rig::Process still counts it, so the
         // next pair has a consecutive number although this one was not processed.
         r.in.mc_config = nullptr;
         r.Process();
         r.in.mc_config = &r.config;
       }},
      {"a skipped pair",
       [](Rig& r) {
         // A scene change planted in the context makes the fallbacks skip the pair, which the
         // check below confirms.
         r.config.smart.SMART_FB_EN = r.config.interp.SCENE_FB_EN = r.ctx().scene_change = true;
         r.Process();
         EXPECT_EQ(r.out.skip, 1u);
         r.config.smart.SMART_FB_EN = r.config.interp.SCENE_FB_EN = 0;
       }},
  };
  const RigSetup setup = {.form = GetParam(), .height = 256, .me = true, .full_search = true};
  const std::vector<Picture> clip = Clip(setup, 12);
  Rig rig(setup);
  size_t pair = 0;
  for (const auto& last : last_calls) {
    SCOPED_TRACE(last.name);
    LoadPair(rig, clip, pair++);
    last.call(rig);
    LoadPair(rig, clip, pair++);
    ProcessPair(rig);
    for (const uint32_t frame : {PREV, NEXT}) ExpectImagesOfFrame(rig.ctx(), frame);
  }
}

TEST(Sequence, TheWorkersReduceEachFrameOnce) {
  Rig rig({.form = kSixWorkers, .me = true});
  ProcessPair(rig);
  // The opening pair has to reduce both frames, so the log is captured from the second call on.
  LogCapture log(ZOX_LOG_LOW);
  ProcessPair(rig);
  EXPECT_TRUE(log.Contains("1 x downscale_x2 + 1 x lpf_3x3: cycles="));
  EXPECT_FALSE(log.Contains("Find stats Prev"));
}

TEST(Sequence, EachFormTracesInItsOwnWords) {
  const std::pair<Form, std::vector<const char*>> cases[] = {
      {kReference,
       {"is_first_black_border=1\n", "Coordinates: Top border blk 0 Bottom border blk 15\n",
        "Refinement8x8: BLK_STRIDE=4\n"}},
      {kSequential, {"MvPostProcessing: FrameSeqNo=0", "SEBU_GlobalFallback: cycles=", "CoverUncoverMap="}},
      {kSixWorkers, {"Find stats Prev: cycles=", "Using SW Refinement\n", "Search8x8_ver1: cycles="}}};
  for (const auto& [form, pieces] : cases) {
    Rig rig({.form = form}, DefaultConfig());
    LoadPair(rig, Clip({}, 2), 0);
    LogCapture log(ZOX_LOG_LOW);
    ProcessPair(rig);
    for (const char* piece : pieces) EXPECT_TRUE(log.Contains(piece)) << piece << " in\n" << log.Text();
  }
}

// ---- The MVR engine ----

TEST_P(EveryForm, TheEngineRefinesLikeTheSoftware) {
  for (const uint32_t flags : {0u, kMcFeatureMvrNoOverlap}) {
    RigSetup setup = {.form = GetParam(), .width = 640, .height = 360, .stride = 768};
    const std::vector<Picture> clip = Clip(setup, 4);
    const std::vector<Result> software = RunClip(setup, DefaultConfig(flags), clip);
    setup.engine = true;
    platform_reset();
    ExpectSame(RunClip(setup, DefaultConfig(flags), clip), software, flags ? "full-size frames" : "half-size frames");
    EXPECT_EQ(platform_calls("nJorvmvrWrapper_Wait"), 3u);
  }
}

TEST(Engine, AgreesWithTheSoftwareOnAnyVectorsSizeAndPreset) {
  // In blocks of 8 the sizes are 80 x 45, 81 x 46 and 82 x 47, so the engine meets odd and even
  // counts in both directions.
  const std::pair<uint32_t, uint32_t> sizes[] = {{640, 360}, {648, 368}, {656, 376}};
  for (const auto& [width, height] : sizes) {
    const std::vector<Picture> clip = Clip({.width = width, .height = height}, 2);
    for (const uint16_t strength : {0, 1, 2}) {
      McConfig config;
      ASSERT_EQ(zod_mc_config_setup(&config, {.strength = strength}), ZOX_OK);
      const auto refined = [&, width = width, height = height](bool engine) {
        Rig rig({.width = width, .height = height, .engine = engine}, config);
        rig.Show(clip[0], clip[1]);
        rig.FillNoisyVectors(kPan, strength, /*longest=*/24, /*one_in=*/1);
        return ProcessPair(rig);
      };
      platform_reset();
      EXPECT_STREQ(refined(true).Difference(refined(false)), "")
          << width << " x " << height << ", strength " << strength;
      EXPECT_EQ(platform_calls("nJorvmvrWrapper_Wait"), 1u);
    }
  }
}

// Whichever form runs, the output must be that of the software. The status differs: the parallel
// forms report ZOX_FAILED although their output is complete, the reference and the sequential form
// report ZOX_OK.
TEST_P(EveryForm, TheSoftwareStepsInWhenTheEngineFails) {
  RigSetup setup = {.form = GetParam(), .width = 640, .height = 360, .stride = 768};
  const std::vector<Picture> clip = Clip(setup, 3);
  const std::vector<Result> software = RunClip(setup, DefaultConfig(), clip);
  setup.engine = true;
  // A failed Wait has done its work all the same; a failed Update leaves the results of the pair before.
  for (const char* call : {"nJorvmvrWrapper_Wait", "nJorvmvrWrapper_Update"}) {
    Rig rig(setup, DefaultConfig());
    LoadPair(rig, clip, 0);
    // Pair 0 runs with the engine working, so that there are older results a failed Update could
    // leave behind.
    ProcessPair(rig);
    LoadPair(rig, clip, 1);
    LogCapture log;
    platform_reset();
    platform_fail(call, 0, 1);
    EXPECT_EQ(rig.Process(), GetParam().parallel() ? ZOX_FAILED : ZOX_OK);
    EXPECT_TRUE(log.Contains("RunMvr: Error running Mvr\n"));
    EXPECT_STREQ(rig.Output().Difference(software[1]), "") << call;
  }
}

TEST(Engine, IsLeftOutInSilenceWhereItsLimitsDoNotAdmitTheFrames) {
  const Road roads[] = {{"too few rows", {.height = 152}},
                        {"cut blocks", {.width = 324, .height = 160}},
                        {"stride", {.width = 384, .height = 160}, kMcFeatureMvrNoOverlap}};
  for (Road road : roads) {
    road.setup.form = kSixWorkers;
    const std::vector<Picture> clip = Clip(road.setup, 2);
    const std::vector<Result> software = RunClip(road.setup, DefaultConfig(road.feature_flags), clip);
    road.setup.engine = true;
    Rig rig(road.setup, DefaultConfig(road.feature_flags));
    LogCapture log;
    ExpectSame(RunClip(rig, clip), software, road.name);
    EXPECT_EQ(log.Text(), "");
  }
}

// The first 32 x 32 vector shows the limit: the vertical parts 100 and -100 come out as 63 and
// -63, the horizontal parts unchanged.
TEST(Engine, GetsNoVerticalComponentBeyond63) {
  Rig rig({.width = 640, .height = 360, .engine = true}, DefaultConfig());
  rig.FillVectors({100, -100}, {-100, 100});
  const Result result = ProcessPair(rig);
  EXPECT_EQ(result.mv32[BW][0], (mv_t_{100, -63}));
  EXPECT_EQ(result.mv32[FW][0], (mv_t_{-100, 63}));
}

// ---- Fast memory ----

TEST(FastMemory, AStepWhoseBlockIsRefusedEndsTheStage) {
  using namespace zod::algo;
  Rig rig({}, DefaultConfig());
  rig.FillVectors({8, 0}, {-8, 0});
  ProcessPair(rig);
  zod_mv_post_proc_ctx_t& c = rig.ctx();
  utils::HeapTabMgr vtcm(&c.heap, &rig.resources.vtcm);
  ASSERT_EQ(vtcm.HeapTabSetup(), ZOX_OK);
  mv_post_proc::impl::PairFlow flow{c, zod::algo::Form::seq, nullptr, &vtcm};
  // The global fallback thus asks for 62464 bytes. If its request changes, this number has to
  // change with it.
  const uint32_t taken = c.vtcm_size - 62463;  // leaves the global fallback one byte short
  const Block ballast = flow.block(taken, false);

  LogCapture log;
  // Starting from 0, a mode that is still 0 afterwards shows that the stage ended before the step
  // that sets it; the pan test above gets 1.
  c.gradient_filter_mode = 0;
  EXPECT_EQ(mv_post_proc::impl::RefineStage(flow), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("SEBU_McMVOriginalProcessing: VTCM Request failure...Aborting.\n"));
  EXPECT_EQ(c.gradient_filter_mode, 0);
  EXPECT_EQ(heap_tab_get_total_used_size(&c.heap), taken);
}

}  // namespace
}  // namespace test::post_proc
