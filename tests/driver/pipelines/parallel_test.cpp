// The parallel pipeline: its schedules, what overlaps, and how far a failure reaches.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <cstdio>

#include "driver/buffers.h"
#include "driver/config/config.h"
#include "driver/driver_rig.h"
#include "driver/pipelines/parallel/pipeline_parallel.h"
#include "jorv.h"
#include "platform_test.h"
#include "support/fake_networks.h"
#include "support/log_capture.h"

namespace driver_test {
namespace {

using synchronous::impl::PipelineParallel;
using namespace zod::driver::impl;
using testing::ElementsAre;
using testing::HasSubstr;

constexpr int kWidth = 256;
constexpr int kHeight = 160;

// With the engines and the default latency it has three slots.
zod_driver_usecase_params_t Parallel(image_fmt_t fmt = IMAGE_FMT_NV12, int size_factor = 1) {
  // A size factor of 2 doubles the pictures and turns on half resolution, so the motion stages
  // still work at kWidth x kHeight.
  zod_driver_usecase_params_t usecase = Usecase(fmt, kWidth * size_factor, kHeight * size_factor);
  usecase.pipeline_mode = ZOD_PIPELINE_PARALLEL;
  usecase.force_half_res = size_factor == 2;
  return usecase;
}

std::vector<Picture> ClipFor(const Rig& rig, int frames) {
  // The size comes from the usecase, so tests that change it get a fitting clip without further
  // care.
  return Clip(test::Pan(8, -4), frames, rig.usecase.in_width, rig.usecase.in_height);
}

// Runs a whole stream whatever fails, and returns the status of each call. Calls count from 1.
std::string Play(
    Rig& rig, const std::vector<Picture>& clip, const std::function<void(int call)>& before = [](int) {}) {
  rig.calls.clear();
  rig.outputs.clear();
  std::string statuses;
  // The `<=` leaves room for one call past the last picture, which signals the end; after it the
  // loop goes on while outputs are due. The limit of 50 calls stops a driver that would not finish
  // draining.
  for (size_t given = 0; (given <= clip.size() || rig.driver.IsDraining()) && statuses.size() < 50;) {
    before(static_cast<int>(statuses.size()) + 1);
    const Picture* picture = given < clip.size() ? &clip[given] : nullptr;
    // A picture counts as given if the driver wants input at this call; otherwise the same one is
    // offered again. This is asked before the step, because the step changes the answer.
    given += rig.WantsInput();
    statuses += rig.Step(picture) == ZOX_OK ? '0' : '1';
  }
  return statuses;
}

// "first:second " for each line that `format` reads two numbers from.
std::string NumbersIn(const LogCapture& log, const char* format) {
  std::string found;
  for (const std::string& text : log.Texts()) {
    int first, second;
    // Both numbers must be read, so lines whose text departs from the format before the second
    // number are passed over.
    if (std::sscanf(text.c_str(), format, &first, &second) != 2) continue;
    found += std::to_string(first) + ":" + std::to_string(second) + " ";
  }
  return found;
}

// The lines with which the pipeline's front and its scheduler follow a call.
std::vector<std::string> ScheduleIn(const LogCapture& log) {
  std::vector<std::string> lines;
  for (const std::string& text : log.Texts()) {
    if (text.find("Schedule") == 0 || text.find("num_in: ") != std::string::npos) lines.push_back(text);
  }
  return lines;
}

TEST(ParallelSchedule, ThePoolsHoldThreeIntervals) {
  DriverData::Desc base, out;
  const auto counts = [](DriverData::Desc& d) {
    // The order of this list fixes the order of the digits in the expected string, for the base
    // and the result alike.
    return std::array{
        &d.in_copy_image.batch_size,    &d.in_downshift_image.batch_size, &d.optical_flow_mbi.batch_size,
        &d.in_linear_image.batch_size,  &d.mv_interp_out.batch_size,      &d.in_upscaled_image.batch_size,
        &d.out_linear_image.batch_size, &d.mc_config.batch_size,          &d.mv_interp_out_equiv_map.batch_size};
  };
  // With every batch size at 1, the result shows the factors by which the pipeline multiplies
  // them: 4 for the input copies, 3 for the optical flow, 8 for the interpolated vectors and so
  // on. All are below 10, so each takes one digit.
  for (int32_t* count : counts(base)) *count = 1;
  ASSERT_EQ(PipelineParallel::GetDriverDataDesc({}, {}, base, false, out), ZOX_OK);
  std::string scaled;
  for (const int32_t* count : counts(out)) scaled += std::to_string(*count);
  EXPECT_EQ(scaled, "413483431");
}

TEST(ParallelSchedule, FollowsLatencyAndModules) {
  const struct {
    zod_driver_params_t params;
    uint32_t latency_mode;
    bool vision_engine;
    // The number of inputs up to the first outputs. It agrees with the call in which O1 appears:
    // the fourth in the first row, the second in the last.
    int first_inputs;
    // I, A and O are the in, algorithm and out stages, followed by the frame they were scheduled
    // for. Frame 3 is the end of the stream. "|I3O1A2" is one call that takes the end in while it
    // delivers frame 1 and runs the algorithm for frame 2.
    const char* stages;  // of three frames and the end; a bar begins each call
  } cases[] = {
      {kWithEngines, 0, true, 4, "|I0|I1|I2A1|I3O1A2|O2A3|O3"},
      {kWithEngines, 0, false, 3, "|I0A0|I1A1|I2O1A2|I3O2A3|O3"},
      {kWithEngines, 1, true, 3, "|I0|I1|I2A1O1|I3A2O2|A3O3"},
      {kWithoutEngines, 0, true, 3, "|I0|I1|I2A1O1|I3A2O2|A3O3"},
      {kWithoutEngines, 0, false, 3, "|I0|I1|I2A1O1|I3A2O2|A3O3"},
      {kWithEngines, 1, false, 2, "|I0A0O0|I1A1O1|I2A2O2|I3A3O3"},
      {kWithEngines, 2, true, 2, "|I0A0O0|I1A1O1|I2A2O2|I3A3O3"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    zod_driver_usecase_params_t usecase = Parallel();
    usecase.latency_mode = c.latency_mode;
    usecase.full_search_me_en = !c.vision_engine;
    Rig rig(usecase, c.params);
    rig.dyn.interp_bypass = 1;
    ASSERT_EQ(rig.Open(), ZOX_OK);
    InOutReq req;
    ASSERT_EQ(rig.driver.GetInOutReqToSteadyState(rig.dyn, req), ZOX_OK);
    // The two outputs are the copy of an input and one new frame.
    EXPECT_EQ(std::pair(req.num_in, req.num_out), std::pair(c.first_inputs, 2));

    LogCapture log(ZOX_LOG_MEDIUM);
    ASSERT_EQ(rig.Convert(ClipFor(rig, 3)), ZOX_OK);
    std::string stages;
    for (const std::string& line : ScheduleIn(log)) {
      char stage, frame;
      // The line that closes a call starts with "Process: done:", so it does not add a second bar.
      if (line.find("Process: num_in") == 0) stages += '|';
      // Takes the letter right after "Schedule", skips to the first digit and takes that:
      // "ScheduleInStage: Scheduling in stage for frame 3" gives I3. One digit is read, so this
      // suits streams of fewer than ten frames.
      if (std::sscanf(line.c_str(), "Schedule%c%*[^0-9]%c", &stage, &frame) == 2) stages += {stage, frame};
    }
    EXPECT_EQ(stages, c.stages);
  }
}

TEST(ParallelSchedule, AnIntervalOfSeveralBatchesHoldsBackTheInputs) {
  Rig rig(Parallel(), kWithoutEngines);
  rig.dyn = FixedRate(3);
  ASSERT_EQ(rig.Open(), ZOX_OK);
  ASSERT_EQ(rig.Convert(ClipFor(rig, 3)), ZOX_OK);
  // Each pair is the inputs and outputs of a call. Four outputs of an interval leave as 2 + 1 + 1,
  // the copy going with the first new frame, and the next input waits until the last of them. The
  // inputs add up to 4 because the end of the stream counts as one.
  EXPECT_EQ(rig.calls, "{1,0} {1,0} {1,2} {0,1} {0,1} {1,2} {0,1} {0,1} {0,1} ");
}

class ThreeSlots : public testing::Test {
 protected:
  ThreeSlots() { EXPECT_EQ(rig.Open(), ZOX_OK); }

  // Flags, status, time point and `last_of_set` of an entry of the last call.
  std::tuple<uint32_t, int, double, uint32_t> Entry(int i) const {
    const ZodOutReleaseEntry& entry = rig.last_meta.outputs[i];
    return {entry.flags, entry.status, entry.time_point, entry.last_of_set};
  }

  // Declared before the clip, whose size is read from the rig. Both exist by the time the
  // constructor's body opens the driver.
  Rig rig{Parallel()};
  const std::vector<Picture> clip = ClipFor(rig, 4);
};

TEST_F(ThreeSlots, DeliverAnIntervalTwoCallsAfterItsInput) {
  for (int i = 0; i < 3; ++i) ASSERT_EQ(rig.Step(&clip[i]), ZOX_OK);
  LogCapture log(ZOX_LOG_MEDIUM);
  const InParams in{.in_frame = &rig.in_frame->image, .dyn_ctrls = rig.dyn};
  // Calls the driver directly, so this attempt is not in rig.calls below. Two outputs are due at
  // the fourth call, and offering one must be refused without taking the input or moving the
  // schedule.
  EXPECT_EQ(rig.driver.Process(in, {{&rig.out_frames[0]->image}, 1}, rig.last_meta), ZOX_FAILED);
  EXPECT_TRUE(
      log.Contains("Process: Invalid number of inputs/outputs provided, got 1 inputs and 1outputs, expected 1 inputs "
                   "and 2 outputs"));

  log.Clear();
  // The same call with the right number of outputs succeeds as if the refused one had not
  // happened.
  ASSERT_EQ(rig.Step(&clip[3]), ZOX_OK);
  EXPECT_THAT(
      ScheduleIn(log),
      ElementsAre("Process: num_in: 1, eos: 0, num_out: 2\n", "ScheduleInStage: Scheduling in stage for frame 3\n",
                  "ScheduleOutStage: Scheduling out stage for frame 1, out_start_idx: 0, num_out: 2\n",
                  "ScheduleAlgoStage: Scheduling algo stage for frame 2, out_start_idx: 0, num_out: 2\n",
                  "Process: done: num_in: 1, eos: 0, num_out: 2\n"));
  // A reference, so after the Feed below it shows the metadata of the last call.
  const zod_driver_out_release_meta_t& meta = rig.last_meta;
  EXPECT_EQ(std::tuple(meta.valid, meta.status, meta.num_out, meta.flags), std::tuple(1u, 0, 2u, 1u));
  // The copy of the input carries three flags, the new frame just the one that says it is filled.
  // Time points count from the start of their interval, and the second entry closes the set.
  EXPECT_EQ(Entry(0), std::tuple(0x23u, 0, 0.0, 0u));
  EXPECT_EQ(Entry(1), std::tuple(0x01u, 0, 0.5, 1u));

  ASSERT_EQ(rig.Feed(nullptr), ZOX_OK);
  // The interval between the first two inputs is complete with the second call and comes out of
  // the fourth. Four pictures and the end make five inputs, and two more calls empty the pipeline.
  EXPECT_EQ(rig.calls, "{1,0} {1,0} {1,0} {1,2} {1,2} {0,2} {0,1} ");
  EXPECT_EQ(std::pair(meta.num_out, meta.flags), std::pair(1u, 3u));
  EXPECT_EQ(Entry(0), std::tuple(0x23u, 0, 0.0, 1u));
}

TEST_F(ThreeSlots, RunFlowRefinementAndInterpolationAtOnce) {
  // The fourth call is the first in which all three stages have work: frame 3 goes in, frame 2 is
  // in the algorithm and frame 1 in the output stage.
  for (int i = 0; i < 3; ++i) ASSERT_EQ(rig.Step(&clip[i]), ZOX_OK);
  std::mutex mutex;  // guards the next two
  int entered = 0;   // a bit for each engine
  bool gave_up = false;
  std::condition_variable changed;
  // Makes a hook that holds its engine until the other two have arrived as well. If the stages ran
  // one after another, the first would wait here alone; the five seconds turn that deadlock into a
  // failed test. Once one has given up, the rest stop waiting too.
  const auto meet = [&](int engine) {
    return [&, engine](const auto&) {
      std::unique_lock lock(mutex);
      entered |= engine;
      changed.notify_all();
      if (!changed.wait_for(lock, std::chrono::seconds(5), [&] { return entered == 7 || gave_up; })) gave_up = true;
    };
  };
  // The sinks come after the mutex and the flags they use, so they are destroyed first.
  const PlatformSink<PlatformKovaCompletion> flow(meet(1));
  const PlatformSink<JorvmvrParam> refinement(meet(2));
  const PlatformSink<JorvfrcParam> interpolation(meet(4));
  ASSERT_EQ(rig.Step(&clip[3]), ZOX_OK);
  EXPECT_TRUE(entered == 7 && !gave_up) << entered;
}

TEST_F(ThreeSlots, CountTheAlgorithmsFramesFromTheLastBypass) {
  LogCapture log(ZOX_LOG_MEDIUM);
  Play(rig, ClipFor(rig, 5), [&](int call) { rig.dyn.interp_bypass = call == 3; });
  // The bypass is set for the third call alone. Frames 1 and 2 count 0 and 1, and with frame 3 the
  // count starts over at 0.
  EXPECT_EQ(NumbersIn(log, "RunAlgoTopTask: frame %d, algo_frame %d"), "1:0 2:1 3:0 4:1 ");
}

TEST_F(ThreeSlots, RunTheAlgorithmOnceForEachBatch) {
  rig.dyn = FixedRate(7);
  LogCapture log(ZOX_LOG_MEDIUM);
  ASSERT_EQ(rig.Convert(ClipFor(rig, 2)), ZOX_OK);
  // Seven new frames in batches of four outputs: the copy and three new frames, then the remaining
  // four, starting at index 3.
  EXPECT_EQ(NumbersIn(log, "RunAlgoTopTask: frame 1, algo_frame 0, interp_start: %d, num_interp: %d"), "0:3 3:4 ");
}

TEST_F(ThreeSlots, KeepTheirPicturesOverLowPowerAndForgetThemAtAReset) {
  ASSERT_EQ(rig.Convert(clip), ZOX_OK);
  const std::vector<Picture> expected = rig.Pictures();
  // Leaves a stream unfinished, with frames in reverse order still in the pipeline, so the reset
  // has something to discard. Any of it left over would change the pictures compared below.
  for (int i = 3; i > 0; --i) ASSERT_EQ(rig.Step(&clip[i]), ZOX_OK);
  ASSERT_EQ(rig.driver.Reset(), ZOX_OK);

  LogCapture log;
  // Runs before each call of the stream. The step attempted during sleep has to fail, and since
  // its null picture would otherwise mean the end of the stream, it must leave no mark on the one
  // in progress.
  const auto sleep_and_try_a_call = [&](int) {
    EXPECT_EQ(rig.driver.EnterSleep(), ZOX_OK);
    EXPECT_NE(rig.Step(nullptr), ZOX_OK);
    EXPECT_EQ(rig.driver.ExitSleep(), ZOX_OK);
  };
  EXPECT_EQ(Play(rig, clip, sleep_and_try_a_call), "0000000");
  EXPECT_TRUE(rig.Pictures() == expected);
}

TEST_F(ThreeSlots, TakeANewStreamWhileTheOldOneDrains) {
  ASSERT_EQ(rig.Convert(clip), ZOX_OK);
  // The expected result is the same stream twice over, with nothing lost or mixed where the two
  // meet.
  std::vector<Picture> twice = rig.Pictures();
  for (const Picture& picture : rig.Pictures()) twice.push_back(picture);

  rig.outputs.clear();
  for (const Picture& picture : clip) ASSERT_EQ(rig.Step(&picture), ZOX_OK);
  // After this call the first stream still owes two calls of outputs, as the pairs {0,2} {0,1} of
  // the schedule test show. The pictures of the second stream go in while these come out.
  ASSERT_EQ(rig.Step(nullptr), ZOX_OK);
  rig.drains = false;
  for (const Picture& picture : clip) ASSERT_EQ(rig.Step(&picture), ZOX_OK);
  rig.drains = true;
  ASSERT_EQ(rig.Feed(nullptr), ZOX_OK);
  EXPECT_TRUE(rig.Pictures() == twice);
}

// ---- Failures ----

TEST(ParallelFailure, ALostFrameCostsItsTwoIntervalsAndLeavesNoTrace) {
  // The doubled size brings in the downscaler, whose failure the test provokes.
  Rig rig(Parallel(IMAGE_FMT_NV12, 2));
  ASSERT_EQ(rig.Open(), ZOX_OK);
  const std::vector<Picture> clip = Clip(test::Cut(3), 7, 2 * kWidth, 2 * kHeight);  // the third is lost
  ASSERT_EQ(rig.Convert({clip.begin() + 3, clip.end()}), ZOX_OK);
  // The reference is a clean stream that starts at the first frame after the lost one.
  const std::vector<Picture> from_frame_3 = rig.Pictures();

  LogCapture log;
  platform_reset();
  const auto fail_third_downscale = [](int call) {
    if (call == 3) platform_fail("kovaScaledown_Sync", 0, -1);
  };
  // Seven pictures, the end and two calls to empty the pipeline make ten. The interval from input
  // i to i + 1 comes out at call i + 4, so losing input 2 fails calls 5 and 6, for the intervals
  // on either side of it.
  EXPECT_EQ(Play(rig, clip, fail_third_downscale), "0000110000");
  EXPECT_TRUE(log.Contains("operator(): RunDownScalerOcraTask: Failed to run OCRA downscale\n")) << log.Text();
  const std::vector<Picture> pictures = rig.Pictures();
  // The first two pictures are those of the interval before the loss. All after them must equal
  // the clean stream, so the frames before the loss have no influence on those after it.
  EXPECT_TRUE(std::vector(pictures.begin() + 2, pictures.end()) == from_frame_3);
}

TEST(ParallelFailure, BadRecordsCostOnlyTheirOwnInterval) {
  zod_driver_usecase_params_t with_host_motion = Parallel();
  with_host_motion.ext_mbi_en = 1;
  with_host_motion.mbi_desc = {ZOD_MBI_DRUSK3, kWidth / 8, kHeight / 8};
  const UniformMotion motion(with_host_motion.mbi_desc, 0, 0);
  const struct {
    zod_driver_usecase_params_t usecase;
    void (*spoil)(InParams&);
    // The third input is spoiled, and the interval that it ends fails. With the driver's own
    // optical flow that shows at the fifth call; motion from the host makes the pipeline one call
    // shorter, so there it is the fourth of seven.
    const char* statuses;
    // One failure travels through the stages: the task that takes the record in, then the
    // algorithm, then the output task, each refusing what the one before did not supply.
    const char* message;
  } cases[] = {
      {Parallel(), [](InParams& in) { in.mc_config = nullptr; }, "00001000",
       "operator(): CopyMcConfigInTask: Received null input McConfig\n"
       "operator(): RunAlgoTopTask: Received invalid McConfig reference\n"
       "operator(): GenerateZodOutputsFintTask: Received invalid McConfig reference\n"},
      {with_host_motion, [](InParams& in) { in.mbi.bwd = nullptr; }, "0001000",
       "operator(): TranslateMbiInTask: Failed to translate MBI\n"
       "operator(): RunAlgoTopTask: Received invalid optical flow MBI reference\n"
       "operator(): GenerateZodOutputsFintTask: Received invalid mv_interp_out batch\n"},
  };
  for (const auto& c : cases) {
    Rig rig(c.usecase);
    int frame = 0;
    rig.complete_input = [&](InParams& in) {
      in.mbi = {motion.get(), motion.get()};
      if (frame++ == 2) c.spoil(in);
    };
    ASSERT_EQ(rig.Open(), ZOX_OK);
    LogCapture log;
    EXPECT_EQ(Play(rig, ClipFor(rig, 5)), c.statuses);
    // Looks for the messages as one unbroken run, so their order counts.
    EXPECT_THAT(log.Text(), HasSubstr(c.message));
  }
}

TEST(ParallelFailure, ARefusedFirstBatchLeavesTheRestOfItsIntervalWhole) {
  zod_driver_usecase_params_t ragged = Parallel();
  ragged.in_width = ragged.out_width = kWidth + 4;
  Rig rig(ragged, kWithoutEngines);
  rig.dyn = FixedRate(2);
  ASSERT_EQ(rig.Open(), ZOX_OK);
  const std::vector<Picture> clip = ClipFor(rig, 2);
  ASSERT_EQ(rig.Convert(clip), ZOX_OK);
  // At rate 2 the outputs are the copy and the first new frame, then the second new frame on its
  // own. Index 2 is that second batch from an undisturbed run.
  const Picture second_batch = rig.Pictures()[2];

  // The interval before leaves the opposite motion in the algorithm.
  for (int i : {1, 0, 1}) ASSERT_EQ(rig.Feed(&clip[i]), ZOX_OK);
  LogCapture log;
  // Frame 1 takes the first new frame, so the first batch is the one refused. The second batch has
  // a single output, which goes into frame 0 and has room.
  rig.out_frames[1] = MakeFrame(IMAGE_FMT_NV12, ragged.out_width, kHeight);  // no room for whole blocks
  ASSERT_EQ(rig.Step(nullptr), ZOX_FAILED);
  ASSERT_TRUE(log.Contains("Failed to initialize current algo image")) << log.Text();
  rig.outputs.clear();
  ASSERT_EQ(rig.Step(nullptr), ZOX_OK);
  // The second batch must not rely on the first having loaded the interval's pictures into the
  // algorithm; if it did, the opposite motion of the interval before would show here.
  EXPECT_TRUE(rig.Pictures() == std::vector{second_batch});
}

TEST(ParallelFailure, TheEndIsTriedAgainUnlessTheLastFrameIsLost) {
  zod_driver_usecase_params_t scaling = Parallel(IMAGE_FMT_NV12, 2);
  // The input is half the size of the output, so this case has to upscale.
  scaling.in_width = kWidth;
  scaling.in_height = kHeight;
  scaling.scale_mode_disable = 0;
  zod_driver_usecase_params_t padded = Parallel(IMAGE_FMT_NV12_BREL, 2);
  padded.in_height = padded.out_height = 2 * kHeight + 8;
  const struct {
    zod_driver_usecase_params_t usecase;
    int call;
    const char* failing;
    // Three pictures need six calls without failures. A seventh means that the end was tried
    // again. In the last row the third picture is lost as it comes in, so its interval fails at
    // call 5 and its own copy at call 6, and the seventh call closes the stream without it.
    const char* statuses;
    bool delivers_last_frame;
  } cases[] = {
      {Parallel(), 6, "nJorvfrcWrapper_Wait", "0000010", true},
      {scaling, 3, "kovaOF_Run", "000010", true},  // the last interval takes the last upscaled frame with it
      {padded, 3, "nDmaApp3_memcpy", "0000110", false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.failing);
    platform_reset();
    // Set up before the driver opens and kept until the case ends.
    const test::FakeNetworks networks({{2, 1, kWidth, kHeight}});
    Rig rig(c.usecase);
    ASSERT_EQ(rig.Open(), ZOX_OK);
    const std::vector<Picture> clip = ClipFor(rig, 3);
    ASSERT_EQ(rig.Convert(clip), ZOX_OK);
    const std::vector<Picture> sound = rig.Pictures();

    LogCapture log;
    const auto fail = [&](int call) {
      if (call == c.call) platform_fail(c.failing, 0, -1);
    };
    EXPECT_EQ(Play(rig, clip, fail), c.statuses) << log.Text();
    // Whatever failed, the last call has to report the end, or a host waiting for it would not
    // stop.
    EXPECT_TRUE(rig.last_meta.flags & ZOD_RELEASE_END_OF_STREAM);
    EXPECT_EQ(rig.Pictures().back() == sound.back(), c.delivers_last_frame);
  }
}

TEST(ParallelFailure, AnOpenThatFailsLeavesNoThread) {
  Rig rig(Parallel());
  ASSERT_EQ(rig.Open(), ZOX_OK);
  ASSERT_EQ(rig.driver.CloseUsecase(), ZOX_OK);
  // Counting starts after one complete open and close, so the number is that of a repeated open,
  // like the one that fails below.
  platform_reset();
  ASSERT_EQ(rig.Open(), ZOX_OK);
  const uint32_t threads = platform_calls("mosk_thread_create");  // the executors are the last four
  ASSERT_EQ(rig.driver.CloseUsecase(), ZOX_OK);

  LogCapture log;
  platform_reset();
  // Lets threads - 2 creations through and fails the next. With the executors last, two of the
  // four exist by then and the third, that of the ocra queue, is refused.
  platform_fail("mosk_thread_create", threads - 2, -1);
  EXPECT_EQ(rig.Open(), ZOX_FAILED);
  EXPECT_THAT(log.Text(),
              HasSubstr("InitTaskQueueWithExecutors: Failed to add task queue executors for task queue ocra\n"
                        "InitTaskQueues: Failed to initialize ocra task queue\n"
                        "Init: Failed to initialize gen pipeline task queues\n"
                        "OpenUsecase: Failed to initialize pipeline context\n"));
  // Each thread that was created is joined again, the two executors included.
  EXPECT_EQ(platform_calls("mosk_thread_join"), threads - 2);
}

// The pipeline without the driver's checks before it: the software route with one slot, and all data in one arena.
class BarePipeline : public testing::Test {
 protected:
  BarePipeline() {
    usecase.full_search_me_en = 1;
    usecase.multi_out_batch_en = 0;
    usecase.latency_mode = 2;
    // Takes the driver's own description and lets the pipeline scale its batch sizes. It is kept
    // as a member so that a test can alter it before Open, which is why opening is not part of the
    // constructor.
    PipelineParallel::GetDriverDataDesc(kWithoutEngines, usecase, GetDriverDataDesc(kWithoutEngines, usecase).second,
                                        false, desc);
    desc.in_copy_image.separate_bufs = desc.in_linear_image.separate_bufs = false;
    desc.optical_flow_mbi.mbi.separate_bufs = false;
    EXPECT_EQ(zod_mc_config_setup(&mc_config, {.type = 1, .strength = kMcStrengthDefault}), ZOX_OK);
  }

  // Does the driver's part by hand: totals what the data and the modules need, allocates it once,
  // then hands it out in the same order. The size is taken for the flexible configuration, while
  // the modules are opened with the actual one. The pipeline's own status is returned, since some
  // tests expect it to fail.
  int Open() {
    EXPECT_EQ(modules.Init(GetDriverModulesConfig(kWithoutEngines).second), ZOX_OK);
    const ModulesUsecaseConfig worst = GetDriverModulesUsecaseConfigFlexible(kWithoutEngines, usecase, {}).second;
    ScratchReq req;
    req.Init(kArenaMinAlign);
    EXPECT_EQ(DriverData::GetBufReqs(desc, &req, nullptr, 0), ZOX_OK);
    EXPECT_EQ(modules.GetScratchReq(worst, req), ZOX_OK);
    memory = test::Buffer(req.size);
    ScratchArena arena;
    arena.Init(memory.data(), req.size, kArenaMinAlign);
    EXPECT_EQ(data.Init(desc, &arena, nullptr, 0), ZOX_OK);
    EXPECT_EQ(modules.SetScratch(worst, arena), ZOX_OK) << log.Text();
    EXPECT_EQ(modules.OpenUsecase(GetDriverModulesUsecaseConfig(kWithoutEngines, usecase, {}).second), ZOX_OK);
    // What the setup logged and called is dropped, so the tests can compare the whole log and the
    // thread counts with the pipeline's doing alone.
    log.Clear();
    platform_reset();
    return pipeline.OpenUsecase(kWithoutEngines, usecase, data, modules);
  }

  int Process(const OwnedImage& input, const OutParams& out) {
    return pipeline.Process({.in_frame = &input.image, .dyn_ctrls = FixedRate(1), .mc_config = &mc_config}, out, meta);
  }

  // Declared first and so destroyed last, which keeps it capturing while the other members are
  // torn down.
  LogCapture log;
  zod_driver_usecase_params_t usecase = Parallel();
  DriverData::Desc desc;
  McConfig mc_config{};
  const std::unique_ptr<OwnedImage> frame = MakeFrame(IMAGE_FMT_NV12, kWidth, kHeight);
  const std::unique_ptr<OwnedImage> drawn = MakeFrame(IMAGE_FMT_NV12, kWidth, kHeight);
  const OutParams both{{&drawn->image, &drawn->image}, 2};
  zod_driver_out_release_meta_t meta{};

  // Declared before the data, modules and pipeline that are laid out in it, so it outlives them
  // all.
  test::Buffer memory;
  DriverData data;
  DriverModules modules;
  PipelineParallel pipeline;
};

TEST_F(BarePipeline, RefusesABatchThatDoesNotSplitIntoViews) {
  desc.mv_interp_out.batch_size = 6;
  EXPECT_EQ(Open(), ZOX_FAILED);
  // The pools are set up before the task queues, so a failure there comes before any thread
  // exists.
  EXPECT_EQ(platform_calls("mosk_thread_create"), 0u);
  InOutReq req;
  // Set beforehand to show that even a refused Process clears it.
  meta.valid = 1;
  EXPECT_EQ(pipeline.GetInOutReqToSteadyState({}, req), ZOX_FAILED);
  EXPECT_EQ(pipeline.GetInOutReq({}, 1, false, req), ZOX_FAILED);
  EXPECT_EQ(Process(*frame, {}), ZOX_FAILED);
  EXPECT_EQ(meta.valid, 0u);
  EXPECT_EQ(log.Text(),
            "InitPoolFromBatchAsView: Received data batch for MvInterpOut batch with size 6 does not split evenly into "
            "batch views of size 4\n"
            "InitPools: Failed to initialize MvInterpOut batch pool\n"
            "Init: Failed to initialize gen pipeline pools\n"
            "OpenUsecase: Failed to initialize pipeline context\n"
            "GetInOutReqToSteadyState: Unable to get in/out steady state requirement without an active usecase\n"
            "GetInOutReq: Unable to get in/out requirement without an active usecase\n"
            "Process: Failed to process without an active usecase\n");
}

TEST_F(BarePipeline, RefusesAnUnknownLatencyMode) {
  usecase.latency_mode = 3;
  EXPECT_EQ(Open(), ZOX_FAILED);
  EXPECT_THAT(log.Texts(), ElementsAre("CreateZodPipelineMgr: Unknown pipeline latency mode 3\n",
                                       "OpenUsecase: Failed to initialize parallel pipeline manager\n"));
  // The latency mode is looked at after the four executors have started, so the failed open has to
  // stop and join them.
  EXPECT_EQ(platform_calls("mosk_thread_join"), 4u);
}

TEST_F(BarePipeline, GoesOnAfterWrongFrames) {
  ASSERT_EQ(Open(), ZOX_OK);
  ASSERT_EQ(Process(*frame, {}), ZOX_OK);
  // The wrong frame is the later end of this interval and the earlier end of the next, so two
  // calls fail before the pipeline works again.
  EXPECT_EQ(Process(*MakeFrame(IMAGE_FMT_NV21, kWidth, kHeight), both), ZOX_FAILED);
  EXPECT_EQ(Process(*frame, both), ZOX_FAILED);
  EXPECT_EQ(Process(*frame, both), ZOX_OK) << log.Text();

  // One missing frame fails the whole call, and the entry that did have a frame is marked as not
  // produced too. The input itself is sound, so the next interval succeeds.
  EXPECT_EQ(Process(*frame, {{&drawn->image, nullptr}, 2}), ZOX_FAILED);
  for (int i : {0, 1}) EXPECT_EQ(meta.outputs[i].flags, ZOD_OUT_NOT_PRODUCED);
  EXPECT_EQ(Process(*frame, both), ZOX_OK) << log.Text();
}

TEST_F(BarePipeline, ReportsAnOutputTaskThatNeverRan) {
  // The single place is still held by the first input, which is needed as the earlier end of the
  // interval.
  desc.in_copy_image.batch_size = 1;  // the second input finds no room
  ASSERT_EQ(Open(), ZOX_OK);
  ASSERT_EQ(Process(*frame, {}), ZOX_OK);
  EXPECT_EQ(Process(*frame, both), ZOX_FAILED);
  EXPECT_EQ(meta.valid, 0u);

  EXPECT_EQ(Process(*frame, both), ZOX_FAILED);
  // The whole log of both failing calls is this one line.
  EXPECT_EQ(log.Text(), "operator(): GenerateZodOutputsAlgoTopTask: Received invalid prev/next image reference\n");
}

}  // namespace
}  // namespace driver_test
