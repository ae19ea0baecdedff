// The three boxes that describe the picture inside its black borders: in pixels, in blocks, and with a margin.
#pragma once

#include <cstdint>

#include "zod_mc_config.h"
#include "zod_mv.h"

// The first and last blocks that hold pixels of `content`.
void black_border_detect_get_blk_border(black_border_coords_t* blocks, const black_border_coords_t* content,
                                        const McConfig* settings);

// `blocks` grown by bb_outer_margin_blks on every side, in pixels and inside the frame.
void get_black_border_outer(black_border_coords_t* outer, const black_border_coords_t* blocks, const McConfig* settings,
                            int32_t width, int32_t height);
