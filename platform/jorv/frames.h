// The frames of an interpolation run: the caller's, which may be linear or compressed, and the engine's own copies.
// A sample is a uint8_t, or a uint16_t whose high ten bits count.
#pragma once

#include <cstdint>
#include <optional>
#include <type_traits>

#include "brel_layout.h"
#include "engine_pool/work_plane.h"
#include "jorv.h"
#include "mc/lines.h"
#include "mc/subpixel.h"
#include "mc/tones.h"

namespace jorv {

// A view of a frame that a parameter block names.
class CallerFrame {
 public:
  static CallerFrame Previous(const JorvfrcParam& param);
  static CallerFrame Next(const JorvfrcParam& param);
  static CallerFrame Output(const JorvfrcParam& param, int index);

  brel::Plane plane(mc::Component component) const { return component == mc::Component::kLuma ? luma_ : chroma_; }
  bool IsReadable() const { return !compressed_ || compressed_->IsWritten(); }
  // After the last row of an output.
  void Finish() const;
  // The whole picture, from a frame of the same size and depth.
  void CopyFrom(const CallerFrame& source) const;

 private:
  CallerFrame(const JorvfrcParam& param, const void* address, const JorvFrame& frame, uint32_t format);

  brel::Plane luma_;
  brel::Plane chroma_;
  std::optional<brel::Frame> compressed_;
};

// The engine's copy of one plane, with its values between the pixels.
template <class Sample>
class HeldPlane {
 public:
  // Returns whether the size changed.
  bool Resize(int rows, int cols, int channels);

  bool Equals(brel::Plane source, mc::RowRange rows) const;
  void Load(brel::Plane source, mc::RowRange rows);
  // After all rows are loaded.
  void FillHalfPixels(mc::RowRange rows);

  const mc::SubPixelView<Sample>& view() const { return view_; }

 private:
  mc::HalfPixelPlanes<Sample> Planes() const;

  engine_pool::WorkPlane<Sample, mc::kNumHalfPixelPlanes> planes_;
  int channels_ = 1;
  mc::SubPixelView<Sample> view_;
};

// The engine's copy of an input frame. It is kept from run to run, since one run's next frame is mostly the previous
// frame of the following run.
template <class Sample>
class HeldFrame {
 public:
  void Resize(int width, int height);

  // Compares every sample.
  bool Equals(const CallerFrame& source) const;
  void Load(const CallerFrame& source);

  const mc::SubPixelView<Sample>& view(mc::Component component) const {
    return (component == mc::Component::kLuma ? luma_ : chroma_).view();
  }
  // Motion is searched in eight bits.
  const mc::SubPixelView<uint8_t>& search_luma() const {
    if constexpr (kDeep) {
      return shallow_luma_.view();
    } else {
      return luma_.view();
    }
  }
  const mc::Tones& tones() const { return tones_; }

 private:
  static constexpr bool kDeep = std::is_same_v<Sample, uint16_t>;

  HeldPlane<Sample> luma_;
  HeldPlane<Sample> chroma_;
  HeldPlane<uint8_t> shallow_luma_;  // only if kDeep
  mc::Tones tones_;
  bool loaded_ = false;
};

}  // namespace jorv
