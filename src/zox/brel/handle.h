// What stands behind an open BreldmaApp: an engine session of its own, or a seat in the process-wide one.
// The application has checked every use case and image that it passes here.
#pragma once

#include <memory>

#include "zox/brel/breldma_app.h"

namespace zox::breldma_app {

class BreldmaHandle {
 public:
  virtual ~BreldmaHandle() = default;  // ends the session or leaves the seat

  virtual Status Open(const UsecaseParams& worst, const UsecaseParams& requested, const BufDesc& scratch) = 0;
  virtual Status Close() = 0;
  virtual Status Encode(const UsecaseParams& usecase, const image_t& linear, image_t& brel) = 0;
  virtual Status Decode(const UsecaseParams& usecase, const image_t& brel, image_t& linear) = 0;
  virtual Status Pad(const UsecaseParams& usecase, image_t& brel, const PaddingParams& padding) = 0;
  virtual Status Vote(const VoteParams& vote) = 0;
  virtual Status EnterSleep() = 0;
  virtual Status ExitSleep() = 0;
  virtual bool IsOpen() const = 0;  // opened and not asleep
};

// Null when memory is short.
std::unique_ptr<BreldmaHandle> MakeExclusiveHandle();
std::unique_ptr<BreldmaHandle> MakeSharedHandle();

}  // namespace zox::breldma_app
