// Use cases that scale. Super resolution is a double here, for this whole test program: it repeats pixels, keeps to the
// states of a real session, and notes what it is asked.
#include <gtest/gtest.h>

#include "driver_rig.h"
#include "super_res.h"

// Replaces the super_res functions with doubles that the driver and the tests both call. A session
// must go through init, scratch, open, optionally sleep and wake, then close, unset and term; a
// step from the wrong state fails. Most of the steps also leave their names in g_calls, and each
// upscaled picture is counted. The tests read these two globals, so they reset them first.
// Expected pictures come from the same pixel-repeating function, which makes exact comparison
// possible.
struct super_res_ctx_impl {
  enum { kInitialized, kScratchSet, kOpen, kAsleep } state = kInitialized;
};

namespace {

using Session = super_res_ctx_impl;
using State = decltype(Session::state);

// Not a multiple of 4096, so buffers packed end to end would fail the alignment check: after one
// at 0, the next can start at 8192 but not at 5000.
constexpr uint32_t kScratchSize = 5000;
std::string g_calls;
int g_upscaled_frames = 0;

// Notes the call before it checks the state, so a refused call shows up in g_calls too. A refusal
// leaves the state alone.
int32_t Move(Session* session, const char* call, State from, State to) {
  g_calls += call;
  if (session->state != from) return ZOX_FAILED;
  session->state = to;
  return ZOX_OK;
}

}  // namespace

// The session belongs to the caller until super_res_term succeeds. This call is not noted in
// g_calls.
int32_t super_res_init(Session** session, uint32_t, void*) {
  *session = new Session;
  return ZOX_OK;
}
// Deletes the session only when its scratch has been unset. After a refusal the session stays
// valid.
int32_t super_res_term(Session* session) {
  const int32_t status = Move(session, "term ", Session::kInitialized, Session::kInitialized);
  if (status == ZOX_OK) delete session;
  return status;
}
uint32_t super_res_get_num_scratch_req(const Session*) { return kSuperResNumScratch; }
int32_t super_res_get_scratch_req(const Session*, uint32_t* sizes, uint32_t count) {
  std::fill_n(sizes, count, kScratchSize);
  return ZOX_OK;
}
int32_t super_res_set_scratch_from_buf_desc_arr(Session* session, const buf_desc_t* bufs, uint32_t count) {
  // Each buffer must start on a 4096 boundary and have exactly the size that was asked for, not a
  // rounded one.
  for (uint32_t i = 0; i < count; ++i) EXPECT_TRUE(bufs[i].addr % 4096 == 0 && bufs[i].size == kScratchSize);
  return Move(session, "set ", Session::kInitialized, Session::kScratchSet);
}
int32_t super_res_unset_scratch(Session* s) { return Move(s, "unset ", Session::kScratchSet, Session::kInitialized); }
int32_t super_res_open(Session* s, const super_res_open_params_t*) {
  return Move(s, "open ", Session::kScratchSet, Session::kOpen);
}
// Goes back to having scratch, not to the initial state, so unset must still come before term. A
// sleeping session cannot be closed and has to wake first.
int32_t super_res_close(Session* s) { return Move(s, "close ", Session::kOpen, Session::kScratchSet); }
int32_t super_res_enter_lpm(Session* s) { return Move(s, "sleep ", Session::kOpen, Session::kAsleep); }
int32_t super_res_exit_lpm(Session* s) { return Move(s, "wake ", Session::kAsleep, Session::kOpen); }
int32_t super_res_set_ctrls(Session*, const super_res_ctrls_t*) { return ZOX_OK; }
// Hands the sizes back as they came, with no alignment.
int32_t super_res_get_aligned_open_params(const super_res_frame_desc_t* in, const super_res_frame_desc_t* out,
                                          super_res_open_params_t* params) {
  *params = {.in = *in, .out = *out};
  return ZOX_OK;
}
// Nearest neighbour for the luma and chroma planes. It does not touch the session, so Upscaled can
// pass null.
int32_t super_res_process(Session*, const image_t* in, image_t* out, uint32_t) {
  ++g_upscaled_frames;
  for (uint32_t plane : {0, 1}) {
    const image_plane_desc_t& from = in->fmt_desc.planes[plane];
    const image_plane_desc_t& to = out->fmt_desc.planes[plane];
    // A pixel is copied as a whole, so the two chroma samples of a pair stay together.
    const uint32_t bytes = to.bpp_num;
    for (uint32_t y = 0; y < to.height; ++y) {
      // Multiplies before dividing, since from.height / to.height alone would be 0 when enlarging.
      // From 320 to 480 rows, rows 0 to 3 read rows 0, 0, 1 and 2.
      const uint8_t* from_row = image_get_plane_ptr(in, plane) + y * from.height / to.height * from.stride;
      uint8_t* to_row = image_get_plane_ptr(out, plane) + y * to.stride;
      for (uint32_t x = 0; x < to.width; ++x) {
        // Same order of arithmetic: from 384 to 768, column 5 reads column 2, and the last, 767,
        // reads 383.
        std::copy_n(from_row + x * from.width / to.width * bytes, bytes, to_row + x * bytes);
      }
    }
  }
  return ZOX_OK;
}

namespace driver_test {
namespace {

constexpr int kOutWidth = 768;
constexpr int kOutHeight = 480;

// Usecase gets the output size, and then the input size is replaced by the smaller one.
zod_driver_usecase_params_t ScalingUsecase(int in_width, int in_height) {
  zod_driver_usecase_params_t usecase = Usecase(IMAGE_FMT_NV12, kOutWidth, kOutHeight);
  usecase.in_width = in_width;
  usecase.in_height = in_height;
  usecase.force_half_res = 1;
  usecase.scale_mode_disable = 0;
  return usecase;
}

Picture Upscaled(const Picture& picture) {
  const auto in = MakeFrame(IMAGE_FMT_NV12, picture.width, picture.height);
  const auto out = MakeFrame(IMAGE_FMT_NV12, kOutWidth, kOutHeight);
  Write(picture, *in);
  super_res_process(nullptr, &in->image, &out->image, 0);
  return Read(*out);
}

TEST(Scaling, UpscalesEachInputOnceAndInterpolatesBetweenThose) {
  // From half the size the inputs are the processing frames; from two thirds they are downscaled first.
  for (const auto& [width, height] : {std::pair{384, 240}, {512, 320}}) {
    SCOPED_TRACE(width);
    Rig rig(ScalingUsecase(width, height));
    ASSERT_EQ(rig.Open(), ZOX_OK);
    const test::Scene scene = test::Pan(8, -8);
    const std::vector<Picture> clip = Clip(scene, 3, width, height);
    // The count is global and Upscaled adds to it, so it is cleared just before the stream and
    // read just after.
    g_upscaled_frames = 0;
    ASSERT_EQ(rig.Convert(clip), ZOX_OK);
    EXPECT_EQ(g_upscaled_frames, 3);

    const std::vector<Picture> out = rig.Pictures();
    ASSERT_EQ(out.size(), 5u);
    // Three inputs give five outputs; the even ones must be exactly the upscaled inputs.
    for (int i : {0, 2, 4}) EXPECT_TRUE(out[i] == Upscaled(clip[i / 2]));
    for (int i : {1, 3}) {
      // Draws the scene at time 0.5 or 1.5 and upscales it the same way, so only the interpolation
      // can differ.
      const Picture truth = Upscaled(test::Draw(scene, i / 2.0, width, height));
      EXPECT_LT(4 * test::MeanSquaredError(out[i].luma, truth.luma),
                test::MeanSquaredError(test::Blend(out[i - 1], out[i + 1], 128).luma, truth.luma));
    }

    // Runs on the driver that has just ended a stream, and must give a single picture.
    ASSERT_EQ(rig.Convert({clip[1]}), ZOX_OK);
    EXPECT_TRUE(rig.Pictures() == std::vector{Upscaled(clip[1])}) << "a stream of one frame";
  }
}

TEST(Scaling, TheSessionIsEndedInOrderWhenTheDriverDiesOpen) {
  // Drops what sessions of earlier tests noted.
  g_calls.clear();
  {
    Rig rig(ScalingUsecase(384, 240));
    ASSERT_EQ(rig.Open(), ZOX_OK);
    EXPECT_EQ(rig.driver.EnterSleep(), ZOX_OK);
    EXPECT_EQ(rig.driver.ExitSleep(), ZOX_OK);
  }
  // Read after the scope has destroyed the rig. No close was asked for, so the last three steps
  // come from destruction, in the reverse order of setting up.
  EXPECT_EQ(g_calls, "set open sleep wake close unset term ");
}

}  // namespace
}  // namespace driver_test
