#include <algorithm>

#include "zox/pixel_pipe/pixel_pipe.h"

namespace zox::pixel_pipe {

RoiIterator::RoiIterator(const RoiDesc& start, int32_t frame_width, int32_t frame_height)
    : current(start), start_(start), frame_width_(frame_width), frame_height_(frame_height) {
  UpdateRoiShape();
}

bool RoiIterator::Done() const { return start_.width < 0 || start_.height < 0 || !InsideFrame(); }

void RoiIterator::UpdateRoiShape() {
  const bool inside = InsideFrame();
  current.width = inside ? static_cast<int32_t>(std::min<int64_t>(start_.width, ColsLeft())) : start_.width;
  current.height = inside ? static_cast<int32_t>(std::min<int64_t>(start_.height, RowsLeft())) : start_.height;
}

bool RoiIterator::InsideFrame() const {
  return current.row >= start_.row && current.col >= start_.col && RowsLeft() > 0 && ColsLeft() > 0;
}

}  // namespace zox::pixel_pipe
