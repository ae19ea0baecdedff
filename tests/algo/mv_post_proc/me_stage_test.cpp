// What motion estimation makes of the incoming vectors.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>

#include "algo/kernels/mv_kernels.h"
#include "algo/motion/dominant_motion.h"
#include "algo/motion/plain_motion.h"
#include "algo/mv_post_proc/cmds.h"
#include "algo/mv_post_proc/memory.h"
#include "algo/mv_post_proc/rig.h"
#include "support/log_capture.h"

namespace test::post_proc {
namespace {

namespace impl = zod::algo::mv_post_proc::impl;
using testing::Each;

constexpr int kWidth = 1920, kHeight = 1080;
// The stride is wider than the picture, so code that takes the width for the stride would read the
// wrong pixels.
constexpr RigSetup kFullHd = {.form = kSixWorkers, .width = kWidth, .height = kHeight, .stride = 2048, .me = true};

struct Point {
  double x, y;
};

// From the previous frame to the next: a zoom and a turn about the centre, then a pan.
struct Motion {
  // Turns and scales about the centre, then adds the pan. The order matters: Backward has to undo
  // the steps in reverse.
  Point Forward(Point p) const {
    const double x = p.x - kWidth / 2, y = p.y - kHeight / 2;
    return {zoom * (x * cos - y * sin) + kWidth / 2 + pan.x, zoom * (x * sin + y * cos) + kHeight / 2 + pan.y};
  }
  // The exact inverse of Forward: takes off the pan first, then turns the other way and divides by
  // zoom, which must not be 0.
  Point Backward(Point p) const {
    const double x = p.x - pan.x - kWidth / 2, y = p.y - pan.y - kHeight / 2;
    return {(x * cos + y * sin) / zoom + kWidth / 2, (y * cos - x * sin) / zoom + kHeight / 2};
  }

  const char* name;
  // The smallest share of blocks, from 0 to 1, that must be right for this motion.
  double least_share;
  Point pan;
  double zoom = 1;
  double degrees = 0;
  // Computed from degrees, so these must stay declared after it: members are initialised in order
  // of declaration.
  double cos = std::cos(degrees * M_PI / 180), sin = std::sin(degrees * M_PI / 180);
};

// Of the 8x8 blocks at least 64 pixels inside the frame, those whose vector leads to within 2 pixels of goal(centre).
template <class Goal>
double RightShare(const std::vector<mv_t_>& field, Goal goal) {
  int right = 0, all = 0;
  // The margin keeps out blocks whose content may enter or leave at the edge. For this frame size
  // 119 rows of 224 blocks remain, 26656 in all.
  for (int y = 64; y + 8 <= kHeight - 64; y += 8) {
    for (int x = 64; x + 8 <= kWidth - 64; x += 8, ++all) {
      const Point centre = {x + 4.0, y + 4.0}, wanted = goal(centre);
      // The field is stored row by row with 240 vectors to a row, so it must come from a frame of
      // kWidth x kHeight.
      const mv_t_ v = field[y / 8 * (kWidth / 8) + x / 8];
      right += std::abs(centre.x + v.x - wanted.x) <= 2 && std::abs(centre.y + v.y - wanted.y) <= 2;
    }
  }
  // Gives exactly 1 only when every block is right, which lets a caller compare with ==.
  return right / static_cast<double>(all);
}

class WithoutVectors : public testing::TestWithParam<Motion> {};
// The name of each motion becomes part of the test name, so it must be unique and made of letters,
// digits or underscores.
INSTANTIATE_TEST_SUITE_P(, WithoutVectors,
                         testing::Values(Motion{"Pan", 0.99, {12, -4}}, Motion{"FastPan", 0.99, {40, -8}},
                                         Motion{"FastestPan", 0.95, {90, 20}}, Motion{"Zoom", 0.95, {}, 1.02},
                                         Motion{"FastZoom", 0.95, {}, 1.05}, Motion{"Turn", 0.95, {}, 1, 1},
                                         Motion{"AllAtOnce", 0.95, {6, 3}, 1.01, 2}),
                         [](const auto& info) { return info.param.name; });

TEST_P(WithoutVectors, TheStageFindsTheMotion) {
  const Motion& motion = GetParam();
  const Scene scene = [&](double x, double y, double time) {
    // The next frame is drawn by asking where each of its points was before, hence Backward here,
    // though the content itself moves by Forward.
    const Point p = time == 0 ? Point{x, y} : motion.Backward({x, y});
    return Texture(p.x, p.y);
  };
  const Picture prev = Draw(scene, 0, kWidth, kHeight), next = Draw(scene, 1, kWidth, kHeight);
  for (const bool full_search : {false, true}) {
    RigSetup setup = kFullHd;
    setup.full_search = full_search;
    Rig rig(setup);
    rig.Show(prev, next);
    // Zero vectors come in, so whatever the output knows of the motion was found by the stage
    // itself.
    rig.FillVectors({}, {});
    ASSERT_EQ(rig.Process(), ZOX_OK);
    const Result result = rig.Output();
    // Backward vectors start at blocks of the next frame and lead into the previous one, so their
    // goal is Backward; the forward ones are the opposite.
    EXPECT_GE(RightShare(result.mv[BW], [&](Point p) { return motion.Backward(p); }), motion.least_share)
        << full_search;
    EXPECT_GE(RightShare(result.mv[FW], [&](Point p) { return motion.Forward(p); }), motion.least_share) << full_search;
  }
}

// Fainter still, the object would cost more as an exception than as a mismatch.
TEST(MeStage, LeavesAnObjectsRightVectorsAlone) {
  // A box of 160 x 120 pixels around (880, 460) that moves by (30, 10). It moves apart from the
  // background, which shifts by -6.
  const auto on_object = [](double x, double y, double time) {
    return std::abs(x - 880 - 30 * time) < 80 && std::abs(y - 460 - 10 * time) < 60;
  };
  for (const double contrast : {1.0, 0.5}) {
    const Scene scene = [&](double x, double y, double time) {
      // Tests the pixel's centre. At time 0 the box then covers pixels 800 to 959 and 400 to 519,
      // whole 8x8 blocks with none split.
      const bool object = on_object(x + 0.5, y + 0.5, time);
      // The offset of 3000 takes the object's texture from a distant place, so the object does not
      // look like a shifted piece of its background.
      const Point p = object ? Point{x - 30 * time + 3000, y - 10 * time} : Point{x + 6 * time, y};
      return 128 + contrast * (Texture(p.x, p.y) - 128);
    };
    Rig rig(kFullHd);
    rig.Show(Draw(scene, 0, kWidth, kHeight), Draw(scene, 1, kWidth, kHeight));
    const auto goal = [&](uint32_t direction, Point p) {
      const int sign = direction == FW ? 1 : -1;
      // Backward vectors start in the next frame, so the box is tested at time 1 for them and at
      // time 0 for forward ones.
      return on_object(p.x, p.y, direction == BW) ? Point{p.x + 30 * sign, p.y + 10 * sign}
                                                  : Point{p.x - 6 * sign, p.y};
    };
    for (const uint32_t direction : {BW, FW}) {
      const MvArrDesc_s& field = rig.vectors[direction];
      for (int i = 0; i < field.rows * field.cols; ++i) {
        const int r = i / field.cols, c = i % field.cols;
        const Point centre = {8 * c + 4.0, 8 * r + 4.0}, to = goal(direction, centre);
        // The exact answer is put in for every block, so a wrong vector in the output can only be
        // one that the stage has changed.
        field.at<mv_t_>(r, c) = Mv(to.x - centre.x, to.y - centre.y);
      }
    }
    ASSERT_EQ(rig.Process(), ZOX_OK);
    for (const uint32_t direction : {BW, FW}) {
      // Every block must keep a right vector, at the object's edges as well.
      EXPECT_EQ(RightShare(rig.Output().mv[direction], [&](Point p) { return goal(direction, p); }), 1) << contrast;
    }
  }
}

// The reduced frames and the affine model are the module's own; the rest is done again by the obvious kernels. In this
// pan a translation beats the model, and only the texture explains what half a pixel does.
TEST(MeStage, RunsItsKernelsInOrderOnTheRightFrames) {
  constexpr int kWidth = 512, kHeight = 256;
  const Scene pan = Pan(40.5, 13.5);
  Rig rig({.width = kWidth, .height = kHeight, .me = true});
  rig.Show(Draw(pan, 0, kWidth, kHeight), Draw(pan, 1, kWidth, kHeight));
  rig.FillNoisyVectors(Mv(40, 13), /*seed=*/1, /*longest=*/63, /*one_in=*/2);
  ASSERT_EQ(rig.Process(), ZOX_OK);

  const impl::Ctx& c = rig.ctx();
  // One vector for each 32x32 block.
  motion::Wide global(kHeight / 32, kWidth / 32);
  gme_affine_mv_to_block_mv(c.me[BW].model[0].a, global.desc(), kHeight, kWidth, &c.me_ctrl);
  // BW has to come first: the global field is filled for that direction and then turned round in
  // place for FW.
  for (const uint32_t direction : {BW, FW}) {
    const auto pixels_of = [&](const FrameBuf& frame) {
      return [&](int x, int y) { return frame.luma[y * c.lpf_dim.stride + x]; };
    };
    // The source is the frame whose blocks the vectors start from, the target the one they lead
    // into.
    const uint32_t source = direction == BW ? NEXT : PREV, target = direction == BW ? PREV : NEXT;
    motion::BlockCase s(kWidth, kHeight / 2, pixels_of(c.lpf[source]), pixels_of(c.lpf[target]));
    MVtoMV16(&rig.vectors[direction], s.in8.desc());
    if (direction == BW) {
      mv16_t_ translations[kMaxTranslations];
      int count, flag, x = 0, y = 0;
      Mv16ArrDesc_s* dominant;
      Find_Translational_Motion_Candidates(s.in8.desc(), translations, &count, &s.ctrl, x, y);
      find_dominant_global_motion_cross_correlation(&c.x4[NEXT], &c.x4[PREV], &c.x4_dim, global.desc(), &dominant,
                                                    translations, count, &s.ctrl, &flag, &x, &y);
    } else {
      FillupGlobalDominant(global.desc(), global.desc());  // turns it round
    }
    // Copied only now, when the field points in this direction, and before Prepare and the search
    // use the case.
    s.global = global;
    s.Prepare();
    motion::plain::SearchTwoPasses(s);

    const Vectors expected(s.out8.rows, s.out8.cols);
    // The search works on 16-bit vectors, so its result is narrowed to the form of the output
    // before the exact comparison.
    MV16toMV(s.out8.desc(), expected.desc());
    EXPECT_TRUE(rig.Output().mv[direction] == GridOf<mv_t_>(*expected.desc())) << direction;
  }
}

TEST(MeStage, WithAGpusVectorsTheLowResolutionOneIsTheCandidate) {
  // Two halves that move apart: the global vector can suit only one of them.
  const Scene scene = [](double x, double y, double time) { return Texture(x + (y < 256 ? 16 : -32) * time, y); };
  Rig rig({.width = 512, .height = 512, .me = true, .gpu_mbi = true});
  rig.Show(Draw(scene, 0, 512, 512), Draw(scene, 1, 512, 512));
  rig.FillVectors({}, {});
  ASSERT_EQ(rig.Process(), ZOX_OK);
  const std::vector<mv_t_> forward = rig.Output().mv32[FW];
  // The frame has 16 blocks of 32 pixels to a row: block row 3 starts at y = 96 in the upper half,
  // row 12 at y = 384 in the lower.
  EXPECT_EQ(forward[3 * 16 + 8], Mv(-16, 0));
  EXPECT_EQ(forward[12 * 16 + 8], Mv(32, 0));
}

TEST(MeStage, WithoutItsFastMemoryFailsAndLeavesTheIncomingVectors) {
  for (const auto& [form, name] :
       {std::pair(kSequential, "SEBU_MeProcessing"), std::pair(kSixWorkers, "MeProcessing_task")}) {
    // 256 KiB gets past the check of the call's resources, which refuses 192 KiB, but is too
    // little for the stage. The failure therefore comes once the work has begun.
    Rig rig({.form = form, .me = true, .vtcm_size = 262144});
    rig.FillVectors({8, 0}, {-8, 0});  // on black frames, where the stage would replace them
    LogCapture log;
    EXPECT_EQ(rig.Process(), ZOX_FAILED);
    EXPECT_TRUE(log.Contains(name + std::string(" Error: Heap allocation faild!Aborting...\n"))) << log.Text();
    const Result result = rig.Output();
    EXPECT_THAT(result.mv[BW], Each(Mv(8, 0)));
    EXPECT_THAT(result.mv32[FW], Each(Mv(-8, 0)));
    // No block may stay listed in the heap after the failed call.
    EXPECT_EQ(rig.ctx().heap.head, nullptr);
  }
}

// Runs the stage again on the context of the rig's last pair, with controls that no call would set.
struct Rerun {
  explicit Rerun(Rig& rig) : c(rig.ctx()), vtcm(&c.heap, &rig.resources.vtcm) {
    Must(rig.Process() | vtcm.HeapTabSetup());
    // The tests call MeStage directly, so the vectors are loaded and the buffers cleared here
    // first.
    impl::LoadVectors_cmd(&c, nullptr);
    impl::MeZeroBuffers(c);
  }

  impl::Ctx& c;
  zod::algo::utils::HeapTabMgr vtcm;
  // Refers to c and vtcm, so it must stay declared after them. The Rig has to outlive the Rerun
  // for the same reason.
  impl::PairFlow flow{c, zod::algo::Form::seq, nullptr, &vtcm};
};

TEST(MeStage, RunsTheStepsThatItsControlsAskFor) {
  using namespace zod::algo;
  Rig rig({.width = 640, .height = 512, .me = true});
  rig.ShowPan({16, 0});
  Rerun run(rig);
  const auto word = [](const MeInfoArrDesc_s& info) { return info.at<me_info_t>(4, 4); };
  // After an ordinary call the forward side has no global info and no model, so what is found
  // below comes from the changed controls.
  EXPECT_EQ(word(run.c.me[FW].global_info), 0);
  EXPECT_EQ(run.c.me[FW].model[0].a[5], 0);

  me_ctrl_t& ctrl = run.c.me_ctrl;
  // Clearing the bypasses lets steps run that an ordinary call leaves out, and a threshold of 0
  // takes away the demand on low resolution texture.
  ctrl.me_priority3_bypass = ctrl.me_mvpp_bypass = ctrl.me_strong_sad_bypass = ctrl.me_lowres_texture_thr = 0;
  ctrl.me_fw_gme_en = 1;
  ASSERT_EQ(impl::MeStage(run.flow), ZOX_OK);
  for (const impl::MeSide& side : run.c.me) {
    // The second trust bit is masked out: either value of it is accepted.
    EXPECT_EQ(word(side.global_info) & ~kMeTrusted[1], kMeFirstLeads | kMeTrusted[0]);
    EXPECT_EQ(word(side.lowres_info), kMeReliable | kMeBothWays | kMeSupported | kMeKept);
  }
  // The forward model has picked up the pan of 16 pixels.
  EXPECT_NEAR(run.c.me[FW].model[0].a[5], 16, 1);
}

TEST(MeStage, EndsAtWhicheverStepIsRefusedItsBlock) {
  // Two amounts of free memory, so that the request which fails is an early one in the first round
  // and can be a later one in the second.
  for (const uint32_t left : {1023, 65535}) {
    Rig rig({.me = true});
    Rerun run(rig);
    run.c.me_ctrl.me_strong_sad_bypass = 0;
    // Takes up all but left bytes of the fast memory. It must stay alive while the stage runs, or
    // the requests would succeed.
    const zod::algo::Block ballast = run.flow.block(run.c.vtcm_size - left, false);
    LogCapture log;
    EXPECT_EQ(impl::MeStage(run.flow), ZOX_FAILED);
    EXPECT_EQ(log.Count("SEBU_MeProcessing: VTCM Request failure...Aborting.\n"), 1u);
    // Only the ballast is still in use, so the stage has given back every block it got before the
    // refusal.
    EXPECT_EQ(heap_tab_get_total_used_size(&run.c.heap), run.c.vtcm_size - left);
  }
}

TEST(MeStage, EachFormTracesInItsOwnWords) {
  const std::pair<Form, std::vector<const char*>> cases[] = {
      {kReference,
       {"gme ", "m_a2: 1.000000, 0.000000, ", "me_global3_refinement_srch_ht=0, me_global3_refinement_srch_wid=0\n"}},
      {kSequential, {"SEBU_gme_ver3: ", "Total  cand_count=57 \n", "SEBU_Find_32x32_mv16: cycles="}},
      {kSixWorkers,
       {"2 x gme_ver3: ", "me_dominant_global2_refinement_srch_wid_fw=0\n", "4 x SEBU_MV16toMV: cycles="}}};
  for (const auto& [form, pieces] : cases) {
    Rig rig({.form = form, .me = true});
    // The trace is written at the low log level, so the capture has to be opened at that level.
    LogCapture log(ZOX_LOG_LOW);
    ASSERT_EQ(rig.Process(), ZOX_OK);
    for (const char* piece : pieces) EXPECT_TRUE(log.Contains(piece)) << piece << " in\n" << log.Text();
  }
}

}  // namespace
}  // namespace test::post_proc
