// A driver with its scratch, and a caller that feeds it clips.
//
//   Rig rig(Usecase(IMAGE_FMT_NV12, 320, 192));
//   ASSERT_EQ(rig.Open(), ZOX_OK);
//   ASSERT_EQ(rig.Convert(Clip(test::Pan(8, 4), 3, 320, 192)), ZOX_OK);   // then look at rig.outputs and rig.calls
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "driver/synchronous.h"
#include "support/buffers.h"
#include "support/owned_image.h"
#include "support/pictures.h"

namespace driver_test {

using namespace zod::driver;
using namespace zod::driver::synchronous;
using test::OwnedImage;
using test::Picture;

constexpr zod_driver_params_t kWithEngines{.usecase_options_en = 1, .fint_supported = 1, .mvr_supported = 1};
constexpr zod_driver_params_t kWithoutEngines{.usecase_options_en = 1};

// Sequential and without scaling.
zod_driver_usecase_params_t Usecase(image_fmt_t fmt, uint32_t width, uint32_t height);
// The worst case for which the service sizes the scratch, with the options of `usecase`.
zod_driver_usecase_params_t ServiceWorstCase(zod_driver_usecase_params_t usecase);

zod_dynamic_ctrls_t FixedRate(uint32_t interp_rate);
zod_dynamic_ctrls_t NominalRates(double in_fps, double out_fps);

std::vector<Picture> Clip(const test::Scene& scene, int frames, int width, int height);

// A frame of any 4:2:0 format; `stride` 0 is tightly packed.
std::unique_ptr<OwnedImage> MakeFrame(image_fmt_t fmt, uint32_t width, uint32_t height, uint32_t stride = 0);
void Write(const Picture& picture, OwnedImage& frame);
Picture Read(const OwnedImage& frame);

struct Scratch {
  std::vector<test::Buffer> memory;
  std::vector<zod_buf_desc_t> bufs;
};

struct Output {
  Picture picture;  // empty when the frame was not filled
  double time;      // in input frames
  uint32_t flags;
};

// A field in which every block moves by the same whole pixels.
class UniformMotion {
 public:
  UniformMotion(const zod_mbi_desc_t& desc, int dx, int dy);
  const zod_mbi_t* get() const { return &mbi_; }

 private:
  test::Buffer memory_;
  zod_mbi_t mbi_{};
};

struct Rig {
  explicit Rig(const zod_driver_usecase_params_t& usecase, const zod_driver_params_t& params = kWithEngines);

  Scratch MakeScratch(uint8_t fill = 0xA5);
  int SetScratch(Scratch& offered);
  // Hands scratch over, unless the rig has some, and opens the use case.
  int Open();

  // One call, which brings `picture` if the driver wants an input; null ends the stream.
  int Step(const Picture* picture);
  bool WantsInput() const;
  // The calls that one input asks for, until the driver wants the next.
  int Feed(const Picture* picture);
  // A whole stream.
  int Convert(const std::vector<Picture>& clip);

  std::vector<Picture> Pictures() const;

  // Set these before Open.
  zod_driver_usecase_params_t usecase;
  zod_driver_usecase_params_t worst_case;  // by default the use case itself, which keeps the scratch small
  uint32_t out_stride;                     // by default one that suits the route
  // And these at any time.
  zod_dynamic_ctrls_t dyn = FixedRate(1);
  bool drains = true;                             // false: the next stream's inputs follow the end at once
  std::function<void(InParams&)> complete_input;  // called for each input frame

  std::string calls;  // "{inputs,outputs} " for each Process call
  std::vector<Output> outputs;
  zod_driver_out_release_meta_t last_meta{};
  uint64_t allocations = 0;  // made during the Process calls

  Scratch scratch;
  std::unique_ptr<OwnedImage> in_frame;
  std::unique_ptr<OwnedImage> out_frames[kMaxOutputs];
  ZodDriverSynchronous driver;

 private:
  int Call(const InParams& in, const InOutReq& req);

  McConfig mc_config_{};
  int interval_ = 0;  // of the next outputs
};

}  // namespace driver_test
