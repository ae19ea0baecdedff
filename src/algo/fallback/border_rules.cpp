#include "algo/fallback/border_rules.h"

#include <algorithm>

namespace {

int32_t BlockSize(const McConfig& settings) { return 1 << settings.border.bb_log2_blk_size; }

}  // namespace

void black_border_detect_get_blk_border(black_border_coords_t* blocks, const black_border_coords_t* content,
                                        const McConfig* settings) {
  const int32_t size = BlockSize(*settings);
  *blocks = {.top = content->top / size,
             .bottom = (content->bottom + size) / size - 1,
             .left = content->left / size,
             .right = (content->right + size) / size - 1};
}

void get_black_border_outer(black_border_coords_t* outer, const black_border_coords_t* blocks, const McConfig* settings,
                            int32_t width, int32_t height) {
  const int32_t size = BlockSize(*settings);
  const int32_t margin = settings->border.bb_outer_margin_blks;
  *outer = {.top = std::max((blocks->top - margin) * size, 0),
            .bottom = std::min((blocks->bottom + margin + 1) * size, height) - 1,
            .left = std::max((blocks->left - margin) * size, 0),
            .right = std::min((blocks->right + margin + 1) * size, width) - 1};
}
