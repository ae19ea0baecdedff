#include <algorithm>
#include <new>

#include "breldma.h"
#include "zox/appv1_breldma.h"
#include "zox/os/cache.h"
#include "zox/os/log.h"

struct zox_appv1_breldma_ctx {
  void* session;  // stays behind after a close; the library refuses it then
  bool live;      // the session is open
  DmaFrameRecord decode;
  DmaFrameRecord encode;
  DmaFrameRecord reopen;  // covers both
};

namespace {

constexpr brel::Format kFormat = brel::k8BitFrame;
constexpr uint32_t kWidthAlign = brel::TileOf(kFormat.coding).width;
constexpr uint32_t kHeightAlign = brel::TileOf(kFormat.coding).height;
constexpr uint32_t kStrideAlign = 256;
constexpr uint32_t kMinWidth = 32;
constexpr uint32_t kMinHeight = 16;

bool IsNull(const zox_appv1_breldma_t* ctx) { return ctx == nullptr || *ctx == nullptr; }

int32_t init_dma_prop(DmaFrameRecord& record, const image_fmt_desc_t* desc) {
  if (desc == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s : Received NULL args");
  if (desc->fmt != IMAGE_FMT_NV12 && desc->fmt != IMAGE_FMT_NV21) {
    return ZOX_FAIL(ZOX_FAILED, "%s : unsupported image format used");
  }
  const uint32_t width = desc->width;
  const uint32_t height = desc->height;
  const uint32_t stride = desc->planes[0].stride;
  const uint32_t scanlines = desc->planes[0].scanlines;
  if (width % kWidthAlign != 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s : width must be a multiple of %lu, but received %lu", kWidthAlign, width);
  }
  if (width < kMinWidth) {
    return ZOX_FAIL(ZOX_FAILED, "%s : width must be at least %lu, but received %lu", kMinWidth, width);
  }
  if (height % kHeightAlign != 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s : height must be a multiple of %lu, but received %lu", kHeightAlign, height);
  }
  if (height < kMinHeight) {
    return ZOX_FAIL(ZOX_FAILED, "%s : height must be at least %lu, but received %lu", kMinHeight, height);
  }
  if (stride % kStrideAlign != 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s : stride must be a multiple of %lu, but received %lu", kStrideAlign, stride);
  }
  if (width > stride || height > scanlines || std::max(stride, scanlines) > UINT16_MAX) {
    return ZOX_FAIL(ZOX_FAILED, "%s : unsupported frame %lux%lu with stride %lu and scanlines %lu", width, height,
                    stride, scanlines);
  }

  record = {};
  record.width = static_cast<uint16_t>(width);
  record.height = static_cast<uint16_t>(height);
  record.stride = static_cast<uint16_t>(stride);
  record.extra_rows = static_cast<uint16_t>(scanlines - height);
  record.format_code = DmaFormatCode(kFormat);
  return ZOX_OK;
}

// `name` is the exported function, for the messages.

int32_t Close(const char* name, zox_appv1_breldma_t* ctx) {
  if (IsNull(ctx)) return ZOX_FAILED;
  if (nDmaApp2_close((*ctx)->session) != kDmaOk) {
    return ZOX_FAIL_AS(name, ZOX_FAILED, "%s : unable to close the breldma application");
  }
  (*ctx)->live = false;
  return ZOX_OK;
}

// Before another handle takes its place.
int32_t CloseIfLive(const char* name, zox_appv1_breldma_t* ctx) { return (*ctx)->live ? Close(name, ctx) : ZOX_OK; }

int32_t Open(const char* name, zox_appv1_breldma_t* ctx, const image_fmt_desc_t* decode_desc,
             const image_fmt_desc_t* encode_desc) {
  zox_appv1_breldma_ctx opened{};
  if (IsNull(ctx) || init_dma_prop(opened.decode, decode_desc) != ZOX_OK ||
      init_dma_prop(opened.encode, encode_desc) != ZOX_OK || CloseIfLive(name, ctx) != ZOX_OK) {
    return ZOX_FAILED;
  }
  opened.reopen = opened.decode;
  opened.reopen.width = std::max(opened.decode.width, opened.encode.width);
  opened.reopen.height = std::max(opened.decode.height, opened.encode.height);
  opened.reopen.stride = std::max(opened.decode.stride, opened.encode.stride);
  opened.session = vpDmaApp2_open(&opened.reopen, &opened.reopen);
  if (opened.session == nullptr) {
    (*ctx)->session = nullptr;
    ZOX_LOG(ZOX_LOG_ERROR, "%s : unable to open the breldma application", name);
    return ZOX_FAILED;
  }
  opened.live = true;
  **ctx = opened;
  return ZOX_OK;
}

bool HoldFrames(const DmaFrameRecord& record, const buf_desc_t& linear, const buf_desc_t& compressed) {
  const uint64_t linear_rows = uint64_t{record.height} + record.extra_rows + record.height / 2;
  return linear.size >= linear_rows * record.stride &&
         compressed.size >= brel::LayoutOf(kFormat, record.width, record.height).size;
}

void* AddressOf(const buf_desc_t* buf) { return buf != nullptr ? reinterpret_cast<void*>(buf->addr) : nullptr; }

struct Direction {
  const char* verb;
  DmaFrameRecord zox_appv1_breldma_ctx::*record;
  int (*run)(void* session, const DmaFrameRecord* record);
  bool from_linear;
};

constexpr Direction kDecode{"decode", &zox_appv1_breldma_ctx::decode, nDmaApp2_decode, false};
constexpr Direction kEncode{"encode", &zox_appv1_breldma_ctx::encode, nDmaApp2_encode, true};

bool RunTransfer(const Direction& direction, zox_appv1_breldma_ctx& ctx, const buf_desc_t& src, const buf_desc_t& dst) {
  DmaFrameRecord& record = ctx.*direction.record;
  const buf_desc_t& linear = direction.from_linear ? src : dst;
  const buf_desc_t& compressed = direction.from_linear ? dst : src;
  if (!HoldFrames(record, linear, compressed)) return false;
  record.src.Set(AddressOf(&src));
  record.dst.Set(AddressOf(&dst));
  zox::FlushCache(src.addr, src.size);
  zox::FlushCache(dst.addr, dst.size);
  return direction.run(ctx.session, &record) == kDmaOk;
}

int32_t Transfer(const char* name, const Direction& direction, zox_appv1_breldma_t* ctx, const buf_desc_t* src,
                 const buf_desc_t* dst) {
  if (IsNull(ctx)) return ZOX_FAILED;
  void* const from = AddressOf(src);
  void* const to = AddressOf(dst);
  if (from == nullptr || to == nullptr) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s : Invalid buffer pointers (0x%p, 0x%p)", name, from, to);
    return ZOX_FAILED;
  }
  if (!RunTransfer(direction, **ctx, *src, *dst)) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s : unable to %s frame (0x%p to 0x%p)", name, direction.verb, from, to);
    return ZOX_FAILED;
  }
  ZOX_LOG(ZOX_LOG_LOW, "%s : %s frame complete (0x%p to 0x%p)", name, direction.verb, from, to);
  return ZOX_OK;
}

}  // namespace

int32_t zox_appv1_breldma_supported() { return 1; }
uint32_t zox_appv1_breldma_get_width_alignment() { return kWidthAlign; }
uint32_t zox_appv1_breldma_get_stride_alignment() { return kStrideAlign; }
uint32_t zox_appv1_breldma_get_height_alignment() { return kHeightAlign; }
uint32_t zox_appv1_breldma_get_min_width() { return kMinWidth; }
uint32_t zox_appv1_breldma_get_min_height() { return kMinHeight; }

int32_t zox_appv1_breldma_init(zox_appv1_breldma_t* ctx) {
  if (ctx == nullptr) return ZOX_FAILED;
  *ctx = new (std::nothrow) zox_appv1_breldma_ctx{};
  if (*ctx == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate breldma context\n");
  return ZOX_OK;
}

int32_t zox_appv1_breldma_open(zox_appv1_breldma_t* ctx, const image_fmt_desc_t* desc) {
  return Open(__func__, ctx, desc, desc);
}

int32_t zox_appv1_breldma_open_dual_desc(zox_appv1_breldma_t* ctx, const image_fmt_desc_t* decode_desc,
                                         const image_fmt_desc_t* encode_desc) {
  return Open(__func__, ctx, decode_desc, encode_desc);
}

int32_t zox_appv1_breldma_decode(zox_appv1_breldma_t* ctx, const buf_desc_t* src, const buf_desc_t* dst) {
  return Transfer(__func__, kDecode, ctx, src, dst);
}

int32_t zox_appv1_breldma_encode(zox_appv1_breldma_t* ctx, const buf_desc_t* src, const buf_desc_t* dst) {
  return Transfer(__func__, kEncode, ctx, src, dst);
}

int32_t zox_appv1_breldma_enter_lpm(zox_appv1_breldma_t* ctx) { return Close(__func__, ctx); }

int32_t zox_appv1_breldma_exit_lpm(zox_appv1_breldma_t* ctx) {
  if (IsNull(ctx) || CloseIfLive(__func__, ctx) != ZOX_OK) return ZOX_FAILED;
  (*ctx)->session = vpDmaApp2_open(&(*ctx)->reopen, &(*ctx)->reopen);
  if ((*ctx)->session == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s : unable to reopen the breldma application");
  (*ctx)->live = true;
  return ZOX_OK;
}

int32_t zox_appv1_breldma_close(zox_appv1_breldma_t* ctx) { return Close(__func__, ctx); }

void zox_appv1_breldma_destroy(zox_appv1_breldma_t* ctx) {
  if (ctx != nullptr) delete *ctx;
}
