// Frames through BreldmaApp and the engine: what arrives, and what is refused.
#include <sys/mman.h>

#include "brel_layout.h"
#include "brel_user.h"
#include "support/allocation_count.h"
#include "support/recorder.h"
#include "zox/image/image_obj.h"
#include "zox/image_plane.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::FieldsAre;
using testing::HasSubstr;

// A failed call is recorded without stopping the test, so the caller may still get 0 or a partial
// sum to compare.
uint64_t SumOf(const image_t& image) {
  uint64_t sum = 0;
  EXPECT_EQ(image_planes_get_crc_all(&image.plane_intf, &sum), 0);
  return sum;
}

// The pattern grows by one per byte and shifts by one per luma row and two per chroma row,
// wrapping at 256, so neighbouring rows differ. An equal sum shows that no byte value was lost but
// would miss bytes that merely changed places, which is why the frames are compared as well. The
// size is 1920 * 1080 * 3 / 2 = 3110400 bytes.
TEST(BrelTransfer, AFullHdFrameInContiguousMemoryLosesNoByte) {
  BrelUser user({kSmallNv12.fmt, 1920, 1080});
  for (uint32_t plane = 0; plane < 2; ++plane) {
    for (uint32_t y = 0; y < 1080u >> plane; ++y) {
      for (uint32_t x = 0; x < 1920; ++x) user.linear.Row(plane, y)[x] = static_cast<uint8_t>(x + (plane + 1) * y);
    }
  }
  ASSERT_EQ(user.linear.memory.size(), 3110400u);
  EXPECT_EQ(SumOf(user.linear.image), 396181760u);

  buf_desc_t memory;
  ASSERT_EQ(buf_desc_contig_alloc_init(&memory, 3110400), 0);
  image_t decoded;
  ASSERT_EQ(image_init(&decoded, &user.linear.image.fmt_desc, &memory), 0);
  ASSERT_EQ(user.Open(), 0);
  ASSERT_EQ(user.Encode(), 0);
  ASSERT_EQ(user.app.Decode(user.compressed.image, decoded, {}), 0);
  EXPECT_EQ(SumOf(decoded), 396181760u);
  EXPECT_EQ(image_planes_compare_all(user.linear.planes(), &decoded.plane_intf, nullptr), 0);
  buf_desc_contig_alloc_destroy(&memory);
}

// Transcode gets no direction: the first call is handed a linear source and the second a
// compressed one, so it has to tell them apart by their formats. The width doubles as the random
// seed, which keeps a failure repeatable.
void ExpectRoundTrip(const UsecaseParams& usecase) {
  SCOPED_TRACE(testing::Message() << usecase.fmt.linear() << " as " << usecase.fmt.brel() << ", width "
                                  << usecase.width);
  BrelUser user(usecase);
  const image_fmt_desc_t& desc = user.linear.image.fmt_desc;
  user.linear.Randomize(usecase.width);
  // A P010 sample holds its ten bits at the top of a little-endian 16-bit word. Keeping only the
  // top two bits of each even byte clears the six unused bits, which the ten-bit coding could not
  // return and the exact comparison below would report.
  if (brel::FormatOf(usecase.fmt.brel())->coding == brel::Coding::kTp10 && desc.planes[0].bpp_num == 2) {
    for (size_t i = 0; i < user.linear.memory.size(); i += 2) user.linear.memory[i] &= 0xC0;
  }
  // Both frames start as 0xEE and the plain copy writes image bytes only, so a decoder that
  // touches row padding makes the two buffers differ.
  OwnedImage decoded(desc, 0xEE), expected(desc, 0xEE);
  ASSERT_EQ(image_planes_copy_to_all(user.linear.planes(), expected.planes()), 0);

  ASSERT_EQ(user.Open(), 0);
  ASSERT_EQ(user.app.Transcode(user.linear.image, user.compressed.image, {}), 0);
  ASSERT_EQ(user.app.Transcode(user.compressed.image, decoded.image, {}), 0);
  EXPECT_TRUE(decoded.Bytes() == expected.Bytes());  // the padding too
}

TEST(BrelTransfer, AllTwelvePairsSurviveTheRoundTrip) {
  int pairs = 0;
  // One number runs through all pairs of formats: the quotient is the linear format and the
  // remainder the compressed one.
  for (uint32_t number = 0; number < kNumImageFmts * kNumImageFmts; ++number) {
    const FmtDesc fmt(image_fmt_t{number / kNumImageFmts}, image_fmt_t{number % kNumImageFmts});
    if (!BreldmaApp::FmtDescSupported(fmt)) continue;
    ++pairs;
    ExpectRoundTrip({fmt, 96, 48});
    ExpectRoundTrip({fmt, 1920, 1080});
    // 1000 is a multiple of neither 32 nor 48, the strict width alignments that StatesItsLimits
    // lists, so this usecase sets the extra flag. The two sizes above, 96 and 1920 wide, are
    // multiples of both.
    ExpectRoundTrip({fmt, 1000, 1002, true});
  }
  EXPECT_EQ(pairs, 12);
  EXPECT_FALSE(BreldmaApp::FmtDescSupported({IMAGE_FMT_NV21, IMAGE_FMT_P010_BREL}));
  // 256 plus a valid number becomes that valid number again if it is cut to eight bits, so this
  // pair must be judged on the full value.
  EXPECT_FALSE(BreldmaApp::FmtDescSupported({image_fmt_t{256 + IMAGE_FMT_NV12}, IMAGE_FMT_NV12_BREL}));
}

TEST(BrelTransfer, ATenBitUsecaseAlsoTakesEightBitsAndLumaViews) {
  for (const image_fmt_t brel_fmt : {IMAGE_FMT_P010_BREL, IMAGE_FMT_TP10_BREL}) {
    BrelUser user({{IMAGE_FMT_P010, brel_fmt}, 96, 48});
    user.linear.Randomize(1);
    ASSERT_EQ(user.Open(), 0);
    ASSERT_EQ(user.Encode(), 0);

    // The view describes the same memory as the full compressed frame but with a luma-only format,
    // so whatever goes through it reads or replaces the luma of that frame.
    Image<BufNoAllocPolicy> view(DescOf(image_fmt_to_luma_(brel_fmt), 96, 48), *user.compressed.image.buf);
    OwnedImage luma(DescOf(IMAGE_FMT_NV12_Y, 96, 48));
    ASSERT_EQ(user.app.Decode(view.image, luma.image, {}), 0);
    // An eight-bit decode keeps the upper byte of each 16-bit sample, which is at the odd address
    // 2 * i + 1. The bits dropped by the ten-bit coding lie in the lower byte, so the random input
    // needs no masking here.
    for (size_t i = 0; i < luma.memory.size(); ++i) ASSERT_EQ(luma.memory[i], user.linear.memory[2 * i + 1]);

    // The eight-bit luma now overwrites the ten-bit luma in place. Decoding the whole frame as
    // P010 then has to give each byte in the upper half with zeros below, for example 0xAB as
    // 0xAB00.
    ASSERT_EQ(user.app.Encode(luma.image, view.image, {}), 0);
    ASSERT_EQ(user.Decode(), 0);
    const auto* samples = reinterpret_cast<const uint16_t*>(user.linear.memory.data());
    for (size_t i = 0; i < luma.memory.size(); ++i) ASSERT_EQ(samples[i], luma.memory[i] << 8);
  }
}

TEST(BrelTransfer, StopsAtTheImagesEdgeInsideTheLastTiles) {
  BrelUser user({kSmallNv12.fmt, 1000, 1082, true});
  // The stride of 4096 makes the plane sizes multiples of 4096, so the guard can begin directly
  // behind the last row. Its 16384 bytes equal four more rows, and touching them faults: Encode
  // proves this for reads of the linear image, Decode for writes.
  const image_fmt_desc_t desc = DescOf(IMAGE_FMT_NV12, 1000, 1082, 4096, 1088);
  const uint32_t size = image_fmt_desc_get_total_plane_size(&desc);
  constexpr size_t kGuard = 4 * 4096;
  auto* memory =
      static_cast<uint8_t*>(mmap(nullptr, size + kGuard, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
  ASSERT_EQ(mprotect(memory + size, kGuard, PROT_NONE), 0);
  Image<BufNoAllocPolicy> linear(desc, {-1, reinterpret_cast<uintptr_t>(memory), size});
  ASSERT_EQ(user.Open(), 0);
  EXPECT_EQ(user.app.Encode(linear.image, user.compressed.image, {}), 0);
  EXPECT_EQ(user.app.Decode(user.compressed.image, linear.image, {}), 0);
  munmap(memory, size + kGuard);
}

// The relaxed limits move the tile alignment from the image size to its memory layout. For P010
// with TP10 the strict width alignment is 48 samples; relaxed, the width only has to be even while
// the stride must be a multiple of 48 * 2 = 96 bytes.
TEST(BrelTransfer, StatesItsLimits) {
  const auto limits_of = [](FmtDesc fmt, bool relaxed) {
    const ImageLimits l = BreldmaApp::GetImageLimits(fmt, relaxed).second;
    return std::vector{l.min_width, l.min_height, l.width_align, l.height_align, l.stride_align, l.scanline_align};
  };
  EXPECT_THAT(limits_of({IMAGE_FMT_NV12, IMAGE_FMT_P010_BREL}, true), ElementsAre(32, 8, 2, 2, 32, 4));
  EXPECT_THAT(limits_of({IMAGE_FMT_NV12, IMAGE_FMT_P010_BREL}, false), ElementsAre(32, 8, 32, 4, 2, 1));
  EXPECT_THAT(limits_of({IMAGE_FMT_P010, IMAGE_FMT_TP10_BREL}, true), ElementsAre(48, 8, 2, 2, 96, 4));
  EXPECT_THAT(limits_of({IMAGE_FMT_P010, IMAGE_FMT_TP10_BREL}, false), ElementsAre(48, 8, 48, 4, 4, 1));
  EXPECT_THAT(limits_of(kSmallNv12.fmt, true), ElementsAre(32, 16, 2, 2, 32, 8));
}

// Each case must return 1, log its own reason and leave the linear image at 0xEE throughout. The
// shifts move only the buffer address, by 2048 bytes, so those two cases fail on alignment while
// format and size still match. Strides and scanlines of 65536 + 96 and 65536 + 48 would look valid
// if they were cut to 16 bits.
TEST(BrelTransfer, RefusedImagesStayUntouchedAndTheUsecaseOpen) {
  const image_fmt_desc_t nv12 = DescOf(IMAGE_FMT_NV12, 96, 48), brel = DescOf(IMAGE_FMT_NV12_BREL, 96, 48);
  const struct {
    image_fmt_desc_t linear, brel;
    int linear_shift, brel_shift;
    const char* message;
  } cases[] = {
      {DescOf(IMAGE_FMT_NV21, 96, 48), brel, 0, 0,
       "GetImageLimitsImpl: Unsupported format\nCheckImages: Failed to get image limits\n"},
      {DescOf(IMAGE_FMT_NV21, 96, 48), DescOf(IMAGE_FMT_NV21_BREL, 96, 48), 0, 0,
       "linear image format 4 is not consistent with the usecase image format 1\n"},
      {nv12, DescOf(IMAGE_FMT_P010_BREL, 96, 48), 0, 0,
       "BREL image format 20 is not consistent with  the usecase image format 7\n"},
      {DescOf(IMAGE_FMT_NV12, 128, 48), brel, 0, 0, "linear image resolution 128x48 exceeds max specified"},
      {nv12, DescOf(IMAGE_FMT_NV12_BREL, 96, 56), 0, 0, "BREL image resolution 96x56 exceeds max specified"},
      {DescOf(IMAGE_FMT_NV12, 64, 48), brel, 0, 0,
       "96x48 mismatches aligned linear image resolution 64x48\nCheckImages: Inconsistent"},
      {nv12, brel, 2048, 0, "linear image not compatible with the image limits\nCheckImages: Invalid linear image\n"},
      {nv12, brel, 0, 2048, "BREL image not compatible with the image limits\nCheckImages: Invalid BREL image\n"},
      {DescOf(IMAGE_FMT_NV12, 96, 48, 65536 + 96, 48), brel, 0, 0, "Decode: Failed to get the DMA frame properties\n"},
      {DescOf(IMAGE_FMT_NV12, 96, 48, 96, 65536 + 48), brel, 0, 0, "Decode: Failed to get the DMA frame properties\n"},
      {nv12, brel, 0, 0, "Decode: Failed to run breldma application decode, ret: 2\n"},  // never written
  };
  BrelUser user;
  ASSERT_EQ(user.Open(), 0);
  for (const auto& c : cases) {
    OwnedImage linear(c.linear, 0xEE), compressed(c.brel);
    linear.image.buf->addr += c.linear_shift;
    compressed.image.buf->addr += c.brel_shift;
    LogCapture log;
    EXPECT_EQ(user.app.Decode(compressed.image, linear.image, {}), 1);
    EXPECT_THAT(log.Text(), HasSubstr(c.message));
    EXPECT_TRUE(linear.Bytes() == std::vector<uint8_t>(linear.memory.size(), 0xEE)) << c.message;
  }
  // One usecase served all the refused calls, so a working encode shows that none of them closed
  // or spoiled it. It also gives the decode below valid compressed input, which leaves the missing
  // address as its only reason to fail.
  EXPECT_EQ(user.Encode(), 0);

  LogCapture log;
  user.linear.image.buf->addr = 0;  // not mapped
  EXPECT_EQ(user.Decode(), 1);
}

TEST(BrelTransfer, CleansTheCachesThatItIsAskedTo) {
  BrelUser user;
  ASSERT_EQ(user.Open(), 0);
  // The recorder starts after Open, so the list holds only what the three calls below clean.
  test::Recorder<PlatformCacheClean> cleans;
  ASSERT_EQ(user.app.Encode(user.linear.image, user.compressed.image, {.clean_src = true}), 0);
  ASSERT_EQ(user.app.Decode(user.compressed.image, user.linear.image, {true, true}), 0);
  // Both flags are set, yet one clean is expected, because a padded image is source and
  // destination at once. The four events are thus one for Encode, two for Decode with the source
  // first, and one for Pad.
  ASSERT_EQ(user.app.Pad(user.compressed.image, {16}, {true, true}), 0);
  const auto all_of = [](const OwnedImage& frame) {
    return FieldsAre(frame.memory.address(), frame.memory.size(), 2, 1);
  };
  EXPECT_THAT(cleans.events,
              ElementsAre(all_of(user.linear), all_of(user.compressed), all_of(user.linear), all_of(user.compressed)));
}

TEST(BrelTransfer, AllocatesNothing) {
  BrelUser user;
  ASSERT_EQ(user.OpenShared(kSmallNv12), 0);
  const uint64_t before = AllocationCount();
  // The statuses go into a plain array and are matched after the second count, since matchers may
  // allocate and would disturb it.
  const int statuses[] = {user.app.Vote({1, 2}), user.Encode(), user.Decode()};
  EXPECT_EQ(AllocationCount(), before);
  EXPECT_THAT(statuses, testing::Each(0));
}

TEST(BrelPad, RepeatsTheLastRows) {
  BrelUser user({kSmallNv12.fmt, 1920, 1080});
  user.linear.Randomize(1);
  ASSERT_EQ(user.Open(), 0);
  ASSERT_EQ(user.Encode(), 0);
  // The reset drops the calls counted during Encode. 1080 is 135 * 8, so alignment 8 needs no rows
  // and the no-op request must succeed without a copy.
  platform_reset();
  EXPECT_EQ(user.app.Pad(user.compressed.image, {8, /*no_op_only=*/true}, {}), 0);
  EXPECT_EQ(platform_calls("nDmaApp3_memcpy"), 0u);

  const brel::Frame frame(user.compressed.memory.data(), {brel::Coding::k8Bit, true}, 1920, 1080);
  // Alignment 16 extends 1080 rows to 1088, which means eight luma rows and four chroma rows from
  // 540 on. Zeroing those chroma rows makes sure that the match below comes from Pad.
  std::memset(frame.chroma().Row(540), 0, 4 * 1920);  // the encoder has filled these as part of the last tiles
  ASSERT_EQ(user.app.Pad(user.compressed.image, {16}, {}), 0);
  for (uint32_t y = 1080; y < 1088; ++y) {
    EXPECT_EQ(std::memcmp(frame.luma().Row(y), user.linear.Row(0, 1079), 1920), 0) << y;
    EXPECT_EQ(std::memcmp(frame.chroma().Row(y / 2), user.linear.Row(1, 539), 1920), 0) << y;
  }
}

// A height of 40 is no multiple of 16, so alignment 16 calls for eight more rows and the no-op
// request has to fail. Alignment 0 needs its own check, because the usual test n & (n - 1) gives 0
// for it as for a power of 2.
TEST(BrelPad, RefusesWhatItCannotPad) {
  const struct {
    image_fmt_t usecase_fmt, image_fmt;
    PaddingParams padding;
    const char* message;
  } cases[] = {
      {IMAGE_FMT_NV12, IMAGE_FMT_NV12_BREL, {0}, "alignment 0 is not a power of 2\nPad: Invalid padding parameters\n"},
      {IMAGE_FMT_NV12, IMAGE_FMT_NV12_BREL, {12}, "alignment 12 is not a power of 2\n"},
      {IMAGE_FMT_NV12, IMAGE_FMT_NV12_BREL, {32}, "32 exceeds maximum allowed 16\nPad: Failed to get the DMA pad"},
      {IMAGE_FMT_NV12, IMAGE_FMT_NV12_BREL, {16, true}, "restricted to no-op but given image requires padding\n"},
      {IMAGE_FMT_NV12, IMAGE_FMT_NV12, {16}, "Only BREL images may be padded\n"},
      {IMAGE_FMT_NV12, IMAGE_FMT_NV12_Y_BREL, {16}, "usecase 1 must exactly match the BREL inverse format 2\n"},
      {IMAGE_FMT_NV12_Y, IMAGE_FMT_NV12_Y_BREL, {16}, "Only full color formats may currently be padded\n"},
      {IMAGE_FMT_NV12, IMAGE_FMT_NV12_BREL, {16}, "Failed to run breldma application pad, ret: 2\n"},  // never written
  };
  for (const auto& c : cases) {
    BrelUser user({{c.usecase_fmt, image_fmt_to_brel_inv_(c.usecase_fmt)}, 96, 40});
    ASSERT_EQ(user.Open(), 0);
    OwnedImage frame(DescOf(c.image_fmt, 96, 40));
    LogCapture log;
    EXPECT_EQ(user.app.Pad(frame.image, c.padding, {}), 1);
    EXPECT_THAT(log.Text(), HasSubstr(c.message));
  }
}

}  // namespace
}  // namespace test
