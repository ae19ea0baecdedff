// A number of pixel pipes, such as one for each worker thread, that share one scratch buffer and are opened, closed
// and put to sleep together. One thread drives the group; each pipe may then do its transfers on another.
#pragma once

#include <functional>
#include <memory>
#include <utility>

#include "zox/pixel_pipe/pixel_pipe.h"

namespace zox::pixel_pipe {

class ZOX_CLASS_API PixelPipeGroup {
 public:
  using ParamsOfPipe = std::function<std::pair<Status, UsecaseParams>(int index)>;

  static BufProp GetScratchBufProp(Engine engine, int count);
  // Enough for any engine.
  static BufProp GetScratchBufProp(int count);

  // Replaces the pipes by `count` new ones.
  Status Init(int count);

  // Earlier use cases are closed first. A failure leaves all pipes closed.
  Status OpenUsecase(const UsecaseParams& params, const BufDesc& scratch);
  Status OpenUsecase(const ParamsOfPipe& params_of_pipe, const BufDesc& scratch);

  // In the order of the pipes; the first failure leaves the rest as they are.
  Status CloseUsecase();
  Status EnterSleep();
  Status ExitSleep();

  int size() const { return count_; }
  PixelPipe& operator[](int index) { return pipes_[index]; }

 private:
  Status OpenUsecaseImpl(const ParamsOfPipe& params_of_pipe, const BufDesc& scratch);
  // `failure` is a message that takes the name of `caller` and the pipe's index.
  Status ForEachPipe(Status (PixelPipe::*operation)(), const char* caller, const char* failure);

  std::unique_ptr<PixelPipe[]> pipes_;  // an array is destroyed from its last element to its first
  int count_ = 0;
};

}  // namespace zox::pixel_pipe
