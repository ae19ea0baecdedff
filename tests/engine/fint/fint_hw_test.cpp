/*
 * Drives the Fint adapter and its parameter-block builder on small flat frames. A rig owns the
 * frames, metadata buffers and request structs; a test changes some of them, calls Process and
 * compares the status, log messages, cache cleans and platform call counts. A request goes through
 * validation, then block preparation, then the run, whose outcome an asynchronous caller gets from
 * Wait. The adapter has to be initialised and acquired before Process, whereas the block tests
 * need no engine and read the block by byte offset. Tests index the rig's images and fields by
 * construction order.
 */
#include "engine/fint/fint_hw.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <deque>

#include "engine/adapter_life_cycle.h"
#include "engine/fint/fint_param_block.h"
#include "engine/observers.h"
#include "support/owned_image.h"

namespace test {
namespace {

using namespace zod::hw::fint;
using testing::Each;
using testing::ElementsAre;

constexpr uint32_t kWidth = 160, kHeight = 64, kFieldStride = 64;
constexpr ProcOpts kCleanAll = {true, true, true, true};

// Two interpolations without motion between flat frames of 100 and 200.
struct FintRig {
  static constexpr const char *kName = "Fint", *kLibrary = "Jorvfrc", *kWaitName = "Wait";

  // Braced lists are evaluated left to right, which fixes the indices that tests use: images 0 and
  // 1 are the inputs, 2 and 3 the outputs; fields 0 to 3 belong to record 0, 4 to 7 to record 1,
  // and 8 and 9 take the gradients.
  FintRig() {
    in = {.blk_size = 8, .num_candidates = 9, .prev = Frame(IMAGE_FMT_NV12, 100), .next = Frame(IMAGE_FMT_NV12, 200)};
    in.num_interps = 2;
    for (uint32_t i = 0; i < in.num_interps; ++i) {
      // Phase 128 is half of 256, so between levels of 100 and 200 the result is 100 + 100 * 128 /
      // 256 = 150, the value HasOutput looks for.
      in.record[i] = {128, 1, Field(0), Field(0), 1, Field(32), Field(0)};
      out.output[i] = Frame(IMAGE_FMT_NV12);
    }
    grad_in = {.gradient_option = 3, .blk_size = 8, .prev = in.prev, .next = in.next};
    // A gradient field has twice the rows of a motion field: 64 / 4 = 16 rows of 64 bytes, 1024
    // bytes in all.
    grad_out = {Field(9, kHeight / 4), Field(9, kHeight / 4)};
  }

  image_t* Frame(image_fmt_t fmt, uint8_t fill = 0, uint32_t width = kWidth, uint32_t height = kHeight,
                 uint32_t stride = 512) {
    // A deque keeps its elements in place when it grows at the end, so the returned pointer holds
    // for the life of the rig.
    return &images.emplace_back(DescOf(fmt, width, height, stride, height), fill).image;
  }
  FintMetaBuf Field(uint8_t fill, uint32_t rows = kHeight / 8) {
    return {fields.emplace_back(kFieldStride * rows, fill).address(), kFieldStride * rows, kFieldStride};
  }
  BufDesc Stats() { return {fields.emplace_back(0x80000, 9).address(), 0x80000}; }

  int32_t Process(ProcMode mode) { return adapter.Process(mode, in, out, kCleanAll); }
  int32_t ProcessGradient() { return adapter.Process(ProcMode::kSync, grad_in, grad_out, kCleanAll); }
  void ClearOutput() { image_mem_fill(out.output[1], 0); }
  // 512 * 64 - 512 is the start of row 63, so a run that stops short of the last row of the last
  // output does not pass. ClearOutput zeroes that same frame.
  bool HasOutput() const { return image_get_plane_ptr(out.output[1], 0)[512 * kHeight - 512] == 150; }

  std::deque<OwnedImage> images;
  std::deque<Buffer> fields;
  InterpInParams in;
  InterpOutParams out;
  GradInParams grad_in;
  GradOutParams grad_out;
  Buffer config{4096};
  // Declared last and thus destroyed first, while the frames, fields and config memory still
  // exist.
  Fint adapter;
};

struct AcquiredFint : FintRig {
  AcquiredFint() {
    // Tests that loop build a new rig per case and expect call counts from zero, hence the reset
    // before Init.
    platform_reset();
    EXPECT_EQ(adapter.Init(), 0);
    EXPECT_EQ(adapter.Acquire({config.address(), 4096}), 0);
  }
};

struct Refusal {
  void (*spoil)(FintRig&);
  Messages messages;
};

// Each case is refused with exactly its messages and then `ending`, before anything is touched.
void ExpectRefusals(bool gradient, const Messages& ending, const std::vector<Refusal>& cases) {
  for (const Refusal& refusal : cases) {
    // front() needs a non-empty list, so a case must name at least one message.
    SCOPED_TRACE(refusal.messages.front());
    AcquiredFint rig;
    LogCapture log;
    CleanRecorder cleans;
    refusal.spoil(rig);
    EXPECT_EQ(gradient ? rig.ProcessGradient() : rig.Process(ProcMode::kAsync), 1);
    EXPECT_EQ(log.Texts().back(), "Process: Invalid process parameters\n");
    // Messages run from the innermost check outward: those of the case, the shared ending, then
    // the one from Process.
    EXPECT_EQ(TakeMessages(log), refusal.messages + ending + Messages{"Invalid process parameters"});
    EXPECT_THAT(cleans.ranges, testing::IsEmpty());
    EXPECT_EQ(platform_calls("nJorvfrcWrapper_Prepare"), 0u);
  }
}

// Each case leaves the other properties valid, so that the intended check answers. The NV12_Y case
// changes both frames, since one alone would stop at the format mismatch. The stride 65536 + 256
// has 256 in its low 16 bits and must be judged at full width.
TEST(Fint, RefusesBadInputFrames) {
  ExpectRefusals(
      false, {"Invalid input images", "Invalid interpolation input parameters"},
      {
          {[](FintRig& r) { r.in.next = nullptr; }, {"Null images"}},
          {[](FintRig& r) { r.in.next = r.Frame(IMAGE_FMT_NV12, 0, 168); }, {"Image widths mismatch"}},
          {[](FintRig& r) { r.in.next = r.Frame(IMAGE_FMT_NV12, 0, kWidth, 72); }, {"Image heights mismatch"}},
          {[](FintRig& r) { r.in.next = r.Frame(IMAGE_FMT_NV12_BREL); }, {"Image formats mismatch"}},
          {[](FintRig& r) { r.in.prev = r.in.next = r.Frame(IMAGE_FMT_NV12_Y); },
           {"Unsupported format", "Failed to get image limits"}},
          {[](FintRig& r) { r.in.prev = r.Frame(IMAGE_FMT_NV12, 0, kWidth, kHeight, 384); },
           {"Provided previous frame not compatible with the image limits"}},
          {[](FintRig& r) { r.in.next = r.Frame(IMAGE_FMT_NV12, 0, kWidth, kHeight, 65536 + 256); },
           {"Provided next frame not compatible with the image limits"}},
      });
}

// Border edges are inclusive: with 64 rows the last valid bottom is 63, so kHeight lies just
// outside, as does a left edge of -1. Five interpolations are one more than the four output slots
// of the parameter block.
TEST(Fint, RefusesBadControls) {
  const Messages border = {"Invalid black border controls", "Invalid interpolation controls"};
  ExpectRefusals(false, {"Invalid interpolation input parameters"},
                 {
                     {[](FintRig& r) { r.in.blk_size = 12; }, {"Invalid block size 12"}},
                     {[](FintRig& r) { r.in.num_interps = 5; }, {"Invalid number of interpolations 5 requested"}},
                     {[](FintRig& r) { r.in.bb_en = true, r.in.bb_inner.bottom = kHeight; },
                      Messages{"Invalid black border parameters provided"} + border},
                     {[](FintRig& r) { r.in.bb_en = true, r.in.bb_outer.left = -1; },
                      Messages{"Invalid black border outer parameters provided"} + border},
                 });
}

// Spoiling record 1 and leaving record 0 intact shows that the checks reach past the first record.
// Stride 32 is less than the 40 bytes that 20 blocks with two one-byte components take. With
// stride 65536 + 512 the size is raised to UINT32_MAX, so that the size cannot be the reason.
TEST(Fint, RefusesBadFieldsAndMaps) {
  const std::string forward = "Invalid forward motion vector field", stride = "Invalid metadata buffer stride";
  ExpectRefusals(
      false, {"Invalid single interpolation input parameters at index 1", "Invalid interpolation input parameters"},
      {
          {[](FintRig& r) { r.in.record[1].mv_comp_byte_width = 2; },
           {"mv_comp_byte_width must match across an interpolation round"}},
          {[](FintRig& r) { r.in.record[1].mv_fw.addr = 0; }, {"Null metadata buffer", forward}},
          {[](FintRig& r) { r.in.record[1].mv_fw.stride = 32; }, {stride, forward}},
          {[](FintRig& r) { r.in.record[1].mv_fw.stride = 65536 + 512, r.in.record[1].mv_fw.size = UINT32_MAX; },
           {stride, forward}},
          {[](FintRig& r) { r.in.record[1].mv_fw.stride = 1u << 29; }, {stride, forward}},  // times 8 rows wraps to 0
          {[](FintRig& r) { r.in.record[1].mv_bw.addr += 64; },
           {"Unaligned metadata buffer parameters", "Invalid backward motion vector field"}},
          {[](FintRig& r) { r.in.record[1].blend_map.size -= 1; },
           {"Invalid metadata buffer size", "Invalid blend map"}},
          {[](FintRig& r) {
             // Consistent in itself, since 8 rows of 128 bytes fill 1024, so only the difference
             // from the reference stride of 64 is left to refuse.
             r.in.record[1].fallback_map = {4096, 1024, 128};
           },
           {"Metadata buffer stride mismatches reference stride", "Invalid fallback map"}},
      });
}

TEST(Fint, RefusesBadOutputs) {
  const std::string outputs = "Invalid interpolation output parameters";
  // NV21 already fails against the NV12 input. NV12_BREL gets past that check and is refused
  // because output 0 is plain NV12.
  ExpectRefusals(false, {"Invalid output image", "Invalid single interpolation output parameters at index 1", outputs},
                 {
                     {[](FintRig& r) { r.out.output[1] = nullptr; }, {"Null output image"}},
                     {[](FintRig& r) { r.out.output[1] = r.Frame(IMAGE_FMT_NV12, 0, 168); },
                      {"Output image width mismatches input"}},
                     {[](FintRig& r) { r.out.output[1] = r.Frame(IMAGE_FMT_NV12, 0, kWidth, 72); },
                      {"Output image height mismatches input"}},
                     {[](FintRig& r) { r.out.output[1] = r.Frame(IMAGE_FMT_NV21); },
                      {"Invalid output image format based on provided input image format"}},
                     {[](FintRig& r) { r.out.output[1] = r.Frame(IMAGE_FMT_NV12_BREL); },
                      {"Output formats must match across interpolation rounds"}},
                     {[](FintRig& r) { r.out.output[1]->own_buf.addr += 2048; },
                      {"Provided output frame not compatible with the image limits"}},
                 });
  ExpectRefusals(false, {"Invalid stats buffer", outputs},
                 {
                     {[](FintRig& r) { r.in.stats_en = true; }, {"Null stats buffer"}},
                     {[](FintRig& r) {
                        // Non-null and one byte short of 0x80000, so the size check has to answer
                        // and not the null check.
                        r.in.stats_en = true, r.out.stats = {4096, 0x7FFFF};
                      },
                      {"Provided stats buffer does not satisfy required buffer properties"}},
                 });
}

TEST(Fint, RefusesBadGradientRequests) {
  const std::string inputs = "Invalid gradient input parameters", outputs = "Invalid gradient output parameters";
  // The shared ending is empty because input and output cases close with different messages. The
  // stats case sets a flag in the input but ends with the output message, since the buffer itself
  // is an output.
  ExpectRefusals(
      true, {},
      {
          {[](FintRig& r) { r.grad_in.blk_size = 4; }, {"Invalid block size", inputs}},
          {[](FintRig& r) { r.grad_in.prev = nullptr; }, {"Null images", "Invalid input images", inputs}},
          {[](FintRig& r) { r.grad_out.grad_fw.size -= 1; },
           {"Invalid metadata buffer size", "Invalid forward gradient field", outputs}},
          {[](FintRig& r) {
             r.grad_out.grad_bw = {4096, 4096, 128};
           },
           {"Metadata buffer stride mismatches reference stride", "Invalid backward gradient field", outputs}},
          {[](FintRig& r) { r.grad_in.stats_en = true; }, {"Null stats buffer", "Invalid stats buffer", outputs}},
      });
}

// These requests pass validation and fail one step later, either while the block is built or in
// the library's prepare call. Both records get width 0 because a difference between them would be
// refused earlier. Phase 65536 + 128 would look like a valid 128 if it were cut to 16 bits.
TEST(Fint, StartsNothingWhenTheBlockCannotBePrepared) {
  const std::string algo = "Failed to get Fint engine algo info", library = "Failed to prepare Fint engine, ret: 1";
  const Refusal cases[] = {
      {[](FintRig& r) { r.in.record[0].mv_comp_byte_width = r.in.record[1].mv_comp_byte_width = 0; },
       {"Failed to get Mv size selection", algo}},
      {[](FintRig& r) { r.in.num_candidates = 3; }, {"Failed to get number of candidates selection", algo}},
      {[](FintRig& r) { r.in.copy_prev = true; },
       {"Copy previous option currently unsupported", "Failed to get frame bypass setting", algo}},
      {[](FintRig& r) { r.in.prefetch_fifo_depth = 288; }, {"Failed to get prefetch fifo depth config", algo}},
      {[](FintRig& r) { r.in.record[1].phase = 257; }, {library}},
      {[](FintRig& r) { r.in.record[1].phase = 65536 + 128; }, {library}},
      {[](FintRig& r) { r.out.output[0]->own_buf.addr = 0; }, {library}},
  };
  for (const Refusal& refusal : cases) {
    AcquiredFint rig;
    LogCapture log;
    refusal.spoil(rig);
    EXPECT_EQ(rig.Process(ProcMode::kAsync), 1);
    EXPECT_EQ(log.Texts().back(), "Process: Failed to prepare Fint engine\n");
    EXPECT_EQ(TakeMessages(log), refusal.messages + Messages{"Failed to prepare Fint engine"});
    EXPECT_EQ(platform_calls("nJorvfrcWrapper_Update"), 0u);
    // The failed preparation must leave the adapter usable, so a gradient request on the same rig
    // succeeds.
    EXPECT_EQ(rig.ProcessGradient(), 0);
  }
}

TEST(Fint, ZeroInterpolationsAreNoRunButNeedAnEngine) {
  AcquiredFint rig;
  LogCapture log;
  // This clears the frame pointers too, so a request for zero interpolations succeeds even without
  // frames.
  rig.in = {};
  EXPECT_EQ(rig.Process(ProcMode::kAsync), 0);
  EXPECT_EQ(rig.adapter.Wait(nullptr), 0);
  EXPECT_EQ(platform_calls("nJorvfrcWrapper_Prepare"), 0u);
  rig.adapter.Release();
  EXPECT_EQ(rig.Process(ProcMode::kAsync), 1);
}

TEST(Fint, AcceptsTheInvertedBoxOfAnAllBlackFrame) {
  AcquiredFint rig;
  rig.in.bb_en = true;
  // An empty box has bottom = top - 1 and right = left - 1, here at the centre of 64 rows and 160
  // columns. Insisting on top <= bottom would refuse a frame that is black throughout.
  rig.in.bb_inner = rig.in.bb_outer = {32, 31, 80, 79};
  EXPECT_EQ(rig.Process(ProcMode::kSync), 0);
}

TEST(Fint, ReportsAFrameThatWasNeverCompressedAndLeavesTheOutputs) {
  AcquiredFint rig;
  LogCapture log;
  // The format says compressed, but the memory holds plain fill bytes. Validation does not notice,
  // so Process returns 0 and the failure arrives through Wait.
  rig.in.prev = rig.in.next = rig.Frame(IMAGE_FMT_NV12_BREL);
  image_mem_fill(rig.out.output[0], 77);
  zod::Status status = 0;
  EXPECT_EQ(rig.Process(ProcMode::kAsync), 0);
  EXPECT_EQ(rig.adapter.Wait(&status), 1);
  EXPECT_EQ(status, 1u);
  // Image 2 is output 0, filled with 77 above; the replacement input was appended behind the four
  // original frames.
  EXPECT_THAT(rig.images[2].Bytes(), Each(77));
}

TEST(Fint, CleansTheCacheAsAsked) {
  AcquiredFint rig;
  // With one interpolation, output 1 and the fields of record 1 must stay out of the cleaned
  // ranges.
  rig.in.num_interps = 1;
  rig.in.stats_en = true;
  rig.out.stats = rig.Stats();
  const auto image = [&](int i) { return RangeOf(rig.images[i].memory); };
  const auto field = [&](int i) { return RangeOf(rig.fields[i]); };
  const std::pair<ProcOpts, std::vector<Range>> cases[] = {
      {{.clean_inputs = true}, {image(0), image(1)}},
      {{.clean_metadata = true}, {field(0), field(1), field(2), field(3)}},
      {{.clean_outputs = true}, {image(2)}},
      {{.clean_stats = true}, {RangeOf(rig.fields.back())}},
  };
  for (const auto& [opts, ranges] : cases) {
    CleanRecorder cleans;
    EXPECT_EQ(rig.adapter.Process(ProcMode::kSync, rig.in, rig.out, opts), 0);
    EXPECT_EQ(cleans.ranges, ranges);
  }
}

TEST(FintParamBlock, TellsTheTenBitFormatsApartInItsTail) {
  FintRig rig;
  rig.in.prev = rig.in.next = rig.Frame(IMAGE_FMT_P010);
  rig.out.output[0] = rig.out.output[1] = rig.Frame(IMAGE_FMT_TP10_BREL);
  FintParamBlock block;
  ASSERT_EQ(BuildParamBlock(rig.in, rig.out, block), 0);
  EXPECT_THAT(ValuesAt<uint32_t>(block, 0x004, 3), ElementsAre(7, 0, 1));
  EXPECT_THAT(ValuesAt<uint32_t>(block, 0x01C, 1), ElementsAre(256));  // samples, not bytes
  // Third word in the entry of the first output: the stride, which is 0 for a compressed frame.
  EXPECT_THAT(ValuesAt<uint32_t>(block, 0x034, 1), ElementsAre(0));
  EXPECT_THAT(ValuesAt<uint8_t>(block, 0x176, 1), ElementsAre(1));

  // The same block is filled a second time, so values from the first build must be replaced.
  rig.in.prev = rig.in.next = rig.Frame(IMAGE_FMT_P010_BREL);
  ASSERT_EQ(BuildParamBlock(rig.in, rig.out, block), 0);
  EXPECT_EQ(block.tail.prev_format, IMAGE_FMT_P010_BREL);
  EXPECT_EQ(block.tail.next_format, IMAGE_FMT_P010_BREL);
  EXPECT_THAT(block.tail.output_format, ElementsAre(IMAGE_FMT_TP10_BREL, IMAGE_FMT_TP10_BREL, 0, 0));
}

TEST(FintParamBlock, CarriesOnlyFramesFieldsAndOneSettingInGradientMode) {
  FintRig rig;
  rig.grad_in.prev = rig.grad_in.next = rig.Frame(IMAGE_FMT_TP10_BREL);
  FintParamBlock block;
  BuildParamBlock(rig.grad_in, rig.grad_out, block);
  EXPECT_THAT(ValuesAt<uint32_t>(block, 0x004, 3), ElementsAre(7, 1, 1));
  EXPECT_THAT(ValuesAt<uint32_t>(block, 0x05C, 6), ElementsAre(uint32_t(rig.grad_out.grad_fw.addr), 1024, 64,
                                                               uint32_t(rig.grad_out.grad_bw.addr), 1024, 64));
  // The motion field entries of interpolation mode start at 0x074. Together with the last check
  // this catches interpolation settings that stray into a gradient block.
  EXPECT_THAT(ValuesAt<uint8_t>(block, 0x074, 0x16E - 0x074), Each(0));
  EXPECT_THAT(ValuesAt<uint8_t>(block, 0x16E, 9), ElementsAre(3, 0, 0, 0, 0, 0, 1, 0, 1));
  EXPECT_THAT(ValuesAt<uint8_t>(block, 0x177, 412 - 0x177), Each(0));
}

TEST(Fint, KnowsItsFormatsAndLimits) {
  LogCapture log;
  std::vector<uint32_t> supported;
  for (uint32_t fmt = 0; fmt < 30; ++fmt) {
    if (Fint::FmtSupported(image_fmt_t(fmt))) supported.push_back(fmt);
  }
  EXPECT_THAT(supported, ElementsAre(1, 4, 7, 9, 17, 20, 22));
  EXPECT_THAT(
      Fint::GetImageLimits(IMAGE_FMT_TP10_BREL, 16),
      testing::Pair(0, testing::FieldsAre(160, 64, 4096, 4096, ImageLimits().max_area, 16, 16, 512, 16, 4096, 1)));
  // On failure the limits hold an unbounded width, so a caller must look at the status before
  // using them.
  const auto [status, limits] = Fint::GetImageLimits(IMAGE_FMT_NV12, 12);
  EXPECT_EQ(status, 1);
  EXPECT_EQ(limits.max_width, UINT32_MAX);
}

}  // namespace

// The suite gets the plain rig, whose adapter is not yet initialised or acquired.
INSTANTIATE_TYPED_TEST_SUITE_P(Fint, AdapterLifeCycle, FintRig);

}  // namespace test
