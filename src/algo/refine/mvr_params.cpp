/*
 * Builds the records with which the refinement engine's adapter is called, for its two passes. On
 * the input side a format descriptor is made from the frame size, two images are built around the
 * callers' luma in the slots of the object, and the record gets pointers to those images. The
 * vector, cross-check and result fields become plain address, size and pitch, so the output side
 * has no step that can fail. Translate therefore runs the input half first and stops there on
 * failure. A second translation of a pass rebuilds its images, which ends the use of the earlier
 * record.
 */
#include "algo/refine/mvr_params.h"

#include "algo/core/frame_buf.h"
#include "algo/core/mv_array.h"
#include "algo/refine/refine.h"
#include "zox/os/log.h"

namespace zod::mvr::utils {
namespace {

using namespace hw::mvr;

// One descriptor serves both frames of a pair, so they must share width, height and stride.
int32_t InitFmtDesc(const FrameBufDim& dim, image_fmt_desc_t& desc) {
  if (image_fmt_get_desc_(IMAGE_FMT_NV12_Y, dim.width, dim.height, dim.stride, dim.height, false, &desc) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Unable to create Mvr image format descriptor for image width=%d height=%d rowpitch=%d\n",
                    dim.width, dim.height, dim.stride);
  }
  return ZOX_OK;
}

// emplace destroys the image that the slot held and constructs the new one in place. The
// constructor cannot return a status, so init_status is read afterwards; on failure the slot still
// holds the failed image.
int32_t InitImage(const image_fmt_desc_t& desc, const uint8_t* address, uint32_t size, MvrData::ImageSlot& slot) {
  buf_desc_t buffer;
  buf_desc_init(&buffer, /*fd=*/-1, reinterpret_cast<uintptr_t>(address), size, /*offset=*/0, 0);
  if (slot.emplace(desc, buffer).init_status != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to create image for Mvr\n");
  }
  return ZOX_OK;
}

// How a pass reports each of the three things that can fail.
struct PassMessages {
  const char* format;
  const char* prev;
  const char* next;
};

constexpr PassMessages kPass1Messages = {"%s: Unable to initialize the image descriptor for pass 1\n",
                                         "%s: Unable to initialize the 4x downscale previous image for pass 1 input\n",
                                         "%s: Unable to initialize the 4x downscale next image for pass 1 input\n"};
constexpr PassMessages kPass2Messages = {"%s: Unable to initialize the image descriptor for pass 2\n",
                                         "%s: Unable to initialize the previous image for pass 2 input\n",
                                         "%s: Unable to initialize the next image for pass 2 input\n"};

int32_t InitImages(const algo::FramePair& frames, const PassMessages& messages, MvrData::ImageSlot& prev,
                   MvrData::ImageSlot& next) {
  // The messages expect a name for their %s; they get that of the public method, not of this
  // helper.
  const auto fail = [](const char* message) {
    ZOX_LOG(ZOX_LOG_ERROR, message, "TranslateParams");
    return ZOX_FAILED;
  };
  const uint32_t size = FrameBufLumaGetSize(&frames.dims);
  image_fmt_desc_t desc = {};
  if (InitFmtDesc(frames.dims, desc) != ZOX_OK) return fail(messages.format);
  if (InitImage(desc, frames.prev.luma, size, prev) != ZOX_OK) return fail(messages.prev);
  // By now the previous image has been replaced, so a failure here leaves the slots with images of
  // two different pairs. A failure of the descriptor leaves both slots as they were.
  if (InitImage(desc, frames.next.luma, size, next) != ZOX_OK) return fail(messages.next);
  return ZOX_OK;
}

template <class Element>
MvrMetaBuf MetaBufOf(const MvArrDesc_s* field) {
  // The pitch depends on the element size alone, not on the columns in use: a row of the 32-byte
  // mvr_blk_result_t takes 32 * kMvRowElements bytes.
  return {reinterpret_cast<uintptr_t>(field->data), MvArrDescGetSize(sizeof(Element), field->cols, field->rows),
          sizeof(Element) * kMvRowElements};
}

// Both arguments have the same type, so the compiler won't notice if they are swapped.
MvrMvBidir VectorsOf(const MvArrDesc_s* fwd, const MvArrDesc_s* bwd) {
  return {.fw = MetaBufOf<mv_t_>(fwd), .bw = MetaBufOf<mv_t_>(bwd)};
}

}  // namespace

MvrData::~MvrData() = default;

int32_t MvrData::TranslateParams(const InParamsPass1& in, const MvrConfig& config, MvrInParamsPass1& hw_in) {
  if (InitImages({*in.prev, *in.next, in.dim}, kPass1Messages, pass1_prev_, pass1_next_) != ZOX_OK) return ZOX_FAILED;
  // The record is assigned whole, and not before both images exist.
  hw_in = {
      .prev = &pass1_prev_->image, .next = &pass1_next_->image, .mv8 = VectorsOf(in.mv[0], in.mv[1]), .config = config};
  return ZOX_OK;
}

int32_t MvrData::TranslateParams(const InParamsPass2& in, const MvrConfig& config, MvrInParamsPass2& hw_in) {
  if (InitImages({*in.prev, *in.next, in.dim}, kPass2Messages, pass2_prev_, pass2_next_) != ZOX_OK) return ZOX_FAILED;
  hw_in = {.full_res = in.full_res,
           .prev = &pass2_prev_->image,
           .next = &pass2_next_->image,
           .mv8 = VectorsOf(in.mv[0], in.mv[1]),
           .mv32 = VectorsOf(in.mv[2], in.mv[3]),
           .xchk = MetaBufOf<uint8_t>(in.xchk_in),
           .config = config};
  return ZOX_OK;
}

int32_t MvrData::TranslateParams(const OutParamsPass1& out, MvrOutParamsPass1& hw_out) {
  // The descriptors are const, but the memory behind them is where the engine's output goes.
  hw_out = {.mv32 = VectorsOf(out.mv[0], out.mv[1]), .xchk = MetaBufOf<uint8_t>(out.xchk), .stats = out.stats};
  return ZOX_OK;
}

int32_t MvrData::TranslateParams(const OutParamsPass2& out, MvrOutParamsPass2& hw_out) {
  hw_out = {.mv8 = VectorsOf(out.mv[0], out.mv[1]),
            .xchk = MetaBufOf<uint8_t>(out.xchk),
            .results = MetaBufOf<mvr_blk_result_t>(out.results),
            .stats = out.stats};
  return ZOX_OK;
}

int32_t MvrData::Translate(const InParamsPass1& in, const OutParamsPass1& out, const MvrConfig& config,
                           MvrInParamsPass1& hw_in, MvrOutParamsPass1& hw_out) {
  // An early return leaves hw_out untouched as well as hw_in.
  const int32_t status = TranslateParams(in, config, hw_in);
  return status != ZOX_OK ? status : TranslateParams(out, hw_out);
}

int32_t MvrData::Translate(const InParamsPass2& in, const OutParamsPass2& out, const MvrConfig& config,
                           MvrInParamsPass2& hw_in, MvrOutParamsPass2& hw_out) {
  const int32_t status = TranslateParams(in, config, hw_in);
  return status != ZOX_OK ? status : TranslateParams(out, hw_out);
}

}  // namespace zod::mvr::utils
