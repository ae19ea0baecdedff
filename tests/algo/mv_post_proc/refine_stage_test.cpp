// The refinement stage's wiring: the module against the obvious kernels, called in the stage's order.
#include <gtest/gtest.h>

#include <cmath>

#include "algo/motion/mbi_load.h"
#include "algo/mv_post_proc/rig.h"
#include "algo/project/plain_project.h"
#include "algo/refine/plain_refine.h"

namespace test::post_proc {
namespace {

// Checks the refinement stage against a second computation of the same pair. Brightness draws the
// moving scene and IncomingVectors gives its vectors with some wild ones; the module processes
// them, and Obvious repeats the work with the plain kernels one after the other. Obvious reads the
// frames, their reduced images and the pair number from the rig's context, so it has to run after
// Process and before the next pair. The expected vectors of one pair are handed on as those before
// the next, which makes the order of the pairs part of the test.
constexpr int kWidth = 384, kHeight = 192, kRows = kHeight / 8, kCols = kWidth / 8;
constexpr mv_t_ kGround = {12, 0}, kObject = {-16, 8};

// A square of 64 pixels centred on (320, 48) at time 0 and on (304, 56) at time 1.
bool InObject(double x, double y, double time) {
  return std::abs(x - 320 - kObject.x * time) < 32 && std::abs(y - 48 - kObject.y * time) < 32;
}

// An object moves over a pan, behind a still overlay and a thin still cross. Faint scratches appear around the
// cross with frame 1: whether they count depends on the vectors of the pair before.
double Brightness(double x, double y, double time) {
  const double dx = std::abs(x - kWidth / 2), dy = std::abs(y - kHeight / 2);
  // The order of the tests is the order of the layers: the cross hides the scratches, and both
  // hide what moves.
  if (std::max(dx, dy) <= 12 && std::min(dx, dy) <= 1) return std::lround(x + y) % 2 * 255;
  if (time >= 1 && std::max(dx, dy) <= 40 && std::lround(x) % 24 < 2) return 110 + std::lround(x + y) % 2 * dy;
  if (x >= 32 && x < 128 && y >= 128 && y < 168) return Texture(3 * x, 3 * y);
  const mv_t_ v = InObject(x, y, time) ? kObject : kGround;
  return Texture(x - v.x * time, y - v.y * time);
}

// As a flow would find them: blind to overlay and cross, and wild here and there.
VectorPair IncomingVectors(int pair) {
  VectorPair mv = UniformMotion(kRows, kCols);
  Random random(pair);
  for (const uint32_t dir : {BW, FW}) {
    mv[dir].Fill([&](int r, int c) {
      if (random.Between(0, 19) == 0) return Mv(random.Between(-30, 30), random.Between(-30, 30));
      // A forward vector belongs to the previous frame and a backward one to the next, so the
      // object is looked up at the block's centre at time pair or pair + 1.
      const mv_t_ v = InObject(8 * c + 4, 8 * r + 4, dir == FW ? pair : pair + 1) ? kObject : kGround;
      return dir == FW ? v : Reversed(v);
    });
  }
  return mv;
}

Luma LumaOf(const FrameBuf& frame, const FrameBufDim& dim) {
  Luma luma(dim.width, dim.height, 0);
  for (int y = 0; y < luma.height; ++y) std::copy_n(frame.luma + y * dim.stride, dim.width, &luma(y, 0));
  return luma;
}

// The reduced frames are the module's own: the pyramid has its test.
plain_refine::Pair Obvious(const Rig& rig, const VectorPair& incoming, const VectorPair& before, bool vector_form) {
  const zod_mv_post_proc_ctx_t& c = rig.ctx();
  plain_refine::Pair s(incoming);
  s.cfg = rig.config;
  s.before = before;
  s.first_frame = c.frame_seq_no == 0;
  s.full = {LumaOf(c.frame[PREV], c.dim), LumaOf(c.frame[NEXT], c.dim)};
  s.half = {LumaOf(c.mc_x2[PREV], c.mc_x2_dim), LumaOf(c.mc_x2[NEXT], c.mc_x2_dim)};
  s.quarter = {LumaOf(c.mc_x4[PREV], c.mc_x4_dim), LumaOf(c.mc_x4[NEXT], c.mc_x4_dim)};

  plain_refine::CrossCheck(s.mv, s.info, s.cfg.xchk8);
  for (const uint32_t dir : {BW, FW}) CalculateBlockMedianx2x4(s.mv[dir].desc(), s.mv32[dir].desc());
  plain_refine::CrossCheck(s.mv32, s.info32, s.cfg.xchk32);
  plain_refine::Refine32(s);
  // Checked again because refinement may have changed the vectors the words were made for; the
  // same holds for the 8x8 check below.
  plain_refine::CrossCheck(s.mv32, s.info32, s.cfg.xchk32);
  plain_refine::Refine8(s, vector_form);
  plain_refine::CrossCheck(s.mv, s.info, s.cfg.xchk8);
  plain_refine::SmallObjects(s, vector_form);
  plain_refine::Overlays(s);
  plain_refine::Crosshair(s);

  plain_project::Output cover(s.mv, /*t=*/0);
  cover.cfg = s.cfg;
  cover.info = s.info;
  plain_project::CoverMap(cover);
  // From the cover map step only the info words are taken over.
  s.info = cover.info;
  return s;
}

TEST(RefineStage, RunsItsKernelsInOrderOnTheRightFields) {
  McConfig config = DefaultConfig();
  config.border.BLACK_BORDER_DETECT_EN = config.fallback.EN_FB = config.smart.SMART_FB_EN = 0;
  config.interp.xhair_en = 1;
  for (const Form& form : {kReference, kSequential, kSixWorkers}) {
    Rig rig({.form = form, .width = kWidth, .height = kHeight}, config);
    VectorPair before = UniformMotion(kRows, kCols);
    for (int pair = 0; pair < 3; ++pair) {
      SCOPED_TRACE(testing::Message() << form.name << ", pair " << pair);
      rig.Show(Draw(Brightness, pair, kWidth, kHeight), Draw(Brightness, pair + 1, kWidth, kHeight));
      VectorPair incoming = IncomingVectors(pair);
      for (const uint32_t dir : {BW, FW}) {
        incoming[dir].ForEach([&](int r, int c) { rig.vectors[dir].at<mv_t_>(r, c) = incoming[dir](r, c); });
      }
      ASSERT_EQ(rig.Process(), ZOX_OK);

      plain_refine::Pair expected = Obvious(rig, incoming, before, !form.use_ref);
      const Result result = rig.Output();
      for (const uint32_t dir : {BW, FW}) {
        EXPECT_TRUE(result.mv[dir] == GridOf<mv_t_>(*expected.mv[dir].desc()));
        EXPECT_TRUE(result.mv32[dir] == GridOf<mv_t_>(*expected.mv32[dir].desc()));
      }
      EXPECT_TRUE(result.info == GridOf<uint16_t>(*expected.info.desc()));
      // Taken from the plain kernels and not from the module, so a mismatch in one pair does not
      // reach the vectors handed to the next.
      before = expected.mv;
    }
  }
}

}  // namespace
}  // namespace test::post_proc
