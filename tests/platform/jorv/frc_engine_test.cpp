#include "jorv/frc_engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <deque>

#include "engine_pool/engine_pool.h"
#include "support/allocation_count.h"
#include "support/fint_run.h"
#include "support/pictures.h"

namespace {

using namespace test;
using testing::Each;

constexpr int kWidth = 288;  // more than one piece of a strip
constexpr int kHeight = 128;

Picture Frame(const Scene& scene, double time) { return Draw(scene, time, kWidth, kHeight); }

Picture Inside(const Picture& picture, int rim = 24) {
  return Picture::From(&picture.luma[rim * kWidth + rim], &picture.chroma[rim / 2 * kWidth + rim], kWidth,
                       kWidth - 2 * rim, kHeight - 2 * rim);
}

double LumaPsnr(const Picture& a, const Picture& b) { return Psnr(MeanSquaredError(a.luma, b.luma)); }

Picture Interpolate(jorv::FrcEngine& engine, const FintRun& run, const Picture& previous, const Picture& next) {
  run.previous.Write(previous);
  run.next.Write(next);
  EXPECT_EQ(engine.Run(run.param), JORV_OK);
  return run.output.Read();
}

Picture Interpolate(const FintRun& run, const Picture& previous, const Picture& next) {
  jorv::FrcEngine engine;
  return Interpolate(engine, run, previous, next);
}

const FintRun::Options kFormats[] = {
    {IMAGE_FMT_NV12, IMAGE_FMT_NV12},           {IMAGE_FMT_NV12, IMAGE_FMT_NV12_BREL},
    {IMAGE_FMT_NV21_BREL, IMAGE_FMT_NV21},      {IMAGE_FMT_P010, IMAGE_FMT_P010},
    {IMAGE_FMT_P010_BREL, IMAGE_FMT_TP10_BREL}, {IMAGE_FMT_TP10_BREL, IMAGE_FMT_P010_BREL},
};

TEST(FrcEngine, CopiesExactlyInEveryFormat) {
  const Picture previous = Frame(Pan(3, 1), 0), next = Frame(Pan(3, 1), 1);
  for (const FintRun::Options& formats : kFormats) {
    SCOPED_TRACE(testing::Message() << formats.input_format << " to " << formats.output_format);
    FintRun run(kWidth, kHeight, formats);
    run.param.phase[0] = run.param.fallback_phase[0] = 0;
    run.blend.Fill(64, 64);
    run.fallback.Fill(64, 64);
    EXPECT_TRUE(Interpolate(run, previous, next) == previous);

    run.param.phase[0] = run.param.fallback_phase[0] = 255;
    run.blend.Fill(64, 0);
    run.fallback.Fill(0, 0);
    EXPECT_TRUE(Interpolate(run, previous, next) == next);
  }
}

TEST(FrcEngine, MixesFlatFramesByPhaseAndFallback) {
  const struct {
    int phase, fallback, fallback_phase, expected;
  } cases[] = {{128, 0, 1, 150},  {64, 0, 1, 125},    {128, 64, 1, 100}, {128, 64, 255, 199},
               {128, 32, 1, 125}, {128, 200, 1, 100}, {0, 0, 1, 100},    {256, 0, 1, 200}};
  for (const auto& c : cases) {
    FintRun run(kWidth, kHeight);
    run.SetPhase(c.phase);
    run.fallback.Fill(c.fallback, 0);
    run.param.fallback_phase[0] = c.fallback_phase;
    const Picture drawn = Interpolate(run, Picture::Blank(kWidth, kHeight, 100), Picture::Blank(kWidth, kHeight, 200));
    EXPECT_TRUE(drawn == Picture::Blank(kWidth, kHeight, c.expected)) << c.expected << " is " << +drawn.luma[0];
  }
}

TEST(FrcEngine, MovesAPanHalfWayExactly) {
  const Scene pan = Pan(6, -4);
  FintRun run(kWidth, kHeight);
  run.SetMotion(6, -4);
  EXPECT_EQ(Inside(Interpolate(run, Frame(pan, 0), Frame(pan, 1))).luma, Inside(Frame(pan, 0.5)).luma);
}

// A pan along one axis has every pixel in one of the two frames, right up to the edges.
TEST(FrcEngine, DrawsLumaAndChromaToTheEdgesInEveryFormatAndBlockSize) {
  const Scene pan = Pan(16, 0);
  const Picture previous = Frame(pan, 0), next = Frame(pan, 1), wanted = Frame(pan, 0.25);
  for (FintRun::Options options : kFormats) {
    for (int block_size : {8, 16}) {
      SCOPED_TRACE(testing::Message() << options.input_format << " to " << options.output_format << ", " << block_size);
      options.block_size = block_size;
      FintRun run(kWidth, kHeight, options);
      run.SetMotion(16 * 8 / block_size, 0);
      run.SetPhase(64);
      const Picture drawn = Interpolate(run, previous, next);
      EXPECT_TRUE(Inside(drawn) == Inside(wanted));
      EXPECT_GT(LumaPsnr(drawn, wanted), 42);
    }
  }
}

// The same vectors with 16-bit components.
Buffer Widened(const FintRun::Field& field) {
  Buffer wide(2 * field.memory.size());
  std::copy_n(reinterpret_cast<const int8_t*>(field.memory.data()), field.memory.size(),
              reinterpret_cast<int16_t*>(wide.data()));
  return wide;
}

TEST(FrcEngine, DrawsFourOutputsFrom16BitVectorsLikeEachAloneFrom8BitVectors) {
  const Scene scene = Disc(kWidth, kHeight);
  const Picture previous = Frame(scene, 0), next = Frame(scene, 2);
  std::deque<FintRun> singles;
  std::deque<Buffer> vectors;
  std::vector<Picture> wanted;
  FintRun run(kWidth, kHeight);
  JorvfrcParam& param = run.param;
  param.mv_size = JORV_MV_16BIT;
  param.num_outputs = kJorvfrcMaxOutputs;
  for (int i = 0; i < param.num_outputs; ++i) {
    FintRun& single = singles.emplace_back(kWidth, kHeight);
    single.SetMotion(-4 + i, i);
    single.SetPhase(50 * (i + 1));
    single.fallback.Fill(8 * i, 0);
    single.param.fallback_phase[0] = i < 2 ? 1 : 255;
    wanted.push_back(Interpolate(single, previous, next));
    single.output.memory().Fill(0);

    const JorvfrcParam& from = single.param;
    param.phase[i] = from.phase[0];
    param.fallback_phase[i] = from.fallback_phase[0];
    param.output[i] = from.output[0];
    param.forward[i] = param.backward[i] = {.size = 2 * from.forward[0].size, .stride = 2 * from.forward[0].stride};
    param.blend[i] = param.fallback[i] = from.blend[0];
    param.tail.output[i] = from.tail.output[0];
    param.tail.output_format[i] = from.tail.output_format[0];
    param.tail.forward[i] = vectors.emplace_back(Widened(single.forward)).data();
    param.tail.backward[i] = vectors.emplace_back(Widened(single.backward)).data();
    param.tail.blend[i] = from.tail.blend[0];
    param.tail.fallback[i] = from.tail.fallback[0];
  }
  Interpolate(run, previous, next);
  for (int i = 0; i < param.num_outputs; ++i) EXPECT_TRUE(singles[i].output.Read() == wanted[i]) << i;
}

TEST(FrcEngine, Follows16BitVectorsBeyondTheRangeOf8Bits) {
  const Scene pan = Pan(132, 0);
  FintRun run(kWidth, kHeight);
  run.SetMotion(1, 0);
  const Buffer forward = Widened(run.forward), backward = Widened(run.backward);
  for (const Buffer* field : {&forward, &backward}) {
    for (size_t i = 0; i < field->size() / 2; ++i) reinterpret_cast<int16_t*>(field->data())[i] *= 132;
  }
  run.param.mv_size = JORV_MV_16BIT;
  run.param.forward[0] = run.param.backward[0] = {.size = static_cast<uint32_t>(forward.size()), .stride = 1024};
  run.param.tail.forward[0] = forward.data();
  run.param.tail.backward[0] = backward.data();
  EXPECT_GT(LumaPsnr(Interpolate(run, Frame(pan, 0), Frame(pan, 1)), Frame(pan, 0.5)), 40);
}

TEST(FrcEngine, KeepsTenBitsAndClearsTheRest) {
  FintRun run(kWidth, kHeight, {IMAGE_FMT_P010, IMAGE_FMT_P010});
  const auto samples = [](const FormattedFrame& frame) { return reinterpret_cast<uint16_t*>(frame.memory().data()); };
  const int count = kWidth * kHeight * 3 / 2;
  std::fill_n(samples(run.previous), count, 1021 << 6 | 0x3F);
  std::fill_n(samples(run.next), count, 1023 << 6 | 0x3F);
  ASSERT_EQ(jorv::FrcEngine().Run(run.param), JORV_OK);
  EXPECT_EQ(std::count(samples(run.output), samples(run.output) + count, 1022 << 6), count);
}

TEST(FrcEngine, BlendsTheRimBetweenTheBoxes) {
  const Scene pan = Pan(8, 0);
  const Picture previous = Frame(pan, 0), next = Frame(pan, 1);
  FintRun run(kWidth, kHeight);
  run.SetMotion(8, 0);
  const Picture moved = Interpolate(run, previous, next);
  const struct {
    JorvfrcBox inner;
    int first_moved, end_moved;
  } cases[] = {{{20, 99, 0, kWidth - 1}, 20, 100}, {{64, 63, 0, kWidth - 1}, 0, 0}};  // the second: an all-black frame
  for (const auto& c : cases) {
    run.param.black_border_enable = 1;
    run.param.inner_box = c.inner;
    run.param.outer_box = {10, 109, 0, kWidth - 1};
    std::vector<uint8_t> wanted = moved.luma;
    for (int i = 10 * kWidth; i < 110 * kWidth; ++i) {
      if (i < c.first_moved * kWidth || i >= c.end_moved * kWidth) wanted[i] = (previous.luma[i] + next.luma[i]) / 2;
    }
    EXPECT_EQ(Interpolate(run, previous, next).luma, wanted);
  }
}

// The frames have exactly their size, so the address sanitizer sees any read outside.
TEST(FrcEngine, GivesTheSameBytesOnAnyNumberOfThreadsForWildFields) {
  const Scene scene = Disc(kWidth, kHeight);
  const Picture previous = Frame(scene, 0), next = Frame(scene, 3);
  FintRun run(kWidth, kHeight);
  Random random(1);
  for (const auto* field : {&run.forward, &run.blend, &run.fallback})
    random.Fill(field->memory.data(), field->memory.size());
  std::transform(run.forward.memory.begin(), run.forward.memory.end(), run.backward.memory.begin(), std::negate());

  const Picture on_all = Interpolate(run, previous, next);
  engine_pool::LimitThreads(1);
  EXPECT_TRUE(Interpolate(run, previous, next) == on_all);
  engine_pool::LimitThreads(INT32_MAX);
}

// Whole-pixel fields that see the thing where it is in each frame, and still ground everywhere else.
TEST(FrcEngine, KeepsASmallFastThingBeforeAStillGround) {
  const Scene scene = [](double x, double y, double time) {
    const double u = x - 96 - 48 * time;
    return u >= 0 && u < 16 && y >= 56 && y < 72 ? 255 - Texture(u + 900, y) / 4 : Texture(x, y);
  };
  FintRun run(kWidth, kHeight);
  for (int row : {7, 8}) {
    for (int col : {12, 13}) {
      run.forward.memory[512 * row + 2 * col] = 48;
      run.backward.memory[512 * row + 2 * (col + 6)] = static_cast<uint8_t>(-48);
    }
  }
  const int centre = 64 * kWidth + 128;
  EXPECT_NEAR(Interpolate(run, Frame(scene, 0), Frame(scene, 1)).luma[centre], Frame(scene, 0.5).luma[centre], 20);
}

TEST(FrcEngine, BendsThePathOfWhatSpeedsUpButNotAfterASeek) {
  const Scene scene = [](double x, double y, double time) { return Texture(x - 8 * time - 4 * time * time, y); };
  const auto second_interval = [&](double start_of_first) {
    jorv::FrcEngine engine;
    FintRun run(kWidth, kHeight);
    run.SetMotion(12, 0);
    Interpolate(engine, run, Frame(scene, 0), Frame(scene, start_of_first));
    run.SetMotion(20, 0);
    const Picture drawn = Interpolate(engine, run, Frame(scene, 1), Frame(scene, 2));
    EXPECT_TRUE(Interpolate(engine, run, Frame(scene, 1), Frame(scene, 2)) == drawn) << "the same interval again";
    return Inside(drawn, 40);
  };
  const Picture truth = Inside(Frame(scene, 1.5), 40), straight = Inside(Frame(Pan(22, 0), 1), 40);
  EXPECT_GT(LumaPsnr(second_interval(1), truth), LumaPsnr(straight, truth) + 6);
  EXPECT_EQ(second_interval(1.01).luma, straight.luma);
}

TEST(FrcEngine, RefusesACompressedFrameThatNobodyWrote) {
  FintRun run(kWidth, kHeight, {IMAGE_FMT_NV12_BREL, IMAGE_FMT_NV12});
  run.previous.Write(Picture::Blank(kWidth, kHeight, 9));
  EXPECT_EQ(jorv::FrcEngine().Run(run.param), JORV_BAD_FRAME);
  EXPECT_THAT(run.output.Read().luma, Each(0));
}

TEST(FrcEngine, WritesGradientsAndZeroStatistics) {
  FintRun run(kWidth, kHeight);
  run.previous.Write(Frame([](double x, double, double) { return x < 102 ? 10 : 50; }, 0));
  run.next.Write(
      Frame([](double x, double y, double) { return (std::fmod(x, 4) < 2) == (std::fmod(y, 4) < 2) ? 0 : 255; }, 0));
  constexpr uint32_t kCols = kWidth / 4, kSize = kCols * kHeight / 4;
  const Buffer forward(kSize), backward(kSize), stats(64, 0xA5);
  run.param.mode = JORVFRC_GRADIENT;
  run.param.forward_gradient = run.param.backward_gradient = {.size = kSize, .stride = kCols};
  run.param.stats_enable = 1;
  run.param.stats.size = stats.size();
  run.param.tail.forward_gradient = forward.data();
  run.param.tail.backward_gradient = backward.data();
  run.param.tail.stats = stats.data();

  ASSERT_EQ(jorv::FrcEngine().Run(run.param), JORV_OK);
  for (uint32_t cell = 0; cell < kSize; ++cell) ASSERT_EQ(forward[cell], cell % kCols == 25 ? 20 : 0) << cell;
  EXPECT_EQ(backward[5 * kCols + 5], 255);
  EXPECT_EQ(std::count(stats.begin(), stats.end(), 0), 64);
}

TEST(FrcEngine, AllocatesOnlyAtTheFirstRunOfASize) {
  jorv::FrcEngine engine;
  FintRun run(kWidth, kHeight);
  Interpolate(engine, run, Frame(Pan(2, 2), 0), Frame(Pan(2, 2), 1));
  run.previous.Write(Frame(Pan(2, 2), 2));
  const uint64_t before = AllocationCount();
  ASSERT_EQ(engine.Run(run.param), JORV_OK);
  EXPECT_EQ(AllocationCount(), before);
}

}  // namespace
