/*
 * Loads the incoming vectors of a frame pair, builds its image pyramid and refines the vectors,
 * one command at a time. Each command takes the shared context and an untyped argument, which must
 * point to the very type that the command casts it to. Results pass through the context:
 * ReduceFrames_cmd fills lpf, which SearchLevels_cmd and the sub-pixel commands read, and mc_x2,
 * from which downscale_x2_mc_quarter_cmd makes the mc_x4 of the 32x32 refinement. A command may
 * therefore start only when those that fill its input are done.
 */
#include "algo/mv_post_proc/cmds.h"

#include <algorithm>

#include "algo/core/mv_array.h"
#include "algo/core/views.h"
#include "algo/kernels/band.h"
#include "algo/kernels/image_scale.h"
#include "algo/kernels/mv_kernels.h"
#include "algo/kernels/scale_rows.h"
#include "algo/kernels/word_fields.h"
#include "algo/motion/subpel.h"
#include "algo/mv_post_proc/memory.h"
#include "zox/mem.h"

namespace zod::algo::mv_post_proc::impl {
namespace {

constexpr int kMvrMaxVertical = 63;  // the longest vertical component that the engine takes

// The value is not checked. As a frame or direction it has to be 0 or 1, since it indexes
// two-element arrays; only TranslateMvrResults_cmd takes it as one of four quarters.
uint32_t Index(const void* arg) { return *static_cast<const uint32_t*>(arg); }

// Two sets on one grid can differ in the slack behind their last row.
void CopySet(const MvArrSetDesc_s& to, const MvArrSetDesc_s& from) {
  // The shorter length is the limit on both sides: from 4000 bytes into 4096, 4000 are copied and
  // the last 96 stay as they were.
  zox_opt_memcpy(reinterpret_cast<void*>(to.base), reinterpret_cast<const void*>(from.base),
                 std::min(to.length, from.length));
}

void LoadVectors(const Ctx& c, const MvArrSetDesc_s (&to)[2], const MvArrSetDesc_s (&from)[2]) {
  // No parser has run: the incoming sets hold anything.
  if (c.full_search_me) {
    for (const MvArrSetDesc_s& set : to) MvArrayBufClear(&set);
    return;
  }
  for (const uint32_t direction : {BW, FW}) {
    CopySet(to[direction], from[direction]);
    if (c.use_hw_mvr) clip_mvy(&to[direction].level[0], kMvrMaxVertical);
  }
  // Mirroring comes after the clipping and makes one direction from the other's clipped vectors.
  // Negation keeps the length, so the engine's limit still holds: a vertical 80 becomes 63, and
  // its mirror -63.
  if (c.mv_negate_enable) MV_dir_negate(&to[BW].level[0], &to[FW].level[0], c.mv_negate_dir);
}

void LowPassBand(const Ctx& c, uint32_t frame, const BandArg& band) {
  const scale::Target target = LumaView(c.lpf[frame], HalfHeightDim(c));
  const mc::RowRange rows = *QuotaBand(__func__, target.rows, band.quota, band.count);
  // Every band has more rows than it needs of the work plane.
  scale::Target work = LumaView(c.work[frame], c.work_dim);
  // Each band moves the start of the work plane to its own first row, so bands that run at the
  // same time do not overwrite each other. A band of rows 100 to 199 works from row 100 on.
  work.data = work.Row(rows.begin);
  scale::LowPassHalveHeight(LumaView(c.frame[frame], c.dim), work, target, rows);
}

// The blocks of the next frame are the ones that are searched backward.
const FrameBuf& SubpelImageOf(const Ctx& c, uint32_t frame) { return c.me[frame == NEXT ? BW : FW].subpel; }

}  // namespace

int LoadVectors_cmd(Ctx* c, void*) {
  LoadVectors(*c, c->mv_out, c->mv_in);
  return ZOX_OK;
}

int LoadVectors_x2_cmd(Ctx* c, void*) {
  if (c->has_mv_x2) LoadVectors(*c, c->mv_x2, c->mv_in_x2);
  return ZOX_OK;
}

int ClearInfo_cmd(Ctx* c, void*) {
  MvArrayBufClear(&c->info);
  MvArrayBufClear(&c->info_aux);
  return ZOX_OK;
}

int find_image_stats_cmd(Ctx* c, void* image_stats_arg) {
  const auto& arg = *static_cast<const ImageStatsArg*>(image_stats_arg);
  ZOD_find_image_stats_main(c, arg.frame_selector, arg.quota, arg.no_threads);
  return ZOX_OK;
}

int ReduceFrames_cmd(Ctx* c, void* band_arg) {
  const auto& band = *static_cast<const BandArg*>(band_arg);
  // Starting at PREV reduces both frames, starting at NEXT only the next one, for when the
  // previous frame's levels still stand from the last call.
  for (uint32_t frame = Index(band.rec); frame <= NEXT; ++frame) {
    SEBU_downscale_x2(&c->frame[frame], &c->dim, &c->mc_x2[frame], &c->mc_x2_dim, band.quota, band.count);
    if (c->me_enable) LowPassBand(*c, frame, band);
  }
  return ZOX_OK;
}

int downscale_x2_mc_quarter_cmd(Ctx* c, void* frame) {
  SEBU_downscale_x2(&c->mc_x2[Index(frame)], &c->mc_x2_dim, &c->mc_x4[Index(frame)], &c->mc_x4_dim, 0, 1);
  return ZOX_OK;
}

int SearchLevels_cmd(Ctx* c, void* frame) {
  const uint32_t f = Index(frame);
  const FrameBufDim half_height = HalfHeightDim(*c);
  // Reduces by 4 across but by 2 down, as lpf already has half the height: a 1920x1080 frame is
  // 1920x540 in lpf and 480x270 here, alignment aside.
  SEBU_downscale_x4x2_1(&c->lpf[f], &half_height, &c->x4[f], &c->x4_dim);
  // Takes the frame's work plane, which LowPassBand uses too, so this command must not overlap
  // with ReduceFrames_cmd on the same frame.
  SEBU_downscale_x4_ver1(&c->x4[f], &c->x4_dim, &c->x16[f], &c->x16_dim, &c->work[f], &c->work_dim);
  SEBU_lpf_half_3x3_quota(&c->x16[f], &c->x16_lpf[f], &c->x16_dim, kBinomial3x3, 0, 1);
  if (c->full_search_me) {
    SEBU_downscale_x2(&c->x4[f], &c->x4_dim, &c->x8[f], &c->x8_dim, 0, 1);
    SEBU_lpf_half_3x3_quota(&c->x8[f], &c->x8_lpf[f], &c->x8_dim, kBinomial3x3, 0, 1);
  }
  return ZOX_OK;
}

int calc_sub_pixel_shift_image_top_cmd(Ctx* c, void* frame) {
  // The planes of lpf are larger than the picture in them, so the kernel is given the half-height
  // size and not lpf_dim.
  const FrameBufDim dim = HalfHeightDim(*c);
  SEBU_calc_sub_pixel_shift_image_top(&c->lpf[Index(frame)], &SubpelImageOf(*c, Index(frame)), &dim, &c->me_ctrl);
  return ZOX_OK;
}

int calc_sub_pixel_shift_image_bottom_cmd(Ctx* c, void* frame) {
  const FrameBufDim dim = HalfHeightDim(*c);
  SEBU_calc_sub_pixel_shift_image_bottom(&c->lpf[Index(frame)], &SubpelImageOf(*c, Index(frame)), &dim, &c->me_ctrl);
  return ZOX_OK;
}

int RunMvr_cmd(Ctx* c, void* status) { return *static_cast<int*>(status) = RunMvr(*c); }

int RunSuperRes_cmd(Ctx* c, void*) { return RunSuperRes(*c); }

int CopyRefinedMV_cmd(Ctx* c, void* direction) {
  CopySet(c->mv_out[Index(direction)], c->mvr_mv[Index(direction)]);
  return ZOX_OK;
}

int TranslateMvrResults_cmd(Ctx* c, void* part) {
  // The first and the last kernel both get level 0 of info, so they run in turn on one worker;
  // different parts cover different rows.
  SEBU_TranslateMvrXchkInfo(&c->mvr_xchk2, &c->info.level[0], Index(part));
  SEBU_TranslateMvrSadResults(&c->mvr_results, &c->stats[PREV].level[0], &c->stats[NEXT].level[0], &c->sad_zero,
                              &c->sad_match[BW], Index(part));
  SEBU_TranslateMvrLargeSadResults(&c->mvr_results, &c->info.level[0], Index(part));
  return ZOX_OK;
}

int Refinement32x32Dir_cmd(Ctx* c, void* direction) {
  Refine32Direction(c->mv_out[Index(direction)].level[2], c->info.level[2],
                    {c->mc_x4[PREV], c->mc_x4[NEXT], c->mc_x4_dim}, *c->mc_config, Index(direction));
  return ZOX_OK;
}

int Refinement8x8_cmd(Ctx* c, void* band_arg) {
  const auto& band = *static_cast<const BandArg*>(band_arg);
  const mc::RowRange rows = Refine8Band(c->info.level[0].rows, band.quota, band.count);

  // Cleared once and ahead of the loop, because both directions share sad_zero; clearing inside it
  // would drop what the backward pass left. Only the band's own rows are touched.
  ClearField<sad_comps_t>(c->sad_zero, rows);
  for (const uint32_t direction : {BW, FW}) {
    // The backward direction searches the blocks of the next frame, so it takes that frame's
    // statistics, and the forward direction those of the previous one.
    const Refine8Fields fields = {.field8 = c->mv_out[direction].level[0],
                                  .field32 = c->mv_out[direction].level[2],
                                  .info8 = c->info.level[0],
                                  .info32 = c->info.level[2],
                                  .stats = c->stats[direction == BW ? NEXT : PREV].level[0],
                                  .sad_comps_zero = c->sad_zero,
                                  .sad_comps_match = c->sad_match[BW]};
    Refine8Rows(fields, Refine8Frames(*c), *c->mc_config, *static_cast<const Refine8Form*>(band.rec), direction, rows);
  }
  return ZOX_OK;
}

}  // namespace zod::algo::mv_post_proc::impl
