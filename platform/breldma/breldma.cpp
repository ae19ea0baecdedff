// The BREL DMA library in software: transfers run on the calling thread.
#include "breldma.h"

#include <mutex>
#include <new>
#include <optional>
#include <set>

#include "immortal.h"
#include "platform_test.h"

namespace {

constexpr uint32_t kConfigBufferSize = 4096;
constexpr int kLockedL2PerColumn = 16;

// A handle is a number that is never used twice, so a dead one cannot be taken for somebody else's session.
class Sessions {
 public:
  static Sessions& Get() { return Immortal<Sessions>(); }

  void* Add() try {
    std::lock_guard lock(mutex_);
    return *open_.insert(reinterpret_cast<void*>(++last_number_)).first;
  } catch (const std::bad_alloc&) {
    return nullptr;
  }

  bool Remove(void* handle) {
    std::lock_guard lock(mutex_);
    return open_.erase(handle) != 0;
  }

  bool IsOpen(void* handle) {
    std::lock_guard lock(mutex_);
    return open_.count(handle) != 0;
  }

  size_t Count() {
    std::lock_guard lock(mutex_);
    return open_.size();
  }

 private:
  std::mutex mutex_;  // guards both
  std::set<void*> open_;
  uintptr_t last_number_ = 0;
};

// Nothing for an unknown code or an empty frame.
std::optional<brel::Format> FormatOf(const DmaFrameRecord* record) {
  if (record == nullptr || record->width == 0 || record->height == 0) return std::nullopt;
  for (const brel::Coding coding : {brel::Coding::k8Bit, brel::Coding::kP010, brel::Coding::kTp10}) {
    for (const bool has_chroma : {true, false}) {
      if (DmaFormatCode({coding, has_chroma}) == record->format_code) return brel::Format{coding, has_chroma};
    }
  }
  return std::nullopt;
}

// The compressed frame of a transfer, as large as the image in it. Nothing when the transfer must be refused.
std::optional<brel::Frame> CompressedFrame(void* handle, const DmaFrameRecord* record,
                                           DmaAddress DmaFrameRecord::*side) {
  const std::optional<brel::Format> format = FormatOf(record);
  if (!format || !Sessions::Get().IsOpen(handle)) return std::nullopt;
  if (record->src.Get() == nullptr || record->dst.Get() == nullptr) return std::nullopt;
  if (record->image_width > record->width || record->image_height > record->height) return std::nullopt;
  const uint32_t width = record->image_width != 0 ? record->image_width : record->width;
  const uint32_t height = record->image_height != 0 ? record->image_height : record->height;
  return brel::Frame((record->*side).Get(), *format, width, height);
}

// Calls `move(plane, y, linear_row)` for every row of both planes.
template <typename Sample, typename Move>
void ForEachRowOf(Sample* linear, const DmaFrameRecord& record, const brel::Frame& frame, Move move) {
  const size_t stride = record.stride;
  for (const brel::Plane& plane : {frame.luma(), frame.chroma()}) {
    for (uint32_t y = 0; y < plane.height; ++y) move(plane, y, linear + y * stride);
    linear += stride * (record.height + record.extra_rows);
  }
}

template <typename Move>
void ForEachRow(uint8_t* linear, bool cross_depth, const DmaFrameRecord& record, const brel::Frame& frame, Move move) {
  if (cross_depth || frame.format().coding == brel::Coding::k8Bit) {
    ForEachRowOf(linear, record, frame, move);
  } else {
    ForEachRowOf(reinterpret_cast<uint16_t*>(linear), record, frame, move);
  }
}

void* Open(const DmaFrameRecord* first, const DmaFrameRecord* second) {
  if (!FormatOf(first) || !FormatOf(second)) return nullptr;
  PlatformSink<PlatformBrelOpen>::Report({first->format_code, first->width, first->height});
  return Sessions::Get().Add();
}

int Close(void* handle) { return Sessions::Get().Remove(handle) ? kDmaOk : kDmaRefused; }

int Encode(void* handle, const DmaFrameRecord* record, bool cross_depth) {
  const std::optional<brel::Frame> frame = CompressedFrame(handle, record, &DmaFrameRecord::dst);
  if (!frame || record->stride < frame->luma().width) return kDmaRefused;
  ForEachRow(record->src.Get(), cross_depth, *record, *frame,
             [](const brel::Plane& plane, uint32_t y, const auto* row) { plane.WriteRow(y, row); });
  frame->Finish();
  return kDmaOk;
}

int Decode(void* handle, const DmaFrameRecord* record, bool cross_depth) {
  const std::optional<brel::Frame> frame = CompressedFrame(handle, record, &DmaFrameRecord::src);
  if (!frame || record->stride < frame->luma().width) return kDmaRefused;
  if (!frame->IsWritten()) return kDmaWrongMetadata;
  ForEachRow(record->dst.Get(), cross_depth, *record, *frame,
             [](const brel::Plane& plane, uint32_t y, auto* row) { plane.ReadRow(y, row); });
  return kDmaOk;
}

const DmaFrameRecord* RecordOf(const DmaFrameProps* props) { return props != nullptr ? &props->frame : nullptr; }

}  // namespace

uint32_t u32DmaApp3_GetConfigBuffSize() { return kConfigBufferSize; }

int nDmaApp3_RequiredLockedL2(const DmaFrameProps* props) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return props != nullptr ? props->frame.width * kLockedL2PerColumn : 0;
}

void* vpDmaApp3_open(const DmaFrameProps* first, const DmaFrameProps* second, uint32_t, uint32_t) {
  return platform_enter(__func__) ? nullptr : Open(RecordOf(first), RecordOf(second));
}

int nDmaApp3_close(void* handle) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return Close(handle);
}

int nDmaApp3_encode(void* handle, const DmaFrameProps* props) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return props != nullptr ? Encode(handle, &props->frame, props->cross_depth != 0) : kDmaRefused;
}

int nDmaApp3_decode(void* handle, const DmaFrameProps* props) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return props != nullptr ? Decode(handle, &props->frame, props->cross_depth != 0) : kDmaRefused;
}

int nDmaApp3_memcpy(void* handle, const DmaFrameProps* props) {
  if (auto forced = platform_enter(__func__)) return *forced;
  const std::optional<brel::Frame> frame = CompressedFrame(handle, RecordOf(props), &DmaFrameRecord::dst);
  if (!frame || props->pad == 0 || props->frame.src.Get() != props->frame.dst.Get()) return kDmaRefused;
  if (!frame->IsWritten()) return kDmaWrongMetadata;
  return frame->AppendRows(props->pad_rows) ? kDmaOk : kDmaRefused;
}

int nDmaApp3_voteforClkBW(void* handle, uint32_t clock, uint32_t bandwidth) {
  if (auto forced = platform_enter(__func__)) return *forced;
  if (!Sessions::Get().IsOpen(handle)) return kDmaRefused;
  PlatformSink<PlatformBrelVote>::Report({clock, bandwidth});
  return kDmaOk;
}

void* vpDmaApp2_open(const DmaFrameRecord* first, const DmaFrameRecord* second) {
  return platform_enter(__func__) ? nullptr : Open(first, second);
}

int nDmaApp2_close(void* handle) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return Close(handle);
}

int nDmaApp2_encode(void* handle, const DmaFrameRecord* record) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return Encode(handle, record, /*cross_depth=*/false);
}

int nDmaApp2_decode(void* handle, const DmaFrameRecord* record) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return Decode(handle, record, /*cross_depth=*/false);
}

uint32_t platform_brel_sessions() { return static_cast<uint32_t>(Sessions::Get().Count()); }
