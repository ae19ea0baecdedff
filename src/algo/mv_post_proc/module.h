// The object behind a zod_algo_mv_post_proc_t: it checks what comes in, keeps the context in the caller's scratch, and
// chooses the form in which a pair runs (pair.h).
#pragma once

#include <cstdint>

#include "algo/core/scratch.h"
#include "algo/mv_post_proc/ctx.h"
#include "zod_algo_mv_post_proc.h"

namespace zod::algo::mv_post_proc::impl {

using Usecase = zod_algo_mv_post_proc_usecase_params_t;
using InParams = zod_algo_mv_post_proc_in_params_t;
using OutParams = zod_algo_mv_post_proc_out_params_t;

class MvPostProcImpl {
 public:
  MvPostProcImpl() = default;
  ~MvPostProcImpl();
  MvPostProcImpl(const MvPostProcImpl&) = delete;
  MvPostProcImpl& operator=(const MvPostProcImpl&) = delete;

  void Init();
  zod_buf_prop_t GetScratchReq() const;
  int32_t Config(const Usecase& usecase, const zod_buf_desc_t& scratch);
  int32_t Process(const zod_algo_resource_desc_t& resources, const InParams& in, const OutParams& out);

  // Null unless the module is configured.
  zod_mv_post_proc_ctx_t* ctx() const { return ctx_; }

 private:
  int32_t ConfigCtx(zod_mv_post_proc_ctx_t& c, const FrameBufDim& dim, zod::utils::ScratchArena& arena) const;
  int32_t PrepareCtx(const zod_algo_resource_desc_t& resources, const InParams& in, const OutParams& out);

  zod_mv_post_proc_ctx_t* ctx_ = nullptr;
  zod_scene_detect_ctx_t* scene_ = nullptr;
  Usecase usecase_ = {};  // of the last configuration that succeeded
  bool hw_mvr_supported_ = false;
};

}  // namespace zod::algo::mv_post_proc::impl
