// The frames and metadata buffers of a FINT or MVR run: the checks that both engines want, and the form
// in which a buffer enters a parameter block. A failed check logs why and returns 1.
#pragma once

#include <cstdint>

#include "engine/engine_image.h"
#include "engine/jorv/types.h"
#include "jorv.h"
#include "zox/image.h"
#include "zox/image_limits.h"

namespace zod::hw {

// The buffer holds `rows` rows of `row_bytes`, with their total rounded up to `size_align`.
int32_t CheckMetaDataBuf(const MetaBuf& buf, uint64_t row_bytes, uint32_t rows, uint32_t size_align = 1);

// Equal width, height and format. `caller` is the name in the message, here and below.
int32_t CheckImagesAlike(const char* caller, const image_t& prev, const image_t& next);

// Within the limits, and with a layout that fits the 16-bit fields of a JorvFrame.
bool EngineAccepts(const ImageLimits& limits, const image_t& image);
int32_t CheckImagesAccepted(const char* caller, const ImageLimits& limits, const image_t& prev, const image_t& next);

inline void FlushCache(const MetaBuf& buf) { zod::FlushCache(buf.addr, buf.size); }
inline void FlushCache(const BufDesc& buf) { zod::FlushCache(buf.addr, buf.size); }
using zod::FlushCache;

// Each of these writes a buffer's entry in the block and its pointer in the block's tail.
template <class Pointer>
void Put(const MetaBuf& buf, JorvBuffer& entry, Pointer& pointer) {
  entry = {static_cast<uint32_t>(buf.addr), buf.size, buf.stride};
  pointer = reinterpret_cast<Pointer>(buf.addr);
}

template <class Pointer>
void Put(const BufDesc& buf, JorvBuffer& entry, Pointer& pointer) {
  Put(MetaBuf{buf.addr, buf.size, 0}, entry, pointer);
}

JorvFrame FrameEntry(const image_t& image);

template <class Pointer>
void Put(const image_t& image, JorvFrame& entry, Pointer& pointer) {
  entry = FrameEntry(image);
  pointer = image_get_plane_ptr(&image, 0);
}

// Writes the JorvMvSize for vector components of 1 or 2 bytes.
template <class Code>
bool GetMvSizeCode(uint32_t mv_comp_byte_width, Code& code) {
  code = mv_comp_byte_width == 1 ? JORV_MV_8BIT : JORV_MV_16BIT;
  return mv_comp_byte_width == 1 || mv_comp_byte_width == 2;
}

}  // namespace zod::hw
