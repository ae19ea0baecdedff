// Rates, clips and pictures.
#include <png.h>

#include "host/png.h"
#include "host/y4m.h"
#include "host_test.h"

namespace host_test {
namespace {

using Y4m = HostTest;
using Png = HostTest;
using Output = HostTest;

TEST(FrameRates, AreNumbersOrFractions) {
  // Fractions are reduced, as 12.50 to 25/2, and 59.94 becomes the exact broadcast rate rather
  // than 2997/50. An empty expectation means that the text is refused.
  const std::pair<const char*, const char*> cases[] = {
      {"60", "60/1"},
      {"12.50", "25/2"},
      {"120/2", "60/1"},
      {"30000:1001", "30000/1001"},
      {"59.94", "60000/1001"},
      {"", ""},
      {"0", ""},
      {"30/0", ""},
      {"-30", ""},
      {"1e3", ""},
      {"1.2.3", ""},
      {"30/", ""},
      {".", ""},
      {"4294967295", ""},
      {"0.00000000001", ""},
  };
  for (const auto& [text, expected] : cases) {
    const std::optional<FrameRate> rate = ParseFrameRate(text);
    EXPECT_EQ(rate ? std::to_string(rate->frames) + "/" + std::to_string(rate->seconds) : "", expected) << text;
  }
}

// Only the size and the rate need to be understood; the remaining fields must reach the output
// unchanged.
TEST_F(Y4m, GoesThroughWithItsOtherFields) {
  const std::string header = "YUV4MPEG2 W5 H3 F25:1 Ip A16:15 C420paldv XCOLORRANGE=FULL\n";
  const std::string record = FrameRecord(NoiseFrame(5, 3, 1));
  // For 5x3 the chroma planes round up to 3x2: 6 bytes of marker, 15 of luma and twice 6 of
  // chroma.
  ASSERT_EQ(record.size(), 6u + 15 + 2 * 6);
  // The first frame carries a parameter after its marker. The reader must skip it, and the writer
  // leaves it out, so the output has two plain records.
  WriteFile("in", header + "FRAME Xa=b" + record.substr(5) + record);

  Y4mReader reader;
  Y4mWriter writer;
  ASSERT_EQ(reader.Open("in").message, "");
  EXPECT_TRUE(reader.header().IsFullRange());
  ASSERT_EQ(writer.Open("out", reader.header()).message, "");
  for (PlanarFrame frame(5, 3); !reader.AtEnd();) {
    ASSERT_EQ(reader.Read(frame).message, "");
    ASSERT_EQ(writer.Write(frame).message, "");
  }
  ASSERT_EQ(writer.Close().message, "");
  EXPECT_EQ(ReadFile("out"), header + record + record);
}

TEST_F(Y4m, SaysWhatIsWrong) {
  // A 2x2 frame has 4 + 1 + 1 = 6 bytes, so five digits are a cut frame and seven push the next
  // marker out of place. The width 4294967298 is 2^32 + 2 and would pass as 2 if it wrapped to 32
  // bits. The escape character must come out as a question mark, not reach the terminal.
  const std::pair<std::string, const char*> cases[] = {
      {"", "in: it is empty"},
      {"RIFF....AVI ", "no Y4M clip"},
      {"YUV4MPEG2 W2 H2 F30:1", "header has no end"},
      {"YUV4MPEG2 " + std::string(5000, 'X') + "\n", "header has no end"},
      {"YUV4MPEG2 W2 F30:1\n", "no valid size"},
      {"YUV4MPEG2 W-2 H2 F30:1\n", "no valid size"},
      {"YUV4MPEG2 W4294967298 H2 F30:1\n", "no valid size"},
      {"YUV4MPEG2 W2 H2 F0:0\n", "no valid frame rate"},
      {"YUV4MPEG2 W2 H2 F30:1 C420p12\n", "colour format is C420p12; only 4:2:0 of 8 or 10 bits"},
      {"YUV4MPEG2 W2 H2 F30:1 C\033[2J\n", "colour format is C?[2J;"},
      {"YUV4MPEG2 W2 H2 F30:1 It\n", "deinterlace"},
      {"YUV4MPEG2 W2 H2 F30:1 Ib\n", "deinterlace"},
      {"YUV4MPEG2 W2 H2 F30:1 Im\n", "deinterlace"},
      {"YUV4MPEG2 W2 H2 F30:1\nFRA", "frame 0 is cut off"},
      {"YUV4MPEG2 W2 H2 F30:1\nFRAME\n123456FRAME\n12345", "frame 1 is cut off"},
      {"YUV4MPEG2 W2 H2 F30:1\nFRAME\n1234567FRAME\n123456", "frame 1 does not begin with FRAME"},
  };
  for (const auto& [bytes, message] : cases) {
    WriteFile("in", bytes);
    Y4mReader reader;
    Status status = reader.Open("in");
    // Either Open or a later Read may fail; the loop stops at the first error. If nothing fails,
    // the message is empty and the check below does not match.
    for (PlanarFrame frame(2, 2); status.ok() && !reader.AtEnd();) status = reader.Read(frame);
    EXPECT_THAT(status.message, HasSubstr(message));
  }
  // The message is about reading because a directory can be opened but not read.
  EXPECT_EQ(Y4mReader().Open(".").message, "cannot read .: Is a directory");
}

TEST_F(Png, HoldsTheFramesColours) {
  const struct {
    // The clip's size is given apart from the frame's because it selects the colour matrix: a
    // frame 721 high gets BT.709 from a clip of that height, but BT.601 when it was enlarged from
    // 1024x576.
    uint32_t height, clip_width, clip_height, bits;
    bool full_range;
    uint16_t y, u, v;
    std::vector<int> rgb;
  } cases[] = {
      {3, 61, 3, 8, false, 81, 90, 240, {255, 0, 0}},        // BT.601
      {721, 61, 721, 8, false, 173, 42, 26, {0, 255, 0}},    // BT.709
      {3, 1280, 536, 8, false, 173, 42, 26, {0, 255, 0}},    // wide
      {721, 1024, 576, 8, false, 81, 90, 240, {255, 0, 0}},  // enlarged
      {3, 61, 3, 8, true, 29, 255, 107, {0, 0, 255}},        // full range
      {3, 61, 3, 10, false, 326, 361, 960, {255, 0, 0}},     // 10 bits
  };
  constexpr uint32_t kWidth = 61;
  for (const auto& c : cases) {
    PlanarFrame frame(kWidth, c.height, c.bits);
    // Fills a range with one sample. The loop ends only when it meets `to` exactly, so the range
    // must be a whole number of samples.
    const auto fill = [&](uint8_t* from, uint8_t* to, uint16_t sample) {
      for (const size_t bytes = c.bits == 8 ? 1 : 2; from != to; from += bytes) std::memcpy(from, &sample, bytes);
    };
    // The planes lie one after another as Y, U and V, so each ends where the next begins.
    fill(frame.y_row(0), frame.u_row(0), c.y);
    fill(frame.u_row(0), frame.v_row(0), c.u);
    fill(frame.v_row(0), frame.data() + frame.size(), c.v);
    ASSERT_EQ(WritePng("a.png", frame, c.clip_width, c.clip_height, c.full_range).message, "");

    png_image image = {.version = PNG_IMAGE_VERSION};
    ASSERT_TRUE(png_image_begin_read_from_file(&image, "a.png")) << image.message;
    std::vector<uint8_t> rgb(PNG_IMAGE_SIZE(image));
    ASSERT_TRUE(png_image_finish_read(&image, nullptr, rgb.data(), 0, nullptr)) << image.message;
    EXPECT_EQ(std::tuple(image.width, image.height, image.format), std::tuple(kWidth, c.height, PNG_FORMAT_RGB));
    // The last pixel is in the last column and row of an odd size, where a slip in the chroma or
    // the row length would show. The tolerance of 1 allows for rounding.
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(rgb[rgb.size() - 3 + i], c.rgb[i], 1);
  }
}

TEST_F(Output, TakesThePlaceOfAnEarlierFileOnlyWhenFinished) {
  namespace fs = std::filesystem;
  WriteFile("target", "earlier");
  // An unusual mode, which a newly created file would hardly get by itself, shows that the old
  // permissions are carried over.
  fs::permissions("target", fs::perms(0662));
  fs::create_symlink("target", "link");
  // The unfinished pass comes first: its file is dropped without Finish, and the second pass then
  // still has to find "earlier". In the other order the target would already be "new".
  for (const bool finish : {false, true}) {
    OutputFile file;
    ASSERT_EQ(file.Open("link").message, "");
    ASSERT_EQ(file.Write("new", 3).message, "");
    EXPECT_EQ(ReadFile("target"), "earlier");
    EXPECT_EQ(finish ? file.Finish().message : "", "");
  }
  EXPECT_EQ(ReadFile("target"), "new");
  EXPECT_EQ(fs::status("target").permissions(), fs::perms(0662));
  // Neither the dropped file nor the finished one may leave a temporary file behind.
  EXPECT_THAT(FileNames(), testing::ElementsAre("link", "target"));
}

}  // namespace
}  // namespace host_test
