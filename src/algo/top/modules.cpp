#include "algo/top/modules.h"

#include "zox/os/log.h"

namespace zod::algo::top::impl {
namespace {

// Only post-processing needs its instance to size its scratch; this gives the other queries the same shape.
template <auto query, class Handle, class ModuleUsecase>
void WithoutHandle(zod_buf_prop_t* out, const Handle* /*handle*/, const ModuleUsecase* usecase) {
  query(out, usecase);
}

// Takes the modules in their order, until a step returns a failure.
template <class AllModules, class Step>
int32_t ForEach(AllModules& all, Step step) {
  int32_t status = step(all.mbi_parser);
  if (status == ZOX_OK) status = step(all.mbi_low_res_parser);
  if (status == ZOX_OK) status = step(all.mv_post_proc);
  if (status == ZOX_OK) status = step(all.mv_interp);
  if (status == ZOX_OK) status = step(all.interp);
  return status;
}

template <class AnyModule>
zod_buf_prop_t ScratchReqOf(const AnyModule& module, const Usecase& usecase) {
  const auto derived = module.derive_usecase(usecase);
  zod_buf_prop_t req{};
  module.get_scratch_req(&req, &module.handle, &derived);
  return req;
}

template <class AnyModule>
int32_t ConfigGenericModule(AnyModule& module, const Usecase& usecase, zod::utils::ScratchArena& arena) {
  const zod_buf_prop_t req = ScratchReqOf(module, usecase);
  uint8_t* piece = nullptr;
  if (arena.Alloc(req.size, req.alignment, &piece) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate module scratch for config\n");
  }
  const zod_buf_desc_t scratch = {.fd = -1, .address = reinterpret_cast<uintptr_t>(piece), .size = req.size};
  const auto derived = module.derive_usecase(usecase);
  return module.config(&module.handle, &derived, &scratch);
}

}  // namespace

// clang-format off
Modules::Modules()
    : mbi_parser{"mbi_parser", ParserUsecase,
                 zod_algo_mbi_parser_init, WithoutHandle<zod_algo_mbi_parser_get_scratch_req>,
                 zod_algo_mbi_parser_get_vtcm_req, zod_algo_mbi_parser_config, zod_algo_mbi_parser_destroy},
      mbi_low_res_parser{"mbi_low_res_parser", LowResParserUsecase,
                 zod_algo_mbi_parser_init, WithoutHandle<zod_algo_mbi_parser_get_scratch_req>,
                 zod_algo_mbi_parser_get_vtcm_req, zod_algo_mbi_parser_config, zod_algo_mbi_parser_destroy},
      mv_post_proc{"mv_post_proc", PostProcUsecase,
                 zod_algo_mv_post_proc_init, zod_algo_mv_post_proc_get_scratch_req,
                 zod_algo_mv_post_proc_get_vtcm_req, zod_algo_mv_post_proc_config, zod_algo_mv_post_proc_destroy},
      mv_interp{"mv_interp", MvInterpUsecase,
                 zod_algo_mv_interp_init, WithoutHandle<zod_algo_mv_interp_get_scratch_req>,
                 zod_algo_mv_interp_get_vtcm_req, zod_algo_mv_interp_config, zod_algo_mv_interp_destroy},
      interp{"interp", InterpUsecase,
                 zod_algo_interp_init, WithoutHandle<zod_algo_interp_get_scratch_req>,
                 zod_algo_interp_get_vtcm_req, zod_algo_interp_config, zod_algo_interp_destroy} {}
// clang-format on

int32_t Modules::Init() {
  return ForEach(*this, [](auto& module) {
    const int32_t status = module.init(&module.handle);
    module.initialized = status == ZOX_OK;
    if (status != ZOX_OK) ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to init %s module\n", "Init", module.name);
    return status;
  });
}

void Modules::AddScratchReq(const Usecase& usecase, zod::utils::ScratchReq& req) const {
  ForEach(*this, [&](const auto& module) {
    const zod_buf_prop_t own = ScratchReqOf(module, usecase);
    req.Add(own.size, own.alignment);
    return ZOX_OK;
  });
}

int32_t Modules::Config(const Usecase& usecase, zod::utils::ScratchArena& arena) {
  return ForEach(*this, [&](auto& module) {
    const int32_t status = ConfigGenericModule(module, usecase, arena);
    if (status != ZOX_OK) ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to configure %s module\n", "Config", module.name);
    return status;
  });
}

zod_vtcm_params Modules::VtcmReq(const Usecase& usecase, const zod_vtcm_info& available) const {
  zod_vtcm_params all{};
  ForEach(*this, [&](const auto& module) {
    const auto derived = module.derive_usecase(usecase);
    zod_vtcm_params own{};
    module.get_vtcm_req(&own, &derived, &available);
    zod_vtcm_combine_params(&all, &all, &own);
    return ZOX_OK;
  });
  all.timeout_valid = 1;
  all.timeout_us = kVtcmTimeoutUs;
  return all;
}

}  // namespace zod::algo::top::impl
