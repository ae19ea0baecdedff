/*
 * Tests the search for one translation that fits the whole picture, and the vote that ranks three
 * vector fields. Candidates are listed first, then each gets a sum of absolute differences, and
 * the best one fills the field if it beats what the field already holds. The same work can be done
 * in one call or in steps, and in horizontal bands whose partial sums are added up by the caller.
 * The last translation found is kept as x and y and influences the next choice, so the order of
 * calls matters.
 */
#include "algo/motion/dominant_motion.h"

#include <gtest/gtest.h>

#include "algo/motion/field_vote.h"
#include "algo/motion/plain_motion.h"
#include "support/log_capture.h"

namespace test::motion {
namespace {

// Shared by all Search objects, so nothing in it may be relied on between calls.
uint8_t work_area[kDominantWorkArea];

// Runs the finder at once. Only the first count entries have been filled; x and y are the last
// translation, around which more candidates may be taken.
struct List {
  explicit List(const Wide& vectors, const me_ctrl_t& ctrl = kControls, int x = 0, int y = 0) {
    status = Find_Translational_Motion_Candidates(vectors.desc(), entries, &count, &ctrl, x, y);
  }
  mv16_t_ entries[kMaxTranslations];
  int count;
  int status;
};

TEST(Translations, AreTheSmallOnesAndSamplesOfTheIncomingVectors) {
  const struct {
    int rows, cols, x, y;
    me_ctrl_t ctrl;
    // 57 entries are fixed, and samples of the vectors, divided by 4, follow: (100, 8) becomes
    // (25, 2). Equal samples are kept, so a constant field adds 32 at full size, 3 at 5 x 7 and
    // none at 4 x 7.
    int count;
    mv16_t_ last;
  } cases[] = {{136, 240, 0, 0, {}, 57, {1, 3}},
               {136, 240, 100, 8, {}, 89, {25, 2}},
               {16, 32, 100, 8, {}, 78, {25, 2}},
               {5, 7, 100, 8, {}, 60, {25, 2}},
               {4, 7, 100, 8, {}, 57, {1, 3}},
               {136, 240, 126, 0, {}, 57, {1, 3}},
               {136, 240, 100, 8, {.me_full_search_en = 1}, 57, {1, 3}},
               {136, 240, 0, 0, {.me_xcorr_neighbourhood_en = 1}, 77, {22, -12}}};
  for (const auto& c : cases) {
    // With the neighbourhood on, (20, -14) adds x from 18 to 22 and y from -15 to -12, that is 5 *
    // 4 = 20 entries for a total of 77. The row at -16 is dropped. The other cases ignore the
    // position.
    const List list(Wide(c.rows, c.cols, Everywhere(c.x, c.y)), c.ctrl, 20, -14);
    EXPECT_EQ(std::pair(list.status, list.count), std::pair(0, c.count));
    EXPECT_EQ(list.entries[0], Mv16(-1, -3));
    EXPECT_EQ(list.entries[list.count - 1], c.last);
  }

  LogCapture log;
  // Samples and neighbourhood together overflow the list: it stops at 121 entries and reports
  // status 1, but the entries remain.
  const List full(Wide(11, 15, Everywhere(100, 8)), {.me_xcorr_neighbourhood_en = 1}, 20, 0);
  EXPECT_EQ(std::pair(full.status, full.count), std::pair(1, 121));
  EXPECT_EQ(log.Text(), "Error: MV candidates exceed 121 \n");
}

TEST(Translations, HaveTheSadsOfTheObviousFormInAnyBands) {
  // The extremes reach outside the picture on every side, and (31, 15) occurs twice to show that
  // equal candidates are summed independently.
  const mv16_t_ candidates[] = {{0, 0}, {31, 15}, {-31, -15}, {3, 0}, {31, 15}};
  const int cases[][4] = {{480, 72, 16, 6}, {128, 64, 255, 1}, {129, 33, 1, 2},
                          {127, 90, 40, 5}, {64, 64, 16, 1},   {96, 32, 16, 4}};
  for (const auto& [width, height, clip, bands] : cases) {
    const AlgoFrame source = Painted(width, height, Patchwork);
    const AlgoFrame target = Painted(width, height, [](int x, int y) { return Patchwork(x - 3, y) ^ 1; });
    // sads is not cleared, so each call has to assign its band's sums, while the totals over all
    // bands are added up here.
    uint32_t totals[5] = {}, sads[5];
    // Bands count from 1 to bands, not from 0.
    for (int quota = 1; quota <= bands; ++quota) {
      CandidateSads(LumaView(*source.buf(), *source.dim()), LumaView(*target.buf(), *target.dim()), candidates, 5,
                    {.me_xcorr_diff_clip = clip}, sads, quota, bands);
      for (int i = 0; i < 5; ++i) totals[i] += sads[i];
    }
    for (int i = 0; i < 5; ++i) EXPECT_EQ(totals[i], plain::CandidateSad(source, target, candidates[i], clip)) << width;
  }
}

// Holds everything one search reads and writes, with a method for each way of running it. x and y
// carry the last translation from one call of Whole into the next.
struct Search {
  int FieldSad(uint32_t& sad, int quota, int bands, uint32_t area = kDominantWorkArea) {
    return SEBU_find_global_motion_sad(source.buf(), target.buf(), source.dim(), field.desc(), nullptr, &kControls,
                                       &flag, &sad, work_area, area, quota, bands);
  }
  int CandidateSad(uint32_t& sad, int id) const {
    return SEBU_find_dominant_candidate_sad(source.buf(), target.buf(), source.dim(), list.entries, list.count, id,
                                            &kControls, &sad);
  }
  int Whole(void* area = work_area) {
    return SEBU_find_dominant_global_motion_cross_correlation(source.buf(), target.buf(), source.dim(), field.desc(),
                                                              &dominant, list.entries, list.count, &kControls, &flag,
                                                              &x, &y, area, kDominantWorkArea);
  }

  AlgoFrame source, target;
  List list;
  Wide field{34, 60};
  Mv16ArrDesc_s* dominant = nullptr;
  int flag = 0, x = 0, y = 0;
};

// The pictures differ by 64 - 39 = 25 and 64 - 62 = 2. The list's samples are (100, 8) / 4 = (25,
// 2), so the exact motion is among the candidates, right after the 57 fixed ones.
Search FastPan() {
  return {Painted(480, 272, NoiseFrom(64, 64)), Painted(480, 272, NoiseFrom(39, 62)),
          List(Wide(136, 240, Everywhere(100, 8)))};
}

TEST(DominantTranslation, FillsTheFieldInOneCallOrInSteps) {
  Search whole = FastPan(), steps = FastPan();
  EXPECT_EQ(whole.Whole(), 0);

  uint32_t field_sad = 0, sads[kMaxTranslations];
  for (const int bands : {1, 2, 4, 6}) {
    // Each band count starts afresh, since the total must not depend on how the picture is cut.
    // The last total is used for the choice below.
    field_sad = 0;
    for (int quota = 1; quota <= bands; ++quota) {
      ASSERT_EQ(steps.FieldSad(sads[0], quota, bands), 0);
      field_sad += sads[0];
    }
    EXPECT_EQ(field_sad, 1499170u);
  }
  // Overwrites sads[0], which served as scratch for the bands above.
  for (int id = 0; id < steps.list.count; ++id) ASSERT_EQ(steps.CandidateSad(sads[id], id), 0);
  EXPECT_EQ(std::pair(sads[0], sads[57]), std::pair(1499031u, 0u));
  // The choice needs the sums of all candidates and of the field. It is not given the flag, so in
  // this sequence the flag checked below comes from FieldSad.
  SEBU_find_dominant_global_motion_cross_correlation_BW(steps.source.dim(), steps.field.desc(), &steps.dominant,
                                                        steps.list.entries, sads, steps.list.count, &kControls,
                                                        &steps.x, &steps.y, field_sad);
  for (const Search* s : {&whole, &steps}) {
    EXPECT_EQ(std::tuple(s->x, s->y, s->flag, s->dominant), std::tuple(25, 2, 1, s->field.desc()));
    EXPECT_TRUE(s->field == Wide(34, 60, Everywhere(25, 2)));
  }

  const Wide forward(34, 60);
  int flag = 0;
  // Writes the negated vectors to another field and moves the dominant pointer there. It has to
  // run before the next call, which negates whole.field in place.
  SEBU_find_dominant_global_motion_cross_correlation_FW(nullptr, whole.field.desc(), forward.desc(), &whole.dominant, 1,
                                                        &flag);
  find_dominant_global_motion_cross_correlation_FW(nullptr, whole.field.desc(), whole.field.desc());
  EXPECT_TRUE(forward == Wide(34, 60, Everywhere(-25, -2)) && whole.field == forward);
  EXPECT_EQ(std::pair(whole.dominant, flag), std::pair(forward.desc(), 1));
}

TEST(DominantTranslation, StaysNearTheLastOneUnlessAnotherIsClearlyBetter) {
  // Pixels are only 0 or 1, so the sums stay small. The motion is (-5, 0), yet starting from (0,
  // 0) the nearer (1, 2) wins because the exact match is not better by enough.
  Search s = {Painted(480, 272, [](int x, int y) { return Noise(x, y) >> 7; }),
              Painted(480, 272, [](int x, int y) { return Noise(x + 5, y) >> 7; }), List(Wide(136, 240))};
  s.Whole();
  EXPECT_EQ(std::pair(s.x, s.y), std::pair(1, 2));
  // With the last translation placed one step away, the exact motion is chosen.
  std::tie(s.x, s.y) = std::pair(-4, 0);
  s.Whole();
  EXPECT_EQ(std::pair(s.x, s.y), std::pair(-5, 0));
}

TEST(DominantTranslation, LeavesAFieldThatIsNoWorse) {
  // Both pictures are alike and flat, so all sums tie. The first entry, (-1, -3), is reported, but
  // the field is not overwritten, as it is no worse.
  Search flat = {AlgoFrame(480, 272), AlgoFrame(480, 272), List(Wide(136, 240))};
  flat.Whole();
  flat.Whole();
  EXPECT_EQ(std::pair(flat.x, flat.y), std::pair(-1, -3));
  EXPECT_TRUE(flat.field == Wide(34, 60));

  Search leaving = FastPan();  // vectors that leave the picture add nothing
  // 300 is more than the height of 272, so every block points outside, the field's sum is 0 and
  // even the exact candidate cannot beat it.
  leaving.field.Fill(Everywhere(0, 300));
  leaving.Whole();
  EXPECT_EQ(leaving.field(9, 9), Mv16(0, 300));
}

TEST(DominantTranslation, RefusesBadArgumentsAndWritesNothing) {
  Search s = FastPan();
  uint32_t sad = 7;
  LogCapture log;
  // Each call breaks one rule: no work area, one byte below 1 KB, band 3 of 2, and an index equal
  // to the count, the first invalid one.
  EXPECT_EQ(s.Whole(nullptr), 1);
  EXPECT_EQ(s.FieldSad(sad, 1, 1, 1023), 1);
  EXPECT_EQ(s.FieldSad(sad, 3, 2), 1);
  EXPECT_EQ(s.CandidateSad(sad, s.list.count), 1);
  // The starting values are still there, so the checks come before any output.
  EXPECT_EQ(std::tuple(sad, s.flag, s.x), std::tuple(7u, 0, 0));
  EXPECT_EQ(log.Text(),
            "SEBU_find_dominant_global_motion_cross_correlation Error: Min 1KB VTCM needed!Aborting...\n"
            "SEBU_find_global_motion_sad Error: Min 1KB VTCM needed!Aborting...\n"
            "SEBU_find_global_motion_sad Error: quota 3 is larger than no_threads 2!Aborting...\n"
            "SEBU_find_dominant_candidate_sad Error: candidate_id too large!Aborting...\n");
}

// ---- The vote between three fields ----

struct Vote {
  Wide fields[3] = {{8, 16, Everywhere(0, 99)}, {8, 16, Everywhere(0, 99)}, {8, 16, Everywhere(-2, -1)}};
  Mv16ArrDesc_s *a = fields[0].desc(), *b = fields[1].desc(), *c = fields[2].desc(), *first = nullptr,
                *second = nullptr;
  int ranges[4] = {}, flag = -1;
};

TEST(FieldVote, CountsTheBlocksThatAFieldMatches) {
  const auto soft = [](int x, int y) { return Noise(x, y) / 16; };
  const AlgoFrame source = Painted(128, 64, soft),
                  target = Painted(128, 64, [&](int x, int y) { return soft(x + 2, y + 1); });
  Vote v;
  // Gives b a single block that matches.
  v.fields[1](1, 1) = {-2, -1};
  std::array<int, 4> sums = {}, band;
  const auto count = [&](int quota) {
    return SEBU_find_dominant_global_motion_ver2_mt(source.buf(), target.buf(), source.dim(), v.a, v.b, v.c, 0, 0, 0, 0,
                                                    0, 0, &kControls, &band[0], &band[1], &band[2], &band[3], quota, 4);
  };
  for (int quota = 1; quota <= 4; ++quota) {
    ASSERT_EQ(count(quota), 0);
    // Each call reports its own band only, so the caller adds them up.
    for (int i = 0; i < 4; ++i) sums[i] += band[i];
  }
  // 168 is 2 * 6 * 14, two for each block inside the border of the 8 x 16 field. The one matching
  // block of b gives 2, and c reaches 168 - 3 = 165.
  EXPECT_EQ(sums, (std::array{0, 2, 165, 168})) << "three blocks in the corner count once";
  LogCapture log;
  EXPECT_EQ(count(5), 1);

  SEBU_find_dominant_global_motion_ver2(source.buf(), target.buf(), source.dim(), nullptr, nullptr, 0, v.a, v.b, v.c, 1,
                                        2, 3, 4, 5, 6, &v.first, &v.second, &v.ranges[0], &v.ranges[1], &v.ranges[2],
                                        &v.ranges[3], &kControls, &v.flag);
  EXPECT_EQ(std::tuple(v.first, v.second, v.flag), std::tuple(v.c, v.b, 1));
  // The range pairs travel with their fields: c brought 5 and 6, b brought 3 and 4.
  EXPECT_EQ(std::vector(v.ranges, v.ranges + 4), (std::vector{5, 6, 3, 4}));
}

TEST(FieldVote, RanksByVotesAndThenByOrder) {
  const struct {
    int a, b, c, reorder;
    // Ties go to the earlier field, so 3, 4, 3 ranks b and then a. The flag needs 196 votes of
    // 256; 195 are too few. Without reordering a stays first, even when c has 200 votes.
    int first, second, flag;
  } cases[] = {{5, 5, 5, 1, 0, 1, 0}, {196, 1, 2, 1, 0, 2, 1}, {1, 195, 195, 1, 1, 2, 0}, {3, 4, 3, 1, 1, 0, 0},
               {3, 3, 4, 1, 2, 0, 0}, {1, 2, 3, 1, 2, 1, 0},   {1, 2, 200, 0, 0, 2, 1}};
  for (const auto& c : cases) {
    Vote v;
    const me_ctrl_t ctrl = {.me_dominant_reorder_en = c.reorder};
    // Each field gets its own index as its range, so ranges[0] and ranges[2] tell which field came
    // first and second.
    SEBU_find_dominant_global_motion_ver2_merge(nullptr, v.a, v.b, v.c, 0, 0, 1, 1, 2, 2, &v.first, &v.second,
                                                &v.ranges[0], &v.ranges[1], &v.ranges[2], &v.ranges[3], 256, c.a, c.b,
                                                c.c, &ctrl, &v.flag);
    EXPECT_EQ(std::tuple(v.ranges[0], v.ranges[2], v.flag), std::tuple(c.first, c.second, c.flag));
  }
}

}  // namespace
}  // namespace test::motion
