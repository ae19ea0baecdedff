// Fill, copy, compare and checksum: of one plane, and of runs of planes of an image, a tensor or a tile.
//
// | Operation       | Touches                                                                           |
// |-----------------|-----------------------------------------------------------------------------------|
// | fill            | the byte width of every row                                                       |
// | fill_clobber    | stride x height bytes, row padding included                                       |
// | copy_to         | the rectangle that both planes have                                               |
// | copy_to_clobber | the rows that both have, padding included; byte widths and strides must be equal  |
// | compare         | the byte width of every row; planes of different shape differ                     |
// | compare_common  | the rectangle that both planes have                                               |
// | get_crc         | the byte width of every row; the "crc" is the plain sum of the bytes              |
//
// All return 0, or 1 with a message for a NULL argument or a bad range. Comparisons return 2 for a difference.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zox/image.h"
#include "zox/types.h"

inline constexpr int32_t kImagePlanesDiffer = 2;

// Where a comparison found the first difference; {0, 0, -1} when there is no such place. Always optional.
struct image_plane_diff_t {
  uint32_t row;
  uint32_t byte;  // inside that row
  int32_t plane;  // index in the first interface
};

// One plane.
ZOX_API int32_t image_plane_fill(const image_plane_desc_t* desc, void* ptr, uint8_t value);
ZOX_API int32_t image_plane_fill_clobber(const image_plane_desc_t* desc, void* ptr, uint8_t value);
ZOX_API int32_t image_plane_copy_to(const image_plane_desc_t* src_desc, const void* src_ptr,
                                    const image_plane_desc_t* dst_desc, void* dst_ptr);
ZOX_API int32_t image_plane_copy_to_clobber(const image_plane_desc_t* src_desc, const void* src_ptr,
                                            const image_plane_desc_t* dst_desc, void* dst_ptr);
ZOX_API int32_t image_plane_compare(const image_plane_desc_t* a_desc, const void* a_ptr,
                                    const image_plane_desc_t* b_desc, const void* b_ptr, image_plane_diff_t* diff);
ZOX_API int32_t image_plane_compare_common(const image_plane_desc_t* a_desc, const void* a_ptr,
                                           const image_plane_desc_t* b_desc, const void* b_ptr,
                                           image_plane_diff_t* diff);
ZOX_API int32_t image_plane_get_crc(const image_plane_desc_t* desc, const void* ptr, uint64_t* sum);

// `count` planes from `start` on. The first plane that fails or differs ends the run.
ZOX_API int32_t image_planes_fill(const image_plane_intf_t* intf, int32_t start, size_t count, uint8_t value);
ZOX_API int32_t image_planes_fill_clobber(const image_plane_intf_t* intf, int32_t start, size_t count, uint8_t value);
ZOX_API int32_t image_planes_copy_to(const image_plane_intf_t* src, int32_t src_start, const image_plane_intf_t* dst,
                                     int32_t dst_start, size_t count);
ZOX_API int32_t image_planes_copy_to_clobber(const image_plane_intf_t* src, int32_t src_start,
                                             const image_plane_intf_t* dst, int32_t dst_start, size_t count);
ZOX_API int32_t image_planes_compare(const image_plane_intf_t* a, int32_t a_start, const image_plane_intf_t* b,
                                     int32_t b_start, size_t count, image_plane_diff_t* diff);
ZOX_API int32_t image_planes_compare_common(const image_plane_intf_t* a, int32_t a_start, const image_plane_intf_t* b,
                                            int32_t b_start, size_t count, image_plane_diff_t* diff);
ZOX_API int32_t image_planes_get_crc(const image_plane_intf_t* intf, int32_t start, size_t count, uint64_t* sum);

// All planes; of two interfaces, those that both have. For compare_all, unequal plane counts are a difference.
ZOX_API int32_t image_planes_fill_all(const image_plane_intf_t* intf, uint8_t value);
ZOX_API int32_t image_planes_fill_clobber_all(const image_plane_intf_t* intf, uint8_t value);
ZOX_API int32_t image_planes_copy_to_all(const image_plane_intf_t* src, const image_plane_intf_t* dst);
ZOX_API int32_t image_planes_copy_to_clobber_all(const image_plane_intf_t* src, const image_plane_intf_t* dst);
ZOX_API int32_t image_planes_compare_all(const image_plane_intf_t* a, const image_plane_intf_t* b,
                                         image_plane_diff_t* diff);
ZOX_API int32_t image_planes_compare_common_all(const image_plane_intf_t* a, const image_plane_intf_t* b,
                                                image_plane_diff_t* diff);
ZOX_API int32_t image_planes_get_crc_all(const image_plane_intf_t* intf, uint64_t* sum);
