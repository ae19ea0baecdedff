// What the users of the vision engine (OCRA; its library calls it KOVA) say about sessions and buffers.
#pragma once

#include <cstdint>

namespace zod::ocra {

struct SessionParams {
  bool secure = false;  // the session works on content-protected memory
};

enum class BufType : uint32_t { kImage = 0, kMetadata = 1 };

// To be registered, a buffer needs a file descriptor, and an address and a size that are multiples of
// 4096. An image is found only if it starts exactly where a registered buffer starts.
struct BufDesc {
  BufType type = BufType::kImage;
  int32_t fd = -1;
  uintptr_t addr = 0;
  uint32_t size = 0;
};

struct BufAlignProp {
  uint32_t addr_align;
  uint32_t size_align;
};

constexpr BufAlignProp GetSessionBufAlignProp(BufType /*type*/) { return {4096, 4096}; }

inline constexpr uint32_t kDefaultFps = 30;

}  // namespace zod::ocra
