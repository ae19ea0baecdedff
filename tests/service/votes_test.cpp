// What a host sees of the votes: the requests of a stream, and the table as a gate.
#include "service_test.h"
#include "support/vote_recorder.h"

namespace service_test {
namespace {

class Votes : public ServiceTest {
 protected:
  static constexpr char kRequests[] = "dcvs apptype zimb frc mvr ";
  // Part of the fixture, so it records before a session is opened. Each Take below returns what
  // came since the last one.
  test::VoteRecorder seen;
};

TEST_F(Votes, AStreamVotesOnceAndLeavesNoClient) {
  Open();
  EXPECT_EQ(seen.Take(), "");
  MemoryClip clip = Clip(5);
  clip.length = 40;
  ASSERT_EQ(session.Run(clip), KOLO_OK);
  // A length of 40 still gives one set of requests, and the run itself ends the client, which
  // leaves Close nothing to record.
  EXPECT_EQ(seen.TakeNames(), kRequests + std::string("end "));
  ASSERT_EQ(session.Close(), KOLO_OK);
  EXPECT_EQ(seen.Take(), "");
  EXPECT_EQ(platform_power_clients(), 0u);
}

TEST_F(Votes, ResetSleepAndCloseEndTheClientAndTheNextInputVotesAgain) {
  Open();
  ZodServiceContext* const ctx = session.context();
  // Close must come last, since the other two use the context of the open session. Low power is
  // left again at once, or the next round's input would be refused.
  const std::function<uint32_t()> interruptions[] = {
      [&] { return kolo_svc_process_reset_zod(ctx); },
      [&] { return kolo_svc_lpm_zod(ctx, 1) == KOLO_OK ? kolo_svc_lpm_zod(ctx, 0) : KOLO_FAILED; },
      [&] { return session.Close(); },
  };
  for (const auto& interrupt : interruptions) {
    ASSERT_EQ(CallWith({0, 1}, 3).Run(session), KOLO_OK) << log.Text();
    EXPECT_EQ(seen.TakeNames(), kRequests);
    ASSERT_EQ(interrupt(), KOLO_OK);
    EXPECT_EQ(seen.Take(), "end ");
  }
}

TEST_F(Votes, AStreamThatBeginsAsleepSendsNone) {
  Open();
  ASSERT_EQ(kolo_svc_lpm_zod(session.context(), 1), KOLO_OK);
  // Refused input must not vote; the first input after waking sends the whole set instead.
  EXPECT_EQ(CallWith({0, 1}, 3).Run(session), KOLO_FAILED);
  EXPECT_EQ(seen.Take(), "");
  ASSERT_EQ(kolo_svc_lpm_zod(session.context(), 0), KOLO_OK);
  EXPECT_EQ(CallWith({0, 1}, 3).Run(session), KOLO_OK);
  EXPECT_EQ(seen.TakeNames(), kRequests);
}

TEST_F(Votes, ARefusedRequestFailsItsCall) {
  Open();
  platform_fail("PLON_power_set", 0, 1);
  ExpectRefusal(CallWith({0, 1}, 3), "Process: Failed to update usecase vote\n");
  // The refusal is injected once, and the same input then succeeds, so a failed vote must leave
  // the stream ready for a repeat.
  EXPECT_EQ(CallWith({0, 1}, 3).Run(session), KOLO_OK);
}

TEST_F(Votes, WhatTheTableLacksDoesNotOpen) {
  session.params = {Param(KOLO_KEY_PIPELINE, KOLO_PIPELINE_SEQUENTIAL)};
  ASSERT_EQ(session.Start(), KOLO_OK) << log.Text();
  const HostPortDesc hd = host::Nv12Port(1920, 1080), uhd = host::Nv12Port(3840, 2160);
  // This failing open must leave no engine behind, and the same session must still open with the
  // smaller output afterwards.
  EXPECT_EQ(kolo_svc_open_zod(session.context(), 0, &hd, &uhd, session.params.data(), session.params.size()),
            KOLO_FAILED);
  EXPECT_TRUE(log.Contains("OpenUsecaseImpl: Failed to get vote config for the given usecase\n")) << log.Text();
  EXPECT_EQ(platform_jorv_engines(), 0u);
  EXPECT_EQ(session.Open(hd), KOLO_OK);

  session.AddParam(KOLO_KEY_FORCE_GME_DISABLE, 1);
  EXPECT_EQ(session.Open(hd), KOLO_FAILED);
  // Each layer adds a line on the way out, from the innermost lookup to the open, so the order is
  // that of the return path.
  EXPECT_THAT(log.Text(), HasSubstr("FindMapIter: Unable to find appropriate entry in the map\n"
                                    "VoteMapLookup: Unable to retrieve the BppMap with gme enable = 0\n"
                                    "FindLinearInterpFrameAreaVoteConfig: Unable to perform vote map lookup for "
                                    "lowerbound output frame rate path\n"
                                    "OpenUsecaseImpl: Failed to get vote config for the given usecase\n"));
}

TEST_F(Votes, FramesLargerThanTheTableAreRepeated) {
  // Eight rows more than 1080 are outside the table. Opening still succeeds, but kovaOF_Async is
  // not called and the output between the two inputs equals the earlier one exactly.
  const HostPortDesc large = host::Nv12Port(1920, 1088);
  const Picture dark = Picture::Blank(1920, 1088, 100), bright = Picture::Blank(1920, 1088, 104);
  ASSERT_EQ(session.Start(), KOLO_OK);
  ASSERT_EQ(session.Open(large), KOLO_OK);
  platform_reset();
  MemoryClip clip(large, {dark, bright});
  ASSERT_EQ(session.Run(clip), KOLO_OK);
  EXPECT_TRUE(clip.outputs == (std::vector{dark, dark, bright}));
  EXPECT_EQ(platform_calls("kovaOF_Async"), 0u);
}

}  // namespace
}  // namespace service_test
