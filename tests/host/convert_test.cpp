// Conversions from file to file, and the program around them.
#include "host/convert.h"

#include <sys/wait.h>

#include "host/frame_layout.h"
#include "host/session.h"
#include "host/y4m.h"
#include "host_test.h"
#include "support/log_capture.h"

namespace host_test {
namespace {

class Convert : public HostTest {
 protected:
  // Writes the clip "in" of frames of noise.
  void MakeClip(uint32_t width, uint32_t height, uint32_t frames, const std::string& rate = "30:1") {
    inputs.clear();
    std::string bytes = "YUV4MPEG2 W" + std::to_string(width) + " H" + std::to_string(height) + " F" + rate + " Ip\n";
    for (uint32_t i = 0; i < frames; ++i) bytes += FrameRecord(inputs.emplace_back(NoiseFrame(width, height, i)));
    WriteFile("in", bytes);
  }

  // The message of a run with these arguments; empty for success.
  std::string Run(const std::vector<std::string>& arguments) {
    Options options;
    const Status status = ParseOptions(arguments, options);
    return status.ok() ? ConvertClip(options, tally).message : status.message;
  }

  // The frames of the clip "out": the number of the input that each equals, else a dot.
  std::string Outputs() {
    Y4mReader reader;
    if (Status status = reader.Open("out"); !status.ok()) return status.message;
    std::string outputs;
    for (PlanarFrame frame(reader.header().width, reader.header().height); !reader.AtEnd();) {
      if (Status status = reader.Read(frame); !status.ok()) return status.message;
      const size_t index = std::find(inputs.begin(), inputs.end(), frame) - inputs.begin();
      outputs += index < inputs.size() ? std::to_string(index) : ".";
    }
    return outputs;
  }

  // Every `step`-th of them. Between frames of noise the engine may well repeat one.
  std::string EveryNthOutput(size_t step) {
    const std::string outputs = Outputs();
    std::string picked;
    for (size_t i = 0; i < outputs.size(); i += step) picked += outputs[i];
    return picked;
  }

  LogCapture log;
  std::vector<PlanarFrame> inputs;
  Tally tally;
};

TEST(FrameLayout, ExtendsAFrameWithItsLastColumnAndRow) {
  const PlanarFrame frame = NoiseFrame(101, 51, 1);
  HostPortDesc port;
  ASSERT_EQ(ChoosePort(101, 51, port).message, "");
  const test::Buffer nv12(FrameBytes(port));
  PackFrame(frame, port, nv12.data());
  for (uint32_t y = 0; y < port.height; ++y) {
    for (uint32_t x = 0; x < port.width; ++x) {
      const uint32_t from_x = std::min(x, 100u), from_y = std::min(y, 50u);
      const uint8_t* chroma = x % 2 == 0 ? frame.u_row(from_y / 2) : frame.v_row(from_y / 2);
      ASSERT_EQ(nv12[y * port.stride + x], frame.y_row(from_y)[from_x]);
      ASSERT_EQ(nv12[(port.scanlines + y / 2) * port.stride + x], chroma[from_x / 2]);
    }
  }
}

TEST_F(Convert, KeepsEveryFrameOfAnySize) {
  const std::pair<uint32_t, uint32_t> sizes[] = {{1, 1}, {257, 163}, {360, 1280}, {1921, 90}, {90, 2001}, {2159, 3839}};
  for (const auto& [width, height] : sizes) {
    MakeClip(width, height, 2);
    ASSERT_EQ(Run({"in", "out"}), "") << width << 'x' << height << '\n' << log.Text();
    EXPECT_EQ(EveryNthOutput(2), "01") << width << 'x' << height;
  }
}

TEST_F(Convert, GivesTheRateAskedFor) {
  const struct {
    const char *in_rate, *out_rate, *header;
    uint32_t frames_in, frames_out, step;
    const char* picked;
  } cases[] = {
      {"30000:1001", "59.94", "F60000:1001", 9, 17, 2, "012345678"},
      {"24:1", "60", "F60:1", 5, 11, 5, "024"},
      {"60:1", "20", "F20:1", 8, 3, 1, "036"},
      {"30:1", "480", "F480:1", 3, 33, 16, "012"},
      {"25:1", "60", "F60:1", 1, 1, 1, "0"},
  };
  for (const auto& c : cases) {
    MakeClip(64, 48, c.frames_in, c.in_rate);
    ASSERT_EQ(Run({"in", "out", "--rate", c.out_rate}), "");
    EXPECT_THAT(ReadFile("out"), testing::StartsWith(std::string("YUV4MPEG2 W64 H48 ") + c.header + " Ip\n"));
    EXPECT_EQ(Outputs().size(), c.frames_out);
    EXPECT_EQ(EveryNthOutput(c.step), c.picked);
    EXPECT_EQ(tally.frames_in, c.frames_in);
    EXPECT_EQ(tally.frames_out(), c.frames_out);
    EXPECT_EQ(tally.copied, std::strlen(c.picked));
  }
}

TEST_F(Convert, WritesTheSameFileWithEitherPipeline) {
  for (const uint32_t frames : {1, 2, 3, 9}) {
    MakeClip(270, 170, frames, "24:1");
    for (const char* pipeline : {"sequential", "parallel"}) {
      ASSERT_EQ(Run({"in", pipeline, "--rate", "60", "--pipeline", pipeline}), "") << log.Text();
    }
    EXPECT_TRUE(ReadFile("parallel") == ReadFile("sequential")) << frames << " frames";
  }
}

TEST_F(Convert, RefusesBeforeItTouchesTheOutput) {
  const struct {
    std::string clip;
    std::vector<std::string> arguments;
    const char* message;
  } cases[] = {
      {"W64 H48 F30:1\n", {"in", "out"}, "in: it has no frames"},
      {"W4096 H2160 F30:1\nF", {"in", "out"}, "frames of 4096x2160 are too large"},
      {"W2162 H2162 F30:1\nF", {"in", "out"}, "frames of 2162x2162 are too large"},
      {"W64 H48 F1:11\nF", {"in", "out"}, "the input rate of 0.0909091 frames/s is not between 0.1 and 1000"},
      {"W64 H48 F501:1\nF", {"in", "out"}, "the output rate of 1002 frames/s is not between"},
      {"W64 H48 F30:1\nF", {"in", "out", "--rate", "481"}, "more than 16 times"},
      {"W64 H48 F30:1\nF", {"out", "./out"}, "./out is the input"},
      {"W64 H48 F30:1\nF", {"out", "other", "--picture", "0", "out"}, "out is the input"},
      {"W64 H48 F30:1\nF", {"in", "no/out"}, "cannot open no/out: No such file"},
      {"", {"absent", "out"}, "cannot open absent: No such file"},
      {"", {"in"}, "one input and one output"},
      {"", {"in", "out", "--fast"}, "no option --fast"},
      {"", {"in", "out", "--picture", "1"}, "missing after --picture"},
      {"", {"in", "out", "--picture", "-1", "a.png"}, "no frame number"},
      {"", {"in", "out", "--rate", "high"}, "no frame rate"},
      {"", {"in", "out", "--pipeline", "both"}, "sequential or parallel"},
      {"", {"in", "out", "--fallbacks", "some"}, "--fallbacks: choose cuts, all or none, not 'some'"},
      {"", {"in", "out", "--smart-fallback", "101"}, "no percentage"},
  };
  for (const auto& c : cases) {
    for (const char* path : {"in", "out"}) WriteFile(path, "YUV4MPEG2 " + c.clip);
    EXPECT_THAT(Run(c.arguments), HasSubstr(c.message));
    EXPECT_EQ(ReadFile("out"), "YUV4MPEG2 " + c.clip);
  }
}

TEST_F(Convert, DeliversAllFramesBeforeABreak) {
  MakeClip(64, 48, 4);
  std::filesystem::resize_file("in", std::filesystem::file_size("in") - 1);
  EXPECT_EQ(Run({"in", "out"}), "in: frame 3 is cut off");
  EXPECT_EQ(EveryNthOutput(2), "012");
}

TEST_F(Convert, ReportsFailuresOnTheWay) {
  MakeClip(64, 48, 40);
  EXPECT_EQ(Run({"in", "/dev/full"}), "cannot write to /dev/full: No space left on device");
  EXPECT_LT(tally.frames_in, 40u);

  platform_reset();
  platform_fail("nJorvfrcWrapper_Wait", 2, -1);
  EXPECT_EQ(Run({"in", "out"}), "the library failed at output frame 4; --verbose shows why");
  EXPECT_EQ(EveryNthOutput(2), "01");

  MakeClip(2, 2, 1);  // so small that only closing the file finds out
  EXPECT_THAT(Run({"in", "/dev/full"}), HasSubstr("No space left"));
}

TEST_F(Convert, WritesPicturesOfOutputFrames) {
  MakeClip(64, 48, 2);
  EXPECT_EQ(Run({"in", "out", "--picture", "2", "a.png", "--picture", "3", "b.png"}),
            "no picture of frame 3: the output ends with frame 2");
  EXPECT_EQ(Run({"in", "out", "--rate", "30", "--picture", "1", "b.png"}), "");
  EXPECT_NE(ReadFile("a.png"), "");
  EXPECT_EQ(ReadFile("a.png"), ReadFile("b.png"));
}

TEST_F(Convert, TheProgramWorksInPipesAndSaysOneLine) {
  MakeClip(640, 480, 5);
  const struct {
    const char* command;
    int exit_status;
    const char* line;
  } cases[] = {
      {"cat in | $0 - - | cat >out", 0, "5 frames in, 9 out (5 copied, 4 interpolated) in "},
      {"$0 in - | head -c 10 >/dev/null", 1, "zod_host: cannot write to standard output: Broken pipe"},
      {"$0 - none </dev/null", 1, "zod_host: standard input: it is empty"},
      {"$0", 2, "zod_host: name one input and one output (see --help)"},
  };
  for (const auto& c : cases) {
    const std::string command = std::string("bash -o pipefail -c '") + c.command + "' '" HOST_PROGRAM "' 2>errors";
    const int status = std::system(command.c_str());
    EXPECT_EQ(WEXITSTATUS(status), c.exit_status) << c.command;
    const std::string errors = ReadFile("errors");
    EXPECT_THAT(errors, testing::StartsWith(c.line));
    EXPECT_EQ(std::count(errors.begin(), errors.end(), '\n'), 1) << errors;
  }
  EXPECT_EQ(EveryNthOutput(2), "01234");
}

}  // namespace
}  // namespace host_test
