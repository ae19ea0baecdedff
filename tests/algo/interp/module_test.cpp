// What the module, the kernels' front and the border blend accept and refuse.
#include <gtest/gtest.h>

#include <thread>

#include "algo/interp/frame_border.h"
#include "algo/interp/frame_checks.h"
#include "algo/interp/interp_drivers.h"
#include "support/allocation_count.h"
#include "support/log_capture.h"
#include "zod_vtcm.h"

namespace test {
namespace {

// Scratch bytes that two threads share, the unit in which the kernels' scratch grows.
constexpr uint32_t kPairScratch = 387072;

zod_buf_prop_t ScratchFor(uint32_t num_threads) {
  const zod_algo_interp_usecase_params_t usecase = {.num_threads = num_threads};
  zod_buf_prop_t req;
  zod_algo_interp_get_scratch_req(&req, &usecase);
  return req;
}

TEST(InterpModule, AsksForScratchByPairsOfThreadsAndForNoFastMemory) {
  // The kernels take 1, 2 or 4 threads and answer 0 for the other counts here.
  const uint32_t kKernelBytes[] = {0, kPairScratch, kPairScratch, 0, 2 * kPairScratch, 0};
  for (uint32_t n = 0; n < 6; ++n) EXPECT_EQ(FrameInterpolation_GetScratchSize(n), kKernelBytes[n]);

  // The module goes down to a count the kernels take, so 3 threads need the one pair of 2, and 5
  // or 6 the two pairs of 4. The size for 0 threads is the fixed part.
  const uint32_t kPairs[] = {0, 1, 1, 1, 2, 2, 2};
  for (uint32_t n = 0; n < 7; ++n) {
    EXPECT_EQ(ScratchFor(n).size, ScratchFor(0).size + kPairs[n] * kPairScratch) << n;
    EXPECT_EQ(ScratchFor(n).alignment, 128u);
  }
  // Set to ones so that the zeros below must come from the call.
  zod_vtcm_params vtcm = {1, 1, 1, 1, 1, 1};
  zod_algo_interp_get_vtcm_req(&vtcm, nullptr, nullptr);
  EXPECT_EQ(vtcm.size | vtcm.min_size | vtcm.min_page_size | vtcm.persistent | vtcm.timeout_valid, 0u);
}

TEST(InterpModule, RefusedConfigurationsLeaveTheFormerOne) {
  const auto usecase = [](uint32_t width, uint32_t height, uint32_t cols, uint32_t rows) {
    const zod_algo_mv_desc_t grid = {0, cols, rows};
    return zod_algo_interp_usecase_params_t{{0, {.width = width, .height = height}}, {grid, grid, grid}, 2};
  };
  InterpModule module;
  // 1366 / 8 = 170.75, so the grid needs 171 columns; with 170 it is refused below.
  EXPECT_EQ(module.Config(usecase(1366, 768, 171, 96)), ZOX_OK);
  EXPECT_EQ(module.Config(usecase(256, 128, 32, 16)), ZOX_OK);

  LogCapture log;
  // The grids of the first three fit their frames, rounded up to whole blocks, so these are
  // refused for the frame size alone.
  for (const auto& refused : {usecase(255, 128, 32, 16), usecase(256, 127, 32, 16), usecase(1920, 1082, 240, 136),
                              usecase(1366, 768, 170, 96)}) {
    EXPECT_EQ(module.Config(refused), ZOX_FAILED);
  }
  EXPECT_EQ(log.Count("Config: Unsupported usecase\n"), 4u);

  // Differs from the 256 x 128 in force, so a refused call that still stored its use case would
  // make the last Process fail.
  const zod_algo_interp_usecase_params_t good = usecase(512, 128, 64, 16);
  const uint32_t size = ScratchFor(2).size;
  const Buffer scratch(size + 64);
  // One byte short, off the 128-byte alignment, and no address. The buffer has 64 bytes to spare,
  // so the second one is wrong in its alignment but not in its size.
  for (const zod_buf_desc_t& bad : {zod_buf_desc_t{-1, scratch.address(), size - 1},
                                    zod_buf_desc_t{-1, scratch.address() + 64, size}, zod_buf_desc_t{-1, 0, size}}) {
    EXPECT_EQ(zod_algo_interp_config(&module.handle, &good, &bad), ZOX_FAILED);
  }
  EXPECT_EQ(log.Count("Config: Received invalid scratch\n"), 3u);
  EXPECT_EQ(zod_algo_interp_config(&module.handle, &good, nullptr), ZOX_NULL_ARG);

  InterpCase given(256, 128);
  EXPECT_EQ(module.Process(given), ZOX_OK);
}

TEST(InterpModule, RefusesCallsThatDoNotFitTheUseCase) {
  // Copies of the descriptors, taken anew for each case, so that what one case spoils does not
  // reach the next.
  struct Call {
    zod_algo_img_t prev, next, out;
    zod_algo_mv_interp_out_t motion;
    const McConfig* config;
  };
  const std::string image = "CheckProcParams: Invalid image parameter\n";
  // A wrong image is logged twice, first with its detail and then by the parameter check around
  // it. Process adds the last line in each case.
  const struct {
    void (*spoil)(Call&);
    int status;
    std::string log;
  } kCases[] = {
      {[](Call& c) { c.config = nullptr; }, ZOX_NULL_ARG, "CheckProcParams: Received Null parameter\n"},
      {[](Call& c) { c.out.desc.dim.height = 136; }, ZOX_FAILED,
       "CheckProcImgParams: Current frame not consistent with the usecase image descriptor\n" + image},
      {[](Call& c) { c.prev.desc.dim.width = 264; }, ZOX_FAILED,
       "CheckProcImgParams: Previous frame not consistent with the usecase image descriptor\n" + image},
      {[](Call& c) { c.next.desc.dim.scanlines = 160; }, ZOX_FAILED,
       "CheckProcImgParams: Next frame not consistent with the previous frame\n" + image},
      {[](Call& c) { c.out.desc.dim.stride = 384; }, ZOX_FAILED,
       "CheckProcImgParams: Previous frame rowpitch must match current frame\n" + image},
      {[](Call& c) { c.motion.mv.backward.desc.width = 33; }, ZOX_FAILED, "CheckProcParams: Invalid MV parameter\n"},
      {[](Call& c) { c.motion.fb_map.desc.format = 1; }, ZOX_FAILED, "CheckProcParams: Invalid MV parameter\n"},
  };
  InterpCase given(256, 128);
  InterpModule module;
  EXPECT_EQ(module.Process(given), ZOX_NULL_ARG) << "not configured";
  ASSERT_EQ(module.Config(given.Usecase(1)), ZOX_OK);
  for (const auto& c : kCases) {
    Call call = {*given.prev.img(), *given.next.img(), *given.out.img(), given.Motion(), &given.config};
    c.spoil(call);
    LogCapture log;
    EXPECT_EQ(module.Process({0, &call.prev, &call.next, &call.motion, call.config}, &call.out), c.status);
    EXPECT_EQ(log.Text(), c.log + "Process: Invalid process parameters\n");
  }
  EXPECT_TRUE(IsUnwritten(given.out));
}

TEST(InterpModule, NeedsThreadsExceptOnTheReferencePath) {
  InterpCase given(256, 128);
  // Two threads in the group are too few for a use case of 4; the three of the next test are
  // enough.
  InterpModule module(/*group_threads=*/2);
  LogCapture log;
  ASSERT_EQ(module.Config(given.Usecase(0)), ZOX_OK);
  EXPECT_EQ(module.Process(given), ZOX_FAILED);
  ASSERT_EQ(module.Config(given.Usecase(4)), ZOX_OK);
  EXPECT_EQ(module.Process(given), ZOX_FAILED);
  EXPECT_EQ(log.Text(),
            "GetNumThreads: Unsupported number of threads: 0\n"
            "Process: Failed to resolve the number of threads for interp\n"
            "Init: Not enough workers in the thread group to support 4 workers\n"
            "Process: Failed to initialize interp workers, at least 4 threads are required in the worker pool\n");
  // Has to be looked at before the reference path draws the frame.
  EXPECT_TRUE(IsUnwritten(given.out));

  // The configuration for 4 threads is still in force. The reference path draws in spite of it,
  // because it needs no workers.
  LogCapture traces(ZOX_LOG_LOW);
  EXPECT_EQ(module.Process(given, /*reference=*/true), ZOX_OK);
  EXPECT_TRUE(traces.Contains("FrameInterpolationCommon: cycles="));
  EXPECT_FALSE(traces.Contains("FrameInterp_cmd"));
}

TEST(InterpModule, AllocatesNothingForAFrame) {
  InterpCase given(264, 128);
  given.box.top = 8;
  InterpModule module(/*group_threads=*/3);
  ASSERT_EQ(module.Config(given.Usecase(4)), ZOX_OK);
  ASSERT_EQ(module.Process(given), ZOX_OK);  // the threads have started after this
  const uint64_t before = AllocationCount();
  EXPECT_EQ(module.Process(given), ZOX_OK);
  EXPECT_EQ(AllocationCount(), before);
}

TEST(InterpDrivers, RefuseAContextThatCannotDraw) {
  using namespace zod::algo::interp::impl;
  zod_thread_group_t threads;
  ASSERT_EQ(threads.Init({3, nullptr, 3 << 16}), ZOX_OK);
  const auto in_parallel = [&](InterpCtx* ctx) {
    InterpWorkers workers;
    workers.Init(ctx, threads, kInterpWorkers);
    return FrameInterpParallel(workers);
  };
  // It has no frames either, so a driver that went on would crash.
  const McConfig config = {};
  InterpCtx ctx = {.mc_config = &config, .t = 128, .block_size = 16, .num_threads = 2};
  LogCapture log;
  // Each of the five calls adds one line to the log, in this order: no context, block size 16, no
  // scratch, no scratch for the sequential driver, and scratch at an odd address.
  EXPECT_EQ(in_parallel(nullptr), ZOX_FAILED);
  EXPECT_EQ(in_parallel(&ctx), ZOX_FAILED);
  ctx.block_size = 8;
  EXPECT_EQ(in_parallel(&ctx), ZOX_FAILED);
  EXPECT_EQ(FrameInterpSequential(&ctx), ZOX_FAILED);
  const Buffer scratch(2);
  ctx.scratch = scratch.data() + 1;
  EXPECT_EQ(in_parallel(&ctx), ZOX_FAILED);
  EXPECT_EQ(log.Text(),
            "FrameInterpTask: Received NULL interp context\n"
            "SEBU currently does not support block size !=8\n"
            "FrameInterpTask: Allocation failed.\n"
            "Failed to get interp arguments\n"
            "FrameInterpTask: Failed to get interp args.\n");
}

// The kernels' front without the module around it. `args` must be filled by SetUpArgs before a
// frame is drawn. `params` refers to the frames of `given`, so pixels changed later still take
// effect.
class InterpFront : public testing::Test {
 protected:
  int SetUpArgs(uint32_t num_threads, uintptr_t address, uint32_t size) {
    const FrameInterpolationScratch record = {address, size};
    return FrameInterpolation_SetupArgs(&args, num_threads, &record);
  }

  Buffer scratch{2 * kPairScratch};
  FrameInterpolationArgs args;
  InterpCase given{256, 128};
  FrameInterpolationParams params = ParamsOf(given);
};

TEST_F(InterpFront, RefusesBadScratchIndicesAndBlockSizes) {
  // 3 is not a count the kernels take, however large the scratch.
  EXPECT_EQ(SetUpArgs(3, scratch.address(), 2 * kPairScratch), ZOX_FAILED);
  EXPECT_EQ(SetUpArgs(2, scratch.address(), kPairScratch - 1), ZOX_FAILED);
  EXPECT_EQ(SetUpArgs(2, scratch.address() + 64, kPairScratch), ZOX_FAILED);
  EXPECT_EQ(SetUpArgs(2, 0, kPairScratch), ZOX_FAILED);
  ASSERT_EQ(SetUpArgs(2, scratch.address(), kPairScratch), ZOX_OK);

  // With two threads the valid indices are 0 and 1.
  EXPECT_EQ(FrameInterpolation(&params, &args.common, 2), ZOX_FAILED);
  EXPECT_EQ(FrameInterpolation(&params, &args.common, -1), ZOX_FAILED);
  // The reference form does its work under index 0: index 1 succeeds without drawing, as the
  // untouched frame at the end shows.
  EXPECT_EQ(FrameInterpolation_Ref(&params, &args, 1), ZOX_OK);
  LogCapture log;
  params.block_size = 16;
  EXPECT_EQ(FrameInterpolation_Ref(&params, &args, 0), ZOX_FAILED);
  EXPECT_EQ(log.Text(), "ERROR: SEBU currently does not support block size !=8\n");
  EXPECT_TRUE(IsUnwritten(given.out));
}

TEST_F(InterpFront, AThreadDrawsItsRowsWithoutTheOthers) {
  ASSERT_EQ(SetUpArgs(4, scratch.address(), 2 * kPairScratch), ZOX_OK);
  EXPECT_EQ(FrameInterpolation(&params, &args.common, 2), ZOX_OK);
  const auto own_rows = [](int lines) { return [=](int, int y) { return y / lines % 4 == 2 ? 0 : kUnwritten; }; };
  EXPECT_EQ(Mismatch(given.out, own_rows(8), own_rows(4)), "");
}

TEST_F(InterpFront, OnlyTheVectorRouteClipsThePhases) {
  ASSERT_EQ(SetUpArgs(1, scratch.address(), kPairScratch), ZOX_OK);
  given.next.FillLuma(Flat(255));
  // Full fallback everywhere leaves just the plain blend, whose phase is t_lfb.
  given.fallback.Fill(PanVectors(64, 0));
  params.t = 0;
  params.t_lfb = 256;
  LogCapture log(ZOX_LOG_LOW);
  EXPECT_EQ(FrameInterpolation_Ref(&params, &args, 0), ZOX_OK);
  EXPECT_EQ(given.out.luma(9, 9), 255);
  EXPECT_EQ(FrameInterpolation(&params, &args.common, 0), ZOX_OK);
  // With t_lfb cut from 256 to 255 the blend gives 255 * 255 / 256 = 254.004, drawn as 254.
  EXPECT_EQ(given.out.luma(9, 9), 254);
  EXPECT_TRUE(log.Contains("FrameInterpolationCommon_st_main: t not in range and was clipped to 1\n"));
  EXPECT_TRUE(log.Contains("FrameInterpolationCommon_st_main: t_lfb not in range and was clipped to 255\n"));
}

class FrameBorder : public testing::Test {
 protected:
  // 100 + (200 - 100) * 64 / 256 = 125.
  static constexpr int kBlend = 125;  // at phase 64

  // `box` is the picture and `whole` the outer limit; what lies between them is blended. `quota`
  // picks a part of that work, so that threads can share it.
  void BlendLuma(uint32_t t, black_border_coords_t box, uint32_t quota) {
    SEBU_FrameBorderInterpolationLuma(t, out.dim(), prev.buf(), next.buf(), &box, &whole, out.buf(), quota);
  }

  const AlgoFrame prev{256, 128, 100}, next{256, 128, 200}, out{256, 128, kUnwritten};
  const black_border_coords_t whole = {0, 127, 0, 255};
};

TEST_F(FrameBorder, SideBandsThatShareAVectorRunAtOnce) {
  // The left band ends at 129 and the right one begins at 141, both within the 128 bytes from 128
  // on. A kernel that wrote back whole vectors could undo the other thread's pixels or touch the
  // 11 in between.
  const black_border_coords_t narrow = {0, 127, 130, 140};
  std::thread left([&] { BlendLuma(64, narrow, 3); });
  BlendLuma(64, narrow, 4);
  left.join();
  EXPECT_EQ(Mismatch(
                out, [](int x, int) { return x < 130 || x > 140 ? kBlend : kUnwritten; }, Flat(kUnwritten)),
            "");
}

TEST_F(FrameBorder, BoxesBeyondTheFrameAreCutToIt) {
  // The first box ends above its own top, so the lines before 70 and those after 60 together make
  // up the whole frame. The extreme ends of the second must not overflow when it is cut.
  const black_border_coords_t black = {70, 60, 0, 255}, huge = {INT32_MIN, INT32_MAX, -9, 999};
  FrameBorderInterpolation(64, out.dim(), prev.buf(), next.buf(), &black, &huge, out.buf());
  EXPECT_EQ(Mismatch(out, Flat(kBlend), Flat(kBlend)), "");
}

TEST_F(FrameBorder, RefusesAPhaseOrQuotaOutOfRange) {
  LogCapture log;
  // The box leaves bands on all four sides, so a call that went on would show in the frame.
  BlendLuma(256, {8, 100, 8, 100}, 0);
  BlendLuma(64, {8, 100, 8, 100}, 5);
  EXPECT_EQ(log.Text(),
            "ERROR SEBU_FrameBorderInterpolationLuma invalid t[0..255]\n"
            "ERROR SEBU_FrameBorderInterpolationLuma invalid quota[0..4]\n");
  EXPECT_TRUE(IsUnwritten(out));
}

TEST_F(FrameBorder, BlendsSingleBytes) {
  frame_border_interp_prev_next_blend_luma(64, out.dim(), prev.buf(), next.buf(), out.buf(), 3, 5);
  frame_border_interp_prev_next_blend_chroma(64, out.dim(), prev.buf(), next.buf(), out.buf(), 3, 5);
  const auto one_byte = [](int x, int y) { return x == 5 && y == 3 ? kBlend : kUnwritten; };
  EXPECT_EQ(Mismatch(out, one_byte, one_byte), "");
}

}  // namespace
}  // namespace test
