// The thresholds, weights and switches of motion estimation. They are constants of the system, but for the last two.
// Callers of the exported kernels know the words by their order: keep it. Distances are |dx| + |dy|.
#pragma once

#include <cstdint>

struct me_ctrl_t {
  // Low-resolution search; lk is its Lucas-Kanade variant.
  int32_t me_lk_penalty_strong = 40;  // weights of the two classes of neighbours
  int32_t me_lk_penalty_weak = 20;
  int32_t me_lowres_spread_thr = 4;    // a reliable match has a candidate spread below this,
  int32_t me_lowres_sad_ratio = 4;     // a SAD below this many eighths of its self-similarity,
  int32_t me_lowres_texture_thr = 33;  // and a self-similarity above 8 times this
  int32_t me_lk_spread_thr = 6;
  int32_t me_lowres_corner_thr = 2;  // a corner has a response of 4 times this
  int32_t me_lowres_corner_k = 26;   // weight of the trace in that response, in 1/256
  int32_t me_lowres_clamp_en = 1;
  int32_t me_cross_check_thr = 6;   // two vectors cancel when their sum is shorter
  int32_t me_fw_lowres_en = 1;      // search forward too, and cross-check
  int32_t me_fw_gme_en = 0;         // exactly 1: fit forward models too
  int32_t me_lowres_clamp_x = 127;  // vectors stay within +-(this - 2)
  int32_t me_lowres_clamp_y = 63;

  // Global motion: fitting affine models.
  int32_t me_gme_rel_err_ratio = 255;  // a block fits when its prediction exceeds this times its error
  int32_t me_gme_conv_thr = 3;         // mean inlier error at which refitting stops
  int32_t me_gme_max_iter = 20;
  int32_t me_gme_hist_filter_en = 1;  // pre-filter the inliers by a vector histogram
  int32_t me_gme_min_support = 4;     // blocks that a model must explain

  // Choosing the dominant one of the global fields.
  int32_t me_dominant_texture_thr = 8;       // a block votes with a texture above 64 times this
  int32_t me_dominant_reorder_en = 1;        // 0: the first global field is always the dominant one
  int32_t me_dominant_sad_ratio = 4;         // and a SAD below this many eighths of its texture
  int32_t me_dominant_border_weight_en = 1;  // votes near the border count twice
  int32_t me_dominant_confidence_thr = 196;  // share of the votes, in 1/256

  // Letting the second dominant field win locally, and smoothing the vectors (mvpp).
  int32_t me_priority3_en = 1;
  int32_t me_priority3_mv_thr = 14;     // distance below which a neighbour matches a field
  int32_t me_priority3_ratio = 4;       // the second wins with this many times the first's matches
  int32_t me_priority3_min_count = 29;  // and more than this many of 49
  int32_t me_mvpp_min_consistent = 1;   // a consistent vector has more close neighbours
  int32_t me_mvpp_mv_thr = 5;           // distance below which two vectors are close
  int32_t me_mvpp_min_support = 2;      // a replacement has more supporters

  // The strong SAD test of the dominant vectors.
  int32_t me_strong_texture_thr = 5;  // mean absolute deviation of a textured block
  int32_t me_strong_sad_ratio = 6;    // in eighths of the better neighbour's SAD
  int32_t me_strong_sad_en = 1;       // 0: all are trusted

  // Full-resolution search (frme) and what it is fed with.
  int32_t frme_global_lrme_en = 0;  // the low-resolution vector is the first candidate
  int32_t frme_lrme_early_accept_en = 1;
  int32_t me_texture_dist2_en = 1;  // the sub-pixel image also looks 2 pixels away
  int32_t frme_global_early_accept_en = 1;
  int32_t frme_diff_var_scale = 3;  // pixel threshold, in quarters of the block's deviation,
  int32_t frme_diff_thr_min = 1;    // held between this and the next
  int32_t frme_diff_thr_max = 25;
  int32_t frme_similarity_thr_32 = 52;  // accept at once with fewer pixels above it
  int32_t me_gme_blk_mv_clamp_x = 29;   // limits of the affine block vectors
  int32_t me_gme_blk_mv_clamp_y = 13;
  int32_t me_gme_blk_mv_clamp_en = 1;
  int32_t frme_smooth_weight_ref = 32;                 // smoothness term of the seed
  int32_t frme_smooth_weight_cand = 32;                // and of a searched candidate
  int32_t frme_max_number_of_sad_computations = 2040;  // only traced
  int32_t frme_sad_budget = 2040;                      // candidate searches in one pass
  int32_t frme_sad_budget_vrt = 2040;                  // the same in the reference 16x32 search

  // Steps that are left out when non-zero.
  int32_t me_mvpp_bypass = 1;
  int32_t me_priority3_bypass = 1;
  int32_t me_strong_sad_bypass = 1;

  // The 16x32 search on the half-height frames.
  int32_t frme_diff_var_scale_vrt = 2;  // in eighths of the block's deviation
  int32_t frme_diff_thr_max_vrt = 25;
  int32_t frme_diff_thr_min_vrt = 1;
  int32_t frme_similarity_thr_16 = 18;

  // The dominant translation, by cross correlation.
  int32_t me_xcorr_diff_clip = 16;        // of each pixel difference
  int32_t me_xcorr_far_penalty = 32;      // in 1/64 of the area,
  int32_t me_xcorr_near_dist = 2;         // beyond this distance from the last translation
  int32_t me_xcorr_neighbourhood_en = 0;  // also try the 5x5 around the last translation

  // From the use case.
  int32_t me_full_search_en = 0;  // no incoming vectors: search from the 1/8 level up
  int32_t me_lowres_cand_en = 0;  // the low-resolution field gives a full-resolution candidate
};
static_assert(sizeof(me_ctrl_t) == 63 * sizeof(int32_t));
