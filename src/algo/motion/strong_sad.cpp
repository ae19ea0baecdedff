/*
 * Judges the vectors of up to three global fields block by block and records the answers as bits
 * in the info words. Each entry point wraps its pictures as MeLevel and gives StrongTest::Run a
 * function that yields a block's vector, either read from a field or predicted by an affine model
 * and then searched. Run makes a TestedBlock for each block, which does the pixel work through
 * SadAt, and then stores the bits and the first two vectors.
 */
#include "algo/motion/strong_sad.h"

#include <algorithm>

#include "algo/kernels/block_metrics.h"
#include "algo/kernels/vtcm_checks.h"
#include "algo/kernels/word_fields.h"
#include "algo/motion/affine_motion.h"

namespace zod::algo {
namespace {

// A table has one entry for each pixel position, not for each block. Without one the mean is
// rounded down: a sum of 1000 gives 15.
int MeanAt(const MeLevel& level, int x, int y) {
  if (level.means != nullptr) return level.means[y * level.means_pitch + x];
  return sebu::Sum8x8(&level.luma.At(y, x), level.luma.stride) / (kMeBlock * kMeBlock);
}

// One block of the source.
struct TestedBlock {
  bool IsWhole() const { return source.luma.Contains(y + kMeBlock - 1, x + kMeBlock - 1); }

  // A unit of a global vector is one pixel of these reduced pictures, so dx and dy need no
  // scaling. Both checks must precede the means and the pixels, which are read unchecked. The
  // kernel takes a single stride, so the two pictures must share it.
  int SadAt(int dx, int dy, int outside = kNoMatch) const {
    if (!IsWhole() || !IsSearchable(target.luma, x + dx, y + dy)) return outside;
    return calc_mean_removed_sad_mean(&source.luma.At(y, x), &target.luma.At(y + dy, x + dx), source.luma.stride,
                                      kMeBlock, MeanAt(source, x, y), MeanAt(target, x + dx, y + dy));
  }

  bool IsSharpMinimum(mv16_t_ v, const me_ctrl_t& ctrl) const {
    // Must stay far below kNoMatch. With a ratio of 6 it leaves a limit of 75000 at most, so a
    // centre outside the target, which counts as 100000000, still fails.
    constexpr int kNoNeighbour = 100000;
    const auto better_side = [&](int dx, int dy) {
      return std::min(SadAt(v.x - dx, v.y - dy, kNoNeighbour), SadAt(v.x + dx, v.y + dy, kNoNeighbour));
    };
    // The nearer rival on each axis counts, and then the axis with the larger one, so a clear
    // match along one axis is enough. SADs of 400 and 300 in x and 200 and 500 in y give 300, and
    // with a ratio of 6 the centre may reach 225.
    return (std::max(better_side(2, 0), better_side(0, 2)) * ctrl.me_strong_sad_ratio) >> 3 >= SadAt(v.x, v.y);
  }

  // The switch comes first, so with it off even a block that sticks out is trusted. With the
  // default threshold a texture of 6 or more passes whatever the vector is, 2 to 5 needs the sharp
  // minimum, and 0 or 1 fails.
  bool Trusts(mv16_t_ v, const me_ctrl_t& ctrl) const {
    if (!ctrl.me_strong_sad_en) return true;
    if (!IsWhole()) return false;
    const int texture = calc_var_mean(&source.luma.At(y, x), source.luma.stride, kMeBlock, MeanAt(source, x, y));
    return texture > ctrl.me_strong_texture_thr || (texture > 1 && IsSharpMinimum(v, ctrl));
  }

  // Tries the full square around the centre, row by row; of equal SADs the first stays. When no
  // position can be matched, as for a block that sticks out, the centre comes back unchanged.
  mv16_t_ BestAround(mv16_t_ centre, int range) const {
    mv16_t_ best = centre;
    int least = kNoMatch;
    for (int dy = centre.y - range; dy <= centre.y + range; ++dy) {
      for (int dx = centre.x - range; dx <= centre.x + range; ++dx) {
        const int sad = SadAt(dx, dy);
        if (sad >= least) continue;
        least = sad;
        best = Mv16(dx, dy);
      }
    }
    return best;
  }

  const MeLevel& source;
  const MeLevel& target;
  int x;
  int y;
};

struct StrongTest {
  // Tests vector_of(block, i, row, col) for the first `count` of kMeTrusted, and clears the others.
  template <class VectorOf>
  void Run(int count, VectorOf vector_of) const {
    // A partly covered block still gets a turn: 270 rows give 34 rows of blocks, the last from y =
    // 264. Its vectors are stored although it is not whole. Entries beyond that are left as they
    // were.
    for (int row = 0; row < info.rows && row * kMeBlock < source.luma.rows; ++row) {
      for (int col = 0; col < info.cols && col * kMeBlock < source.luma.cols; ++col) {
        const TestedBlock block = {source, target, col * kMeBlock, row * kMeBlock};
        mv16_t_ vectors[kAffineModels] = {};
        for (int i = 0; i < kAffineModels; ++i) {
          if (i < count) vectors[i] = vector_of(block, i, row, col);
          // Changes this one bit and keeps the rest of the info word.
          SetBits(info.at<me_info_t>(row, col), kMeTrusted[i], i < count && block.Trusts(vectors[i], ctrl));
        }
        // Written only after all vectors of the block have been read, which lets the outputs be
        // the input fields.
        out1.at<mv16_t_>(row, col) = vectors[0];
        out2.at<mv16_t_>(row, col) = vectors[1];
      }
    }
  }

  void RunOnFields(const Mv16ArrDesc_s& first, const Mv16ArrDesc_s& second) const {
    Run(2,
        [&](const TestedBlock&, int i, int row, int col) { return (i == 0 ? first : second).at<mv16_t_>(row, col); });
  }

  MeLevel source;
  MeLevel target;
  const Mv16ArrDesc_s& out1;
  const Mv16ArrDesc_s& out2;
  const MeInfoArrDesc_s& info;
  const me_ctrl_t& ctrl;
};

}  // namespace
}  // namespace zod::algo

using namespace zod::algo;

void refine_globals_apply_strong_sad_test_ver1(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                                               const uint8_t* means_cur, const uint8_t* means_ref, int means_stride,
                                               const Mv16ArrDesc_s* dom1, const Mv16ArrDesc_s* dom2, int, int, int, int,
                                               const Mv16ArrDesc_s* out1, const Mv16ArrDesc_s* out2,
                                               const MeInfoArrDesc_s* info, const me_ctrl_t* ctrl) {
  const MeLevel source = {LumaView(*cur, *dim), means_cur, means_stride};
  const MeLevel target = {LumaView(*ref, *dim), means_ref, means_stride};
  StrongTest{source, target, *out1, *out2, *info, *ctrl}.RunOnFields(*dom1, *dom2);
  for (const Mv16ArrDesc_s* out : {out1, out2}) {
    // Has to follow the test, which writes this row as well. With 270 picture rows there are 33
    // whole blocks, so a field of 34 rows loses row 33.
    if (out->rows > source.luma.rows / kMeBlock) ClearField<mv16_t_>(*out, {out->rows - 1, out->rows});
  }
}

int SEBU_refine_globals_apply_strong_sad_test_ver3(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                                                   const uint8_t* means_cur, const uint8_t* means_ref, int means_stride,
                                                   const Mv16ArrDesc_s* dom1, const Mv16ArrDesc_s* dom2, int, int, int,
                                                   int, const Mv16ArrDesc_s* out1, const Mv16ArrDesc_s* out2,
                                                   const MeInfoArrDesc_s* info, const me_ctrl_t* ctrl, void* vtcm,
                                                   uint32_t vtcm_size) {
  // The work area is only checked; the result is that of ver1. On failure no field is touched.
  if (!IsWorkArea(vtcm, vtcm_size, kStrongSadWorkArea)) {
    return ZOX_FAIL(ZOX_FAILED, "%s Error: Invalid VTCM parameters!Aborting...\n");
  }
  refine_globals_apply_strong_sad_test_ver1(cur, ref, dim, means_cur, means_ref, means_stride, dom1, dom2, 0, 0, 0, 0,
                                            out1, out2, info, ctrl);
  return ZOX_OK;
}

void refine_globals_apply_strong_sad_test(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                                          const Mv16ArrDesc_s* dom1, const Mv16ArrDesc_s* dom2, int, int, int, int,
                                          const Mv16ArrDesc_s* out1, const Mv16ArrDesc_s* out2,
                                          const MeInfoArrDesc_s* info, const me_ctrl_t* ctrl) {
  StrongTest{{LumaView(*cur, *dim)}, {LumaView(*ref, *dim)}, *out1, *out2, *info, *ctrl}.RunOnFields(*dom1, *dom2);
}

void refine_globals_do_strong_sad_test(const FrameBuf* cur, const FrameBuf* ref, const FrameBufDim* dim,
                                       const float aff1[6], const float aff2[6], const float aff3[6],
                                       const Mv16ArrDesc_s* out1, const Mv16ArrDesc_s* out2, int,
                                       const MeInfoArrDesc_s* info, int, int frame_h, int frame_w,
                                       const me_ctrl_t* ctrl) {
  const float* const models[] = {aff1, aff2, aff3};
  const StrongTest test = {{LumaView(*cur, *dim)}, {LumaView(*ref, *dim)}, *out1, *out2, *info, *ctrl};
  test.Run(kAffineModels, [&](const TestedBlock& block, int i, int row, int col) {
    SearchRange range;
    compute_global_refinement_srch_range(models[i], &range.height, &range.width);
    // A range of 1 tries nine shifts around the model's vector. The third model's vector is used
    // for its bit and then dropped.
    return block.BestAround(GlobalVectorOf(models[i], {frame_h, frame_w}, row, col), range.width);
  });
}
