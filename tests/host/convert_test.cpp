// Conversions from file to file, and the program around them.
#include "host/convert.h"

#include <sys/wait.h>

#include <cmath>
#include <numeric>

#include "host/frame_layout.h"
#include "host/png.h"
#include "host/session.h"
#include "host/y4m.h"
#include "host_test.h"
#include "support/log_capture.h"
#include "support/pictures.h"

namespace host_test {
namespace {

// Rows are handed out as bytes, so a ten-bit row is reread as 16-bit samples for x to count
// samples, not bytes. The result stays on the frame's own scale, up to 255 or 1023, so errors of
// clips with different depths cannot be compared.
double Luma(const PlanarFrame& frame, uint32_t x, uint32_t y) {
  return frame.bits() == 8 ? frame.y_row(y)[x] : reinterpret_cast<const uint16_t*>(frame.y_row(y))[x];
}

// The mean squared error in luma of the mean of `a` and `b`, which may be the same.
double ErrorOfMix(const PlanarFrame& a, const PlanarFrame& b, const PlanarFrame& truth) {
  double sum = 0;
  // The loops take their bounds from `truth`, so `a` and `b` must be at least that large. Passing
  // one frame twice gives its plain error, as (v + v) / 2 is v.
  for (uint32_t y = 0; y < truth.height(); ++y) {
    for (uint32_t x = 0; x < truth.width(); ++x)
      sum += std::pow((Luma(a, x, y) + Luma(b, x, y)) / 2 - Luma(truth, x, y), 2);
  }
  return sum / truth.width() / truth.height();
}

// A test makes the clip "in" with MakeClip or MakePan, converts it with Run, and reads "out" back
// through OutputFrames or Outputs. `inputs` keeps the frames as they were written, so that Outputs
// can recognise copies; `tally` holds the counts of the last conversion.
class Convert : public HostTest {
 protected:
  // Writes the clip "in" of frames of noise.
  void MakeClip(uint32_t width, uint32_t height, uint32_t frames, const std::string& rate = "30:1") {
    // Outputs names a frame by its place in `inputs`, so frames left from an earlier clip would
    // shift the numbers.
    inputs.clear();
    std::string bytes = "YUV4MPEG2 W" + std::to_string(width) + " H" + std::to_string(height) + " F" + rate + " Ip\n";
    // The index is the seed, which makes the frames differ; Outputs could not tell equal ones
    // apart.
    for (uint32_t i = 0; i < frames; ++i) bytes += FrameRecord(inputs.emplace_back(NoiseFrame(width, height, i)));
    WriteFile("in", bytes);
  }

  // The luma of the scene at a time, with as many bits as the frame has, enlarged by `factor`.
  void DrawPan(double time, double factor, PlanarFrame& frame) const {
    for (uint32_t y = 0; y < frame.height(); ++y) {
      for (uint32_t x = 0; x < frame.width(); ++x) {
        // Pixels are matched by their centres. With a factor of 2, columns 0 and 1 sample the
        // scene at -0.25 and 0.25, on either side of the centre of source column 0. Without the
        // halves the truth would lie a fraction of a pixel off.
        const double brightness = scene((x + 0.5) / factor - 0.5, (y + 0.5) / factor - 0.5, time);
        // The scene's brightness is on the 8-bit scale. Scaling before rounding keeps the finer
        // steps: 100.3 becomes 100 in 8 bits but 401 in 10.
        const auto sample = static_cast<uint16_t>(std::lround(brightness * (1 << (frame.bits() - 8))));
        const size_t bytes = frame.bits() == 8 ? 1 : 2;
        // For 8 bits this copies only the first byte of `sample`, which is the low one on a
        // little-endian machine.
        std::memcpy(frame.y_row(y) + x * bytes, &sample, bytes);
      }
    }
  }

  // Writes the clip "in" of that pan; its colours are noise that stands still.
  void MakePan(uint32_t width, uint32_t height, uint32_t frames, uint32_t bits = 8) {
    inputs.clear();
    std::string bytes = "YUV4MPEG2 W" + std::to_string(width) + " H" + std::to_string(height) + " F30:1";
    bytes += bits == 10 ? " C420p10\n" : "\n";
    for (uint32_t time = 0; time < frames; ++time) {
      // The seed is the same for each frame, so the chroma does not change; DrawPan then replaces
      // the luma. One unit of the scene's time is thus one input frame.
      PlanarFrame& frame = inputs.emplace_back(NoiseFrame(width, height, 1, bits));
      DrawPan(time, 1, frame);
      bytes += FrameRecord(frame);
    }
    WriteFile("in", bytes);
  }

  // The second of three frames is much nearer to the pan between the other two than a blend of those is.
  bool IsDrawn(const std::vector<PlanarFrame>& frames, double factor) const {
    // The copy supplies the size and depth for DrawPan, which redraws its luma. Its chroma stays
    // that of the output and is not compared.
    PlanarFrame truth = frames.at(1);
    // Time 0.5 is right only if the outputs are at twice the input rate, so that frames 0 and 2
    // are the inputs at times 0 and 1.
    DrawPan(0.5, factor, truth);
    // Errors are squared, so the factor of 4 asks for less than half the blend's typical
    // deviation: if the blend is off by 20 levels (400), the frame must stay below 10 (100).
    return 4 * ErrorOfMix(frames[1], frames[1], truth) < ErrorOfMix(frames[0], frames.at(2), truth);
  }

  // The message of a run with these arguments; empty for success.
  std::string Run(const std::vector<std::string>& arguments) {
    Options options;
    // Options that do not parse end the run here, before ConvertClip, and leave `tally` as the
    // previous run set it.
    const Status status = ParseOptions(arguments, options);
    return status.ok() ? ConvertClip(options, tally).message : status.message;
  }

  // The exit status of a command in which $0 is the program. What it says goes to the file "errors".
  static int RunShell(const std::string& command) {
    // The command stands between single quotes, so it must not contain one itself. With pipefail a
    // failure of the program shows even when a later command in the pipe succeeds.
    const int status = std::system(("bash -o pipefail -c '" + command + "' '" HOST_PROGRAM "' 2>errors").c_str());
    return WEXITSTATUS(status);
  }

  static std::vector<PlanarFrame> OutputFrames() {
    // The size and depth come from the header of "out", so enlarged and ten-bit clips are read
    // alike. A read that fails ends the loop and is reported, but does not stop the test, and the
    // frame it was filling stays in the result.
    std::vector<PlanarFrame> frames;
    Y4mReader reader;
    Status status = reader.Open("out");
    while (status.ok() && !reader.AtEnd()) {
      status = reader.Read(frames.emplace_back(reader.header().width, reader.header().height, reader.header().Bits()));
    }
    EXPECT_EQ(status.message, "");
    return frames;
  }

  // The frames of the clip "out": the number of the input that each equals, else a dot.
  std::string Outputs() {
    std::string outputs;
    for (const PlanarFrame& frame : OutputFrames()) {
      // If nothing matches, the index equals the number of inputs and a dot is added. Each output
      // takes one character only while there are at most ten inputs, and EveryNthOutput relies on
      // that.
      const size_t index = std::find(inputs.begin(), inputs.end(), frame) - inputs.begin();
      outputs += index < inputs.size() ? std::to_string(index) : ".";
    }
    return outputs;
  }

  // Every `step`-th of them. Between frames of noise the engine may well repeat one.
  std::string EveryNthOutput(size_t step) {
    const std::string outputs = Outputs();
    std::string picked;
    // At twice the rate a step of 2 picks the outputs that fall on an input and skips those
    // between.
    for (size_t i = 0; i < outputs.size(); i += step) picked += outputs[i];
    return picked;
  }

  // MakePan and IsDrawn both draw from this scene, so a test that wants another motion must set it
  // before MakePan.
  test::Scene scene = test::Pan(7, -3);
  LogCapture log;
  std::vector<PlanarFrame> inputs;
  Tally tally;
};

TEST(FrameLayout, ExtendsAFrameWithItsLastColumnAndRow) {
  // Both sides are odd, so the last column and row have no partner to share their chroma sample
  // with.
  const PlanarFrame frame = NoiseFrame(101, 51, 1);
  HostPortDesc port;
  ASSERT_EQ(ChoosePort(101, 51, Motion::kFull, port).message, "");
  const test::Buffer nv12(FrameBytes(port));
  PackFrame(frame, port, nv12.data());
  for (uint32_t y = 0; y < port.height; ++y) {
    for (uint32_t x = 0; x < port.width; ++x) {
      // Past the frame, the last column (100) and row (50) go on: x = 103 must show column 100.
      const uint32_t from_x = std::min(x, 100u), from_y = std::min(y, 50u);
      const uint8_t* chroma = x % 2 == 0 ? frame.u_row(from_y / 2) : frame.v_row(from_y / 2);
      ASSERT_EQ(nv12[y * port.stride + x], frame.y_row(from_y)[from_x]);
      // The chroma follows after `scanlines` rows of `stride` bytes, with U at even and V at odd
      // places. At x = 7 it holds V sample 3. Each chroma row is checked twice, once for each luma
      // row that it serves.
      ASSERT_EQ(nv12[(port.scanlines + y / 2) * port.stride + x], chroma[from_x / 2]);
    }
  }
}

// In these cases half-size motion rounds the sides up to multiples of 16, as 1281 to 1296 and 1080
// to 1088, and lifts a height of 90 to 256; full motion leaves 482 as it is. Area alone does not
// decide: 482x1920 has more pixels than 1281x720, yet keeps full motion.
TEST(FrameLayout, LargeFramesGetHalfSizeMotionAndWholeBlocks) {
  const struct {
    uint32_t width, height;
    Motion motion;
    int port_width, port_height;
  } cases[] = {
      {1280, 720, Motion::kFull, 1280, 720},   {1281, 720, Motion::kHalf, 1296, 720},
      {1920, 1080, Motion::kHalf, 1920, 1088}, {482, 1920, Motion::kFull, 482, 1920},
      {1921, 90, Motion::kHalf, 1936, 256},    {2159, 3839, Motion::kHalf, 2160, 3840},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.width << 'x' << c.height);
    HostPortDesc port;
    EXPECT_EQ(UsualMotion(c.width, c.height), c.motion);
    ASSERT_EQ(ChoosePort(c.width, c.height, c.motion, port).message, "");
    EXPECT_EQ(port.width, c.port_width);
    EXPECT_EQ(port.height, c.port_height);
  }
}

// Without --rate the output has twice the input rate, so two inputs give three outputs and the
// step of 2 picks the first and last. The frame between is not judged.
TEST_F(Convert, KeepsEveryFrameOfAnySize) {
  const std::pair<uint32_t, uint32_t> sizes[] = {{1, 1}, {257, 163}, {360, 1280}, {1921, 90}, {90, 2001}, {2159, 3839}};
  for (const auto& [width, height] : sizes) {
    MakeClip(width, height, 2);
    ASSERT_EQ(Run({"in", "out"}), "") << width << 'x' << height << '\n' << log.Text();
    EXPECT_EQ(EveryNthOutput(2), "01") << width << 'x' << height;
  }
}

// Outputs run from the first input to the last, so there are floor((frames_in - 1) * out / in) +
// 1. Five frames from 24 to 60 give 4 * 2.5 + 1 = 11, and every fifth output falls on every second
// input. Eight frames from 60 to 20 give 3, as 7 / 3 is rounded down.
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
    // Only outputs whose time falls on an input are copies, and the step is chosen to pick just
    // those, so the length of `picked` is also their number.
    EXPECT_EQ(tally.copied, std::strlen(c.picked));
  }
}

TEST_F(Convert, WritesTheSameFileWithEitherPipeline) {
  // From 24 to 60 these lengths give 1, 3, 6 and 21 outputs, so the pipelines must agree for a
  // lone frame as well as for a longer run.
  for (const uint32_t frames : {1, 2, 3, 9}) {
    MakeClip(270, 170, frames, "24:1");
    for (const char* pipeline : {"sequential", "parallel"}) {
      // The pipeline's name is also the name of its output file.
      ASSERT_EQ(Run({"in", pipeline, "--rate", "60", "--pipeline", pipeline}), "") << log.Text();
    }
    // The comparison stands inside EXPECT_TRUE because EXPECT_EQ would print both binary files
    // when they differ.
    EXPECT_TRUE(ReadFile("parallel") == ReadFile("sequential")) << frames << " frames";
  }
}

TEST_F(Convert, FollowsAFastTiltWithHalfSizeMotion) {
  // The scene must be set before MakePan draws from it; IsDrawn uses it again for the truth.
  scene = test::Pan(0, 80);
  MakePan(480, 640, 2);
  ASSERT_EQ(Run({"in", "out", "--motion", "half"}), "") << log.Text();
  EXPECT_TRUE(IsDrawn(OutputFrames(), 1));
  ASSERT_EQ(Run({"in", "out", "--motion", "full"}), "") << log.Text();
  // Full-size motion is expected to lose this tilt. That shows that the half-size search is what
  // follows it, and that the pan is fast enough to tell the two apart.
  EXPECT_FALSE(IsDrawn(OutputFrames(), 1));
}

TEST_F(Convert, KeepsAndDrawsTenBits) {
  MakePan(333, 201, 3, 10);
  ASSERT_EQ(Run({"in", "out"}), "") << log.Text();
  EXPECT_EQ(Outputs(), "0.1.2");
  const std::vector<PlanarFrame> frames = OutputFrames();
  EXPECT_TRUE(IsDrawn(frames, 1));
  int with_low_bits = 0;
  // An 8-bit value widened to 10 bits is a multiple of 4, as 100 becomes 400, while 401 leaves a
  // remainder. If the remainders were spread evenly, about 250 of the 333 samples would count, so
  // 200 leaves some room.
  for (uint32_t x = 0; x < 333; ++x) with_low_bits += static_cast<int>(Luma(frames[1], x, 100)) % 4 != 0;
  EXPECT_GT(with_low_bits, 200);
}

TEST_F(Convert, KeepsTenBitsOfTheLargestUprightFrame) {
  // One frame has no successor to draw towards, so the output is just its copy, and only the size
  // and depth are put to the test.
  inputs = {NoiseFrame(2160, 3840, 1, 10)};
  WriteFile("in", "YUV4MPEG2 W2160 H3840 F30:1 C420p10\n" + FrameRecord(inputs[0]));
  ASSERT_EQ(Run({"in", "out"}), "") << log.Text();
  EXPECT_EQ(Outputs(), "0");
}

TEST_F(Convert, EnlargesEveryFrame) {
  // Enlarging alone keeps the number of frames. A fractional size goes up here: 333 * 1.5 = 499.5
  // gives 500, and 301.5 gives 302.
  const struct {
    const char* factor;
    uint32_t width, height, frames, out_width, out_height;
  } cases[] = {{"2", 333, 201, 3, 666, 402}, {"1.5", 333, 201, 2, 500, 302}, {"2", 64, 48, 1, 128, 96}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.width << 'x' << c.height << " by " << c.factor);
    MakePan(c.width, c.height, c.frames);
    ASSERT_EQ(Run({"in", "out", "--scale", c.factor}), "") << log.Text();
    const std::vector<PlanarFrame> frames = OutputFrames();
    ASSERT_EQ(frames.size(), c.frames);
    for (uint32_t time = 0; time < c.frames; ++time) {
      PlanarFrame truth(c.out_width, c.out_height);
      // This has to stop the test, as ErrorOfMix runs over the size of `truth` and would read
      // outside a smaller frame.
      ASSERT_EQ(std::pair(frames[time].width(), frames[time].height()), std::pair(c.out_width, c.out_height));
      DrawPan(time, std::stod(c.factor), truth);
      EXPECT_LT(ErrorOfMix(frames[time], frames[time], truth), 1.5) << "frame " << time;
    }
    const std::string enlarged = ReadFile("out");
    ASSERT_EQ(Run({"in", "out", "--scale", c.factor, "--full-search"}), "") << log.Text();
    // With no new frames to draw, --full-search must not change a byte.
    EXPECT_TRUE(ReadFile("out") == enlarged);
  }
}

TEST_F(Convert, LeavesColourInItsPlaceWhenItEnlarges) {
  // U is bright in the right half and V in the lower half, so their means tell where those begin.
  PlanarFrame frame(64, 48);
  // Half of each chroma plane stays at 40 and half becomes 200, so the mean is 120. At a factor of
  // 2 the plane is 64 samples wide, and an edge one column off would move the mean by 160 / 64 =
  // 2.5, well beyond the tolerance.
  std::fill_n(frame.data(), frame.size(), 40);
  for (uint32_t y = 0; y < 24; ++y) {
    std::fill_n(frame.u_row(y) + 16, 16, 200);
    if (y >= 12) std::fill_n(frame.v_row(y), 32, 200);
  }
  WriteFile("in", "YUV4MPEG2 W64 H48 F30:1\n" + FrameRecord(frame));
  for (const char* factor : {"2", "1.5"}) {
    ASSERT_EQ(Run({"in", "out", "--scale", factor}), "") << log.Text();
    const PlanarFrame enlarged = OutputFrames().at(0);
    for (const uint8_t* plane : {enlarged.u_row(0), enlarged.v_row(0)}) {
      const double sum = std::accumulate(plane, plane + enlarged.chroma_size(), 0.0);
      EXPECT_NEAR(sum / enlarged.chroma_size(), 120, 0.5) << factor;
    }
  }
}

TEST_F(Convert, DrawsNewFramesWhileItEnlarges) {
  MakePan(333, 201, 2);
  // --rate 60 is needed because enlarging alone adds no frames; two inputs then give the three
  // outputs that IsDrawn expects. Pairing the factors with the pipelines covers both of each in
  // two runs.
  for (const auto& [factor, pipeline] : {std::pair("2", "sequential"), {"1.5", "parallel"}}) {
    ASSERT_EQ(Run({"in", "out", "--scale", factor, "--rate", "60", "--pipeline", pipeline}), "") << log.Text();
    EXPECT_TRUE(IsDrawn(OutputFrames(), std::stod(factor))) << factor;
  }
}

TEST_F(Convert, RefusesBeforeItTouchesTheOutput) {
  const struct {
    // What follows the magic word in both files. The single F after a header starts a frame, so
    // the clip does not count as empty, and no more is needed because the refusal comes before a
    // frame is read.
    std::string clip;
    std::vector<std::string> arguments;
    // Several cases lie just past a limit: 481 / 30 is a little over 16, 501 doubled is 1002, and
    // 1922 doubled is 3844, more than 3840.
    const char* message;
  } cases[] = {
      {"W64 H48 F30:1\n", {"in", "out"}, "in: it has no frames"},
      {"W4096 H2160 F30:1\nF", {"in", "out"}, "frames of 4096x2160 are too large"},
      {"W2162 H2162 F30:1\nF", {"in", "out"}, "frames of 2162x2162 are too large"},
      {"W1920 H1081 F30:1\nF", {"in", "out", "--motion", "full"}, "1920x1081 are too large for --motion full"},
      {"W3840 H256 F30:1\nF", {"in", "out", "--motion", "full"}, "too large for --motion full"},
      {"W64 H48 F1:11\nF", {"in", "out"}, "the input rate of 0.0909091 frames/s is not between 0.1 and 1000"},
      {"W64 H48 F501:1\nF", {"in", "out"}, "the output rate of 1002 frames/s is not between"},
      {"W64 H48 F30:1\nF", {"in", "out", "--rate", "481"}, "more than 16 times"},
      {"W64 H48 F30:1\nF", {"out", "./out"}, "./out is the input"},
      {"W64 H48 F30:1\nF", {"out", "other", "--picture", "0", "out"}, "out is the input"},
      {"W64 H48 F30:1\nF", {"in", "out", "--picture", "0", "./out"}, "./out would be written twice"},
      {"W64 H48 F30:1\nF", {"in", "new", "--picture", "0", "./new"}, "./new would be written twice"},
      {"W64 H48 F30:1 C420p10\nF", {"in", "out", "--scale", "2"}, "only clips of 8 bits can be enlarged"},
      {"W1922 H1080 F30:1\nF", {"in", "out", "--scale", "2"}, "the most that can come out is 3840x2160"},
      {"W2434 H400 F30:1\nF", {"in", "out", "--scale", "1.5"}, "the longest side is 2432"},
      {"W1920 H1080 F30:1\nF",
       {"in", "out", "--scale", "2", "--rate", "60"},
       "with --rate 60 alone, then what came out with --scale 2 alone"},
      {"W1920 H1080 F50:1\nF", {"in", "out", "--scale", "1.5", "--rate", "30"}, "convert twice"},
      {"W64 H48 F30:1\nF", {"in", "out", "--scale", "2", "--rate", "60", "--full-search"}, "enlarge in a second run"},
      {"W64 H48 F30:1\nF", {"in", "no/out"}, "cannot open no/out: No such file"},
      {"", {"absent", "out"}, "cannot open absent: No such file"},
      {"", {"in"}, "one input and one output"},
      {"", {"in", "out", "--fast"}, "no option --fast"},
      {"", {"in", "out", "--picture", "1"}, "missing after --picture"},
      {"", {"in", "out", "--picture", "-1", "a.png"}, "no frame number"},
      {"", {"in", "out", "--rate", "high"}, "no frame rate"},
      {"", {"in", "out", "--pipeline", "both"}, "sequential or parallel"},
      {"", {"in", "out", "--fallbacks", "some"}, "--fallbacks: choose cuts, all or none, not 'some'"},
      {"", {"in", "out", "--scale", "2", "--motion", "full"}, "does not go with --motion full"},
      {"", {"in", "out", "--smart-fallback", "101"}, "no percentage"},
  };
  for (const auto& c : cases) {
    // Both files get the same bytes, so "out" can serve as the input in some cases, and one
    // comparison shows afterwards that it was not touched.
    for (const char* path : {"in", "out"}) WriteFile(path, "YUV4MPEG2 " + c.clip);
    EXPECT_THAT(Run(c.arguments), HasSubstr(c.message));
    EXPECT_EQ(ReadFile("out"), "YUV4MPEG2 " + c.clip);
  }
}

TEST_F(Convert, LeavesAFileAloneAtABreakButGivesAPipeAllBeforeIt) {
  MakeClip(64, 48, 4);
  // One missing byte makes frame 3, the last, incomplete.
  std::filesystem::resize_file("in", std::filesystem::file_size("in") - 1);
  EXPECT_EQ(Run({"in", "out"}), "in: frame 3 is cut off; out is not written");
  WriteFile("out", "earlier");
  EXPECT_EQ(Run({"in", "out"}), "in: frame 3 is cut off; out is left as it was");
  EXPECT_EQ(ReadFile("out"), "earlier");
  // No temporary file may remain. This comes before RunShell, which adds the file "errors".
  EXPECT_THAT(FileNames(), testing::ElementsAre("in", "out"));

  EXPECT_EQ(RunShell("$0 in - | cat >out"), 1);
  // A pipe cannot be taken back, so the three whole frames before the break have already gone
  // through.
  EXPECT_EQ(EveryNthOutput(2), "012");
}

TEST_F(Convert, ReportsFailuresOnTheWay) {
  MakePan(64, 48, 40);
  EXPECT_EQ(Run({"in", "/dev/full"}), "cannot write to /dev/full: No space left on device");
  // The write error must end the run before the whole input has been read.
  EXPECT_LT(tally.frames_in, 40u);

  const struct {
    const char* call;
    uint32_t good_calls_before;
    const char* message;
  } cases[] = {
      {"mosk_thread_create", 0,
       "the library does not start: it may lack memory, threads or a library beside it; --verbose shows why"},
      {"kovaStartSession", 0,
       "the library does not serve this clip, or lacks memory or threads for it; --verbose shows why"},
      {"nJorvfrcWrapper_Wait", 2, "the library failed at output frame 4; --verbose shows why; out is not written"},
  };
  for (const auto& c : cases) {
    // Without the reset, the failure set for one case could stop the next before it reaches its
    // own.
    platform_reset();
    platform_fail(c.call, c.good_calls_before, -1);
    EXPECT_EQ(Run({"in", "out"}), c.message);
  }
}

TEST_F(Convert, WritesPicturesOfOutputFrames) {
  // Two inputs give outputs 0 to 2, so frame 3 never comes and the run fails, but the picture of
  // frame 2 has been written by then.
  MakeClip(64, 48, 2);
  EXPECT_EQ(Run({"in", "out", "--picture", "2", "a.png", "--picture", "3", "b.png"}),
            "no picture of frame 3: the output ends with frame 2; out is not written");
  // At the input rate output 1 is input 1, the same picture as output 2 at twice the rate.
  EXPECT_EQ(Run({"in", "out", "--rate", "30", "--picture", "1", "b.png"}), "");
  // ReadFile gives an empty string for a missing file, so without this check two missing pictures
  // would pass as equal.
  EXPECT_NE(ReadFile("a.png"), "");
  EXPECT_EQ(ReadFile("a.png"), ReadFile("b.png"));

  MakeClip(400, 300, 1);
  EXPECT_EQ(Run({"in", "out", "--scale", "2", "--picture", "0", "a.png"}), "");
  // The picture of an enlarged frame must be made with the size of the clip before enlarging, not
  // with 800x600.
  EXPECT_EQ(WritePng("b.png", OutputFrames()[0], /*clip_width=*/400, /*clip_height=*/300, /*full_range=*/false).message,
            "");
  EXPECT_EQ(ReadFile("a.png"), ReadFile("b.png"));
}

TEST_F(Convert, TheProgramWorksInPipesAndSaysOneLine) {
  MakeClip(640, 480, 5);
  // Exit status 2 is for a wrong command line and 1 for a failed run. A frame record is 460,806
  // bytes, so the output overruns both the closed pipe and the limit of 1000 blocks. The `>>`
  // keeps the shell from emptying "in" before the program starts.
  const struct {
    const char* command;
    int exit_status;
    const char* line;
  } cases[] = {
      {"cat in | $0 - - | cat >out", 0, "5 frames in, 9 out (5 copied, 4 interpolated) in "},
      {"$0 in - | head -c 10 >/dev/null", 1, "zod_host: cannot write to standard output: Broken pipe"},
      {"$0 - none </dev/null", 1, "zod_host: standard input: it is empty"},
      {"$0 in - >>in", 1, "zod_host: standard output is the input"},
      {"ulimit -f 1000; $0 in out", 1, "zod_host: cannot write to out: File too large; out is left as it was"},
      // Once the pipe has taken the whole clip, the host is at work and waits for more.
      {"mkfifo pipe; $0 pipe out & exec 3>pipe; cat in >&3; kill $!; wait $! 2>/dev/null", 128 + SIGTERM,
       "zod_host: interrupted; out is left as it was"},
      {"$0", 2, "zod_host: name one input and one output (see --help)"},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(RunShell(c.command), c.exit_status) << c.command;
    const std::string errors = ReadFile("errors");
    EXPECT_THAT(errors, testing::StartsWith(c.line));
    EXPECT_EQ(std::count(errors.begin(), errors.end(), '\n'), 1) << errors;
  }
  // "out" still holds the nine frames of the first command, so neither the size limit nor the
  // interruption has damaged it.
  EXPECT_EQ(EveryNthOutput(2), "01234");
  // "pipe" comes from mkfifo. The name "none" and temporary files must be absent, even after the
  // kill.
  EXPECT_THAT(FileNames(), testing::ElementsAre("errors", "in", "out", "pipe"));
}

}  // namespace
}  // namespace host_test
