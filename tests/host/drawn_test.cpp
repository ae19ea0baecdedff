// The library repeats frames that its vote table has no room for, and does not say so. No clip may run into that.
#include "driver/vote/vote_lookup.h"
#include "host/convert.h"
#include "host/frame_layout.h"
#include "host/y4m.h"
#include "host_test.h"
#include "support/pictures.h"

namespace host_test {
namespace {

// A grey texture that moves 8 pixels to the left each frame. It repeats, which keeps large frames cheap to make.
PlanarFrame PanFrame(uint32_t width, uint32_t height, uint32_t time) {
  constexpr int kTile = 256;
  // The tile is drawn once and shared by later calls.
  static const test::Picture tile = test::Draw(test::Pan(0, 0), 0, kTile, kTile);
  PlanarFrame frame(width, height);
  // This sets the chroma to neutral grey; the luma is overwritten below.
  std::fill_n(frame.data(), frame.size(), 128);
  for (uint32_t y = 0; y < height; ++y) {
    uint8_t* row = frame.y_row(y);
    // Column x shows what was at x + 8 one frame earlier, so at time 1 column 0 holds tile column
    // 8. The remainder wraps the tile around.
    for (uint32_t x = 0; x < width; ++x) row[x] = tile.luma[y % kTile * kTile + (x + 8 * time) % kTile];
  }
  return frame;
}

// Those that kolo_svc.h gives at kolo_svc_open_zod.
TEST(VoteTable, HasTheDocumentedLimitsAndTheHostStaysWithinThem) {
  using namespace zod::driver::impl::vote;
  const VoteMap table = zod::driver::synchronous::impl::CreateVoteMapEkto();
  // EXPECT is used because ASSERT returns without a value, which a function with a result does not
  // allow.
  const auto limit_of = [&](const VoteUsecase& key) {
    VoteConfig vote;
    VoteMetadata metadata;
    EXPECT_EQ(FindLinearInterpVoteConfig(table, key, vote, metadata), 0);
    return static_cast<uint32_t>(metadata.max_frame_area);
  };
  const struct {
    Scale scale;
    int in_rate, out_rate;
    uint32_t limit;
  } cases[] = {{Scale::kNone, 60, 120, 14021984},       {Scale::kOneAndAHalf, 45, 90, 2979840},
               {Scale::kOneAndAHalf, 60, 120, 1458000}, {Scale::kOneAndAHalf, 120, 120, 2979840},
               {Scale::kTwo, 30, 60, 1876598},          {Scale::kTwo, 45, 90, 921600},
               {Scale::kTwo, 60, 120, 518400},          {Scale::kTwo, 120, 120, 1658880}};
  for (const bool portrait : {false, true}) {
    VoteUsecase key = {.input_frame_rate = 60,
                       .output_frame_rate = 120,
                       .fint_en = true,
                       .mvr_en = true,
                       .gme_en = true,
                       .portrait_en = portrait,
                       .upscale_factor = 1};
    EXPECT_EQ(limit_of(key), 2073600u);
    // Half-size motion raises the limit fourfold, from the area of 1920x1080 to that of 3840x2160,
    // and portrait must not change either number.
    key.half_res_mode_en = true;
    EXPECT_EQ(limit_of(key), 8294400u);

    // The key is changed in place, so half_res_mode_en stays on for the cases that follow.
    key.gme_en = false;
    key.brel_en = true;
    for (const auto& c : cases) {
      key.input_frame_rate = c.in_rate;
      key.output_frame_rate = c.out_rate;
      // Scale counts in halves, so dividing by 2 gives the factor that the table is searched by: 3
      // becomes 1.5.
      key.upscale_factor = static_cast<float>(c.scale) / 2;
      for (const VoteLatencyMode mode : {VoteLatencyMode::kMode1, VoteLatencyMode::kMode2}) {
        key.latency_mode = mode;
        EXPECT_EQ(limit_of(key), c.limit);
      }
      // The host may be stricter than the table but not looser, or it would accept clips whose new
      // frames the library then repeats. Clips that are not enlarged are left out of this
      // comparison.
      EXPECT_TRUE(c.scale == Scale::kNone || MaxAreaForNewFrames(c.scale, c.in_rate) <= c.limit) << c.limit;
    }
  }
}

TEST_F(HostTest, FramesAreDrawnAtEverySizeAndRate) {
  const struct {
    uint32_t width, height;
    int in_rate, out_rate;
  } cases[] = {{1920, 1080, 30, 60}, {1919, 1081, 30, 60}, {1920, 1088, 30, 60}, {1088, 1906, 30, 60},
               {2160, 3840, 30, 60}, {320, 192, 15, 60},   {320, 192, 24, 60},   {320, 192, 25, 50},
               {320, 192, 30, 120},  {320, 192, 120, 240}};
  for (const auto& c : cases) {
    const std::string header = "YUV4MPEG2 W" + std::to_string(c.width) + " H" + std::to_string(c.height) + " F" +
                               std::to_string(c.in_rate) + ":1 Ip\n";
    SCOPED_TRACE(header);
    // The two frames differ by one step of the pan, so a frame drawn between them should equal
    // neither, while a repeated one equals one of them.
    const PlanarFrame first = PanFrame(c.width, c.height, 0), second = PanFrame(c.width, c.height, 1);
    WriteFile("in", header + FrameRecord(first) + FrameRecord(second));
    Options options;
    Tally tally;
    ASSERT_EQ(ParseOptions({"--rate", std::to_string(c.out_rate), "in", "out"}, options).message, "");
    ASSERT_EQ(ConvertClip(options, tally).message, "");

    Y4mReader reader;
    ASSERT_EQ(reader.Open("out").message, "");
    PlanarFrame frame(c.width, c.height);
    // The loop covers the outputs before the time of the second input: two from 30 to 60, three
    // from 24 to 60 (2 * 24 is below 60, 3 * 24 is not), four from 15 to 60.
    for (int output = 0; output * c.in_rate < c.out_rate; ++output) {
      ASSERT_EQ(reader.Read(frame).message, "");
      // Output 0 must be a copy and the others must not, so a frame that the library silently
      // repeats fails here.
      EXPECT_EQ(frame == first || frame == second, output == 0) << "output " << output;
    }
  }
}

}  // namespace
}  // namespace host_test
