// Sizes, configuration and the checks of a call.
#include <gtest/gtest.h>

#include "algo/fallback/border_rules.h"
#include "algo/mv_post_proc/memory.h"
#include "algo/mv_post_proc/rig.h"
#include "support/log_capture.h"

namespace test::post_proc {
namespace {

using namespace zod::algo::mv_post_proc::impl;

constexpr RigSetup kFullHd = {.width = 1920, .height = 1080};

TEST(Requirements, FastMemoryUpTo4MiB) {
  const Usecase usecase = {};
  // With 8 MiB available 4 MiB are asked for; with 3 MiB, all of it.
  for (const auto& [available, wanted] : {std::pair{8u << 20, 4u << 20}, {3u << 20, 3u << 20}}) {
    // Starts with ones throughout, so the byte comparison shows that the call writes every field
    // and sets all but the size to 0.
    zod_vtcm_params request = {1, 1, 1, 1, 1, 1};
    const zod_vtcm_params expected = {wanted};
    const zod_vtcm_info info = {available};
    zod_algo_mv_post_proc_get_vtcm_req(&request, &usecase, &info);
    EXPECT_EQ(std::memcmp(&request, &expected, sizeof(request)), 0);
    // Without a usecase the size is set to 0 instead of keeping the value from the call before.
    zod_algo_mv_post_proc_get_vtcm_req(&request, nullptr, &info);
    EXPECT_EQ(request.size, 0u);
  }
}

TEST(Requirements, Regions) {
  EXPECT_EQ(GetMeRequiredMemorySize(2048, 1920, 2048), 31988736u);
  EXPECT_EQ(GetMcRequiredMemorySize(2048, 1920), 6765312u);
  EXPECT_EQ(GetMvrBufRequiredMemorySize(2048, 1920), 2520448u);
  EXPECT_EQ(GetMeRequiredMemorySize(1920, 1080, 1920), 17660928u);
  EXPECT_EQ(GetMcRequiredMemorySize(1920, 1080), 3840256u);
  EXPECT_EQ(GetMvrBufRequiredMemorySize(1920, 1080), 1419136u);

  LogCapture log;
  // Past the limits, here in width and next in height, the size is 0 and the reason is logged, so
  // a caller must treat 0 as a failure.
  EXPECT_EQ(GetMeRequiredMemorySize(2056, 1080, 2176), 0u);
  EXPECT_EQ(GetMcRequiredMemorySize(1920, 1928), 0u);
  EXPECT_TRUE(log.Contains("GetMeRequiredMemorySize: Invalid buffer size for Arr[7]\n")) << log.Text();
  EXPECT_TRUE(log.Contains("GetMcRequiredMemorySize: Invalid buffer size for ArrSet[0]\n")) << log.Text();
}

TEST(Requirements, ARegionOfTheStatedSizeFitsAtAnyAddressAndHalfOfItDoesNot) {
  const uint32_t size = GetMcRequiredMemorySize(256, 128);
  const Buffer buffer(size + 8);
  zod_mv_post_proc_ctx_t c = {};
  // The region starts 8 bytes into the buffer and has exactly the stated size, so that size must
  // already include whatever aligning the arrays costs.
  EXPECT_EQ(McConfigCtx(c, 256, 128, {buffer.data() + 8, size}), ZOX_OK);
  LogCapture log;
  EXPECT_EQ(McConfigCtx(c, 256, 128, {buffer.data(), size / 2}), ZOX_FAILED);
  EXPECT_EQ(log.Count("McConfigCtx: Unable to allocate memory for MvSet array["), 1u) << log.Text();
}

TEST(Requirements, ScratchCoversTheLargestFrame) {
  Rig rig;
  zod_buf_prop_t req;
  zod_algo_mv_post_proc_get_scratch_req(&req, &rig.handle, &rig.usecase);
  // The three regions for 2048 x 1920 from the test above added up: 31988736 + 6765312 + 2520448.
  // The rig's own usecase is not what sets the size.
  EXPECT_GE(req.size, 41274496u);
  EXPECT_EQ(req.alignment, 128u);
  // The scratch of the rig must do for this larger frame without being replaced.
  EXPECT_EQ(rig.Configure(UsecaseOf({.width = 1920, .height = 1920, .stride = 2048})), ZOX_OK);
  zod_algo_mv_post_proc_get_scratch_req(&req, &rig.handle, nullptr);
  EXPECT_EQ(req.size | req.alignment, 0u);
}

TEST(Configuration, WhatTheScratchHeldIsNeverPublished) {
  for (const Form& form : {kReference, kSequential, kSixWorkers}) {
    Rig rig({.form = form, .width = 1920, .height = 1080});
    // Fills the scratch with a pattern before it is configured, so any field that is read without
    // having been set would show up in the output.
    rig.Scratch().Fill(0xA5);
    ASSERT_EQ(rig.Configure(rig.usecase), ZOX_OK);
    rig.in.super_res_only = 1;
    ASSERT_EQ(rig.Process(), ZOX_OK);
    // The box limits span the whole frame: rows 0 to 1079 and columns 0 to 1919.
    EXPECT_EQ(rig.Output().metadata, (Metadata{0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1079, 0, 1919, 0, 1079, 0, 1919}));
    // The info grid still holds the pattern from before the call, so this mode does not write it.
    EXPECT_EQ(rig.Output().info[0], 0xCDCD);

    rig.in.super_res_only = 0;
    rig.config.fallback.EN_FB = 1;
    rig.config.fallback.EN_GFB = 0;
    ASSERT_EQ(rig.Process(), ZOX_OK);
    // Now the box in blocks is filled in as well: 1080 / 8 - 1 = 134 and 1920 / 8 - 1 = 239.
    EXPECT_EQ(rig.Output().metadata,
              (Metadata{0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 1079, 0, 1919, 0, 1079, 0, 1919, 0, 134, 0, 239, 0}));
  }
}

TEST(Configuration, AfterAFailedLayoutNothingRunsUntilOneSucceeds) {
  Rig rig(kFullHd);
  LogCapture log;
  // This width gets past the usecase check and fails only while the context is laid out. By then
  // the old layout is gone, so processing must stop until a later configuration succeeds.
  EXPECT_NE(rig.Configure(UsecaseOf({.width = 1928, .height = 1080})), ZOX_OK);
  EXPECT_TRUE(log.Contains("ConfigCtx: Failed to configure ME\n"));
  EXPECT_TRUE(log.Contains("Config: Failed to configure algo mv post proc context\n"));

  const Result before = rig.Output();
  EXPECT_EQ(rig.Process(), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("Process: Failed to prepare algo context for processing\n"));
  // The refused call must not have touched any output.
  EXPECT_STREQ(rig.Output().Difference(before), "");

  EXPECT_EQ(rig.Configure(rig.usecase), ZOX_OK);
  EXPECT_EQ(rig.Process(), ZOX_OK);
}

TEST(Configuration, ARefusalKeepsTheLastOne) {
  constexpr const char* kUsecase = "Config: Unsupported usecase\n";
  constexpr const char* kScratch = "Config: Received invalid scratch\n";
  using Scratch = zod_buf_desc_t;
  // Each case spoils one thing in an otherwise valid pair of usecase and scratch, so the message
  // can only come from that one.
  const struct {
    const char* name;
    void (*spoil)(Usecase&, Scratch&);
    const char* message;
  } cases[] = {
      {"narrow", [](Usecase& u, Scratch&) { u = UsecaseOf({.width = 255}); }, kUsecase},
      {"low", [](Usecase& u, Scratch&) { u = UsecaseOf({.height = 120}); }, kUsecase},
      {"part of a block", [](Usecase& u, Scratch&) { u = UsecaseOf({.height = 1076}); }, kUsecase},
      {"grid", [](Usecase& u, Scratch&) { ++u.mv_desc.height; }, kUsecase},
      {"stride", [](Usecase& u, Scratch&) { u.img_desc.dim.stride = 128; }, kUsecase},
      {"reserved", [](Usecase& u, Scratch&) { u.reserved = 1; }, kUsecase},
      {"short", [](Usecase&, Scratch& s) { --s.size; }, kScratch},
      {"misaligned", [](Usecase&, Scratch& s) { s.address += 64; }, kScratch},
      {"null", [](Usecase&, Scratch& s) { s.address = 0; }, kScratch},
  };
  Rig rig;
  for (const auto& c : cases) {
    // Works on copies, so every case starts from the valid setup and the rig keeps its own.
    Usecase usecase = rig.usecase;
    Scratch scratch = rig.ScratchDesc();
    c.spoil(usecase, scratch);
    LogCapture log;
    EXPECT_EQ(zod_algo_mv_post_proc_config(&rig.handle, &usecase, &scratch), ZOX_FAILED) << c.name;
    // Compares the whole log, so a second message would fail the test too.
    EXPECT_EQ(log.Text(), c.message) << c.name;
    // These refusals come before anything is laid out, so the configuration from before still
    // works.
    EXPECT_EQ(rig.Process(), ZOX_OK) << c.name;
  }
}

TEST(Process, NullArguments) {
  Rig rig;
  // A handle that is itself null, as opposed to a null pointer to a handle. Process must refuse
  // both, and destroy must accept both.
  zod_algo_mv_post_proc_t none = nullptr;
  EXPECT_EQ(zod_algo_mv_post_proc_init(nullptr), ZOX_NULL_ARG);
  EXPECT_EQ(zod_algo_mv_post_proc_config(&rig.handle, &rig.usecase, nullptr), ZOX_NULL_ARG);
  EXPECT_EQ(zod_algo_mv_post_proc_process(nullptr, &rig.resources.desc, &rig.in, &rig.out_params), ZOX_NULL_ARG);
  EXPECT_EQ(zod_algo_mv_post_proc_process(&none, &rig.resources.desc, &rig.in, &rig.out_params), ZOX_NULL_ARG);
  EXPECT_EQ(zod_algo_mv_post_proc_process(&rig.handle, nullptr, &rig.in, &rig.out_params), ZOX_NULL_ARG);
  EXPECT_EQ(zod_algo_mv_post_proc_process(&rig.handle, &rig.resources.desc, nullptr, &rig.out_params), ZOX_NULL_ARG);
  EXPECT_EQ(zod_algo_mv_post_proc_process(&rig.handle, &rig.resources.desc, &rig.in, nullptr), ZOX_NULL_ARG);
  zod_algo_mv_post_proc_destroy(&none);
  zod_algo_mv_post_proc_destroy(nullptr);
}

TEST(Process, ARefusedCallLeavesTheOutputAndTheFastMemoryAlone) {
  constexpr const char* kShape = "CheckProcParams: Invalid MV parameter\n";
  constexpr const char* kScaling = "CheckProcParams: Invalid Scaling parameters\n";
  constexpr const char* kResources = "CheckProcParams: Invalid Resource descriptors\n";
  // Static, so that the lambdas below can name it without a capture and still convert to plain
  // function pointers.
  static super_res_ctx_impl* const session = nullptr;
  static const image_t image = {};
  // Each spoil function breaks one argument after the rig is complete. A setup is given only where
  // the fault lies in the resources themselves.
  const struct {
    const char* name;
    void (*spoil)(Rig&);
    int32_t status;
    const char* message;
    RigSetup setup = {};
  } cases[] = {
      {"no settings", [](Rig& r) { r.in.mc_config = nullptr; }, 2, "CheckProcParams: Received Null parameter\n"},
      {"frame size", [](Rig& r) { r.frames[PREV].img()->desc.dim.height += 8; }, 1, kShape},
      {"frame layouts differ", [](Rig& r) { r.frames[NEXT].img()->desc.dim.stride += 128; }, 1, kShape},
      {"input grid", [](Rig& r) { r.in.mv_in = &r.half_vectors.pair; }, 1, kShape},
      {"half grid", [](Rig& r) { r.in.mv_in_x2 = &r.vectors.pair; }, 1, kShape},
      {"output format", [](Rig& r) { r.out.mv.forward.desc.format = kMvFormat16; }, 1, kShape},
      {"info grid", [](Rig& r) { --r.out.info.desc.height; }, 1, kShape},
      {"second info grid", [](Rig& r) { --r.out.info2.desc.width; }, 1, kShape},
      {"info format", [](Rig& r) { r.out.info2.desc.format = 0; }, 1, "PrepareCtx: Failed to resolve descriptors\n"},
      {"nothing to upscale", [](Rig& r) { r.in.super_res = &session; }, 2, kScaling},
      {"nowhere to upscale to",
       [](Rig& r) {
         // Here the images to upscale are present, unlike in the case before, but there is still
         // no output for them.
         r.in.super_res = &session;
         r.in.frame_prev_full_res = r.in.frame_next_full_res = &image;
       },
       2, kScaling},
      {"no fast memory", [](Rig& r) { zod_vtcm_release(&r.resources.vtcm); }, 1, kResources},
      {"little fast memory", [](Rig&) {}, 1, kResources, {.vtcm_size = 192 << 10}},
      {"few threads",
       [](Rig&) {},
       1,
       "at least 4 threads are required in the worker pool\n",
       {.form = {"", false, 4}, .pool_threads = 1}},
  };
  for (const auto& c : cases) {
    Rig rig(c.setup);
    c.spoil(rig);
    // Taken after the spoiling, so the comparison covers only what the refused call itself does.
    const Result before = rig.Output();
    // One case releases the fast memory beforehand, so what counts is that the state is unchanged,
    // not that the memory is held.
    const uint32_t held = zod_vtcm_acquired(&rig.resources.vtcm);
    LogCapture log;
    EXPECT_EQ(rig.Process(), c.status) << c.name;
    EXPECT_TRUE(log.Contains(c.message)) << c.name << ": " << log.Text();
    EXPECT_STREQ(rig.Output().Difference(before), "") << c.name;
    EXPECT_EQ(zod_vtcm_acquired(&rig.resources.vtcm), held) << c.name;
    EXPECT_EQ(rig.ctx().heap.head, nullptr) << c.name;
  }
}

TEST(Process, WorkerCounts) {
  // A request for 0 threads gives 6 workers, and 8 are cut down to 6. The row that asks for 3 runs
  // on a pool of one thread and gets 2.
  for (const auto& [threads, workers] : {std::pair{0u, 6}, {1, 1}, {3, 2}, {5, 5}, {8, 6}}) {
    Rig rig({.form = {"", false, threads}, .pool_threads = workers == 2 ? 1u : 6u});
    EXPECT_EQ(rig.Process(), ZOX_OK);
    EXPECT_EQ(rig.ctx().num_workers, workers);
  }
}

TEST(Process, FastMemoryThatDoesNotComeBackFailsTheCall) {
  for (const Form& form : kForms) {
    // It is taken back after the classifier, in the parallel form after the engine, and at the end of the call.
    for (uint32_t granted = 0; granted < (form.parallel() ? 2 : 1); ++granted) {
      Rig rig({.form = form});
      LogCapture log;
      // Clears the platform's counts, so acquires made while the rig was built do not use up the
      // granted ones.
      platform_reset();
      platform_fail("compute_resource_acquire", granted, 0);
      EXPECT_EQ(rig.Process(), ZOX_FAILED) << form.name;
      EXPECT_EQ(rig.out.meta.valid, 0u) << form.name;
      // Although the call has failed, the fast memory must be held again afterwards, and only
      // once, so that the caller finds it as it was.
      EXPECT_TRUE(zod_vtcm_acquired(&rig.resources.vtcm)) << form.name;
      EXPECT_EQ(platform_vtcm_blocks_held(), 1u) << form.name;
      EXPECT_EQ(rig.ctx().heap.head, nullptr) << form.name;

      platform_reset();
      EXPECT_EQ(rig.Process(), ZOX_OK) << form.name;
      // Every acquire of the successful call is counted: one after the classifier, one at the end
      // and, in the parallel form, one after the engine.
      EXPECT_EQ(platform_calls("compute_resource_acquire"), form.parallel() ? 3u : 2u) << form.name;
    }
  }
}

TEST(BorderBoxes, OfALetterbox) {
  const McConfig config = DefaultConfig();
  const black_border_coords_t content = {140, 939, 0, 1919};
  black_border_coords_t blocks, outer;
  black_border_detect_get_blk_border(&blocks, &content, &config);
  get_black_border_outer(&outer, &blocks, &config, 1920, 1080);
  const auto sides = [](const black_border_coords_t& b) { return std::array{b.top, b.bottom, b.left, b.right}; };
  // Rows 140 to 939 lie in block rows 140 / 8 = 17 and 939 / 8 = 117, both rounded down.
  EXPECT_EQ(sides(blocks), (std::array{17, 117, 0, 239}));
  // The outer box is four blocks larger above and below: (17 - 4) * 8 = 104 and (117 + 4) * 8 + 7
  // = 975. On the left and right it already reaches the frame's edge and stays there.
  EXPECT_EQ(sides(outer), (std::array{104, 975, 0, 1919}));
}

}  // namespace
}  // namespace test::post_proc
