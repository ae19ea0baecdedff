// Edge fill. It writes too little to pay for waking a worker, so it never leaves the caller's thread.
#include <algorithm>
#include <cstddef>
#include <cstring>

#include "image_plane/bands.h"
#include "image_plane/checks.h"
#include "zox/image/plane_sizes.h"
#include "zox/memory/align.h"
#include "zox/plane_kernels.h"

namespace zox::plane {
namespace {

using Config = image_plane_edge_config_t;

constexpr uint32_t kMaxUnitBytes = 4;

// Both forms fill with the same code. kReference does not ask the thread group, and it refuses
// side margins on a plane without rows, where kVector succeeds with nothing to do.
enum class Form { kVector, kReference };

// The order matters: the descriptor and the config must be known to be there before the queries
// read them. The function's own name reaches the log through __func__, so renaming it changes a
// message.
bool check_valid_edge_config(const image_plane_desc_t* desc, const uint8_t* ptr, const Config* config,
                             const image_plane_thread_info_t* threads) {
  if (!CheckDesc(desc) || !CheckPresent(__func__, config)) return false;
  if (config->condition != IMAGE_PLANE_EDGE_CLAMP) {
    return ZOX_FAIL(false, "%s: Received invalid edge condition %d\n", config->condition);
  }
  if (!image_plane_edge_query_bpp_supported(config, desc->bpp_num)) {
    return ZOX_FAIL(false, "%s: Unsupported edge byte extent\n");
  }
  if (!image_plane_edge_query_res_supported(config, desc->width, desc->height) || !FitsU32(RowBytes(*desc))) {
    return ZOX_FAIL(false, "%s: Unsupported resolution\n");
  }
  return CheckPresent("check_valid_plane_ptr", ptr) && CheckThreadInfo(threads);
}

// Both repeat the unit at the row's end over `margin` bytes beside it. Each copy doubles what is filled.
void FillLeft(uint8_t* row, size_t unit, size_t margin) {
  // The filled bytes end here throughout. With a unit of 3 and a margin of 7, the copies are 3 and
  // then 4 bytes, for 10 in all. Each moves the pattern by a multiple of the unit, which keeps it
  // in step, and count is at most filled, so source and target never overlap.
  uint8_t* const end = row + unit;
  for (size_t filled = unit; filled < unit + margin; filled *= 2) {
    const size_t count = std::min(filled, unit + margin - filled);
    std::memcpy(end - filled - count, end - count, count);
  }
}

// The mirror of FillLeft: the filled bytes start at the last unit and grow to the right, and a
// margin of 0 writes nothing. The unit must not be 0 when there is a margin, or filled would stay
// 0 and the loop would not end.
void FillRight(uint8_t* row_end, size_t unit, size_t margin) {
  uint8_t* const start = row_end - unit;
  for (size_t filled = unit; filled < unit + margin; filled *= 2) {
    std::memcpy(start + filled, start, std::min(filled, unit + margin - filled));
  }
}

// The plane's own columns go up and down first; the sides then fill the corners too. Rows may lie so close that they
// share margins: there the right one counts, so all of those come last.
bool Fill(const image_plane_desc_t& desc, uint8_t* ptr, const Config& config, Form form) {
  const size_t bpp = desc.bpp_num, stride = desc.stride, width = desc.width * bpp;
  const size_t unit = config.unit_elems * bpp, left = config.left * bpp, right = config.right * bpp;
  // No columns means nothing to copy up or down, so a top or bottom margin cannot be met and the
  // call fails before a byte is written.
  if (width == 0) return config.top == 0 && config.bottom == 0;
  // The resolution query lets a height of 0 through only without top and bottom margins. Leaving
  // here also keeps height - 1 below from wrapping.
  if (desc.height == 0) return form == Form::kVector || left + right == 0;

  uint8_t* const last = ptr + (desc.height - 1) * stride;  // nothing says that the stride is as much as the width
  // memmove, because with a stride shorter than the width the two rows overlap.
  for (size_t y = 1; y <= config.top; ++y) std::memmove(ptr - y * stride, ptr, width);
  for (size_t y = 1; y <= config.bottom; ++y) std::memmove(last + y * stride, last, width);
  uint8_t* const first = ptr - config.top * stride;
  // Counts the margin rows too: a height of 1080 with 2 rows above and 2 below gives 1084. The
  // first operand is widened so that the sum cannot wrap at 32 bits.
  const size_t rows = size_t{config.top} + desc.height + config.bottom;
  for (size_t y = 0; y < rows; ++y) FillLeft(first + y * stride, unit, left);
  for (size_t y = 0; y < rows; ++y) FillRight(first + y * stride + width, unit, right);
  return true;
}

int32_t Apply(const image_plane_desc_t* desc, uint8_t* ptr, const Config* config,
              const image_plane_thread_info_t* threads, Form form) {
  if (!check_valid_edge_config(desc, ptr, config, threads)) return ZOX_FAILED;
  // The fill stays on this thread, yet a group that refuses makes the call fail, and it does so
  // before the plane is changed.
  if ((form == Form::kReference || CheckGroupReady("run", threads)) && Fill(*desc, ptr, *config, form)) return ZOX_OK;
  ZOX_LOG(ZOX_LOG_ERROR, "Internal error when processing reference\n");
  return ZOX_FAILED;
}

// Cuts the margins down to the room that the outer plane leaves around the inner one, then goes
// the normal way through Apply. The outer pointer serves only to check the origin; writing goes
// through inner_ptr.
int32_t ApplyInside(const image_plane_desc_t* inner, uint8_t* inner_ptr, const image_plane_desc_t* outer,
                    const uint8_t* outer_ptr, const Config* config, const image_plane_edge_origin_t* origin,
                    const image_plane_thread_info_t* threads, Form form) {
  constexpr char kName[] = "set_edge_params_safe";
  if (!CheckPresent(kName, inner, outer, config, origin) || !CheckDesc(outer)) return ZOX_FAILED;
  if (outer->bpp_num != inner->bpp_num) {
    return ZOX_FAIL_AS(kName, ZOX_FAILED, "%s: The outer plane bpp.num must match the input plane bpp.num\n");
  }
  if (outer->stride != inner->stride) {
    return ZOX_FAIL_AS(kName, ZOX_FAILED, "%s: The outer plane stride must match the input plane stride\n");
  }
  // Widened to 64 bits, so the sums in the containment check cannot wrap and let a plane pass that
  // lies outside.
  const uint64_t x = origin->x, y = origin->y;
  // With a stride of 100, 2 bytes per element and the origin at x 4, y 2, the inner plane must
  // start 208 bytes after the outer one.
  if (reinterpret_cast<uintptr_t>(outer_ptr) + y * outer->stride + x * outer->bpp_num !=
      reinterpret_cast<uintptr_t>(inner_ptr)) {
    return ZOX_FAIL_AS(kName, ZOX_FAILED, "%s: Failed to align inner plane origin to the inner plane pointer\n");
  }
  if (x + inner->width > outer->width || y + inner->height > outer->height) {
    return ZOX_FAIL_AS(kName, ZOX_FAILED, "%s: Inner plane is not contained within the outer plane\n");
  }
  // The containment check above keeps these unsigned differences from wrapping. With an outer
  // width of 100, an inner width of 90 and x at 4, margins of 8 become 4 on the left and 6 on the
  // right. Apply checks the reduced margins, so a plane narrower than a unit still passes if both
  // sides shrink to 0.
  Config inside = *config;
  inside.top = std::min(config->top, origin->y);
  inside.bottom = std::min(config->bottom, outer->height - origin->y - inner->height);
  inside.left = std::min(config->left, origin->x);
  inside.right = std::min(config->right, outer->width - origin->x - inner->width);
  return Apply(inner, inner_ptr, &inside, threads, form);
}

}  // namespace
}  // namespace zox::plane

using namespace zox::plane;

// Refuses a unit of 0 elements, which the fill loops depend on. The product is taken in 64 bits so
// that a huge unit cannot wrap into the range: 2 elements of 2 bytes pass, 3 of 2 bytes do not.
uint32_t image_plane_edge_query_bpp_supported(const Config* config, uint32_t bpp) {
  return config != nullptr && config->condition == IMAGE_PLANE_EDGE_CLAMP && config->unit_elems != 0 &&
         uint64_t{config->unit_elems} * bpp <= kMaxUnitBytes;
}

// Side margins read a whole unit from the row, so the width must hold one, and top or bottom
// margins need a row to copy. The number of elements in a unit is not judged here but by the bpp
// query.
uint32_t image_plane_edge_query_res_supported(const Config* config, uint32_t width, uint32_t height) {
  if (config == nullptr || config->condition != IMAGE_PLANE_EDGE_CLAMP) return 0;
  if ((config->left != 0 || config->right != 0) && width < config->unit_elems) return 0;
  return (config->top == 0 && config->bottom == 0) || height != 0;
}

// Nothing is needed, as the margins are filled in place from the plane's own bytes.
uint32_t image_plane_edge_get_scratch_size() { return 0; }

int32_t image_plane_edge_apply(const image_plane_desc_t* desc, uint8_t* ptr, const Config* config, uint32_t,
                               const image_plane_thread_info_t* thread_info) {
  return Apply(desc, ptr, config, thread_info, Form::kVector);
}

int32_t image_plane_edge_apply_ref(const image_plane_desc_t* desc, uint8_t* ptr, const Config* config, uint32_t,
                                   const image_plane_thread_info_t* thread_info) {
  return Apply(desc, ptr, config, thread_info, Form::kReference);
}

int32_t image_plane_edge_apply_safe(const image_plane_desc_t* inner_desc, uint8_t* inner_ptr,
                                    const image_plane_desc_t* outer_desc, uint8_t* outer_ptr, const Config* config,
                                    const image_plane_edge_origin_t* origin, uint32_t,
                                    const image_plane_thread_info_t* thread_info) {
  return ApplyInside(inner_desc, inner_ptr, outer_desc, outer_ptr, config, origin, thread_info, Form::kVector);
}

int32_t image_plane_edge_apply_safe_ref(const image_plane_desc_t* inner_desc, uint8_t* inner_ptr,
                                        const image_plane_desc_t* outer_desc, uint8_t* outer_ptr, const Config* config,
                                        const image_plane_edge_origin_t* origin, uint32_t,
                                        const image_plane_thread_info_t* thread_info) {
  return ApplyInside(inner_desc, inner_ptr, outer_desc, outer_ptr, config, origin, thread_info, Form::kReference);
}
