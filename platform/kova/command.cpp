/*
 * Turns images and output buffers into commands and later runs them on the scaler or the optical
 * flow engine. All checks are made while a command is built, but a failed one does not stop the
 * building: it is noted as the command's objection, and Run returns it in place of doing the work.
 * A command can therefore be queued like any other and report its failure when its turn comes. The
 * description of compressed images shares the size limits used by these checks.
 */
#include "kova/command.h"

#include "brel_layout.h"
#include "kova/scaledown.h"
#include "kova/session.h"
#include "platform_test.h"

namespace kova {
namespace {

constexpr uint32_t kMaxImageSize = 8192;

bool IsLinear(kovaColorFormat format) { return format == KOVA_COLOR_LUMA || format == KOVA_COLOR_NV12; }

bool IsImageSize(uint32_t width, uint32_t height) {
  return width != 0 && height != 0 && width <= kMaxImageSize && height <= kMaxImageSize;
}

// Whether the luma, which is all that the engine touches, lies within `size` bytes.
bool LumaFits(const _kovaImageInfo& info, uint32_t size) {
  // Comes first, so that the layout below is computed only for sizes from 1 to 8192.
  if (!IsImageSize(info.width, info.height)) return false;
  // For compressed images the size follows from the layout itself, and the strides and plane sizes
  // in `info` are not consulted.
  if (!IsLinear(info.format)) return brel::LayoutOf(brel::k8BitLuma, info.width, info.height).size <= size;
  // Multiplied in 64 bits: a stride of 1048576 with 4096 rows would wrap to 0 in 32 bits and pass.
  return info.stride[0] >= info.width && uint64_t{info.stride[0]} * info.height <= info.plane_size[0] &&
         info.plane_size[0] <= size;
}

// Equal sizes pass, so 1920 to 1920 is allowed and 1920 to 1921 is not. The product is formed in
// 64 bits so that it cannot wrap.
bool Shrinks(uint32_t from, uint32_t to) { return to <= from && from <= uint64_t{to} * kKovaMaxScaleFactor; }

// The first objection wins: a bad buffer found in BeginCommand is not replaced by a later bad
// argument.
void Object(Command& command, int32_t status) {
  if (command.objection == KOVA_OK) command.objection = status;
}

}  // namespace

int32_t DescribeCompressed(uint32_t format, uint32_t width, uint32_t height, _kovaImageInfo& info) {
  const bool has_chroma = format == KOVA_COLOR_BREL_NV12;
  if ((!has_chroma && format != KOVA_COLOR_BREL_LUMA) || !IsImageSize(width, height)) return KOVA_BAD_ARGUMENT;
  const brel::Layout layout = brel::LayoutOf({brel::Coding::k8Bit, has_chroma}, width, height);
  // Assigned only after the checks, so a refusal leaves `info` untouched. Members not named here,
  // such as the strides of planes beyond `num_planes`, become zero.
  info = {.format = static_cast<kovaColorFormat>(format),
          .width = width,
          .height = height,
          .num_planes = has_chroma ? 4u : 2u,
          .total_size = static_cast<uint32_t>(layout.size)};
  for (uint32_t i = 0; i < info.num_planes; ++i) {
    info.stride[i] = layout.planes[i].stride;
    info.plane_size[i] = static_cast<uint32_t>(layout.planes[i].size);
  }
  return KOVA_OK;
}

Command Instance::BeginCommand(const _kovaImage& first, const _kovaImage& second, void* request) {
  Command command = {.instance = this, .request = request};
  const auto hold = [&](const _kovaImage& image, HeldImage& held) {
    // CanReach must come first, as the buffer's size is read only once it has passed. A refused
    // image is left unfilled in the command.
    if (session_.CanReach(image.buffer) && LumaFits(image.info, image.buffer->size)) {
      held = {*image.buffer, image.info};
    } else {
      Object(command, KOVA_BAD_BUFFER);
    }
  };
  hold(first, command.first);
  hold(second, command.second);
  return command;
}

// ---- Scaler ----

bool Scaler::CanScale(const _kovaImageInfo& src, const _kovaImageInfo& dst) const {
  // The source is bounded from above and the target from below; Shrinks then keeps the target no
  // larger than the source.
  const bool as_configured = src.format == config_.src_format && dst.format == config_.dst_format &&
                             src.width <= config_.max_src_width && src.height <= config_.max_src_height &&
                             dst.width >= config_.min_dst_width && dst.height >= config_.min_dst_height;
  return as_configured && Shrinks(src.width, dst.width) && Shrinks(src.height, dst.height);
}

Command Scaler::MakeCommand(const _kovaImage& src, const _kovaImage& dst, bool bilinear, void* request) {
  Command command = BeginCommand(src, dst, request);
  if (!CanScale(src.info, dst.info)) Object(command, KOVA_BAD_ARGUMENT);
  command.bilinear = bilinear;
  return command;
}

int32_t Scaler::Run(Command& command) {
  if (const auto forced = platform_enter("kovaScaledown_Run")) return *forced;
  // Must come before the views are taken, since after an objection an image may not have been
  // filled in.
  if (command.objection != KOVA_OK) return command.objection;
  return Scaledown(command.first.view(), command.second.view(), command.bilinear);
}

// ---- Optical flow ----

bool OpticalFlow::CanRead(const _kovaImageInfo& info) const {
  // The size must match exactly, unlike the scaler's, which may lie within a range.
  return IsLinear(info.format) && info.width == config_.width && info.height == config_.height;
}

// Null when the records cannot go there.
uint32_t* OpticalFlow::RecordsIn(const _kovaMem* output) const {
  if (!session().CanReach(output) || output->size < kovaFlowSize(config_.width, config_.height)) return nullptr;
  // The records are written as 32-bit words, so an address such as 4098 is refused.
  if (reinterpret_cast<uintptr_t>(output->address) % alignof(uint32_t) != 0) return nullptr;
  return static_cast<uint32_t*>(output->address);
}

Command OpticalFlow::MakeCommand(const _kovaImage& ref, const _kovaImage& cur, const kovaOFOutput& output,
                                 void* request) {
  Command command = BeginCommand(ref, cur, request);
  if (!CanRead(ref.info) || !CanRead(cur.info)) Object(command, KOVA_BAD_ARGUMENT);
  command.forward = RecordsIn(output.forward);
  // With one direction configured, the caller's backward buffer is not looked at, and a null
  // pointer here is no reason to object.
  command.backward = config_.both_ways ? RecordsIn(output.backward) : nullptr;
  if (command.forward == nullptr || (config_.both_ways && command.backward == nullptr))
    Object(command, KOVA_BAD_BUFFER);
  return command;
}

int32_t OpticalFlow::Run(Command& command) {
  if (const auto forced = platform_enter("kovaOF_Run")) return *forced;
  if (command.objection != KOVA_OK) return command.objection;
  return engine_.Run(command.first.view(), command.second.view(), command.forward, command.backward);
}

}  // namespace kova
