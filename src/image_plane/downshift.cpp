// Downshift: every sample shifted right, into a plane whose samples are as wide or narrower.
#include "image_plane/bands.h"
#include "image_plane/checks.h"
#include "sebu.h"
#include "zox/image/plane_sizes.h"
#include "zox/memory/align.h"
#include "zox/plane_kernels.h"

namespace zox::plane {
namespace {

// `shift` is at most 24.
template <class In, class Out>
SEBU_CLONES void DownshiftRow(const void* in, void* out, size_t width, uint32_t shift) {
  // Samples are widened to int before the shift, so even a byte may be shifted by 24, which gives
  // 0. A narrower output keeps the low 8 bits of the result.
  for (size_t x = 0; x < width; ++x) static_cast<Out*>(out)[x] = static_cast<const In*>(in)[x] >> shift;
}

int ValidateExecParams(const image_plane_desc_t* in_desc, const uint8_t* in, const image_plane_desc_t* out_desc,
                       const uint8_t* out, uint32_t shift) {
  if (!CheckPresent(kDescCheck, in_desc, out_desc)) return ZOX_FAILED;
  const uint32_t width = in_desc->width, height = in_desc->height;
  if (width != out_desc->width || height != out_desc->height) return ZOX_FAILED;
  if (in_desc->bpp_denom != 1 || out_desc->bpp_denom != 1) return ZOX_FAILED;

  // The rules below leave three pairs of input and output bytes: 1 to 1, 2 to 2 and 2 to 1. The
  // choice of the row function relies on that.
  const uint32_t in_bpp = in_desc->bpp_num, out_bpp = out_desc->bpp_num;
  // The conditions are all computed before the first is looked at, so none may count on another
  // having held. Their order only decides which message is logged.
  const struct {
    bool broken;
    const char* message;
  } rules[] = {
      {out_bpp > in_bpp,
       "%s: Output plane needs to have less byte per pixel than the input plane does for image plane down-shifting.\n"},
      {in_bpp > 2, "%s: Image plane of more than 2 bytes per pixel currently not supported.\n"},
      {out_bpp == 0, "%s: Image plane of 0 or negative number of bytes per pixel is not supported.\n"},
      {RowBytes(*in_desc) > in_desc->stride || RowBytes(*out_desc) > out_desc->stride,
       "%s: Width of image plane times bytes per pixel should not be larger than the stride.\n"},
      {shift > 8 * in_bpp, "%s: Too many bits to shift.\n"},
      {!IsPointerAligned(in, in_bpp), "%s: Input plane address not aligned to number of bytes per pixel.\n"},
      {width != 0 && !IsAligned(in_desc->stride, in_bpp),
       "%s: Input stride not aligned to number of bytes per pixel.\n"},
      {!IsPointerAligned(out, out_bpp), "%s: Output plane address not aligned to number of bytes per pixel.\n"},
      {width != 0 && !IsAligned(out_desc->stride, out_bpp),
       "%s: Output stride not aligned to number of bytes per pixel.\n"},
  };
  for (const auto& rule : rules) {
    if (rule.broken) return ZOX_FAIL(ZOX_FAILED, rule.message);
  }
  // Null pointers pass for a plane without samples, so the caller must not use them then.
  const bool has_samples = width != 0 && height != 0;
  return has_samples && !CheckPresent("check_valid_plane_ptr", in, out) ? ZOX_FAILED : ZOX_OK;
}

}  // namespace
}  // namespace zox::plane

using namespace zox::plane;

uint32_t image_plane_downshift(const image_plane_desc_t* in_desc, const uint8_t* in, const image_plane_desc_t* out_desc,
                               uint8_t* out, uint32_t shift, bool lsb_aligned,
                               const image_plane_thread_info_t* thread_info) {
  if (const int status = ValidateExecParams(in_desc, in, out_desc, out, shift)) return status;
  if (!CheckThreadCount(thread_info)) return ZOX_FAILED;
  const uint32_t width = in_desc->width, height = in_desc->height, threads = ThreadsNamed(thread_info);
  // With more threads than rows the caller does all the work: 8 threads on 4 rows are not shared,
  // and the group is not asked.
  const bool shared = threads > 1 && threads <= height;
  if (shared && !GroupTakes(thread_info->thread_group, threads)) {
    return ZOX_FAIL_AS("ImagePlaneDownshiftMultithread", ZOX_FAILED, "%s: Failed to execute on thread group: %d\n",
                       ZOX_FAILED);
  }
  // Comes after the group was asked, so a refusal is reported for an empty width too, and before
  // addresses are formed from pointers that may be null.
  if (width == 0) return ZOX_OK;

  const bool narrows = out_desc->bpp_num < in_desc->bpp_num;
  // Without lsb_aligned a narrowed sample is taken from its high byte: 0xABCD with shift 0 gives
  // 0xAB, but 0xCD with lsb_aligned. A shift of at most 16 makes the sum at most 24, the limit of
  // DownshiftRow.
  const uint32_t bits = narrows && !lsb_aligned ? shift + 8 : shift;
  const auto downshift_row = narrows                 ? DownshiftRow<uint16_t, uint8_t>
                             : in_desc->bpp_num == 2 ? DownshiftRow<uint16_t, uint16_t>
                                                     : DownshiftRow<uint8_t, uint8_t>;
  // The bytes limit the bands: 1920 by 1080 samples of 2 bytes are 4147200 bytes, enough for 3
  // bands of 360 rows even if more threads are named.
  RunBands(shared ? thread_info : nullptr, kMaxBands, height, zox::RowBytes(*in_desc) * height, [&](Band band) {
    for (size_t y = band.first_row; y < band.end_row; ++y) {
      downshift_row(in + y * in_desc->stride, out + y * out_desc->stride, width, bits);
    }
  });
  return ZOX_OK;
}

// Gives the same samples as the function above, since it is the same code kept on the caller's
// thread.
uint32_t image_plane_downshift_ref(const image_plane_desc_t* in_desc, const uint8_t* in,
                                   const image_plane_desc_t* out_desc, uint8_t* out, uint32_t shift, bool lsb_aligned) {
  return image_plane_downshift(in_desc, in, out_desc, out, shift, lsb_aligned, nullptr);
}
