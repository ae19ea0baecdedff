// The reduced images of a frame pair, in two batches:
//
//   frame -+- mc_x2 ------ mc_x4                        for the refinement
//          '- lpf ---+---- x4 -+- x16 -- x16_lpf        for motion estimation
//                    |         '- x8 --- x8_lpf         with full search
//                    '---- subpel                       without
//     in bands     |  whole planes, a branch for each worker
#include <utility>

#include "algo/mv_post_proc/cmds.h"
#include "algo/mv_post_proc/pair.h"

namespace zod::algo::mv_post_proc::impl {
namespace {

// x16 and the work planes carry nothing from pair to pair.
void MakeNextImagesPrevious(Ctx& c) {
  for (FrameBuf* pair : {c.mc_x2, c.mc_x4, c.lpf, c.x4, c.x16_lpf, c.x8, c.x8_lpf}) std::swap(pair[PREV], pair[NEXT]);
  std::swap(c.me[BW].subpel, c.me[FW].subpel);
}

void BuildLargeLevels(PairFlow& flow, uint32_t first_frame) {
  flow.bands(ReduceFrames_cmd, flow.workers(), &first_frame);
}

void BuildSmallLevels(PairFlow& flow, uint32_t first_frame) {
  constexpr int kMaxBranches = 4;
  const Ctx& c = flow.c;
  uint32_t frames[] = {PREV, NEXT};

  // Too little work to hand over.
  if (!c.me_enable) {
    for (uint32_t frame = first_frame; frame <= NEXT; ++frame) downscale_x2_mc_quarter_cmd(&flow.c, &frames[frame]);
    return;
  }

  Lane<Ctx> lanes[2 * kMaxBranches];
  int count = 0;
  const auto add_branch = [&](CmdFn<Ctx> cmd) {
    for (uint32_t frame = first_frame; frame <= NEXT; ++frame, ++count) lanes[count] = {count, cmd, &frames[frame]};
  };
  add_branch(SearchLevels_cmd);
  add_branch(downscale_x2_mc_quarter_cmd);
  if (!c.full_search_me) {
    add_branch(calc_sub_pixel_shift_image_top_cmd);
    add_branch(calc_sub_pixel_shift_image_bottom_cmd);
  }
  flow.batch(lanes, count);
}

// The trace lines of a step, for both frames or for the next alone; only the parallel form builds one alone.
struct Lines {
  std::initializer_list<Label> both;
  std::initializer_list<Label> one;
};

struct Step {
  void (*build)(PairFlow& flow, uint32_t first_frame);
  Lines plain;
  Lines with_estimation;
};

constexpr Step kSteps[] = {
    {BuildLargeLevels,
     {{OrParallel("4 x downscale_x2: cycles=%u\n", "2 x downscale_x2: cycles=%u\n")},
      {"1 x downscale_x2: cycles=%u\n"}},
     {{OrParallel("4 x downscale_x2: cycles=%u\n", "2 x downscale_x2 + 2 x lpf_3x3: cycles=%u\n"),
       OrParallel("2 x lpf_3x3 full buffers: cycles=%u\n", "2 x downscale_x2 + 2 x downscale_x2_vrt: cycles=%u\n"),
       RefAndSeq("2 x downscale_x2_vrt: cycles=%u\n")},
      {"1 x downscale_x2 + 1 x lpf_3x3: cycles=%u\n", "1 x downscale_x2 + 1 x downscale_x2_vrt: cycles=%u\n"}}},
    {BuildSmallLevels,
     {{ParOnly("2 x downscale_x2: cycles=%u\n")}, {"1 x downscale_x2: cycles=%u\n"}},
     {{"2 x downscale_x4x2: cycles=%u\n",
       OrParallel("2 x downscale_x4: cycles=%u\n", "2nd 2 x downscale_x4_ver1: cycles=%u\n"),
       RefAndSeq("2 x downscale_x8 + 2 x lpf dsx8: cycles=%u\n"), "2 x lpf_3x3 x16 buffers: cycles=%u\n",
       ParOnly("4 x calc_sub_pixel_shift_image: cycles=%u\n")},
      {"1 x downscale_x4x2=%u\n", "1 x downscale_x4_ver1: cycles=%u\n", "1 x lpf_3x3 x16 buffers: cycles=%u\n"}}},
};

}  // namespace

FrameBufDim HalfHeightDim(const Ctx& c) {
  FrameBufDim dim = c.lpf_dim;
  dim.height /= 2;
  return dim;
}

void Pyramid(PairFlow& flow, bool both) {
  if (!both) MakeNextImagesPrevious(flow.c);
  flow.cycles();
  for (const Step& step : kSteps) {
    step.build(flow, both ? PREV : NEXT);
    const Lines& lines = flow.c.me_enable ? step.with_estimation : step.plain;
    LapFused(flow, both ? lines.both : lines.one);
  }
  flow.c.this_call.pyramid = true;
}

}  // namespace zod::algo::mv_post_proc::impl
