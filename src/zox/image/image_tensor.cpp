/*
 * Places a tensor in a buffer of the caller's and presents it, or a rectangle of it, as image
 * planes. LayoutOf turns a descriptor into stride, plane size, origin and total, and both the size
 * queries and image_tensor_init rely on it, so their numbers agree. Init checks the descriptor,
 * finds the aligned origin and only then fills the tensor. A tile points into the tensor's memory
 * and is usable only as long as the buffer is. Each plane_intf holds its owner's address, so a
 * tensor or tile must stay where it was created while its interface is in use.
 */
#include "zox/image_tensor.h"

#include <algorithm>
#include <new>

#include "zox/image/plane_sizes.h"
#include "zox/mem.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

using zox::CappedProduct;
using zox::Saturate;

namespace {

// `Shape` is a tensor descriptor or a tile: both name their width, height, depth and samples alike.

template <typename Shape>
uint32_t NumPlanes(const Shape& shape) {
  // A planar tensor has one plane per unit of depth; otherwise the samples of a pixel lie side by
  // side in a single plane. A depth of 0 gives no planes either way.
  return shape.depth_layout == IMAGE_TENSOR_PLANAR ? shape.depth : std::min(shape.depth, 1u);
}

template <typename Shape>
uint64_t SamplesPerPixel(const Shape& shape) {
  return shape.depth_layout == IMAGE_TENSOR_PLANAR ? 1 : shape.depth;
}

template <typename Shape>
image_plane_desc_t PlaneDescOf(const Shape& shape, uint32_t stride, uint32_t scanlines) {
  // The plane's width counts samples: 10 pixels of depth 3 are 30 wide when interleaved and 10
  // when planar.
  return {
      Saturate(shape.width * SamplesPerPixel(shape)), shape.height, shape.bpp_num, shape.bpp_denom, stride, scanlines};
}

uint64_t BytesOf(const image_tensor_desc_t& desc, uint64_t pixels) {
  // With a fraction of 3 / 2 and one sample, 100 pixels take 150 bytes.
  return CappedProduct(desc.bpp_num * SamplesPerPixel(desc), pixels, desc.bpp_denom);
}

uint64_t MinStride(const image_tensor_desc_t& desc) {
  // Neighbouring rows share the gap between them, as right margin of one and left margin of the
  // next, so the larger margin is enough. Width 100 with margins 8 and 4 needs 108 pixels, not
  // 112. Planes share their gap likewise in MinScanlines.
  return BytesOf(desc, uint64_t{desc.width} + std::max(desc.pad_left, desc.pad_right));
}

uint64_t MinScanlines(const image_tensor_desc_t& desc) {
  return uint64_t{desc.height} + std::max(desc.pad_top, desc.pad_bottom);
}

// In bytes.
struct Layout {
  uint64_t stride;
  uint64_t plane_size;
  uint64_t origin;  // pixel (0, 0) from the start of the tensor's memory
  uint64_t total;
};

// The queries take descriptors that nobody has checked, so an alignment may be 0.
Layout LayoutOf(const image_tensor_desc_t& desc) {
  const auto manual_or = [](uint32_t manual, uint64_t derived) { return manual != 0 ? manual : derived; };
  // Take 100 x 10 pixels of one byte in 3 planes, margins left 8, right 4, top 2, bottom 1,
  // stride_align 64 and plane_align 256. The stride is 108 rounded up to 128, plane_size 12 x 128
  // = 1536, origin 8 + 2 x 128 = 264, and total 264 + 2 x 1536 + 11 x 128 = 4744.
  Layout layout{};
  layout.stride = manual_or(desc.manual_stride, zox::AlignUp(MinStride(desc), std::max(desc.stride_align, 1u)));
  const uint64_t plane_bytes = CappedProduct(manual_or(desc.manual_scanlines, MinScanlines(desc)), layout.stride);
  layout.plane_size = zox::AlignUp(plane_bytes, std::max(desc.plane_align, 1u));
  // Without planes, NumPlanes(desc) - 1 would wrap; origin and total stay 0.
  if (desc.depth == 0) return layout;

  layout.origin = BytesOf(desc, desc.pad_left) + CappedProduct(desc.pad_top, layout.stride);
  // The last plane is not rounded up to plane_align, as no plane follows it. Its derived rows
  // leave out the top margin, because origin has already moved every plane down by that much.
  const uint64_t last_rows = manual_or(desc.manual_scanlines, uint64_t{desc.height} + desc.pad_bottom);
  const uint64_t last_bytes = CappedProduct(last_rows, layout.stride);
  layout.total = layout.origin + CappedProduct(NumPlanes(desc) - 1, layout.plane_size) +
                 (last_bytes != 0 ? last_bytes : BytesOf(desc, desc.pad_right));
  return layout;
}

int32_t check_tensor_buf_valid(const image_tensor_buf_t& buf) {
  // Null with a size of 0 passes: a tensor of depth 0, whose total is 0, fits there.
  if (buf.ptr == nullptr && buf.size != 0) return ZOX_FAIL(ZOX_FAILED, "%s: Received NULL buffer pointer\n");
  return ZOX_OK;
}

int32_t check_manual_stride_valid(const image_tensor_desc_t& desc) {
  if (desc.manual_stride == 0) return ZOX_OK;
  if (!zox::IsAligned(desc.manual_stride, desc.stride_align)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Input stride %lu must be aligned to stride alignment %lu\n", desc.manual_stride,
                    desc.stride_align);
  }
  if (desc.manual_stride < MinStride(desc)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Input stride %lu too small to support min required plane byte extent: %lu\n",
                    desc.manual_stride, MinStride(desc));
  }
  return ZOX_OK;
}

int32_t check_manual_scanlines_valid(const image_tensor_desc_t& desc) {
  if (desc.manual_scanlines == 0 || desc.manual_scanlines >= MinScanlines(desc)) return ZOX_OK;
  return ZOX_FAIL(ZOX_FAILED, "%s: Input scanlines %lu too small to support min required plane vertical extent: %lu\n",
                  desc.manual_scanlines, MinScanlines(desc));
}

int32_t check_tensor_desc_valid(const image_tensor_desc_t& desc) {
  // Zero is no power of two, so past these two tests both alignments can serve as divisors, which
  // set_tensor_ptr needs.
  if (!zox::IsPowerOfTwo(desc.stride_align)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid stride alignment %lu\n", desc.stride_align);
  }
  if (!zox::IsPowerOfTwo(desc.plane_align)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid plane alignment %lu\n", desc.plane_align);
  }
  // Rows must hold a whole number of bytes: with a denominator of 2, width 101 is refused. A
  // denominator of 0 is refused too.
  if (!zox::IsAligned(desc.width, desc.bpp_denom)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid bpp denom %lu for width %lu\n", desc.bpp_denom, desc.width);
  }
  if (desc.depth_layout > IMAGE_TENSOR_PLANAR) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid depth layout %d\n", desc.depth_layout);
  }
  if (const int32_t status = check_manual_stride_valid(desc)) return status;
  return check_manual_scanlines_valid(desc);
}

// Puts pixel (0, 0) on the first aligned address that leaves room for the margins before it.
int32_t set_tensor_ptr(const Layout& layout, uint32_t plane_align, const image_tensor_buf_t& buf, uint8_t*& plane_ptr) {
  // With the buffer at address 1000, origin 264 and plane_align 256, earliest is 1264, the pointer
  // lands on 1280 and 16 bytes are skipped. Once plane 0 is aligned the others are too, as
  // plane_size is a multiple of plane_align or there is just one plane.
  const uint64_t earliest = reinterpret_cast<uintptr_t>(buf.ptr) + layout.origin;
  const uint64_t skipped = zox::AlignUp(earliest, plane_align) - earliest;
  // The stride and plane size are tested here because image_tensor_init narrows them to 32 bits.
  if (layout.total + skipped > buf.size || !zox::FitsU32(layout.stride) || !zox::FitsU32(layout.plane_size)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Buffer %p with size %lu too small to hold tensor\n", buf.ptr, buf.size);
  }
  plane_ptr = static_cast<uint8_t*>(buf.ptr) + layout.origin + skipped;
  return ZOX_OK;
}

uint32_t TensorNumPlanes(const image_tensor_t* tensor) { return NumPlanes(tensor->desc); }

int32_t TensorPlaneDesc(const image_tensor_t* tensor, image_plane_desc_t* out) {
  return image_tensor_desc_get_plane_desc(&tensor->desc, out);
}

// The plane interface of a tensor or a tile, from its own three functions.
template <auto get_desc, auto get_ptr, auto get_num_planes, typename Owner>
image_plane_intf_t PlaneInterfaceOf(Owner* owner) {
  // Lambdas without captures become plain function pointers, so the owner has to travel in ctx.
  // The scratch descriptor is filled on the first step only, which relies on the caller keeping it
  // between steps, as PlaneRun does.
  return {
      .ctx = owner,
      .get_plane_desc =
          [](void* ctx, uint32_t, image_plane_desc_t* scratch, const image_plane_desc_t**, int32_t previous_index) {
            if (previous_index < 0) get_desc(static_cast<Owner*>(ctx), scratch);  // all planes are alike
          },
      .get_const_plane_ptr = [](void* ctx, uint32_t index) -> const uint8_t* {
        return get_ptr(static_cast<Owner*>(ctx), index);
      },
      .get_plane_ptr = [](void* ctx, uint32_t index) { return get_ptr(static_cast<Owner*>(ctx), index); },
      .get_num_planes = [](void* ctx) { return get_num_planes(static_cast<Owner*>(ctx)); },
  };
}

}  // namespace

int32_t image_tensor_desc_get_plane_desc(const image_tensor_desc_t* desc, image_plane_desc_t* out) {
  if (desc == nullptr || out == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received Null args\n");
  const uint32_t scanlines = desc->manual_scanlines != 0 ? desc->manual_scanlines : desc->height;
  *out = PlaneDescOf(*desc, image_tensor_desc_get_stride(desc), scanlines);
  return ZOX_OK;
}

uint32_t image_tensor_desc_get_num_planes(const image_tensor_desc_t* desc) {
  return desc != nullptr ? NumPlanes(*desc) : 0;
}

uint32_t image_tensor_desc_get_stride(const image_tensor_desc_t* desc) {
  return desc != nullptr ? Saturate(LayoutOf(*desc).stride) : 0;
}

uint32_t image_tensor_desc_get_recommended_buf_size(const image_tensor_desc_t* desc) {
  // Alignment can skip up to plane_align - 1 bytes, so this much suffices wherever the buffer
  // starts: 256 + 4744 = 5000 for the example in LayoutOf.
  return desc != nullptr ? Saturate(desc->plane_align + LayoutOf(*desc).total) : 0;
}

int32_t image_tensor_init(image_tensor_t* tensor, const image_tensor_desc_t* desc, const image_tensor_buf_t* buf) {
  if (tensor == nullptr || desc == nullptr || buf == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received NULL args\n");
  if (const int32_t status = check_tensor_buf_valid(*buf)) return status;
  if (const int32_t status = check_tensor_desc_valid(*desc)) return status;
  // The descriptor checks have to come before set_tensor_ptr, which divides by plane_align. The
  // tensor is written only after the last check, so a failure leaves it as it was.
  const Layout layout = LayoutOf(*desc);
  uint8_t* plane_ptr = nullptr;
  if (const int32_t status = set_tensor_ptr(layout, desc->plane_align, *buf, plane_ptr)) return status;

  new (tensor) image_tensor_t{
      .desc = *desc,
      .buf_ptr = buf->ptr,
      .buf_size = buf->size,
      .plane_ptr = plane_ptr,
      .plane_size = static_cast<uint32_t>(layout.plane_size),
      .stride = static_cast<uint32_t>(layout.stride),
      .plane_intf = PlaneInterfaceOf<TensorPlaneDesc, image_tensor_get_plane_ptr, TensorNumPlanes>(tensor),
  };
  return ZOX_OK;
}

// The buffer stays the caller's, and the tensor holds nothing else to release.
void image_tensor_destroy(image_tensor_t*) {}

const uint8_t* image_tensor_get_const_plane_ptr(const image_tensor_t* tensor, uint32_t index) {
  return image_tensor_get_plane_ptr(tensor, index);
}

uint8_t* image_tensor_get_plane_ptr(const image_tensor_t* tensor, uint32_t index) {
  if (tensor == nullptr || index >= NumPlanes(tensor->desc)) return nullptr;
  return tensor->plane_ptr + size_t{index} * tensor->plane_size;
}

void image_tensor_mem_fill(image_tensor_t* tensor, uint8_t value) {
  // Covers the whole buffer, with margins, skipped bytes and any surplus.
  if (tensor != nullptr && tensor->buf_ptr != nullptr) zox_opt_memset(tensor->buf_ptr, value, tensor->buf_size);
}

int32_t image_tensor_tile_create(image_tensor_tile_t* tile, const image_tensor_t* tensor,
                                 const image_tensor_tile_desc_t* rect) {
  if (tile == nullptr || tensor == nullptr || rect == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received NULL args\n");
  const image_tensor_desc_t& desc = tensor->desc;
  // Added in 64 bits, so a large x or y cannot wrap past the test. An empty tile on the far edge
  // is allowed.
  if (uint64_t{rect->x} + rect->width > desc.width || uint64_t{rect->y} + rect->height > desc.height) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid tile desciptor (%lu, %lu) %lux%lu for tensor shape %lux%lu\n", rect->x,
                    rect->y, rect->width, rect->height, desc.width, desc.height);
  }
  // In an interleaved tensor of 3 one-byte samples and stride 128, a tile at x 10, y 2 starts 2 x
  // 128 + 30 = 286 bytes after pixel (0, 0). The stride remains the tensor's, so a clobbering fill
  // or copy into a tile also overwrites the pixels beside it.
  new (tile) image_tensor_tile_t{
      .x = rect->x,
      .y = rect->y,
      .height = rect->height,
      .width = rect->width,
      .depth = desc.depth,
      .bpp_num = desc.bpp_num,
      .bpp_denom = desc.bpp_denom,
      .depth_layout = desc.depth_layout,
      .plane_ptr = tensor->plane_ptr + size_t{rect->y} * tensor->stride + BytesOf(desc, rect->x),
      .plane_size = tensor->plane_size,
      .stride = tensor->stride,
      .plane_intf = PlaneInterfaceOf<image_tensor_tile_get_plane_desc, image_tensor_tile_get_plane_ptr,
                                     image_tensor_tile_get_num_planes>(tile),
  };
  return ZOX_OK;
}

int32_t image_tensor_to_tile(const image_tensor_t* tensor, image_tensor_tile_t* tile) {
  if (tensor == nullptr || tile == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received NULL args\n");
  const image_tensor_tile_desc_t whole{0, 0, tensor->desc.width, tensor->desc.height};
  return image_tensor_tile_create(tile, tensor, &whole);
}

int32_t image_tensor_tile_get_plane_desc(const image_tensor_tile_t* tile, image_plane_desc_t* out) {
  if (tile == nullptr || out == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received Null args\n");
  *out = PlaneDescOf(*tile, tile->stride, tile->height);
  return ZOX_OK;
}

uint32_t image_tensor_tile_get_num_planes(const image_tensor_tile_t* tile) {
  return tile != nullptr ? NumPlanes(*tile) : 0;
}

const uint8_t* image_tensor_tile_get_const_plane_ptr(const image_tensor_tile_t* tile, uint32_t index) {
  return image_tensor_tile_get_plane_ptr(tile, index);
}

uint8_t* image_tensor_tile_get_plane_ptr(const image_tensor_tile_t* tile, uint32_t index) {
  // Planes lie the tensor's plane_size apart, whatever the tile's height.
  if (tile == nullptr || index >= NumPlanes(*tile)) return nullptr;
  return tile->plane_ptr + size_t{index} * tile->plane_size;
}
