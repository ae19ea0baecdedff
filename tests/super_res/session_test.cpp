// A session's life cycle: its scratch, what it says that it takes, open and close.
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <optional>

#include "mosk.h"
#include "platform_test.h"
#include "super_res.h"
#include "support/buffers.h"
#include "support/fake_networks.h"
#include "support/log_capture.h"
#include "support/super_res_session.h"
#include "zox/image.h"

namespace test {
namespace {

// Turns a record into 32-bit words, so that one comparison covers all its fields and a failure
// prints them. Floats are compared by their bits. The size of the record has to be a multiple of
// four, because the array's length is rounded down while the copy takes the whole record.
template <typename Record>
auto Words(const Record& record) {
  std::array<uint32_t, sizeof(Record) / 4> words;
  std::memcpy(words.data(), &record, sizeof(record));
  return words;
}

struct Session : testing::Test {
  // Members are initialized in the order of their declaration, so this dummy has to stay above
  // `libs`. The comma expression runs the reset and then yields the 0 that is stored.
  const int reset_ = (platform_reset(), 0);  // before the libraries are served
  FakeNetworks libs;
  LogCapture log;
};

// The fill of 0xFF shows that init does not count on zeroed memory. The second term still finds a
// state to refuse, since the buffer outlives the session.
TEST_F(Session, LivesInDirtyMemoryOfTheCaller) {
  const Buffer memory(super_res_get_ctx_size(), 0xFF);
  super_res_ctx_impl* session = nullptr;
  ASSERT_EQ(super_res_init(&session, 0, memory.data()), ZOX_OK);
  EXPECT_EQ(static_cast<void*>(session), memory.data());
  super_res_reset(session);
  EXPECT_EQ(super_res_term(session), ZOX_OK);
  EXPECT_EQ(super_res_term(session), ZOX_WRONG_STATE);
}

TEST_F(Session, DoesNotStartWithoutTheRuntime) {
  libs.runtime.symbols.clear();
  // Any address that is not null will do. It is only there to show that a failed init overwrites
  // the pointer with null.
  auto* session = reinterpret_cast<super_res_ctx_impl*>(&log);
  EXPECT_EQ(super_res_init(&session, 0, nullptr), ZOX_FAILED);
  EXPECT_EQ(session, nullptr);
  EXPECT_TRUE(log.Contains("Failed to load neml lib libKoloZodNemlZelt.so, dlerror(): no such library\n"));
}

// The caller passes the length of its array, and fewer than three entries are refused. The refused
// calls must leave the sizes as they were, which the comparison with zeros checks.
TEST_F(Session, AsksForScratchByTheNumberOfVectorContexts) {
  SuperResSession session;
  std::array<uint32_t, 3> sizes = {};
  EXPECT_EQ(super_res_get_scratch_req(session, sizes.data(), 2), ZOX_FAILED);
  EXPECT_EQ(super_res_get_scratch_req(nullptr, sizes.data(), 3), ZOX_FAILED);
  EXPECT_EQ(super_res_get_scratch_req(session, nullptr, 3), ZOX_NULL_ARG);
  EXPECT_EQ(sizes, (std::array<uint32_t, 3>{}));
  // Only the first size depends on the contexts: 131741952 - 131079424 = 662528 for four more of
  // them, so 165632 bytes each.
  for (const auto& [contexts, first] : {std::pair{8, 131741952u}, {4, 131079424u}}) {
    // The number of contexts is expected from bit 8 upwards of the result, so this call feeds in a
    // chosen result and not a failure.
    platform_fail("mosk_sebu_get_units", 0, contexts << 8);
    ASSERT_EQ(super_res_get_scratch_req(session, sizes.data(), 3), ZOX_OK);
    EXPECT_EQ(sizes, (std::array<uint32_t, 3>{first, 129875976, 8192}));
  }
}

TEST_F(Session, RefusesBadScratchAndThenTakesGood) {
  using Scratch = SuperResSession::Scratch;
  // Each case spoils one thing. What counts is the room behind the offset: offset 1 leaves 8191 of
  // 8192 bytes, and offset 8193, beyond the end, has to give 0 and not wrap around to a huge size.
  const struct {
    void (*spoil)(Scratch&);
    const char* text;
  } cases[] = {
      {[](Scratch& s) { --s[1].size; },
       "Incorrect buffer 1 in scratch group, expecting size at least: 129875976, got: 129875975\n"},
      {[](Scratch& s) { s[2].offset = 1; },
       "Incorrect buffer 2 in scratch group, expecting size at least: 8192, got: 8191\n"},
      {[](Scratch& s) { s[2].offset = 8193; },
       "Incorrect buffer 2 in scratch group, expecting size at least: 8192, got: 0\n"},
      {[](Scratch& s) { s[2].fd = 9999, s[2].addr = 0; }, "Unable to map scratch group"},
  };
  SuperResSession session;
  for (const auto& c : cases) {
    // A fresh copy for each case, so that the damage of one does not reach the next.
    Scratch scratch = session.scratch();
    c.spoil(scratch);
    EXPECT_EQ(session.SetScratch(scratch), ZOX_INVALID_SCRATCH);
    EXPECT_TRUE(log.Contains(std::string("super_res_set_scratch_common: ") + c.text)) << log.Text();
  }
  // Good scratch is refused as well while the library reports version 6. The version has to go
  // back to 5 before the calls below can succeed.
  libs.api_version = 6;
  EXPECT_EQ(session.SetScratch(), ZOX_FAILED);
  libs.api_version = 5;

  // The empty entry in front moves the three scratch buffers to the indices 1 to 3. The last
  // argument of the calls below is the index of the first one.
  buf_desc_t bufs[] = {{}, session.scratch()[0], session.scratch()[1], session.scratch()[2]};
  const buf_desc_grp_t group = {bufs, 4};
  EXPECT_EQ(super_res_set_scratch_from_buf_desc_grp(session, &group, 2), ZOX_INVALID_SCRATCH);
  // In 32 bits UINT32_MAX + 3 wraps around to 2, which would pass a simple comparison with the
  // group's 4 entries.
  EXPECT_EQ(super_res_set_scratch_from_buf_desc_grp(session, &group, UINT32_MAX), ZOX_INVALID_SCRATCH);
  ASSERT_EQ(super_res_set_scratch_from_buf_desc_grp(session, &group, 1), ZOX_OK);
  EXPECT_EQ(session.UnsetScratch(), ZOX_OK);
}

TEST_F(Session, SessionsShareTheTwoLibraries) {
  // An optional lets the test end each session at a moment of its choice, with reset().
  std::optional<SuperResSession> first(std::in_place), second(std::in_place);
  ASSERT_EQ(first->SetScratch(), ZOX_OK);
  ASSERT_EQ(second->SetScratch(), ZOX_OK);
  // Two sessions, but one open of each library. The networks stay open until the last session
  // gives up its scratch, the runtime until the last session is gone.
  EXPECT_TRUE(libs.runtime.opens == 1 && libs.networks.opens == 1 && libs.contexts == 3);
  ASSERT_EQ(first->UnsetScratch(), ZOX_OK);
  EXPECT_TRUE(libs.networks.IsOpen());
  ASSERT_EQ(second->UnsetScratch(), ZOX_OK);
  EXPECT_TRUE(!libs.networks.IsOpen() && libs.contexts == 0);
  first.reset();
  EXPECT_TRUE(libs.runtime.IsOpen());
  second.reset();
  EXPECT_FALSE(libs.runtime.IsOpen());
}

// Walks through the states in order: without scratch, with scratch, open. In each one the calls
// that belong to another state must return ZOX_WRONG_STATE and change nothing that the next step
// needs.
TEST_F(Session, EachStateTakesItsOwnCalls) {
  SuperResSession session;
  const super_res_open_params_t params = Doubling(IMAGE_FMT_NV12, IMAGE_FMT_NV12);
  image_t image{};
  const auto refuses = [](std::initializer_list<int> statuses) {
    for (const int status : statuses) EXPECT_EQ(status, ZOX_WRONG_STATE);
  };
  // The calls in the braces run from left to right. Open is called directly here, because
  // session.Open also works on a session that was given no scratch, as later tests show.
  refuses({session.UnsetScratch(), super_res_open(session, &params), session.Close()});
  ASSERT_EQ(session.SetScratch(), ZOX_OK);
  // The null arguments of super_res_process do no harm: the state is checked first, so the answer
  // is ZOX_WRONG_STATE.
  refuses({super_res_term(session), session.SetScratch(), session.Close(),
           super_res_process(session, nullptr, nullptr, 0), super_res_enter_lpm(session), super_res_exit_lpm(session),
           super_res_decode_image(session, &image, &image)});
  ASSERT_EQ(session.Open(params), ZOX_OK);
  refuses({super_res_term(session), session.SetScratch(), session.UnsetScratch(), session.Open(params)});
}

// The sizes are rounded up so that the scale holds exactly. At 1.5 a width of 1366 becomes 1368
// and the output 2052; at 3 a width of 853 becomes 854 and the output 2562. When the input grows,
// the first word is 1 and the size that was asked for goes into the active frame; otherwise that
// word is 0 and the active frame stays untouched.
TEST_F(Session, AlignsOpenParamsToTheGranuleOfTheScale) {
  const struct {
    uint32_t in[2], out[2];
    std::array<uint32_t, 11> expected;  // 9 is what the record held before
  } cases[] = {
      {{1920, 1080}, {2880, 1620}, {0, 9, 9, 9, 1, 1920, 1080, 7, 2880, 1620, 9}},
      {{1366, 768}, {2050, 1152}, {1, 1, 1366, 768, 1, 1368, 768, 7, 2052, 1152, 9}},
      {{854, 480}, {1282, 720}, {1, 1, 854, 480, 1, 856, 480, 7, 1284, 720, 9}},
      {{853, 480}, {2560, 1440}, {1, 1, 853, 480, 1, 854, 480, 7, 2562, 1440, 9}},
      {{1280, 720}, {2000, 1000}, {9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9}},
  };
  for (const auto& c : cases) {
    const super_res_frame_desc_t in = {IMAGE_FMT_NV12, c.in[0], c.in[1]},
                                 out = {IMAGE_FMT_NV12_BREL, c.out[0], c.out[1]};
    // The record is filled with nines beforehand, so that every word the call leaves alone can be
    // told from one that it writes.
    const super_res_frame_desc_t nines = {IMAGE_FMT_NV21_BREL, 9, 9};
    super_res_open_params_t params = {9, nines, nines, nines, 9};
    // A leading 9 marks the case that is refused: 2000 / 1280 and 1000 / 720 are different scales.
    // Nothing is written then.
    EXPECT_EQ(super_res_get_aligned_open_params(&in, &out, &params), c.expected[0] == 9 ? ZOX_FAILED : ZOX_OK);
    EXPECT_EQ(Words(params), c.expected);
  }
  EXPECT_EQ(log.Text(), "super_res_get_aligned_open_params: Invalid scale factor\n");
}

TEST_F(Session, NamesItsFormatsAndTheirLimits) {
  SuperResSession session;
  std::vector<uint32_t> inputs, outputs;
  // Goes through plain numbers and not the named formats, so that a value without support that
  // slips through is noticed, too.
  for (uint32_t fmt = 0; fmt < 300; ++fmt) {
    if (super_res_query_in_fmt_supported(session, image_fmt_t{fmt})) inputs.push_back(fmt);
    if (super_res_query_out_fmt_supported(session, image_fmt_t{fmt})) outputs.push_back(fmt);
  }
  EXPECT_EQ(inputs, (std::vector<uint32_t>{1, 4, 7, 9, 17, 20, 22}));
  EXPECT_EQ(outputs, inputs);

  using Limits = std::array<uint32_t, 8>;
  super_res_limits_t limits;
  super_res_get_in_limits(session, IMAGE_FMT_NV12, &limits);
  EXPECT_EQ(Words(limits), (Limits{0, 0, 2560, 2560, 1, 1, 1, 1}));
  super_res_get_in_limits(session, IMAGE_FMT_NV12_BREL, &limits);
  EXPECT_EQ(Words(limits), (Limits{0, 0, 2560, 2560, 1, 1, 4096, 32}));
  super_res_get_out_limits(session, IMAGE_FMT_TP10_BREL, &limits);
  EXPECT_EQ(Words(limits), (Limits{0, 0, 3840, 3840, 1, 1, 4096, 96}));
  // This format is not in the list above, and its limits say so with a greatest width of 0.
  super_res_get_out_limits(session, IMAGE_FMT_RGB888, &limits);
  EXPECT_EQ(limits.max_width, 0u);
}

TEST_F(Session, KeepsItsControlsWithinTheirLimits) {
  SuperResSession session;
  super_res_ctrls_limits_t limits;
  ASSERT_EQ(super_res_ctrls_get_limits(session, &limits), ZOX_OK);
  EXPECT_EQ(Words(limits), Words(super_res_ctrls_limits_t{0, 3, 0, 2, -1, 1}));

  // The steps build on each other, as each starts from the controls that the one before left in
  // force. In the first, 4 is above the limit of 3 and the defaults stay. In the last, the gain of
  // 3 is above 2, yet the leading 2 has already been taken while the other three keep their old
  // values.
  const struct {
    super_res_ctrls_t wanted;
    int status;
    super_res_ctrls_t in_force;
  } steps[] = {
      {{4, 0.5, 0, 0}, ZOX_FAILED, {0, 1, -1, 1}},
      {{3, 0.5, -0.25, 0.75}, ZOX_OK, {3, 0.5, -0.25, 0.75}},
      {{2, 3, 0, 0}, ZOX_FAILED, {2, 0.5, -0.25, 0.75}},
  };
  super_res_ctrls_t ctrls;
  for (const auto& step : steps) {
    EXPECT_EQ(super_res_set_ctrls(session, &step.wanted), step.status);
    ASSERT_EQ(super_res_get_ctrls(session, &ctrls), ZOX_OK);
    EXPECT_EQ(Words(ctrls), Words(step.in_force));
  }
  // The defaults are still the initial values after the controls have changed.
  ASSERT_EQ(super_res_get_default_ctrls(session, &ctrls), ZOX_OK);
  EXPECT_EQ(Words(ctrls), Words(steps[0].in_force));
}

TEST_F(Session, RefusesUseCasesThatItCannotRun) {
  constexpr image_fmt_t kNv12 = IMAGE_FMT_NV12, kP010 = IMAGE_FMT_P010;
  constexpr super_res_frame_desc_t kIn = {kNv12, 64, 32}, kOut = {kNv12, 128, 64};
  // Fields that a case does not name are zero, so those cases have no active frame. Support also
  // depends on the pair: output format 22 is in the list of supported ones, but is refused for
  // this input. Scales must be exact, too: 62 * 1.5 is 93 and not 94.
  const struct {
    super_res_open_params_t params;
    int status;
    const char* text;
  } cases[] = {
      {Doubling(IMAGE_FMT_NV12_Y, kNv12), 5, "input format: 2"},
      {Doubling(kNv12, IMAGE_FMT_RGB888), 5, "output format: 14"},
      {Doubling(IMAGE_FMT_P010_BREL, IMAGE_FMT_TP10_BREL), 5, "output format: 22"},
      {{1, {IMAGE_FMT_NULL, 64, 32}, kIn, kOut}, 5, "input active format: 0"},
      {{.in = {kNv12, 2562, 32}, .out = {kNv12, 2562, 32}}, 6, "input resolution: 2562x32"},
      {{1, {kNv12, 64, 33}, kIn, kOut}, 6, "input active resolution: 64 x33"},
      {{1, {kNv12, 0, 32}, kIn, kOut}, 6, "input active resolution: 0 x32"},
      {{1, {kNv12, -5u, 32}, kIn, kOut}, 6, "input active resolution: -5 x32"},
      {{.in = {kNv12, 2048, 32}, .out = {kNv12, 4096, 64}}, 6, "output resolution: 4096x64"},
      {{.in = {IMAGE_FMT_NV12_BREL, 64, 14}, .out = {kNv12, 128, 28}}, 6, "input resolution: 64x14"},
      {{.in = {kNv12, 144, 4}, .out = {IMAGE_FMT_NV12_BREL, 288, 8}}, 6, "output resolution: 288x8"},
      {Doubling(kNv12, IMAGE_FMT_NV21), 6, "input/output resolution pair: 64x32 to 128x64"},
      {{.in = kIn, .out = {kNv12, 128, 96}}, 6, "input/output resolution pair: 64x32 to 128x96"},
      {{.in = {kNv12, 0, 32}, .out = {kNv12, 0, 64}}, 6, "input/output resolution pair: 0x32 to 0x64"},
      {{.in = {kNv12, 64, 0}, .out = {kNv12, 128, 0}}, 6, "input/output resolution pair: 64x0 to 128x0"},
      {{.in = {kNv12, 62, 32}, .out = {kNv12, 94, 48}}, 6, "input/output resolution pair: 62x32 to 94x48"},
      {{.in = {kP010, 64, 32}, .out = {kP010, 96, 48}}, 6, "input/output resolution pair: 64x32 to 96x48"},
      {{.in = {kNv12, 130, 32}, .out = {kNv12, 260, 64}}, 6, "input/output resolution pair: 130x32 to 260x64"},
  };
  SuperResSession session;
  // With scratch in place, Open can only be refused for its parameters and not for the state.
  ASSERT_EQ(session.SetScratch(), ZOX_OK);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    log.Clear();
    EXPECT_EQ(super_res_query_open_params_supported(session, &c.params), 0u);
    EXPECT_EQ(session.Open(c.params), c.status);
    // The line may appear only once for the query and the open together, so the log is cleared
    // before each case.
    EXPECT_EQ(log.Count(std::string("verify_open_params: Unsupported ") + c.text + "\n"), 1u) << log.Text();
  }
  // All refusals come before the first thread is started.
  EXPECT_EQ(platform_calls("mosk_thread_create"), 0u);
  const super_res_open_params_t good = {.in = kIn, .out = kOut};
  EXPECT_EQ(super_res_query_open_params_supported(session, &good), 1u);
}

TEST_F(Session, OpensWorkersThreeThreadsAndTheDmaEngine) {
  std::vector<int> priorities;
  std::vector<uint32_t> dma_widths;
  // The sinks are declared before the session, so they are still there when it is destroyed.
  PlatformSink<mosk_thread_attr_t> threads(
      [&](const mosk_thread_attr_t& attr) { priorities.push_back(attr.priority); });
  PlatformSink<PlatformBrelOpen> opens([&](const PlatformBrelOpen& open) { dma_widths.push_back(open.width); });
  SuperResSession session;
  ASSERT_EQ(session.Open(Doubling(IMAGE_FMT_NV12, IMAGE_FMT_NV12)), ZOX_OK);
  // One thread for each vector context and three more, of which the last to start has a priority
  // 10 higher.
  std::vector<int> expected(sebu_contexts() + 3, MOSK_THREAD_PRIORITY_DEFAULT);
  expected.back() += 10;
  EXPECT_EQ(priorities, expected);

  // Each round first closes the session that was open before. The first open, with linear formats
  // on both sides, adds no width, so two are expected in the end.
  for (const uint32_t shared : {0, 1}) {
    ASSERT_EQ(session.Close(), ZOX_OK);
    super_res_open_params_t params = Doubling(IMAGE_FMT_NV12_BREL, IMAGE_FMT_NV12);
    params.shared_dma = shared;
    ASSERT_EQ(session.Open(params), ZOX_OK);
  }
  ASSERT_EQ(dma_widths.size(), 2u);
  EXPECT_EQ(dma_widths[0], 3840u);
  EXPECT_GE(dma_widths[1], 4096u) << "the shared session is opened for its worst case";
}

TEST_F(Session, AFailedOpenGivesBackAllThatItTook) {
  const super_res_open_params_t params = Doubling(IMAGE_FMT_NV12_BREL, IMAGE_FMT_NV12);
  const uint32_t workers = sebu_contexts();
  // `good_calls` is how many calls succeed before the one that gets `result`. The cases follow the
  // order of opening: after the workers and the DMA engine come the algorithm, decode and encode
  // threads, so `workers + 1` good calls let the decode thread fail.
  const struct {
    const char* call;
    uint32_t good_calls;
    int32_t result;
    const char* text;
  } cases[] = {
      {"mosk_sebu_get_units", 0, 0, "super_res_algo_open_main: Unable to run using any available threads\n"},
      {"mosk_sebu_get_units", 0, 9 << 8, "Number of threads 9 requested exceeds the max allowed 8.\n"},
      {"mosk_thread_create", workers - 1, -1, "super_res_open: Failed to open algo context, ret: 1\n"},
      {"vpDmaApp3_open", 0, 1, "super_res_open: Failed to open dma context, ret: 1\n"},
      {"mosk_thread_create", workers, -1, "super_res_open: Failed to initialize algo thread, ret: 1\n"},
      {"mosk_thread_create", workers + 1, -1, "super_res_open: Failed to initialize dma decode thread, ret: 1\n"},
      {"mosk_thread_create", workers + 2, -1, "super_res_open: Failed to initialize dma encode thread, ret: 1\n"},
  };
  // Counts over all cases and is never set back. Each comparison with the joins below therefore
  // covers the threads of the earlier cases as well.
  int started = 0;
  PlatformSink<mosk_thread_attr_t> threads([&](const mosk_thread_attr_t&) { ++started; });
  SuperResSession session;
  ASSERT_EQ(session.SetScratch(), ZOX_OK);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    log.Clear();
    platform_fail(c.call, c.good_calls, c.result);
    EXPECT_EQ(session.Open(params), ZOX_FAILED);
    EXPECT_TRUE(log.Contains(c.text)) << log.Text();
    EXPECT_EQ(platform_calls("mosk_thread_join"), started);
    EXPECT_EQ(platform_brel_sessions(), 0u);
  }
  // After all these failures the same session still opens, so none of them left it in a wrong
  // state.
  EXPECT_EQ(session.Open(params), ZOX_OK);
}

}  // namespace
}  // namespace test
