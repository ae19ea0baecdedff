// Frames through a session, against the obvious form of the whole arithmetic.
#include <gtest/gtest.h>

#include <memory>
#include <thread>

#include "platform_test.h"
#include "super_res/session.h"
#include "support/allocation_count.h"
#include "support/fake_networks.h"
#include "support/log_capture.h"
#include "support/owned_image.h"
#include "support/super_res_session.h"

namespace test {
namespace {

using Frame = std::unique_ptr<OwnedImage>;

// ---- Pictures as plain numbers ----

struct Plane {
  template <typename Value>
  Plane(int width, int height, Value value) : width(width), height(height) {
    // Row by row from the top left. Noise depends on this order, since its value function draws
    // the next random number at each call.
    for (int i = 0; i < width * height; ++i) values.push_back(value(i % width, i / width));
  }
  // Coordinates beyond the right or lower edge repeat the last sample, which gives interpolation
  // its missing neighbour. Negative ones are not handled and must not be passed.
  int operator()(int x, int y) const { return values[std::min(y, height - 1) * width + std::min(x, width - 1)]; }
  bool operator==(const Plane& other) const { return values == other.values; }

  int width, height;
  std::vector<int> values;
};

using Picture = std::array<Plane, 3>;  // Y, U, V

int BitsOf(image_fmt_t fmt) { return image_fmt_to_linear(fmt) == IMAGE_FMT_P010 ? 10 : 8; }

template <typename Value>
Picture MakePicture(const super_res_frame_desc_t& frame, Value value) {
  const auto plane = [&](int c) {
    return Plane(frame.width >> (c > 0), frame.height >> (c > 0), [&](int x, int y) { return value(x, y, c); });
  };
  return {plane(0), plane(1), plane(2)};
}

Picture Noise(const super_res_frame_desc_t& frame, uint32_t seed) {
  Random random(seed);
  return MakePicture(frame, [&](int, int, int) { return random.Between(0, (1 << BitsOf(frame.fmt)) - 1); });
}

// ---- The obvious form ----

Plane Bilinear(const Plane& in, int num, int den, int bits) {
  return Plane(in.width * num / den, in.height * num / den, [&](int out_x, int out_y) {
    // The quotient is the source sample and the remainder the weight of its right or lower
    // neighbour. At 3/2, output 1 gives 1 * 2 / 3 = 0 with remainder 2, so sample 0 counts once
    // and sample 1 twice.
    const int x = out_x * den / num, right = out_x * den % num, y = out_y * den / num, below = out_y * den % num;
    const auto row = [&](int at) { return in(x, at) * (num - right) + in(x + 1, at) * right; };
    const int sum = row(y) * (num - below) + row(y + 1) * below;
    // The weights add up to num * num. A sum of 4 is divided out directly; for 9 the factor is 114
    // / 1024, slightly more than a ninth, so ten-bit white gives 1023 * 9 * 114 / 1024 = 1024 and
    // needs the limit of 1023.
    return std::min(num == 2 ? sum / 4 : sum * 114 / 1024, (1 << bits) - 1);
  });
}

// Tells the three channels and all elements apart, and looks as far as a network may.
uint8_t Mixer(const InputAt& in, int x, int y, int element) {
  // Results lie between 112 and 143, so the residual after subtracting 128 runs from -16 to 15.
  return 112 + (in(x, y, 0) + 3 * in(x, y, 1) + 5 * in(x, y, 2) + 7 * in(x + 10, y + 10, 0) + 3 * element) % 32;
}

Picture Expected(const Picture& given, const super_res_open_params_t& params) {
  const int bits = BitsOf(params.in.fmt);
  const super_res_frame_desc_t& active = params.active_en ? params.active : params.in;
  const Picture in = MakePicture(params.in, [&](int x, int y, int c) {
    // Samples outside the active area repeat its last column and row. With 65 active columns that
    // is luma column 64 and chroma column 32.
    return given[c](std::min<int>(x, (active.width - 1) >> (c > 0)), std::min<int>(y, (active.height - 1) >> (c > 0)));
  });
  // Equal widths mean a plain copy of the padded input, without network or scaling.
  if (params.in.width == params.out.width) return in;

  // Whole factors have a denominator of 1. For 68 to 102 the division leaves a rest, so den is 2
  // and num is 102 * 2 / 68 = 3.
  const int den = params.out.width % params.in.width == 0 ? 1 : 2, num = params.out.width * den / params.in.width;
  // The network sees eight bits whatever the frame has, so ten-bit samples lose their two low bits
  // here; the interpolated picture below keeps them.
  const Picture in_8b = MakePicture(params.in, [&](int x, int y, int c) { return in[c](x, y) >> (bits - 8); });
  const Picture tensor = {in_8b[0], Bilinear(in_8b[1], 2, 1, 8), Bilinear(in_8b[2], 2, 1, 8)};
  const Picture plain = {Bilinear(in[0], num, den, bits), Bilinear(in[1], num, den, bits),
                         Bilinear(in[2], num, den, bits)};
  const InputAt input = [&](int x, int y, int c) { return tensor[c](x, y); };
  // Scaled active size, rounded up to an even number: 65 * 3 / 2 = 97 becomes 98. Output beyond it
  // must be 0, not a repeated edge.
  const auto kept = [&](int size) { return (size * num / den + 1) / 2 * 2; };
  return MakePicture(params.out, [&](int x, int y, int c) {
    if (x << (c > 0) >= kept(active.width) || y << (c > 0) >= kept(active.height)) return 0;
    if (c > 0) return plain[c](x, y);
    // Each network position yields a block of num by num outputs and stands for den input samples
    // each way. At 3/2, x = 4 lies in block 1, which starts at input column 2, and takes column 1
    // of the block.
    const int residual = Mixer(input, x / num * den, y / num * den, y % num * num + x % num) - 128;
    // Residuals are in eight-bit units and count four times at ten bits.
    return std::clamp(plain[0](x, y) + residual * (1 << (bits - 8)), 0, (1 << bits) - 1);
  });
}

// ---- Pictures in frames of any format ----

// A linear frame is tightly packed without a `stride`.
Frame MakeFrame(const super_res_frame_desc_t& frame, uint32_t stride = 0) {
  return std::make_unique<OwnedImage>(DescOf(frame.fmt, frame.width, frame.height, stride, frame.height), 0xA5);
}

uint8_t* SampleAt(const OwnedImage& linear, int x, int y, int c) {
  const image_fmt_t fmt = linear.image.fmt_desc.fmt;
  // U and V alternate within one row. In NV12, chroma column 3 has U at 6 and V at 7; NV21 swaps
  // them.
  const int column = c == 0 ? x : 2 * x + ((c == 2) != (fmt == IMAGE_FMT_NV21));
  return linear.Row(c > 0, y) + column * (fmt == IMAGE_FMT_P010 ? 2 : 1);
}

// Converts to or from a compressed frame. Returns the linear frame that it used, after `fill` has seen it.
template <typename Fill>
Frame Transcode(OwnedImage& brel, bool encode, Fill fill) {
  using zox::breldma_app::BreldmaApp;
  const image_fmt_desc_t& desc = brel.image.fmt_desc;
  const zox::breldma_app::FmtDesc pair = super_res_dma_get_fmt_desc(desc.fmt);
  image_fmt_desc_t linear_desc;
  BreldmaApp::GetImageLimits(pair, true)
      .second.GetAlignedImageFmtDesc(pair.linear(), desc.width, desc.height, linear_desc);
  Frame linear = std::make_unique<OwnedImage>(linear_desc);
  // Must come before the conversion: an encode reads what the callback writes here. For a decode
  // the callback has nothing to do.
  fill(*linear);
  const Buffer scratch(8192);
  BreldmaApp app;
  EXPECT_EQ(app.Init() || app.OpenUsecase({pair, 512, 512, true}, {scratch.address(), 8192}), ZOX_OK);
  EXPECT_EQ(encode ? app.Encode(linear->image, brel.image, {}) : app.Decode(brel.image, linear->image, {}), ZOX_OK);
  return linear;
}

void Write(const Picture& picture, OwnedImage& frame) {
  if (image_fmt_is_brel(frame.image.fmt_desc.fmt)) {
    Transcode(frame, true, [&](OwnedImage& linear) { Write(picture, linear); });
    return;
  }
  const bool wide = frame.image.fmt_desc.fmt == IMAGE_FMT_P010;
  for (int c = 0; c < 3; ++c) {
    for (int y = 0; y < picture[c].height; ++y) {
      for (int x = 0; x < picture[c].width; ++x) {
        // P010 keeps its ten bits at the top of a 16-bit word. When one byte is copied, the low
        // byte must come first in memory, as on little-endian machines.
        const uint16_t sample = picture[c](x, y) << (wide ? 6 : 0);
        std::memcpy(SampleAt(frame, x, y, c), &sample, wide ? 2 : 1);
      }
    }
  }
}

Picture Read(OwnedImage& frame) {
  const image_fmt_desc_t& desc = frame.image.fmt_desc;
  if (image_fmt_is_brel(desc.fmt)) return Read(*Transcode(frame, false, [](OwnedImage&) {}));
  return MakePicture({desc.fmt, desc.width, desc.height}, [&](int x, int y, int c) {
    const uint8_t* sample = SampleAt(frame, x, y, c);
    return desc.fmt == IMAGE_FMT_P010 ? (sample[0] | sample[1] << 8) >> 6 : sample[0];
  });
}

// Three inputs, what each must become, and a canvas.
struct Stream {
  explicit Stream(const super_res_open_params_t& params, uint32_t in_stride = 0, uint32_t out_stride = 0, int seed = 0)
      : params(params), out(MakeFrame(params.out, out_stride)) {
    for (int i = 0; i < 3; ++i) {
      // Seeds do not overlap between streams: seed 1 uses 3 to 5, seed 2 uses 6 to 8.
      const Picture picture = Noise(params.in, 3 * seed + i);
      Write(picture, *in.emplace_back(MakeFrame(params.in, in_stride)));
      expected.push_back(Expected(picture, params));
    }
  }

  // A frame from 3 on is no input.
  int Process(super_res_ctx_impl* session, size_t frame, uint32_t latency) {
    return super_res_process(session, frame < in.size() ? &in[frame]->image : nullptr, &out->image, latency);
  }
  bool Shows(size_t frame) { return Read(*out) == expected[frame]; }
  bool Untouched() const {
    return std::all_of(out->memory.begin(), out->memory.end(), [](int b) { return b == 0xA5; });
  }

  super_res_open_params_t params;
  std::vector<Frame> in;
  std::vector<Picture> expected;
  Frame out;
};

constexpr image_fmt_t kNv12 = IMAGE_FMT_NV12, kNv21 = IMAGE_FMT_NV21, kP010 = IMAGE_FMT_P010;
constexpr image_fmt_t kBrel = IMAGE_FMT_NV12_BREL;

struct Frames : testing::Test {
  Frames() { libs.network = Mixer; }

  const int reset_ = (platform_reset(), 0);  // before the libraries are served
  FakeNetworks libs;
  // Declared after libs, so it is destroyed first and still finds the fake libraries when it shuts
  // down.
  SuperResSession session;
};

TEST_F(Frames, AreBilinearPlusTheNetworksResidualAtEitherLatency) {
  const struct {
    const char* name;
    super_res_open_params_t params;
    uint32_t in_stride = 0, out_stride = 0;
  } cases[] = {
      {"twice, both sides copied", {.in = {kNv12, 70, 34}, .out = {kNv12, 140, 68}}},
      {"twice, in place, as large as the module", {.in = {kNv12, 128, 96}, .out = {kNv12, 256, 192}}, 256, 384},
      {"a stride wider than the U and V planes", Doubling(kNv12, kNv12), 2560},
      {"the smallest", {.in = {kNv12, 2, 2}, .out = {kNv12, 4, 4}}},
      {"V before U", Doubling(kNv21, kNv21)},
      {"three times", {.in = {kNv21, 124, 34}, .out = {kNv21, 372, 102}}},
      {"one and a half", {.in = {kNv12, 68, 36}, .out = {kNv12, 102, 54}}},
      {"ten bits", Doubling(kP010, kP010), 2560},
      {"padded", {1, {kNv12, 65, 34}, {kNv12, 68, 36}, {kNv12, 102, 54}}, 128},
      {"padded, ten bits, three times", {1, {kP010, 53, 31}, {kP010, 54, 34}, {kP010, 162, 102}}},
      {"compressed input", Doubling(kBrel, kNv12)},
      {"compressed output", {.in = {kNv21, 70, 34}, .out = {IMAGE_FMT_NV21_BREL, 140, 68}}, 128},
      {"both compressed, shared", {1, {kBrel, 66, 34}, {kBrel, 68, 36}, {kBrel, 102, 54}, 1}},
      {"packed ten bits", Doubling(IMAGE_FMT_TP10_BREL, IMAGE_FMT_TP10_BREL)},
      {"the same size", {.in = {kBrel, 70, 34}, .out = {kNv12, 70, 34}}},
      {"the same size, padded", {1, {kNv12, 69, 31}, {kNv12, 70, 34}, {kNv12, 70, 34}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Stream stream(c.params, c.in_stride, c.out_stride);
    const std::vector<uint8_t> input = stream.in[0]->Bytes();
    ASSERT_EQ(session.Open(c.params), ZOX_OK);
    ASSERT_EQ(stream.Process(session, 0, 1), ZOX_OK);
    EXPECT_TRUE(stream.Untouched());
    // At latency 1 each call gives the frame before, and frame 3 is a call without input that
    // fetches the last one. After it nothing is due, so both pointers may be null in the call that
    // follows.
    for (const size_t frame : {1, 2, 3}) {
      ASSERT_EQ(stream.Process(session, frame, 1), ZOX_OK);
      EXPECT_TRUE(stream.Shows(frame - 1)) << frame;
    }
    ASSERT_EQ(super_res_process(session, nullptr, nullptr, 1), ZOX_OK);

    // Under a sanitizer, threads that are still starting do allocate, and small frames leave some of them without work.
    super_res_ctx_impl& ctx = *session;
    for (zox_thread_group_t* group : {&ctx.in.thread, &ctx.out.thread, &ctx.algo_thread, &ctx.algo.thread_group}) {
      ASSERT_EQ(zox_thread_group_execute(group, nullptr, group->num_threads, ZOX_THREAD_GROUP_WAIT), ZOX_OK);
    }
    const uint32_t cleaned = platform_calls("mosk_mem_cache_clean");
    const uint64_t allocations = AllocationCount();
    // Latency can change here because nothing is pending. Comparing the counter on both sides of
    // this one call shows that a warmed-up session processes a frame without allocating.
    ASSERT_EQ(stream.Process(session, 0, 0), ZOX_OK);
    EXPECT_EQ(AllocationCount(), allocations);
    const int conversions = image_fmt_is_brel(c.params.in.fmt) + image_fmt_is_brel(c.params.out.fmt);
    EXPECT_EQ(platform_calls("mosk_mem_cache_clean") - cleaned, 2u * conversions) << "both frames of each";
    EXPECT_TRUE(stream.Shows(0));
    EXPECT_TRUE(stream.in[0]->Bytes() == input);
    ASSERT_EQ(session.Close(), ZOX_OK);
  }
}

TEST_F(Frames, TheControlsShapeTheResidual) {
  const super_res_open_params_t params = Doubling(kNv12, kNv12);
  const Frame in = MakeFrame(params.in), out = MakeFrame(params.out);
  // Columns rise by 10 up to 30 and rows by 40 once, so doubling gives steps of 5 and 20, easy to
  // tell from a residual or a shift.
  Write(MakePicture(params.in, [](int x, int y, int) { return 10 * std::min(x, 3) + 40 * std::min(y, 1); }), *in);
  libs.network = [](const InputAt&, int, int, int) { return 100; };
  neml_tensor_t output = *libs.descs[0].neml.outputs;
  output.scale = 1.0f / 512;
  output.offset = -84;  // so the network adds 8 / 256
  libs.descs[0].neml.outputs = &output;
  ASSERT_EQ(session.Open(params), ZOX_OK);
  // The second control weighs the residual: 0 leaves plain interpolation and 0.5 adds half of it,
  // 4. Weight 1 would add 8, but the upper limit of 1 / 256 leaves 1. In the last case samples
  // move by half an output step both ways: 2 lies between 0 and 5, 10 between 0 and 20, fractions
  // dropped.
  const struct {
    super_res_ctrls_t ctrls;
    std::vector<int> row_0, row_1;
  } cases[] = {
      {{0, 0, -1, 1}, {0, 5, 10, 15, 20, 25, 30, 30}, {20, 25, 30, 35, 40, 45, 50, 50}},
      {{2, 0.5, -1, 1}, {4, 9, 14, 19, 24, 29, 34, 34}, {24, 29, 34, 39, 44, 49, 54, 54}},
      {{0, 1, -1, 1.0f / 256}, {1, 6, 11, 16, 21, 26, 31, 31}, {21, 26, 31, 36, 41, 46, 51, 51}},
      {{3, 0, -1, 1}, {0, 2, 7, 12, 17, 22, 27, 30}, {10, 12, 17, 22, 27, 32, 37, 40}},
  };
  for (const auto& c : cases) {
    ASSERT_EQ(super_res_set_ctrls(session, &c.ctrls), ZOX_OK);
    ASSERT_EQ(super_res_process(session, &in->image, &out->image, 0), ZOX_OK);
    EXPECT_EQ(std::vector<int>(out->Row(0, 0), out->Row(0, 0) + 8), c.row_0);
    EXPECT_EQ(std::vector<int>(out->Row(0, 1), out->Row(0, 1) + 8), c.row_1);
  }
}

TEST_F(Frames, ACallThatFailedIsRepeatedAndNoFrameIsLost) {
  LogCapture log;
  for (const image_fmt_t out_fmt : {kNv12, kBrel}) {
    SCOPED_TRACE(out_fmt);
    Stream stream(Doubling(kBrel, out_fmt));
    ASSERT_EQ(session.Open(stream.params), ZOX_OK);
    ASSERT_EQ(super_res_process(session, &stream.in[0]->image, nullptr, 1), ZOX_OK);

    EXPECT_EQ(super_res_process(session, &stream.in[1]->image, nullptr, 1), ZOX_NULL_ARG) << "a frame is due";
    // A failure of the network must come back with its own code, and the pending frame must
    // survive it for the repeat.
    libs.next_execute_result = 33;
    EXPECT_EQ(stream.Process(session, 1, 1), 33);
    ASSERT_EQ(stream.Process(session, 1, 1), ZOX_OK);
    EXPECT_TRUE(stream.Shows(0));

    // A compressed output fails while being encoded; with a linear output it is the decoding of
    // the input that fails.
    platform_fail(out_fmt == kBrel ? "nDmaApp3_encode" : "nDmaApp3_decode", 0, 1);
    EXPECT_EQ(stream.Process(session, 2, 1), ZOX_FAILED);
    super_res_ctx_impl& record = *static_cast<super_res_ctx_impl*>(session);
    zox_thread_group_t& posted_to = out_fmt == kBrel ? record.out.thread : record.in.thread;
    posted_to.num_threads = 0;  // refuses every job
    EXPECT_EQ(stream.Process(session, 2, 1), ZOX_FAILED);
    // One thread again, before the repeat. Frame 2 then goes through as if the two failures had
    // not happened, and the call after it fetches it.
    posted_to.num_threads = 1;
    for (const size_t frame : {2, 3}) {
      ASSERT_EQ(stream.Process(session, frame, 1), ZOX_OK);
      EXPECT_TRUE(stream.Shows(frame - 1));
    }
    ASSERT_EQ(session.Close(), ZOX_OK);
  }
  // Each of the first two messages belongs to one output format and counts its two failures, from
  // the engine and from the refused job. The last one counts the result 33, once per format.
  EXPECT_EQ(log.Count("algo_process_latency_one_out_lin: Failed to resolve input\n"), 2u);
  EXPECT_EQ(log.Count("algo_process_latency_one_out_brel: Failed to resolve output\n"), 2u);
  EXPECT_EQ(log.Count(": Failed to run algo\n"), 2u);
}

TEST_F(Frames, ARefusedCallKeepsThePendingFrame) {
  LogCapture log;
  Stream stream(Doubling(kNv12, kNv12));
  ASSERT_EQ(session.Open(stream.params), ZOX_OK);
  EXPECT_EQ(stream.Process(session, 0, 2), ZOX_FAILED);
  EXPECT_EQ(super_res_process(session, &stream.in[0]->image, nullptr, 0), ZOX_NULL_ARG);
  // From here on one frame is pending, and the refusals below must not disturb it.
  ASSERT_EQ(stream.Process(session, 0, 1), ZOX_OK);

  image_t *in = &stream.in[1]->image, *out = &stream.out->image;
  EXPECT_EQ(stream.Process(session, 1, 0), ZOX_FAILED);
  EXPECT_EQ(super_res_process(session, out, out, 1), ZOX_INVALID_INPUT);
  EXPECT_EQ(super_res_process(session, in, &MakeFrame({kNv21, 128, 64})->image, 1), ZOX_INVALID_OUTPUT);
  const Frame unmapped = MakeFrame(stream.params.in);
  unmapped->image.buf->addr = 0;
  EXPECT_EQ(super_res_process(session, &unmapped->image, out, 1), ZOX_INVALID_INPUT);
  EXPECT_EQ(super_res_process_roi_split(session, in, {1, nullptr}, out, 1), ZOX_NULL_ARG);
  EXPECT_EQ(log.Text(),
            "verify_process_inputs: Out latency 2 larger than max allowed 1\n"
            "algo_process_latency_zero: Received NULL args"
            "super_res_process_main: Provided out_latency 0 does not match expected out_latency 1\n"
            "verify_process_inputs: Input parameters do not match parameters provided during open\n"
            "verify_process_inputs: Output parameters do not match parameters provided during open\n"
            "verify_process_inputs: Input image buffer may not be NULL\n"
            "ROI split parameters may not be NULL when roi_en is asserted\n");
  EXPECT_TRUE(stream.Untouched());
  // The second member need only be non-null for this call; the log's address serves.
  ASSERT_EQ(super_res_process_roi_split(session, in, {1, &log}, out, 1), ZOX_OK);
  EXPECT_TRUE(stream.Shows(0));

  super_res_reset(session);
  // The call before left frame 1 pending. Had the reset kept it, this call without input would
  // have replaced frame 0 in the output.
  ASSERT_EQ(stream.Process(session, 3, 1), ZOX_OK);
  EXPECT_TRUE(stream.Shows(0)) << "a reset drops the frame that was due";
}

TEST_F(Frames, TheAlgorithmItselfRefusesWhatTheSessionCopies) {
  ASSERT_EQ(session.Open(Doubling(kNv12, kNv12)), ZOX_OK);
  super_res_algo_ctx_t& algo = static_cast<super_res_ctx_impl*>(session)->algo;
  const Frame out = MakeFrame({kNv12, 128, 64});
  // Through a session such strides work, since it copies these frames first; handed straight to
  // the algorithm, 64 is not aligned and 2560 is above 2432.
  for (const auto& [stride, text] :
       {std::pair{64, "check_image_valid: Received unaligned image stride 64\n"},
        {2560, "set_uv444_planar_stride: Input stride 2560 exceeded maximum allowed 2432\n"}}) {
    LogCapture log;
    EXPECT_EQ(super_res_algo_process(&algo, 0, &MakeFrame({kNv12, 64, 32}, stride)->image, &out->image), ZOX_FAILED);
    EXPECT_TRUE(log.Contains(text)) << log.Text();
  }
}

TEST_F(Frames, LowPowerRefusesThemAndRestsTheDmaEngine) {
  LogCapture log;
  // Equal sizes make this a pure decode, so the expected picture is the input itself and fits
  // super_res_decode_image below as well.
  Stream stream({.in = {kBrel, 128, 32}, .out = {kNv12, 128, 32}});
  ASSERT_EQ(session.Open(stream.params), ZOX_OK);
  for (int i = 0; i < 2; ++i) ASSERT_EQ(super_res_enter_lpm(session), ZOX_OK);
  EXPECT_EQ(platform_brel_sessions(), 0u);
  platform_fail("vpDmaApp3_open", 0, 1);
  // Leaving fails when the engine cannot be opened again, and the session then stays in low power,
  // so frames are still refused.
  EXPECT_EQ(super_res_exit_lpm(session), ZOX_FAILED);
  EXPECT_EQ(stream.Process(session, 0, 0), ZOX_WRONG_STATE);
  EXPECT_EQ(super_res_decode_image(session, &stream.in[0]->image, &stream.out->image), ZOX_WRONG_STATE);

  for (int i = 0; i < 2; ++i) ASSERT_EQ(super_res_exit_lpm(session), ZOX_OK);
  ASSERT_EQ(stream.Process(session, 0, 0), ZOX_OK);
  EXPECT_TRUE(stream.Shows(0));

  ASSERT_EQ(super_res_enter_lpm(session), ZOX_OK);
  ASSERT_EQ(session.Close(), ZOX_OK);
  ASSERT_EQ(session.Open(stream.params), ZOX_OK) << "after a close in low power";
  ASSERT_EQ(super_res_decode_image(session, &stream.in[1]->image, &stream.out->image), ZOX_OK);
  EXPECT_TRUE(stream.Shows(1));
}

TEST_F(Frames, CloseInTheMiddleOfAStreamLeavesNoThread) {
  Stream streams[] = {Stream(Doubling(kNv12, kNv12)), Stream(Doubling(kNv12, kBrel))};
  libs.network = [](const InputAt&, int, int, int) { return 128; };
  for (int i = 0; i < 20; ++i) {
    Stream& stream = streams[i % 2];
    ASSERT_EQ(session.Open(stream.params), ZOX_OK);
    // Two frames at latency 1 leave the second one pending, so Close may meet unfinished work.
    for (const size_t frame : {0, 1}) ASSERT_EQ(stream.Process(session, frame, 1), ZOX_OK);
    ASSERT_EQ(session.Close(), ZOX_OK);
  }
  EXPECT_EQ(platform_calls("mosk_thread_join"), platform_calls("mosk_thread_create"));
}

TEST_F(Frames, ScratchIsUsedFromItsOffsetOn) {
  constexpr uint32_t kOffset = 4096;
  SuperResSession offset_session(kOffset);
  // Marks the bytes below the offset, which the session must not touch and which are counted again
  // after a processed frame.
  for (const buf_desc_t& buf : offset_session.scratch()) std::memset(reinterpret_cast<void*>(buf.addr), 0x5A, kOffset);
  Stream stream(Doubling(kBrel, kNv12));
  ASSERT_EQ(offset_session.Open(stream.params), ZOX_OK);
  ASSERT_EQ(stream.Process(offset_session, 0, 0), ZOX_OK);
  EXPECT_TRUE(stream.Shows(0));
  for (const buf_desc_t& buf : offset_session.scratch()) {
    const auto* guard = reinterpret_cast<const uint8_t*>(buf.addr);
    EXPECT_EQ(std::count(guard, guard + kOffset, 0x5A), kOffset);
  }
}

TEST_F(Frames, SessionsOnSeveralThreadsDoNotDisturbEachOther) {
  std::vector<std::thread> threads;
  for (const int seed : {1, 2, 3}) {
    // Seed by value, because the loop variable may be gone before the thread runs. An ASSERT in
    // here ends this thread's function alone.
    threads.emplace_back([seed] {
      SuperResSession own;
      Stream stream(Doubling(kNv12, kNv12), 0, 0, seed);
      ASSERT_EQ(own.Open(stream.params), ZOX_OK);
      for (const size_t frame : {0, 1, 2}) {
        ASSERT_EQ(stream.Process(own, frame, 0), ZOX_OK);
        EXPECT_TRUE(stream.Shows(frame));
      }
    });
  }
  // Threads must be finished before the fixture's fake libraries are destroyed, and destroying a
  // joinable std::thread would terminate the program.
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace test
