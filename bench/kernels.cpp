// The shared kernels on one core: planes of 1920x1080, fields of 240x135 blocks.
#include "algo/kernels/image_twins.h"
#include "algo/kernels/mv_kernels.h"
#include "algo/kernels/plain_mv_kernels.h"
#include "algo/motion/mbi_load.h"
#include "mc/line_twins.h"
#include "timing.h"

namespace {

using test::Vectors;

constexpr int kWidth = 1920, kHeight = 1080;
// Blocks of 8 x 8 pixels: 240 columns and 135 rows.
constexpr int kCols = kWidth / 8, kRows = kHeight / 8;

// The copy covers kMvRowElements vectors in each row, the length of a row in memory, and not just
// the 240 in use.
double FieldCopyMs() { return bench::MemcpyMs(kRows * kMvRowElements * sizeof(mv_t_)); }

template <class Kernel>
void ReportFieldKernel(const char* name, Kernel kernel) {
  bench::Report(name, bench::BestMs(kernel), {{"memcpy", FieldCopyMs()}});
}

// `plain` makes the same result into `out`.
template <class Kernel>
void ReportFieldKernel(const char* name, Kernel kernel, Vectors& out, const test::FieldMaker<mv_t_>& plain) {
  // The kernel is timed first, then three fills of `out` with the plain form. For a kernel that
  // writes to `out` too, the plain result replaces its own.
  bench::Report(name, bench::BestMs(kernel),
                {{"memcpy", FieldCopyMs()}, {"plain form", bench::BestMs([&] { out.Fill(plain); }, 3)}});
}

void ReportVectorKernels() {
  // Sizes are rounded up so that the last rows have a place: 135 rows give 34 in the coarse field,
  // (135 + 3) / 4, and 68 in the half one, (135 + 1) / 2.
  Vectors field(kRows, kCols, test::RandomVectors(1, 127)), other(kRows, kCols), coarse((kRows + 3) / 4, kCols / 4);
  const Vectors half((kRows + 1) / 2, kCols / 2, test::RandomVectors(2, 63));
  const test::Field<mv16_t_> wide(kRows, kCols);
  // Both ends are inclusive: rows 140 to 939 are a picture of 800 lines between two bars of 140.
  const black_border_coords_t box = {140, 939, 0, kWidth - 1};

  ReportFieldKernel(
      "CalculateBlockMedianx2x4", [&] { CalculateBlockMedianx2x4(field.desc(), coarse.desc()); }, coarse,
      test::plain::Medians(field));
  // This kernel gets no separate output and works on `field` itself, while the plain form reads
  // `field` and writes `other`. What it leaves there is the input of the kernels that follow.
  ReportFieldKernel(
      "SEBU_ClipMVs_border", [&] { SEBU_ClipMVs_border(field.desc(), kWidth, kHeight, &box); }, other,
      test::plain::Clipped(field, kWidth, kHeight, box));
  ReportFieldKernel(
      "SEBU_MV_2x_into_1x", [&] { SEBU_MV_2x_into_1x(field.desc(), half.desc(), 4, 0, 1); }, other,
      test::plain::Agreed(field, half, 4));
  ReportFieldKernel(
      "SEBU_MV_dir_negate", [&] { SEBU_MV_dir_negate(field.desc(), other.desc(), 0, 0, kRows); }, other,
      test::plain::Negated(field));
  ReportFieldKernel(
      "SEBU_clip_mvy", [&] { SEBU_clip_mvy(field.desc(), 63); }, other, test::plain::LimitedInY(field, 63));
  // This fills `wide`, which the next line turns back, so the two belong in this order.
  ReportFieldKernel("SEBU_MVtoMV16", [&] { SEBU_MVtoMV16(field.desc(), wide.desc()); });
  ReportFieldKernel("SEBU_MV16toMV", [&] { SEBU_MV16toMV(wide.desc(), other.desc()); });
}

void ReportLoaders() {
  Vectors field(kRows, kCols);
  // The set holds a copy of the field's descriptor as its level 0, so `field` must outlive it.
  MvArrSetDesc_s set = {.level = {*field.desc()}};
  const zod_mbi_desc_t desc = {.width = kCols, .height = kRows};
  // The records have one row more than the field, 136 in place of 135.
  const test::Field<uint32_t> records(kRows + 1, kCols);
  // The loaders share one signature, so a single lambda can run each of them with the same
  // records, description and set.
  const auto report = [&](const char* name, auto loader) {
    ReportFieldKernel(name, [&] { loader(&records(0, 0), &desc, &set, 1, 1); });
  };
  report("SEBU_load_mvecs_binary_DRUSK3", SEBU_load_mvecs_binary_DRUSK3);
  report("SEBU_load_mvecs_binary_DRUSK2", SEBU_load_mvecs_binary_DRUSK2);
  report("SEBU_load_mvecs_binary_GPU1", SEBU_load_mvecs_binary_GPU1);
}

}  // namespace

int main() {
  for (const test::KernelTwin& twin : test::image_twins::kTwins) bench::ReportTwin(twin);
  for (const test::KernelTwin& twin : test::line_twins::kTwins) bench::ReportTwin(twin);
  ReportVectorKernels();
  ReportLoaders();
}
