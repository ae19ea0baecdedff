/*
 * Steps an OutputSetMgr through a stream one input interval at a time. NextSet turns the rate
 * controls into the points to produce between two neighbouring inputs, and the tests read them
 * back as phases, where 0 stands for the earlier input and 256 for the later one. The manager
 * carries its output clock from call to call, so the order of the calls, the mode of the controls
 * and the end-of-stream flag all shape the result. The last test walks a single set batch by
 * batch.
 */
#include "driver/outputs/output_set.h"

#include <gtest/gtest.h>

#include <cmath>

#include "driver/driver_rig.h"
#include "support/log_capture.h"

namespace driver_test {
namespace {

using namespace zod::driver::impl;
using Sets = std::vector<std::vector<int>>;

// Init is checked with EXPECT because a gtest ASSERT does not compile in a function that returns a
// value.
OutputSetMgr MakeMgr(const OutputSetMgrParams& params) {
  OutputSetMgr mgr;
  EXPECT_EQ(mgr.Init(params), ZOX_OK);
  return mgr;
}

std::vector<int> Phases(const OutputSetMgr& mgr) {
  std::vector<int> phases;
  for (int i = 0; i < mgr.num_points(); ++i) phases.push_back(mgr.GetQuantInterpPoint(i));
  return phases;
}

zod_dynamic_ctrls_t WithoutInputCopy(zod_dynamic_ctrls_t dyn) {
  dyn.input_copy_bypass = 1;
  return dyn;
}

zod_dynamic_ctrls_t WithSnap(double ratio) {
  zod_dynamic_ctrls_t dyn = NominalRates(25, 60);
  dyn.snap_thresh_ratio = ratio;
  return dyn;
}

TEST(OutputSet, GivesThePhasesOfEachInterval) {
  const struct {
    const char* name;
    zod_dynamic_ctrls_t dyn;
    bool advance;
    // With nominal rates the clock steps by input rate / output rate. From 24 to 60 that is 0.4 of
    // an interval: 0, 0.4 and 0.8 become 0, 102 and 204 (times 256, cut to whole numbers), then
    // 1.2 and 1.6 fall into the second interval as 51 and 153. From 25 to 60 the position 2.917
    // would be 234 but snaps to 256. An advanced set leaves out its start and takes in its end, so
    // position 2.0 is phase 256 of the second interval instead of 0 of the third.
    Sets sets;  // the last is that of the end of the stream
  } cases[] = {
      {"rate 0", FixedRate(0), false, {{0}, {0}}},
      {"rate 3", FixedRate(3), false, {{0, 64, 128, 192}, {0}}},
      {"rate 3, advanced", FixedRate(3), true, {{64, 128, 192, 256}, {}}},
      {"rate 1 without input copies", WithoutInputCopy(FixedRate(1)), false, {{128}, {}}},
      {"30 to 60", NominalRates(30, 60), false, {{0, 128}, {0, 128}, {0}}},
      {"30 to 60, advanced", NominalRates(30, 60), true, {{128, 256}, {128, 256}, {}}},
      {"24 to 60, 5 frames", NominalRates(24, 60), false, {{0, 102, 204}, {51, 153}, {0, 102, 204}, {51, 153}, {0}}},
      {"24 to 60, 4 frames", NominalRates(24, 60), false, {{0, 102, 204}, {51, 153}, {0, 102, 204}, {}}},
      {"24 to 60, advanced", NominalRates(24, 60), true, {{102, 204}, {51, 153, 256}, {102, 204}, {}}},
      {"24 to 60 without input copies", WithoutInputCopy(NominalRates(24, 60)), false, {{102, 204}, {51, 153}, {}}},
      {"25 to 60", NominalRates(25, 60), false, {{0, 106, 213}, {64, 170}, {21, 128, 256}, {85, 191}, {42, 149}, {0}}},
      {"25 to 60 without snapping", WithSnap(0), false, {{0, 106, 213}, {64, 170}, {21, 128, 234}, {}}},
      {"60 to 30", NominalRates(60, 30), false, {{0}, {}, {0}, {}}},
      {"60 to 30, advanced", NominalRates(60, 30), true, {{}, {256}, {}, {256}, {}}},
  };
  for (const auto& c : cases) {
    OutputSetMgr mgr = MakeMgr({.max_interp_rate = 16, .advance_out_frame_seq = c.advance});
    // One manager takes both streams without another Init, so the second matches only if the end
    // of the first has put the clock back to its start.
    for (const char* stream : {"first stream", "second stream"}) {
      Sets sets;
      for (size_t i = 0; i < c.sets.size(); ++i) {
        ASSERT_EQ(mgr.NextSet(c.dyn, /*eos=*/i + 1 == c.sets.size()), ZOX_OK) << c.name;
        sets.push_back(Phases(mgr));
      }
      EXPECT_EQ(sets, c.sets) << c.name << ", " << stream;
    }
  }
}

TEST(OutputSet, TheOutputClockDoesNotDrift) {
  OutputSetMgr mgr = MakeMgr({.max_interp_rate = 16});
  // 24000 inputs at this rate last 1001 seconds, which at 60 outputs a second gives the 60060
  // checked at the end.
  const double in_fps = 24000.0 / 1001;
  int outputs = 0;
  for (int input = 0; input < 24000; ++input) {
    ASSERT_EQ(mgr.NextSet(NominalRates(in_fps, 60), false), ZOX_OK);
    for (int i = 0; i < mgr.num_points(); ++i) {
      ASSERT_NEAR((input + mgr.GetInterpTimePoint(i)) / in_fps, outputs++ / 60.0, 1e-6);  // snapped ones too
    }
  }
  EXPECT_EQ(outputs, 60060);
}

TEST(OutputSet, ASwitchOfModeRestartsTheClock) {
  OutputSetMgr mgr = MakeMgr({.max_interp_rate = 16});
  // If the clock ran on, a second interval of 24 to 60 would hold 51 and 153. The fixed rate in
  // between makes the third call start from 0 again.
  for (const auto& dyn : {NominalRates(24, 60), FixedRate(1), NominalRates(24, 60)}) mgr.NextSet(dyn, false);
  EXPECT_EQ(Phases(mgr), (std::vector{0, 102, 204}));
}

TEST(OutputSet, RefusedControlsChangeNothing) {
  const struct {
    zod_dynamic_ctrls_t dyn;
    const char* message;
  } cases[] = {
      {FixedRate(65), "Interpolation rate 65 exceeds the maximum specified in the usecase 64"},
      {FixedRate(33), "Interpolation rate 33 exceeds the maximum allowed internal rate 32"},
      {NominalRates(0.09, 60), "CheckFps: Frame rate 0.090000 is too low"},
      {NominalRates(121, 60), "CheckFps: Frame rate 121.000000 is too high"},
      {NominalRates(NAN, 60), "Invalid input fps"},
      {NominalRates(24, 1001), "Invalid output fps"},
      {NominalRates(24, NAN), "Invalid output fps"},
      {WithSnap(-0.1), "Snap threshold ratio -0.100000 is too low"},
      {WithSnap(0.997), "Snap threshold ratio 0.997000 is too high"},
      {WithSnap(NAN), "Invalid snap threshold ratio"},
      {NominalRates(1, 40), "Number of required interpolations 33 is too high"},
  };
  for (const auto& c : cases) {
    // 65 is over this maximum, while 33 is under it and meets the internal limit of 32. In the
    // last row both frame rates are acceptable, but 40 outputs to each input need too many
    // interpolations; the message names 33, the first count past 32.
    OutputSetMgr mgr = MakeMgr({.max_interp_rate = 64, .max_nom_in_frame_rate = 120});
    // The good controls use the same mode as the refused ones, because a change of mode restarts
    // the clock and would hide a disturbance.
    const zod_dynamic_ctrls_t good = c.dyn.use_nom_frame_rate ? NominalRates(24, 60) : FixedRate(1);
    ASSERT_EQ(mgr.NextSet(good, false), ZOX_OK);
    // The copy gets the same good calls but not the refused one, so any trace of the refusal shows
    // as a difference between the two.
    OutputSetMgr undisturbed = mgr;

    LogCapture log;
    EXPECT_EQ(mgr.NextSet(c.dyn, false), ZOX_FAILED) << c.message;
    EXPECT_TRUE(log.Contains(c.message)) << log.Text();
    EXPECT_EQ(Phases(mgr), Phases(undisturbed)) << c.message;
    mgr.NextSet(good, false);
    undisturbed.NextSet(good, false);
    EXPECT_EQ(Phases(mgr), Phases(undisturbed)) << c.message;
  }
  LogCapture log;
  EXPECT_EQ(OutputSetMgr().Init({.num_quant_levels = 0}), ZOX_FAILED);
}

TEST(OutputBatch, WalksASet) {
  const struct {
    const char* name;
    zod_dynamic_ctrls_t dyn;
    bool multi;
    // The copy of the input shares the first batch. Without multi-output batches it comes on top
    // of one interpolation; with them it takes one of the four places, so rate 5 splits into 3 and
    // 2 interpolations.
    Sets interp_indices;  // of each batch; -1 for the leading copy
  } cases[] = {
      {"one at a time", FixedRate(3), false, {{-1, 0}, {1}, {2}}},
      {"one at a time, no copy", WithoutInputCopy(FixedRate(3)), false, {{0}, {1}, {2}}},
      {"four at a time", FixedRate(5), true, {{-1, 0, 1, 2}, {3, 4}}},
  };
  for (const auto& c : cases) {
    OutputSetMgr mgr = MakeMgr({.max_interp_rate = 16, .multi_out_batch_en = c.multi});
    ASSERT_EQ(mgr.NextSet(c.dyn, false), ZOX_OK);
    Sets walked;
    for (OutputBatchMgr batch = mgr.GetOutputBatchMgr(); !batch.Exhausted(); batch.NextBatch()) {
      walked.emplace_back();
      for (int i = 0; i < batch.num_out(); ++i)
        walked.back().push_back(batch.IsLeadingCopy(i) ? -1 : batch.InterpIdx(i));
    }
    EXPECT_EQ(walked, c.interp_indices) << c.name;
  }
}

}  // namespace
}  // namespace driver_test
