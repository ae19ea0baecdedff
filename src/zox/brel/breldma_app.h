// The BREL DMA application: converts whole frames between linear and BREL-compressed layouts and pads
// compressed frames in place. It checks every use case and image before anything reaches the engine.
//
//   Init -> OpenUsecase or OpenUsecaseShared -> Encode, Decode, Transcode, Pad, Vote ... -> CloseUsecase
//                                               (EnterSleep ... ExitSleep in between)
//
// | Linear      | Compressed                      | Also                |
// |-------------|---------------------------------|---------------------|
// | NV12, NV21  | BREL of the same format         | luma with luma      |
// | P010        | BREL P010, BREL TP10            | luma with luma      |
// | NV12        | BREL P010, BREL TP10            | luma with luma; the 8 bits are the top of the 10 |
//
// An open use case also takes smaller frames, the luma forms of its formats, and NV12 in place of P010.
// Both frames must start on a 4096-byte boundary. Operations return 0, or 1 with a message.
// One thread at a time uses an object; users of the shared session may sit on different threads.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "zox/image.h"
#include "zox/image_limits.h"
#include "zox/types.h"

namespace zox::breldma_app {

// A linear format and the compressed format that it is converted to and from.
class FmtDesc {
 public:
  constexpr FmtDesc() = default;
  constexpr FmtDesc(image_fmt_t linear, image_fmt_t brel) : linear_(Narrow(linear)), brel_(Narrow(brel)) {}

  constexpr image_fmt_t linear() const { return static_cast<image_fmt_t>(linear_); }
  constexpr image_fmt_t brel() const { return static_cast<image_fmt_t>(brel_); }
  constexpr bool operator==(FmtDesc other) const { return linear_ == other.linear_ && brel_ == other.brel_; }

 private:
  // An unknown format stays unknown.
  static constexpr uint8_t Narrow(image_fmt_t fmt) { return fmt < UINT8_MAX ? static_cast<uint8_t>(fmt) : UINT8_MAX; }

  uint8_t linear_ = IMAGE_FMT_NULL;
  uint8_t brel_ = IMAGE_FMT_NULL;
};

struct UsecaseParams {
  FmtDesc fmt;
  uint32_t width = 0;
  uint32_t height = 0;
  // Sizes need only be even; the linear image's stride and scanlines must be whole tiles instead.
  bool relaxed_dims = false;
};

struct BufDesc {
  uintptr_t address = 0;
  uint32_t size = 0;
};

struct BufProp {
  uint32_t size = 0;
  uint32_t alignment = 0;
};

// Which frames are flushed from the data cache before the transfer.
struct ProcOpts {
  bool clean_src = false;
  bool clean_dst = false;
};

struct PaddingParams {
  uint32_t height_alignment = 0;  // a power of two, at most 16
  bool no_op_only = false;        // fail if rows would have to be added
};

struct VoteParams {
  uint32_t clock = 0;
  uint32_t bandwidth = 0;
};

struct Features {
  bool even_heights = false;  // relaxed heights need only be even
  bool cross_depth = false;   // NV12 pairs with the 10-bit compressed formats
  bool padding = false;       // Pad is offered
};

class BreldmaApp {
 public:
  static bool Supported();
  static Features GetFeatures();
  static bool FmtDescSupported(FmtDesc fmt);
  static std::pair<Status, ImageLimits> GetImageLimits(FmtDesc fmt, bool relaxed_dims);
  static BufProp GetScratchBufProp();

  BreldmaApp();
  ~BreldmaApp();  // ends an open or sleeping session

  Status Init();

  // Opens an engine session of this object's own. An earlier use case is closed once the new one is found valid.
  Status OpenUsecase(const UsecaseParams& usecase, const BufDesc& scratch);
  // Takes a seat in the process-wide session, whose users must all state the same `worst` case.
  Status OpenUsecaseShared(const UsecaseParams& worst, const UsecaseParams& requested, const BufDesc& scratch);
  Status CloseUsecase();

  Status Encode(const image_t& linear, image_t& brel, const ProcOpts& opts);
  Status Decode(const image_t& brel, image_t& linear, const ProcOpts& opts);
  // Decodes when `src` is compressed, else encodes.
  Status Transcode(const image_t& src, image_t& dst, const ProcOpts& opts);
  // Repeats the last rows of a whole compressed frame up to a multiple of the alignment.
  Status Pad(image_t& brel, const PaddingParams& padding, const ProcOpts& opts);

  // On the shared session the largest of all votes takes effect with the next transfer of any user.
  // A vote does not outlast sleep.
  Status Vote(const VoteParams& vote);
  Status EnterSleep();
  Status ExitSleep();

 private:
  struct Impl;

  bool IsOpen() const;
  Status OpenUsecaseImpl(const UsecaseParams& worst, const UsecaseParams& requested, const BufDesc& scratch,
                         bool shared);

  std::unique_ptr<Impl> impl_;  // null until Init has succeeded
};

}  // namespace zox::breldma_app
