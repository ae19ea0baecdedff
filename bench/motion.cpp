// The kernels of motion estimation on one core, for one direction of a 1920 x 1080 pair.
// To reach, x plain form: block search 0.65 and 0.45, pre-pass 0.15, low-resolution search 0.16, candidates 0.2,
// texture map 0.03.
#include "algo/motion/dominant_motion.h"
#include "algo/motion/plain_motion.h"
#include "timing.h"

namespace {

using namespace test;
using namespace test::motion;

// The yardstick is a copy of the picture's luma. The plain form gets only three runs, as it is
// much the slower one by the ratios above.
template <class Kernel, class Plain>
void Report(const char* name, const AlgoFrame& picture, Kernel kernel, Plain plain) {
  bench::Report(
      name, bench::BestMs(kernel),
      {{"memcpy", bench::MemcpyMs(picture.width() * picture.height())}, {"plain form", bench::BestMs(plain, 3)}});
}

void ReportLowResSearch(const char* name, int width, int height) {
  // The same noise is drawn from two origins, 3 apart in x and 2 in y, which gives the search a
  // real displacement to find.
  const Level cur(width, height, NoiseFrom(16, 16)), ref(width, height, NoiseFrom(13, 18));
  LowResField out(cur.frame);
  const auto search = [&] {
    SEBU_LowResSearch_ver3(cur.frame.buf(), ref.frame.buf(), cur.frame.dim(), &cur.grad, cur.means.data(),
                           ref.means.data(), &kControls, out.mv.desc(), out.info.desc(), 0, 1);
  };
  Report(name, cur.frame, search, [&] { plain::SearchLowRes(cur, ref, kControls, out); });
  // The search takes the gradients as an input, so its time does not contain them and they get a
  // line of their own.
  bench::Report("    its gradients",
                bench::BestMs([&] { calc_gradients(cur.frame.buf(), cur.frame.dim(), &cur.grad); }));
}

void ReportAffineFit(const char* name, int noise) {
  // With noise 1 the remainders are zero and the vector at row 4, column 10 is exactly (10, 4), a
  // field that an affine model fits. With 30 each component is disturbed by a remainder of less
  // than 30.
  const Wide mv(18, 30, [=](int r, int c) { return Mv16(c + Noise(r, c) % noise, r + Noise(c, r) % noise); });
  const Wide pred(18, 30), field(34, 60);
  const Words info(18, 30, kMeBothWays);
  AffineModel m[3];
  uint16_t hist2d[kVectorHistogramSize], hist64[kErrorHistogramSize];
  bench::Report(name, bench::BestMs([&] {
                  gme_ver3(mv.desc(), info.desc(), m[0].a, m[1].a, m[2].a, pred.desc(), 1080, 1920, hist2d, hist64,
                           &kControls);
                  // The field is made from the first model, which the call above has just written.
                  // The two are therefore timed as one, in this order.
                  gme_affine_mv_to_block_mv(m[0].a, field.desc(), 1080, 1920, &kControls);
                }));
}

void ReportTranslations() {
  const AlgoFrame source = Painted(480, 272, NoiseFrom(64, 64)), target = Painted(480, 272, NoiseFrom(39, 62));
  // The vectors change every third block, x from 48 to 127 and y from 0 to 45, so that there are
  // many different ones to collect.
  const Wide incoming(136, 240, [](int r, int c) { return Mv16(48 + c / 3, r / 3); });
  mv16_t_ list[kMaxTranslations];
  uint32_t sads[kMaxTranslations];
  int count;
  // The list is collected once, outside the timed part. Both forms then work through the same
  // `count` entries.
  Find_Translational_Motion_Candidates(incoming.desc(), list, &count, &kControls, 0, 0);
  const auto measure = [&] {
    CandidateSads(LumaView(*source.buf(), *source.dim()), LumaView(*target.buf(), *target.dim()), list, count,
                  kControls, sads);
  };
  Report("89 different translations, 480 x 272", source, measure, [&] {
    for (int i = 0; i < count; ++i)
      sads[i] = plain::CandidateSad(source, target, list[i], kControls.me_xcorr_diff_clip);
    // Nothing reads the sums afterwards. This tells the compiler that memory may be read here, so
    // it cannot drop the loop that writes them.
    asm volatile("" : : "r"(sads) : "memory");
  });
}

void ReportBlockSearch() {
  BlockCase s(1920, 540, NoiseFrom(64, 64), NoiseFrom(56, 66));
  s.global.Fill(Everywhere(2, -1));
  const auto report = [&](const char* name, const FieldMaker<mv16_t_>& incoming) {
    // The new vectors must be in place before Prepare runs, and neither step is timed.
    s.in8.Fill(incoming);
    s.Prepare();
    Report(
        name, s.source, [&] { s.Search(); }, [&] { plain::SearchTwoPasses(s); });
  };
  report("block search, every block searched", Everywhere(0, 0));
  // The sum is zero only where row and column are both multiples of 4, so one vector in each group
  // of 4 x 4 is the stray (30, -4), and the other fifteen are (8, -4).
  report("block search, a stray vector in each block",
         [](int r, int c) { return Mv16(r % 4 + c % 4 == 0 ? 30 : 8, -4); });
  report("block search, all incoming vectors right", Everywhere(8, -4));
  // This reads the incoming field as the last report left it, with (8, -4) everywhere.
  bench::Report("    its seeds", bench::BestMs([&] { Find_32x32_mv(s.in8.desc(), s.seed32.desc()); }));
}

}  // namespace

int main() {
  ReportLowResSearch("low-resolution search, 120 x 72", 120, 72);
  ReportLowResSearch("pre-pass search, 240 x 136", 240, 136);
  ReportAffineFit("affine fit and its field, a clean zoom", 1);
  ReportAffineFit("affine fit and its field, noise", 30);
  ReportTranslations();
  bench::ReportTwin(plain::kTextureTwin, 1920, 540);
  ReportBlockSearch();
}
