// Upscaling, against a recording double of the super-resolution session.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>

#include "algo/mv_post_proc/rig.h"
#include "super_res.h"
#include "support/log_capture.h"
#include "support/owned_image.h"

// Scales by 3/2, with a granule of 4 pixels.
struct super_res_ctx_impl {
  // Settings and upscales share one list, so a test checks their order as well as their number.
  std::vector<std::string> calls;
  std::vector<const uint8_t*> sources;
  int32_t ctrls_status = 0;
  int32_t process_status = 0;
};

// The call is recorded before the status is returned, so a refused setting still shows in the
// list.
int32_t super_res_set_ctrls(super_res_ctx_impl* session, const super_res_ctrls_t* c) {
  session->calls.push_back((testing::Message() << "quality " << c->quality << ", gain " << c->residual_gain << ", "
                                               << c->residual_clip_lower << " to " << c->residual_clip_upper)
                               .GetString());
  return session->ctrls_status;
}

// Rounds the input up to the granule before scaling, so a width of 66 becomes 68 and gives 102.
// active_en is set only if rounding changed a size.
int32_t super_res_get_aligned_open_params(const super_res_frame_desc_t* in, const super_res_frame_desc_t*,
                                          super_res_open_params_t* params) {
  params->in = {in->fmt, zox::AlignUp(in->width, 4), zox::AlignUp(in->height, 4)};
  params->out = {in->fmt, params->in.width * 3 / 2, params->in.height * 3 / 2};
  params->active_en = params->in.width != in->width || params->in.height != in->height;
  return 0;
}

// The address of the first plane tells the two source frames apart, as their sizes are equal.
int32_t super_res_process(super_res_ctx_impl* session, const image_t* in, image_t* out, uint32_t) {
  session->calls.push_back(std::to_string(in->fmt_desc.width) + " to " + std::to_string(out->fmt_desc.width));
  session->sources.push_back(image_get_plane_ptr(in, 0));
  return session->process_status;
}

namespace test::post_proc {
namespace {

using testing::ElementsAre;

OwnedImage Image(uint32_t width, uint32_t height, uint32_t stride) {
  return OwnedImage(DescOf(IMAGE_FMT_NV12, width, height, stride, height));
}

struct ScalingRig : Rig {
  // The target width counts whole granules only, so 64 and 66 both give 96. The stride of 128
  // still has room for the 102 that a padded 66 needs.
  explicit ScalingRig(const RigSetup& setup, uint32_t width = 64, uint32_t stride = 128)
      : Rig(setup),
        source{Image(width, 32, stride), Image(width, 32, stride)},
        target{Image(width / 4 * 6, 48, 128), Image(width / 4 * 6, 48, 128)} {
    // The rig stores addresses of its own members, so it must stay where it was built.
    in.super_res = &session_handle;
    // All five values differ, so a mixed-up field would show in the recorded text.
    in.in_ctrl.scaling = {1, 0.5f, -2, 3, 7};
    in.frame_prev_full_res = &source[PREV].image;
    in.frame_next_full_res = &source[NEXT].image;
    out_params = {&out, &target[PREV].image, &target[NEXT].image};
  }

  super_res_ctx_impl session;
  super_res_ctx_impl* const session_handle = &session;
  OwnedImage source[2];
  OwnedImage target[2];
};

constexpr const char* kControls = "quality 7, gain 0.5, -2 to 3";

TEST(SuperRes, EveryCallUpscalesEachFrameOnce) {
  for (const Form& form : {kReference, kSequential, kSixWorkers}) {
    for (const bool engine : {false, true}) {
      ScalingRig rig({.form = form, .width = 640, .height = 360, .engine = engine});
      // Switches super_res_only on and off again on one rig; the recorded calls must be the same
      // each time.
      for (const uint32_t only : {0, 1, 0}) {
        // Assignment empties the record but leaves the object in place, so session_handle stays
        // valid.
        rig.session = {};
        rig.in.super_res_only = only;
        EXPECT_EQ(rig.Process(), ZOX_OK);
        EXPECT_THAT(rig.session.calls, ElementsAre(kControls, "64 to 96", "64 to 96")) << form.name;
        EXPECT_THAT(rig.session.sources, ElementsAre(rig.source[PREV].memory.data(), rig.source[NEXT].memory.data()));
        EXPECT_TRUE(zod_vtcm_acquired(&rig.resources.vtcm));
      }
    }
  }
}

TEST(SuperRes, ControlsAndThePreviousFrameAreOptional) {
  ScalingRig rig({});
  rig.in.in_ctrl.scaling.enable = 0;
  // The previous frame is dropped on both sides, input and output.
  rig.in.frame_prev_full_res = rig.out_params.frame_prev_upscaled = nullptr;
  EXPECT_EQ(rig.Process(), ZOX_OK);
  EXPECT_THAT(rig.session.calls, ElementsAre("64 to 96"));
  EXPECT_THAT(rig.session.sources, ElementsAre(rig.source[NEXT].memory.data()));
}

TEST(SuperRes, AnOddSizeIsPaddedIfTheBufferHasRoom) {
  {
    ScalingRig roomy({}, 66, 128);
    EXPECT_EQ(roomy.Process(), ZOX_OK);
    EXPECT_THAT(roomy.session.calls, ElementsAre(kControls, "68 to 102", "68 to 102"));
  }
  // A stride of 66 can't hold the padded width of 68, so the run stops after the controls and
  // before any upscaling.
  ScalingRig tight({}, 66, 66);
  LogCapture log;
  EXPECT_EQ(tight.Process(), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("RunSuperRes: Failed to align previous frame\n"));
  EXPECT_THAT(tight.session.calls, ElementsAre(kControls));
}

TEST(SuperRes, AFailureIsReportedAndNotTriedAgain) {
  for (const Form& form : {kReference, kSequential, kSixWorkers}) {
    for (const bool engine : {false, true}) {
      ScalingRig rig({.form = form, .width = 640, .height = 360, .engine = engine});
      LogCapture log;
      rig.session.ctrls_status = 12;
      EXPECT_EQ(rig.Process(), 12);
      EXPECT_THAT(rig.session.calls, ElementsAre(kControls));
      EXPECT_TRUE(log.Contains("RunSuperRes: Failed to set SuperRes controls\n"));

      // Replaces the whole session: the record is emptied and ctrls_status is 0 again, so this run
      // gets past the controls.
      rig.session = {.process_status = 6};
      EXPECT_EQ(rig.Process(), 6);
      // Once the previous frame has failed, the next one isn't tried.
      EXPECT_THAT(rig.session.calls, ElementsAre(kControls, "64 to 96"));
      EXPECT_TRUE(log.Contains("RunSuperRes: Error while upscaling previous frame\n"));
      EXPECT_EQ(rig.out.meta.valid, 0u);
    }
  }
}

}  // namespace
}  // namespace test::post_proc
