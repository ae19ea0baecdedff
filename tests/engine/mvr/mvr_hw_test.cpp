/*
 * Drives the Mvr adapter, which refines motion vectors in two passes. Pass 1 makes 32x32 vectors
 * and cross-check verdicts from quarter-size frames; pass 2 reads these with the 8x8 vectors and
 * larger frames and writes refined vectors, verdicts and results. The rig wires the outputs of
 * pass 1 straight in as inputs of pass 2. Tests read the built blocks by offset, provoke refusals
 * and preparation failures, and compare results across frame formats and vector widths. Init and
 * Acquire must precede Process, which prepares the requested passes and then starts them together.
 */
#include "engine/mvr/mvr_hw.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <deque>

#include "brel_layout.h"
#include "engine/adapter_life_cycle.h"
#include "engine/mvr/mvr_param_block.h"
#include "engine/observers.h"
#include "support/owned_image.h"
#include "zox/memory/align.h"

namespace test {
namespace {

using namespace zod::hw::mvr;
using testing::Each;
using testing::ElementsAre;
using testing::FieldsAre;

// A request for both passes on flat frames without motion, in rows of 256 elements.
struct MvrRig {
  static constexpr const char *kName = "Mvr", *kLibrary = "Jorvmvr", *kWaitName = "Wait()";

  explicit MvrRig(uint32_t width = 192, uint32_t height = 160, uint32_t component_bytes = 1) {
    const MvrConfig config = {width, height, component_bytes, 3,      3,          3, 4, 400, 20000, 32, 0, 400, 20000,
                              32,    32,     {1, 0},          {2, 4}, {511, 511}, 5, 2, 6};
    // Coarse rows are rounded up: 1080 / 8 = 135 rows give 34 rows of 32-pixel blocks.
    const uint32_t rows = height / 8, coarse_rows = zox::DivUp(rows, 4);
    const auto vectors = [&](uint32_t count) {
      return MvrMvBidir{Field(2 * component_bytes, count), Field(2 * component_bytes, count)};
    };
    const MvrMvBidir mv8 = vectors(rows);
    // The outputs are made first because those of pass 1 are handed to pass 2 as inputs below.
    // Both passes also read the same mv8 buffers.
    out.pass1 = {vectors(coarse_rows), Field(1, rows)};
    out.pass2 = {vectors(rows), Field(1, rows), Field(32, rows)};
    in.pass1 = {Frame(width / 4, height / 4), Frame(width / 4, height / 4), mv8, config};
    // Pass 2 takes frames of half size as long as full_res is false; a test that sets the flag
    // must supply full-size frames as well.
    in.pass2 = {false, Frame(width / 2, height / 2), Frame(width / 2, height / 2), mv8, out.pass1.mv32, out.pass1.xchk,
                config};
  }

  const image_t* Frame(uint32_t width, uint32_t height, image_fmt_t fmt = IMAGE_FMT_NV12_Y, uint32_t stride = 0) {
    return &images.emplace_back(DescOf(fmt, width, height, stride ? stride : zox::AlignUp(width, 256), height)).image;
  }
  MvrMetaBuf Field(uint32_t element_bytes, uint32_t rows) {
    // 256 elements per row cover 2048 pixels in 8-pixel blocks, whatever the width of the frame.
    const uint32_t stride = 256 * element_bytes;
    return {fields.emplace_back(stride * rows).address(), stride * rows, stride};
  }

  int32_t Process(ProcMode mode) { return adapter.Process(mode, in, out, {true, true, true}); }
  uint8_t& FirstVerdict() const { return *reinterpret_cast<uint8_t*>(out.pass2.xchk.addr); }
  void ClearOutput() { FirstVerdict() = 0; }
  // Flat frames without motion give the verdict 3, while a cleared buffer holds 0.
  bool HasOutput() const { return FirstVerdict() == 3; }

  std::deque<OwnedImage> images;
  std::deque<Buffer> fields;
  MvrInParams in;
  MvrOutParams out;
  Buffer config_buf{4096};
  // Declared last and thus destroyed before the memory that it was given.
  Mvr adapter;
};

struct AcquiredMvr : MvrRig {
  template <class... Shape>
  explicit AcquiredMvr(Shape... shape) : MvrRig(shape...) {
    platform_reset();
    EXPECT_EQ(adapter.Init(), 0);
    EXPECT_EQ(adapter.Acquire({config_buf.address(), 4096}), 0);
  }
};

// A buffer takes three words in the block, with the address cut to its low 32 bits.
auto Entry(const MvrMetaBuf& buf) { return ElementsAre(uint32_t(buf.addr), buf.size, buf.stride); }

TEST(MvrParamBlock, DescribesPass1OfAFullHdPair) {
  const MvrRig rig(1920, 1080);
  JorvmvrParam block;
  ASSERT_EQ(BuildPass1Block(rig.in, rig.out, block), 0);
  const auto words = [&](size_t offset, size_t count) { return ValuesAt<uint32_t>(block, offset, count); };

  EXPECT_THAT(ValuesAt<uint16_t>(block, 0, 6), ElementsAre(1080, 1920, 2, 0, 0, 0));
  // A quarter of 1920 is 480 bytes, aligned to a stride of 512; times 270 rows that makes 0x21C00.
  EXPECT_THAT(words(20, 6), ElementsAre(uint32_t(rig.images[0].memory.address()), 0x21C00, 0x200,
                                        uint32_t(rig.images[1].memory.address()), 0x21C00, 0x200));
  EXPECT_THAT(words(44, 3), Entry(rig.in.pass1.mv8.fw));
  EXPECT_THAT(words(68, 3), Entry(rig.in.pass1.mv8.bw));
  EXPECT_THAT(words(104, 3), ElementsAre(uint32_t(rig.out.pass1.xchk.addr), 0x8700, 0x100));
  // 34 rows of 512 bytes make 0x4400. The verdicts above have 135 rows of 256 bytes, which is
  // 0x8700.
  EXPECT_THAT(words(116, 3), ElementsAre(uint32_t(rig.out.pass1.mv32.fw.addr), 0x4400, 0x200));
  EXPECT_THAT(words(128, 3), Entry(rig.out.pass1.mv32.bw));
  // Offsets 56, 80 and 92 hold the 32x32 vectors and verdicts that pass 2 reads, 140 its results
  // and 152 the stats, so all of them stay empty here.
  for (const size_t unused : {56, 80, 92, 140, 152}) EXPECT_THAT(words(unused, 3), Each(0));
  EXPECT_THAT(words(164, 7), ElementsAre(0, 0, 0, 0, 1, 1, 0));
  EXPECT_THAT(words(192, 10), ElementsAre(511, 511, 3, 3, 3, 4, 20000, 400, 0, 32));
  EXPECT_THAT(words(248, 6), ElementsAre(20000, 400, 2, 4, 32, 32));
  EXPECT_THAT(words(324, 8), ElementsAre(5, 6, 2, 1, 0, 0, 0, 0));
}

TEST(MvrParamBlock, PutsEveryValueOfPass2InItsPlace) {
  MvrRig rig;
  rig.in.pass = PassId::kPass2;
  rig.in.pass2.full_res = true;
  rig.in.pass2.prev = rig.in.pass2.next = rig.Frame(192, 160, IMAGE_FMT_NV12_BREL);
  // Nearly every value is different, so a swapped or dropped one shows in the comparison below.
  // The builder is called directly, without the checks of Process, so the numbers need not form a
  // workable request.
  rig.in.pass2.config = {192, 160, 2,  3,        4,        5,        6,  7,  8,  9,  10,   11,
                         12,  13,  14, {15, 16}, {17, 18}, {19, 20}, 21, 22, 23, 24, true, {26, 27, 28}};
  rig.out.pass2.stats = {8192, 4096};
  JorvmvrParam block;
  ASSERT_EQ(BuildPass2Block(rig.in, rig.out, block), 0);

  EXPECT_THAT(ValuesAt<uint32_t>(block, 4, 2), ElementsAre(1, 1));
  EXPECT_EQ(block.prev.stride, 0);
  const auto& in = rig.in.pass2;
  const auto& out = rig.out.pass2;
  size_t offset = 44;
  // Nine entries of 12 bytes fill offsets 44 to 152. The 8x8 and 32x32 input fields alternate, so
  // the list must keep this order.
  for (const MvrMetaBuf& buf :
       {in.mv8.fw, in.mv32.fw, in.mv8.bw, in.mv32.bw, in.xchk, out.xchk, out.mv8.fw, out.mv8.bw, out.results}) {
    EXPECT_THAT(ValuesAt<uint32_t>(block, offset, 3), Entry(buf)) << offset;
    offset += 12;
  }
  // The words begin with the stats entry: address, size and a zero in place of a stride. The block
  // does not follow the order of the config: the pairs 7, 8 and 9, 10 come out as 8, 7 and 10, 9.
  EXPECT_EQ(
      ValuesAt<uint32_t>(block, 152, 47),
      (std::vector<uint32_t>{8192, 4096, 0,  1,  16, 1,  1, 1, 15, 1, 19, 20, 3, 4, 5, 6, 8, 7, 10, 9,  26, 27, 28, 24,
                             12,   11,   17, 18, 14, 13, 0, 1, 1,  1, 1,  0,  0, 0, 0, 0, 0, 0, 0,  21, 23, 22, 0}));
}

TEST(Mvr, PreparesTheRequestedPassesAndStartsOnce) {
  // Pass 1 cleans 2 frames and 5 fields, pass 2 cleans 2 frames and 9 fields. Both together give 7
  // + 11 = 18, so buffers that the passes share are counted twice.
  const struct {
    PassId pass;
    std::vector<uint32_t> blocks;
    size_t cleans;
  } cases[] = {{PassId::kBoth, {0, 1}, 18}, {PassId::kPass1, {0}, 7}, {PassId::kPass2, {1}, 11}};
  for (const auto& c : cases) {
    AcquiredMvr rig;
    Recorder<JorvmvrParam> prepared;
    CleanRecorder cleans;
    rig.in.pass = c.pass;
    EXPECT_EQ(rig.Process(ProcMode::kSync), 0);
    std::vector<uint32_t> blocks;
    for (const JorvmvrParam& block : prepared.events) blocks.push_back(block.pass);
    EXPECT_EQ(blocks, c.blocks);
    EXPECT_EQ(cleans.ranges.size(), c.cleans);
    // One start serves both passes; what differs is the number of prepared blocks.
    EXPECT_EQ(platform_calls("nJorvmvrWrapper_Update"), 1u);
    // HasOutput reads a verdict of pass 2, so it must stay false when pass 1 runs alone.
    EXPECT_EQ(rig.HasOutput(), c.pass != PassId::kPass1);
  }
}

TEST(Mvr, RefusesBadRequestsBeforeItTouchesAnything) {
  const std::string pass1 = "Invalid process parameters for Mvr pass 1",
                    pass2 = "Invalid process parameters for Mvr pass 2";
  const std::string images = "Invalid input prev/next images", null = "Null metadata buffer";
  const std::string forward = "Invalid forward motion vector field", backward = "Invalid backward motion vector field";
  // Messages go from the innermost check outward. With a null frame in both passes just pass 1
  // reports, so checking stops at the first pass that fails. An unknown pass id adds no message of
  // its own.
  const struct {
    void (*spoil)(MvrRig&);
    Messages messages;
  } cases[] = {
      {[](MvrRig& r) { r.in.pass = PassId(3); }, {}},
      {[](MvrRig& r) { r.in.pass1.prev = r.in.pass2.prev = nullptr; }, {"Null images", images, pass1}},
      {[](MvrRig& r) { r.in.pass1.config.height = 164; },
       {"Frame width and height must be aligned to 8x8", images, pass1}},
      {[](MvrRig& r) { r.in.pass1.next = r.Frame(50, 40); }, {"Image widths mismatch", images, pass1}},
      {[](MvrRig& r) { r.in.pass1.next = r.Frame(48, 40, IMAGE_FMT_NV12_Y, 512); },
       {"Image strides mismatch", images, pass1}},
      {[](MvrRig& r) { r.in.pass1.config.height = 168; }, {"Incorrect image height 40 for ds_factor 4", images, pass1}},
      {[](MvrRig& r) { r.in.pass2.full_res = true; }, {"Incorrect image width 96 for ds_factor 1", images, pass2}},
      {[](MvrRig& r) { r.in.pass1.prev = r.in.pass1.next = r.Frame(48, 40, IMAGE_FMT_P010_Y); },
       {"Unsupported format 18", "Failed to get image limits", images, pass1}},
      {[](MvrRig& r) { r.in.pass1.prev = r.in.pass1.next = r.Frame(48, 40, IMAGE_FMT_NV12_Y, 128); },
       {"Provided previous frame not compatible with the image limits", images, pass1}},
      {[](MvrRig& r) { r.in.pass1.mv8.bw.stride = 256; },
       {"Forward and backward motion vector fields must have matching strides", "Invalid input MV 8x8 unrefined field",
        pass1}},
      {[](MvrRig& r) { r.out.pass1.mv32.bw.addr = 0; },
       {null, backward, "Invalid output MV 32x32 refined field", pass1}},
      {[](MvrRig& r) { r.out.pass1.xchk.stride = 500; },
       {"Unaligned metadata buffer parameters", "Invalid output crosscheck 8x8 unrefined field", pass1}},
      {[](MvrRig& r) { r.in.pass1.config.stats_en = true; }, {"Invalid stats buffer", pass1}},
      {[](MvrRig& r) { r.in.pass2.mv8.fw.addr = 0; }, {null, forward, "Invalid input MV 8x8 unrefined field", pass2}},
      {[](MvrRig& r) { r.in.pass2.mv32.fw.addr = 0; }, {null, forward, "Invalid input MV 32x32 refined field", pass2}},
      // 20 rows of 32 bytes, rounded up to 256
      {[](MvrRig& r) {
         // The 24 verdicts of a row fit in 32 bytes, and 20 * 32 = 640 is rounded up to 768, so
         // 767 is one byte short.
         r.in.pass2.xchk = {4096, 767, 32};
       },
       {"Invalid metadata buffer size", "Invalid input crosscheck 8x8 unrefined field", pass2}},
      {[](MvrRig& r) { r.out.pass2.mv8.bw.addr = 0; }, {null, backward, "Invalid output MV 8x8 refined field", pass2}},
      {[](MvrRig& r) {
         // Cut to 16 bits this stride would be 512. The size is at its maximum, so it cannot be
         // the reason for the refusal.
         r.out.pass2.xchk = {4096, UINT32_MAX, 65536 + 512};
       },
       {"Invalid metadata buffer stride", "Invalid output crosscheck 8x8 refined field", pass2}},
      {[](MvrRig& r) { r.out.pass2.results.stride = 736; },
       {"Invalid metadata buffer stride", "Invalid output SAD 8x8 field", pass2}},
      {[](MvrRig& r) {
         r.in.pass2.config.stats_en = true, r.out.pass2.stats = {4096, 4095};
       },
       {"Invalid stats buffer", pass2}},
  };
  for (const auto& c : cases) {
    AcquiredMvr rig;
    LogCapture log;
    CleanRecorder cleans;
    c.spoil(rig);
    EXPECT_EQ(rig.Process(ProcMode::kSync), 1);
    EXPECT_EQ(TakeMessages(log), c.messages + Messages{"Invalid process parameters"});
    // All clean options are on, so an empty list shows that the refusal came before the first
    // clean.
    EXPECT_THAT(cleans.ranges, testing::IsEmpty());
    EXPECT_EQ(platform_calls("nJorvmvrWrapper_Prepare") + platform_calls("nJorvmvrWrapper_Update"), 0u);
  }
}

TEST(Mvr, ForgetsAPass1WhosePass2CouldNotBePrepared) {
  AcquiredMvr rig;
  LogCapture log;
  // Width 3 passes validation and fails while the block of pass 2 is made, when pass 1 has already
  // been prepared.
  rig.in.pass2.config.mv_comp_byte_width = 3;
  EXPECT_EQ(rig.Process(ProcMode::kSync), 1);
  rig.in.pass2.config.mv_comp_byte_width = 1;
  // Lets one prepare call through, so pass 1 succeeds and pass 2 gets the status 7.
  platform_fail("nJorvmvrWrapper_Prepare", 1, 7);
  EXPECT_EQ(rig.Process(ProcMode::kSync), 1);
  EXPECT_EQ(TakeMessages(log),
            (Messages{"Failed to get Mv size selection", "Failed to get Mvr engine algo info for pass 2",
                      "Failed to prepare Mvr engine", "Failed to prepare Mvr engine for pass 2, ret: 7",
                      "Failed to prepare Mvr engine"}));

  // If a pass 1 from the failed requests were still pending, this start would run it and its
  // verdicts would appear.
  rig.in.pass = PassId::kPass2;
  EXPECT_EQ(rig.Process(ProcMode::kSync), 0);
  EXPECT_EQ(*reinterpret_cast<const uint8_t*>(rig.out.pass1.xchk.addr), 0);  // pass 1 would have written 3
}

// A request on frames of noise and random vectors, which are the same in every form that the engine takes.
struct RandomMvr : AcquiredMvr {
  // This is 25 by 21 blocks of 8 pixels, so the 32-pixel grid has incomplete blocks at its right
  // and bottom edges.
  static constexpr uint32_t kWidth = 200, kHeight = 168;

  RandomMvr(image_fmt_t fmt, uint32_t component_bytes, bool full_res)
      : AcquiredMvr(kWidth, kHeight, component_bytes), wide(component_bytes == 2) {
    in.pass2.full_res = full_res;
    // Random numbers are drawn in a fixed order from one seed: the frames of pass 1, those of pass
    // 2, then the vectors. Rigs of different formats hold the same content only while neither this
    // order nor the number of draws depends on the format.
    for (const image_t** frame : {&in.pass1.prev, &in.pass1.next}) *frame = Noise(fmt, 4);
    for (const image_t** frame : {&in.pass2.prev, &in.pass2.next}) *frame = Noise(fmt, full_res ? 1 : 2);
    // The loop copies descriptors, not vectors. The values land in memory that pass 2 reads too.
    for (const MvrMetaBuf& field : {in.pass1.mv8.fw, in.pass1.mv8.bw}) {
      // Dividing by the component width gives the same count for both widths, so both draw equally
      // many numbers; values up to 12 fit in 8 bits.
      for (uint32_t i = 0; i < field.size / component_bytes; ++i) {
        const int value = random.Between(-12, 12);
        if (wide) reinterpret_cast<int16_t*>(field.addr)[i] = value;
        if (!wide) reinterpret_cast<int8_t*>(field.addr)[i] = value;
      }
    }
  }

  const image_t* Noise(image_fmt_t fmt, uint32_t ds_factor) {
    const uint32_t width = kWidth / ds_factor, height = kHeight / ds_factor;
    const image_t* image = Frame(width, height, fmt);
    brel::Plane luma = {images.back().memory.data(), image->fmt_desc.planes[0].stride};
    std::optional<brel::Frame> compressed;
    // For a compressed format the rows below are written through the luma plane of the compressed
    // frame instead of a plain plane over the memory.
    if (const auto format = brel::FormatOf(fmt)) luma = compressed.emplace(luma.data, *format, width, height).luma();
    // Fills the width and not the stride, so row padding does not shift the random sequence.
    for (uint32_t y = 0; y < height; ++y) random.Fill(luma.Row(y), width);
    if (compressed) compressed->Finish();
    return image;
  }

  // All vector components, verdicts and record bytes.
  std::vector<int> Outputs() const {
    // An int holds either component width, so the outputs of 8-bit and 16-bit rigs can be compared
    // directly.
    std::vector<int> values;
    const auto append = [&](const MvrMetaBuf& buf, auto element) {
      const auto* first = reinterpret_cast<const decltype(element)*>(buf.addr);
      // Takes the whole buffer with its row padding, so a stray write beyond the columns of the
      // frame is noticed as well.
      values.insert(values.end(), first, first + buf.size / sizeof element);
    };
    for (const MvrMetaBuf& field : {out.pass1.mv32.fw, out.pass1.mv32.bw, out.pass2.mv8.fw, out.pass2.mv8.bw}) {
      wide ? append(field, int16_t{}) : append(field, int8_t{});
    }
    for (const MvrMetaBuf& bytes : {out.pass1.xchk, out.pass2.xchk, out.pass2.results}) append(bytes, uint8_t{});
    return values;
  }

  const bool wide;
  Random random{1};
};

// That the plain form is right is shown against the software refinement, in tests/algo/refine.
TEST(Mvr, RefinesAlikeOnCompressedFramesAndWith16BitVectors) {
  for (const bool full_res : {false, true}) {
    // For each resolution the plain rig with 8-bit vectors is the reference for the three variants
    // below.
    RandomMvr plain(IMAGE_FMT_NV12_Y, 1, full_res);
    ASSERT_EQ(plain.Process(ProcMode::kSync), 0);
    for (const auto& [fmt, component_bytes] :
         {std::pair{IMAGE_FMT_NV12_Y, 2}, {IMAGE_FMT_NV21_Y_BREL, 1}, {IMAGE_FMT_NV12_BREL, 2}}) {
      RandomMvr rig(fmt, component_bytes, full_res);
      ASSERT_EQ(rig.Process(ProcMode::kSync), 0);
      EXPECT_TRUE(rig.Outputs() == plain.Outputs()) << fmt << ", " << component_bytes << ", " << full_res;
    }
  }
}

TEST(Mvr, WritesNothingWhenAFrameOfPass2IsDamaged) {
  RandomMvr rig(IMAGE_FMT_NV12_BREL, 1, false);
  LogCapture log;
  // The last image is the next frame of pass 2, so pass 1 still has intact frames.
  rig.images.back().memory[0] ^= 0xFF;
  EXPECT_EQ(rig.Process(ProcMode::kSync), 1);
  EXPECT_EQ(TakeMessages(log), Messages{"Failed to process with Mvr engine, ret: 3"});
  // This includes the outputs of pass 1: a failure in pass 2 must leave them at zero too.
  EXPECT_THAT(rig.Outputs(), Each(0));
}

TEST(Mvr, RunsTheLargestFrameThatItsLimitsAdmit) {
  const ImageLimits limits = Mvr::GetImageLimits(IMAGE_FMT_NV12_Y, 1).second;
  AcquiredMvr rig(limits.max_width, limits.max_height);
  ASSERT_EQ(rig.Process(ProcMode::kSync), 0);
  const MvrMetaBuf& verdicts = rig.out.pass2.xchk;
  // The last byte is the verdict of the bottom right block, provided that the width limit fills
  // all 256 elements of a row.
  EXPECT_EQ(reinterpret_cast<const uint8_t*>(verdicts.addr)[verdicts.size - 1], 3);

  LogCapture log;
  // The width is acceptable, so the height alone exceeds the limits; adding 8 keeps it a multiple
  // of the block size.
  EXPECT_EQ(AcquiredMvr(160, limits.max_height + 8).Process(ProcMode::kSync), 1);
  EXPECT_TRUE(log.Contains("not compatible with the image limits"));
}

TEST(Mvr, AnswersItsQueries) {
  LogCapture log;
  // 1921 pixels round up to 241 blocks, and two components of two bytes each make 964. In the
  // 32-pixel grid 60 blocks of two bytes give 120. For kSad, 240 blocks of 32 bytes give 7680. An
  // unknown id yields an empty shape.
  EXPECT_THAT(Mvr::GetMetaDataShape(MetaDataId::kMv8x8, 1921, 1080, 2), FieldsAre(964, 135));
  EXPECT_THAT(Mvr::GetMetaDataShape(MetaDataId::kMv32x32, 1920, 1080, 1), FieldsAre(120, 34));
  EXPECT_THAT(Mvr::GetMetaDataShape(MetaDataId::kCrossCheck, 1920, 1080, 1), FieldsAre(240, 135));
  EXPECT_THAT(Mvr::GetMetaDataShape(MetaDataId::kSad, 1920, 1080, 1), FieldsAre(7680, 135));
  EXPECT_THAT(Mvr::GetMetaDataShape(MetaDataId(4), 1920, 1080, 1), FieldsAre(0, 0));
  EXPECT_THAT(Mvr::GetImageLimits(IMAGE_FMT_NV21_Y_BREL, 4),
              testing::Pair(0, FieldsAre(40, 40, 512, 512, ImageLimits().max_area, 2, 2, 256, 1, 4096, 1)));
  EXPECT_EQ(Mvr::GetImageLimits(IMAGE_FMT_NV12, 3).first, 1);
  EXPECT_EQ(Mvr::GetImageLimits(IMAGE_FMT_NV12_UV, 1).first, 1);
}

TEST(Mvr, ReadsStatisticsOfPass1Only) {
  LogCapture log;
  const Buffer memory(4096);
  const uint32_t words[] = {10, 11, 12, 13, 14};
  std::memcpy(memory.data(), words, sizeof(words));
  const BufDesc valid = {memory.address(), 4096};
  MvrStats stats;
  // Pass 2 alone succeeds with an empty buffer for pass 1 and leaves the values at zero, as does
  // the refused call after it.
  EXPECT_EQ(Mvr::GetMvrStats(PassId::kPass2, {}, valid, stats), 0);
  EXPECT_EQ(Mvr::GetMvrStats(PassId::kBoth, {0, 4096}, valid, stats), 1);
  EXPECT_THAT(stats.values, Each(0));
  EXPECT_EQ(Mvr::GetMvrStats(PassId::kPass1, valid, {}, stats), 0);
  // The values come from words 1, 2 and 4 of the buffer; the numbers 10 to 14 make a wrong index
  // visible.
  EXPECT_THAT(stats.values, ElementsAre(11, 12, 14));
  // When both passes are asked for, the buffer of pass 2 must be valid too, although it
  // contributes no values.
  EXPECT_EQ(Mvr::GetMvrStats(PassId::kBoth, valid, {}, stats), 1);
  EXPECT_EQ(TakeMessages(log), (Messages{"Invalid stats buffer for pass 1", "Invalid stats buffer for pass 2"}));
}

}  // namespace

// The suite gets the plain rig, so its adapter starts out neither initialised nor acquired.
INSTANTIATE_TYPED_TEST_SUITE_P(Mvr, AdapterLifeCycle, MvrRig);

}  // namespace test
