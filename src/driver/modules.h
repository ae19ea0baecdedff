// The processing modules of one driver, and the life cycle that they go through together:
//
//   Init                  creates the modules that ModulesConfig allows, except the vision engine's two
//     SetScratch          creates those two; gives every module of the worst use case its piece of the arena
//       OpenUsecase       opens the modules that ModulesUsecaseConfig enables
//       CloseUsecase
//     UnsetScratch
//
// Open, close, sleep and wake walk the modules in one and the same order, and stop at the first failure. Close, sleep
// and wake reach exactly the modules that are open.
#pragma once

#include <memory>
#include <vector>

#include "algo/core/scratch.h"
#include "engine/fint/zod_fint.h"
#include "engine/mvr/mvr_hw.h"
#include "engine/ocra/downscaler.h"
#include "engine/ocra/optical_flow.h"
#include "super_res.h"
#include "zod_algo_top.h"
#include "zox/brel/breldma_app.h"

namespace zod::driver::impl {

using zod::algo::top::AlgoTop;
using zod::downscaler_ocra::DownScaler;
using zod::fint::ZodFint;
using zod::hw::mvr::Mvr;
using zod::optical_flow_ocra::OpticalFlow;
using zox::breldma_app::BreldmaApp;

// The modules' names in messages.
constexpr const char* kDownScalerName = "DownScalerOcra";
constexpr const char* kBreldmaAppName = "BreldmaApp";
constexpr const char* kOpticalFlowName = "OpticalFlowOcra";
constexpr const char* kAlgoTopName = "AlgoTop";
constexpr const char* kFintName = "Fint";
constexpr const char* kSuperResName = "SuperRes";
constexpr const char* kMvrName = "Mvr";

// Which modules may exist.
struct ModulesConfig {
  zod::ocra::SessionParams downscaler_session;
  bool downscaler = false;
  bool breldma_app = false;
  zod::ocra::SessionParams optical_flow_session;
  bool optical_flow = false;
  bool super_res_secure = false;
  bool super_res = false;
  bool algo_top = false;
  bool fint = false;
  bool mvr = false;
};

// Which of them take part in a use case, and how.
struct ModulesUsecaseConfig {
  zod::ocra::downscaler_alpha::UsecaseParams downscaler_usecase;
  bool downscaler_en = false;
  zox::breldma_app::UsecaseParams breldma_worst_usecase;  // of the shared session
  zox::breldma_app::UsecaseParams breldma_usecase;
  bool breldma_shared = false;
  bool breldma_en = false;
  zod::optical_flow_ocra::UsecaseParams optical_flow_usecase;
  bool optical_flow_en = false;
  super_res_open_params_t super_res_params{};
  bool super_res_en = false;
  zod_algo_top_usecase_params_t algo_top_usecase{};
  bool algo_top_en = false;
  bool fint_en = false;
  bool mvr_en = false;
};

class DriverModules {
 public:
  DriverModules() = default;
  // Closes and takes back whatever is still in place, so that nothing lives on over the host's memory.
  ~DriverModules();

  int Init(const ModulesConfig& config);

  int GetScratchReq(const ModulesUsecaseConfig& usecase, zod::utils::ScratchReq& req) const;
  int SetScratch(const ModulesUsecaseConfig& usecase, zod::utils::ScratchArena& arena);
  int UnsetScratch();

  // Replaces any open use case; after a failure none is open.
  int OpenUsecase(const ModulesUsecaseConfig& usecase);
  int CloseUsecase();

  int EnterSleep();
  int ExitSleep();

  // Null where the module does not exist.
  DownScaler* downscaler() const { return downscaler_.get(); }
  BreldmaApp* breldma_app() const { return breldma_app_.get(); }
  OpticalFlow* optical_flow() const { return optical_flow_.get(); }
  super_res_ctx_impl** super_res() const { return super_res_ ? &super_res_->session : nullptr; }
  AlgoTop* algo_top() const { return algo_top_ ? &algo_top_->top : nullptr; }
  ZodFint* fint() const { return fint_.get(); }
  Mvr* mvr() const { return mvr_.get(); }

  // What is open; the other modules' parts are at their defaults.
  const ModulesUsecaseConfig& usecase() const { return usecase_; }

 private:
  // Owners for the two modules that are plain functions over a handle.
  struct SuperResOwner {
    ~SuperResOwner();
    int Init(bool secure);
    super_res_ctx_impl* session = nullptr;
    bool initialized = false;
  };
  struct AlgoTopOwner {
    ~AlgoTopOwner();
    int Init();
    AlgoTop top;
  };

  // What one module needs of the arena, and where its piece is kept.
  struct ScratchPiece {
    const char* name;
    zod_buf_prop_t prop;
    zod_buf_desc_t DriverModules::*buf;
  };

  // The use-case operations of each module, in modules_usecase.cpp.
  struct ModuleOps;
  static const ModuleOps kModuleOps[];

  int GetScratchPieces(const ModulesUsecaseConfig& usecase, std::vector<ScratchPiece>& pieces) const;
  int SetScratchForModule(const ScratchPiece& piece, zod::utils::ScratchArena& arena);
  int GetSuperResScratchSizes(const char* reporter, std::vector<uint32_t>& sizes) const;
  int SetSuperResScratch(zod::utils::ScratchArena& arena);
  int UnsetSuperResScratch();

  int OpenUsecaseImpl(const ModulesUsecaseConfig& usecase);
  int CloseUsecaseImpl();
  template <typename Op>
  int ApplyOpToModule(const ModuleOps& module, const char* op_name, Op op);

  ModulesConfig config_;
  ModulesUsecaseConfig usecase_;
  // Destroyed from the last to the first.
  std::unique_ptr<DownScaler> downscaler_;
  std::unique_ptr<BreldmaApp> breldma_app_;
  zod_buf_desc_t breldma_app_scratch_{};
  std::unique_ptr<OpticalFlow> optical_flow_;
  std::unique_ptr<SuperResOwner> super_res_;
  bool super_res_scratch_set_ = false;
  std::unique_ptr<AlgoTopOwner> algo_top_;
  zod_buf_desc_t algo_top_scratch_{};
  std::unique_ptr<ZodFint> fint_;
  zod_buf_desc_t fint_scratch_{};
  std::unique_ptr<Mvr> mvr_;
  zod_buf_desc_t mvr_scratch_{};
  bool scratch_set_ = false;
  bool usecase_open_ = false;
};

}  // namespace zod::driver::impl
