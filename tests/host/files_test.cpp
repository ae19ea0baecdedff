// Rates, clips and pictures.
#include "host/png.h"
#include "host/y4m.h"
#include "host_test.h"
#include "support/hashes.h"

namespace host_test {
namespace {

using Y4m = HostTest;
using Png = HostTest;

TEST(FrameRates, AreNumbersOrFractions) {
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

TEST_F(Y4m, GoesThroughWithItsOtherFields) {
  const std::string header = "YUV4MPEG2 W5 H3 F25:1 Ip A16:15 C420paldv XCOLORRANGE=FULL\n";
  const std::string record = FrameRecord(NoiseFrame(5, 3, 1));
  ASSERT_EQ(record.size(), 6u + 15 + 2 * 6);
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
  const std::pair<std::string, const char*> cases[] = {
      {"", "in: it is empty"},
      {"RIFF....AVI ", "no Y4M clip"},
      {"YUV4MPEG2 W2 H2 F30:1", "header has no end"},
      {"YUV4MPEG2 " + std::string(5000, 'X') + "\n", "header has no end"},
      {"YUV4MPEG2 W2 F30:1\n", "no valid size"},
      {"YUV4MPEG2 W-2 H2 F30:1\n", "no valid size"},
      {"YUV4MPEG2 W4294967298 H2 F30:1\n", "no valid size"},
      {"YUV4MPEG2 W2 H2 F0:0\n", "no valid frame rate"},
      {"YUV4MPEG2 W2 H2 F30:1 C420p10\n", "colour format is C420p10; only 8-bit 4:2:0"},
      {"YUV4MPEG2 W2 H2 F30:1 C\033[2J\n", "colour format is C?[2J;"},
      {"YUV4MPEG2 W2 H2 F30:1 Im\n", "deinterlace"},
      {"YUV4MPEG2 W2 H2 F30:1\nFRA", "frame 0 is cut off"},
      {"YUV4MPEG2 W2 H2 F30:1\nFRAME\n123456FRAME\n12345", "frame 1 is cut off"},
      {"YUV4MPEG2 W2 H2 F30:1\nFRAME\n1234567FRAME\n123456", "frame 1 does not begin with FRAME"},
  };
  for (const auto& [bytes, message] : cases) {
    WriteFile("in", bytes);
    Y4mReader reader;
    Status status = reader.Open("in");
    for (PlanarFrame frame(2, 2); status.ok() && !reader.AtEnd();) status = reader.Read(frame);
    EXPECT_THAT(status.message, HasSubstr(message));
  }
  EXPECT_EQ(Y4mReader().Open(".").message, "cannot read .: Is a directory");
}

uint32_t BigEndian(const std::string& bytes, size_t at) {
  uint32_t value = 0;
  for (size_t i = at; i < at + 4; ++i) value = value << 8 | static_cast<uint8_t>(bytes.at(i));
  return value;
}

// The filtered rows of a PNG file made of stored blocks, with every checksum verified.
std::string RowsOf(const std::string& png) {
  std::string stream;
  for (size_t at = 8; at < png.size(); at += BigEndian(png, at) + 12) {
    const size_t size = BigEndian(png, at);
    EXPECT_EQ(test::Crc32(&png[at + 4], 0, size + 4, 1), BigEndian(png, at + 8 + size));
    if (png.substr(at + 4, 4) == "IDAT") stream += png.substr(at + 8, size);
  }
  std::string rows;
  size_t at = 2;
  for (bool last = false; !last;) {
    last = stream.at(at) == 1;
    const uint32_t lengths = __builtin_bswap32(BigEndian(stream, at + 1));
    EXPECT_EQ((lengths ^ lengths >> 16) & 0xFFFF, 0xFFFFu);
    rows += stream.substr(at + 5, lengths & 0xFFFF);
    at += 5 + (lengths & 0xFFFF);
  }
  uint64_t sum = 1, sum_of_sums = 0;
  for (const uint8_t byte : rows) sum_of_sums += sum += byte;
  EXPECT_EQ(BigEndian(stream, at), sum_of_sums % 65521 << 16 | sum % 65521);
  return rows;
}

TEST_F(Png, HoldsTheFramesColours) {
  const struct {
    uint32_t height;
    bool full_range;
    uint8_t y, u, v;
    std::vector<int> rgb;
  } cases[] = {
      {3, false, 81, 90, 240, {255, 0, 0}},    // BT.601
      {721, false, 173, 42, 26, {0, 255, 0}},  // BT.709, and several blocks
      {3, true, 29, 255, 107, {0, 0, 255}},
  };
  constexpr uint32_t kWidth = 61;
  for (const auto& c : cases) {
    PlanarFrame frame(kWidth, c.height);
    std::fill(frame.y_row(0), frame.u_row(0), c.y);
    std::fill(frame.u_row(0), frame.v_row(0), c.u);
    std::fill(frame.v_row(0), frame.data() + frame.size(), c.v);
    ASSERT_EQ(WritePng("a.png", frame, c.full_range).message, "");

    const std::string png = ReadFile("a.png");
    EXPECT_EQ(png.substr(0, 8), "\x89PNG\r\n\x1A\n");
    EXPECT_EQ(std::pair(BigEndian(png, 16), BigEndian(png, 20)), std::pair(kWidth, c.height));
    const std::string rows = RowsOf(png);
    ASSERT_EQ(rows.size(), (3 * kWidth + 1) * c.height);
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(static_cast<uint8_t>(rows[rows.size() - 3 + i]), c.rgb[i], 1);
  }
}

}  // namespace
}  // namespace host_test
