#include <gtest/gtest.h>

#include "algo/core/algo_desc.h"
#include "algo/core/mv_array.h"
#include "algo/core/scratch.h"
#include "support/buffers.h"
#include "support/log_capture.h"
#include "zod_algo_desc.h"
#include "zod_mbi.h"
#include "zox/image.h"

namespace {

TEST(AlgoImg, Descriptors) {
  LogCapture log;
  zod_algo_img_desc_t desc{};
  EXPECT_EQ(zod_algo_get_img_desc(0, 1280, 720, 1300, 0, &desc), ZOX_FAILED);
  EXPECT_EQ(zod_algo_get_img_desc(0, 1280, 720, 0, 719, &desc), ZOX_UNSUPPORTED_FORMAT);
  EXPECT_EQ(zod_algo_get_img_desc(0, 1280, 720, 1152, 0, &desc), ZOX_UNSUPPORTED_FORMAT);
  EXPECT_EQ(zod_algo_get_img_desc(2, 1280, 720, 0, 0, &desc), ZOX_UNSUPPORTED_FORMAT);
  EXPECT_EQ(zod_algo_get_img_desc(0, 65536, 65536, 0, 0, &desc), ZOX_FAILED);
  EXPECT_EQ(zod_algo_get_img_desc(0, UINT32_MAX, 8, 0, 0, &desc), ZOX_FAILED);
  EXPECT_EQ(zod_algo_get_img_desc(0, 1280, 720, 0, 0, nullptr), ZOX_NULL_ARG);
  EXPECT_EQ(desc.dim.width, 0u);

  ASSERT_EQ(zod_algo_get_img_desc(0, 1280, 720, 0, 0, &desc), ZOX_OK);
  EXPECT_TRUE(zod::algo::ImgDescEq(desc, {0, {1280, 1280, 720, 736, 92, 942080}}, true));
  EXPECT_EQ(zod_algo_img_desc_get_size(&desc), 1413248u);

  zod_algo_img_desc_t wider;
  zod_algo_get_img_desc(0, 1280, 720, 2048, 0, &wider);
  EXPECT_TRUE(zod::algo::ImgDescEq(desc, wider, false));
  EXPECT_FALSE(zod::algo::ImgDescEq(desc, wider, true));
}

TEST(AlgoImg, MovesToAnAlignedAddress) {
  zod_algo_img_desc_t desc;
  zod_algo_get_img_desc(0, 100, 32, 0, 0, &desc);
  const uint32_t size = zod_algo_img_desc_get_size(&desc);
  test::Buffer buffer(size + 1);
  zod_algo_img_t img{};
  LogCapture log;
  EXPECT_EQ(zod_algo_img_init(&img, &desc, buffer.data() + 1, size - 1), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("required size: 6272, size: 6271\n"));
  ASSERT_EQ(zod_algo_img_init(&img, &desc, buffer.data() + 1, size), ZOX_OK);
  EXPECT_EQ(img.frame.luma, buffer.data() + 128);
  EXPECT_EQ(img.buf_address, buffer.address() + 1);
}

TEST(AlgoImg, OverAnImageNeedsItAlignedAndNv12) {
  test::Buffer buffer(6144 + 64);
  buf_desc_t buf = {.fd = -1, .addr = buffer.address(), .size = 6144};
  image_t image = {.fmt_desc = {IMAGE_FMT_NV21, 100, 30, {{.stride = 128, .scanlines = 32}}, 2}, .buf = &buf};
  zod_algo_img_t img{};
  ASSERT_EQ(zod_algo_img_init_from_ext_img(&img, &image), ZOX_OK);
  EXPECT_EQ(img.frame.chroma, buffer.data() + 4096);

  LogCapture log;
  buf.addr += 64;
  EXPECT_EQ(zod_algo_img_init_from_ext_img(&img, &image), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("address must be aligned to 128\n"));
  image.fmt_desc.fmt = IMAGE_FMT_NV12_BREL;
  EXPECT_EQ(zod_algo_img_init_from_ext_img(&img, &image), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Failed to translate image format to algo image\n"));
}

TEST(AlgoField, ItsSizeIsEnoughAtAnyAddressAndNeeded) {
  const struct {
    decltype(&zod_algo_mv_desc_get_size) get_size;
    decltype(&zod_algo_mv_init) init;
    uint32_t format, size;
    int half_cols;
  } kinds[] = {
      {zod_algo_mv_desc_get_size, zod_algo_mv_init, 0, 512 + 512 * 135, 0},
      {zod_algo_mv_desc_get_size, zod_algo_mv_init, 1, 512 + 1024 * 135, 0},
      {zod_algo_mv_set_desc_get_size, zod_algo_mv_set_init, 1, 256 + 242944, 120},
      {zod_algo_mv_info_desc_get_size, zod_algo_mv_info_init, 1, 512 + 512 * 135, 0},
      {zod_algo_mv_info_set_desc_get_size, zod_algo_mv_info_set_init, 1, 256 + 121600, 120},
  };
  LogCapture log;
  for (const auto& kind : kinds) {
    const zod_algo_mv_desc_t desc = {kind.format, 240, 135};
    ASSERT_EQ(kind.get_size(&desc), kind.size);
    test::Buffer buffer(kind.size + 1);
    zod_algo_mv_t field = {.buf_size = 77};
    EXPECT_EQ(kind.init(&field, &desc, buffer.data() + 1, kind.size - 1), ZOX_FAILED);
    EXPECT_EQ(field.buf_size, 77u);
    ASSERT_EQ(kind.init(&field, &desc, buffer.data() + 1, kind.size), ZOX_OK);
    EXPECT_EQ(field.arrays.level[0].data, buffer.data() + 512);
    EXPECT_EQ(field.arrays.level[1].cols, kind.half_cols);
    MvArrayBufClear(&field.arrays);
  }
}

TEST(AlgoField, AnUnknownFormatHasASizeButNoField) {
  const zod_algo_mv_desc_t desc = {2, 240, 135};
  EXPECT_EQ(zod_algo_mv_desc_get_size(&desc), 512u);
  test::Buffer buffer(1024);
  zod_algo_mv_bidir_t pair = {.backward = {.buf_size = 77}};
  LogCapture log;
  EXPECT_EQ(zod_algo_mv_bidir_init(&pair, &desc, buffer.data(), 1024), ZOX_FAILED);
  EXPECT_EQ(log.Text(),
            "GetVoidArrSetDesc: format not supportedzod_algo_mv_bidir_init: Failed to initialize foward mv");
  EXPECT_EQ(pair.backward.buf_size, 0u);
}

TEST(AlgoField, APairHasTheForwardVectorsFirst) {
  const zod_algo_mv_desc_t desc = {0, 160, 90};
  test::Buffer buffer(93184);
  zod_algo_mv_bidir_t pair;
  LogCapture log;
  EXPECT_EQ(zod_algo_mv_bidir_init(&pair, &desc, buffer.data(), 93183), ZOX_FAILED);
  EXPECT_EQ(zod_algo_mv_bidir_init(&pair, &desc, nullptr, 93184), ZOX_NULL_ARG);
  ASSERT_EQ(zod_algo_mv_bidir_init(&pair, &desc, buffer.data(), 93184), ZOX_OK);
  EXPECT_EQ(pair.forward.buf_address, buffer.address());
  EXPECT_EQ(pair.backward.buf_address, buffer.address() + 93184 / 2);
}

TEST(AlgoField, TheModulesOutputsHaveTheirPartsBackToBack) {
  constexpr uint32_t kField = 512 + 512 * 16, kSet = kField + 512 * 12;
  const zod_algo_mv_desc_t grid = {0, 32, 16};
  test::Buffer buffer(4 * kSet);
  LogCapture log;

  zod_algo_mv_post_proc_out_desc_t pair_desc = {grid, grid, {kInfoFormatAux, 32, 16}};
  zod_algo_mv_post_proc_out_t pair = {.gfb_factor = 9};
  EXPECT_EQ(zod_algo_mv_post_proc_out_init(&pair, &pair_desc, buffer.data(), 4 * kSet - 1), ZOX_FAILED);
  ASSERT_EQ(zod_algo_mv_post_proc_out_init(&pair, &pair_desc, buffer.data(), 4 * kSet), ZOX_OK);
  EXPECT_EQ(pair.info.buf_address, buffer.address() + 2 * kSet);
  EXPECT_EQ(pair.info2.buf_address, buffer.address() + 3 * kSet);
  EXPECT_EQ(pair.info2.desc.format, kInfoFormatAux);
  EXPECT_EQ(pair.gfb_factor, 0u);

  zod_algo_mv_interp_out_desc_t output_desc = {grid, grid, grid};
  zod_algo_mv_interp_out_t output;
  EXPECT_EQ(zod_algo_mv_interp_out_init(&output, &output_desc, buffer.data(), 2 * kField + 2 * kSet - 1), ZOX_FAILED);
  ASSERT_EQ(zod_algo_mv_interp_out_init(&output, &output_desc, buffer.data(), 2 * kField + 2 * kSet), ZOX_OK);
  EXPECT_EQ(output.blend_map.buf_address, buffer.address() + 2 * kField);
  EXPECT_EQ(output.fb_map.buf_address, buffer.address() + 2 * kField + kSet);

  output_desc.fb_map.width = 3;
  EXPECT_EQ(zod_algo_mv_interp_out_init(&output, &output_desc, buffer.data(), 4 * kSet), ZOX_FAILED);
  EXPECT_EQ(output.mv.forward.buf_address, 0u);
}

TEST(AlgoScratch, IsValidWhenItIsWhatWasAskedFor) {
  using zod::utils::IsScratchValid;
  EXPECT_TRUE(IsScratchValid({100, 128, 0}, {-1, 0x1080, 100, 0}));
  EXPECT_TRUE(IsScratchValid({100, 128, 1}, {0, 0x1080, 100, 0}));
  EXPECT_TRUE(IsScratchValid({0, 128, 0}, {-1, 0, 0, 0}));
  EXPECT_FALSE(IsScratchValid({100, 128, 0}, {-1, 0x1040, 100, 0}));
  EXPECT_FALSE(IsScratchValid({100, 128, 0}, {-1, 0x1080, 99, 0}));
  EXPECT_FALSE(IsScratchValid({100, 128, 0}, {-1, 0, 100, 0}));
  EXPECT_FALSE(IsScratchValid({100, 128, 1}, {-1, 0x1080, 100, 0}));
}

TEST(Mbi, SizeByFormat) {
  // For 45 x 19 blocks.
  const uint32_t sizes[] = {3840 + 7680, 3840, 7680, 512 * 32, 6 * 855, 256 * 32, 4 * 855, 256 * 20, 4 * 855, 0};
  LogCapture log;
  zod_buf_prop_t prop;
  for (uint32_t format = 0; format < std::size(sizes); ++format) {
    const zod_mbi_desc_t desc = {format, 45, 19};
    zod_mbi_desc_get_buf_prop(&prop, &desc, true);
    EXPECT_EQ(prop.size, sizes[format]) << format;
    EXPECT_EQ(prop.alignment, 4096u);
    EXPECT_EQ(prop.needs_fd, prop.size != 0);
  }
  EXPECT_EQ(log.Text(), "CheckMbiDesc: Unsupported MBI format\nzod_mbi_desc_get_buf_prop: Invalid MBI descriptor\n");
}

TEST(Mbi, BindsOnlyAFittingBuffer) {
  const zod_mbi_desc_t good = {ZOD_MBI_DRUSK3_ALIGNED, 120, 20};
  const struct {
    zod_mbi_desc_t desc;
    zod_buf_desc_t buf;
    int status;
    const char* message;
  } refused[] = {
      {good, {-1, 0, 16384, 0}, ZOX_NULL_ARG, ""},
      {good, {-1, 0, 0, 0}, ZOX_FAILED, "does not satisfy"},
      {good, {-1, 0x1800, 16384, 0}, ZOX_FAILED, "does not satisfy"},
      {good, {-1, 0x1000, 16383, 0}, ZOX_FAILED, "does not satisfy"},
      {{9, 120, 20}, {-1, 0x1000, 16384, 16}, ZOX_FAILED, "Non-zero buffer offset"},
      {{9, 120, 20}, {-1, 0x1000, 16384, 0}, ZOX_FAILED, "zod_mbi_init: Invalid MBI descriptor"},
      {{ZOD_MBI_GPU, 1 << 15, 1 << 15}, {-1, 0x1000, 16384, 0}, ZOX_FAILED, "Invalid MBI descriptor"},
  };
  zod_mbi_t mbi{};
  for (const auto& c : refused) {
    LogCapture log;
    EXPECT_EQ(zod_mbi_init(&mbi, &c.desc, &c.buf), c.status);
    EXPECT_NE(log.Text().find(c.message), std::string::npos) << log.Text();
    EXPECT_EQ(mbi.desc.width, 0u);
  }
  const zod_buf_desc_t buf = {-1, 0x1000, 16384, 0};
  ASSERT_EQ(zod_mbi_init(&mbi, &good, &buf), ZOX_OK);
  EXPECT_EQ(mbi.desc, good);
  EXPECT_EQ(mbi.buf.address, 0x1000u);
}

}  // namespace
