/*
 * Runs a row of pixel pipes as one unit, dividing a single scratch buffer among them. The size
 * queries tell how much scratch to bring; Init must come before OpenUsecase, which closes what was
 * open and then opens the pipes in index order. Closing and sleeping go through one shared loop
 * that ends at the first failure.
 */
#include "zox/pixel_pipe/group.h"

#include <algorithm>
#include <new>

#include "zox/memory/scratch.h"
#include "zox/os/log.h"
#include "zox/pixel_pipe/engine.h"

namespace zox::pixel_pipe {
namespace {

constexpr uint32_t kMinScratchAlign = 1;

}  // namespace

BufProp ScratchOfPipes(const BufProp& one, int count) {
  ScratchReq req;
  req.Init(kMinScratchAlign);
  if (one.size != 0) {
    // Pieces are added one by one because alignment can leave gaps: two of 100 bytes aligned to 64
    // end at 228, not 200.
    for (int i = 0; i < count; ++i) req.Add(one.size, one.alignment);
  }
  return {req.size, req.max_align};
}

BufProp PixelPipeGroup::GetScratchBufProp(Engine engine, int count) {
  return ScratchOfPipes(PixelPipe::GetScratchBufProp(engine), count);
}

BufProp PixelPipeGroup::GetScratchBufProp(int count) {
  BufProp largest;
  for (const Engine engine : kAllEngines) {
    const BufProp one = PixelPipe::GetScratchBufProp(engine);
    // Size and alignment are maximized separately, so the result fits any engine: 100 bytes at 64
    // and 300 at 8 give 300 at 64.
    largest = {std::max(largest.size, one.size), std::max(largest.alignment, one.alignment)};
  }
  return ScratchOfPipes(largest, count);
}

Status PixelPipeGroup::Init(int count) {
  if (count < 0) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid number of pixel pipes %d\n", count);
  std::unique_ptr<PixelPipe[]> pipes(new (std::nothrow) PixelPipe[count]);
  if (pipes == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate %d pixel pipes\n", count);
  // The old pipes are destroyed only now, once the new array exists. A count of 0 is valid and
  // makes every later loop empty.
  pipes_ = std::move(pipes);
  count_ = count;
  return ForEachPipe(&PixelPipe::Init, __func__, "%s: Failed to initialize pixel pipe %d\n");
}

Status PixelPipeGroup::OpenUsecase(const UsecaseParams& params, const BufDesc& scratch) {
  return OpenUsecase([&params](int) { return std::pair(ZOX_OK, params); }, scratch);
}

Status PixelPipeGroup::OpenUsecase(const ParamsOfPipe& params_of_pipe, const BufDesc& scratch) {
  if (!params_of_pipe) return ZOX_FAIL(ZOX_FAILED, "%s: Received an empty parameter function\n");
  if (const Status status = CloseUsecase()) return ZOX_FAIL(status, "%s: Failed to close usecase\n");
  const Status status = OpenUsecaseImpl(params_of_pipe, scratch);
  // If pipe 2 of 4 fails, pipes 0 and 1 are already open and get closed here. The status of the
  // closing is dropped so that the caller sees the original cause.
  if (status != ZOX_OK) CloseUsecase();
  return status;
}

Status PixelPipeGroup::OpenUsecaseImpl(const ParamsOfPipe& params_of_pipe, const BufDesc& scratch) {
  ScratchArena arena;
  if (const Status status = arena.Init(reinterpret_cast<void*>(scratch.address), scratch.size, kMinScratchAlign)) {
    return ZOX_FAIL(status, "%s: Failed to initialize scratch arena\n");
  }
  for (int i = 0; i < count_; ++i) {
    const auto [params_status, params] = params_of_pipe(i);
    if (params_status != ZOX_OK) {
      return ZOX_FAIL(params_status, "%s: Failed to get usecase parameters for pixel pipe %d\n", i);
    }
    const BufProp need = PixelPipe::GetScratchBufProp(params.engine);
    void* piece = nullptr;
    // An engine that needs no scratch takes nothing from the arena and gets a null address with
    // size 0.
    if (need.size != 0 && arena.Alloc(need.size, need.alignment, &piece) != ZOX_OK) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate scratch for pixel pipe %d, scratch buffer too small\n", i);
    }
    if (const Status status = pipes_[i].OpenUsecase(params, {reinterpret_cast<uintptr_t>(piece), need.size})) {
      return ZOX_FAIL(status, "%s: Failed to open usecase for pixel pipe %d\n", i);
    }
  }
  return ZOX_OK;
}

Status PixelPipeGroup::CloseUsecase() {
  return ForEachPipe(&PixelPipe::CloseUsecase, __func__, "%s: Failed to close usecase for pixel pipe %d\n");
}

Status PixelPipeGroup::EnterSleep() {
  return ForEachPipe(&PixelPipe::EnterSleep, __func__, "%s: Failed to enter sleep for pixel pipe %d\n");
}

Status PixelPipeGroup::ExitSleep() {
  return ForEachPipe(&PixelPipe::ExitSleep, __func__, "%s: Failed to exit sleep for pixel pipe %d\n");
}

// Pipes after the failing one are not called. `failure` must take the caller's name and then the
// pipe index.
Status PixelPipeGroup::ForEachPipe(Status (PixelPipe::*operation)(), const char* caller, const char* failure) {
  for (int i = 0; i < count_; ++i) {
    if (const Status status = (pipes_[i].*operation)()) {
      ZOX_LOG(ZOX_LOG_ERROR, failure, caller, i);
      return status;
    }
  }
  return ZOX_OK;
}

}  // namespace zox::pixel_pipe
