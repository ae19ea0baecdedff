// What the tests of the vision engine share: images that can be registered, and a fixture that sees leaks.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/observers.h"
#include "engine/ocra/session_types.h"
#include "support/owned_image.h"
#include "zox/memory/align.h"

namespace test {

// The library never opens the descriptor.
inline zod::ocra::BufDesc SessionBufOf(uintptr_t address, size_t size) {
  return {.fd = 3, .addr = address, .size = static_cast<uint32_t>(zox::AlignUp(size, 4096))};
}
inline zod::ocra::BufDesc SessionBufOf(const Buffer& memory) { return SessionBufOf(memory.address(), memory.size()); }

// With the stride and scanlines that the engine wants. Unlike the builders it takes odd sizes.
inline image_fmt_desc_t EngineDescOf(image_fmt_t fmt, uint32_t width, uint32_t height) {
  const uint32_t scanlines = zox::AlignUp(height, 32);
  image_fmt_desc_t desc =
      DescOf(fmt, zox::AlignUp(width, 2), zox::AlignUp(height, 2), zox::AlignUp(width, 128), scanlines);
  desc.width = width;
  desc.height = height;
  return desc;
}

// Whatever a test opens on the library has to be closed by the end of its body.
class OcraTest : public testing::Test {
 protected:
  void SetUp() override { platform_reset(); }
  void TearDown() override { EXPECT_THAT(platform_kova_usage(), testing::FieldsAre(0, 0, 0)); }

  LogCapture log_;
};

}  // namespace test
