// The software algorithm with its real modules, from motion metadata to pixels.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "support/allocation_count.h"
#include "support/buffers.h"
#include "zod_algo_top.h"

namespace {

constexpr int kWidth = 256;  // also the stride
constexpr int kHeight = 128;
constexpr int kLines = kHeight * 3 / 2;  // of luma and chroma together
constexpr int kShift = 8;

struct Frame {
  explicit Frame(const zod_algo_img_desc_t& desc) : memory(zod_algo_img_desc_get_size(&desc)) {
    zod_algo_img_init(&img, &desc, memory.data(), memory.size());
  }
  uint8_t* Line(int y) const { return img.frame.luma + y * kWidth; }

  test::Buffer memory;
  zod_algo_img_t img;
};

struct Metadata {
  Metadata(const zod_mbi_desc_t& desc, uint32_t record) : memory(4 * desc.width * desc.height) {
    std::fill_n(reinterpret_cast<uint32_t*>(memory.data()), desc.width * desc.height, record);
    const zod_buf_desc_t buf = {-1, memory.address(), static_cast<uint32_t>(memory.size())};
    zod_mbi_init(&mbi, &desc, &buf);
  }

  test::Buffer memory;
  zod_mbi_t mbi;
};

// Nothing that would second-guess the given vectors.
McConfig TrustingConfig() {
  McConfig config;
  zod_mc_config_setup(&config, {});
  config.border.BLACK_BORDER_DETECT_EN = 0;
  config.fallback.EN_FB = 0;
  config.fallback.EN_GFB = 0;
  config.ref32.EN_REF = 0;
  config.ref8.EN_REF = 0;
  config.interp.osd_en = 0;
  return config;
}

struct Form {
  const char* name;
  uint32_t num_threads;
  uint32_t use_ref;
};

class FirstPicture : public testing::TestWithParam<Form> {
 protected:
  ~FirstPicture() override { zod_algo_top_destroy(&top_); }
  zod::algo::top::AlgoTop top_;
};

TEST_P(FirstPicture, ShiftedNoiseHasMovedHalfTheWayAtHalfTime) {
  zod_algo_top_usecase_params_t usecase = {.mbi_desc = {ZOD_MBI_DRUSK3, kWidth / 8, kHeight / 8},
                                           .mbi_low_res_desc = {ZOD_MBI_DRUSK3, kWidth / 16, kHeight / 16},
                                           .num_threads = GetParam().num_threads,
                                           .use_ref = GetParam().use_ref};
  ASSERT_EQ(zod_algo_get_img_desc(kAlgoImgFormat420, kWidth, kHeight, 0, 0, &usecase.img_desc), ZOX_OK);
  ASSERT_EQ(zod_algo_top_init(&top_, nullptr), ZOX_OK);
  zod_buf_prop_t req;
  zod_algo_top_get_scratch_req(&req, &top_, &usecase);
  const test::Buffer memory(req.size, 0xA5);
  const zod_buf_desc_t scratch = {-1, memory.address(), req.size};
  ASSERT_EQ(zod_algo_top_config(&top_, &usecase, &scratch), ZOX_OK);

  Frame prev(usecase.img_desc), next(usecase.img_desc), between(usecase.img_desc);
  test::Random(1).Fill(prev.Line(0), kLines * kWidth);
  for (int y = 0; y < kLines; ++y)
    std::rotate_copy(prev.Line(y), prev.Line(y + 1) - kShift, prev.Line(y + 1), next.Line(y));
  const Metadata forward(usecase.mbi_desc, 16 * kShift), backward(usecase.mbi_desc, -16 * kShift & 0xFFF);
  const McConfig config = TrustingConfig();

  zod_algo_top_equiv_t equiv;
  zod_algo_top_in_params_t in = {.mc_config_params = {.num_interp_frames = 1},
                                 .frame_prev = &prev.img,
                                 .frame_next = &next.img,
                                 .mbi_fwd = &forward.mbi,
                                 .mbi_bwd = &backward.mbi,
                                 .mc_config = &config,
                                 .interp_pos = 128};
  const zod_algo_top_out_params_t out = {.frame = &between.img, .equiv = &equiv};
  ASSERT_EQ(zod_algo_top_process(&top_, &in, &out), ZOX_OK);
  EXPECT_FALSE(equiv.left || equiv.right);

  // Away from the edges, where the picture comes in from nowhere.
  for (int y = 24; y < 104; ++y) {
    for (const int line : {y, kHeight + y / 2}) {
      ASSERT_EQ(std::memcmp(between.Line(line) + 64, prev.Line(line) + 64 - kShift / 2, 128), 0) << "line " << line;
    }
  }

  // Only the parallel form has made sure that no thread is still starting, which allocates.
  if (usecase.num_threads == 1) return;
  const uint64_t allocations = test::AllocationCount();
  in.frame_num = 1;
  EXPECT_EQ(zod_algo_top_process(&top_, &in, &out), ZOX_OK);
  EXPECT_EQ(test::AllocationCount(), allocations);
}

INSTANTIATE_TEST_SUITE_P(Forms, FirstPicture,
                         testing::Values(Form{"reference", 1, 1}, Form{"sequential", 1, 0}, Form{"parallel", 6, 0}),
                         [](const auto& info) { return info.param.name; });

}  // namespace
