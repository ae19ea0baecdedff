/*
 * Drives the top through its C functions while recording doubles stand in for its modules, and
 * compares the steps they note with the expected ones. TopLife clears the global doubles and the
 * simulated platform around each test; Top adds an initialised top, a small usecase and a full set
 * of process parameters. Most tests change a parameter or an answer, call Config(), then Process()
 * with an output index, and take the steps. Output 0 does the work for a pair of frames, and later
 * outputs build on its result or its failure.
 */
#include <gtest/gtest.h>

#include <future>
#include <utility>

#include "compute_resource.h"
#include "module_doubles.h"
#include "mosk.h"
#include "platform_test.h"
#include "support/buffers.h"
#include "support/log_capture.h"
#include "zod_algo_top.h"

namespace {

using Steps = std::vector<std::string>;
using zod::algo::top::AlgoTop;

const std::string kParser = "mbi_parser.process", kPostProc = "mv_post_proc.process";
const std::string kMvInterp = "mv_interp.process", kInterp = "interp.process";

// Leaves the list empty, so the next check sees just the steps made since this one.
Steps TakeSteps() { return std::exchange(doubles.steps, {}); }

// Sizes should be multiples of 8, as the full grid rounds down, while the low-resolution grid
// rounds up. 1920x1080 gives 240x135 and, from 1095 / 16, 120x68; 256x128 gives 32x16 and 16x8.
zod_algo_top_usecase_params_t UsecaseOf(uint32_t width, uint32_t height) {
  zod_algo_top_usecase_params_t usecase = {
      .mbi_desc = {ZOD_MBI_DRUSK3_ALIGNED, width / 8, height / 8},
      .mbi_low_res_desc = {ZOD_MBI_DRUSK3, (width + 15) / 16, (height + 15) / 16},
      .num_threads = 6,
  };
  zod_algo_get_img_desc(0, width, height, 0, 0, &usecase.img_desc);
  return usecase;
}

class TopLife : public testing::Test {
 protected:
  // The doubles are global and keep what the previous test left. This runs before the constructor
  // of Top, which already calls into both.
  TopLife() {
    doubles = {};
    platform_reset();
  }
  // The top must end first, while the platform still has the state in which its threads and memory
  // were obtained.
  ~TopLife() override {
    Destroy();
    platform_reset();
  }

  // Tests may call this themselves. Emptying `top_` keeps the destructor from handing over the
  // same handle a second time.
  void Destroy() {
    zod_algo_top_destroy(&top_);
    top_ = {};
  }

  LogCapture log_;
  AlgoTop top_;
};

// The parser is there twice, once for the full grid and once for the low-resolution one.
TEST_F(TopLife, ModulesEndInReverseOrder) {
  ASSERT_EQ(zod_algo_top_init(&top_, nullptr), ZOX_OK);
  Destroy();
  EXPECT_EQ(TakeSteps(), (Steps{"mbi_parser.init", "mbi_parser.init", "mv_post_proc.init", "mv_interp.init",
                                "interp.init", "interp.destroy", "mv_interp.destroy", "mv_post_proc.destroy",
                                "mbi_parser.destroy", "mbi_parser.destroy"}));
}

// The module that failed is not destroyed itself, and its status reaches the caller unchanged.
TEST_F(TopLife, AFailingModuleUndoesThoseBeforeIt) {
  doubles.results["mv_post_proc.init"] = 3;
  EXPECT_EQ(zod_algo_top_init(&top_, nullptr), 3);
  EXPECT_EQ(top_.handle, nullptr);
  EXPECT_EQ(TakeSteps(), (Steps{"mbi_parser.init", "mbi_parser.init", "mv_post_proc.init", "mbi_parser.destroy",
                                "mbi_parser.destroy"}));
  EXPECT_TRUE(log_.Contains("Init: Failed to init mv_post_proc module\n"));
}

TEST_F(TopLife, AFailingThreadLeavesNoneBehind) {
  // Three creations succeed and the fourth returns -1, hence the three joins below.
  platform_fail("mosk_thread_create", 3, -1);
  EXPECT_EQ(zod_algo_top_init(&top_, nullptr), ZOX_FAILED);
  EXPECT_EQ(platform_calls("mosk_thread_join"), 3u);
  EXPECT_TRUE(log_.Contains("InitProcThreads: Failed to init worker threads\n"));
}

TEST_F(TopLife, SplitsTheCallersStackMemoryAmongSevenThreads) {
  // Seven stacks of 512 KiB are 3670016 bytes; the other 8 leave room to align the first one. The
  // buffer has one byte more because the test hands it over from an odd address.
  ASSERT_EQ(zod_algo_top_get_obj_mem_size(), 3670024u);
  test::Buffer memory(3670024 + 1);
  std::vector<void*> stacks;
  PlatformSink<mosk_thread_attr_t> sink([&](const mosk_thread_attr_t& attr) { stacks.push_back(attr.stack_addr); });
  ASSERT_EQ(zod_algo_top_init(&top_, memory.data() + 1), ZOX_OK);
  ASSERT_EQ(stacks.size(), 7u);
  // data() + 1 is rounded up to data() + 8. The last stack then ends at offset 3670024, still
  // inside the memory that was handed over.
  for (int i = 0; i < 7; ++i) EXPECT_EQ(stacks[i], memory.data() + 8 + i * 512 * 1024);
  // `memory` goes away at the end of this body, before the fixture's destructor, and the threads
  // must not outlive their stacks.
  Destroy();
}

class Top : public TopLife {
 protected:
  // Leaves the init steps in the record; Config() drops them, and a test that does without it has
  // to take them itself.
  Top() { zod_algo_top_init(&top_, nullptr); }

  zod_buf_prop_t ScratchReq() {
    zod_buf_prop_t req;
    zod_algo_top_get_scratch_req(&req, &top_, &usecase_);
    return req;
  }

  // Gives the top exactly the scratch it asks for.
  int Config() {
    // The filling is not zero, so that a test can see which bytes the top has cleared.
    scratch_ = test::Buffer(ScratchReq().size, 0xA5);
    const zod_buf_desc_t scratch = {-1, scratch_.address(), static_cast<uint32_t>(scratch_.size())};
    const int status = zod_algo_top_config(&top_, &usecase_, &scratch);
    // Drops the config steps and whatever came before them. The scratch and usecase records stay,
    // for tests that look at the configuration.
    TakeSteps();
    return status;
  }

  int Process(int index, int phase = 128) {
    in_.interp_idx = index;
    in_.interp_pos = phase;
    // 9 is never an expected answer, so a pair of zeros proves that the top wrote it.
    equiv_ = {9, 9};
    // Compared with the count before the call rather than with 0, since a test may hold a block of
    // its own. It has to match after failures as well.
    const uint32_t held = platform_vtcm_blocks_held();
    const int status = zod_algo_top_process(&top_, &in_, &out_);
    EXPECT_EQ(platform_vtcm_blocks_held(), held);
    return status;
  }

  std::pair<int, int> Equiv() const { return {equiv_.left, equiv_.right}; }

  zod_algo_top_usecase_params_t usecase_ = UsecaseOf(256, 128);
  test::Buffer scratch_;
  zod_algo_img_t prev_{}, next_{}, frame_{};
  zod_mbi_t fwd_{}, bwd_{}, low_fwd_{}, low_bwd_{};
  McConfig config_{};
  zod_algo_top_equiv_t equiv_{};
  // The low-resolution backward field is left out, so with both directions in use the
  // low-resolution parser has no complete pair and does not run.
  zod_algo_top_in_params_t in_ = {.mc_config_params = {.num_interp_frames = 2},
                                  .frame_prev = &prev_,
                                  .frame_next = &next_,
                                  .mbi_fwd = &fwd_,
                                  .mbi_bwd = &bwd_,
                                  .mbi_low_res_fwd = &low_fwd_,
                                  .mc_config = &config_,
                                  .frame_num = 5};
  zod_algo_top_out_params_t out_ = {.frame = &frame_, .equiv = &equiv_};
};

TEST_F(Top, ScratchOfItsOwnData) {
  usecase_ = UsecaseOf(1920, 1080);
  // The doubles ask for nothing here, so the whole size is the top's own. Both sizes are multiples
  // of the alignment: 9664 * 128 and 6480 * 128.
  EXPECT_EQ(ScratchReq().size, 1236992u);
  EXPECT_EQ(ScratchReq().alignment, 128u);
  EXPECT_EQ(ScratchReq().needs_fd, 0u);
  usecase_ = UsecaseOf(1280, 720);
  EXPECT_EQ(ScratchReq().size, 829440u);
}

TEST_F(Top, TellsTheShapeOfACallersMotionRecord) {
  zod_algo_mv_interp_out_desc_t desc;
  zod_algo_top_get_mv_interp_out_desc(&desc, &usecase_);
  for (const zod_algo_mv_desc_t& part : {desc.mv, desc.blend_map, desc.fb_map}) {
    EXPECT_EQ(part, (zod_algo_mv_desc_t{kMvFormat8, 32, 16}));
  }
  // Without a usecase the old contents are replaced by an empty description.
  zod_algo_top_get_mv_interp_out_desc(&desc, nullptr);
  EXPECT_EQ(desc.fb_map, zod_algo_mv_desc_t{});
}

TEST_F(Top, EachModuleGetsItsUsecaseAndItsPieceOfScratch) {
  // Pieces of 1000 bytes must still start 4096 apart, because each start has to keep the
  // alignment. There are five, two of them for the parsers.
  doubles.scratch_req = {1000, 4096};
  usecase_.mbi_desc.format = ZOD_MBI_GPU;
  // More than the top will use: the modules are told 6.
  usecase_.num_threads = 8;
  usecase_.me_enable = 1;
  EXPECT_EQ(ScratchReq().alignment, 4096u);
  ASSERT_EQ(Config(), ZOX_OK);

  ASSERT_EQ(doubles.scratch.size(), 5u);
  for (int i = 0; i < 5; ++i) EXPECT_EQ(doubles.scratch[i].address, scratch_.address() + i * 4096);
  EXPECT_EQ(doubles.parser_usecases[0].mbi_desc, usecase_.mbi_desc);
  EXPECT_EQ(doubles.parser_usecases[1].mv_desc, (zod_algo_mv_desc_t{0, 16, 8}));
  const zod_algo_mv_post_proc_usecase_params_t& post_proc = doubles.post_proc_usecase;
  EXPECT_EQ(post_proc.info2_desc, (zod_algo_mv_desc_t{1, 32, 16}));
  EXPECT_EQ(post_proc.num_threads, 6u);
  EXPECT_TRUE(post_proc.gpu_mbi && post_proc.me_enable && !post_proc.hw_mvr_enable);
  EXPECT_EQ(scratch_[scratch_.size() - 1], 0);  // the top's own data starts cleared
}

TEST_F(Top, ARefusedUsecaseOrScratchKeepsTheOpenConfiguration) {
  ASSERT_EQ(Config(), ZOX_OK);
  const uint32_t size = ScratchReq().size;
  const uintptr_t address = scratch_.address();
  // One byte too short, 64 bytes off the required alignment of 128, and no address at all.
  for (const zod_buf_desc_t& bad : {zod_buf_desc_t{-1, address, size - 1}, {-1, address + 64, size}, {-1, 0, size}}) {
    EXPECT_EQ(zod_algo_top_config(&top_, &usecase_, &bad), ZOX_FAILED);
  }
  EXPECT_EQ(log_.Count("Config: Received invalid scratch\n"), 3u);
  usecase_.num_threads = 0;
  const zod_buf_desc_t good = {-1, address, size};
  EXPECT_EQ(zod_algo_top_config(&top_, &usecase_, &good), ZOX_FAILED);
  EXPECT_TRUE(log_.Contains("Config: Unsupported usecase\n"));
  // These refusals come before anything is closed, so the first configuration still serves.
  EXPECT_EQ(Process(0), ZOX_OK);
}

TEST_F(Top, NothingRunsWithoutAWholeConfiguration) {
  // After the first use, the message looked for comes from the failed Config() and not from
  // Process(), which has to refuse without reaching a module.
  const auto expect_refusal = [&](const char* message) {
    EXPECT_EQ(Process(0), ZOX_NULL_ARG);
    EXPECT_TRUE(log_.Contains(message)) << log_.Text();
    EXPECT_EQ(TakeSteps(), Steps{});
  };
  // No Config() has run yet to drop the init steps.
  TakeSteps();
  expect_refusal("ProcessMain: Failed to acquire Vtcm\n");

  // A good configuration is opened first. The failure that follows comes after the argument
  // checks, and unlike a refused usecase it leaves nothing open to fall back on.
  ASSERT_EQ(Config(), ZOX_OK);
  doubles.results["mv_interp.config"] = 7;
  EXPECT_EQ(Config(), 7);
  expect_refusal("Failed to configure mv_interp module\n");
  doubles.results.clear();

  usecase_.mbi_low_res_desc.width = 8;
  EXPECT_EQ(Config(), ZOX_FAILED);
  expect_refusal("InitAlgoObj: Failed to initialize mv_low_res_bidir_set\n");
  usecase_.mbi_low_res_desc.width = 16;
  {
    // The query is missing just within this block, so the next failure is reached at a later point
    // of the fast memory's setup.
    const PlatformCallAbsent absent(compute_res.query_VTCM);
    EXPECT_EQ(Config(), ZOX_FAILED);
    expect_refusal("ConfigVtcm: Failed to get Vtcm info\n");
  }
  platform_fail("compute_resource_attr_init", 0, 1);
  EXPECT_EQ(Config(), ZOX_FAILED);
  expect_refusal("ConfigVtcm: Failed to initialize Vtcm\n");
  // After all these failures the same top can be configured again, and it accepts output 1 without
  // an output 0 before it.
  ASSERT_EQ(Config(), ZOX_OK);
  EXPECT_EQ(Process(1), ZOX_OK);
}

TEST_F(Top, TheFirstOutputCarriesThePair) {
  ASSERT_EQ(Config(), ZOX_OK);
  ASSERT_EQ(Process(0, 85), ZOX_OK);
  EXPECT_EQ(TakeSteps(), (Steps{kParser, kPostProc, kMvInterp, kInterp}));
  EXPECT_EQ(Equiv(), std::pair(0, 0));
  // The largest wish among the modules, held for all of them, not the sum of the wishes.
  EXPECT_EQ(doubles.vtcm_size, 4u << 20);

  const auto& [parser_in, parser_out] = doubles.parser_calls[0];
  // Backward comes first, for the fields that go in as well as for the vectors that come out.
  EXPECT_EQ(parser_in.mbi[0], &bwd_);
  EXPECT_EQ(parser_in.mbi[1], &fwd_);
  EXPECT_EQ(parser_out.mv[0], &doubles.post_proc_in.mv_in->backward);
  EXPECT_EQ(parser_out.mv[1], &doubles.post_proc_in.mv_in->forward);
  EXPECT_EQ(doubles.post_proc_in.mv_in_x2, nullptr);
  EXPECT_EQ(doubles.post_proc_in.frame_seq_no, 5u);
  EXPECT_EQ(doubles.mv_interp_in.mv_post_proc_out, doubles.post_proc_out.out);
  EXPECT_EQ(doubles.mv_interp_in.interp_pos, 85);
  EXPECT_EQ(doubles.interp_in.mv_interp_out, doubles.mv_interp_out.mv_interp_out);
  EXPECT_EQ(doubles.interp_in.prev_img, &prev_);
  EXPECT_EQ(doubles.interp_in.next_img, &next_);
  EXPECT_EQ(doubles.interp_out.out_img, &frame_);

  // Parsing and post-processing belong to the pair, so a later output starts at vector
  // interpolation with its own index and position.
  ASSERT_EQ(Process(1, 171), ZOX_OK);
  EXPECT_EQ(TakeSteps(), (Steps{kMvInterp, kInterp}));
  EXPECT_EQ(doubles.mv_interp_in.interp_idx, 1);
  EXPECT_EQ(doubles.mv_interp_in.interp_pos, 171);
}

TEST_F(Top, TheDirectionChoosesWhatIsParsed) {
  in_.mbi_low_res_bwd = &low_bwd_;
  for (const uint32_t direction : {kMvDirectionForward, kMvDirectionBackward}) {
    usecase_.mv_direction = direction;
    // The doubles are not reset between the two turns, and the indices below count from this one.
    doubles.parser_calls.clear();
    ASSERT_EQ(Config(), ZOX_OK);
    ASSERT_EQ(Process(0), ZOX_OK);
    ASSERT_EQ(doubles.parser_calls.size(), 2u);
    const bool forward = direction == kMvDirectionForward;
    const zod_algo_mv_bidir_t& low_res = *doubles.post_proc_in.mv_in_x2;
    EXPECT_EQ(doubles.parser_calls[0].first.mbi[0], forward ? &fwd_ : &bwd_);
    EXPECT_EQ(doubles.parser_calls[0].first.mbi[1], nullptr);
    EXPECT_EQ(doubles.parser_calls[1].first.mbi[0], forward ? &low_fwd_ : &low_bwd_);
    EXPECT_EQ(doubles.parser_calls[1].second.mv[0], forward ? &low_res.forward : &low_res.backward);
  }
}

// An output equal to one of the frames is not drawn unless the copy flag of that same side is set:
// `copy_left` does not help a right match. The value 256 has to arrive as 1, although its low byte
// is 0.
TEST_F(Top, RunsOnlyWhatIsNeeded) {
  const struct {
    const char* name;
    std::function<void()> arrange;
    Steps steps;
    std::pair<int, int> equiv;
  } cases[] = {
      {"full search", [&] { usecase_.full_search_me = 1; }, {kPostProc, kMvInterp, kInterp}, {0, 0}},
      {"nothing to interpolate", [&] { in_.mc_config_params.num_interp_frames = 0; }, {kParser, kPostProc}, {0, 0}},
      {"no frame wanted", [&] { out_.frame = nullptr; }, {kParser, kPostProc, kMvInterp}, {0, 0}},
      {"left", [&] { doubles.left_equiv = 256; }, {kParser, kPostProc, kMvInterp}, {1, 0}},
      {"right", [&] { doubles.right_equiv = in_.copy_left = 1; }, {kParser, kPostProc, kMvInterp}, {0, 1}},
      {"left, drawn",
       [&] { doubles.left_equiv = in_.copy_left = 1; },
       {kParser, kPostProc, kMvInterp, kInterp},
       {1, 0}},
      {"right, drawn",
       [&] { doubles.right_equiv = in_.copy_right = 1; },
       {kParser, kPostProc, kMvInterp, kInterp},
       {0, 1}},
      {"bypass", [&] { in_.interp_bypass = 1; }, {kPostProc}, {1, 0}},
  };
  const auto plain = std::tuple(usecase_, in_, out_);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    std::tie(usecase_, in_, out_) = plain;
    // Has to come before `arrange`, which sets answers in the doubles, and Config() after it,
    // because some cases change the usecase.
    doubles = {};
    c.arrange();
    ASSERT_EQ(Config(), ZOX_OK);
    EXPECT_EQ(Process(0), ZOX_OK);
    EXPECT_EQ(TakeSteps(), c.steps);
    EXPECT_EQ(Equiv(), c.equiv);
    EXPECT_EQ(doubles.post_proc_in.super_res_only, in_.interp_bypass);
  }
}

TEST_F(Top, ALaterBypassedOutputOnlyMarksTheCallersRecord) {
  ASSERT_EQ(Config(), ZOX_OK);
  // Starts with the opposite mark, so the check below shows that the top sets the left one and
  // also clears the right one.
  zod_algo_mv_interp_out_t motion = {.right_equiv = 1};
  out_.mv_interp_out = &motion;
  in_.interp_bypass = 1;
  EXPECT_EQ(Process(1), ZOX_OK);
  EXPECT_EQ(TakeSteps(), Steps{});
  EXPECT_EQ(Equiv(), std::pair(1, 0));
  EXPECT_TRUE(motion.left_equiv == 1 && motion.right_equiv == 0 && motion.interp_idx == 1);
}

TEST_F(Top, AFailedPairFailsAllItsOutputs) {
  ASSERT_EQ(Config(), ZOX_OK);
  for (const std::string& step : {kParser, kPostProc}) {
    doubles.results = {{step, 3}};
    EXPECT_EQ(Process(0), 3);
    EXPECT_EQ(TakeSteps().back(), step);
    doubles.results.clear();

    // The answers are cleared by now, so this 3 is the remembered status of the pair. A bypassed
    // output needs nothing from the pair and succeeds, and a new output 0 replaces the status.
    EXPECT_EQ(Process(1), 3);
    in_.interp_bypass = 1;
    EXPECT_EQ(Process(2), ZOX_OK);
    in_.interp_bypass = 0;
    EXPECT_EQ(TakeSteps(), Steps{});

    EXPECT_EQ(Process(0), ZOX_OK);
    EXPECT_EQ(Process(1), ZOX_OK);
  }
  EXPECT_TRUE(log_.Contains("ProcessMain: Failed to run mv_post_proc module\n"));
}

TEST_F(Top, AFailedOutputDoesNotSpoilThePair) {
  ASSERT_EQ(Config(), ZOX_OK);
  for (const std::string& step : {kMvInterp, kInterp}) {
    doubles.results = {{step, 3}};
    EXPECT_EQ(Process(0), 3);
    doubles.results.clear();
    // The vectors of the pair were finished before the failing step, so the next output can still
    // use them.
    EXPECT_EQ(Process(1), ZOX_OK);
  }
}

TEST_F(Top, NoModuleRunsWhileSomebodyElseHasTheFastMemory) {
  ASSERT_EQ(Config(), ZOX_OK);
  // With a single block in the pool, the other user leaves none for the top.
  platform_set_vtcm_blocks(1);
  {
    const PlatformHeldVtcmBlock other_user;
    EXPECT_EQ(Process(0), ZOX_FAILED);
  }
  EXPECT_TRUE(log_.Contains("ProcessMain: Failed to acquire Vtcm\n"));
  // The block is free again, but output 0 never prepared the pair, so its later outputs fail too.
  EXPECT_EQ(Process(1), ZOX_FAILED);
  EXPECT_EQ(TakeSteps(), Steps{});
}

TEST_F(Top, APostedCallKeepsItsParameters) {
  ASSERT_EQ(Config(), ZOX_OK);
  std::promise<void> go_on;
  // std::function needs a callable that can be copied, hence the shared future. Once the promise
  // is set, the later steps pass without waiting.
  doubles.during_process = [signal = go_on.get_future().share()] { signal.wait(); };
  doubles.results[kInterp] = 3;
  ASSERT_EQ(zod_algo_top_process_async(&top_, &in_, &out_), ZOX_OK);

  zod_algo_img_t other{};
  // Changed while the posted call is held in its first step. The check at the end expects the
  // frame that was given when it was posted.
  out_.frame = &other;
  // One call may be pending at a time. The synchronous call takes the same path, so it is refused
  // with the same message.
  EXPECT_EQ(zod_algo_top_process_async(&top_, &in_, &out_), ZOX_FAILED);
  EXPECT_EQ(zod_algo_top_process(&top_, &in_, &out_), ZOX_FAILED);
  EXPECT_EQ(log_.Count("ProcessAsync: Failed to run ProcessMain on proc thread\n"), 2u);
  // Must come before the wait, which would otherwise never return.
  go_on.set_value();
  int32_t status = 0;
  zod_algo_top_wait(&top_, &status);
  EXPECT_EQ(status, 3);
  EXPECT_EQ(doubles.interp_out.out_img, &frame_);
}

TEST_F(Top, DestroyingWaitsForAPostedCall) {
  ASSERT_EQ(Config(), ZOX_OK);
  ASSERT_EQ(zod_algo_top_process_async(&top_, &in_, &out_), ZOX_OK);
  Destroy();
  // Four process steps and five destroys. With interpolation in fourth place, the call was
  // finished before the first module ended.
  ASSERT_EQ(doubles.steps.size(), 4u + 5u);
  EXPECT_EQ(doubles.steps[3], kInterp);
}

TEST_F(Top, MissingArguments) {
  AlgoTop empty;
  EXPECT_EQ(zod_algo_top_init(nullptr, nullptr), ZOX_NULL_ARG);
  EXPECT_EQ(zod_algo_top_config(&top_, &usecase_, nullptr), ZOX_NULL_ARG);
  EXPECT_EQ(zod_algo_top_process(&empty, &in_, &out_), ZOX_NULL_ARG);
  zod_buf_prop_t req = {1, 1, 1};
  zod_algo_top_get_scratch_req(&req, &top_, nullptr);
  EXPECT_EQ(req.size + req.alignment + req.needs_fd, 0u);
  // This top was never configured, yet the message is about the parameters, so they are checked
  // first. The other refusals in this test log nothing.
  out_.equiv = nullptr;
  EXPECT_EQ(Process(0), ZOX_NULL_ARG);
  EXPECT_EQ(log_.Text(), "ProcessAsync: Invalid process parameters\n");
}

}  // namespace
