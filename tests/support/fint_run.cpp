#include "support/fint_run.h"

namespace test {
namespace {

bool IsDeep(image_fmt_t format) {
  return format == IMAGE_FMT_P010 || format == IMAGE_FMT_P010_BREL || format == IMAGE_FMT_TP10_BREL;
}

JorvBuffer Describe(const FintRun::Field& field) {
  return {.size = static_cast<uint32_t>(field.memory.size()), .stride = 512};
}

}  // namespace

FormattedFrame::FormattedFrame(image_fmt_t format, int width, int height) {
  const uint32_t cols = width, rows = height;
  if (const auto brel_format = brel::FormatOf(format)) {
    memory_ = Buffer(brel::LayoutOf(*brel_format, cols, rows).size);
    compressed_.emplace(memory_.data(), *brel_format, cols, rows);
    luma_ = compressed_->luma();
    chroma_ = compressed_->chroma();
    return;
  }
  const uint32_t stride = IsDeep(format) ? 2 * cols : cols;
  memory_ = Buffer(size_t{stride} * rows * 3 / 2);
  luma_ = {memory_.data(), stride, cols, rows, IsDeep(format) ? brel::Coding::kP010 : brel::Coding::k8Bit};
  chroma_ = {luma_.Row(rows), stride, cols, rows / 2, luma_.coding};
}

void FormattedFrame::Write(const Picture& picture) const {
  for (uint32_t y = 0; y < luma_.height; ++y) luma_.WriteRow(y, &picture.luma[y * luma_.width]);
  for (uint32_t y = 0; y < chroma_.height; ++y) chroma_.WriteRow(y, &picture.chroma[y * chroma_.width]);
  if (compressed_) compressed_->Finish();
}

Picture FormattedFrame::Read() const {
  Picture picture = Picture::Blank(luma_.width, luma_.height);
  for (uint32_t y = 0; y < luma_.height; ++y) luma_.ReadRow(y, &picture.luma[y * luma_.width]);
  for (uint32_t y = 0; y < chroma_.height; ++y) chroma_.ReadRow(y, &picture.chroma[y * chroma_.width]);
  return picture;
}

JorvFrame FormattedFrame::Describe() const {
  return {.size = static_cast<uint32_t>(memory_.size()),
          .stride = static_cast<uint16_t>(compressed_ ? 0 : luma_.width)};
}

void FintRun::Field::Fill(int first, int second) const {
  for (size_t i = 0; i < memory.size(); ++i) memory[i] = static_cast<uint8_t>(i % 2 == 0 ? first : second);
}

FintRun::FintRun(int width, int height, Options options)
    : previous(options.input_format, width, height),
      next(options.input_format, width, height),
      output(options.output_format, width, height),
      forward(height / options.block_size, width / options.block_size),
      backward(forward.rows, forward.cols),
      blend(forward.rows, forward.cols),
      fallback(forward.rows, forward.cols) {
  const bool deep = IsDeep(options.input_format);
  const bool packed = options.input_format == IMAGE_FMT_TP10_BREL || options.output_format == IMAGE_FMT_TP10_BREL;
  param = {.height = static_cast<uint16_t>(height),
           .width = static_cast<uint16_t>(width),
           .format = packed ? JORV_FORMAT_TP10
                     : deep ? JORV_FORMAT_P010
                            : JORV_FORMAT_NV12,
           .input_is_brel = brel::FormatOf(options.input_format).has_value(),
           .output_is_brel = brel::FormatOf(options.output_format).has_value(),
           .prev = previous.Describe(),
           .next = next.Describe(),
           .output = {output.Describe()},
           .forward = {Describe(forward)},
           .backward = {Describe(backward)},
           .blend = {Describe(blend)},
           .fallback = {Describe(fallback)},
           .block_size = options.block_size == 16 ? JORVFRC_BLOCK_16 : JORVFRC_BLOCK_8,
           .num_outputs = 1,
           .fallback_phase = {1},
           .pixel_width = deep ? JORVFRC_PIXEL_10BIT : JORVFRC_PIXEL_8BIT,
           .tail = {.prev = previous.memory().data(),
                    .next = next.memory().data(),
                    .output = {output.memory().data()},
                    .forward = {forward.memory.data()},
                    .backward = {backward.memory.data()},
                    .blend = {blend.memory.data()},
                    .fallback = {fallback.memory.data()},
                    .prev_format = options.input_format,
                    .next_format = options.input_format,
                    .output_format = {options.output_format}}};
  SetPhase(128);
}

void FintRun::SetMotion(int dx, int dy) const {
  forward.Fill(dx, dy);
  backward.Fill(-dx, -dy);
}

void FintRun::SetPhase(int phase) {
  param.phase[0] = static_cast<uint16_t>(phase);
  blend.Fill(phase / 4, 64 - phase / 4);
}

}  // namespace test
