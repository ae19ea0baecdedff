// One session of the BREL DMA library, version 3: turns use cases and images into the library's records.
#pragma once

#include "zox/brel/breldma_app.h"

namespace zox::breldma_app {

class ImplV3p0 {
 public:
  ImplV3p0() = default;
  ~ImplV3p0();  // closes an open session
  ImplV3p0(const ImplV3p0&) = delete;
  ImplV3p0& operator=(const ImplV3p0&) = delete;

  Status Open(const UsecaseParams& usecase, const BufDesc& scratch);
  Status Close();  // a failure leaves the session open
  Status Encode(const UsecaseParams& usecase, const image_t& linear, image_t& brel);
  Status Decode(const UsecaseParams& usecase, const image_t& brel, image_t& linear);
  Status Pad(const UsecaseParams& usecase, image_t& brel, const PaddingParams& padding);
  Status Vote(const VoteParams& vote);
  bool IsOpen() const { return session_ != nullptr; }

 private:
  void* session_ = nullptr;
};

// What a session asks of the scratch buffer.
BufProp RequiredScratch();
Status RequiredLockedL2Size(const UsecaseParams& usecase, int32_t& bytes);

}  // namespace zox::breldma_app
