#include "driver/data/data.h"

#include <gtest/gtest.h>

#include "driver/buffers.h"
#include "support/log_capture.h"
#include "support/owned_image.h"

namespace zod::driver::impl {
namespace {

constexpr int kNumBufs = 6;

// Two images and one pair's metadata in separate buffers; two images and a McConfig in the arena.
class DriverDataTest : public ::testing::Test {
 protected:
  DriverDataTest() {
    const image_fmt_desc_t image = test::DescOf(IMAGE_FMT_NV12_Y, 50, 20);  // 1000 bytes
    desc.in_copy_image = {image, 2, true};
    desc.in_downshift_image = {image, 2, false};
    desc.optical_flow_mbi = {{{ZOD_MBI_DRUSK3, 8, 4}, true, {ZOD_MBI_DRUSK3, 4, 2}, true}, 1};
    desc.mc_config = {1, false};
    for (int i = 0; i < kNumBufs; ++i) bufs[i] = {i, memory.address() + i * kPageSize, 1000, 0};
  }

  int Init(uint32_t arena_size = 2 * kPageSize) {
    ScratchArena arena;
    arena.Init(arena_memory.data(), arena_size, kArenaMinAlign);
    return data.Init(desc, &arena, bufs, kNumBufs);
  }

  DriverData::Desc desc;
  test::Buffer memory{kNumBufs * kPageSize};
  test::Buffer arena_memory{2 * kPageSize};
  zod_buf_desc_t bufs[kNumBufs];
  DriverData data;
  LogCapture log;
};

TEST_F(DriverDataTest, AsksForExactlyWhatItLaysOut) {
  ASSERT_EQ(DriverData::GetNumBufsReq(desc), kNumBufs);
  ScratchReq req;
  req.Init(kArenaMinAlign);
  zod_buf_prop_t props[kNumBufs];
  EXPECT_EQ(DriverData::GetBufReqs(desc, &req, props, kNumBufs - 1), ZOX_FAILED);
  ASSERT_EQ(DriverData::GetBufReqs(desc, &req, props, kNumBufs), ZOX_OK);
  const uint32_t sizes[kNumBufs] = {1000, 1000, 128, 128, 32, 32};
  for (int i = 0; i < kNumBufs; ++i) EXPECT_TRUE(props[i].size == sizes[i] && props[i].needs_fd) << i;
  EXPECT_EQ(req.size, kPageSize + 1000 + sizeof(McConfig));

  EXPECT_EQ(Init(req.size - 1), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Init: Unable to initialize the McConfig batch")) << log.Text();
}

TEST_F(DriverDataTest, HandsTheSeparateBuffersOutInOrder) {
  ASSERT_EQ(Init(), ZOX_OK);
  const OpticalFlowMbi& mbi = *data.optical_flow_mbi.Get(0);
  const std::vector<int> fds{data.in_copy_image.Get(0)->buf->fd, data.in_copy_image.Get(1)->buf->fd,
                             mbi.primary().Get(0)->buf.fd,       mbi.primary().Get(1)->buf.fd,
                             mbi.low_res().Get(0)->buf.fd,       mbi.low_res().Get(1)->buf.fd};
  EXPECT_EQ(fds, (std::vector{0, 1, 2, 3, 4, 5}));
  EXPECT_EQ(data.in_downshift_image.Get(1)->buf->addr, arena_memory.address() + kPageSize);
}

TEST_F(DriverDataTest, RefusesAShortBuffer) {
  bufs[1].size = 999;
  EXPECT_EQ(Init(), ZOX_FAILED);
  EXPECT_EQ(log.Text(),
            "SetBufDescs: Provided BufDesc[1] size(999 bytes) is smaller than the required size (1000 bytes)\n"
            "Init: Unable to initialize the scratch manager\nInit: Unable to initialize the in_copy_image batch\n");
}

TEST_F(DriverDataTest, RefusesAMisalignedBuffer) {
  bufs[5].address += 2048;
  EXPECT_EQ(Init(), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("is not alligned to 4096") && log.Contains("the low res mbi batch")) << log.Text();
}

TEST_F(DriverDataTest, RefusesABufferWithoutAddressOrFileDescriptor) {
  bufs[2].fd = -1;
  EXPECT_EQ(Init(), ZOX_FAILED);
  bufs[1].address = 0;
  EXPECT_EQ(Init(), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("BufDesc[0] needs an address") && log.Contains("BufDesc[1] needs an address")) << log.Text();
}

TEST_F(DriverDataTest, IsConfiguredWithinItsCapacity) {
  ASSERT_EQ(Init(), ZOX_OK);
  DriverData::Desc smaller = desc;
  smaller.in_copy_image.batch_size = 1;
  smaller.optical_flow_mbi.mbi.low_res_en = false;
  ASSERT_EQ(data.Config(smaller), ZOX_OK);
  EXPECT_EQ(data.in_copy_image.Get(1), nullptr);
  EXPECT_EQ(data.optical_flow_mbi.Get(0)->low_res().size(), 0);
  FillImageBatchMem(data.in_copy_image, 7);
  EXPECT_EQ(memory[999], 7);
  EXPECT_EQ(memory[kPageSize], 0);

  const struct {
    void (*change)(DriverData::Desc&);
    const char* message;
  } refused[] = {
      {[](auto& d) { d.in_copy_image.batch_size = 3; }, "Config: Batch size provided in the descriptor exceeds"},
      {[](auto& d) { d.optical_flow_mbi.batch_size = 2; }, "Config: Unable to configure the optical_flow_mbi batch"},
      {[](auto& d) { d.in_downshift_image.separate_bufs = true; }, "Config: File descriptor requirements"},
      {[](auto& d) { d.in_copy_image.fmt_desc = test::DescOf(IMAGE_FMT_NV12_Y, 52, 20); },
       "InitImages: Unable to initialize image 0 from batch"},
  };
  for (const auto& c : refused) {
    DriverData::Desc wrong = desc;
    c.change(wrong);
    EXPECT_EQ(data.Config(wrong), ZOX_FAILED) << c.message;
    EXPECT_TRUE(log.Contains(c.message)) << log.Text();
  }
  ASSERT_EQ(data.Config(desc), ZOX_OK);
  EXPECT_EQ(data.optical_flow_mbi.Get(0)->low_res().size(), 2);
}

TEST(IndexRanges, SkippedIdsAreEmptyAndCannotComeLater) {
  LogCapture log;
  IndexRangeManager ranges;
  ASSERT_EQ(ranges.AddRange({3, 5}), ZOX_OK);
  ASSERT_EQ(ranges.AddRange({4, 2}), ZOX_OK);
  EXPECT_EQ(ranges.AddRange({2, 1}), ZOX_FAILED);
  EXPECT_EQ(ranges.GetRange(2).count, 0);
  EXPECT_EQ(ranges.GetRange(4).start, 5);
  EXPECT_EQ(ranges.total(), 7);
}

}  // namespace
}  // namespace zod::driver::impl
