/*
 * Judges the vectors of a block field by those around them and writes the verdicts as bits into
 * the info words. One entry point counts how many vectors in a window follow each of two dominant
 * fields and marks which field leads. The other runs CleanUp, which works in place in passes that
 * hand their results on through kMeKept and kMeSupported. Since kMeKept first means consistent and
 * later also covers replaced vectors, the order of the passes matters.
 */
#include "algo/motion/vector_cleanup.h"

#include <algorithm>

#include "algo/kernels/word_fields.h"

namespace zod::algo {
namespace {

bool SecondFieldLeads(const Mv16ArrDesc_s& mv, const Mv16ArrDesc_s& first, const Mv16ArrDesc_s& second, int row,
                      int col, const me_ctrl_t& ctrl) {
  constexpr int kReach = 3;
  // Closer than three blocks to an edge the window would leave the field, so the first field leads
  // there. Of 10 rows, rows 3 to 6 are judged.
  if (!ctrl.me_priority3_en || std::min({row, col, mv.rows - 1 - row, mv.cols - 1 - col}) < kReach) return false;
  const auto followers = [&](const Mv16ArrDesc_s& field) {
    int count = 0;
    for (int r = row - kReach; r <= row + kReach; ++r) {
      for (int c = col - kReach; c <= col + kReach; ++c) {
        // The whole window is measured against the one dominant vector at the centre. The dominant
        // fields are twice as fine, hence the doubled indices.
        count += Distance(mv.at<mv16_t_>(r, c), field.at<mv16_t_>(2 * row, 2 * col)) < ctrl.me_priority3_mv_thr;
      }
    }
    return count;
  };
  // With a ratio of 2 and a minimum of 10, 6 followers of the first field demand at least 13 of
  // the second; with 2 followers the minimum decides and 11 suffice.
  return followers(second) > std::max(ctrl.me_priority3_ratio * followers(first), ctrl.me_priority3_min_count);
}

struct Offset {
  int row, col;
};

// Each in the order in which it is looked at.
constexpr Offset kRing[] = {{-1, -1}, {-1, 0}, {-1, 1}, {0, -1}, {0, 1}, {1, -1}, {1, 0}, {1, 1}};
constexpr Offset kCross[] = {{-1, 0}, {0, -1}, {0, 1}, {1, 0}};
constexpr Offset kAlongRow[] = {{0, -3}, {0, -2}, {0, -1}, {0, 1}, {0, 2}, {0, 3}};

struct CleanUp {
  template <class Visit>
  void ForEachInner(Visit visit) const {
    for (int row = 1; row < mv.rows - 1; ++row) {
      for (int col = 1; col < mv.cols - 1; ++col) visit(row, col, info.At(row, col));
    }
  }

  // Skips places outside the field, which kAlongRow can reach, and blocks whose word lacks `bit`.
  // Replace relies on the visits keeping the order of `offsets`.
  template <class Offsets, class Visit>
  void ForEachNeighbour(int row, int col, const Offsets& offsets, me_info_t bit, Visit visit) const {
    for (const Offset offset : offsets) {
      const int r = row + offset.row, c = col + offset.col;
      if (mv.Contains(r, c) && (info.At(r, c) & bit)) visit(mv.At(r, c));
    }
  }

  bool AreClose(mv16_t_ a, mv16_t_ b) const { return Distance(a, b) < ctrl.me_mvpp_mv_thr; }

  // Asks the neighbours for kMeReliable, which this pass leaves alone, and not for kMeKept, so the
  // scan order has no influence. With a minimum of 3, four neighbours must be close.
  bool IsConsistent(int row, int col) const {
    int close = 0;
    ForEachNeighbour(row, col, kRing, kMeReliable, [&](mv16_t_ v) { close += AreClose(v, mv.At(row, col)); });
    return (info.At(row, col) & kMeReliable) && close > ctrl.me_mvpp_min_consistent;
  }

  // The last kept one of `leaders` says which kept `supporters` count. With enough, their average replaces the vector.
  template <class Leaders, class Supporters>
  bool Replace(int row, int col, const Leaders& leaders, const Supporters& supporters) const {
    const mv16_t_* leader = nullptr;
    // `v` refers into the field itself, so the pointer stays valid after the visit. With all of
    // kCross kept, the block below leads.
    ForEachNeighbour(row, col, leaders, kMeKept, [&](const mv16_t_& v) { leader = &v; });
    if (leader == nullptr) return false;
    int x = 0, y = 0, count = 0;
    ForEachNeighbour(row, col, supporters, kMeKept, [&](mv16_t_ v) {
      if (!AreClose(v, *leader)) return;
      x += v.x;
      y += v.y;
      ++count;
    });
    // The bound of zero keeps a negative control from letting an empty sum reach the division.
    // Averages are cut toward zero: -7 over 2 gives -3.
    if (count <= std::max(ctrl.me_mvpp_min_support, 0)) return false;
    mv.At(row, col) = Mv16(x / count, y / count);
    return true;
  }

  void RepeatAtBorder() const {
    if (mv.rows < 2 || mv.cols < 2) return;
    // Of five rows, row 0 takes from row 1 and row 4 from row 3, while inner rows map to
    // themselves. A corner thus repeats its diagonal neighbour.
    const auto inner = [](int index, int size) { return index == 0 ? 1 : std::min(index, size - 2); };
    for (int row = 0; row < mv.rows; ++row) {
      for (int col = 0; col < mv.cols; ++col) {
        const int r = inner(row, mv.rows), c = inner(col, mv.cols);
        mv.At(row, col) = mv.At(r, c);
        info.At(row, col) = WithBits(info.At(row, col), kMeKept, info.At(r, c));
      }
    }
  }

  void Run() const {
    ForEachInner([&](int row, int col, me_info_t& word) { SetBits(word, kMeKept, IsConsistent(row, col)); });
    // Of two averages, that along the row stands.
    ForEachInner([&](int row, int col, me_info_t& word) {
      // The outcome goes to kMeSupported while kMeKept stays as it was, so a vector just replaced
      // does not support the next block. A kept vector ends the chain at once and stays unchanged.
      SetBits(word, kMeSupported,
              (word & kMeKept) || Replace(row, col, kAlongRow, kAlongRow) || Replace(row, col, kCross, kRing));
    });
    ForEachInner([](int, int, me_info_t& word) { SetBits(word, kMeKept, word & kMeSupported); });
    RepeatAtBorder();
  }

  mc::Plane<mv16_t_> mv;
  mc::Plane<me_info_t> info;
  const me_ctrl_t& ctrl;
};

}  // namespace
}  // namespace zod::algo

using namespace zod::algo;

void find_global_motion_priority_3(const Mv16ArrDesc_s* mv, const Mv16ArrDesc_s* dominant1,
                                   const Mv16ArrDesc_s* dominant2, const MeInfoArrDesc_s* info, const me_ctrl_t* ctrl) {
  // Four info words share the decision of one vector. The second bound serves odd sizes: 5 rows of
  // vectors over 9 rows of words stop after row 8.
  for (int row = 0; row < std::min<int>(2 * mv->rows, info->rows); ++row) {
    for (int col = 0; col < std::min<int>(2 * mv->cols, info->cols); ++col) {
      const bool swapped = SecondFieldLeads(*mv, *dominant1, *dominant2, row / 2, col / 2, *ctrl);
      me_info_t& word = info->at<me_info_t>(row, col);
      word = WithBits(word, kMePriorities, swapped ? kMeSecondLeads : kMeFirstLeads);
    }
  }
}

void SEBU_find_global_motion_priority_3(const Mv16ArrDesc_s* mv, const Mv16ArrDesc_s* dominant1,
                                        const Mv16ArrDesc_s* dominant2, const MeInfoArrDesc_s* info,
                                        const me_ctrl_t* ctrl) {
  find_global_motion_priority_3(mv, dominant1, dominant2, info, ctrl);
}

void motion_vector_post_processing(const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, const me_ctrl_t* ctrl) {
  CleanUp{FieldView<mv16_t_>(*mv), FieldView<me_info_t>(*info), *ctrl}.Run();
}

void SEBU_motion_vector_post_processing(const Mv16ArrDesc_s* mv, const MeInfoArrDesc_s* info, const me_ctrl_t* ctrl) {
  motion_vector_post_processing(mv, info, ctrl);
}
