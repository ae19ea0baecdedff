// Fails each allocation of a short stream in turn: the call fails, leaves nothing behind, and can be made again.
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <functional>

#include "driver/vote/vote_mgr.h"
#include "failing_new.h"
#include "platform_test.h"
#include "support/hashes.h"
#include "support/memory_clip.h"
#include "zox/os/no_throw.h"

namespace test {
namespace {

// What the library holds of the platform.
std::array<uint32_t, 6> PlatformInUse() {
  const PlatformKovaUsage kova = platform_kova_usage();
  return {kova.sessions,           kova.instances,           kova.buffers,
          platform_jorv_engines(), platform_brel_sessions(), platform_vtcm_blocks_held()};
}

// Runs `call` with its first allocation failing, then its second, and so on until none is left to fail. `undo` takes
// back a call that could do without the allocation.
void FailEachAllocation(
    const char* name, const std::function<bool()>& call, const std::function<void()>& undo = [] {}) {
  const auto platform_before = PlatformInUse();
  // What a process makes only once stays, and moves the later allocations to the front. A leak would never stop doing
  // so.
  int times_grown = 0;
  for (int64_t good = 0;;) {
    const int64_t live_before = LiveAllocations();
    FailAllocationAfter(good);
    const bool succeeded = call();
    if (!StopFailing()) {
      ASSERT_TRUE(succeeded) << name;
      return;
    }
    if (succeeded) undo();
    const int64_t kept = LiveAllocations() - live_before;
    ASSERT_EQ(PlatformInUse(), platform_before) << name << ", allocation " << good;
    if (kept > 0) {
      ASSERT_LT(++times_grown, 20) << name << " leaks when allocation " << good << " fails";
    }
    good = kept > 0 ? std::max<int64_t>(good - kept, 0) : good + 1;
  }
}

class OutOfMemory : public testing::Test {
  const PlatformSink<PlatformLogLine> silence_{[](const PlatformLogLine&) {}};
};

TEST_F(OutOfMemory, InInitAndTheScratchCalls) {
  // The first init builds the vote table. By themselves, its hundreds of allocations need not each start every thread.
  const auto init_votes = [] { return zod::driver::synchronous::impl::VoteMgr().Init() == ZOX_OK; };
  FailEachAllocation(
      "vote table", [&] { return zox::NoThrow("Init", false, init_votes); },
      [] { ADD_FAILURE() << "an init without the table"; });

  ZodServiceContext* ctx = nullptr;
  const auto deinit = [&] { kolo_svc_deinit_zod(ctx); };
  ASSERT_NO_FATAL_FAILURE(FailEachAllocation(
      "init", [&] { return kolo_svc_init_zod(&ctx, 0) == KOLO_OK; }, deinit));

  uint32_t count = 0;
  ASSERT_NO_FATAL_FAILURE(FailEachAllocation("count", [&] {
    count = kolo_svc_get_scratch_bufs_req_zod(ctx, nullptr, 0);
    return count != 0;
  }));
  std::vector<uint32_t> sizes(count);
  FailEachAllocation("sizes", [&] {
    kolo_svc_get_scratch_bufs_len_zod(ctx, nullptr, 0, sizes.data(), count);
    return sizes[0] != 0;
  });

  const std::vector<host::PageBuffer> memory(sizes.begin(), sizes.end());
  std::vector<HostScratchBuf> bufs;
  for (const host::PageBuffer& buffer : memory) bufs.push_back({.address = buffer.data(), .size = buffer.size()});
  FailEachAllocation(
      "hand-over", [&] { return kolo_svc_set_scratch_bufs_zod(ctx, nullptr, 0, bufs.data(), count) == KOLO_OK; },
      [&] { kolo_svc_unset_scratch_bufs_zod(ctx); });

  FailAllocationAfter(0);
  kolo_svc_unset_scratch_bufs_zod(ctx);
  deinit();
  EXPECT_FALSE(StopFailing()) << "giving back needs no memory";
}

struct Usecase {
  const char* name;
  HostPipeline pipeline;
  HostPortDesc in;
  HostPortDesc out;
};

// Three frames, converted by calls that allocate nothing on this side.
class Stream {
 public:
  explicit Stream(const Usecase& usecase) : usecase_(usecase) {
    for (int time = 0; time < kInputs; ++time) {
      frames_.emplace_back(usecase.in, Draw(Pan(6, 2), time, usecase.in.width, usecase.in.height));
    }
    for (int i = 0; i < kOutputs + host::kMaxFramesPerCall; ++i) frames_.emplace_back(usecase.out);
    for (const PortFrame& frame : frames_) refs_.push_back(frame.ref());
  }

  // The sequential pipeline goes on after a failed call; the parallel one has to start anew.
  bool Convert(const host::Session& session) {
    ZodServiceContext* const ctx = session.context();
    if (kolo_svc_process_reset_zod(ctx) != KOLO_OK) return false;
    for (int given = 0, made = 0; made < kOutputs;) {
      HostBufReq req{};
      if (kolo_svc_get_inout_bufs_req_zod(ctx, &session.controls, 0, &req) != KOLO_OK) return false;
      const HostFrameGroup in = {.bufs = &refs_[given], .num_bufs = std::min<int>(req.num_in, kInputs - given)};
      HostFrameGroup out = {.bufs = &refs_[kInputs + made], .num_bufs = req.num_out};
      const auto process = [&] {
        return kolo_svc_process_zod(ctx, &session.controls, nullptr, nullptr, &in, &out, &req) == KOLO_OK;
      };
      if (!process()) {
        if (usecase_.pipeline == KOLO_PIPELINE_PARALLEL) return false;
        EXPECT_TRUE(process()) << "when repeated";
      }
      if (testing::Test::HasFailure()) return false;
      given += in.num_bufs;
      made += req.num_out_filled;
    }
    const uint32_t hash = HashAndClearOutputs();
    EXPECT_EQ(hash, last_hash_.value_or(hash)) << "other pictures than in the run before";
    last_hash_ = hash;
    return true;
  }

 private:
  static constexpr int kInputs = 3;
  static constexpr int kOutputs = 2 * kInputs - 1;

  uint32_t HashAndClearOutputs() const {
    uint32_t hash = 0;
    for (int i = kInputs; i < kInputs + kOutputs; ++i) {
      hash = hash * 31 + Fnv1a(refs_[i].address, 0, refs_[i].size, 1);
      std::memset(refs_[i].address, 0, refs_[i].size);
    }
    return hash;
  }

  const Usecase& usecase_;
  std::vector<PortFrame> frames_;  // the inputs, then the outputs
  std::vector<HostBufRef> refs_;
  std::optional<uint32_t> last_hash_;
};

class OutOfMemoryInUsecase : public OutOfMemory, public testing::WithParamInterface<Usecase> {};

TEST_P(OutOfMemoryInUsecase, InOpenLowPowerAndTheStream) {
  const Usecase& usecase = GetParam();
  host::Session session;
  session.AddParam(KOLO_KEY_PIPELINE, usecase.pipeline);
  session.AddParam(KOLO_KEY_FORCE_HALF_RES, usecase.out.width >= 512);
  if (usecase.in.width != usecase.out.width) session.AllowScaling();
  ASSERT_EQ(session.Start(), KOLO_OK);
  ZodServiceContext* const ctx = session.context();

  const auto open = [&] { return session.Open(usecase.in, usecase.out) == KOLO_OK; };
  ASSERT_NO_FATAL_FAILURE(FailEachAllocation("open", open, [&] { session.Close(); }));
  const auto lpm = [ctx](uint32_t enter) { return [=] { return kolo_svc_lpm_zod(ctx, enter) == KOLO_OK; }; };
  FailEachAllocation("entering low power", lpm(1), lpm(0));
  FailEachAllocation("leaving low power", lpm(0), lpm(1));
  Stream stream(usecase);
  FailEachAllocation("stream", [&] { return stream.Convert(session); });

  FailAllocationAfter(0);
  session.Close();
  EXPECT_FALSE(StopFailing()) << "closing needs no memory";
}

const HostPortDesc kSmall = host::Nv12Port(256, 160);
const HostPortDesc kCompressed = host::BrelPort(512, 320);
const Usecase kUsecases[] = {
    {"Sequential", KOLO_PIPELINE_SEQUENTIAL, kSmall, kSmall},
    {"Parallel", KOLO_PIPELINE_PARALLEL, kSmall, kSmall},
    {"CompressedAtHalfResolution", KOLO_PIPELINE_SEQUENTIAL, kCompressed, kCompressed},
    {"Scaling", KOLO_PIPELINE_SEQUENTIAL, host::BrelPort(256, 160), kCompressed},
};
INSTANTIATE_TEST_SUITE_P(, OutOfMemoryInUsecase, testing::ValuesIn(kUsecases),
                         [](const auto& info) { return info.param.name; });

}  // namespace
}  // namespace test
