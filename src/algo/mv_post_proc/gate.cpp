/*
 * Decides how far a frame pair is interpolated, from the statistics of its vectors and from a
 * scene classifier, and works that decision into the factor of the global fallback. Classification
 * comes first, then RunGate sets sf_factor, sf_skip and the hold, and once gfb is known the two
 * Post steps change its factor. The previous factor, the frame counter and the armed flag carry
 * over from pair to pair, so each step has to run once per pair and in this order.
 */
#include "algo/mv_post_proc/gate.h"

#include "algo/core/frame_buf.h"
#include "zox/os/log.h"

namespace zod::algo::mv_post_proc::impl {
namespace {

using Ctx = zod_mv_post_proc_ctx_t;

bool SceneFallbackEnabled(const Ctx& c) { return c.mc_config->interp.SCENE_FB_EN != 0; }

uint32_t MeasureInterpFactor(const Ctx& c) {
  const SmartFallbackConfig& smart = c.mc_config->smart;
  uint32_t reliable = 0, moving = 0, magnitude = 0;
  smart_fallback_compute_mv_stats(&c.mv_out[BW].level[0], &c.mv_out[FW].level[0], &smart, kSmartFallbackAllRows,
                                  &reliable, &moving, &magnitude);
  return smart_fallback_compute_interp_factor(&smart, reliable, moving, magnitude, c.dim.width, c.dim.height);
}

void SmartFallback(Ctx& c) {
  const SmartFallbackConfig& smart = c.mc_config->smart;
  c.sf_transition = c.sf_skip = c.sf_defer_scene = false;
  // Counts as full interpolation before, so a first pair, or one without the smart fallback,
  // cannot pass for the end of a run of repeats.
  if (c.first_frame || !smart.SMART_FB_EN) c.sf_prev_factor = kFullInterpolation;

  if (SceneFallbackEnabled(c) && (c.scene_change || c.scene_hold)) {
    // A scene change also skips the pair, a mere hold does not. The return leaves sf_prev_factor
    // alone, so the next pair is compared with the last factor that was measured.
    c.sf_factor = 0;
    c.sf_skip = c.scene_change;
    return;
  }
  if (!smart.SMART_FB_EN) return;

  // With full search there are no vectors yet to judge.
  const uint32_t factor = c.full_search_me ? kFullInterpolation : MeasureInterpFactor(c);
  c.sf_factor = factor;
  c.sf_skip = factor == 0;
  c.sf_transition = factor != 0 && c.sf_prev_factor == 0;
  // Keeps the measured factor, before the transition below sets sf_factor to 0. With factors 0, 7,
  // 7 only the first 7 is a transition; storing the forced 0 would make the second one a
  // transition too.
  c.sf_prev_factor = factor;

  // The pair that ends a run of repeats is repeated too: by the scene fallback if there is one, else as skipped.
  if (c.sf_transition && smart.SMART_FB_EN_TRANSITION_FRAME) {
    c.sf_factor = 0;
    c.sf_defer_scene = SceneFallbackEnabled(c);
    c.sf_skip = !c.sf_defer_scene;
  }
}

}  // namespace

void PreSceneFallback(Ctx& c) {
  if (!SceneFallbackEnabled(c)) return;
  if (c.first_frame) {
    ZOX_LOG(ZOX_LOG_LOW, "PreSceneFallback...\n");
    c.scene_change = c.scene_fb_active = false;
    c.scene_fb_frame_counter = 0;
    c.scene_classify_armed = true;
  }
  RunSceneClassification(c);
}

void RunSceneClassification(Ctx& c) {
  if (!SceneFallbackEnabled(c)) return;
  c.scene_classified_now = c.scene_classify_armed;
  if (!c.scene_classify_armed) return;

  // Starts at 0, so that without a classifier the answer is no scene change.
  uint8_t answer = 0;
  if (c.scene != nullptr &&
      zod_scene_detect_process(c.scene, c.frame[NEXT].luma, FrameBufGetSize(&c.dim), &answer) != ZOX_OK) {
    ZOX_ERROR("%s: Error executing scene detect network\n");
  }
  c.scene_change = answer == 1;
  ZOX_LOG(ZOX_LOG_LOW, "scene_nn_classification: %u\n", c.scene_change);
  c.scene_classify_armed = false;

  if (c.scene_change) {
    ++c.scene_fb_frame_counter;
    c.scene_fb_active = false;
  } else if (c.scene_fb_active) {
    c.scene_hold = c.scene_gfb_reset = true;
    c.scene_fb_active = false;
  }
}

void SceneFallback(Ctx& c) {
  c.scene_hold = c.scene_gfb_reset = false;
  if (!SceneFallbackEnabled(c)) return;
  ZOX_LOG(ZOX_LOG_LOW, "scene_fb_frame_number: %d\n", c.frame_seq_no);
  ZOX_LOG(ZOX_LOG_LOW, "scene_fb_frame_counter: %u\n", c.scene_fb_frame_counter);
  if (c.scene_classify_armed) return;

  if (c.scene_fb_frame_counter == 0) {
    c.scene_hold = c.scene_fb_active;
  } else if (++c.scene_fb_frame_counter >= c.mc_config->interp.SCENE_FB_FRAME_COUNTER) {
    c.scene_fb_frame_counter = 0;
    c.scene_classify_armed = c.scene_fb_active = true;
  }
}

void RunGate(Ctx& c) {
  // What a classification has asked for stands until the steps behind the global fallback, and that itself, have seen
  // it.
  const bool hold_due = SceneFallbackEnabled(c) && c.scene_hold;
  const bool reset_due = SceneFallbackEnabled(c) && c.scene_gfb_reset;
  // Clears both flags at its start, which is why they are read out before the call.
  SceneFallback(c);
  c.scene_hold |= hold_due;
  c.scene_gfb_reset = reset_due;
  SmartFallback(c);
}

void PostSmartFallback(Ctx& c) {
  if (!c.mc_config->smart.SMART_FB_EN) return;
  c.gfb.factor = smart_fallback_update_gfb_factor(c.gfb.factor, static_cast<uint8_t>(c.sf_factor), c.sf_skip);
}

void PostSceneFallback(Ctx& c) {
  if (!SceneFallbackEnabled(c)) return;
  const bool unannounced_cut = c.gfb.type == GlobalFallbackType::kSceneChange && !c.scene_change;
  const bool look_again = unannounced_cut || c.sf_transition;
  if (look_again || c.scene_hold || c.sf_defer_scene) c.gfb.factor = kFullFallback;
  if (!look_again) return;

  c.scene_fb_active = false;
  if (c.scene_classified_now) return;
  c.scene_classify_armed = true;
  ZOX_LOG(ZOX_LOG_LOW, "RUNNING SCENE FALLBACK() AGAIN BC OF SCENE CHANGE %d or SMARTFBK TRANSITION %d\n", c.gfb.type,
          c.sf_transition);
  // With the classification just armed, this call only logs and clears scene_hold and
  // scene_gfb_reset. The hold has already gone into the factor above.
  SceneFallback(c);
}

}  // namespace zod::algo::mv_post_proc::impl
