// A BreldmaApp that is ready to open, with its scratch, and frames that suit a use case.
#pragma once

#include <gmock/gmock.h>

#include "platform_test.h"
#include "support/log_capture.h"
#include "support/owned_image.h"
#include "zox/brel/breldma_app.h"

namespace test {

using namespace zox::breldma_app;

inline constexpr UsecaseParams kSmallNv12{{IMAGE_FMT_NV12, IMAGE_FMT_NV12_BREL}, 96, 48};

// The tightest linear layout that the engine takes; chroma is allocated from the height.
inline image_fmt_desc_t LinearDescOf(const UsecaseParams& usecase) {
  const ImageLimits limits = BreldmaApp::GetImageLimits(usecase.fmt, usecase.relaxed_dims).second;
  image_fmt_desc_t desc{};
  EXPECT_EQ(limits.GetAlignedImageFmtDesc(usecase.fmt.linear(), usecase.width, usecase.height, desc), 0);
  return DescOf(desc.fmt, desc.width, desc.height, desc.planes[0].stride, desc.planes[0].scanlines);
}

struct BrelUser {
  explicit BrelUser(const UsecaseParams& params = kSmallNv12)
      : usecase(params),
        linear(LinearDescOf(params)),
        compressed(DescOf(params.fmt.brel(), params.width, params.height)) {
    EXPECT_EQ(app.Init(), 0);
  }

  int Open() { return app.OpenUsecase(usecase, scratch); }
  int OpenShared(const UsecaseParams& worst) { return app.OpenUsecaseShared(worst, usecase, scratch); }
  int Encode() { return app.Encode(linear.image, compressed.image, {}); }
  int Decode() { return app.Decode(compressed.image, linear.image, {}); }

  UsecaseParams usecase;
  Buffer scratch_memory{BreldmaApp::GetScratchBufProp().size};
  BufDesc scratch{scratch_memory.address(), static_cast<uint32_t>(scratch_memory.size())};
  OwnedImage linear;
  OwnedImage compressed;
  BreldmaApp app;
};

}  // namespace test
