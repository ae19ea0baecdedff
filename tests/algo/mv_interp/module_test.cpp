// The module's requirements, configuration and refusals.
#include <gtest/gtest.h>

#include "algo/mv_interp/output.h"
#include "algo/mv_interp/rig.h"
#include "support/log_capture.h"
#include "zox/memory/align.h"

namespace {

using namespace test;
using namespace test::mv_interp;
using Usecase = zod_algo_mv_interp_usecase_params_t;

// Exercises the module's C interface from the caller's side: the memory it asks for, the
// configurations and process calls it turns down, and what a refusal leaves behind. The tests
// build a configured Rig, spoil one thing and look at the status, the log and the output record.
// This predicate ties them together: Rig fills the output buffer with 0xCD and starts the record
// at zero, so both still being there means that nothing was written. It therefore tells something
// only on a rig that has had no successful process call yet.
bool RecordIsUntouched(const Rig& rig) {
  return rig.out.meta.valid == 0 && rig.out.interp_pos == 0 &&
         std::all_of(rig.out_buffer.begin(), rig.out_buffer.end(), [](uint8_t byte) { return byte == 0xCD; });
}

TEST(Requirements, Scratch) {
  // The context's share comes from sizeof, so a change to MvInterpCtx does not disturb the literal
  // sizes below, which cover the rest of the scratch.
  const uint32_t context = zox::AlignUp(sizeof(zod::algo::mv_interp::impl::MvInterpCtx), 128);
  const auto words = [](zod_buf_prop_t req) { return std::vector{req.size, req.alignment, req.needs_fd}; };
  EXPECT_EQ(words(ScratchReqOf(UsecaseOf(1920, 1080))), (std::vector{1215232 + context, 128u, 0u}));
  EXPECT_EQ(words(ScratchReqOf(UsecaseOf(1280, 720))), (std::vector{814336 + context, 128u, 0u}));
  // Starts at ones so that the zeros expected after a null usecase must have been written by the
  // call.
  zod_buf_prop_t none = {1, 1, 1};
  zod_algo_mv_interp_get_scratch_req(&none, nullptr);
  EXPECT_EQ(words(none), (std::vector{0u, 0u, 0u}));
}

TEST(Requirements, FastMemoryUpTo4MiB) {
  const Usecase usecase = UsecaseOf(256, 128);
  // The request is the smaller of 4 MiB and what is available: 8 MiB available gives 4 MiB, 1 MiB
  // available gives 1 MiB.
  for (auto [available, wanted] : {std::pair(8u << 20, 4u << 20), {1u << 20, 1u << 20}}) {
    const zod_vtcm_info info = {available};
    zod_vtcm_params params = {1, 1, 1, 1, 1, 1};
    zod_algo_mv_interp_get_vtcm_req(&params, &usecase, &info);
    EXPECT_EQ(std::tuple(params.size, params.min_size, params.timeout_us), std::tuple(wanted, 0, 0));
    zod_algo_mv_interp_get_vtcm_req(&params, nullptr, &info);
    EXPECT_EQ(params.size, 0u);
  }
}

TEST(Config, ARefusalKeepsTheLastConfiguration) {
  Rig rig;
  Usecase odd_format = rig.usecase, odd_grid = rig.usecase;
  odd_format.out_blend_desc.format = 1;
  // One info column too many, 33 against the 32 of the other grids.
  ++odd_grid.in_info_desc.width;
  LogCapture log;
  // UsecaseOf rounds the grids up to match the picture, 255 giving 32 columns and 132 giving 17
  // rows, so the first three are refused for the picture size itself and not for a mismatch of
  // grids.
  for (const Usecase& usecase : {UsecaseOf(255, 128), UsecaseOf(256, 120), UsecaseOf(256, 132), odd_format, odd_grid}) {
    EXPECT_EQ(rig.Configure(usecase, rig.scratch), ZOX_FAILED);
  }
  EXPECT_EQ(log.Count("Config: Unsupported usecase\n"), 5u);
  EXPECT_EQ(rig.Configure(rig.usecase, Buffer(rig.scratch.size() - 1)), ZOX_FAILED);
  // The 64 extra bytes make up for the offset of 64, so the size is sufficient and the start
  // address is what gets refused.
  EXPECT_EQ(rig.Configure(rig.usecase, Buffer(rig.scratch.size() + 64), 64), ZOX_FAILED);
  // Claims 1 GiB at address 0, which rules out the size as the reason for the refusal.
  const zod_buf_desc_t null_scratch = {-1, 0, 1 << 30};
  EXPECT_EQ(zod_algo_mv_interp_config(&rig.handle, &rig.usecase, &null_scratch), ZOX_FAILED);
  EXPECT_EQ(log.Count("Config: Received invalid scratch\n"), 3u);
  // Still runs on the configuration that the Rig constructor made, after eight refusals.
  EXPECT_EQ(rig.Process(0, 128), ZOX_OK);
}

TEST(Config, AfterAFailedLayoutNothingRunsUntilOneSucceeds) {
  Rig rig;
  const Buffer large(ScratchReqOf(UsecaseOf(1920, 1920)).size);
  EXPECT_EQ(rig.Configure(UsecaseOf(1920, 1920), large), ZOX_OK);
  // A scratch larger than required is accepted, so one buffer can serve several usecases.
  EXPECT_EQ(rig.Configure(rig.usecase, large), ZOX_OK);
  LogCapture log;
  // Passes the checks of usecase and scratch and fails later, as the log text shows. By then the
  // previous configuration is gone, unlike after a refusal, so processing has to fail until the
  // next successful configuration.
  EXPECT_EQ(rig.Configure(UsecaseOf(1928, 1080), large), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Config: Failed to configure algo mv interp context\n"));
  EXPECT_EQ(rig.Process(0, 128), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Process: Failed to prepare algo context for processing\n"));
  EXPECT_TRUE(RecordIsUntouched(rig));
  EXPECT_EQ(rig.Configure(rig.usecase, rig.scratch), ZOX_OK);
  EXPECT_EQ(rig.Process(0, 128), ZOX_OK);
}

TEST(Config, WhatTheScratchHeldNeverReachesAnOutput) {
  Rig rig;
  // Index 1 without an index 0 before it loads no pair, so the vectors come from what
  // configuration left in the context. Rig fills the scratch with 0xA5, which would show here if
  // configuration did not set them.
  ASSERT_EQ(rig.Process(1, 128), ZOX_OK);
  EXPECT_TRUE(rig.Written().mv == UniformMotion(16, 32));
  EXPECT_EQ(rig.out.interp_pos, 128);
}

TEST(Module, NullArguments) {
  Rig rig;
  zod_algo_mv_interp_t none = nullptr;
  const zod_buf_desc_t scratch = {};
  const zod_algo_resource_desc_t* resources = &rig.resources.desc;
  // The calls run while the list is built, before the first comparison. Both kinds of missing
  // handle appear: a null pointer to the handle, and a pointer to a handle that is null.
  for (int32_t status : {zod_algo_mv_interp_init(nullptr), zod_algo_mv_interp_get_left_equiv_map(nullptr),
                         zod_algo_mv_interp_config(&none, &rig.usecase, &scratch),
                         zod_algo_mv_interp_config(&rig.handle, nullptr, &scratch),
                         zod_algo_mv_interp_config(&rig.handle, &rig.usecase, nullptr),
                         zod_algo_mv_interp_process(nullptr, resources, &rig.in, &rig.out_params),
                         zod_algo_mv_interp_process(&none, resources, &rig.in, &rig.out_params),
                         zod_algo_mv_interp_process(&rig.handle, nullptr, &rig.in, &rig.out_params),
                         zod_algo_mv_interp_process(&rig.handle, resources, nullptr, &rig.out_params),
                         zod_algo_mv_interp_process(&rig.handle, resources, &rig.in, nullptr)}) {
    EXPECT_EQ(status, ZOX_NULL_ARG);
  }
  // There is no status to compare; returning normally is what is tested.
  zod_algo_mv_interp_destroy(nullptr);
  zod_algo_mv_interp_destroy(&none);
}

TEST(Process, ARefusalLeavesTheRecordAlone) {
  constexpr const char* kNull = "CheckProcParams: Received Null parameter\n";
  constexpr const char* kPhase = "CheckProcParams: Invalid initial interpolation position\n";
  constexpr const char* kShape = "CheckProcParams: Invalid MV parameter\n";
  constexpr const char* kMemory = "CheckProcParams: Invalid Resource descriptors\n";
  const struct {
    void (*spoil)(Rig&);
    int status;
    const char* message;
    // A valid phase, so that the spoiled field is the sole reason to refuse. The cases with an
    // empty spoil bring a bad phase instead: 257 is just past the last accepted value, 256. A
    // phase of -1 asks the module to derive it from the number of outputs, where UINT32_MAX plus
    // one would wrap to zero.
    int phase = 128;
  } cases[] = {
      {[](Rig& r) { r.resources.desc.thread_group = nullptr; }, 2, kNull},
      {[](Rig& r) { r.resources.desc.vtcm = nullptr; }, 2, kNull},
      {[](Rig& r) { r.in.mv_post_proc_out = nullptr; }, 2, kNull},
      {[](Rig& r) { r.in.mc_config = nullptr; }, 2, kNull},
      {[](Rig& r) { r.out_params.mv_interp_out = nullptr; }, 2, kNull},
      {[](Rig&) {}, 1, kPhase, 257},
      {[](Rig&) {}, 1, kPhase, -2},
      {[](Rig& r) { r.in.top_in.num_interp_frames = UINT32_MAX; }, 1, kPhase, -1},
      {[](Rig& r) { r.pair.mv.backward.desc.format = 1; }, 1, kShape},
      {[](Rig& r) { --r.pair.info.desc.width; }, 1, kShape},
      {[](Rig& r) { --r.pair.info2.desc.height; }, 1, kShape},
      {[](Rig& r) { --r.out.mv.forward.desc.height; }, 1, kShape},
      {[](Rig& r) { --r.out.fb_map.desc.height; }, 1, kShape},
      {[](Rig& r) { r.pair.info2.desc.format = 0; }, 1, "Failed to resolve descriptors\n"},
      {[](Rig& r) { zod_vtcm_release(&r.resources.vtcm); }, 1, kMemory},
      {[](Rig& r) { r.resources.vtcm.size = 262143; }, 1, kMemory},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(&test - cases);
    // A new rig for each case, because spoil changes descriptors that a shared one would carry
    // into the next case.
    Rig rig;
    test.spoil(rig);
    LogCapture log;
    EXPECT_EQ(rig.Process(0, test.phase), test.status);
    EXPECT_TRUE(log.Contains(test.message)) << log.Text();
    EXPECT_TRUE(RecordIsUntouched(rig));
  }
}

TEST(Process, NeedsAThreadForAllWorkersButOne) {
  // Pairs of requested workers and the thread count named in the message, where 0 means that the
  // pool's one thread suffices. Requests of 0 and 7 both end up at six.
  for (auto [wanted, needed] : {std::pair(0, 6), {7, 6}, {4, 4}, {3, 0}, {2, 0}}) {
    Rig rig({"", false, wanted}, 256, 128, 4 << 20, /*pool_threads=*/1);
    LogCapture log;
    // The comparison with a bool works because ZOX_OK is 0 and ZOX_FAILED is 1.
    EXPECT_EQ(rig.Process(0, 128), needed != 0);
    EXPECT_EQ(log.Contains("at least " + std::to_string(needed) + " threads are required in the worker pool\n"),
              needed != 0);
    EXPECT_EQ(RecordIsUntouched(rig), needed != 0);
  }
}

TEST(Module, LeftEquivalentMap) {
  Rig rig;
  // Leaves index 2 in the record, so the zero expected below must come from the map call.
  ASSERT_EQ(rig.Process(2, 256), ZOX_OK);
  rig.out_buffer.Fill(0xCD);
  ASSERT_EQ(zod_algo_mv_interp_get_left_equiv_map(&rig.out), ZOX_OK);
  // 64 in both bytes of a word.
  const Words all_64(16, 32, 0x4040);
  EXPECT_TRUE((rig.Written() == Result{UniformMotion(16, 32), all_64, all_64, {1, 0, 0, 0}}));
  EXPECT_EQ(std::tuple(rig.out.meta.valid, rig.out.interp_idx), std::tuple(0, 0));
}

}  // namespace
