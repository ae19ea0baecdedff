// The whole library through its exported functions, at 1920x1080 and from 30 to 60 frames/s.
#include <cstdlib>

#include "driver/vote/vote_mgr.h"
#include "host/session.h"
#include "support/memory_clip.h"
#include "timing.h"
#include "zox/log.h"

namespace {

constexpr int kWidth = 1920;
constexpr int kHeight = 1080;
constexpr int kPictures = 4;
// A call takes one input frame, so a call that lasts longer than these 33.3 ms can't keep up with
// the slowest input rate measured here.
constexpr double kInputPeriodMs = 1000.0 / 30;
const HostPortDesc kPort = host::Nv12Port(kWidth, kHeight);

// Ends the process at the first failure, without a message. std::exit does not unwind the stack,
// so sessions that are local to a benchmark are not destroyed on this path.
void Require(uint32_t status) {
  if (status != KOLO_OK) std::exit(EXIT_FAILURE);
}

test::MemoryClip EndlessClip(const test::Scene& scene, const HostPortDesc& in = kPort,
                             const HostPortDesc& out = kPort) {
  std::vector<test::Picture> pictures;
  // The pictures are drawn before any timing starts and at the size of the input port, which need
  // not be 1920x1080.
  for (int time = 0; time < kPictures; ++time) pictures.push_back(test::Draw(scene, time, in.width, in.height));
  test::MemoryClip clip(in, out, pictures);
  // The length is set apart from the four pictures, so that the number of calls a benchmark makes
  // does not depend on them.
  clip.length = SIZE_MAX;
  clip.keep_outputs = false;
  return clip;
}

// One call: one frame in, two out.
double MedianStepMs(host::Session& session, test::MemoryClip& clip) {
  // The session has to be started already. Callers use one session for several clips, and each
  // measurement opens it again here, outside the stopwatch.
  Require(session.Open(kPort));
  // One untimed call, then 60 timed ones; the result is element 30 of the sorted times.
  return bench::MedianMs([&] { Require(session.Step(clip)); }, 60);
}

// Both frames must have the layout of kPort. Rows are copied one by one, kPort.width bytes each,
// so the padding between width and stride is neither read nor written.
void CopyFrame(HostBufRef from, HostBufRef to) {
  const auto copy_rows = [&](size_t first, size_t count) {
    for (size_t at = first * kPort.stride; at < (first + count) * kPort.stride; at += kPort.stride) {
      std::memcpy(static_cast<uint8_t*>(to.address) + at, static_cast<const uint8_t*>(from.address) + at, kPort.width);
    }
  };
  copy_rows(0, kHeight);
  // The chroma starts after `scanlines` rows, which may be more than the 1080 visible ones. NV12
  // interleaves its two chroma components at half the height, so this makes 540 rows that are as
  // wide in bytes as the luma.
  copy_rows(kPort.scanlines, kHeight / 2);
}

// The least that a call can do when it only repeats: keep the input, and copy the one before to both outputs.
double BareCopiesMs(test::MemoryClip& clip) {
  test::PortFrame previous(kPort), next(kPort);
  return bench::MedianMs([&] {
    // The input goes to `next`, so that both outputs below still show the frame of the call
    // before. The clip must not run out, as what it hands over is used without a test.
    CopyFrame(*clip.TakeInput(), next.ref());
    CopyFrame(previous.ref(), *clip.TakeOutput());
    CopyFrame(previous.ref(), *clip.TakeOutput());
    // The frame just kept becomes the one that the next call repeats.
    std::swap(previous, next);
  });
}

// At 10 ms a call the first line shows 0.300 x input period and the second 3.3 x real time: the
// same ratio, turned over.
void ReportAgainstRealTime(const char* name, double ms) {
  bench::Report(name, ms, {{"input period", kInputPeriodMs}});
  std::printf("  = %.1f x real time\n", kInputPeriodMs / ms);
}

void BenchConversion(host::Session& session, const char* name, test::MemoryClip& clip) {
  ReportAgainstRealTime(name, MedianStepMs(session, clip));
}

// For a session that is set up, but not started.
void BenchPorts(const char* name, host::Session& session, const test::Scene& scene, const HostPortDesc& in,
                const HostPortDesc& out) {
  test::MemoryClip clip = EndlessClip(scene, in, out);
  // Parameters and scaling are fixed by the caller before this point, and the ports are given to
  // Open after it. Both stay outside the stopwatch.
  Require(session.Start());
  Require(session.Open(in, out));
  ReportAgainstRealTime(name, bench::MedianMs([&] { Require(session.Step(clip)); }, 60));
}

// As the host program converts frames of this size: extended to whole blocks, with the motion at half size.
void BenchHalfSizeMotion(const char* name, const test::Scene& scene) {
  // 1080 is no multiple of 16, and 1088 is the next one. The clip takes its size from this port,
  // so its pictures are drawn with 1088 rows although the scene is made for 1080.
  const HostPortDesc port = host::Nv12Port(kWidth, 1088);
  host::Session session;
  // Has to come before BenchPorts, which starts the session.
  session.AddParam(KOLO_KEY_FORCE_HALF_RES, 1);
  BenchPorts(name, session, scene, port, port);
}

void BenchScaling() {
  const HostPortDesc in = host::BrelPort(1280, 720), out = host::BrelPort(2560, 1440);
  host::Session session;
  session.AllowScaling();
  // The scene has the input's size, because the clip draws input pictures. The output has twice
  // the width and height, so four times the samples.
  BenchPorts("process call, 1280x720 to 2560x1440", session, test::Disc(in.width, in.height), in, out);
}

// The table is built once for each process; every input frame makes one update.
void BenchVotes(double bypassed_call_ms) {
  using namespace zod::driver::synchronous::impl;
  bench::Report("building the vote table", bench::BestMs([] { CreateVoteMapEkto(); }),
                {{"input period", kInputPeriodMs}});

  const zod_driver_usecase_params_t usecase = {
      .in_fmt = IMAGE_FMT_NV12, .in_width = kWidth, .in_height = kHeight, .out_width = kWidth, .out_height = kHeight};
  DriverModules modules;  // none: a steady stream makes no requests
  VoteMgr votes;
  Require(votes.Init());
  Require(votes.SetUsecaseVote({.fint_supported = 1}, usecase, {}, modules));
  // The yardstick below is multiplied by 1000 as well, so the ratio is still that of one update to
  // one bypassed call.
  const double thousand_ms = bench::BestMs([&] {
    for (int i = 0; i < 1000; ++i) Require(votes.UpdateUsecaseVote({.interp_rate = 1}));
  });
  bench::Report("1000 x vote update at steady rates", thousand_ms, {{"1000 bypassed calls", 1000 * bypassed_call_ms}});
}

// Returns the time of one call. The vote lookup logs that it has no entry for a bypass, and takes the normal one.
double BenchBypass(host::Session& session, test::MemoryClip& clip) {
  // The level stays at bypass after the return, so the requirement query that main times next is
  // asked with it.
  session.controls.level = KOLO_LEVEL_BYPASS;
  const double ms = MedianStepMs(session, clip);
  const double bare_ms = BareCopiesMs(clip);
  bench::Report("process call, interpolation bypassed", ms, {{"bare copies", bare_ms}});
  // With 0.5 ms a call and 0.4 ms for the bare copies this prints 2000 inputs/s and 80 %.
  std::printf("  = %.0f inputs/s, %.0f %% of the bare copies' speed\n", 1000 / ms, 100 * bare_ms / ms);
  return ms;
}

void BenchRequirementQuery(const host::Session& session) {
  HostBufReq req;
  bench::Report("1000 x kolo_svc_get_inout_bufs_req_zod", bench::BestMs([&] {
                  // A thousand queries make one run, so the milliseconds in the result line read
                  // as microseconds for one query.
                  for (int i = 0; i < 1000; ++i) {
                    Require(kolo_svc_get_inout_bufs_req_zod(session.context(), &session.controls, 0, &req));
                  }
                }));
}

void BenchOpenAndClose(host::Session& session) {
  const auto open_and_close = [&] {
    Require(session.Open(kPort));
    Require(session.Close());
  };
  // In main the session is still open from the bypass benchmark. The untimed first call meets that
  // state, and the ten timed ones each begin with a closed session. It is left closed.
  bench::Report("open and close", bench::BestMs(open_and_close, 10));
}

// Sets the pipeline and the controls before the session starts, and leaves it open, ready for Step
// or Run.
void Start(host::Session& session, HostPipeline pipeline, const HostDynCtrls& controls) {
  session.AddParam(KOLO_KEY_PIPELINE, pipeline);
  session.controls = controls;
  Require(session.Start());
  Require(session.Open(kPort));
}

// Times a call of one open session against that of another.
void CompareCalls(const char* name, host::Session& session, const char* other_name, host::Session& other,
                  test::MemoryClip& clip) {
  // Each turn makes 12 calls of one session, one of them untimed. With a common position the other
  // session would find its input 12 frames further on at its next turn.
  size_t positions[2] = {};  // each has its own place in the clip
  const auto step = [&](host::Session& stepping, size_t& position) {
    clip.position = position;
    Require(stepping.Step(clip));
    position = clip.position;
  };
  // Nine turns of 11 timed calls each; the result is the median of the nine medians.
  const auto [ms, other_ms] =
      bench::MediansInTurnsMs([&] { step(session, positions[0]); }, [&] { step(other, positions[1]); }, 9, 11);
  bench::Report(name, ms, {{other_name, other_ms}});
}

void BenchFallbacks(const char* name, host::Fallbacks choice, test::MemoryClip& clip) {
  host::Session with, without;
  with.fallbacks = choice;
  without.fallbacks = host::Fallbacks::kNone;
  // Passing the session's own controls leaves them as they are, so the two sessions differ in
  // their fallbacks alone. Those are chosen before the start.
  for (host::Session* session : {&with, &without}) Start(*session, KOLO_PIPELINE_SEQUENTIAL, session->controls);
  CompareCalls(name, with, "none", without, clip);
}

void BenchParallelCall(const char* name, test::MemoryClip& clip, const HostDynCtrls& controls) {
  host::Session parallel, sequential;
  Start(parallel, KOLO_PIPELINE_PARALLEL, controls);
  Start(sequential, KOLO_PIPELINE_SEQUENTIAL, controls);
  CompareCalls(name, parallel, "sequential", sequential, clip);
}

// From the session's start to its end: the parallel pipeline has more threads to start and more memory to touch.
void BenchParallelStream(test::MemoryClip& clip, const HostDynCtrls& controls) {
  const auto convert = [&](HostPipeline pipeline) {
    // The session is made and destroyed inside the timed work, so that starting and ending its
    // threads counts.
    host::Session session;
    Start(session, pipeline, controls);
    clip.position = 0;
    // The clip belongs to the caller and keeps this limit of 60 frames, so a benchmark that needs
    // it endless has to run earlier.
    clip.length = 60;
    Require(session.Run(clip));
  };
  // Three turns of one timed stream, each after an untimed one: six streams for either pipeline.
  const auto [parallel_ms, sequential_ms] = bench::MediansInTurnsMs([&] { convert(KOLO_PIPELINE_PARALLEL); },
                                                                    [&] { convert(KOLO_PIPELINE_SEQUENTIAL); }, 3, 1);
  bench::Report("parallel pipeline, whole stream of 60 frames", parallel_ms, {{"sequential", sequential_ms}});
}

}  // namespace

int main() {
  kolo_svc_set_logflag_zod(ZOX_LOG_ERROR);
  host::Session session;
  Require(session.Start());

  test::MemoryClip disc = EndlessClip(test::Disc(kWidth, kHeight));
  test::MemoryClip zoom = EndlessClip(test::ZoomAndTurn(kWidth, kHeight));
  BenchConversion(session, "process call, disc over a moving ground", disc);
  BenchConversion(session, "process call, zoom and turn", zoom);
  BenchHalfSizeMotion("motion at half size, disc", test::Disc(kWidth, kHeight));
  BenchHalfSizeMotion("motion at half size, zoom and turn", test::ZoomAndTurn(kWidth, kHeight));
  BenchFallbacks("process call, fallbacks at cuts", host::Fallbacks::kCuts, disc);
  BenchFallbacks("process call, all fallbacks", host::Fallbacks::kAll, disc);
  // The time of a bypassed call is the yardstick for the vote updates, so this has to run first.
  const double bypassed_call_ms = BenchBypass(session, disc);
  BenchVotes(bypassed_call_ms);
  BenchRequirementQuery(session);
  BenchOpenAndClose(session);
  BenchScaling();

  const HostDynCtrls controls = host::ControlsFor(30, 60);
  HostDynCtrls bypass = controls;
  bypass.level = KOLO_LEVEL_BYPASS;
  BenchParallelCall("parallel pipeline, disc over a moving ground", disc, controls);
  BenchParallelCall("parallel pipeline, zoom and turn", zoom, controls);
  BenchParallelCall("parallel pipeline, interpolation bypassed", disc, bypass);
  BenchParallelStream(disc, controls);
}
