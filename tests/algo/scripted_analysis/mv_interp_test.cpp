// What the outputs of a pair make of the local fallback update.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "algo/mv_interp/rig.h"
#include "algo/scripted_analysis/script.h"

namespace test::mv_interp {
namespace {

using testing::ElementsAre;

TEST(LocalFallbackUpdate, ItsDecisionHoldsForTheRestOfThePair) {
  for (const Form& form : {kReference, kSequential, kSixWorkers}) {
    SCOPED_TRACE(form.name);
    // Has to exist before the rig processes anything, as the scripted functions reach it through a
    // global pointer.
    Script script;
    Rig rig(form);
    rig.pair.gfb_factor = 10;
    rig.pair.lfb_large_motion = 1;
    rig.pair.lfb_edge_count = 77;
    rig.pair.lfb_mean_fwd_x = 2;
    rig.pair.lfb_mean_fwd_y = 3;
    rig.pair.lfb_mean_bwd_x = 4;
    rig.pair.lfb_mean_bwd_y = 5;

    ASSERT_EQ(rig.Process(0, 50), ZOX_OK);
    EXPECT_THAT(script.update_args, ElementsAre(10, /*escalate=*/1, 1, 77, 2, 3, 4, 5, /*t=*/30));
    EXPECT_EQ(script.map_factor, 10);

    // The first output's answer was 0, so the next is offered escalate 0. Escalating lifts the
    // factor from 10 to 64, and the output becomes a copy of one frame.
    script.escalates = true;
    ASSERT_EQ(rig.Process(1, 100), ZOX_OK);
    EXPECT_EQ(script.update_args[1], 0);
    EXPECT_EQ(script.map_factor, 64);
    EXPECT_THAT(rig.Written().words, ElementsAre(1, 0, 0, 0)) << "the previous frame";

    // No escalation is reported now, so the copied frame comes from the 64 kept since the second
    // output.
    script.escalates = false;
    ASSERT_EQ(rig.Process(2, 150), ZOX_OK);
    EXPECT_THAT(rig.Written().words, ElementsAre(0, 0, 255, 255)) << "the next frame";

    // Output 0 opens a new pair: factor 10 and escalate 1 are back.
    ASSERT_EQ(rig.Process(0, 50), ZOX_OK);
    EXPECT_THAT(script.update_args, ElementsAre(10, 1, 1, 77, 2, 3, 4, 5, 30)) << "a new pair";
  }
}

}  // namespace
}  // namespace test::mv_interp
