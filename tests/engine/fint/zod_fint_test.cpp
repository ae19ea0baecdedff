/*
 * Drives ZodFint, the layer that turns requests with algorithm descriptors into requests for the
 * Fint adapter, and checks it by the parameter block that reaches the platform, by status codes
 * and by log messages. Rig builds a complete, valid request for two outputs; tests change its
 * records, pointers or controls and then call Process. Block runs such a request and returns the
 * recorded library block, whose bytes are compared by offset. Init has to come before SetCtrls and
 * Process.
 */
#include "engine/fint/zod_fint.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/core/algo_desc.h"
#include "engine/observers.h"
#include "jorv.h"
#include "support/owned_image.h"

namespace test {
namespace {

using namespace zod::fint;
using testing::Each;
using testing::ElementsAre;
using Bytes = std::vector<uint8_t>;

// Two outputs at a third and two thirds of the way, without motion.
struct Rig {
  // Layout is static because it runs in the initialiser list, and desc is declared before the
  // images because they are built from it.
  explicit Rig(uint32_t width = 320, uint32_t height = 128, uint32_t blk_size = 8)
      : desc(Layout(width, height)), prev(desc), next(desc), outputs{OwnedImage(desc), OwnedImage(desc)} {
    platform_reset();
    EXPECT_EQ(fint.Init(), 0);
    EXPECT_EQ(fint.Acquire({-1, config_buf.address(), 4096}), 0);
    EXPECT_EQ(zod_mc_config_setup(&config, {.strength = kMcStrengthDefault}), 0);

    const zod_algo_mv_desc_t grid = {kMvFormat8, width / blk_size, height / blk_size};
    const zod_algo_mv_interp_out_desc_t interp_desc = {grid, grid, grid};
    in = {.mc_config = &config, .prev = &prev.image, .next = &next.image, .num_interps = 2};
    for (int i = 0; i < 2; ++i) {
      memory[i] = Buffer(zod::algo::MvInterpOutSize(interp_desc));
      EXPECT_EQ(zod_algo_mv_interp_out_init(&interp[i], &interp_desc, memory[i].data(), memory[i].size()), 0);
      // 85 / 256 and 171 / 256 are about one and two thirds. The lfb values 1 and 255 differ from
      // them, so swapped fields would show in the block.
      interp[i].interp_pos = i == 0 ? 85 : 171;
      interp[i].interp_pos_lfb = i == 0 ? 1 : 255;
      // The request points into this object, so later changes to interp reach Process, and a rig
      // must not be copied or moved.
      in.mv_interp[i] = &interp[i];
      out.output[i] = &outputs[i].image;
    }
  }

  static image_fmt_desc_t Layout(uint32_t width, uint32_t height) {
    const ImageLimits limits = {.stride_align = 256, .scanline_align = 32};
    image_fmt_desc_t desc;
    EXPECT_EQ(limits.GetAlignedImageFmtDesc(IMAGE_FMT_NV12, width, height, desc), 0);
    return desc;
  }

  int32_t Process() { return fint.Process(zod::hw::ProcMode::kSync, in, out, {}); }
  JorvfrcParam Block() {
    // The recorder must exist before Process runs; at(0) throws if no block was recorded.
    Recorder<JorvfrcParam> blocks;
    EXPECT_EQ(Process(), 0);
    return blocks.events.at(0);
  }
  // Only the descriptors change, not the memory. All four fields of both records get the same
  // width, so the consistency checks pass and the derived block size is what gets tested.
  void SetGridWidth(uint32_t columns) {
    for (auto& record : interp) {
      for (auto* field : {&record.mv.forward, &record.mv.backward, &record.blend_map, &record.fb_map}) {
        field->desc.width = columns;
      }
    }
  }

  image_fmt_desc_t desc;
  OwnedImage prev, next, outputs[2];
  Buffer config_buf{4096}, memory[2];
  McConfig config;
  zod_algo_mv_interp_out_t interp[2];
  InterpInParams in;
  InterpOutParams out;
  ZodFint fint;
};

uint32_t LowHalf(const void* pointer) { return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(pointer)); }

TEST(ZodFint, DescribesTwoFullHdOutputsToTheEngine) {
  Rig rig(1920, 1080);
  ASSERT_EQ(rig.fint.SetCtrls({9, 64}), 0);
  for (auto& record : rig.interp) {
    record.meta = {
        .valid = 1, .bb_box = {140, 939, 0, 1919}, .bb_outer_box = {104, 975, 0, 1919}, .grad_filter_mode = 1};
  }
  const JorvfrcParam block = rig.Block();

  // Little-endian 16-bit values come first: 0x0438 is 1080 and 0x0780 is 1920.
  EXPECT_EQ(ValuesAt<uint8_t>(block, 0, 8), (Bytes{0x38, 0x04, 0x80, 0x07, 1, 0, 0, 0}));
  const std::pair<size_t, const OwnedImage*> frames[] = {
      {0x014, &rig.prev}, {0x020, &rig.next}, {0x02C, &rig.outputs[0]}, {0x038, &rig.outputs[1]}};
  for (const auto& [offset, frame] : frames) {
    // 1080 rows are aligned to 1088 and 1920 bytes to a stride of 2048, so an NV12 frame takes
    // 2048 * 1088 * 3 / 2 = 0x330000 bytes.
    EXPECT_THAT(ValuesAt<uint32_t>(block, offset, 3), ElementsAre(LowHalf(frame->memory.data()), 0x330000, 0x80800));
  }
  const auto& second = rig.interp[1];
  const std::pair<size_t, const zod_algo_mv_t*> fields[] = {
      {0x074, &second.mv.forward}, {0x0A4, &second.mv.backward}, {0x0D4, &second.blend_map}, {0x104, &second.fb_map}};
  for (const auto& [offset, field] : fields) {
    // Entries are 12 bytes long, so offset + 12 is the entry of the second output. The grid has
    // 1080 / 8 = 135 rows, which at a stride of 0x200 make 0x10E00 bytes. The six zeros are the
    // entries of a third and fourth output.
    EXPECT_THAT(ValuesAt<uint32_t>(block, offset + 12, 9),
                ElementsAre(LowHalf(field->arrays.level[0].data), 0x10E00, 0x200, 0, 0, 0, 0, 0, 0));
  }
  EXPECT_THAT(ValuesAt<uint16_t>(block, 0x140, 8), ElementsAre(140, 939, 0, 1919, 104, 975, 0, 1919));
  // 0x55 and 0xAB are the positions 85 and 171, and the next group holds the lfb values 1 and
  // 0xFF. Each group has four 16-bit slots, of which two outputs fill two.
  EXPECT_EQ(ValuesAt<uint8_t>(block, 0x150, 39),
            (Bytes{0,    0, 0, 0, 2, 0, 0, 0, 0, 0, 0x55, 0, 0xAB, 0, 0, 0, 0, 0, 1, 0,
                   0xFF, 0, 0, 0, 0, 0, 8, 0, 8, 0, 1,    0, 0,    0, 0, 1, 0, 1, 0}));
  EXPECT_THAT(ValuesAt<uint32_t>(block, 0x188, 5), ElementsAre(2, 0, 0, 0, 0));
}

TEST(ZodFint, ScalesTheBordersOfTheFirstOutputThatIsNoCopy) {
  Rig rig(320, 128, 16);
  rig.in.bb_scale = 2;
  rig.config.interp.weight_gain = 5;
  rig.config.interp.grad_gain = 6;
  // Marks the first output as a copy of the left frame, so the borders have to come from record 1.
  rig.interp[0].left_equiv = 1;
  rig.interp[1].meta = {.valid = 1, .bb_box = {3, 10, 0, 20}, .bb_outer_box = {2, 11, 0, 21}};
  const JorvfrcParam block = rig.Block();
  // Low edges scale as 3 * 2 = 6. High edges are inclusive and scale as (10 + 1) * 2 - 1 = 21,
  // which keeps both pixels of the last scaled row inside.
  EXPECT_THAT(ValuesAt<uint16_t>(block, 0x140, 9), ElementsAre(6, 21, 0, 41, 4, 23, 0, 43, /*16-pixel blocks*/ 1));
  EXPECT_THAT(ValuesAt<uint16_t>(block, 0x16A, 2), ElementsAre(5, 6));
  EXPECT_EQ(block.black_border_enable, 1);
}

TEST(ZodFint, KeepsItsControlsUntilValidOnesCome) {
  Rig rig;
  LogCapture log;
  EXPECT_EQ(rig.fint.SetCtrls({5, 96}), 0);
  // Refused controls must leave the accepted pair 5 and 96 in force, which the block below shows.
  EXPECT_EQ(rig.fint.SetCtrls({3, 0}), 1);
  EXPECT_EQ(rig.fint.SetCtrls({1, 257}), 1);
  EXPECT_EQ(TakeMessages(log), (Messages{"Unsupported number of candidates 3", "Invalid interpolation ctrls",
                                         "Unsupported prefetch fifo depth 257", "Invalid interpolation ctrls"}));
  const JorvfrcParam block = rig.Block();
  EXPECT_EQ(block.candidates, 1);
  // The depth is stored in steps of 32: 96 / 32 = 3.
  EXPECT_EQ(block.prefetch_fifo_depth, 3u);
}

TEST(ZodFint, RefusesBadRequests) {
  const Messages inputs = {"Invalid interpolation input parameters"};
  const Messages null = Messages{"Received NULL input parameters"} + inputs;
  const Messages metadata = Messages{"Received invalid metadata parameters"} + inputs;
  // Grid widths 32 and 0 give block sizes 10 (320 / 32) and 0, which pass this layer and are
  // refused by the adapter. Width 30 does not divide 320 and stops earlier.
  const Messages adapter = inputs + Messages{"Invalid process parameters"};
  // Null pointers give status 2, the other refusals 1. The innermost message stands apart in
  // `first` because it also serves as the trace; `then` lists the outer ones.
  const struct {
    void (*spoil)(Rig&);
    int32_t status;
    const char* first;
    Messages then;
  } cases[] = {
      {[](Rig& r) { r.in.num_interps = 5; }, 1, "Invalid number of interpolations 5 specified", inputs},
      {[](Rig& r) { r.in.mc_config = nullptr; }, 2, "Null mc config", null},
      {[](Rig& r) { r.in.next = nullptr; }, 2, "Null input frame", null},
      {[](Rig& r) { r.in.mv_interp[1] = nullptr; }, 2, "Null mv_interp at index 1", null},
      {[](Rig& r) { r.interp[1].mv.backward.desc.format = 2; }, 1, "Invalid mv format", metadata},
      {[](Rig& r) { r.interp[0].mv.forward.desc.format = 1; }, 1, "Mv descriptor not consistent with reference",
       metadata},
      {[](Rig& r) { r.interp[1].blend_map.desc.format = 1; }, 1, "Invalid blend factors format", metadata},
      {[](Rig& r) { r.interp[1].blend_map.desc.height = 9; }, 1,
       "Blend factors descriptor not consistent with mv descriptor", metadata},
      {[](Rig& r) { r.interp[1].fb_map.desc.format = 1; }, 1, "Invalid lf factors format", metadata},
      {[](Rig& r) { r.interp[1].fb_map.desc.width = 9; }, 1, "Lf factors descriptor not consistent with mv descriptor",
       metadata},
      {[](Rig& r) { r.interp[1].meta.bb_outer_box.left = 1; }, 1, "Invalid black border specifications", inputs},
      {[](Rig& r) { r.out.output[1] = nullptr; },
       2,
       "Null output frame at index 1",
       {"Received NULL output parameters", "Invalid interpolation output parameters"}},
      {[](Rig& r) { r.SetGridWidth(30); },
       1,
       "Image width not divisible by motion vector width",
       {"Failed to get block size", "Failed to get interpolation hardware controls",
        "Failed to get interp hardware input parameters"}},
      {[](Rig& r) { r.SetGridWidth(32); }, 1, "Invalid block size 10", adapter},
      {[](Rig& r) { r.SetGridWidth(0); }, 1, "Invalid block size 0", adapter},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.first);
    Rig rig;
    LogCapture log;
    c.spoil(rig);
    EXPECT_EQ(rig.Process(), c.status);
    EXPECT_EQ(TakeMessages(log), Messages{c.first} + c.then);
    EXPECT_EQ(platform_calls("nJorvfrcWrapper_Prepare"), 0u);
  }
}

TEST(ZodFint, NeedsNoRecordsOrOutputsForZeroInterpolations) {
  Rig rig;
  // num_interps falls back to 0 and the record pointers to null, while the config and both frames
  // stay.
  rig.in = {.mc_config = &rig.config, .prev = rig.in.prev, .next = rig.in.next};
  rig.out = {};
  EXPECT_EQ(rig.Process(), 0);
  EXPECT_EQ(platform_calls("nJorvfrcWrapper_Prepare"), 0u);
}

TEST(ZodFint, FailsWithoutInit) {
  // A bare object, since the constructor of Rig calls Init. The empty requests also hold null
  // pointers, yet the status is 1 and not the 2 for null input, so the missing Init is noticed
  // first.
  ZodFint fint;
  EXPECT_EQ(fint.SetCtrls({}), 1);
  EXPECT_EQ(fint.Process({}, InterpInParams{}, InterpOutParams{}, {}), 1);
  EXPECT_EQ(fint.Process({}, GradInParams{}, GradOutParams{}, {}), 1);
}

TEST(ZodFint, WritesEachFramesGradientIntoItsOwnImage) {
  Rig rig;
  LogCapture log;
  // Only prev gets texture while next stays flat, so just one of the two gradients may differ from
  // zero.
  rig.prev.Randomize(1);
  zod_algo_img_desc_t desc;
  // Gradient images have a quarter of the frame size on each side: 320x128 gives 80x32.
  ASSERT_EQ(zod_algo_get_img_desc(kAlgoImgFormat420, 80, 32, 0, 0, &desc), 0);
  const uint32_t size = zod_algo_img_desc_get_size(&desc);
  // Each start value is the opposite of the expected result: 0 where values above 0 must appear,
  // and 9 where 0 must appear. An image that was left untouched therefore fails.
  const Buffer forward_memory(size, 0), backward_memory(size, 9);
  zod_algo_img_t forward, backward;
  ASSERT_EQ(zod_algo_img_init(&forward, &desc, forward_memory.data(), size), 0);
  ASSERT_EQ(zod_algo_img_init(&backward, &desc, backward_memory.data(), size), 0);
  const GradInParams in = {&rig.config, rig.in.prev, rig.in.next};
  const auto process = [&](GradOutParams out) { return rig.fint.Process(zod::hw::ProcMode::kSync, in, out, {}); };

  EXPECT_EQ(process({.grad_bw = &backward, .grad_fw = &forward}), 0);
  EXPECT_THAT(Bytes(forward.frame.luma, forward.frame.luma + 80), Each(testing::Gt(0)));
  EXPECT_THAT(Bytes(backward.frame.luma, backward.frame.luma + 80), Each(0));

  EXPECT_EQ(process({.grad_fw = &forward}), 2);
  // Only the descriptor changes, so the dimension check has to answer, with status 1 instead of 2.
  backward.desc.dim.width = 81;
  EXPECT_EQ(process({.grad_bw = &backward, .grad_fw = &forward}), 1);
  EXPECT_EQ(TakeMessages(log),
            (Messages{"Null output gradient", "Received NULL output parameters", "Invalid gradient output parameters",
                      "Invalid gradient image dimensions 81x32, expected dimensions: 80x32",
                      "Invalid gradient backward image", "Invalid gradient output parameters"}));
}

}  // namespace
}  // namespace test
