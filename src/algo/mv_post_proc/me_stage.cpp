// Motion estimation: corrects the incoming vectors in mv_out, or with full search finds them alone.
//
//   pictures | step                                                   | where
//   1/16     | gradients, box means                                   | caller
//   1/16     | low-resolution search; with full search also on 1/8    | first batch, in bands
//   1/4      | the SADs of the candidates for a dominant translation  | the same
//            | cross check, affine models, their global fields        | caller
//   1/4      | the best translation, if it beats the first field      | caller; negated for the forward direction
//   lpf      | seeds, block search around the global vector           | second batch, a lane for each direction
//
// As in the refinement, a step takes the fast memory that its vector kernel is entitled to, and leaves the data where
// they are.
#include <optional>

#include "algo/kernels/block_metrics.h"
#include "algo/kernels/mv_kernels.h"
#include "algo/motion/block_fields.h"
#include "algo/motion/block_search.h"
#include "algo/motion/dominant_motion.h"
#include "algo/motion/lowres_search.h"
#include "algo/motion/strong_sad.h"
#include "algo/motion/vector_cleanup.h"
#include "algo/mv_post_proc/pair.h"

namespace zod::algo::mv_post_proc::impl {
namespace {

// The frame whose blocks a direction searches, and the one in which it searches them.
constexpr uint32_t SourceOf(uint32_t direction) { return direction == BW ? NEXT : PREV; }
constexpr uint32_t TargetOf(uint32_t direction) { return direction == BW ? PREV : NEXT; }

// The backward direction has a low-resolution field in each pair, the forward one only if the
// controls ask for it. Without it the forward direction gets no gradients and no low-resolution
// search.
bool HasLowResField(const Ctx& c, uint32_t direction) { return direction == BW || c.me_ctrl.me_fw_lowres_en; }
// Where the forward direction has no models of its own, FitModels is skipped for it, and its first
// global field comes from the backward one in SettleDominantField.
bool HasModels(const Ctx& c, uint32_t direction) { return direction == BW || c.me_ctrl.me_fw_gme_en == 1; }

// Logs `message` in the name of the form, or of the parallel form's `step`.
int Refused(const PairFlow& flow, const Label& message, const char* step = "MeProcessing_task") {
  ZOX_LOG(ZOX_LOG_ERROR, message[flow.form], flow.form == Form::par ? step : "SEBU_MeProcessing");
  return ZOX_FAILED;
}

constexpr char kRequestFailure[] = "%s: VTCM Request failure...Aborting.\n";

// ---- Traces ----

void TraceControls(const PairFlow& flow) {
  const me_ctrl_t& ctrl = flow.c.me_ctrl;
  flow.trace("frme_global_lrme_en=%d\n", ctrl.frme_global_lrme_en);
  flow.trace("frme_similarity_thr_32=%d\n", ctrl.frme_similarity_thr_32);
  flow.trace("frme_max_number_of_sad_computations=%d\n", ctrl.frme_max_number_of_sad_computations);
}

const char* SuffixOf(const PairFlow& flow, uint32_t direction) {
  return flow.form == Form::par && direction == FW ? "_fw" : "";
}

void TraceModels(const PairFlow& flow, uint32_t direction) {
  for (int i = 0; i < kAffineModels; ++i) {
    const float* a = flow.c.me[direction].model[i].a;
    flow.trace("m_a%d%s: %f, %f, %f, %f, %f, %f\n", i, SuffixOf(flow, direction), a[0], a[1], a[2], a[3], a[4], a[5]);
  }
}

// The trace numbers models from 0 but ranges from 1: ranges[0] of "me_global" is logged as
// me_global1_refinement_srch_ht, and in the parallel form the forward direction adds _fw to that.
template <int kCount>
void TraceRanges(const PairFlow& flow, uint32_t direction, const char* field, const SearchRange (&ranges)[kCount]) {
  const char* suffix = SuffixOf(flow, direction);
  for (int i = 0; i < kCount; ++i) {
    flow.trace("%s%d_refinement_srch_ht%s=%d, %s%d_refinement_srch_wid%s=%d\n", field, i + 1, suffix, ranges[i].height,
               field, i + 1, suffix, ranges[i].width);
  }
}

// ---- The survey of the reduced pictures ----

// The buffers of the low-resolution search at one level.
struct SearchLevel {
  const FrameBufDim& dim;
  const FrameBuf* frames;
  uint8_t* const* means;
  int means_pitch;
  // These are pointers to members, not to data, so that one level description serves both
  // directions: the loops below apply them to the MeSide at hand.
  me_grad_t MeSide::*grad;
  Mv16ArrDesc_s MeSide::*mv;
  MeInfoArrDesc_s MeSide::*info;

  // This must run for a level before its bands are searched, since all bands read the means and
  // gradients of the whole picture.
  void Prepare(const Ctx& c) const {
    for (const uint32_t direction : {BW, FW}) {
      const uint32_t frame = SourceOf(direction);
      // The means are found for both frames even if the forward search is off. A backward search
      // reads NEXT as its source and PREV as its target, and the means of PREV are made in the
      // forward turn of this loop.
      calc_mean(frames[frame].luma, dim.width, dim.height, dim.stride, kMeBlock, means[frame], means_pitch);
      if (HasLowResField(c, direction)) calc_gradients(&frames[frame], &dim, &(c.me[direction].*grad));
    }
  }

  // Searches one band of the level in each direction that has a field. Source and target swap
  // between the directions, and the results go to the direction's own vectors and info.
  void Search(const Ctx& c, const BandArg& band) const {
    for (const uint32_t direction : {BW, FW}) {
      if (!HasLowResField(c, direction)) continue;
      const MeSide& side = c.me[direction];
      const uint32_t source = SourceOf(direction), target = TargetOf(direction);
      SearchLowRes({LumaView(frames[source], dim), means[source], means_pitch, &(side.*grad)},
                   {LumaView(frames[target], dim), means[target], means_pitch}, c.me_ctrl, side.*mv, side.*info,
                   band.quota, band.count);
    }
  }
};

SearchLevel LowResLevel(const Ctx& c) {
  return {c.x16_dim,         c.x16_lpf,          c.mean_x16,          kMeansPitchX16,
          &MeSide::grad_x16, &MeSide::lowres_mv, &MeSide::lowres_info};
}

SearchLevel PrePassLevel(const Ctx& c) {
  return {c.x8_dim, c.x8_lpf, c.mean_x8, kMeansPitchX8, &MeSide::grad_x8, &MeSide::prepass_mv, &MeSide::prepass_info};
}

// The candidates for the backward direction's dominant translation.
struct Translations {
  mv16_t_ list[kMaxTranslations];
  int count;
  uint32_t sads[zod::utils::kMaxWorkers + 1][kMaxTranslations];  // by quota: 0 has those of the whole picture
};

// The work of one band in the first batch. The three searches share the batch because none of them
// waits for the result of another band; the SADs go to the row of the band's quota, so that two
// workers do not add to the same counter.
int Survey_cmd(Ctx* c, void* band_arg) {
  const auto& band = *static_cast<const BandArg*>(band_arg);
  auto& translations = *static_cast<Translations*>(band.rec);
  if (c->me_ctrl.me_full_search_en) PrePassLevel(*c).Search(*c, band);
  LowResLevel(*c).Search(*c, band);
  CandidateSads(LumaView(c->x4[NEXT], c->x4_dim), LumaView(c->x4[PREV], c->x4_dim), translations.list,
                translations.count, c->me_ctrl, translations.sads[band.quota], band.quota, band.count);
  return ZOX_OK;
}

int Survey(PairFlow& flow, Translations& translations) {
  Ctx& c = flow.c;
  // The area is sized for all workers together and requested before anything is computed. It is
  // held until the function returns, which is after the batch has used the time it was taken for.
  const Block area = flow.block(flow.workers() * kDominantWorkArea, /*one_page=*/true);
  if (!area) return Refused(flow, kRequestFailure, "SEBU_find_dominant_global_motion_cross_correlation_BW_Parallel");

  if (c.me_ctrl.me_full_search_en) {
    PrePassLevel(c).Prepare(c);
    flow.lap({nullptr, "SEBU_calc_gradients: cycles=%u\n", "SEBU_calc_gradients: cycles=%u\n"});
    TraceControls(flow);
    // The search itself runs later, within the batch below, and has no time of its own. Its line
    // is still traced, with 0 cycles, at the place where the sequence of steps has it.
    flow.trace({nullptr, "SEBU_LowResSearch_ver1: cycles=%u\n", "SEBU_LowResSearch_ver1: cycles=%u\n"}, 0);
  }
  LowResLevel(c).Prepare(c);
  flow.lap({"calc_gradients: cycles=%u\n", "SEBU_calc_gradients: cycles=%u\n", "2 x calc_gradients: cycles=%u\n"});
  TraceControls(flow);

  // A list that overflows has said so, and still serves.
  const MeSide& backward = c.me[BW];
  // Widens the incoming backward vectors to 16 bits. The candidates are drawn from them here, and
  // the block search takes them up again as seeds, so codec_mv16 must stay as it is until then.
  MVtoMV16(&c.mv_out[BW].level[0], &backward.codec_mv16);
  // The list has to be complete before the batch, whose bands measure its candidates. The two
  // values of dominant_translation are read here before SettleDominantField sets them for this
  // pair.
  Find_Translational_Motion_Candidates(&backward.codec_mv16, translations.list, &translations.count, &c.me_ctrl,
                                       backward.dominant_translation[0], backward.dominant_translation[1]);
  flow.bands(Survey_cmd, flow.workers(), &translations);
  // Adds up the bands: with three workers, sads[0][i] becomes sads[1][i] + sads[2][i] +
  // sads[3][i]. The whole record was zeroed in Estimate, so a row that no band has filled adds
  // nothing.
  for (int quota = 1; quota <= flow.workers(); ++quota) {
    for (int i = 0; i < translations.count; ++i) translations.sads[0][i] += translations.sads[quota][i];
  }

  // The check compares the two fields with each other, so it needs both of them, finished in all
  // bands. Without a forward field it is left out and the backward info stays as the search wrote
  // it.
  if (c.me_ctrl.me_fw_lowres_en) {
    motion_vector_cross_check(&c.me[BW].lowres_mv, &c.me[FW].lowres_mv, &c.me[BW].lowres_info, &c.me_ctrl);
    motion_vector_cross_check(&c.me[FW].lowres_mv, &c.me[BW].lowres_mv, &c.me[FW].lowres_info, &c.me_ctrl);
  }
  flow.lap(
      {"LowResSearch_ver1: cycles=%u\n", "SEBU_LowResSearch_ver1: cycles=%u\n", "2 x LowResSearch_ver1: cycles=%u\n"});
  return ZOX_OK;
}

// ---- Global motion ----

void FitModels(PairFlow& flow, uint32_t direction) {
  Ctx& c = flow.c;
  MeSide& side = c.me[direction];
  // Fits three affine models to the low-resolution vectors and their info, so the cross check must
  // be over by now. The frame size passed is that of the full picture, not of the reduced one. The
  // two histograms are buffers of the direction itself.
  gme_ver3(&side.lowres_mv, &side.lowres_info, side.model[0].a, side.model[1].a, side.model[2].a, &side.lowres_pred,
           c.dim.height, c.dim.width, side.gme_hist2d, side.gme_hist64, &c.me_ctrl);
  flow.lap({"gme %u cycles\n", "SEBU_gme_ver3: %u cycles\n", "2 x gme_ver3: %u cycles\n"});
  TraceModels(flow, direction);

  for (int i = 0; i < kAffineModels; ++i) {
    compute_global_refinement_srch_range(side.model[i].a, &side.global_search[i].height, &side.global_search[i].width);
  }
  const char* ranges = "compute_global_refinement_srch_range: cycles=%u\n";
  flow.lap({ranges, ranges, "2 x compute_global_refinement_srch_range_bw: cycles=%u\n"});
  TraceRanges(flow, direction, "me_global", side.global_search);

  // Only the steps that judge the dominant fields read the second one, and nothing reads the third.
  const int fields = c.me_ctrl.me_priority3_bypass && c.me_ctrl.me_strong_sad_bypass ? 1 : 2;
  // With both bypasses set, this makes global_mv[0] alone; if either step is to run, global_mv[1]
  // is filled from the second model as well.
  for (int i = 0; i < fields; ++i) {
    gme_affine_mv_to_block_mv(side.model[i].a, &side.global_mv[i], c.dim.height, c.dim.width, &c.me_ctrl);
  }
  flow.lap({"gme_affine_mv_to_block_mv: cycles=%u\n", "SEBU_gme_affine_mv_to_block_mv: cycles=%u\n",
            "2 x gme_affine_mv_to_block_mv: cycles=%u\n"});
}

void FindQuarterMeans(PairFlow& flow) {
  const Ctx& c = flow.c;
  // Only the strong SAD test reads these means. They are kept by frame, not by direction, so one
  // pass over PREV and NEXT serves both directions.
  if (!c.me_ctrl.me_strong_sad_bypass) {
    for (const uint32_t frame : {PREV, NEXT}) {
      calc_mean(c.x4[frame].luma, c.x4_dim.width, c.x4_dim.height, c.x4_dim.stride, kMeBlock, c.mean_x4[frame],
                kMeansPitchX4);
    }
  }
  // The lap stands outside the condition, so the trace keeps its line when the means are left out.
  flow.lap({"calc_mean: cycles=%u\n", "SEBU_calc_mean_8x8: cycles=%u\n", "2 x calc_mean_8x8: cycles=%u\n"});
}

void SettleDominantField(PairFlow& flow, uint32_t direction, const Translations& translations) {
  Ctx& c = flow.c;
  MeSide& side = c.me[direction];
  // The backward direction has to be settled first, because the forward one is derived from its
  // field and its flag and measures nothing itself.
  if (direction == BW) {
    // The SAD of the first global field over the quarter pictures is the mark to beat: the
    // candidates' sums in sads[0] were taken on the same two pictures, so the numbers can be
    // compared.
    const uint32_t field_sad =
        FieldSad(LumaView(c.x4[NEXT], c.x4_dim), LumaView(c.x4[PREV], c.x4_dim), side.global_mv[0], c.me_ctrl);
    SEBU_find_dominant_global_motion_cross_correlation_BW(
        &c.x4_dim, &side.global_mv[0], &side.dominant1, translations.list, translations.sads[0], translations.count,
        &c.me_ctrl, &side.dominant_translation[0], &side.dominant_translation[1], field_sad);
    // The flag is set whether or not a translation has won. It is handed to the forward step below
    // and later becomes the mode of the block search.
    side.dominant_flag = 1;
  } else {
    SEBU_find_dominant_global_motion_cross_correlation_FW(&c.x4_dim, &c.me[BW].global_mv[0], &side.global_mv[0],
                                                          &side.dominant1, c.me[BW].dominant_flag, &side.dominant_flag);
  }
  const char* vector_forms = "SEBU_find_dominant_global_motion_ver2: cycles=%u\n";
  flow.lap({"find_dominant_global_motion: cycles=%u\n", vector_forms, vector_forms});
  TraceRanges(flow, direction, "me_dominant_global", side.dominant_search);
}

// Three steps that the fixed controls leave out. dominant1 is the first global field, with or without them.
int JudgeDominantFields(PairFlow& flow, uint32_t direction) {
  const Ctx& c = flow.c;
  const me_ctrl_t& ctrl = c.me_ctrl;
  const MeSide& side = c.me[direction];
  if (!ctrl.me_priority3_bypass) {
    find_global_motion_priority_3(&side.lowres_mv, side.dominant1, side.dominant2, &side.global_info, &ctrl);
  }
  flow.lap({"find_global_motion_priority_3: cycles=%u\n", "SEBU_find_global_motion_priority_3: cycles=%u\n",
            "2 x find_global_motion_priority_3: cycles=%u\n"});

  if (!ctrl.me_mvpp_bypass) motion_vector_post_processing(&side.lowres_mv, &side.lowres_info, &ctrl);
  flow.lap({"motion_vector_post_processing: cycles=%u\n", "SEBU_motion_vector_post_processing: cycles=%u\n",
            "2 x motion_vector_post_processing: cycles=%u\n"});

  // The parallel form asks for the area even when the test is bypassed, so there a refused request
  // fails the stage in either case.
  const bool takes_area = !ctrl.me_strong_sad_bypass || flow.form == Form::par;
  const Block area = takes_area ? flow.block(kStrongSadWorkArea, /*one_page=*/true) : Block();
  if (!area) return Refused(flow, {nullptr, kRequestFailure, "%s: VTCM Request failed! Aborting.\n"});
  if (!ctrl.me_strong_sad_bypass) {
    const uint32_t source = SourceOf(direction), target = TargetOf(direction);
    refine_globals_apply_strong_sad_test_ver1(&c.x4[source], &c.x4[target], &c.x4_dim, c.mean_x4[source],
                                              c.mean_x4[target], kMeansPitchX4, side.dominant1, side.dominant2, 0, 0, 0,
                                              0, &side.global_mv[0], &side.global_mv[1], &side.global_info, &ctrl);
  }
  flow.lap({"refine_globals_apply_strong_sad_test: cycles=%u\n",
            "SEBU_refine_globals_apply_strong_sad_test_ver3: cycles=%u\n",
            "2 x refine_globals_apply_strong_sad_test_ver3: cycles=%u\n"});
  return ZOX_OK;
}

// ---- The block search ----

struct DirectionArg {
  uint32_t direction;
  // A command receives just the context and one argument, so the form has to travel with the
  // direction.
  Form form;
};

// One lane of the second batch. It writes only to its own side and its own mv_out set and reads
// the pictures and controls that both lanes share, so the two directions need no order between
// them.
int SearchDirection_cmd(Ctx* c, void* direction_arg) {
  const auto [direction, form] = *static_cast<const DirectionArg*>(direction_arg);
  const MeSide& side = c->me[direction];
  const MvArrSetDesc_s& vectors = c->mv_out[direction];
  const FrameBufDim dim = HalfHeightDim(*c);

  if (direction == FW) MVtoMV16(&vectors.level[0], &side.codec_mv16);  // the survey has widened the others
  // The coarse seeds are derived from the widened vectors, so the forward conversion above must
  // come first.
  Find_32x32_mv(&side.codec_mv16, &side.codec_mv16_32x32);
  // The search runs on the full-size lpf pictures, described with half their height, which is why
  // half_height is set along with HalfHeightDim. The reference form works with a SAD budget of its
  // own, frme_sad_budget_vrt; the other forms share frme_sad_budget.
  SearchBlocksInTwoPasses({.source = &c->lpf[SourceOf(direction)],
                           .target = &c->lpf[TargetOf(direction)],
                           .dim = &dim,
                           .map = &side.subpel,
                           .out8 = &side.me_mv16,
                           .out32 = &side.me_mv16_32x32,
                           .in8 = &side.codec_mv16,
                           .seed32 = &side.codec_mv16_32x32,
                           .ctrl = &c->me_ctrl,
                           .mode = side.dominant_flag,
                           .budget = form == Form::ref ? c->me_ctrl.frme_sad_budget_vrt : c->me_ctrl.frme_sad_budget,
                           .half_height = true,
                           .global = &side.global_mv[0],
                           .lowres = &side.lowres_mv,
                           .lowres_info = &side.lowres_info,
                           .prepass = &side.prepass_mv});
  if (form != Form::par) {
    assertMV(&side.me_mv16);
    assertMV(&side.me_mv16_32x32);
  }
  // The results replace the incoming vectors, which have been read for the last time by now. The
  // block vectors go to level 0 and the 32x32 vectors to level 2; level 1 is not written here.
  MV16toMV(&side.me_mv16, &vectors.level[0]);
  MV16toMV(&side.me_mv16_32x32, &vectors.level[2]);
  return ZOX_OK;
}

int SearchBothDirections(PairFlow& flow) {
  std::optional<Block> areas[4];  // in the parallel form, one for each pass of each direction
  // The parallel form needs 2 directions x 2 passes = 4 areas at once, the others a single one.
  // All are obtained before the batch starts, so a refusal leaves mv_out untouched.
  for (int i = 0; i < (flow.form == Form::par ? 4 : 1); ++i) {
    if (!areas[i].emplace(flow.block(kBlockSearchWorkArea, /*one_page=*/false))) {
      return Refused(flow, "%s Error: Heap allocation faild!Aborting...\n");
    }
  }
  // The lanes get pointers into this local array, so it has to outlive the batch.
  DirectionArg directions[] = {{BW, flow.form}, {FW, flow.form}};
  flow.batch({{0, SearchDirection_cmd, &directions[0]}, {1, SearchDirection_cmd, &directions[1]}});

  // The pyramid has made the texture maps; the seeds and the narrowing count as part of the search.
  flow.trace({"calc_sub_pixel_shift_image: cycles=%u\n", "SEBU_calc_sub_pixel_shift_image: cycles=%u\n", nullptr}, 0);
  flow.trace({"Find_32x32_mv: cycles=%u\n", "SEBU_Find_32x32_mv16: cycles=%u\n", "2 x Find_32x32_mv: cycles=%u\n"}, 0);
  LapFused(flow, {{"full_res_motion_estimation_DRUSKGME_3: cycles=%u\n",
                   "SEBU_full_res_motion_estimation_DRUSKGME_3: cycles=%u\n",
                   "2 x full_res_motion_estimation_DRUSKGME_3: cycles=%u\n"},
                  ParOnly("4 x SEBU_MV16toMV: cycles=%u\n")});
  return ZOX_OK;
}

// Only the last step writes mv_out, and only when nothing can fail any more.
int Estimate(PairFlow& flow) {
  flow.cycles();
  // Zeroing is needed here, because Survey adds the bands' sums onto row 0.
  Translations translations = {};
  if (const int status = Survey(flow, translations)) return status;
  for (const uint32_t direction : {BW, FW}) {
    if (HasModels(flow.c, direction)) FitModels(flow, direction);
  }
  FindQuarterMeans(flow);
  // The quarter means and the backward models must be ready at this point. The loop takes the
  // backward direction first, as the forward one depends on it.
  for (const uint32_t direction : {BW, FW}) {
    SettleDominantField(flow, direction, translations);
    if (const int status = JudgeDominantFields(flow, direction)) return status;
  }
  return SearchBothDirections(flow);
}

}  // namespace

// If the estimate fails, mv_out still has the vectors that came in, and the block median filter is
// run for both directions instead of the search. The failure is returned all the same, so the
// caller learns of it.
int MeStage(PairFlow& flow) {
  const int status = Estimate(flow);
  if (status != ZOX_OK) {
    for (const uint32_t direction : {BW, FW}) load_mvecs_block_median_filter(flow.c, direction);
  }
  return status;
}

}  // namespace zod::algo::mv_post_proc::impl
