/*
 * Runs the optical flow engine on drawn frames with a known pan and checks the motion records, the
 * commands submitted, the log and what is left on the library. A Rig initialises the engine,
 * allocates its scratch memory and registers frames and outputs while the use case is closed; Open
 * and Run follow. The engine works with two sessions, a main one and one for low resolution. A
 * full run submits six commands: for each session it downscales the previous and the next frame
 * and then computes the flow. Reuse drops the two downscales of the previous frame, which leaves
 * four.
 */
#include "engine/ocra/optical_flow.h"

#include <atomic>
#include <deque>
#include <future>
#include <set>
#include <thread>

#include "brel_layout.h"
#include "engine/ocra/ocra_test_support.h"
#include "engine_pool/engine_pool.h"
#include "support/allocation_count.h"
#include "support/pictures.h"

namespace test {
namespace {

using namespace zod::optical_flow_ocra;
using testing::Each;
using testing::ElementsAre;
using Bytes = std::vector<uint8_t>;
using OpticalFlowTest = OcraTest;

// Fills the outputs before a run, so that bytes the engine did not touch can be told from records,
// zero ones included.
constexpr uint8_t kUnwritten = 0xEE;
// The values index memory, mbi and kPanRecords. The full-resolution fields must stay in front, as
// the Rig tells them from the low-resolution ones with a comparison.
enum Field { kFw, kBw, kFwLowRes, kBwLowRes };

// The records of a pan by (8, -4), by Field.
constexpr uint32_t kPanRecords[] = {0x0FC00080, 0x00400F80, 0x0FE00040, 0x00200FC0};

// Linear formats get luma and chroma. A compressed frame gets only its luma, which is all that the
// tests compare the flow on, and Finish has to come last to make it readable.
void Write(const Picture& picture, const OwnedImage& frame) {
  const image_fmt_desc_t& desc = frame.image.fmt_desc;
  const auto format = brel::FormatOf(desc.fmt);
  if (!format) return picture.CopyTo(frame.Row(0, 0), frame.Row(1, 0), desc.planes[0].stride);
  const brel::Frame compressed(frame.memory.data(), *format, desc.width, desc.height);
  for (uint32_t y = 0; y < desc.height; ++y) compressed.luma().WriteRow(y, &picture.luma[y * desc.width]);
  compressed.Finish();
}

// Frames of that pan and four outputs, each with a spare page behind it; all registered, no use case open.
struct Rig {
  explicit Rig(uint32_t width = 256, uint32_t height = 192, int num_frames = 3, image_fmt_t fmt = IMAGE_FMT_NV12) {
    // One record stands for a block of 8x8 pixels, or 16x16 in low resolution. 256x192 gives 32x24
    // and 16x12 records; a width of 264 gives 33 and, rounded up, 17.
    usecase = {.direction = Direction::kBoth,
               .fmt_desc = EngineDescOf(fmt, width, height),
               .low_res_en = true,
               .mv_desc = {5, width / 8, height / 8},
               .mv_low_res_desc = {5, zox::DivUp(width, 16), zox::DivUp(height, 16)}};
    EXPECT_EQ(flow.Init({}), 0);
    // Scratch memory must exist before Open, and it is sized from the parameters as they are here.
    // A test that changes them later keeps this scratch.
    EXPECT_EQ(flow.AllocScratch(usecase), 0);
    for (int time = 0; time < num_frames; ++time) {
      const OwnedImage& frame = frames.emplace_back(usecase.fmt_desc);
      Write(Draw(Pan(8, -4), time, width, height), frame);
      EXPECT_EQ(flow.RegisterBuf(SessionBufOf(frame.memory)), 0);
    }
    for (const Field field : {kFw, kBw, kFwLowRes, kBwLowRes}) {
      const zod_mbi_desc_t& desc = field < kFwLowRes ? usecase.mv_desc : usecase.mv_low_res_desc;
      zod_buf_prop_t prop;
      zod_mbi_desc_get_buf_prop(&prop, &desc, true);
      // The spare page is registered too, but the descriptor below names only prop.size bytes, so
      // writes past the end show up in the page.
      memory[field] = Buffer(zox::AlignUp(prop.size, 4096) + 4096, kUnwritten);
      mbi[field] = {desc, {3, memory[field].address(), prop.size}};
      EXPECT_EQ(flow.RegisterBuf(SessionBufOf(memory[field])), 0);
    }
  }

  int32_t Open() { return flow.OpenUsecase(usecase); }
  // From frame `prev` to the one after it.
  int32_t Run(size_t prev, bool reuse_prev = false, ProcOpts opts = {}) {
    // After the last frame comes the first. With a single frame both pointers name the same one,
    // so there is no motion.
    return flow.Process({reuse_prev, &frames[prev].image, &frames[(prev + 1) % frames.size()].image}, out, opts);
  }
  // The number of commands of a run that has the given status.
  uint32_t CountCommands(size_t prev, bool reuse_prev, int32_t status = 0) {
    // Counts calls, so a submission that the library refuses is included.
    const auto submitted = [] { return platform_calls("kovaScaledown_Async") + platform_calls("kovaOF_Async"); };
    const uint32_t before = submitted();
    EXPECT_EQ(Run(prev, reuse_prev), status);
    return submitted() - before;
  }

  // The different records that lie at least four blocks inside the edge.
  std::set<uint32_t> InnerRecords(Field field) const {
    const zod_mbi_desc_t& desc = mbi[field].desc;
    const auto* records = reinterpret_cast<const uint32_t*>(memory[field].data());
    std::set<uint32_t> found;
    // Written as a sum because the sizes are unsigned and a small height minus 4 would wrap. The
    // 8x8 low-resolution records of a 128x128 frame leave no inner block, so ExpectPan needs
    // larger frames.
    for (uint32_t y = 4; y + 4 < desc.height; ++y) {
      // Rows of records are padded to a multiple of 32 records, so the pitch is not always the
      // width.
      for (uint32_t x = 4; x + 4 < desc.width; ++x) found.insert(records[y * zox::AlignUp(desc.width, 32) + x]);
    }
    return found;
  }
  // Exactly one distinct record may occur per field. An empty set fails as well, so an output that
  // was never looked at cannot pass.
  void ExpectPan(std::initializer_list<Field> fields = {kFw, kBw, kFwLowRes, kBwLowRes}) const {
    for (const Field field : fields) EXPECT_THAT(InnerRecords(field), ElementsAre(kPanRecords[field])) << field;
  }
  // All outputs in a row; they are reset.
  Bytes TakeOutputs() const {
    // Covers the spare pages too. Because of the reset, a later comparison sees only what the next
    // run wrote.
    Bytes bytes;
    for (const Buffer& buffer : memory) {
      bytes.insert(bytes.end(), buffer.begin(), buffer.end());
      buffer.Fill(kUnwritten);
    }
    return bytes;
  }

  UsecaseParams usecase;
  std::deque<OwnedImage> frames;
  Buffer memory[4];
  zod_mbi_t mbi[4];
  // Points into this Rig's own mbi, so a copied Rig would still write through the old one.
  OutParams out = {&mbi[kFw], &mbi[kBw], &mbi[kFwLowRes], &mbi[kBwLowRes]};
  // Destroyed first, while the frames and outputs registered with it are still there.
  OpticalFlow flow;
};

TEST_F(OpticalFlowTest, FindsAPanInBothDirectionsAndResolutions) {
  Rig rig(640, 480, 2);
  ASSERT_EQ(rig.Open(), 0);
  ASSERT_EQ(rig.Run(0), 0);
  rig.ExpectPan();
}

TEST_F(OpticalFlowTest, GivesTheSameBytesForCompressedFramesAndFailsOnADamagedOne) {
  const auto outputs_of = [](Rig& rig) {
    EXPECT_EQ(rig.Open(), 0);
    EXPECT_EQ(rig.Run(0), 0);
    return rig.TakeOutputs();
  };
  Rig linear(264, 200, 2);  // no whole tiles
  const Bytes wanted = outputs_of(linear);
  for (const image_fmt_t fmt : {IMAGE_FMT_NV12_BREL, IMAGE_FMT_NV21_BREL, IMAGE_FMT_NV12_Y_BREL}) {
    SCOPED_TRACE(fmt);
    Rig rig(264, 200, 2, fmt);
    EXPECT_TRUE(outputs_of(rig) == wanted);
    // One damaged byte in the next frame makes both of its downscales fail, command 1 in the main
    // session and command 4 in the low-resolution one.
    rig.frames[1].memory[0] ^= 0xFF;
    EXPECT_EQ(rig.Run(0), 1);
    EXPECT_THAT(TakeMessages(log_),
                ElementsAre("Error in KOVA callback for command id 1", "Error in KOVA callback for command id 4"));
  }
}

TEST_F(OpticalFlowTest, WritesFullHdRecordsAndNothingBehindThem) {
  // 1920 / 8 is 240 records of 4 bytes, padded to 256 records or 1024 bytes. 1080 / 8 is 135 rows,
  // but the buffer has 136, and the additional row is written as well.
  constexpr size_t kPitch = 1024, kRows = 136, kRowBytes = 240 * 4;
  Rig rig(1920, 1080, 1);
  ASSERT_EQ(rig.Open(), 0);
  ASSERT_EQ(rig.Run(0), 0);
  EXPECT_EQ(rig.mbi[kFw].buf.size, kPitch * kRows);
  Bytes expected(rig.memory[kFw].size(), kUnwritten);
  // The frame is compared with itself, so every record is 0, while the padding of each row and the
  // spare page keep the fill value.
  for (size_t row = 0; row < kRows; ++row) std::fill_n(&expected[row * kPitch], kRowBytes, 0);
  EXPECT_TRUE(Bytes(rig.memory[kFw].begin(), rig.memory[kFw].end()) == expected);
}

TEST_F(OpticalFlowTest, WritesOnlyWhatTheUsecaseProduces) {
  for (const auto& [direction, field] : {std::pair{Direction::kForward, kFw}, {Direction::kBackward, kBw}}) {
    Rig rig;
    rig.usecase.direction = direction;
    rig.usecase.low_res_en = false;
    (field == kFw ? rig.out.mv_bw : rig.out.mv_fw) = nullptr;
    ASSERT_EQ(rig.Open(), 0);
    CleanRecorder cleans;
    ASSERT_EQ(rig.Run(0, false, {true, true}), 0);
    rig.ExpectPan({field});
    EXPECT_EQ(rig.memory[kFwLowRes][0] & rig.memory[kBwLowRes][0], kUnwritten);
    // Both frames are cleaned with their whole memory, the output only with the size in its
    // descriptor. No other output is touched by the cache.
    EXPECT_THAT(cleans.ranges, ElementsAre(RangeOf(rig.frames[0].memory), RangeOf(rig.frames[1].memory),
                                           Range{rig.mbi[field].buf.address, rig.mbi[field].buf.size}));
    // One session and a reused previous frame leave one downscale and one flow.
    EXPECT_EQ(rig.CountCommands(1, true), 2u);
    rig.ExpectPan({field});
  }
}

TEST_F(OpticalFlowTest, GivesTheSameBytesWithReuseAndWithOneThread) {
  Rig rig;
  ASSERT_EQ(rig.Open(), 0);
  EXPECT_EQ(rig.CountCommands(1, false), 6u);
  const Bytes plain = rig.TakeOutputs();

  // Makes frame 1 the next frame of the latest run, which is what the reuse in the following run
  // relies on.
  ASSERT_EQ(rig.Run(0), 0);
  EXPECT_EQ(rig.CountCommands(1, true), 4u);
  EXPECT_TRUE(rig.TakeOutputs() == plain);

  engine_pool::LimitThreads(1);
  // Does not abort the test on failure, so the thread limit is lifted again in any case.
  EXPECT_EQ(rig.Run(1), 0);
  engine_pool::LimitThreads(INT32_MAX);
  EXPECT_TRUE(rig.TakeOutputs() == plain);
}

TEST_F(OpticalFlowTest, AllocatesNothingPerRun) {
  Rig rig;
  ASSERT_EQ(rig.Open(), 0);
  ASSERT_EQ(rig.Run(0), 0);
  const uint64_t before = AllocationCount();
  // The status is kept and checked later, so that no test macro runs between the two readings.
  const int32_t status = rig.Run(1, true);
  EXPECT_EQ(AllocationCount(), before);
  EXPECT_EQ(status, 0);
}

TEST_F(OpticalFlowTest, DownscalesThePreviousFrameAgainAfterAFailedRun) {
  // The counts include the refused call. With reuse the order is next downscale and flow of the
  // main session, then the same for low resolution. The first flow submission is therefore the
  // second command, and the second downscale is the third. Failures while running come after all
  // four are submitted, and either session may be hit first.
  const struct {
    const char* call;
    uint32_t good_calls_before;
    uint32_t commands;
    testing::Matcher<std::string> message;
  } cases[] = {
      {"kovaOF_Run", 0, 4, testing::MatchesRegex("Error in KOVA callback for command id [25]")},
      {"kovaScaledown_Run", 0, 4, testing::MatchesRegex("Error in KOVA callback for command id [14]")},
      {"kovaOF_Async", 0, 2, "Failed to process optical flow: 7 "},
      {"kovaScaledown_Async", 1, 3, "Failed to process frame next 4x downscale: 7"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.call);
    Rig rig;
    ASSERT_EQ(rig.Open(), 0);
    EXPECT_EQ(rig.CountCommands(0, true), 6u);  // there is nothing to reuse yet
    platform_fail(c.call, c.good_calls_before, 7);
    EXPECT_EQ(rig.CountCommands(1, true, 1), c.commands);
    EXPECT_THAT(TakeMessages(log_), ElementsAre(c.message));
    // Only resets the outputs, so that ExpectPan cannot be satisfied by records of an earlier run.
    rig.TakeOutputs();
    // Six again although reuse is asked for: a failed run leaves no downscaled frame that may be
    // relied on.
    EXPECT_EQ(rig.CountCommands(1, true), 6u);
    rig.ExpectPan();
  }
}

TEST_F(OpticalFlowTest, WaitsForItsCommandsAlsoWhenItGivesUp) {
  Rig rig;
  ASSERT_EQ(rig.Open(), 0);
  // The shifted address still lies inside the registered memory, but the lookup does not accept
  // it.
  rig.mbi[kFw].buf.address += 4096;
  std::promise<void> release;
  const std::shared_future<void> released = release.get_future();
  std::atomic<int> completions{0};
  // Holds back each completion, so the commands already submitted stay unfinished while Run finds
  // out that the output is missing.
  PlatformSink<PlatformKovaCompletion> hold([&](const PlatformKovaCompletion&) {
    released.wait();
    ++completions;
  });

  // The braces fix the order: the counter is read after Run has returned. Had Run not waited for
  // its two downscales, the count could be below 2.
  auto run = std::async(std::launch::async, [&] { return std::pair{rig.Run(0), completions.load()}; });
  while (!log_.Contains("Process: Failed to find mv_fw buffer \n")) std::this_thread::yield();
  release.set_value();
  EXPECT_THAT(run.get(), testing::Pair(1, 2));
}

TEST_F(OpticalFlowTest, WaitsAgainWhenAWaitFails) {
  Rig rig;
  ASSERT_EQ(rig.Open(), 0);
  const uint32_t waits_before = platform_calls("mosk_sem_down");
  // Five waits succeed and the sixth fails. It is repeated, which makes seven waits for six
  // commands, and the run still counts as a success.
  platform_fail("mosk_sem_down", 5, 7);
  EXPECT_EQ(rig.CountCommands(0, false), 6u);
  EXPECT_EQ(platform_calls("mosk_sem_down") - waits_before, 7u);
  EXPECT_EQ(TakeMessages(log_), Messages{"Failed to down semaphore, ret: 7"});
  rig.ExpectPan();
}

TEST_F(OpticalFlowTest, FailsOnAnOutputThatIsTooSmallForTheRecords) {
  Rig rig;
  const Buffer empty(4096, kUnwritten);
  // Registered with size 0, so the lookup finds the buffer and the error comes only when the main
  // flow, command 2, runs. The low-resolution session is not affected.
  ASSERT_EQ(rig.flow.RegisterBuf(SessionBufOf(empty.address(), 0)), 0);
  rig.mbi[kBw].buf = {3, empty.address(), 0};
  ASSERT_EQ(rig.Open(), 0);
  EXPECT_EQ(rig.CountCommands(0, false, 1), 6u);
  EXPECT_EQ(TakeMessages(log_), Messages{"Error in KOVA callback for command id 2"});
  EXPECT_THAT(Bytes(empty.begin(), empty.end()), Each(kUnwritten));
  rig.ExpectPan({kFwLowRes, kBwLowRes});
}

TEST_F(OpticalFlowTest, SubmitsNoFlowWithoutARegisteredOutput) {
  Rig rig(128, 128);
  ASSERT_EQ(rig.Open(), 0);
  rig.mbi[kBwLowRes].buf.address += 4096;
  // Everything but the low-resolution flow, whose output is looked up only after its two
  // downscales are submitted.
  EXPECT_EQ(rig.CountCommands(0, false, 1), 5u);
  EXPECT_EQ(TakeMessages(log_), Messages{"Failed to find mv_bw_low_res buffer "});
}

TEST_F(OpticalFlowTest, RefusesRunsThatDoNotMatchTheUsecase) {
  const std::string vectors = "Invalid motion vector parameters";
  const std::pair<void (*)(Rig&), Messages> cases[] = {
      {[](Rig& r) { r.out.mv_bw_low_res = nullptr; }, {"Received Null parameters"}},
      {[](Rig& r) { r.frames[1].image.fmt_desc.planes[1].stride += 128; },
       {"Mismatch in previous frame format descriptor with usecase format descriptor", "Invalid image parameters"}},
      {[](Rig& r) { r.frames[2].image.fmt_desc.fmt = IMAGE_FMT_NV21; },
       {"Mismatch in next frame format descriptor with usecase format descriptor", "Invalid image parameters"}},
      {[](Rig& r) { r.mbi[kBw].desc.width += 1; },
       {"Mismatch in backward MV descriptor with usecase descriptor", vectors}},
      {[](Rig& r) { r.mbi[kFwLowRes].desc.format = 3; },
       {"Mismatch in forward low-res MV descriptor with usecase descriptor", vectors}},
      {[](Rig& r) { r.frames[2].image.own_buf.addr += 4096; },
       {"Failed to find registered buffer corresponding to the given image", "Failed to translate next image"}},
  };
  for (const auto& [spoil, messages] : cases) {
    Rig rig(128, 128);
    ASSERT_EQ(rig.Open(), 0);
    // Spoils the run after a good Open. Run(1) takes frame 1 as the previous and frame 2 as the
    // next one, so the cases change those two.
    spoil(rig);
    // The checks come before the first submission, so no command has to be waited for.
    EXPECT_EQ(rig.CountCommands(1, false, 1), 0u);
    EXPECT_EQ(TakeMessages(log_), messages);
  }
}

TEST_F(OpticalFlowTest, ReusesNothingAcrossARefusedPair) {
  Rig rig(256, 192, 4);
  ASSERT_EQ(rig.Open(), 0);
  ASSERT_EQ(rig.Run(0), 0);
  // Refused for its missing outputs, so frame 2 is never downscaled.
  ASSERT_EQ(rig.flow.Process({true, &rig.frames[1].image, &rig.frames[2].image}, {}, {}), 1);
  // Frame 2 was the next frame of the latest call, but the engine still holds frame 1. Reusing
  // that would measure two steps of the pan, (16, -8), and ExpectPan would fail.
  ASSERT_EQ(rig.Run(2, true), 0);
  rig.ExpectPan();
}

TEST_F(OpticalFlowTest, RefusesUsecasesThatItCannotServe) {
  const Messages front = {"Invalid usecase parameters"};
  // What the engine itself refuses gets one more line than what the check in front of it refuses.
  const Messages engine = front + Messages{"Failed to open underlying usecase"};
  const std::pair<void (*)(Rig&), Messages> cases[] = {
      {[](Rig& r) { r.flow.FreeScratch(); }, {"Internal scratch must be allocated before opening a usecase"}},
      {[](Rig& r) { r.usecase.fmt_desc.fmt = IMAGE_FMT_P010; },
       Messages{"Failed to get image limits for given format"} + front},
      {[](Rig& r) { r.usecase.fmt_desc = EngineDescOf(IMAGE_FMT_NV12, 2304, 1304); },
       Messages{"Provided image format descriptor incompatible with the limits"} + front},
      {[](Rig& r) { r.usecase.mv_desc.format = 4; }, Messages{"Unsupported MV format"} + engine},
      {[](Rig& r) { r.usecase.mv_desc.height += 1; },
       Messages{"MBI resolution is not compatible with the image"} + engine},
      {[](Rig& r) { r.usecase.mv_desc.format = 3; }, Messages{"Unsupported low_res MV format"} + engine},
      {[](Rig& r) { r.usecase.mv_low_res_desc.width += 1; },
       Messages{"Low res MBI resolution is not compatible with the image"} + engine},
      {[](Rig& r) { r.flow.AllocScratch({.fmt_desc = r.usecase.fmt_desc}); },
       {"Session buffer doesn't exist", "Failed to init frame_ds4x image\n", "Failed to open underlying usecase"}},
      {[](Rig& r) { r.flow.AllocScratch({.fmt_desc = EngineDescOf(IMAGE_FMT_NV12, 128, 64), .low_res_en = true}); },
       {"Failed to init image", "Failed to init frame_ds2x_of_adj image\n", "Failed to open underlying usecase"}},
      {[](Rig&) { platform_fail("kovaInitOF", 1, 7); },
       {"Failed to init KOVA optical flow for low res", "Failed to open underlying usecase"}},
  };
  for (const auto& [spoil, messages] : cases) {
    Rig rig(128, 128, 0);
    // Runs before Open but after the constructor, so scratch memory for 128x128 exists unless the
    // case frees or replaces it.
    spoil(rig);
    EXPECT_NE(rig.Open(), 0);
    EXPECT_EQ(TakeMessages(log_), messages);
    // Matters most for the last case, where the main flow instance was created before the one for
    // low resolution failed.
    EXPECT_EQ(platform_kova_usage().instances, 0u);
  }
}

TEST_F(OpticalFlowTest, LeavesNoInstanceBehindWhenASessionDoesNotStart) {
  // 0 makes the first session fail to start, 1 the second, when the first is already running.
  for (const uint32_t sessions_started : {0, 1}) {
    Rig rig(128, 128);
    platform_fail("kovaStartSession", sessions_started, 7);
    EXPECT_EQ(rig.Open(), 1);
    EXPECT_EQ(rig.Open(), 0);
    // A downscaler and a flow instance for each of the two sessions.
    EXPECT_EQ(platform_kova_usage().instances, 4u);
    platform_fail("kovaStartSession", sessions_started, 7);
    EXPECT_EQ(rig.Open(), 1);  // and is destroyed like that
  }
}

TEST_F(OpticalFlowTest, LeavesNothingBehindWhenASessionWillNotStopAtFirst) {
  // The Rig is destroyed at the end of each pass, once with the first stop failing and once with
  // the second.
  for (const uint32_t sessions_stopped : {0, 1}) {
    Rig rig(128, 128);
    ASSERT_EQ(rig.Open(), 0);
    platform_fail("kovaStopSession", sessions_stopped, 7);  // for the destructor; the fixture looks at what is left
  }
}

TEST_F(OpticalFlowTest, SleepsWithBothSessionsOrWithNeither) {
  Rig rig(128, 128);
  ASSERT_EQ(rig.Open(), 0);
  // The first session stops and the second does not. The run that succeeds below shows that the
  // first was started again.
  platform_fail("kovaStopSession", 1, 7);
  EXPECT_EQ(rig.flow.EnterSleep(), 1);
  EXPECT_EQ(rig.Run(0), 0);
  EXPECT_EQ(rig.flow.EnterSleep(), 0);
  EXPECT_EQ(rig.Run(0), 1);
  // The same in the other direction: the first session starts, the second fails, and the first has
  // to be stopped again.
  platform_fail("kovaStartSession", 1, 7);
  EXPECT_EQ(rig.flow.ExitSleep(), 1);
  EXPECT_EQ(rig.CountCommands(0, false, 1), 1u);  // the main session refuses the very first
  EXPECT_EQ(rig.flow.ExitSleep(), 0);
  EXPECT_EQ(rig.Run(0), 0);
}

TEST_F(OpticalFlowTest, ChangesBuffersOnlyWhileClosed) {
  Rig rig(128, 128, 0);
  const uint32_t buffers = platform_kova_usage().buffers;
  // A buffer is registered with both sessions, so the second registration is the one that fails.
  platform_fail("kovaMemRegister", 1, 7);
  EXPECT_EQ(rig.flow.RegisterBuf(SessionBufOf(4096, 4096)), 1);
  EXPECT_EQ(platform_kova_usage().buffers, buffers + 1);  // the main session keeps it

  ASSERT_EQ(rig.Open(), 0);
  for (const int32_t status : {rig.flow.RegisterBuf(SessionBufOf(4096, 4096)), rig.flow.DeRegisterBufs(),
                               rig.flow.AllocScratch(rig.usecase), rig.flow.FreeScratch()}) {
    EXPECT_EQ(status, 1);
  }
  EXPECT_EQ(log_.Count("while usecase is active"), 4u);

  ASSERT_EQ(rig.flow.CloseUsecase() | rig.flow.DeRegisterBufs(), 0);
  // Three allocations succeed before the fourth fails. A count of 0 afterwards means that neither
  // those three nor the scratch memory of the constructor is left.
  platform_fail("kovaMemAlloc", 3, 7);
  EXPECT_EQ(rig.flow.AllocScratch(rig.usecase), 1);
  EXPECT_EQ(platform_kova_usage().buffers, 0u);
}

TEST_F(OpticalFlowTest, EndsItsRunAfterAFatalEventAndThenOnlyTearsDown) {
  Rig rig;
  ASSERT_EQ(rig.Open(), 0);
  {
    // Posts the fatal event while commands are still completing. The run in progress ends
    // normally, and the state is checked only when the next one starts.
    PlatformSink<PlatformKovaCompletion> during_the_run(
        [](const PlatformKovaCompletion&) { platform_kova_post_event(1, 0); });
    EXPECT_EQ(rig.Run(0), 0);
  }
  rig.ExpectPan();
  log_.Clear();
  EXPECT_EQ(rig.Run(1), 1);
  EXPECT_EQ(log_.Text(), "CheckSessionState: Received async fatal session event\nProcess: Invalid session state\n");
  EXPECT_EQ(rig.flow.CloseUsecase(), 0);
  EXPECT_EQ(platform_kova_usage().instances, 0u);
  EXPECT_EQ(rig.flow.RegisterBuf(SessionBufOf(4096, 4096)), 1);
  EXPECT_EQ(rig.flow.AllocScratch(rig.usecase), 1);
  EXPECT_EQ(rig.Open(), 1);
}

TEST_F(OpticalFlowTest, RefusesEverythingAfterAFailedInit) {
  // One good call lets the main session be created and the second one fail.
  for (const auto& [call, good_calls] : {std::pair{"kovaCreateSession", 1}, {"kovaOFQueryConfigIndices", 0}}) {
    OpticalFlow flow;
    platform_fail(call, good_calls, 7);
    // Evaluated from left to right, so Init comes first and everything after it, teardown
    // included, returns 1.
    for (const int32_t status :
         {flow.Init({}), flow.AllocScratch({}), flow.FreeScratch(), flow.RegisterBuf({}), flow.DeRegisterBufs(),
          flow.OpenUsecase({}), flow.Process({}, {}, {}), flow.CloseUsecase(), flow.EnterSleep(), flow.ExitSleep()}) {
      EXPECT_EQ(status, 1) << call;
    }
  }
}

TEST_F(OpticalFlowTest, WantsFewerScanlinesOfWholeLinearFrames) {
  // EngineDescOf rounds scanlines up to 32, a multiple of 8, so its frames satisfy this looser
  // limit too.
  EXPECT_EQ(OpticalFlow::GetImageLimits(IMAGE_FMT_NV21, false).second.scanline_align, 8u);
  EXPECT_THAT(OpticalFlow::GetImageLimits(IMAGE_FMT_NV12_Y, true),
              testing::Pair(0, testing::FieldsAre(128, 128, 2304, 2304, 2985984, 8, 8, 128, 32, 4096, 1)));
}

}  // namespace
}  // namespace test
