/*
 * Fills, copies, compares and sums image planes by rows. The functions for one plane do the byte
 * work; those for several pass them to Walk, which checks the requested range and then moves one
 * or two PlaneRun cursors through an image_plane_intf_t. The _all forms start at plane 0 and take
 * their count from the interfaces. Plain forms touch only the pixel bytes of a row, while the
 * clobber forms also overwrite the padding up to the stride. Compare forms reset the caller's diff
 * before anything can fail.
 */
#include "zox/image_plane.h"

#include <algorithm>
#include <cstring>

#include "sebu.h"
#include "zox/mem.h"
#include "zox/os/log.h"

namespace {

// Row, byte offset in the row, and plane; a plane of -1 means that no place was found.
constexpr image_plane_diff_t kNoDiff{0, 0, -1};

int32_t log_null_error() { return ZOX_FAIL(ZOX_FAILED, "%s: Received Null args\n"); }

uint32_t ByteWidth(const image_plane_desc_t* desc) { return image_plane_desc_get_byte_width(desc); }

// Fractions are compared as written, so 2/2 and 1/1 count as different shapes.
bool SameShape(const image_plane_desc_t& a, const image_plane_desc_t& b) {
  return a.width == b.width && a.height == b.height && a.bpp_num == b.bpp_num && a.bpp_denom == b.bpp_denom;
}

// The same start and the same layout mean the same bytes, so copying or comparing them can be
// skipped.
bool SamePlane(const image_plane_desc_t& a, const void* a_ptr, const image_plane_desc_t& b, const void* b_ptr) {
  return a_ptr == b_ptr && SameShape(a, b) && a.stride == b.stride && a.scanlines == b.scanlines;
}

const uint8_t* RowOf(const image_plane_desc_t& desc, const void* ptr, uint32_t y) {
  // Widened before multiplying, because an offset into a large plane can pass 32 bits.
  return static_cast<const uint8_t*>(ptr) + size_t{y} * desc.stride;
}

void Report(image_plane_diff_t* diff, const image_plane_diff_t& found) {
  if (diff != nullptr) *diff = found;
}

// Adds pairs of bytes into 16-bit lanes, and empties the lanes before they can overflow.
SEBU_CLONES uint64_t SumOfRow(const uint8_t* row, size_t count) {
  constexpr size_t kLanes = 32;
  constexpr size_t kStep = kLanes * sizeof(uint16_t);
  // A lane grows by at most 2 x 255 = 510 a step, so 65535 / 510 = 128 steps reach 65280 at most,
  // and one more could wrap.
  constexpr size_t kMaxSteps = UINT16_MAX / (2 * UINT8_MAX);
  uint64_t sum = 0;
  while (count >= kStep) {
    const size_t steps = std::min(count / kStep, kMaxSteps);
    uint16_t lanes[kLanes] = {};
    for (size_t step = 0; step < steps; ++step, row += kStep) {
      for (size_t lane = 0; lane < kLanes; ++lane) {
        uint16_t pair;
        // memcpy lets a row start at any address. Both halves are added, so the machine's byte
        // order makes no difference.
        std::memcpy(&pair, row + lane * sizeof pair, sizeof pair);
        lanes[lane] += static_cast<uint16_t>((pair & 0xff) + (pair >> 8));
      }
    }
    // 32 lanes of at most 65280 come to 2088960, well within 32 bits.
    uint32_t lanes_sum = 0;
    for (const uint16_t lane : lanes) lanes_sum += lane;
    sum += lanes_sum;
    count -= steps * kStep;
  }
  for (size_t x = 0; x < count; ++x) sum += row[x];
  return sum;
}

// A null interface counts as having no planes, which lets the _all functions pass it on to Walk
// for the error.
uint32_t NumPlanes(const image_plane_intf_t* intf) { return intf != nullptr ? intf->get_num_planes(intf->ctx) : 0; }

uint32_t NumCommonPlanes(const image_plane_intf_t* a, const image_plane_intf_t* b) {
  return std::min(NumPlanes(a), NumPlanes(b));
}

// The planes of an interface from `start` on, visited in order.
class PlaneRun {
 public:
  PlaneRun(const image_plane_intf_t* intf, int32_t start) : intf_(intf), start_(start) {}

  bool IsNull() const { return intf_ == nullptr; }

  // Logs when the run cannot have `count` planes.
  bool Holds(size_t count, const char* operation, const char* side) const {
    const size_t num_planes = NumPlanes(intf_);
    // count is compared first so that the subtraction cannot wrap. Of 3 planes, a count of 2 fits
    // from start 0 or 1, and a count of 0 even from start 3.
    if (start_ >= 0 && count <= num_planes && static_cast<size_t>(start_) <= num_planes - count) return true;
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Invalid plane start %d or extent %zu for plane intf %s with max planes: %zu\n",
            operation, start_, count, side, num_planes);
    return false;
  }

  // Goes to the first plane, then to each next.
  void Advance() {
    // index_ is -1 until the first call, and the interface receives that as the previous index. It
    // may fill scratch_ or point desc_ at a descriptor of its own; scratch_ keeps its content
    // between calls, so an interface whose planes are alike need fill it just once. Since desc_
    // can now point into this object, a PlaneRun may be copied only before its first Advance.
    const int32_t previous = index_;
    index_ = previous < 0 ? start_ : previous + 1;
    desc_ = &scratch_;
    intf_->get_plane_desc(intf_->ctx, index_, &scratch_, &desc_, previous);
  }

  int32_t index() const { return index_; }
  const image_plane_desc_t* desc() const { return desc_; }
  const uint8_t* const_ptr() const { return intf_->get_const_plane_ptr(intf_->ctx, index_); }
  uint8_t* ptr() const { return intf_->get_plane_ptr(intf_->ctx, index_); }

 private:
  const image_plane_intf_t* intf_;
  int32_t start_;
  int32_t index_ = -1;
  image_plane_desc_t scratch_{};
  const image_plane_desc_t* desc_ = nullptr;
};

// What an operation is called in its messages.
struct Names {
  const char* range;
  const char* walk;
};

// Calls `visit` with `src`, and `dst` if there is one, on each of `count` planes, until it gives a status.
template <typename Visit>
int32_t Walk(const Names& names, PlaneRun& src, PlaneRun* dst, size_t count, Visit visit) {
  // Both runs are checked before the first visit, so a bad range changes no plane. A failure
  // during the visits leaves the earlier planes processed.
  if (src.IsNull() || (dst != nullptr && dst->IsNull())) return log_null_error();
  if (!src.Holds(count, names.range, "src")) return ZOX_FAILED;
  if (dst != nullptr && !dst->Holds(count, names.range, "dst")) return ZOX_FAILED;
  for (size_t i = 0; i < count; ++i) {
    src.Advance();
    if (dst != nullptr) dst->Advance();
    const int32_t status = visit();
    if (status == ZOX_FAILED) ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to process src plane %zu\n", names.walk, src.index());
    // A difference between planes ends the walk too, and the runs then still stand on the plane
    // concerned.
    if (status != ZOX_OK) return status;
  }
  return ZOX_OK;
}

// The lambda reads the same run that Walk advances, so each visit sees the current plane.
int32_t FillRun(const char* name, decltype(image_plane_fill) fill, PlaneRun run, size_t count, uint8_t value) {
  return Walk({name, "image_planes_fill_main"}, run, nullptr, count,
              [&] { return fill(run.desc(), run.ptr(), value); });
}

int32_t CopyRun(const char* name, decltype(image_plane_copy_to) copy, PlaneRun src, PlaneRun dst, size_t count) {
  return Walk({name, "image_planes_copy_to_main"}, src, &dst, count,
              [&] { return copy(src.desc(), src.const_ptr(), dst.desc(), dst.ptr()); });
}

int32_t CompareRun(const char* name, decltype(image_plane_compare) compare, PlaneRun a, PlaneRun b, size_t count,
                   image_plane_diff_t* diff) {
  // Reset here as well, since Walk can fail before compare is ever called.
  Report(diff, kNoDiff);
  const int32_t status = Walk({name, "image_planes_compare_main"}, a, &b, count,
                              [&] { return compare(a.desc(), a.const_ptr(), b.desc(), b.const_ptr(), diff); });
  // compare knows nothing of the plane's index, so it is put in here, numbered as in a: with
  // starts 1 and 0, a difference in the second pair gives 2, although b stands at 1. Unequal
  // shapes give row 0, byte 0 and this plane.
  if (status == kImagePlanesDiffer && diff != nullptr) diff->plane = a.index();
  return status;
}

}  // namespace

int32_t image_plane_fill(const image_plane_desc_t* desc, void* ptr, uint8_t value) {
  if (desc == nullptr || ptr == nullptr) return log_null_error();
  // Padding between the rows keeps its content.
  zox_opt_memset_rect(ptr, ByteWidth(desc), desc->height, desc->stride, value);
  return ZOX_OK;
}

int32_t image_plane_fill_clobber(const image_plane_desc_t* desc, void* ptr, uint8_t value) {
  if (desc == nullptr || ptr == nullptr) return log_null_error();
  // Covers height x stride bytes, so the memory must extend to the full stride on the last row
  // too.
  zox_opt_memset_rect(ptr, desc->stride, desc->height, desc->stride, value);
  return ZOX_OK;
}

int32_t image_plane_copy_to(const image_plane_desc_t* src_desc, const void* src_ptr, const image_plane_desc_t* dst_desc,
                            void* dst_ptr) {
  if (src_desc == nullptr || src_ptr == nullptr || dst_desc == nullptr || dst_ptr == nullptr) return log_null_error();
  if (SamePlane(*src_desc, src_ptr, *dst_desc, dst_ptr)) return ZOX_OK;
  // Only the common top left part is copied: from 100 bytes x 50 rows into 80 x 60, that is 80
  // bytes of 50 rows, and the rest of the target stays.
  const uint32_t bytes = std::min(ByteWidth(src_desc), ByteWidth(dst_desc));
  const uint32_t rows = std::min(src_desc->height, dst_desc->height);
  zox_opt_memcpy_rect(dst_ptr, bytes, rows, dst_desc->stride, src_ptr, src_desc->stride);
  return ZOX_OK;
}

int32_t image_plane_copy_to_clobber(const image_plane_desc_t* src_desc, const void* src_ptr,
                                    const image_plane_desc_t* dst_desc, void* dst_ptr) {
  if (src_desc == nullptr || src_ptr == nullptr || dst_desc == nullptr || dst_ptr == nullptr) return log_null_error();
  // Whole strides are copied, so both layouts have to agree. These tests precede the one for equal
  // pointers, so a mismatch fails even over the same memory.
  if (ByteWidth(src_desc) != ByteWidth(dst_desc)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Error: The plane byte widths must be equal\n");
  }
  const uint32_t stride = src_desc->stride;
  if (stride != dst_desc->stride) return ZOX_FAIL(ZOX_FAILED, "%s: Error: The plane strides must be equal\n");
  if (src_ptr == dst_ptr) return ZOX_OK;
  zox_opt_memcpy_rect(dst_ptr, stride, std::min(src_desc->height, dst_desc->height), stride, src_ptr, stride);
  return ZOX_OK;
}

int32_t image_plane_compare(const image_plane_desc_t* a_desc, const void* a_ptr, const image_plane_desc_t* b_desc,
                            const void* b_ptr, image_plane_diff_t* diff) {
  Report(diff, kNoDiff);
  if (a_desc == nullptr || a_ptr == nullptr || b_desc == nullptr || b_ptr == nullptr) return log_null_error();
  // Unequal shapes leave diff at plane -1. With equal ones, the common part compared below is the
  // whole plane.
  if (!SameShape(*a_desc, *b_desc)) return kImagePlanesDiffer;
  return image_plane_compare_common(a_desc, a_ptr, b_desc, b_ptr, diff);
}

int32_t image_plane_compare_common(const image_plane_desc_t* a_desc, const void* a_ptr,
                                   const image_plane_desc_t* b_desc, const void* b_ptr, image_plane_diff_t* diff) {
  Report(diff, kNoDiff);
  if (a_desc == nullptr || a_ptr == nullptr || b_desc == nullptr || b_ptr == nullptr) return log_null_error();
  if (SamePlane(*a_desc, a_ptr, *b_desc, b_ptr)) return ZOX_OK;
  const uint32_t bytes = std::min(ByteWidth(a_desc), ByteWidth(b_desc));
  for (uint32_t y = 0; y < std::min(a_desc->height, b_desc->height); ++y) {
    const uint8_t* a_row = RowOf(*a_desc, a_ptr, y);
    const uint8_t* b_row = RowOf(*b_desc, b_ptr, y);
    // memcmp settles equal rows, and the search for the byte runs only on the first row that
    // differs. A difference at byte 7 of row 2 gives {2, 7, 0}, where 7 counts bytes, not pixels.
    if (std::memcmp(a_row, b_row, bytes) == 0) continue;
    Report(diff, {y, static_cast<uint32_t>(std::mismatch(a_row, a_row + bytes, b_row).first - a_row), 0});
    return kImagePlanesDiffer;
  }
  return ZOX_OK;
}

int32_t image_plane_get_crc(const image_plane_desc_t* desc, const void* ptr, uint64_t* sum) {
  if (desc == nullptr || ptr == nullptr || sum == nullptr) return log_null_error();
  const uint32_t bytes = ByteWidth(desc);
  *sum = 0;
  // A plain sum of the pixel bytes; leaving out the padding makes it independent of the stride.
  for (uint32_t y = 0; y < desc->height; ++y) *sum += SumOfRow(RowOf(*desc, ptr, y), bytes);
  return ZOX_OK;
}

int32_t image_planes_fill(const image_plane_intf_t* intf, int32_t start, size_t count, uint8_t value) {
  return FillRun(__func__, image_plane_fill, {intf, start}, count, value);
}

int32_t image_planes_fill_clobber(const image_plane_intf_t* intf, int32_t start, size_t count, uint8_t value) {
  return FillRun(__func__, image_plane_fill_clobber, {intf, start}, count, value);
}

int32_t image_planes_copy_to(const image_plane_intf_t* src, int32_t src_start, const image_plane_intf_t* dst,
                             int32_t dst_start, size_t count) {
  return CopyRun(__func__, image_plane_copy_to, {src, src_start}, {dst, dst_start}, count);
}

int32_t image_planes_copy_to_clobber(const image_plane_intf_t* src, int32_t src_start, const image_plane_intf_t* dst,
                                     int32_t dst_start, size_t count) {
  return CopyRun(__func__, image_plane_copy_to_clobber, {src, src_start}, {dst, dst_start}, count);
}

int32_t image_planes_compare(const image_plane_intf_t* a, int32_t a_start, const image_plane_intf_t* b, int32_t b_start,
                             size_t count, image_plane_diff_t* diff) {
  return CompareRun(__func__, image_plane_compare, {a, a_start}, {b, b_start}, count, diff);
}

int32_t image_planes_compare_common(const image_plane_intf_t* a, int32_t a_start, const image_plane_intf_t* b,
                                    int32_t b_start, size_t count, image_plane_diff_t* diff) {
  return CompareRun(__func__, image_plane_compare_common, {a, a_start}, {b, b_start}, count, diff);
}

int32_t image_planes_get_crc(const image_plane_intf_t* intf, int32_t start, size_t count, uint64_t* sum) {
  if (sum == nullptr) return log_null_error();
  PlaneRun run(intf, start);
  uint64_t total = 0;
  const int32_t status = Walk({__func__, "image_planes_get_crc_main"}, run, nullptr, count, [&] {
    uint64_t plane_sum = 0;
    const int32_t plane_status = image_plane_get_crc(run.desc(), run.const_ptr(), &plane_sum);
    total += plane_sum;
    return plane_status;
  });
  // The caller's sum is left alone unless every plane succeeded.
  if (status == ZOX_OK) *sum = total;
  return status;
}

int32_t image_planes_fill_all(const image_plane_intf_t* intf, uint8_t value) {
  return image_planes_fill(intf, 0, NumPlanes(intf), value);
}

int32_t image_planes_fill_clobber_all(const image_plane_intf_t* intf, uint8_t value) {
  return image_planes_fill_clobber(intf, 0, NumPlanes(intf), value);
}

int32_t image_planes_copy_to_all(const image_plane_intf_t* src, const image_plane_intf_t* dst) {
  // Planes that only one side has are ignored.
  return image_planes_copy_to(src, 0, dst, 0, NumCommonPlanes(src, dst));
}

int32_t image_planes_copy_to_clobber_all(const image_plane_intf_t* src, const image_plane_intf_t* dst) {
  return image_planes_copy_to_clobber(src, 0, dst, 0, NumCommonPlanes(src, dst));
}

int32_t image_planes_compare_all(const image_plane_intf_t* a, const image_plane_intf_t* b, image_plane_diff_t* diff) {
  Report(diff, kNoDiff);
  // Without this test, a single null side would count 0 planes and could pass for a difference.
  if (a == nullptr || b == nullptr) return log_null_error();
  // Unequal counts leave diff at plane -1, since no single plane is concerned.
  if (NumPlanes(a) != NumPlanes(b)) return kImagePlanesDiffer;
  return image_planes_compare(a, 0, b, 0, NumPlanes(a), diff);
}

int32_t image_planes_compare_common_all(const image_plane_intf_t* a, const image_plane_intf_t* b,
                                        image_plane_diff_t* diff) {
  return image_planes_compare_common(a, 0, b, 0, NumCommonPlanes(a, b), diff);
}

int32_t image_planes_get_crc_all(const image_plane_intf_t* intf, uint64_t* sum) {
  return image_planes_get_crc(intf, 0, NumPlanes(intf), sum);
}
