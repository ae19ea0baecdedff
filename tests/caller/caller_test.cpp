// The library as a caller gets it: this program sees include/ and links libzod.so, and nothing else of the tree.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <string>
#include <vector>

#include "heap_tab.h"
#include "zod_algo_interp.h"
#include "zod_mc_config.h"
#include "zod_thread_group.h"
#include "zod_vtcm.h"
#include "zox/pixel_pipe/group.h"
#include "zox/userdma.h"

namespace {

using Bytes = std::vector<uint8_t>;

uintptr_t AddressOf(const Bytes& bytes) { return reinterpret_cast<uintptr_t>(bytes.data()); }

// Reads the headers as text and looks up each marked name among the loaded libraries. A name is
// found only if it is exported with C linkage. Declarations whose first line has neither a
// parenthesis nor a semicolon are passed over.
TEST(Caller, FindsEveryPlainFunctionThatAHeaderMarks) {
  int found = 0;
  for (const char* folder : {SOURCE_DIR "/include", SOURCE_DIR "/src"}) {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
      if (entry.path().extension() != ".h") continue;
      std::ifstream header(entry.path());
      for (std::string line; std::getline(header, line);) {
        // The name lies between the last space and the first "(" or ";": "ZOX_API int f(int a);"
        // gives "f". A star written against the name would become part of it and fail the lookup.
        const size_t end = line.find_first_of("(;");
        if (line.rfind("ZOX_API ", 0) != 0 || end == std::string::npos) continue;
        const size_t begin = line.rfind(' ', end) + 1;
        EXPECT_NE(dlsym(RTLD_DEFAULT, line.substr(begin, end - begin).c_str()), nullptr) << line;
        ++found;
      }
    }
  }
  // Keeps the test from passing when the scan matches little or nothing.
  EXPECT_GT(found, 300);
  for (const char* name : {"VtcmLoadMv", "VtcmAllocZeroMv", "VtcmSaveMv"}) {  // one for each macro that declares such
    EXPECT_NE(dlsym(RTLD_DEFAULT, name), nullptr) << name;
  }
}

TEST(Caller, AllocatesFromAHeapTableOverTheFastMemory) {
  const zod_vtcm_params params = {.size = 65536};
  zod_vtcm_ctx vtcm;
  ASSERT_EQ(zod_vtcm_init(&vtcm, &params), ZOX_OK);
  ASSERT_EQ(zod_vtcm_acquire(&vtcm, kVtcmTimeoutUs), ZOX_OK);
  const auto block = reinterpret_cast<uintptr_t>(zod_vtcm_get_ptr(&vtcm));

  heap_tab_t heap;
  ASSERT_EQ(heap_tab_init(&heap, block, zod_vtcm_get_size(&vtcm), /*clear=*/1), ZOX_OK);
  // The second piece starts right behind the first 1024 bytes, so the heap keeps no header between
  // them in the block.
  EXPECT_EQ(heap_tab_allocate(&heap, 1024, 0), block);
  EXPECT_EQ(heap_tab_allocate(&heap, 1024, 0), block + 1024);
  // The heap lives in the block of `vtcm`, so it is finished before that memory is given back.
  heap_tab_done(&heap);
  zod_vtcm_destroy(&vtcm);
}

TEST(Caller, DrawsAFrameOnAThreadGroup) {
  zod_thread_group_t threads;
  ASSERT_EQ(threads.Init({.num_threads = 4, .stack_size = 4 << 19}), ZOX_OK);

  // One element for 8x8 pixels: 256 / 8 and 128 / 8.
  const zod_algo_mv_desc_t grid = {kMvFormat8, 32, 16};
  zod_algo_interp_usecase_params_t usecase = {.mv_interp_out_desc = {grid, grid, grid}, .num_threads = 4};
  ASSERT_EQ(zod_algo_get_img_desc(kAlgoImgFormat420, 256, 128, 0, 0, &usecase.img_desc), ZOX_OK);
  const uint32_t frame_size = zod_algo_img_desc_get_size(&usecase.img_desc);
  Bytes pixels[] = {Bytes(frame_size, 100), Bytes(frame_size, 200), Bytes(frame_size, 0)};
  zod_algo_img_t frames[3];
  for (int i = 0; i < 3; ++i) {
    ASSERT_EQ(zod_algo_img_init(&frames[i], &usecase.img_desc, pixels[i].data(), frame_size), ZOX_OK);
  }

  // Nothing moves, and both frames weigh the same.
  Bytes fields(2 * zod_algo_mv_desc_get_size(&grid) + 2 * zod_algo_mv_set_desc_get_size(&grid));
  zod_algo_mv_interp_out_t motion;
  ASSERT_EQ(zod_algo_mv_interp_out_init(&motion, &usecase.mv_interp_out_desc, fields.data(), fields.size()), ZOX_OK);
  // The fields start as zeros, which stands for no motion. This puts the equal weight on the blend
  // map, so that 100 and 200 give (100 + 200) / 2 = 150.
  std::memset(motion.blend_map.arrays.level[0].data, 32, grid.height * kMvRowElements * 2);
  motion.interp_pos = motion.interp_pos_lfb = 128;
  // Both ends are inclusive, rows 0 to 127 and columns 0 to 255, so the boxes cover the whole
  // frame.
  motion.meta.bb_box = motion.meta.bb_outer_box = {0, 127, 0, 255};
  McConfig config;
  ASSERT_EQ(zod_mc_config_setup(&config, {.strength = kMcStrengthDefault}), ZOX_OK);

  zod_buf_prop_t need;
  zod_algo_interp_get_scratch_req(&need, &usecase);
  const Bytes memory(need.size + need.alignment);
  // Goes to the next multiple above the address, even from an aligned one: with an alignment of
  // 128, 1000 becomes 1024 and 1024 becomes 1152. That skips at most `alignment` bytes, which is
  // the extra room in `memory`.
  const zod_buf_desc_t scratch = {-1, (AddressOf(memory) / need.alignment + 1) * need.alignment, need.size};
  zod_algo_interp_t module;
  ASSERT_EQ(zod_algo_interp_init(&module), ZOX_OK);
  EXPECT_EQ(zod_algo_interp_config(&module, &usecase, &scratch), ZOX_OK);
  // Nothing is acquired; interpolation runs here with an empty context.
  zod_vtcm_ctx no_vtcm = {};
  const zod_algo_resource_desc_t resources = {&threads, &no_vtcm};
  const zod_algo_interp_in_params_t in = {0, &frames[0], &frames[1], &motion, &config};
  const zod_algo_interp_out_params_t out = {&frames[2]};
  EXPECT_EQ(zod_algo_interp_process(&module, &resources, &in, &out), ZOX_OK);
  zod_algo_interp_destroy(&module);

  const uint8_t* luma = frames[2].frame.luma;
  EXPECT_EQ(Bytes(luma, luma + 256 * 128), Bytes(256 * 128, 150));
}

TEST(Caller, RunsADmaDescriptorOfItsOwn) {
  const Bytes src = {1, 2, 3, 4};
  Bytes dst(4);
  // Two descriptors, so that the misaligned pointer below still leads into this array.
  alignas(DMA_DESC_ALIGN) dma_desc_t descs[2];
  ASSERT_EQ(DMA_memcopy_ex(dst.data(), src.data(), 4, descs, 0, 0, 0), ZOX_OK);
  // Shortens the finished descriptor from 4 bytes to 3. The last byte of `dst` has to stay 0,
  // which proves that the edited length is used.
  set_dma_desc_length(descs, 3);
  EXPECT_EQ(zox_userdma_start(nullptr), ZOX_NULL_ARG);
  EXPECT_EQ(zox_userdma_start(reinterpret_cast<dma_desc_t*>(&descs[0].control)), ZOX_FAILED) << "not aligned";
  ASSERT_EQ(zox_userdma_start(descs), ZOX_OK);
  // The transfer runs beside the program, so neither the descriptor's state nor `dst` may be read
  // before this.
  ASSERT_EQ(zox_userdma_wait_for_idle(), ZOX_OK);
  EXPECT_EQ(get_dma_desc_dstate(descs), 1u);
  EXPECT_EQ(dst, (Bytes{1, 2, 3, 0}));
}

TEST(Caller, CopiesAnImageThroughAPixelPipe) {
  using namespace zox::pixel_pipe;
  const UsecaseParams usecase = {{Engine::UserDma, 0, IMAGE_FMT_NV12}, 64, 32};
  image_fmt_desc_t desc;
  ASSERT_EQ(PixelPipe::GetImageLimits(usecase).second.GetAlignedImageFmtDesc(IMAGE_FMT_NV12, 64, 32, desc), ZOX_OK);
  // NV12 without padding: 64 * 32 bytes of luma and 64 * 16 of chroma, 64 * 48 together.
  Bytes pixels[] = {Bytes(64 * 48), Bytes(64 * 48)};
  // The values wrap at 256. The target stays all zero, so a plane that was not copied would show.
  std::iota(pixels[0].begin(), pixels[0].end(), 0);
  image_t images[2];
  for (int i = 0; i < 2; ++i) {
    buf_desc_t buffer;
    ASSERT_EQ(buf_desc_init(&buffer, -1, AddressOf(pixels[i]), pixels[i].size(), 0, 0), ZOX_OK);
    ASSERT_EQ(image_init(&images[i], &desc, &buffer), ZOX_OK);
  }

  // Declared after the pixels and images, so it ends before the memory it worked on.
  PixelPipeGroup pipes;
  ASSERT_EQ(pipes.Init(1), ZOX_OK);
  ASSERT_EQ(pipes.OpenUsecase(usecase, {}), ZOX_OK);
  EXPECT_EQ(pipes[0].TransferPlanes(images[0], images[1], {}), ZOX_OK);
  EXPECT_EQ(pixels[1], pixels[0]);
}

}  // namespace
