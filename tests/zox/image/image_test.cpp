/*
 * Checks how an image ties a format descriptor to a buffer, who releases a mapping, and how limits
 * accept or refuse sizes, layouts and buffers. An image is initialised from a descriptor and a
 * buffer, and its plane pointers then follow from the buffer address and the plane sizes. The
 * object wrapper does this in its constructor and reports the outcome in init_status, which has to
 * be read before the image is used. Limits are plain values that can be intersected and then
 * applied to a size, a descriptor or a whole image.
 */
#include "zox/image.h"

#include <gmock/gmock.h>

#include "platform_test.h"
#include "support/log_capture.h"
#include "support/owned_image.h"
#include "support/shared_file.h"
#include "zox/image/image_obj.h"
#include "zox/image_limits.h"

namespace {

using test::DescOf;
using test::OwnedImage;

// Chroma starts after 1920 * 1088 = 2088960 bytes of luma. The frame needs 3125760 bytes, so a
// buffer one byte smaller must be refused.
TEST(Image, FindsItsPlanesInABufferThatIsJustLargeEnough) {
  OwnedImage frame(DescOf(IMAGE_FMT_NV12, 1920, 1080, 1920, 1088));
  EXPECT_EQ(image_get_plane_ptr(&frame.image, 1), frame.memory.data() + 2088960);
  EXPECT_EQ(image_get_plane_ptr(&frame.image, 2), nullptr);

  buf_desc_t buf = test::BufDescOf(frame.memory);
  buf.size = 3125759;
  image_t image;
  EXPECT_EQ(image_init(&image, &frame.image.fmt_desc, &buf), 1);
}

TEST(Image, ARefusalLeavesTheEarlierImage) {
  OwnedImage frame(DescOf(IMAGE_FMT_NV12, 16, 16));
  const image_fmt_desc_t good = frame.image.fmt_desc;
  // 65536 * 65536 does not fit in 32 bits and the total is capped at UINT32_MAX. A buffer of
  // exactly that size would then look large enough, yet the image must be refused.
  const image_fmt_desc_t four_gib = DescOf(IMAGE_FMT_NV12_Y, 65536, 65536);
  EXPECT_EQ(image_fmt_desc_get_total_plane_size(&four_gib), UINT32_MAX);
  image_fmt_desc_t five_planes = good;
  five_planes.num_planes = 5;
  buf_desc_t huge{.fd = -1, .addr = 4096, .size = UINT32_MAX};

  LogCapture log;
  EXPECT_EQ(image_init(&frame.image, &four_gib, &huge), 1);
  EXPECT_EQ(image_init(&frame.image, &five_planes, &huge), 1);
  EXPECT_EQ(image_init(&frame.image, &good, nullptr), 1);
  EXPECT_EQ(image_init(nullptr, &good, &huge), 1);
  huge.offset = 8;
  EXPECT_EQ(image_init(&frame.image, &good, &huge), 1);
  // Only the offset is logged; the four refusals before it are silent. Chroma still being found at
  // 16 * 16 = 256 shows that the earlier image was kept.
  EXPECT_EQ(log.Text(), "image_init_internal: buf desc with non-zero offset not supported\n");
  EXPECT_EQ(image_get_plane_ptr(&frame.image, 1), frame.memory.data() + 256);
}

// An image may be set up before its buffer is mapped: plane pointers are null and a fill does
// nothing. Setting the address afterwards takes effect because the image refers to the caller's
// buffer. The fill then covers all 1000 bytes, although the format needs only 384.
TEST(Image, FillsTheWholeBufferIfItIsMapped) {
  const image_fmt_desc_t desc = DescOf(IMAGE_FMT_NV12, 16, 16);
  test::Buffer memory(1000);
  buf_desc_t buf{.fd = 3, .size = 1000};
  image_t image;
  ASSERT_EQ(image_init_internal(&image, &desc, &buf), 0);
  EXPECT_EQ(image_get_plane_ptr(&image, 1), nullptr);
  image_mem_fill(&image, 9);

  buf.addr = memory.address();
  image_mem_fill(&image, 7);
  EXPECT_EQ(std::count(memory.begin(), memory.end(), 7), 1000);
}

// A mapping made through the object's own buffer is released when the object goes out of scope.
// One that the caller made beforehand outlives the temporary object, so the count stays at 1 and
// the caller has to unmap it.
TEST(ImageObject, ReleasesOnlyItsOwnMapping) {
  const image_fmt_desc_t desc = DescOf(IMAGE_FMT_NV12, 16, 16);
  const test::SharedFile file(4096);
  buf_desc_t buf{.fd = file.fd(), .size = 4096};
  platform_reset();
  {
    Image<BufNoAllocPolicy> frame(desc, buf);
    ASSERT_EQ(frame.init_status, 0);
    ASSERT_EQ(buf_desc_map_get(&frame.buffer, false), 0);
    EXPECT_NE(image_get_plane_ptr(&frame.image, 0), nullptr);
  }
  EXPECT_EQ(platform_calls("PLON_mmap_put"), 1u);

  ASSERT_EQ(buf_desc_map_get(&buf, false), 0);
  EXPECT_EQ(Image<BufNoAllocPolicy>(desc, buf).init_status, 0);
  EXPECT_EQ(platform_calls("PLON_mmap_put"), 1u);
  EXPECT_EQ(buf_desc_unmap(&buf), 0);

  EXPECT_EQ(Image<BufNoAllocPolicy>(desc, {.fd = -1, .size = 4096}).init_status, 1);
}

// The intersection keeps the tighter bound of each range and the least common multiple of the
// alignments, 96 for 32 and 48. 1920x1088 meets the area limit exactly, while 2016x1088 breaks
// only that one. Widths 128 and 144 each satisfy just one of the two original alignments.
TEST(ImageLimits, IntersectsRangesAndAlignments) {
  ImageLimits limits{.min_width = 64, .max_width = 4096, .max_height = 1200, .width_align = 32};
  limits &= {.min_height = 16, .max_width = 2112, .max_area = 1920 * 1088, .width_align = 48, .height_align = 8};
  const struct {
    uint32_t width, height;
    bool accepted;
  } cases[] = {{1920, 1088, true}, {96, 16, true},      {0, 16, false},   {96, 8, false},   {2208, 16, false},
               {96, 1208, false},  {2016, 1088, false}, {128, 16, false}, {144, 16, false}, {96, 20, false}};
  for (const auto& c : cases)
    EXPECT_EQ(limits.ImageResCompatible(c.width, c.height), c.accepted) << c.width << "x" << c.height;

  EXPECT_TRUE(ImageLimits().ImageResCompatible(0, 0));
  EXPECT_TRUE(ImageLimits().ImageResCompatible(UINT32_MAX, UINT32_MAX));
  // An alignment of 0 can never be met, so it makes the limits refuse even the size accepted
  // above.
  limits &= {.height_align = 0};
  EXPECT_FALSE(limits.ImageResCompatible(1920, 1088));
}

// The stride rounds up from 1920 to 8 * 256 = 2048 and the scanlines from 1080 to 34 * 32 = 1088,
// with half of that for chroma. The compressed format passes although its plane has a single
// scanline, so the scanline alignment is not applied to it.
TEST(ImageLimits, BuildsLayoutsThatItAccepts) {
  const ImageLimits limits{.stride_align = 256, .scanline_align = 32};
  image_fmt_desc_t desc;
  ASSERT_EQ(limits.GetAlignedImageFmtDesc(IMAGE_FMT_NV12, 1920, 1080, desc), 0);
  EXPECT_EQ(desc.planes[0].stride, 2048u);
  EXPECT_EQ(desc.planes[0].scanlines, 1088u);
  EXPECT_EQ(desc.planes[1].scanlines, 544u);
  EXPECT_TRUE(limits.ImageFmtDescCompatible(desc));
  EXPECT_FALSE(limits.ImageFmtDescCompatible(DescOf(IMAGE_FMT_NV12, 1920, 1080, 1920, 1088)));
  EXPECT_FALSE(limits.ImageFmtDescCompatible(DescOf(IMAGE_FMT_NV12, 1920, 1080, 2048, 1080)));
  EXPECT_TRUE(limits.ImageFmtDescCompatible(DescOf(IMAGE_FMT_NV12_BREL, 1920, 1080)));
  EXPECT_EQ(limits.GetAlignedImageFmtDesc(IMAGE_FMT_NV12, 1921, 1080, desc), 1);
  EXPECT_EQ(ImageLimits{.stride_align = 0}.GetAlignedImageFmtDesc(IMAGE_FMT_NV12, 32, 16, desc), 1);
}

// The 384 bytes of the image fit in each buffer, so only alignment decides: 2048 is half the
// address alignment and 768 is one and a half times the size alignment.
TEST(ImageLimits, LooksAtTheBuffer) {
  const ImageLimits limits{.addr_align = 4096, .size_align = 512};
  const auto accepts = [&](uintptr_t addr, uint32_t size) {
    return limits.ImageCompatible(Image<BufNoAllocPolicy>(DescOf(IMAGE_FMT_NV12, 16, 16), {-1, addr, size}).image);
  };
  EXPECT_TRUE(accepts(4096, 512));
  EXPECT_FALSE(accepts(2048, 512));
  EXPECT_FALSE(accepts(4096, 768));
}

}  // namespace
