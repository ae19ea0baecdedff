#include "zox/image.h"

#include "zox/image/image_obj.h"
#include "zox/image/plane_sizes.h"
#include "zox/mem.h"
#include "zox/os/log.h"

namespace {

const image_t* AsImage(void* ctx) { return static_cast<const image_t*>(ctx); }

image_plane_intf_t PlaneInterfaceOf(image_t* img) {
  return {
      .ctx = img,
      .get_plane_desc = [](void* ctx, uint32_t index, image_plane_desc_t*, const image_plane_desc_t** out,
                           int32_t) { *out = &AsImage(ctx)->fmt_desc.planes[index]; },
      .get_const_plane_ptr = [](void* ctx, uint32_t index) -> const uint8_t* {
        return image_get_plane_ptr(AsImage(ctx), index);
      },
      .get_plane_ptr = [](void* ctx, uint32_t index) { return image_get_plane_ptr(AsImage(ctx), index); },
      .get_num_planes = [](void* ctx) { return AsImage(ctx)->fmt_desc.num_planes; },
  };
}

// NULL when the image has no buffer or the buffer is not mapped.
uint8_t* BufferStart(const image_t* img) {
  return img != nullptr && img->buf != nullptr ? reinterpret_cast<uint8_t*>(img->buf->addr) : nullptr;
}

}  // namespace

int32_t image_init_internal(image_t* img, const image_fmt_desc_t* desc, buf_desc_t* buf) {
  if (img == nullptr || desc == nullptr || buf == nullptr) return ZOX_FAILED;
  if (buf->offset != 0) return ZOX_FAIL(ZOX_FAILED, "%s: buf desc with non-zero offset not supported\n");
  img->plane_intf = PlaneInterfaceOf(img);
  if (desc->num_planes > kMaxImagePlanes || zox::TotalPlaneBytes(*desc) > buf->size) return ZOX_FAILED;

  img->fmt_desc = *desc;
  img->buf = buf;
  uint32_t offset = 0;
  for (uint32_t i = 0; i < desc->num_planes; ++i) {
    img->plane_offsets[i] = offset;
    offset += desc->planes[i].stride * desc->planes[i].scanlines;
  }
  return ZOX_OK;
}

int32_t image_init(image_t* img, const image_fmt_desc_t* desc, const buf_desc_t* buf) {
  // Checked aside: a refused buffer must not replace the one that `img` lies in.
  buf_desc_t copy;
  if (buf_desc_init_from_desc(&copy, buf) != ZOX_OK) return ZOX_FAILED;
  if (const int32_t status = image_init_internal(img, desc, &copy)) return status;
  img->own_buf = copy;
  img->buf = &img->own_buf;
  return ZOX_OK;
}

void image_destroy(image_t*) {}

uint8_t* image_get_plane_ptr(const image_t* img, uint32_t index) {
  uint8_t* start = BufferStart(img);
  if (start == nullptr || index >= img->fmt_desc.num_planes) return nullptr;
  return start + img->buf->offset + img->plane_offsets[index];
}

void image_mem_fill(image_t* img, uint8_t value) {
  if (uint8_t* start = BufferStart(img)) zox_opt_memset(start, value, img->buf->size);
}

Image<BufNoAllocPolicy>::Image(const image_fmt_desc_t& desc, const buf_desc_t& buf) {
  buf_desc_init_from_desc(&buffer, &buf);  // leaves the map mode behind, and with it the caller's mapping
  buf_desc_nullify(&image.own_buf);
  const bool has_memory = buffer.size == 0 || buffer.fd >= 0 || buffer.addr != 0;
  if (has_memory) init_status = image_init_internal(&image, &desc, &buffer);
}

Image<BufNoAllocPolicy>::~Image() {
  if (init_status == ZOX_OK) image_destroy(&image);
  buf_desc_unmap(&buffer);
}
