/*
 * Checks how a tensor descriptor is laid out in a caller's buffer, how its planes and rectangular
 * tiles are reached, and which descriptors and tiles are refused. Desc supplies a valid 64x64x3
 * shape in either depth layout, and InitIn binds a descriptor to memory; the tests then vary one
 * or the other. Tensors and tiles both carry a plane interface, so the general image plane
 * functions are used to fill and sum them. A tile needs a tensor that was initialised first.
 */
#include "zox/image_tensor.h"

#include <gmock/gmock.h>

#include "support/buffers.h"
#include "support/log_capture.h"
#include "zox/image_plane.h"

namespace {

// 64x64x3 bytes with margins of 2.
image_tensor_desc_t Desc(image_tensor_depth_layout_t layout) {
  // The two 128s align stride and planes, and the closing zeros leave stride and scanlines to be
  // derived instead of set by hand.
  return {64, 64, 3, 1, 1, 2, 2, 2, 2, layout, 128, 128, 0, 0};
}

int InitIn(image_tensor_t& tensor, const image_tensor_desc_t& desc, void* memory, size_t size) {
  const image_tensor_buf_t buf{memory, static_cast<uint32_t>(size)};
  return image_tensor_init(&tensor, &desc, &buf);
}

// The interleaved plane is 66 rows of 256 bytes, 16896. The recommended size adds two rows of top
// margin, two pixels of left margin and 128 bytes for alignment: 16896 + 512 + 6 + 128 = 17542.
// The planar sum is 3 * 8448 + 256 + 2 + 128 = 25730.
TEST(ImageTensor, FitsItsRecommendedSizeWhereverTheBufferStarts) {
  const struct {
    image_tensor_depth_layout_t layout;
    uint32_t planes, pixel_bytes, stride, plane_size, recommended;
  } cases[] = {{IMAGE_TENSOR_INTERLEAVED, 1, 3, 256, 16896, 17542}, {IMAGE_TENSOR_PLANAR, 3, 1, 128, 8448, 25730}};
  for (const auto& c : cases) {
    const image_tensor_desc_t desc = Desc(c.layout);
    ASSERT_EQ(image_tensor_desc_get_recommended_buf_size(&desc), c.recommended);
    ASSERT_EQ(image_tensor_desc_get_num_planes(&desc), c.planes);
    test::Buffer memory(c.recommended + 128);
    // Trying 128 successive start addresses covers each possible misalignment. The margins before
    // the first plane and after the last one must stay inside the recommended size for all of
    // them.
    for (uint8_t* start = memory.data(); start < memory.data() + 128; ++start) {
      image_tensor_t tensor;
      ASSERT_EQ(InitIn(tensor, desc, start, c.recommended), 0);
      ASSERT_EQ(tensor.stride, c.stride);
      ASSERT_EQ(tensor.plane_size, c.plane_size);
      ASSERT_EQ((tensor.plane_ptr - memory.data()) % 128, 0);
      ASSERT_GE(tensor.plane_ptr - 2 * c.stride - 2 * c.pixel_bytes, start);
      ASSERT_LE(image_tensor_get_plane_ptr(&tensor, c.planes - 1) + 65 * c.stride + 66 * c.pixel_bytes,
                start + c.recommended);
      ASSERT_EQ(image_tensor_get_const_plane_ptr(&tensor, c.planes), nullptr);
    }
  }
}

TEST(ImageTensor, PlaneOperationsSeeTensorsAndTiles) {
  for (const auto layout : {IMAGE_TENSOR_INTERLEAVED, IMAGE_TENSOR_PLANAR}) {
    test::Buffer memory(26000);
    image_tensor_t tensor;
    ASSERT_EQ(InitIn(tensor, Desc(layout), memory.data(), memory.size()), 0);
    image_tensor_mem_fill(&tensor, 1);

    const image_tensor_tile_desc_t rect{10, 20, 32, 16};
    image_tensor_tile_t tile, whole;
    ASSERT_EQ(image_tensor_tile_create(&tile, &tensor, &rect), 0);
    // Ten pixels to the right are 10 bytes in a planar tensor but 30 in an interleaved one. The
    // tile covers 32 * 16 * 3 bytes either way.
    EXPECT_EQ(tile.plane_ptr, tensor.plane_ptr + 20 * tensor.stride + (layout == IMAGE_TENSOR_PLANAR ? 10 : 30));
    ASSERT_EQ(image_planes_fill_all(&tile.plane_intf, 5), 0);
    EXPECT_EQ(std::count(memory.begin(), memory.end(), 5), 32 * 16 * 3);

    ASSERT_EQ(image_tensor_to_tile(&tensor, &whole), 0);
    for (const image_plane_intf_t* planes : {&tensor.plane_intf, &whole.plane_intf}) {
      uint64_t sum = 0;
      ASSERT_EQ(image_planes_get_crc_all(planes, &sum), 0);
      // The fill turned 512 bytes per channel from 1 into 5, adding 4 each. The margins do not
      // count, and a tile made from the whole tensor must give the same sum.
      EXPECT_EQ(sum, 3u * (64 * 64 + 4 * 32 * 16));
    }
  }
}

// Three elements share four bytes, so 96 elements take 96 * 4 / 3 = 128 bytes, which fits the
// manual stride of 144. Two planes of 6 * 144 bytes plus 1 for the plane alignment of 1 give the
// recommended size.
TEST(ImageTensor, TakesAManualLayoutAndPackedSamples) {
  const image_tensor_desc_t desc{4, 96, 2, 4, 3, 0, 0, 0, 0, IMAGE_TENSOR_PLANAR, 16, 1, 144, 6};
  image_plane_desc_t plane;
  ASSERT_EQ(image_tensor_desc_get_plane_desc(&desc, &plane), 0);
  EXPECT_THAT(plane, testing::FieldsAre(96, 4, 4, 3, 144, 6));
  EXPECT_EQ(image_plane_desc_get_byte_width(&plane), 128u);
  EXPECT_EQ(image_tensor_desc_get_recommended_buf_size(&desc), 1u + 2 * 6 * 144);
}

// Each entry spoils a valid interleaved descriptor. A stride of 200 would hold the 198 bytes
// needed but is not aligned, while 128 is aligned but too short. With a height of 1 << 24 the size
// cut to 32 bits would be little more than 1 KiB and would seem to fit.
TEST(ImageTensor, RefusesBadDescriptors) {
  using D = image_tensor_desc_t;
  const struct {
    void (*spoil)(D&);
    const char* message;
  } cases[] = {
      {[](D& d) { d.stride_align = 0; }, "check_tensor_desc_valid: Invalid stride alignment 0\n"},
      {[](D& d) { d.plane_align = 24; }, "check_tensor_desc_valid: Invalid plane alignment 24\n"},
      {[](D& d) { d.bpp_denom = 3; }, "Invalid bpp denom 3 for width 64\n"},
      {[](D& d) { d.bpp_denom = 0; }, "Invalid bpp denom 0 for width 64\n"},
      {[](D& d) { d.depth_layout = image_tensor_depth_layout_t{2}; }, "Invalid depth layout 2\n"},
      {[](D& d) { d.manual_stride = 200; }, "Input stride 200 must be aligned to stride alignment 128\n"},
      {[](D& d) { d.manual_stride = 128; }, "too small to support min required plane byte extent: 198\n"},
      {[](D& d) { d.manual_scanlines = 65; }, "too small to support min required plane vertical extent: 66\n"},
      {[](D& d) { d.height = 100; }, "with size 20000 too small to hold tensor\n"},
      {[](D& d) { d.height = 1 << 24; }, "too small to hold tensor\n"},  // 4 GiB and a little
      {[](D& d) { d.width = d.height = d.depth = d.bpp_num = d.pad_top = UINT32_MAX; }, "too small to hold tensor\n"},
  };
  test::Buffer memory(20000);
  for (const auto& c : cases) {
    D desc = Desc(IMAGE_TENSOR_INTERLEAVED);
    c.spoil(desc);
    LogCapture log;
    image_tensor_t tensor;
    EXPECT_EQ(InitIn(tensor, desc, memory.data(), memory.size()), 1) << c.message;
    EXPECT_THAT(log.Text(), testing::EndsWith(c.message));
    EXPECT_GT(image_tensor_desc_get_recommended_buf_size(&desc), 0u);
  }
}

// The first tile ends at column 72 and the third at row 65, both past 64. In the second,
// UINT32_MAX + 2 wraps to 1, so adding in 32 bits would hide the overrun.
TEST(ImageTensor, RefusesATileThatLeavesTheTensor) {
  test::Buffer memory(20000);
  image_tensor_t tensor;
  ASSERT_EQ(InitIn(tensor, Desc(IMAGE_TENSOR_INTERLEAVED), memory.data(), memory.size()), 0);
  LogCapture log;
  for (const image_tensor_tile_desc_t rect :
       {image_tensor_tile_desc_t{40, 0, 32, 16}, {UINT32_MAX, 0, 2, 1}, {0, 60, 1, 5}}) {
    image_tensor_tile_t tile;
    EXPECT_EQ(image_tensor_tile_create(&tile, &tensor, &rect), 1);
  }
  EXPECT_TRUE(log.Contains("image_tensor_tile_create: Invalid tile desciptor (40, 0) 32x16 for tensor shape 64x64\n"));
}

}  // namespace
