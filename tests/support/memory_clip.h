// An NV12 clip in memory, for a host::Session to convert:
//
//   test::MemoryClip clip(port, pictures);
//   ASSERT_EQ(session.Run(clip), KOLO_OK);   // then look at clip.outputs
#pragma once

#include <vector>

#include "host/port_planes.h"
#include "host/session.h"
#include "support/buffers.h"
#include "support/pictures.h"

namespace test {

// A buffer for one frame of a port. Pictures go in and out only if the port has 8 bits.
class PortFrame {
 public:
  explicit PortFrame(const HostPortDesc& port) : port_(port), memory_(host::FrameBytes(port)) {}
  PortFrame(const HostPortDesc& port, const Picture& picture) : PortFrame(port) {
    picture.CopyTo(luma(), chroma(), planes().luma.stride);
    planes().Finish();
  }

  HostBufRef ref() const { return {memory_.data(), static_cast<int32_t>(memory_.size())}; }
  uint8_t* luma() const { return planes().luma.data; }
  uint8_t* chroma() const { return planes().chroma.data; }
  Picture picture() const { return Picture::From(luma(), chroma(), planes().luma.stride, port_.width, port_.height); }

 private:
  host::PortPlanes planes() const { return {port_, memory_.data()}; }

  HostPortDesc port_;
  Buffer memory_;
};

class MemoryClip : public host::FrameExchange {
 public:
  MemoryClip(const HostPortDesc& in_port, const HostPortDesc& out_port, const std::vector<Picture>& pictures)
      : length(pictures.size()) {
    for (const Picture& picture : pictures) inputs_.emplace_back(in_port, picture);
    for (int i = 0; i < host::kMaxFramesPerCall; ++i) out_frames_.emplace_back(out_port);
  }
  MemoryClip(const HostPortDesc& port, const std::vector<Picture>& pictures) : MemoryClip(port, port, pictures) {}

  std::optional<HostBufRef> TakeInput() override {
    if (position == length) return std::nullopt;
    // Forth and back, so that a clip of any length moves without a cut.
    const size_t last = inputs_.size() - 1;
    const size_t step = last == 0 ? 0 : position % (2 * last);
    ++position;
    return inputs_[step <= last ? step : 2 * last - step].ref();
  }
  void ReturnInput(HostBufRef) override {}

  std::optional<HostBufRef> TakeOutput() override { return out_frames_[taken_++ % out_frames_.size()].ref(); }
  void ReturnOutput(HostBufRef, const HostFrameResult& result) override {
    const PortFrame& frame = out_frames_[returned_++ % out_frames_.size()];
    if (!keep_outputs || !(result.flags & KOLO_FRAME_FILLED)) return;
    outputs.push_back(frame.picture());
    results.push_back(result);
  }

  size_t length;             // frames to give; may be more than there are pictures
  size_t position = 0;       // frames given
  bool keep_outputs = true;  // false: nothing is copied or allocated
  std::vector<Picture> outputs;
  std::vector<HostFrameResult> results;

 private:
  std::vector<PortFrame> inputs_;
  std::vector<PortFrame> out_frames_;
  size_t taken_ = 0;
  size_t returned_ = 0;
};

}  // namespace test
