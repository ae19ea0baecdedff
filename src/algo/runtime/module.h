// What the algorithm's four modules have in common: the way from their exported functions to the object behind the
// handle, the choice of a driver, and the limits that they share. A module <m> has
//
//   zod_algo_<m>_t       its handle: a pointer to a zod::algo::<m>::impl::<M>Impl, which has a Config and a Process
//   zod_algo_<m>_init, _get_scratch_req, _get_vtcm_req, _config, _process, _destroy
#pragma once

#include <cstdint>
#include <new>

#include "algo/core/scratch.h"
#include "algo/runtime/zod_workers.h"
#include "zod_algo_desc.h"
#include "zod_vtcm.h"

namespace zod::algo::modules {

// ---- Behind the exported functions ----

// Returns ZOX_FAILED, with a null handle and no message, when there is no memory.
template <class Impl>
int32_t Create(Impl** handle) {
  if (handle == nullptr) return ZOX_NULL_ARG;
  *handle = new (std::nothrow) Impl;
  return *handle != nullptr ? ZOX_OK : ZOX_FAILED;
}

// Calls `method` on the handle's object with what the arguments point to; ZOX_NULL_ARG when any of that is missing.
template <class Impl, class Method, class... Args>
int32_t Call(Impl** handle, Method method, const Args*... args) {
  if (handle == nullptr || *handle == nullptr || (... || (args == nullptr))) return ZOX_NULL_ARG;
  return ((*handle)->*method)(*args...);
}

// The caller's handle keeps its value.
template <class Impl>
void Destroy(Impl** handle) {
  if (handle != nullptr) delete *handle;
}

// ---- Configuring ----

// Checks `scratch` against `req`, starts `arena` over it and carves the first piece, for the module's context. The
// scratch is not written. A failure is logged in the name of Config.
template <class Ctx>
int32_t CarveContext(const zod_buf_prop_t& req, const zod_buf_desc_t& scratch, zod::utils::ScratchArena& arena,
                     Ctx** ctx) {
  if (!zod::utils::IsScratchValid(req, scratch)) {
    return ZOX_FAIL_AS("Config", ZOX_FAILED, "%s: Received invalid scratch\n");
  }
  if (const int32_t status =
          arena.Init(reinterpret_cast<void*>(scratch.address), scratch.size, zod::utils::kAlgoScratchAlign)) {
    return ZOX_FAIL_AS("Config", status, "%s: Unable to initialize scratch arena\n");
  }
  if (arena.Alloc(sizeof(Ctx), alignof(Ctx), ctx) != ZOX_OK) {
    return ZOX_FAIL_AS("Config", ZOX_FAILED, "%s: Failed to allocate algo context\n");
  }
  return ZOX_OK;
}

// ---- The three ways in which a call runs ----

// The messages have a %s for the reporting step, `too_few_threads` also a %d for the number of workers.
template <class Ctx>
struct Drivers {
  int32_t (*reference)(Ctx*);
  const char* reference_failed;
  int32_t (*sequential)(Ctx*);
  const char* sequential_failed;
  int32_t (*parallel)(zod::utils::ZodWorkers<Ctx>&);
  const char* parallel_failed;
  const char* too_few_threads;

  // The reference, and a single worker, run on the calling thread.
  int32_t Run(Ctx* ctx, bool use_ref, int num_workers, zod_thread_group_t& threads) const {
    const auto report = [=](int32_t status, const char* message) {
      if (status != ZOX_OK) ZOX_LOG(ZOX_LOG_ERROR, message, "Process", num_workers);
      return status;
    };
    if (use_ref) return report(reference(ctx), reference_failed);
    if (num_workers == 1) return report(sequential(ctx), sequential_failed);

    zod::utils::ZodWorkers<Ctx> workers;
    if (const int32_t status = workers.Init(ctx, threads, num_workers)) return report(status, too_few_threads);
    return report(parallel(workers), parallel_failed);
  }
};

// ---- Of the modules that take frames ----

constexpr int32_t kMinWidth = 256;
constexpr int32_t kMinHeight = 128;

// At least that size, the height a multiple of 8.
bool IsSupportedSize(const FrameBufDim& dim);
// The field of mv_t_ that has an element for each of the frame's 8x8 blocks.
zod_algo_mv_desc_t GridOf(const FrameBufDim& dim);

// ---- Of the two modules that work on vectors ----

// 3 counts as 2; 0 and more than 6 as 6.
int WorkerCount(int32_t num_threads);
// As much fast memory as there is, up to 4 MiB; nothing for a null argument.
void GetVtcmReq(zod_vtcm_params* out, const void* usecase, const zod_vtcm_info* available);
// Whether at least 256 KiB of it are held.
bool HoldsEnoughVtcm(const zod_vtcm_ctx* vtcm);

}  // namespace zod::algo::modules
