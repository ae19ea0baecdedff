// The five module instances, and what the top does to all of them in turn before any frame runs.
#pragma once

#include <cstdint>

#include "algo/core/scratch.h"
#include "algo/top/usecases.h"
#include "zod_vtcm.h"

namespace zod::algo::top::impl {

// One instance: the functions that drive it, and its handle, which it destroys.
template <class Handle, class ModuleUsecase>
struct Module {
  const char* name;
  ModuleUsecase (*derive_usecase)(const Usecase&);
  int32_t (*init)(Handle*);
  void (*get_scratch_req)(zod_buf_prop_t*, const Handle*, const ModuleUsecase*);
  void (*get_vtcm_req)(zod_vtcm_params*, const ModuleUsecase*, const zod_vtcm_info*);
  int32_t (*config)(Handle*, const ModuleUsecase*, const zod_buf_desc_t*);
  void (*destroy)(Handle*);
  Handle handle = nullptr;
  bool initialized = false;

  ~Module() {
    if (initialized) destroy(&handle);
  }
};

using ParserModule = Module<zod_algo_mbi_parser_t, zod_algo_mbi_parser_usecase_params_t>;

class Modules {
 public:
  Modules();
  Modules(const Modules&) = delete;
  Modules& operator=(const Modules&) = delete;

  int32_t Init();
  void AddScratchReq(const Usecase& usecase, zod::utils::ScratchReq& req) const;
  // Carves what AddScratchReq added.
  int32_t Config(const Usecase& usecase, zod::utils::ScratchArena& arena);
  // The one request that serves all modules.
  zod_vtcm_params VtcmReq(const Usecase& usecase, const zod_vtcm_info& available) const;

  ParserModule mbi_parser;
  ParserModule mbi_low_res_parser;
  Module<zod_algo_mv_post_proc_t, zod_algo_mv_post_proc_usecase_params_t> mv_post_proc;
  Module<zod_algo_mv_interp_t, zod_algo_mv_interp_usecase_params_t> mv_interp;
  Module<zod_algo_interp_t, zod_algo_interp_usecase_params_t> interp;
};

}  // namespace zod::algo::top::impl
