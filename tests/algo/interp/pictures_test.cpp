// What the module draws, on every route.
#include <gtest/gtest.h>

#include "algo/interp/frame_checks.h"
#include "algo/interp/plain_interpolation.h"
#include "support/hashes.h"
#include "support/log_capture.h"

namespace test {
namespace {

using Line = std::vector<int>;

uint32_t LumaCrc(const AlgoFrame& frame) {
  return Crc32(&frame.luma(0, 0), frame.stride(), frame.width(), frame.height());
}

// A chroma line holds both components in turn, so it has as many bytes as a luma line, and there
// are half as many lines.
uint32_t ChromaCrc(const AlgoFrame& frame) {
  return Crc32(&frame.chroma(0, 0), frame.stride(), frame.width(), frame.height() / 2);
}

// Every pixel, weight and factor different; no vectors yet.
InterpCase BusyCase() {
  InterpCase given(256, 128);
  given.prev.FillLuma([](int x, int y) { return 7 * x + 13 * y + (x * y >> 4); });
  given.next.FillLuma([](int x, int y) { return 5 * x + 11 * y + (x * y >> 3) + 60; });
  given.prev.FillChroma([](int x, int y) { return 3 * x + 17 * y + 9; });
  given.next.FillChroma([](int x, int y) { return 9 * x + 5 * y + 100; });
  // The two weights of a block add up to 64 whatever the remainder.
  given.blend.Fill([](int r, int c) { return Mv((7 * r + 11 * c) % 65, 64 - (7 * r + 11 * c) % 65); });
  given.fallback.Fill([](int r, int c) { return Mv((r + c) % 5 == 0 ? r * c % 65 : 0, 0); });
  given.t = 100;
  return given;
}

class Drawn : public testing::TestWithParam<InterpRoute> {
 protected:
  // A failed ASSERT leaves just this helper; the calling test goes on with its comparisons.
  void Draw(InterpCase& given) { ASSERT_EQ(Interpolate(given, GetParam()), ZOX_OK); }
};

INSTANTIATE_TEST_SUITE_P(Routes, Drawn, testing::ValuesIn(kInterpRoutes), [](const auto& info) {
  return info.param.reference ? "Reference" : "Threads" + std::to_string(info.param.num_threads);
});

TEST_P(Drawn, WholeArithmeticHasItsFingerprint) {
  InterpCase given = BusyCase();
  // The outer two blocks keep zero vectors. A vector also acts on the neighbouring blocks, and at
  // most 7 pixels across, so column 1 reads no further left than 8 - 7 = 1 and nothing is logged.
  for (int r = 2; r < 14; ++r) {
    for (int c = 2; c < 30; ++c) {
      given.backward(r, c) = Mv((3 * r + 5 * c) % 15 - 7, (5 * r + 3 * c) % 13 - 6);
      given.forward(r, c) = Mv((5 * r + 2 * c) % 15 - 7, (2 * r + 7 * c) % 13 - 6);
    }
  }
  LogCapture log;
  Draw(given);
  // One value for all routes: with vectors that stay inside the frame they must agree to the bit.
  EXPECT_EQ(LumaCrc(given.out), 0x9674b3efu);
  EXPECT_EQ(ChromaCrc(given.out), 0xc842822eu);
  EXPECT_EQ(log.Text(), "");
}

TEST_P(Drawn, EqualsThePlainForm) {
  struct Case {
    const char* name;
    int width, height, limit, region_rows, region_cols, t, weight_gain, grad_gain;
  };
  // Widths of 270 and 257 end inside a block, regions of 99 x 99 exceed the grid and so make one
  // pan, and phases 1 and 255 are the outermost that still blend.
  const Case kCases[] = {
      {"each block its own vector", 256, 128, 20, 1, 1, 100, 8, 8},
      {"runs of all lengths", 384, 136, 9, 4, 13, 77, 3, 1},
      {"short runs with half pixels", 256, 128, 2, 5, 5, 128, 255, 255},
      {"far outside the frame", 264, 128, 127, 3, 6, 255, 8, 2},
      {"a partly visible column", 270, 128, 5, 2, 3, 30, 8, 1},
      {"a last pixel that opens a vector", 257, 128, 5, 1, 1, 200, 4, 1},
      {"one pan", 320, 128, 6, 99, 99, 1, 8, 8},
  };
  LogCapture quiet;
  uint32_t seed = 0;
  for (const Case& c : kCases) {
    InterpCase given(c.width, c.height);
    given.Randomise(seed += 2, c.limit, c.region_rows, c.region_cols);
    // Neither side has weight in these blocks, at the left edge as well as further in.
    for (int row : {0, 1, 5, 6}) given.blend(row, 0) = given.blend(row, 8) = given.blend(row, 9) = {};
    given.t = c.t;
    // Runs against t, so that exchanging the two phases shows, except in the case where t is 128.
    given.t_lfb = 256 - c.t;
    given.config.interp.weight_gain = c.weight_gain;
    given.config.interp.grad_gain = c.grad_gain;
    const AlgoFrame wanted(c.width, c.height);
    PlainInterpolation(given, !GetParam().reference).Draw(wanted);
    Draw(given);
    EXPECT_EQ(Mismatch(given.out, wanted), "") << c.name;
  }
}

TEST_P(Drawn, PanIsShiftedByThePhase) {
  InterpCase given(512, 128);
  given.prev.FillRandom(1);
  // The picture moves 8 pixels to the right from prev to next, hence forward vectors of 8 and
  // backward ones of -8.
  given.next.FillLuma([&](int x, int y) { return given.prev.luma(std::max(x - 8, 0), y); });
  given.next.FillChroma([&](int x, int y) { return given.prev.chroma(std::max(x - 8, 0), y); });
  given.forward.Fill([](int, int c) { return Mv(c < 2 ? 0 : 8, 0); });
  given.backward.Fill([](int, int c) { return Mv(c < 62 ? -8 : 0, 0); });
  for (int t : {64, 128, 192}) {
    given.t = t;
    Draw(given);
    for (int y = 0; y < 128; ++y) {
      // The shift is 8 * t / 256 = t / 32, so 2, 4 or 6 pixels, which are whole pairs in chroma.
      // Pixels 24 to 487 are columns 3 to 60, the ones whose neighbours all carry the pan.
      ASSERT_EQ(Samples(&given.out.luma(24, y), 464), Samples(&given.prev.luma(24 - t / 32, y), 464));
      ASSERT_EQ(Samples(&given.out.chroma(24, y / 2), 464), Samples(&given.prev.chroma(24 - t / 32, y / 2), 464));
    }
  }
}

TEST_P(Drawn, LastPhaseWithAllWeightOnNextIsTheNextFrame) {
  InterpCase given(2048, 128);  // the widest frame
  given.prev.FillRandom(1);
  given.next.FillRandom(2);
  // The map decides the mix of the two sides; the phase scales the vectors, which are zero here.
  given.blend.Fill(PanVectors(64, 0));
  given.t = given.t_lfb = 255;
  Draw(given);
  EXPECT_EQ(Mismatch(given.out, given.next), "");
}

TEST_P(Drawn, AVectorFadesIntoItsNeighbours) {
  InterpCase given(256, 128);
  given.next.FillLuma([](int x, int) { return x; });
  given.blend.Fill(PanVectors(64, 0));
  given.backward(5, 5) = Mv(-16, 0);
  Draw(given);
  // The shift is 2 pixels at most, from x = 40 (42) to 48 (50), and none at 34 and 54: the
  // neighbours' vectors are mixed in, so the block has no hard edge.
  EXPECT_EQ(Samples(&given.out.luma(34, 44), 21),
            (Line{34, 35, 37, 38, 39, 40, 42, 43, 44, 45, 46, 47, 48, 49, 50, 50, 51, 52, 53, 53, 54}));
}

TEST_P(Drawn, WeightMovesAwayFromAnEdgeThatOnlyOneSideHas) {
  InterpCase given(256, 128);
  given.prev.FillLuma(Flat(80));
  given.next.FillLuma([](int x, int) { return x < 100 ? 0 : 200; });
  // Half of each side: (80 + 0) / 2 = 40 left of the edge and (80 + 200) / 2 = 140 right of it.
  const Line uncorrected = {40, 40, 40, 40, 40, 40, 40, 140, 140, 140, 140, 140, 140, 140};
  Draw(given);
  EXPECT_EQ(Samples(&given.out.luma(93, 20), 14), (Line{40, 40, 80, 80, 80, 80, 80, 80, 80, 80, 80, 80, 140, 140}));
  EXPECT_EQ(Samples(&given.out.luma(93, 3), 14), uncorrected);

  // Either gain at 0 switches the correction off. Each is set back afterwards, so that the other
  // is tried alone.
  for (uint8_t* gain : {&given.config.interp.weight_gain, &given.config.interp.grad_gain}) {
    *gain = 0;
    Draw(given);
    EXPECT_EQ(Samples(&given.out.luma(93, 20), 14), uncorrected);
    *gain = 8;
  }
}

TEST_P(Drawn, FallbackMixesInThePlainBlend) {
  InterpCase given(256, 128);
  given.prev = AlgoFrame(256, 128, 90);
  given.next = AlgoFrame(256, 128, 190);
  given.prev.FillLuma(Flat(100));
  given.next.FillLuma(Flat(200));
  // 20 of 64 parts come from the plain blend, here the previous frame: (44 * 150 + 20 * 100) / 64
  // = 134.4 in luma and (44 * 140 + 20 * 90) / 64 = 124.4 in chroma.
  given.fallback.Fill(PanVectors(20, 0));
  Draw(given);
  EXPECT_EQ(Mismatch(given.out, Flat(134), Flat(124)), "");
}

TEST_P(Drawn, ABlockOnTheLastLineLosesItsFraction) {
  InterpCase given(256, 128);
  given.next.FillLuma([](int, int y) { return y + 50; });
  given.blend.Fill(PanVectors(64, 0));
  given.backward.Fill(PanVectors(0, -1));
  given.t = 100;
  Draw(given);
  EXPECT_EQ(Mismatch(
                given.out, [](int, int y) { return y + (y < 120 ? 51 : 50); }, Flat(0)),
            "");
}

TEST_P(Drawn, MapBytesAboveFullWeightCountAsFull) {
  InterpCase given(256, 128);
  given.next.FillRandom(1);
  given.blend.Fill(PanVectors(200, 0));
  Draw(given);
  EXPECT_EQ(Mismatch(given.out, given.next), "");
}

TEST_P(Drawn, RepeatsAFrameAtTheEndsAndWhenToldTo) {
  enum Result { kPrevious = 100, kNext = 200, kMix = 150 };
  const struct {
    int t;
    bool left, right;
    // When both sides are marked, the previous frame wins. Phases 1 and 255 both give 150, as the
    // map and not the phase sets the mix.
    Result result;
  } kCases[] = {{-3, false, false, kPrevious}, {0, false, false, kPrevious}, {1, false, false, kMix},
                {255, false, false, kMix},     {256, false, false, kNext},   {200, true, false, kPrevious},
                {100, false, true, kNext},     {100, true, true, kPrevious}};
  InterpCase given(264, 128);
  given.prev = AlgoFrame(264, 128, kPrevious);
  given.next = AlgoFrame(264, 128, kNext);
  for (const auto& c : kCases) {
    given.t = c.t;
    given.left_equiv = c.left;
    given.right_equiv = c.right;
    Draw(given);
    EXPECT_EQ(Mismatch(given.out, Flat(c.result), Flat(c.result)), "") << c.t;
    if (c.result == kMix) continue;
    // Pixel 300 lies beyond the width of 264. A repeated frame brings its padding along, except on
    // the vector route with one thread, which leaves zeros there.
    const bool clears_padding = !GetParam().reference && GetParam().num_threads == 1;
    EXPECT_EQ(given.out.luma(300, 7), clears_padding ? 0 : c.result);
  }
}

TEST_P(Drawn, OnlyTheVectorRouteClearsThePadding) {
  InterpCase given(1000, 128);
  Draw(given);
  const Line padding(24, GetParam().reference ? kUnwritten : 0);
  for (int y = 0; y < 128; ++y) {
    ASSERT_EQ(Samples(&given.out.luma(1000, y), 24), padding);
    ASSERT_EQ(Samples(&given.out.chroma(1000, y / 2), 24), padding);
  }
}

TEST_P(Drawn, BlendsTheRimAroundBlackBars) {
  InterpCase given(1920, 1080);
  given.prev = AlgoFrame(1920, 1080, 100);
  given.next = AlgoFrame(1920, 1080, 200);
  given.t = 64;
  given.box = {140, 939, 0, 1919};
  given.outer_box = {104, 975, 0, 1919};
  // Lines between the outer box and the picture get the plain blend at phase 64, which is 125.
  // Lines beyond the outer box stay at 150 like the picture.
  const auto rim = [](int first, int picture_first, int picture_last, int last) {
    return [=](int, int y) { return y >= first && y <= last && (y < picture_first || y > picture_last) ? 125 : 150; };
  };
  Draw(given);
  EXPECT_EQ(Mismatch(given.out, rim(104, 140, 939, 975), rim(52, 70, 469, 487)), "");

  // With this at 0 the outer box no longer limits the blend, which reaches the frame's edges.
  // Chroma columns go by pairs of bytes, so 101 moves down to 100 and 1700 up to 1701.
  given.config.fallback.EN_FB = 0;
  given.box = {140, 939, 101, 1700};
  const auto outside = [](int top, int bottom, int left, int right) {
    return [=](int x, int y) { return y < top || y > bottom || x < left || x > right ? 125 : 150; };
  };
  Draw(given);
  EXPECT_EQ(Mismatch(given.out, outside(140, 939, 101, 1700), outside(70, 469, 100, 1701)), "");
}

TEST_P(Drawn, RefusesAFrameWiderThanItsStrips) {
  InterpCase given(2049, 128);
  LogCapture log;
  EXPECT_EQ(Interpolate(given, GetParam()), ZOX_FAILED);
  const std::string function = GetParam().reference ? "ZOD_FrameInterpolationCommon" : "FrameInterpolation";
  EXPECT_EQ(log.Texts().at(0), function + " ERROR: Maximum supported width is 2048 but got 2049\n");
  EXPECT_TRUE(IsUnwritten(given.out));
}

TEST(ReferencePath, TakesTheNearestPixelsOutsideTheFrameAndSaysSoOnce) {
  InterpCase given = BusyCase();
  // The components run from -127 to 127, so many blocks read outside the frame, yet each message
  // appears once.
  given.backward.Fill([](int r, int c) { return Mv((37 * r + 91 * c) % 255 - 127, (53 * r + 29 * c) % 255 - 127); });
  given.forward.Fill([](int r, int c) { return Mv((29 * r + 53 * c) % 255 - 127, (91 * r + 37 * c) % 255 - 127); });
  LogCapture log;
  EXPECT_EQ(Interpolate(given, kReferencePath), ZOX_OK);
  EXPECT_EQ(LumaCrc(given.out), 0x0730ddd9u);
  EXPECT_EQ(ChromaCrc(given.out), 0x68428271u);
  EXPECT_EQ(log.Text(),
            "get_mv_9candidates: mv_bw_scaled not in frame range\n"
            "get_mv_9candidates: mv_fw_scaled not in frame range\n"
            "unidir_blend_mod: Error: Candidate clipping is not supported\n");
}

TEST(ReferencePath, ReportsAPartlyVisibleColumnOnce) {
  // 260 / 8 = 32.5, so the last column shows 4 of its 8 pixels. With zero vectors this alone
  // brings up the message.
  InterpCase given(260, 128);
  LogCapture log;
  EXPECT_EQ(Interpolate(given, kReferencePath), ZOX_OK);
  EXPECT_EQ(log.Text(), "unidir_blend_mod: Error: Candidate clipping is not supported\n");
}

}  // namespace
}  // namespace test
