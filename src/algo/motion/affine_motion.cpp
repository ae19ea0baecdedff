/*
 * Fits up to three affine models to a field of motion vectors and turns a model back into a field
 * of global vectors. FitAffine marks the blocks that take part, then runs one ModelSearch after
 * another: each alternates a least squares fit over its inliers with a new choice of inliers, and
 * at last withdraws the blocks that it explains. The searches share nothing but two bits in each
 * block's info word, kMeUnexplained and kMeInlier, so their order matters and the info field is
 * changed by the call. Models with enough support are ranked and copied out at the end.
 */
#include "algo/motion/affine_motion.h"

#include <algorithm>
#include <cmath>

#include "algo/kernels/word_fields.h"

namespace zod::algo {
namespace {

constexpr int kLowResCell = 64;  // pixels of the frame for each entry of a field
constexpr int kGlobalCell = 32;
constexpr int kModelSearches = 5;
constexpr int kExplainedBelow = 5;  // distance of a vector from its prediction

// ---- What a model predicts ----

SEBU_INLINE float CellCentre(int index, int cell, int frame_side) {
  // The origin is the middle of the frame: in a frame 1920 wide, entry 0 of cells of 64 lies at 0
  // + 32 - 960 = -928.
  return static_cast<float>(index * cell + cell / 2 - frame_side / 2);
}

// Rounds down, and keeps within 16 bits whatever a steep model gives.
SEBU_INLINE int Floor16(float value) {
  // A NaN fails this comparison and becomes -32768. With both limits applied, the cast below is
  // defined for any input.
  const float raised = value > INT16_MIN ? value : INT16_MIN;
  const float held = raised < INT16_MAX ? raised : INT16_MAX;
  const int whole = static_cast<int>(held);
  // The cast cuts towards zero, so a negative fraction needs one less: -2.5 gives -2, which is
  // greater than -2.5, and so -3.
  return whole - (static_cast<float>(whole) > held);
}

// How far a model moves a point, in pixels of the frame: the place it is sent to, minus the place
// itself.
struct Displacement {
  float x, y;
};

// The models hold y first, so a[0] to a[2] give the new y and a[3] to a[5] the new x. Float sums
// depend on their grouping: other brackets could change the last bits and, once rounded down, the
// vector.
SEBU_INLINE Displacement DisplacementAt(const float a[6], FrameSize frame, int cell, int row, int col) {
  const float y = CellCentre(row, cell, frame.height), x = CellCentre(col, cell, frame.width);
  return {(a[5] + (a[3] * y + a[4] * x)) - x, (a[2] + (a[0] * y + a[1] * x)) - y};
}

// The identity with the vector as its constant terms, so that every point moves by v.
AffineModel Translation(mv16_t_ v) { return {{1, 0, static_cast<float>(v.y), 0, 1, static_cast<float>(v.x)}}; }

// ---- Least squares ----

// Sums over the inliers, with their rows r and columns c. They are integers, so that blocks on a line are seen as such.
struct Moments {
  // Sums for one component of the vectors: of its values, and of their products with the row and
  // with the column.
  struct Component {
    int64_t v, rv, cv;
  };

  // The products are formed in int before they are added, which holds for rows and columns up to
  // 46340.
  void Add(int row, int col, mv16_t_ vector) {
    ++n;
    r += row;
    c += col;
    rr += row * row;
    rc += row * col;
    cc += col * col;
    x = {x.v + vector.x, x.rv + row * vector.x, x.cv + col * vector.x};
    y = {y.v + vector.y, y.rv + row * vector.y, y.cv + col * vector.y};
  }

  // Add only accumulates, so a Moments has to start from `= {}`.
  int64_t n, r, c, rr, rc, cc;
  Component x, y;
};

// The model whose vectors are nearest to the inliers'; `otherwise` when these lie on a line.
AffineModel SolveAffine(const Moments& m, FrameSize frame, const AffineModel& otherwise) {
  // Variances and covariance of the positions, each times n squared. Without a division they stay
  // exact.
  const int64_t rr = m.n * m.rr - m.r * m.r, rc = m.n * m.rc - m.r * m.c, cc = m.n * m.cc - m.c * m.c;
  // The products can outgrow 64 bits. Being exact, the difference is 0 just when the blocks lie on
  // one line or are a single one: (0,0), (1,1), (2,2) give 6 for all three terms, and 36 - 36 = 0.
  // In floating point a tiny remainder could pass for a real determinant.
  const double determinant = static_cast<double>(__int128{rr} * cc - __int128{rc} * rc);
  if (determinant == 0) return otherwise;

  const double n = static_cast<double>(m.n);
  // The inliers' mean position, in pixels from the frame's centre as the models need it.
  const double mean_y = kLowResCell * m.r / n + CellCentre(0, kLowResCell, frame.height);
  const double mean_x = kLowResCell * m.c / n + CellCentre(0, kLowResCell, frame.width);
  AffineModel model;
  // Fits a plane to one component. The model starts as the identity and the vectors are
  // displacements, so the slopes are added to it, while the constant is set such that the plane
  // passes through the mean vector at the mean position. Dividing by kLowResCell turns a slope per
  // entry into one per pixel.
  const auto add_plane = [&](const Moments::Component& sums, float* a) {
    const double rv = m.n * sums.rv - m.r * sums.v, cv = m.n * sums.cv - m.c * sums.v;
    const double per_y = (rv * cc - cv * rc) / determinant / kLowResCell;
    const double per_x = (cv * rr - rv * rc) / determinant / kLowResCell;
    a[0] = static_cast<float>(a[0] + per_y);
    a[1] = static_cast<float>(a[1] + per_x);
    a[2] = static_cast<float>(sums.v / n - per_y * mean_y - per_x * mean_x);
  };
  add_plane(m.y, model.a);
  add_plane(m.x, model.a + 3);
  return model;
}

// ---- The search for one model ----

class ModelSearch {
 public:
  // Keeps references only: the fit and its control block must outlive the search.
  explicit ModelSearch(const AffineFit& fit) : fit_(fit), ctrl_(fit.ctrl) {}

  // Fits a model to the inliers, and again to the blocks that it suits best, until it is good enough.
  AffineModel Run() {
    // The histogram filter runs once, before the first fit, as later passes choose their inliers
    // by the model instead.
    if (ctrl_.me_gme_hist_filter_en == 1) KeepCommonestVectors();
    for (int pass = 0;; ++pass) {
      // The fit must come before ErrorLimit, which needs both the new model and the number of
      // inliers. As the pass is compared after the fit, me_gme_max_iter = 0 still gives one fit.
      const int mean_error = FitInliers();
      if (mean_error < ctrl_.me_gme_conv_thr || pass >= ctrl_.me_gme_max_iter) break;
      if (!ChooseInliers(ErrorLimit())) break;  // every further pass would give the same
    }
    return model_;
  }

  // Takes the blocks that the model explains out of the game, and counts them. The others are the next one's inliers.
  int RemoveExplained() const {
    // To be called after Run, whose model it tests on all unexplained blocks, inliers or not. It
    // sets or clears both bits together, so a block that this search had rejected is an inlier
    // again for the next.
    int explained = 0;
    ForEach(kMeUnexplained, [&](int row, int col, mv16_t_ vector, me_info_t& word) {
      const mv16_t_ predicted = Predict(row, col);
      if (fit_.pred != nullptr) fit_.pred->at<mv16_t_>(row, col) = predicted;
      const bool fits = Fits(predicted, vector, kExplainedBelow);
      SetBits(word, kMeUnexplained | kMeInlier, !fits);
      explained += fits;
    });
    return explained;
  }

 private:
  static constexpr int kBins = 32;  // of the vector histogram, each way

  // Visits the blocks whose word has `bit`. A visitor may change the word that it is handed, and
  // several do, but none touches another block's.
  template <class Visit>
  void ForEach(me_info_t bit, Visit visit) const {
    for (int row = 0; row < fit_.info.rows; ++row) {
      me_info_t* words = fit_.info.row<me_info_t>(row);
      const mv16_t_* vectors = fit_.mv.row<mv16_t_>(row);
      ForEachUnusual(words, fit_.info.cols, bit, 0, [&](int col) { visit(row, col, vectors[col], words[col]); });
    }
  }

  mv16_t_ Predict(int row, int col) const {
    const Displacement d = DisplacementAt(model_.a, fit_.frame, kLowResCell, row, col);
    return Mv16(Floor16(d.x), Floor16(d.y));
  }

  // Lets a long vector miss by more than a short one: with a ratio of 8, a length of 100 allows an
  // error of 12 (96) but not of 13 (104). The product is taken in 64 bits.
  bool IsSmallBeside(mv16_t_ predicted, int error) const {
    return Length(predicted) > int64_t{ctrl_.me_gme_rel_err_ratio} * error;
  }

  bool Fits(mv16_t_ predicted, mv16_t_ vector, int error_limit) const {
    const int error = Distance(predicted, vector);
    return error < error_limit || IsSmallBeside(predicted, error);
  }

  // Bins are 8 pixels wide with zero at the start of bin 16: -1 falls into bin 15 and 7 into bin
  // 16. What lies beyond the range collects in the outer bins, as 200 does: 25 + 16 = 41 becomes
  // 31.
  static int BinOf(int component) { return std::clamp((component >> 3) + kBins / 2, 0, kBins - 1); }

  // When more than a quarter of the inliers fall into 3x3 bins of 8 pixels, only those remain.
  void KeepCommonestVectors() const {
    const mc::Plane<uint16_t> bins = {fit_.vector_histogram, kVectorHistogramPitch, kBins, kBins};
    std::fill_n(bins.data, kVectorHistogramSize, 0);
    int inliers = 0;
    ForEach(kMeInlier, [&](int, int, mv16_t_ vector, me_info_t&) {
      ++bins.At(BinOf(vector.y), BinOf(vector.x));
      ++inliers;
    });

    // Peaks are sought in bins 1 to 30 only, so that the 3x3 window around one stays inside; the
    // windows still cover the outer bins.
    int most = 0, peak_x = 0, peak_y = 0;
    for (int y = 1; y < kBins - 1; ++y) {
      uint16_t columns[kBins];
      for (int x = 0; x < kBins; ++x) columns[x] = bins.At(y - 1, x) + bins.At(y, x) + bins.At(y + 1, x);
      for (int x = 1; x < kBins - 1; ++x) {
        const int sum = columns[x - 1] + columns[x] + columns[x + 1];
        // Of equal sums the first stays, the upper and then the left.
        if (sum <= most) continue;
        most = sum;
        peak_x = x;
        peak_y = y;
      }
    }
    // Without a clear peak all inliers stay. Of 103 inliers, 25 are not enough and 26 are. With no
    // inliers at all it ends here too.
    if (most <= inliers / 4) return;
    ForEach(kMeInlier, [&](int, int, mv16_t_ vector, me_info_t& word) {
      SetBits(word, kMeInlier, std::abs(BinOf(vector.x) - peak_x) <= 1 && std::abs(BinOf(vector.y) - peak_y) <= 1);
    });
  }

  // Returns the inliers' mean error. A translation that is close, and no worse than the affine model, takes its place.
  int FitInliers() {
    constexpr int kCloseError = 2;
    Moments moments = {};
    ForEach(kMeInlier, [&](int row, int col, mv16_t_ vector, me_info_t&) { moments.Add(row, col, vector); });
    inliers_ = static_cast<int>(moments.n);
    model_ = {};
    // Without inliers the model is the identity and the error 0.
    if (inliers_ == 0) return 0;

    const mv16_t_ mean = Mv16(static_cast<int>(moments.x.v / inliers_), static_cast<int>(moments.y.v / inliers_));
    model_ = SolveAffine(moments, fit_.frame, Translation(mean));
    // Both errors are measured on whole-pixel vectors, since that is how predictions are used
    // later.
    int64_t affine_error = 0, translation_error = 0;
    ForEach(kMeInlier, [&](int row, int col, mv16_t_ vector, me_info_t&) {
      affine_error += Distance(Predict(row, col), vector);
      translation_error += Distance(mean, vector);
    });
    affine_error /= inliers_;
    translation_error /= inliers_;
    // The means are whole numbers by now. Affine 2 against translation 2 gives the translation,
    // but affine 3 against translation 1 keeps the affine model, because its own error is above
    // the limit.
    if (affine_error > kCloseError || translation_error > affine_error) return static_cast<int>(affine_error);
    model_ = Translation(mean);
    return static_cast<int>(translation_error);
  }

  // The error that three quarters as many blocks as there are inliers do not exceed.
  int ErrorLimit() const {
    // The last bin gathers all errors from 63 up, and the search below stops before bin 62, so 62
    // is the answer when the nearer blocks are too few.
    constexpr int kLargest = kErrorHistogramSize - 2;
    uint16_t* bins = fit_.error_histogram;
    std::fill_n(bins, kErrorHistogramSize, 0);
    ForEach(kMeUnexplained, [&](int row, int col, mv16_t_ vector, me_info_t&) {
      const mv16_t_ predicted = Predict(row, col);
      const int error = Distance(predicted, vector);
      ++bins[std::min(error, kErrorHistogramSize - 1)];
      if (error != 0 && IsSmallBeside(predicted, error)) ++bins[0];
    });
    // For 8 inliers 6 blocks are wanted. If bins 0 to 3 hold 1, 2, 1 and 4, the rest goes 5, 3, 2,
    // -2 and the limit is 3. It is at least 1, as Fits asks for an error below it and 0 would
    // admit nothing by distance.
    int wanted = inliers_ > 3 ? 3 * inliers_ / 4 : inliers_;
    for (int error = 0; error < kLargest; ++error) {
      wanted -= bins[error];
      if (wanted <= 0) return std::max(error, 1);
    }
    return kLargest;
  }

  // Returns whether any block has changed sides.
  bool ChooseInliers(int error_limit) const {
    // The choice is made among all unexplained blocks, so one dropped in an earlier pass can come
    // back.
    bool changed = false;
    ForEach(kMeUnexplained, [&](int row, int col, mv16_t_ vector, me_info_t& word) {
      const me_info_t before = word;
      SetBits(word, kMeInlier, Fits(Predict(row, col), vector, error_limit));
      changed |= word != before;
    });
    return changed;
  }

  const AffineFit& fit_;
  const me_ctrl_t& ctrl_;
  // Holds the identity until the first fit; Predict reads it, so every fit changes what the other
  // methods see.
  AffineModel model_;
  int inliers_ = 0;
};

// Returns how many blocks take part.
int MarkBlocks(const AffineFit& fit) {
  int marked = 0;
  for (int row = 0; row < fit.info.rows; ++row) {
    for (int col = 0; col < fit.info.cols; ++col) {
      me_info_t& word = fit.info.at<me_info_t>(row, col);
      // With me_fw_lowres_en only blocks with kMeBothWays take part. The others have both bits
      // cleared, so marks left from an earlier call do not count.
      const bool takes_part = !fit.ctrl.me_fw_lowres_en || (word & kMeBothWays) != 0;
      SetBits(word, kMeUnexplained | kMeInlier, takes_part);
      marked += takes_part;
    }
  }
  return marked;
}

// Global fields count in steps of four pixels. Adding 2 before the division rounds to the nearest:
// 5.9 gives 7.9 / 4, so 1, and 6 gives 2.
SEBU_INLINE mv16_t_ GlobalVector(const float model[6], FrameSize frame, int row, int col) {
  const Displacement d = DisplacementAt(model, frame, kGlobalCell, row, col);
  return Mv16(Floor16((d.x + 2) * 0.25f), Floor16((d.y + 2) * 0.25f));
}

}  // namespace

void FitAffine(const AffineFit& fit, float* first, float* second, float* third) {
  AffineModel ranked[kAffineModels];
  int supports[kAffineModels] = {};  // they stay where they are when a model moves down
  int unexplained = MarkBlocks(fit);
  // Two blocks or fewer cannot fix an affine model, so nothing is searched and all three outputs
  // get the identity.
  const int searches = unexplained > 2 ? kModelSearches : 0;
  for (int i = 0; i < searches && unexplained > 0; ++i) {
    ModelSearch search(fit);
    const AffineModel model = search.Run();
    const int support = search.RemoveExplained();
    // A model with too little support is not ranked, but its blocks are gone all the same, and the
    // next search works on what is left.
    unexplained -= support;
    if (support < fit.ctrl.me_gme_min_support) continue;
    for (int place = 0; place < kAffineModels; ++place) {
      if (support <= supports[place]) continue;
      std::copy_backward(ranked + place, ranked + kAffineModels - 1, ranked + kAffineModels);
      ranked[place] = model;
      supports[place] = support;
      break;
    }
  }
  float* const outputs[] = {first, second, third};
  for (int place = 0; place < kAffineModels; ++place) std::copy_n(ranked[place].a, 6, outputs[place]);
}

mv16_t_ GlobalVectorOf(const float model[6], FrameSize frame, int row, int col) {
  return GlobalVector(model, frame, row, col);
}

}  // namespace zod::algo

using namespace zod::algo;

void gme_ver3(const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, float aff1[6], float aff2[6], float aff3[6],
              const Mv16ArrDesc_s* pred, int frame_h, int frame_w, uint16_t* hist2d, uint16_t* hist64,
              const me_ctrl_t* ctrl) {
  FitAffine({*mv, *info, pred, {frame_h, frame_w}, hist2d, hist64, *ctrl}, aff1, aff2, aff3);
}

void SEBU_gme_ver3(const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, float aff1[6], float aff2[6], float aff3[6],
                   const Mv16ArrDesc_s* pred, int frame_h, int frame_w, uint16_t* hist2d, uint16_t* hist64,
                   const me_ctrl_t* ctrl) {
  gme_ver3(mv, info, aff1, aff2, aff3, pred, frame_h, frame_w, hist2d, hist64, ctrl);
}

// Only the constant terms count, which are the motion at the frame's centre: -12 down and 3 across
// give 12, and so 1.
void compute_global_refinement_srch_range(const float aff[6], int* srch_ht, int* srch_wid) {
  const float longest = std::max(std::abs(aff[2]), std::abs(aff[5]));
  *srch_ht = *srch_wid = (longest > 8) + (longest > 16);
}

void gme_affine_mv_to_block_mv(const float aff[6], const Mv16ArrDesc_s* out, int frame_h, int frame_w,
                               const me_ctrl_t* ctrl) {
  // The limits are in the units of the field, steps of four pixels, and hold in both directions.
  const auto within = [](int value, int limit) { return std::min(std::max(value, -limit), limit); };
  for (int row = 0; row < out->rows; ++row) {
    for (int col = 0; col < out->cols; ++col) {
      const mv16_t_ v = GlobalVector(aff, {frame_h, frame_w}, row, col);
      out->at<mv16_t_>(row, col) = ctrl->me_gme_blk_mv_clamp_en ? Mv16(within(v.x, ctrl->me_gme_blk_mv_clamp_x),
                                                                       within(v.y, ctrl->me_gme_blk_mv_clamp_y))
                                                                : v;
    }
  }
}

void SEBU_gme_affine_mv_to_block_mv(const float aff[6], const Mv16ArrDesc_s* out, int frame_h, int frame_w,
                                    const me_ctrl_t* ctrl) {
  gme_affine_mv_to_block_mv(aff, out, frame_h, frame_w, ctrl);
}
