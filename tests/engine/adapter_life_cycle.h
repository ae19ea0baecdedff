// The states of the FINT and the MVR adapter: one suite, instantiated for each with a rig that has
//
//   adapter                           not yet initialised
//   Process(mode)                     a valid request
//   ClearOutput(), HasOutput()        whether a run has written its results
//   kName, kLibrary, kWaitName        "Mvr", "Jorvmvr", "Wait()"
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/jorv/adapter.h"
#include "engine/observers.h"
#include "support/allocation_count.h"
#include "support/buffers.h"

namespace test {

template <class Rig>
class AdapterLifeCycle : public testing::Test {
 protected:
  static constexpr auto kAsync = zod::hw::ProcMode::kAsync;
  static constexpr auto kSync = zod::hw::ProcMode::kSync;

  void SetUp() override { platform_reset(); }

  // Hands over the first half of the buffer. The other half leaves room for a test that passes a
  // shifted start address.
  int32_t Acquire() { return adapter_.Acquire({config_.address(), 4096}); }
  void InitAndAcquire() {
    ASSERT_EQ(adapter_.Init(), 0);
    ASSERT_EQ(Acquire(), 0);
  }
  // Builds the library's function name, for example nJorvmvrWrapper_Wait, by which the fake
  // platform counts calls or makes them fail.
  static std::string Call(const char* name) { return std::string("n") + Rig::kLibrary + "Wrapper_" + name; }
  static std::string Engine() { return std::string(Rig::kName) + " engine"; }

  Buffer config_{8192};
  LogCapture log_;
  // Must come before the reference below, which binds to a member of it. Being declared after the
  // configuration buffer and the log, it is also destroyed before them.
  Rig rig_;
  zod::hw::Adapter& adapter_ = rig_.adapter;
};

TYPED_TEST_SUITE_P(AdapterLifeCycle);

TYPED_TEST_P(AdapterLifeCycle, GoesThroughItsStates) {
  auto& adapter = this->adapter_;
  Recorder<PlatformJorvVote> votes;
  this->InitAndAcquire();

  EXPECT_EQ(this->rig_.Process(this->kAsync), 0);
  EXPECT_EQ(this->rig_.Process(this->kAsync), 1);
  EXPECT_EQ(TakeMessages(this->log_), Messages{std::string("Failed to process, ") + TypeParam::kWaitName +
                                               " must be called before processing again"});
  // Starts at a value that no successful run reports, so the 0 afterwards proves that Wait() wrote
  // it.
  zod::Status status = 9;
  EXPECT_EQ(adapter.Wait(&status), 0);
  EXPECT_EQ(status, 0u);
  // With no run pending, Wait() succeeds without asking the library, hence a single call in the
  // count.
  EXPECT_EQ(adapter.Wait(nullptr), 0);
  EXPECT_EQ(platform_calls(this->Call("Wait").c_str()), 1u);

  // Waking an adapter that is awake and putting a sleeping one to sleep both succeed without a
  // request, so three calls lead to one LPM vote. Asleep, it refuses to process but still accepts
  // votes.
  EXPECT_EQ(adapter.ExitSleep(), 0);
  EXPECT_EQ(adapter.EnterSleep(), 0);
  EXPECT_EQ(adapter.EnterSleep(), 0);
  EXPECT_EQ(platform_calls(this->Call("VoteforLPM").c_str()), 1u);
  EXPECT_EQ(this->rig_.Process(this->kSync), 1);
  EXPECT_EQ(TakeMessages(this->log_), Messages{"Attempting to process from invalid state"});
  EXPECT_EQ(adapter.Vote({1, 2, 3}), 0);
  EXPECT_THAT(votes.events, testing::ElementsAre(testing::FieldsAre(testing::_, 1u, 2u, 3u)));
  EXPECT_EQ(adapter.ExitSleep(), 0);
  EXPECT_EQ(this->rig_.Process(this->kSync), 0);

  adapter.Release();
  EXPECT_EQ(platform_jorv_engines(), 0u);
  EXPECT_EQ(adapter.Vote({1, 2, 3}), 1);
  EXPECT_EQ(this->log_.Text(), "Vote: Attempting to vote from invalid state\n");
}

TYPED_TEST_P(AdapterLifeCycle, RefusesEverythingWithoutInit) {
  auto& adapter = this->adapter_;
  zod::Status status = 0;
  // The calls inside the braces run from left to right on the same uninitialised adapter. Wait()
  // fails too, but still writes 1 to the status, so a caller does not read an old value.
  for (const int32_t result :
       {adapter.RegisterBuf({4096, 1}), adapter.DeRegisterBufs(), this->Acquire(), this->rig_.Process(this->kSync),
        adapter.Wait(&status), adapter.Vote({}), adapter.EnterSleep(), adapter.ExitSleep()}) {
    EXPECT_EQ(result, 1);
  }
  EXPECT_EQ(status, 1u);
  // Release() without Init() has nothing to let go of and must simply return.
  adapter.Release();
}

TYPED_TEST_P(AdapterLifeCycle, FinishesAPendingRunBeforeItLetsGo) {
  auto& adapter = this->adapter_;
  const std::function<void()> ways_out[] = {[&] { adapter.Release(); }, [&] { this->Acquire(); },
                                            [&] { adapter.EnterSleep(); }};
  for (const auto& way_out : ways_out) {
    // Each round starts from the state the last one left, so Init() is also called on an adapter
    // that is acquired and on one that is asleep.
    this->InitAndAcquire();
    this->rig_.ClearOutput();
    ASSERT_EQ(this->rig_.Process(this->kAsync), 0);
    way_out();
    // Output shows that the asynchronous run was completed and not dropped. The Wait() that
    // follows finds nothing pending and succeeds, even after Release().
    EXPECT_TRUE(this->rig_.HasOutput());
    EXPECT_EQ(adapter.Wait(nullptr), 0);
  }
  EXPECT_TRUE(this->log_.Empty()) << this->log_.Text();
}

TYPED_TEST_P(AdapterLifeCycle, KeepsTwentyBuffersForTheNextAcquire) {
  auto& adapter = this->adapter_;
  const std::string register_call = this->Call("MetaBuf_Register");
  ASSERT_EQ(adapter.Init(), 0);
  EXPECT_EQ(adapter.RegisterBuf({0, 64}), 1);
  // The null buffer above took no place, so twenty still fit, and the comparison expects 1 only
  // for the twenty-first. The list reaches the library during Acquire(), and after that it can no
  // longer be changed.
  for (uintptr_t i = 1; i <= 21; ++i) EXPECT_EQ(adapter.RegisterBuf({i * 4096, 64}), i > 20);
  EXPECT_EQ(this->Acquire(), 0);
  EXPECT_EQ(platform_calls(register_call.c_str()), 20u);
  EXPECT_EQ(adapter.RegisterBuf({4096, 64}), 1);
  EXPECT_EQ(adapter.DeRegisterBufs(), 1);

  // The fourth registration of the next Acquire() fails, which leaves no engine open but keeps the
  // list. That makes 20 + 4 = 24 calls, and the last Acquire() adds none because the list was
  // emptied before it.
  platform_fail(register_call.c_str(), 3, 7);
  EXPECT_EQ(this->Acquire(), 1);
  EXPECT_EQ(platform_jorv_engines(), 0u);
  EXPECT_EQ(adapter.DeRegisterBufs(), 0);
  EXPECT_EQ(this->Acquire(), 0);
  EXPECT_EQ(platform_calls(register_call.c_str()), 24u);
  EXPECT_EQ(TakeMessages(this->log_),
            (Messages{"Unable to register Null buffer", "Unable to register buffer, buffer limit of 20 reached",
                      "Attempting to register buffer from invalid state",
                      "Attempting to de-register buffers from invalid state",
                      "Failed to register buffer for " + this->Engine() + ", ret: 7"}));
}

TYPED_TEST_P(AdapterLifeCycle, ChecksTheConfigurationBuffer) {
  auto& adapter = this->adapter_;
  ASSERT_EQ(adapter.Init(), 0);
  // An address 128 bytes off and a size one byte short are each refused, although the memory
  // behind both is large enough.
  EXPECT_EQ(adapter.Acquire({this->config_.address() + 128, 4096}), 1);
  EXPECT_EQ(adapter.Acquire({this->config_.address(), 4095}), 1);
  EXPECT_EQ(TakeMessages(this->log_), Messages(2, "Invalid configuration buffer"));
  EXPECT_EQ(adapter.Acquire({0, 4096}), 1);
  EXPECT_EQ(platform_jorv_engines(), 0u);
}

TYPED_TEST_P(AdapterLifeCycle, GoesOnAfterEachFailureOfTheLibrary) {
  auto& adapter = this->adapter_;
  const std::string engine = this->Engine();
  const auto run = [&] { return this->rig_.Process(this->kSync); };
  // If falling asleep fails, waking is skipped. With one good call the adapter does fall asleep
  // and fails on waking. The repeated operation then finds it asleep and only has to wake it.
  const auto nap = [&] { return adapter.EnterSleep() || adapter.ExitSleep(); };
  const struct {
    const char* call;
    uint32_t good_calls_before;
    std::function<int32_t()> operation;
    Messages messages;
  } cases[] = {
      {"Update", 0, run, {"Failed to update " + engine + ", ret: 7"}},
      {"Wait", 0, run, {"Failed to process with " + engine + ", ret: 7"}},
      {"VoteforClkBw_2",
       0,
       [&] { return adapter.Vote({}); },
       {"Failed to vote for " + engine + " clock and bandwidth, ret: 7"}},
      {"VoteforLPM", 0, nap, {"Failed to vote for " + engine + " LPM On, ret: 7", ""}},
      {"VoteforLPM", 1, nap, {"Failed to vote for " + engine + " LPM Off, ret: 7"}},
  };
  this->InitAndAcquire();
  for (const auto& c : cases) {
    SCOPED_TRACE(c.call);
    platform_fail(this->Call(c.call).c_str(), c.good_calls_before, 7);
    EXPECT_EQ(c.operation(), 1);
    EXPECT_EQ(TakeMessages(this->log_), c.messages);
    // The injected failure hits one call only. The same operation and a full run must then work
    // without another Init() or Acquire(), as all cases share one acquired adapter.
    EXPECT_EQ(c.operation(), 0);
    EXPECT_EQ(run(), 0);
  }
}

TYPED_TEST_P(AdapterLifeCycle, AllocatesNothingPerRun) {
  this->InitAndAcquire();
  // The first run is left out of the count, so memory set up once does not matter. The second
  // result is kept in a variable and checked last, to keep the checks themselves out of the
  // measured stretch.
  ASSERT_EQ(this->rig_.Process(this->kSync), 0);
  const uint64_t before = AllocationCount();
  const int32_t status = this->rig_.Process(this->kSync);
  EXPECT_EQ(AllocationCount(), before);
  EXPECT_EQ(status, 0);
}

// A new test has to be added to this list as well, since the suite is instantiated from the
// registered names for each rig.
REGISTER_TYPED_TEST_SUITE_P(AdapterLifeCycle, GoesThroughItsStates, RefusesEverythingWithoutInit,
                            FinishesAPendingRunBeforeItLetsGo, KeepsTwentyBuffersForTheNextAcquire,
                            ChecksTheConfigurationBuffer, GoesOnAfterEachFailureOfTheLibrary, AllocatesNothingPerRun);

}  // namespace test
