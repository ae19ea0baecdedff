#include "zox/brel/impl_v3p0.h"

#include <algorithm>

#include "breldma.h"
#include "zox/brel/checks.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace zox::breldma_app {
namespace {

constexpr uint32_t kScratchAlign = 4096;
constexpr uint32_t kMaxPadAlign = 16;
constexpr const char* kNoFrameProps = "%s: Failed to get the DMA frame properties\n";

// Format and size. With relaxed dimensions the engine's frame is the image rounded up to whole tiles.
Status GetDmaPropCommon(const UsecaseParams& usecase, image_fmt_t brel_fmt, uint32_t width, uint32_t height,
                        DmaFrameRecord& frame) {
  const std::optional<brel::Format> format = brel::FormatOf(brel_fmt);
  if (!format) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid format\n");
  const brel::Tile unit = usecase.relaxed_dims ? brel::TileOf(format->coding) : brel::Tile{1, 1};
  const uint64_t frame_width = AlignUp(uint64_t{width}, unit.width);
  const uint64_t frame_height = AlignUp(uint64_t{height}, unit.height);
  if (std::max(frame_width, frame_height) > UINT16_MAX) return ZOX_FAILED;

  frame.format_code = DmaFormatCode(*format);
  frame.width = static_cast<uint16_t>(frame_width);
  frame.height = static_cast<uint16_t>(frame_height);
  return ZOX_OK;
}

Status GetDmaProp(const UsecaseParams& usecase, DmaFrameProps& props) {
  props.cross_depth = IsCrossDepthPair(usecase.fmt);
  return GetDmaPropCommon(usecase, usecase.fmt.brel(), usecase.width, usecase.height, props.frame);
}

Status GetDmaFrameProp(const UsecaseParams& usecase, const image_t& src, const image_t& dst, DmaFrameProps& props) {
  const bool encoding = image_fmt_is_brel(dst.fmt_desc.fmt);
  const image_fmt_desc_t& linear = (encoding ? src : dst).fmt_desc;
  const image_fmt_t brel_fmt = (encoding ? dst : src).fmt_desc.fmt;
  DmaFrameRecord& frame = props.frame;
  if (const Status status = GetDmaPropCommon(usecase, brel_fmt, linear.width, linear.height, frame)) return status;

  const image_plane_desc_t& luma = linear.planes[0];
  if (luma.bpp_num == 0 || luma.scanlines < frame.height) return ZOX_FAILED;
  const uint32_t stride = luma.stride / luma.bpp_num;
  const uint32_t extra_rows = luma.scanlines - frame.height;
  if (std::max(stride, extra_rows) > UINT16_MAX) return ZOX_FAILED;

  frame.src.Set(image_get_plane_ptr(&src, 0));
  frame.dst.Set(image_get_plane_ptr(&dst, 0));
  frame.image_width = static_cast<uint16_t>(linear.width);
  frame.image_height = static_cast<uint16_t>(linear.height);
  frame.stride = props.linear_stride = static_cast<uint16_t>(stride);
  frame.extra_rows = props.linear_extra_rows = static_cast<uint16_t>(extra_rows);
  props.cross_depth = IsCrossDepthPair({linear.fmt, brel_fmt});
  return ZOX_OK;
}

Status GetPadDmaProp(const UsecaseParams& usecase, const image_t& image, uint32_t alignment, DmaFrameProps& props) {
  if (alignment > kMaxPadAlign) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Height padding alignment %lu exceeds maximum allowed %d\n", alignment,
                    kMaxPadAlign);
  }
  const image_fmt_desc_t& desc = image.fmt_desc;
  DmaFrameRecord& frame = props.frame;
  if (const Status status = GetDmaPropCommon(usecase, desc.fmt, desc.width, desc.height, frame)) return status;
  frame.src.Set(image_get_plane_ptr(&image, 0));
  frame.dst = frame.src;
  props.pad = 1;
  props.pad_rows = static_cast<uint16_t>(AlignUp(uint32_t{frame.height}, alignment) - frame.height);
  return ZOX_OK;
}

Status CheckBufDesc(const BufDesc& scratch) {
  const BufProp required = RequiredScratch();
  if (!IsAligned(scratch.address, required.alignment)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided scratch buffer address not aligned to %zu\n", required.alignment);
  }
  if (scratch.size < required.size) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided scratch buffer does not meet required size of %zu\n", required.size);
  }
  return ZOX_OK;
}

Status OpenDmaApp(const UsecaseParams& usecase, const BufDesc& scratch, void*& session) {
  DmaFrameProps props{};
  if (const Status status = GetDmaProp(usecase, props)) return ZOX_FAIL(status, kNoFrameProps);
  if (const Status status = CheckBufDesc(scratch)) return status;
  session = vpDmaApp3_open(&props, &props, 0, 0);
  return session != nullptr ? ZOX_OK : ZOX_FAILED;
}

}  // namespace

ImplV3p0::~ImplV3p0() {
  if (IsOpen() && Close() != ZOX_OK) ZOX_ERROR("%s: Failed to close the breldma application\n");
}

Status ImplV3p0::Open(const UsecaseParams& usecase, const BufDesc& scratch) {
  return OpenDmaApp(usecase, scratch, session_);
}

Status ImplV3p0::Close() {
  if (nDmaApp3_close(session_) != kDmaOk) return ZOX_FAILED;
  session_ = nullptr;
  return ZOX_OK;
}

Status ImplV3p0::Encode(const UsecaseParams& usecase, const image_t& linear, image_t& brel) {
  DmaFrameProps props{};
  if (const Status status = GetDmaFrameProp(usecase, linear, brel, props)) return ZOX_FAIL(status, kNoFrameProps);
  if (const int result = nDmaApp3_encode(session_, &props)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to run breldma application encode, ret: %d\n", result);
  }
  return ZOX_OK;
}

Status ImplV3p0::Decode(const UsecaseParams& usecase, const image_t& brel, image_t& linear) {
  DmaFrameProps props{};
  if (const Status status = GetDmaFrameProp(usecase, brel, linear, props)) return ZOX_FAIL(status, kNoFrameProps);
  if (const int result = nDmaApp3_decode(session_, &props)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to run breldma application decode, ret: %d\n", result);
  }
  return ZOX_OK;
}

Status ImplV3p0::Pad(const UsecaseParams& usecase, image_t& brel, const PaddingParams& padding) {
  DmaFrameProps props{};
  if (const Status status = GetPadDmaProp(usecase, brel, padding.height_alignment, props)) {
    return ZOX_FAIL(status, "%s: Failed to get the DMA pad properties\n");
  }
  if (props.pad_rows == 0) return ZOX_OK;
  if (padding.no_op_only) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Padding was restricted to no-op but given image requires padding\n");
  }
  if (const int result = nDmaApp3_memcpy(session_, &props)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to run breldma application pad, ret: %d\n", result);
  }
  return ZOX_OK;
}

Status ImplV3p0::Vote(const VoteParams& vote) {
  if (const int result = nDmaApp3_voteforClkBW(session_, vote.clock, vote.bandwidth)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to vote for dma clock and bandwidth, ret: %d\n", result);
  }
  return ZOX_OK;
}

BufProp RequiredScratch() { return {u32DmaApp3_GetConfigBuffSize(), kScratchAlign}; }

Status RequiredLockedL2Size(const UsecaseParams& usecase, int32_t& bytes) {
  DmaFrameProps props{};
  if (const Status status = GetDmaProp(usecase, props)) return ZOX_FAIL(status, kNoFrameProps);
  bytes = nDmaApp3_RequiredLockedL2(&props);
  return ZOX_OK;
}

}  // namespace zox::breldma_app
