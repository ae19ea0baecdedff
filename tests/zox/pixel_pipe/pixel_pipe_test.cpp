// Queries, the life cycle of pipes and groups, and the tile iterator.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "support/log_capture.h"
#include "support/owned_image.h"
#include "zox/pixel_pipe/engine.h"
#include "zox/pixel_pipe/group.h"

namespace zox::pixel_pipe {
namespace {

using testing::_;
using testing::ElementsAre;
using testing::FieldsAre;
using testing::Pair;

constexpr PixelPipeConfig kNv12{Engine::UserDma, 0, IMAGE_FMT_NV12};
constexpr UsecaseParams kUsecase{kNv12, 64, 32};

// The parameters can only be had from a pipe with an open usecase, so their status tells whether
// there is one.
bool IsOpen(const PixelPipe& pipe) { return pipe.GetUsecaseParams().first == ZOX_OK; }

// Leaves a transfer in flight on an open pipe; the next wait for the engine fails.
void StartFailingTransfer(PixelPipe& pipe) {
  const test::OwnedImage frame(test::DescOf(IMAGE_FMT_NV12, 64, 32));
  const test::Buffer tile(4);
  ASSERT_EQ(pipe.ActivateRoiMode(frame.image, {}), ZOX_OK);
  // Without the blocking option nobody waits for this transfer yet.
  ASSERT_EQ(pipe.TransferRoi({.width = 2, .height = 2}, {.address = tile.address(), .stride = 2, .scanlines = 2}, {}),
            ZOX_OK);
  // Armed last, so that the failure hits the wait made by whatever ends the transfer. It happens
  // once; a test that needs two failures calls this twice.
  platform_fail("userdma_wait", 0, 2);
}

TEST(PixelPipeQueries, LinearEngines) {
  for (const Engine engine : kAllEngines) {
    EXPECT_EQ(PixelPipe::EngineSupported(engine), engine != Engine::Breld);
    EXPECT_EQ(PixelPipe::EngineIsAsync(engine), engine == Engine::UserDma);
  }
  // NV12 halves its chroma in both directions, so width and height go in steps of 2; luma alone
  // has steps of 1.
  EXPECT_THAT(PixelPipe::GetRoiLimits(kNv12), Pair(ZOX_OK, FieldsAre(1, 1, 1, 2, 2, 1, 1)));
  EXPECT_THAT(PixelPipe::GetRoiLimits({.format = IMAGE_FMT_NV12_Y}), Pair(ZOX_OK, FieldsAre(1, 1, 1, 1, 1, 1, 1)));
  // The odd 63x31 is rounded up to 64x32, but the region comes back as given, even though its 31
  // scanlines are now fewer than the rows.
  EXPECT_THAT(PixelPipe::GetAlignedRoiParams(kNv12, {63, 31}, {4096, 3, 1, 100, 31}),
              FieldsAre(ZOX_OK, FieldsAre(64, 32), FieldsAre(4096, 3, 1, 100, 31)));
  // Linear engines prefer no particular width, so the answer is the largest int.
  EXPECT_THAT(PixelPipe::GetEfficientRoiWidth(kNv12), Pair(ZOX_OK, INT32_MAX));
  EXPECT_THAT(PixelPipe::GetThreadSliceRowAlignment(kNv12), Pair(ZOX_OK, 1));
}

TEST(PixelPipeQueries, FailuresGiveZeros) {
  LogCapture log;
  const PixelPipeConfig breld{Engine::Breld, 0, IMAGE_FMT_NV12};
  // The inputs are nonzero, so zeros in the result show that nothing of them is passed on after a
  // failure.
  EXPECT_THAT(PixelPipe::GetAlignedRoiParams(breld, {8, 8}, {.stride = 8}),
              FieldsAre(ZOX_FAILED, FieldsAre(0, 0), FieldsAre(0, 0, 0, 0, 0)));
  EXPECT_THAT(PixelPipe::GetEfficientRoiWidth(breld), Pair(ZOX_FAILED, 0));
  EXPECT_THAT(PixelPipe::GetThreadSliceRowAlignment(breld), Pair(ZOX_FAILED, 0));
  // One message for each of the three queries.
  EXPECT_EQ(log.Count("LogErrorMessage: Breld engine not supported\n"), 3u);
  // Here the format is what rules the query out, as the engine is left at its default.
  EXPECT_THAT(PixelPipe::GetEfficientRoiWidth({.format = IMAGE_FMT_NV12_BREL}), Pair(ZOX_FAILED, 0));
}

TEST(PixelPipeUsecase, ARefusedOneLeavesThePipeClosed) {
  // The rows cover the engine, a format the engine cannot handle, a format past the last one, two
  // formats packed into one value, the mode, and a width of 2^31, which is more than a signed int
  // holds.
  const struct {
    UsecaseParams params;
    const char* message;
  } cases[] = {
      {{{Engine::Breld, 0, IMAGE_FMT_NV12}, 64, 32}, "Breld engine not supported"},
      {{{Engine::Memcpy, 0, IMAGE_FMT_NV12_BREL}, 64, 32}, "GetImageLimits: Unsupported image format used"},
      {{{Engine::Memcpy, 0, kNumImageFmts}, 64, 32}, "CheckUsecaseParams: Failed to get image limits"},
      {{{Engine::Memcpy, 0, IMAGE_FMT_NV12 | IMAGE_FMT_NV12_BREL << 8}, 64, 32}, "Invalid PixelPipe"},
      {{{Engine::Memcpy, kNonLinearMode, IMAGE_FMT_NV12}, 64, 32}, "Invalid PixelPipe"},
      {{kNv12, 1u << 31, 32}, "not compatible with the image format limits"},
  };
  for (const auto& c : cases) {
    LogCapture log;
    PixelPipe pipe;
    // Opened properly first, so that the closed pipe at the end shows that a refused usecase also
    // ends the one before it.
    ASSERT_EQ(pipe.OpenUsecase(kUsecase, {}), ZOX_OK);
    ASSERT_EQ(pipe.OpenUsecase(c.params, {}), ZOX_FAILED) << c.message;
    EXPECT_TRUE(log.Contains(c.message)) << log.Text();
    // The inner checks log their reason first, so the general message comes last.
    EXPECT_EQ(log.Texts().back(), "OpenUsecase: Invalid PixelPipe usecase parameters\n");
    EXPECT_FALSE(IsOpen(pipe));
  }
}

TEST(PixelPipeUsecase, AClosedPipeFailsSilently) {
  LogCapture log;
  test::OwnedImage frame(test::DescOf(IMAGE_FMT_NV12, 64, 32));
  PixelPipe pipe;
  ASSERT_EQ(pipe.Init(), ZOX_OK);
  // Init alone opens no usecase. Calls that need one must fail, and without a message.
  for (const Status status :
       {pipe.TransferPlanes(frame.image, frame.image, {}), pipe.ActivateRoiMode(frame.image, {}),
        pipe.TransferRoi({}, {}, {}), pipe.Wait(), pipe.DeActivateRoiMode(), pipe.Vote({}),
        pipe.GetFrameLinearRegionDesc({}, {}, {}).first, std::get<0>(pipe.GetAlignedRoiParams({}, {})),
        pipe.GetEfficientRoiWidth().first, pipe.GetThreadSliceRowAlignment().first}) {
    EXPECT_EQ(status, ZOX_FAILED);
  }
  // With no usecase there is nothing to put to sleep, wake or close, so these succeed. That is why
  // closing a group again is harmless for pipes that are already closed.
  for (const Status status : {pipe.EnterSleep(), pipe.ExitSleep(), pipe.CloseUsecase()}) EXPECT_EQ(status, ZOX_OK);
  EXPECT_TRUE(log.Empty());
}

// The leak checker sees whether the engine object goes all the same.
TEST(PixelPipeUsecase, AFailedCloseInTheDestructorIsLogged) {
  // Outlives the block below, so it catches what the pipe logs in its destructor.
  LogCapture log;
  {
    PixelPipe pipe;
    ASSERT_EQ(pipe.OpenUsecase(kUsecase, {}), ZOX_OK);
    StartFailingTransfer(pipe);
  }
  // The failed wait is reported from the inside out, one line per level.
  EXPECT_THAT(
      log.Texts(),
      ElementsAre("WaitImpl: Failed to wait for userdma engine\n", "DeActivateRoiMode: Error deactivating roi mode\n",
                  "CloseUsecase: Failed to close impl usecase\n", "~PixelPipe: Error closing PixelPipe usecase\n"));
}

TEST(PixelPipeGroup, LaysTheScratchOfItsPipesInARow) {
  // Each pipe but the last is padded to the alignment: 100 becomes 128, and 2 * 128 + 100 = 356.
  EXPECT_THAT(ScratchOfPipes({100, 64}, 3), FieldsAre(356, 64));
  // With no pipes or no bytes the size is 0 and the alignment falls back to 1, not 64.
  EXPECT_THAT(ScratchOfPipes({100, 64}, 0), FieldsAre(0, 1));
  EXPECT_THAT(ScratchOfPipes({0, 64}, 3), FieldsAre(0, 1));
  EXPECT_THAT(PixelPipeGroup::GetScratchBufProp(Engine::UserDma, 4), FieldsAre(0, 1));
  EXPECT_THAT(PixelPipeGroup::GetScratchBufProp(4), FieldsAre(0, 1));
}

TEST(PixelPipeGroup, OpensSleepsAndClosesAllPipes) {
  LogCapture log;
  PixelPipeGroup group;
  // Before Init the group has no pipes, so there is nothing that could fail.
  EXPECT_EQ(group.OpenUsecase(kUsecase, {}), ZOX_OK);
  ASSERT_EQ(group.Init(3), ZOX_OK);
  // Pipe i gets a width of 64 << i, so pipe 2 has 256 and the test can tell the pipes apart.
  const auto wider_and_wider = [](int i) { return std::pair(ZOX_OK, UsecaseParams{kNv12, 64u << i, 32}); };
  ASSERT_EQ(group.OpenUsecase(wider_and_wider, {}), ZOX_OK);
  EXPECT_EQ(group[2].GetUsecaseParams().second.width, 256u);
  EXPECT_THAT(group[2].GetAlignedRoiParams({3, 5}, {}), FieldsAre(ZOX_OK, FieldsAre(4, 6), _));

  EXPECT_EQ(group.EnterSleep(), ZOX_OK);
  // A sleeping pipe keeps its usecase but refuses votes until it wakes.
  EXPECT_EQ(group[2].Vote({}), ZOX_FAILED);
  EXPECT_THAT(log.Texts(), ElementsAre("Vote: Attempting to vote from invalid state\n"));
  EXPECT_EQ(group.ExitSleep(), ZOX_OK);
  EXPECT_EQ(group[2].Vote({}), ZOX_OK);
  EXPECT_EQ(group.CloseUsecase(), ZOX_OK);
  EXPECT_FALSE(IsOpen(group[2]));
}

TEST(PixelPipeGroup, AFailedOpenClosesThePipesBefore) {
  LogCapture log;
  PixelPipeGroup group;
  ASSERT_EQ(group.Init(2), ZOX_OK);
  // The status 5 for pipe 1 must reach the caller unchanged, and pipe 0, opened just before, must
  // be closed again.
  EXPECT_EQ(group.OpenUsecase([](int i) { return std::pair(i == 1 ? 5 : ZOX_OK, kUsecase); }, {}), 5);
  EXPECT_TRUE(log.Contains("OpenUsecaseImpl: Failed to get usecase parameters for pixel pipe 1\n"));
  EXPECT_FALSE(IsOpen(group[0]));

  EXPECT_EQ(group.OpenUsecase(UsecaseParams{{Engine::Breld}}, {}), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("OpenUsecaseImpl: Failed to open usecase for pixel pipe 0\n"));
  // A scratch buffer with a size but no address is refused.
  EXPECT_EQ(group.OpenUsecase(kUsecase, {.address = 0, .size = 16}), ZOX_NULL_ARG);
  // An empty callback gives a failure status instead of being called.
  EXPECT_EQ(group.OpenUsecase(PixelPipeGroup::ParamsOfPipe(), {}), ZOX_FAILED);
  EXPECT_EQ(group.Init(-1), ZOX_FAILED);
}

TEST(PixelPipeGroup, StopsAtTheFirstPipeThatFails) {
  LogCapture log;
  PixelPipeGroup group;
  ASSERT_EQ(group.Init(3), ZOX_OK);
  ASSERT_EQ(group.OpenUsecase(kUsecase, {}), ZOX_OK);
  StartFailingTransfer(group[1]);
  EXPECT_EQ(group.EnterSleep(), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("EnterSleep: Failed to enter sleep for pixel pipe 1\n"));

  // The sleep used up the first failure, so the close needs another transfer that fails.
  StartFailingTransfer(group[1]);
  EXPECT_EQ(group.CloseUsecase(), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("CloseUsecase: Failed to close usecase for pixel pipe 1\n"));
  // Pipe 0 was closed, pipe 1 stays open because its close failed, and pipe 2 was never reached.
  EXPECT_THAT((std::vector{IsOpen(group[0]), IsOpen(group[1]), IsOpen(group[2])}), ElementsAre(false, true, true));
  // No failure is armed any more, so closing again finishes the remaining pipes.
  EXPECT_EQ(group.CloseUsecase(), ZOX_OK);
}

TEST(RoiIterator, CutsTheLastTilesToTheFrame) {
  const RoiDesc first{.row = 10, .col = 20, .width = 64, .height = 32};
  std::vector<std::pair<int, int>> shapes;
  // The 100x50 area is measured from the corner of the first tile, so it ends at column 120 and
  // row 60. The second tile starts at column 84 and keeps 120 - 84 = 36 columns; the second row of
  // tiles starts at 42 and keeps 18 rows.
  for (RoiIterator tile(first, 100, 50); !tile.Done(); tile.UpdateRoiShape()) {
    shapes.emplace_back(tile.current.width, tile.current.height);
    tile.current.col += first.width;
    // Past the right edge the walk goes back to the first column, one tile lower. This drops the
    // width and height, which UpdateRoiShape sets again before the next round.
    if (tile.Done()) tile.current = {.row = tile.current.row + first.height, .col = first.col};
  }
  EXPECT_THAT(shapes, ElementsAre(Pair(64, 32), Pair(36, 32), Pair(64, 18), Pair(36, 18)));

  // Negative sizes give no tiles at all, and neither does a place above the first tile.
  EXPECT_TRUE(RoiIterator({.width = -1, .height = 8}, 100, 50).Done());
  EXPECT_TRUE(RoiIterator(first, 100, -1).Done());
  RoiIterator tile(first, 100, 50);
  --tile.current.row;
  EXPECT_TRUE(tile.Done());
}

}  // namespace
}  // namespace zox::pixel_pipe
