// Drives the library's exported functions in their order. The host program, the tests and the
// benchmarks all go through it:
//
//   Session session;
//   session.controls = ControlsFor(24.0, 60.0);
//   const HostPortDesc port = Nv12Port(1920, 1080);
//   if (session.Start() != KOLO_OK || session.Open(port) != KOLO_OK || session.Run(clip) != KOLO_OK) ...
//
// It brings no motion metadata and no downscaled frames of its own. Operations return the library's
// statuses. The destructor closes and frees everything.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "kolo_svc.h"

namespace host {

// The most inputs, and the most outputs, that one process call can need.
constexpr int kMaxFramesPerCall = 4;

// Whole pages of fresh memory, huge ones where they fit: what scratch has to be, and what frames best are.
class PageBuffer {
 public:
  explicit PageBuffer(uint32_t min_size);

  uint8_t* data() const { return bytes_.get(); }
  uint32_t size() const { return bytes_.get_deleter().size; }
  HostBufRef ref() const { return {data(), static_cast<int32_t>(size())}; }

 private:
  struct Unmap {
    uint32_t size;
    void operator()(uint8_t* bytes) const;
  };

  std::unique_ptr<uint8_t, Unmap> bytes_;
};

// A port for an even size, laid out so that the engine writes straight into its frames.
HostPortDesc Nv12Port(uint16_t width, uint16_t height);
// A compressed port for an even size: scaling and 10 bits need one. Its rows are reached through brel_layout.h.
HostPortDesc BrelPort(uint16_t width, uint16_t height, HostColorFormat format = KOLO_COLOR_NV12_BREL);
// The bytes of a frame of any port.
uint32_t FrameBytes(const HostPortDesc& port);

// The controls that give the best pictures at these rates, in frames/s.
HostDynCtrls ControlsFor(double in_rate, double out_rate);

// Where the library may blend or repeat frames instead of drawing them.
enum class Fallbacks {
  kCuts,  // only at cuts, flashes and patches where nothing matches: the best pictures
  kAll,   // wherever the library's presets say
  kNone,
};

// Where a stream's frames come from and go to. Buffers come back in the order in which they were
// taken, and at most kMaxFramesPerCall of each kind are out at a time.
class FrameExchange {
 public:
  virtual ~FrameExchange() = default;

  // Nothing: the clip has ended.
  virtual std::optional<HostBufRef> TakeInput() = 0;
  virtual void ReturnInput(HostBufRef frame) = 0;
  // Nothing: no more outputs are wanted, and the stream is dropped.
  virtual std::optional<HostBufRef> TakeOutput() = 0;
  // The buffer holds a frame only when `result` says KOLO_FRAME_FILLED.
  virtual void ReturnOutput(HostBufRef frame, const HostFrameResult& result) = 0;
};

class Session {
 public:
  Session() = default;
  ~Session();
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;

  // Read by Start and by Open. To begin with: no scaling.
  std::vector<HostUsecaseParam> params = {{.key = KOLO_KEY_SCALE_MODE_DISABLE, .value = 1}};
  // Read by Start. What the caller adds to `params`, or tunes afterwards, counts over it.
  Fallbacks fallbacks = Fallbacks::kCuts;
  // Read by every Step.
  HostDynCtrls controls = ControlsFor(30.0, 60.0);

  // Of two entries for one key the later counts.
  void AddParam(HostUsecaseKey key, int64_t value) { params.push_back({.key = key, .value = value}); }
  // Sets the only keys under which the library opens ports of two sizes. Both must be BREL NV12.
  void AllowScaling();

  // Makes the context and hands it scratch.
  uint32_t Start();
  // Gives all presets or strengths of the tuning parameter with this name the same value.
  uint32_t Tune(const char* name, uint32_t value);
  uint32_t Open(const HostPortDesc& in_port, const HostPortDesc& out_port);
  uint32_t Open(const HostPortDesc& port) { return Open(port, port); }
  uint32_t Close();

  // Converts a whole clip, or what is left of it.
  uint32_t Run(FrameExchange& clip);
  // One process call. Once the stream is no longer running, the next step starts a new one.
  uint32_t Step(FrameExchange& clip);
  bool stream_running() const { return stream_ != Stream::kNone; }
  // What the last step's call reported.
  const HostBufReq& report() const { return req_; }

  ZodServiceContext* context() const { return context_; }
  const std::vector<HostScratchBuf>& scratch() const { return scratch_; }

 private:
  enum class Stream { kNone, kRunning, kEnding };

  uint32_t ChooseFallbacks();
  int32_t num_params() const { return static_cast<int32_t>(params.size()); }

  ZodServiceContext* context_ = nullptr;
  std::vector<PageBuffer> scratch_memory_;
  std::vector<HostScratchBuf> scratch_;
  HostBufReq req_{};
  Stream stream_ = Stream::kNone;
};

}  // namespace host
