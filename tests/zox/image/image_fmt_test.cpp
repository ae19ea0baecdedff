/*
 * Checks how a format, a size and a requested layout become a plane descriptor, which requests are
 * refused, and how formats convert into each other. Most layouts come from image_fmt_get_desc_ and
 * pass through PlanesOf, so that one comparison covers all planes; the named builders are checked
 * through total sizes or single fields as well. Builders return 0 on success and 1 on refusal. The
 * tests share no state and can run in any order.
 */
#include "zox/image_fmt.h"

#include <gtest/gtest.h>

#include <array>
#include <map>
#include <vector>

namespace {

using Plane = std::array<uint32_t, 5>;  // width, height, bytes per element, stride, scanlines

// Only the first num_planes entries are read. The division is an integer one, which suits formats
// with whole bytes per element; a packed ratio such as 4 / 3 would show up as 1.
std::vector<Plane> PlanesOf(const image_fmt_desc_t& desc) {
  std::vector<Plane> planes;
  for (uint32_t i = 0; i < desc.num_planes; ++i) {
    const image_plane_desc_t& plane = desc.planes[i];
    planes.push_back({plane.width, plane.height, plane.bpp_num / plane.bpp_denom, plane.stride, plane.scanlines});
  }
  return planes;
}

// With 10 rows and 16 scanlines the flag decides whether the last plane of a multi-plane format
// gets its scanlines from the height, 10 / 2 = 5 for NV12, or from the luma scanlines, 16 / 2 = 8.
// Earlier planes and single-plane formats keep 16 even when it is set. The null format succeeds
// with no planes.
TEST(ImageFmt, LaysOutLinearPlanes) {
  const Plane full{20, 10, 1, 128, 16};
  const struct {
    std::vector<image_fmt_t> formats;
    bool chroma_from_height;
    std::vector<Plane> planes;
  } cases[] = {
      {{IMAGE_FMT_NULL}, true, {}},
      {{IMAGE_FMT_NV12, IMAGE_FMT_NV21}, true, {full, {10, 5, 2, 128, 5}}},
      {{IMAGE_FMT_NV12, IMAGE_FMT_NV21}, false, {full, {10, 5, 2, 128, 8}}},
      {{IMAGE_FMT_P010}, true, {{20, 10, 2, 128, 16}, {10, 5, 4, 128, 5}}},
      {{IMAGE_FMT_NV12_Y, IMAGE_FMT_NV21_Y, IMAGE_FMT_YUV444_PACKED, IMAGE_FMT_RGB888, IMAGE_FMT_BGR888}, true, {full}},
      {{IMAGE_FMT_NV12_UV, IMAGE_FMT_NV21_VU, IMAGE_FMT_P010_Y}, true, {{20, 10, 2, 128, 16}}},
      {{IMAGE_FMT_P010_UV}, true, {{20, 10, 4, 128, 16}}},
      {{IMAGE_FMT_YUV444_PLANAR, IMAGE_FMT_RGB8_PLANAR, IMAGE_FMT_BGR8_PLANAR},
       true,
       {full, full, {20, 10, 1, 128, 10}}},
      {{IMAGE_FMT_YUV444_PLANAR}, false, {full, full, full}},
  };
  for (const auto& c : cases) {
    for (const image_fmt_t fmt : c.formats) {
      image_fmt_desc_t desc;
      ASSERT_EQ(image_fmt_get_desc_(fmt, 20, 10, 128, 16, c.chroma_from_height, &desc), 0) << fmt;
      EXPECT_EQ(desc.fmt, fmt);
      EXPECT_EQ(PlanesOf(desc), c.planes) << fmt;
    }
  }
}

// The two NV12 builders differ only in the chroma plane: 1920 * 1088 + 1920 * 540 = 3125760
// against 1920 * 1088 + 1920 * 544 = 3133440. The last builder takes no layout and packs tightly,
// so a P010 row of 1920 samples gets a stride of 3840.
TEST(ImageFmt, NamedBuildersChooseTheChromaScanlines) {
  image_fmt_desc_t desc;
  ASSERT_EQ(image_fmt_nv12_get_desc(1920, 1080, 1920, 1088, &desc), 0);
  EXPECT_EQ(image_fmt_desc_get_total_plane_size(&desc), 3125760u);
  ASSERT_EQ(image_fmt_nv12_get_desc_padded(1920, 1080, 1920, 1088, &desc), 0);
  EXPECT_EQ(image_fmt_desc_get_total_plane_size(&desc), 3133440u);
  ASSERT_EQ(image_fmt_p010_get_desc(1920, 1080, 3840, 1088, false, &desc), 0);
  EXPECT_EQ(desc.planes[1].scanlines, 544u);
  ASSERT_EQ(image_fmt_p010_get_desc_tp(1920, 1080, &desc), 0);
  EXPECT_EQ(PlanesOf(desc), (std::vector<Plane>{{1920, 1080, 2, 3840, 1080}, {960, 540, 4, 3840, 540}}));
}

TEST(ImageFmt, ACompressedFrameIsOneRunOfBytesWhateverStrideIsPassed) {
  const struct {
    image_fmt_t fmt;
    uint32_t width, height, total;
  } cases[] = {
      {IMAGE_FMT_NV12_BREL, 1920, 1080, 3153920},
      {IMAGE_FMT_NV12_Y_BREL, 1920, 1080, 2101248},
      {IMAGE_FMT_P010_BREL, 1920, 1080, 6299648},
      {IMAGE_FMT_TP10_BREL, 1920, 1080, 4210688},
      {IMAGE_FMT_P010_BREL, 3840, 2160, 25051136},
      {IMAGE_FMT_NV21_Y_BREL, 33, 17, 8192},
      {IMAGE_FMT_NV21_BREL, 0, 16, 0},
  };
  for (const auto& c : cases) {
    image_fmt_desc_t desc;
    // A stride of 7 and one scanline would be refused for a linear image of these sizes, so
    // success shows that both are ignored. The totals are multiples of 4096, and a width of 0 is
    // accepted with a total of 0. As the plane is total by 1, the picture size survives only in
    // the descriptor itself.
    ASSERT_EQ(image_fmt_get_desc_(c.fmt, c.width, c.height, 7, 1, true, &desc), 0) << c.fmt;
    EXPECT_EQ(PlanesOf(desc), (std::vector<Plane>{{c.total, 1, 1, c.total, 1}})) << c.fmt;
    EXPECT_EQ(desc.width, c.width);
  }
}

// Several rows miss by one: a P010 row of 20 samples needs 40 bytes and gets 39. The row of 4 GiB
// is 2^31 samples of two bytes, which wraps to 0 in 32 bits and would then pass the stride check.
// Formats are kept as plain numbers so that the unknown 24 fits in the table.
TEST(ImageFmt, RefusesBadLayouts) {
  const struct {
    const char* name;
    uint32_t fmt, width, height, stride, scanlines;
  } cases[] = {
      {"odd width", IMAGE_FMT_NV12, 21, 10, 32, 10},
      {"odd luma height", IMAGE_FMT_P010_Y, 20, 11, 64, 12},
      {"odd compressed frame", IMAGE_FMT_TP10_BREL, 21, 10, 0, 0},
      {"stride below the row", IMAGE_FMT_P010, 20, 10, 39, 10},
      {"height above the scanlines", IMAGE_FMT_RGB888, 20, 10, 20, 9},
      {"unknown format", 24, 20, 10, 20, 10},
      {"row of 4 GiB", IMAGE_FMT_P010_Y, 1u << 31, 2, UINT32_MAX, 2},
      {"compressed frame above 4 GiB", IMAGE_FMT_NV12_BREL, 65536, 65536, 0, 0},
      {"largest size", IMAGE_FMT_P010_Y_BREL, UINT32_MAX, UINT32_MAX, 0, 0},
  };
  image_fmt_desc_t desc;
  for (const auto& c : cases) {
    EXPECT_EQ(
        image_fmt_get_desc_(static_cast<image_fmt_t>(c.fmt), c.width, c.height, c.stride, c.scanlines, true, &desc), 1)
        << c.name;
  }
  EXPECT_EQ(image_fmt_brel_get_desc_(IMAGE_FMT_NV12, 32, 16, &desc), 1);
  EXPECT_EQ(image_fmt_nv12_get_desc_tp(32, 16, nullptr), 1);
  // Odd sizes are fine for a chroma plane on its own, since nothing is halved any more.
  EXPECT_EQ(image_fmt_nv12_uv_get_desc_tp(21, 11, &desc), 0);
}

// Only formats that change are recorded, so a number absent from a map must convert to itself,
// unknown ones included. Running to 300 catches a cut to eight bits, where 257 would act like 1.
// Going to the compressed form and back is not symmetric: 20 and 22 both lead to 17, but 17 leads
// only to 20.
TEST(ImageFmt, ConvertsBetweenForms) {
  std::map<uint32_t, uint32_t> inverse, luma;
  for (uint32_t number = 0; number < 300; ++number) {
    const auto fmt = static_cast<image_fmt_t>(number);
    if (image_fmt_to_brel_inv_(fmt) != fmt) inverse[fmt] = image_fmt_to_brel_inv_(fmt);
    if (image_fmt_to_luma_(fmt) != fmt) luma[fmt] = image_fmt_to_luma_(fmt);
  }
  EXPECT_EQ(inverse, (decltype(inverse){{1, 7},
                                        {7, 1},
                                        {2, 8},
                                        {8, 2},
                                        {4, 9},
                                        {9, 4},
                                        {5, 10},
                                        {10, 5},
                                        {17, 20},
                                        {18, 21},
                                        {20, 17},
                                        {21, 18},
                                        {22, 17},
                                        {23, 18}}));
  EXPECT_EQ(luma, (decltype(luma){{1, 2}, {3, 2}, {4, 5}, {6, 5}, {7, 8}, {9, 10}, {17, 18}, {20, 21}, {22, 23}}));
}

}  // namespace
