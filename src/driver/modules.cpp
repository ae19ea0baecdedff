// DriverModules: making the modules, and their scratch.
#include "driver/modules.h"

#include <new>

#include "driver/buffers.h"
#include "driver/register_bufs.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

// Creates a module in `slot` if it is wanted; after a failure the slot is as it was.
template <typename Module, typename... Args>
int InitModule(bool wanted, const char* name, std::unique_ptr<Module>& slot, const Args&... init_args) {
  // An unwanted module counts as success and leaves the slot null, so a later attempt to use it is
  // reported as an inactive module.
  if (!wanted) return ZOX_OK;
  std::unique_ptr<Module> module(new (std::nothrow) Module());
  if (!module) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate module %s\n", name);
  // When Init fails, the local pointer destroys the half-made module, so a module's destructor
  // must cope with that state. The two owners below do so through their `initialized` flags.
  if (module->Init(init_args...) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize module %s\n", name);
  slot = std::move(module);
  return ZOX_OK;
}

int FailInactive(const char* reporter, const char* name) {
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to get scratch for inactive module %s\n", reporter, name);
  return ZOX_FAILED;
}

}  // namespace

// The flag lets the destructor end only a session that super_res_init has really made.
int DriverModules::SuperResOwner::Init(bool secure) {
  const int status = super_res_init(&session, secure, nullptr);
  initialized = status == ZOX_OK;
  return status;
}

DriverModules::SuperResOwner::~SuperResOwner() {
  if (initialized && super_res_term(session) != ZOX_OK) {
    ZOX_LOG(ZOX_LOG_FATAL, "%s: Failed to terminate SuperRes\n", "~DriverModules");
  }
}

// The algorithm is given the address of `top`. Moving the unique_ptr into its slot leaves the
// owner itself where it is, so that address holds for the module's whole life.
int DriverModules::AlgoTopOwner::Init() {
  const int status = zod_algo_top_init(&top, top.stack_mem);
  top.initialized = status == ZOX_OK;
  return status;
}

DriverModules::AlgoTopOwner::~AlgoTopOwner() {
  if (top.initialized) zod_algo_top_destroy(&top);
}

DriverModules::~DriverModules() {
  // Each logs its own failure, and nothing more can be done about one here.
  CloseUsecase();
  // Runs while the downscaler and the optical flow still exist, because UnsetScratch destroys
  // both. CloseUsecase has to come before UnsetScratch, which refuses while a use case is open.
  DeRegisterDataBufs(*this);
  UnsetScratch();
}

// Stops at the first failure and keeps the modules made so far. `config_` is stored last, so a
// first Init that fails leaves it at its defaults, and SetScratch then creates neither the
// downscaler nor the optical flow.
int DriverModules::Init(const ModulesConfig& config) {
  if (const int status = InitModule(config.breldma_app, kBreldmaAppName, breldma_app_)) return status;
  if (const int status = InitModule(config.algo_top, kAlgoTopName, algo_top_)) return status;
  if (const int status = InitModule(config.fint, kFintName, fint_)) return status;
  if (const int status = InitModule(config.super_res, kSuperResName, super_res_, config.super_res_secure))
    return status;
  if (const int status = InitModule(config.mvr, kMvrName, mvr_)) return status;
  config_ = config;
  return ZOX_OK;
}

// The modules that take one piece each. Requirement and hand-over walk the same list, then super resolution, so the
// padding between the pieces is the same in both.
int DriverModules::GetScratchPieces(const ModulesUsecaseConfig& usecase, std::vector<ScratchPiece>& pieces) const {
  if (usecase.breldma_en) {
    const zox::breldma_app::BufProp prop = BreldmaApp::GetScratchBufProp();
    pieces.push_back({kBreldmaAppName, {prop.size, prop.alignment, 0}, &DriverModules::breldma_app_scratch_});
  }
  if (usecase.algo_top_en) {
    // The algorithm's requirement is asked of the instance, so it must exist already. The other
    // three pieces come from static calls and need no module.
    if (!algo_top_) return FailInactive("GetAlgoTopScratchReq", kAlgoTopName);
    zod_buf_prop_t prop;
    zod_algo_top_get_scratch_req(&prop, algo_top(), &usecase.algo_top_usecase);
    pieces.push_back({kAlgoTopName, prop, &DriverModules::algo_top_scratch_});
  }
  if (usecase.fint_en) pieces.push_back({kFintName, ZodFint::GetConfigBufProp(), &DriverModules::fint_scratch_});
  if (usecase.mvr_en) {
    const zod::hw::BufProp prop = Mvr::GetConfigBufProp();
    pieces.push_back({kMvrName, {prop.size, prop.align, 0}, &DriverModules::mvr_scratch_});
  }
  return ZOX_OK;
}

int DriverModules::GetSuperResScratchSizes(const char* reporter, std::vector<uint32_t>& sizes) const {
  if (!super_res_) return FailInactive(reporter, kSuperResName);
  // The count sizes the array that the second call fills, one entry for each buffer that the
  // session wants.
  const uint32_t count = super_res_get_num_scratch_req(super_res_->session);
  sizes.resize(count);
  if (super_res_get_scratch_req(super_res_->session, sizes.data(), count) == ZOX_OK) return ZOX_OK;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to get scratch requirements for SuperRes module\n", reporter);
  return ZOX_FAILED;
}

// Adds to `req` and hands nothing out. The optical flow is absent from the sum because SetScratch
// lets it allocate its own memory, outside the arena. A module enabled here but not in SetScratch,
// or the reverse, would make the two disagree on the size.
int DriverModules::GetScratchReq(const ModulesUsecaseConfig& usecase, zod::utils::ScratchReq& req) const {
  std::vector<ScratchPiece> pieces;
  if (const int status = GetScratchPieces(usecase, pieces)) return status;
  for (const ScratchPiece& piece : pieces) req.Add(piece.prop.size, piece.prop.alignment);

  if (usecase.super_res_en) {
    std::vector<uint32_t> sizes;
    if (const int status = GetSuperResScratchSizes("GetSuperResScratchReq", sizes)) return status;
    for (const uint32_t size : sizes) req.Add(size, kPageSize);
  }
  return ZOX_OK;
}

// Needs every use case closed, as UnsetScratch refuses otherwise. Once that call has succeeded,
// `scratch_set_` is false until the last step, so a failure in between keeps OpenUsecase from
// running. Pieces already handed over then stay recorded until the next UnsetScratch.
int DriverModules::SetScratch(const ModulesUsecaseConfig& usecase, zod::utils::ScratchArena& arena) {
  if (const int status = UnsetScratch()) return ZOX_FAIL(status, "%s: Failed to unset current scratch\n");

  // Made only if both the configuration and the use case ask for it. A downscaler that the use
  // case wants but the configuration forbids passes unnoticed here and fails in OpenUsecase, while
  // the optical flow is already refused below.
  if (const int status = InitModule(config_.downscaler && usecase.downscaler_en, kDownScalerName, downscaler_,
                                    config_.downscaler_session)) {
    return status;
  }
  if (const int status = InitModule(config_.optical_flow && usecase.optical_flow_en, kOpticalFlowName, optical_flow_,
                                    config_.optical_flow_session)) {
    return status;
  }

  std::vector<ScratchPiece> pieces;
  if (const int status = GetScratchPieces(usecase, pieces)) return status;
  for (const ScratchPiece& piece : pieces) {
    if (const int status = SetScratchForModule(piece, arena)) return status;
  }

  if (usecase.optical_flow_en) {
    if (!optical_flow_) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to set scratch for inactive module %s\n", kOpticalFlowName);
    }
    if (const int status = optical_flow_->AllocScratch(usecase.optical_flow_usecase)) {
      return ZOX_FAIL(status, "%s: Failed to allocate internal scratch for %s\n", kOpticalFlowName);
    }
  }
  if (usecase.super_res_en) {
    if (const int status = SetSuperResScratch(arena)) return status;
  }
  scratch_set_ = true;
  return ZOX_OK;
}

int DriverModules::SetScratchForModule(const ScratchPiece& piece, zod::utils::ScratchArena& arena) {
  // The arena yields an address and a size but no file descriptor, so a module that insists on one
  // cannot be served.
  if (piece.prop.needs_fd) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to set scratch for %s, fd scratch not supported\n", piece.name);
  }
  const std::optional<zod_buf_desc_t> carved = Carve(arena, piece.prop.size, piece.prop.alignment);
  if (!carved) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate scratch for %s\n", piece.name);
  // `buf` points to a member of this class. The descriptor waits there until the module is opened.
  this->*piece.buf = {/*fd=*/0, carved->address, carved->size, /*offset=*/0};
  return ZOX_OK;
}

int DriverModules::SetSuperResScratch(zod::utils::ScratchArena& arena) {
  std::vector<uint32_t> sizes;
  if (const int status = GetSuperResScratchSizes(__func__, sizes)) return status;

  const int count = static_cast<int>(sizes.size());
  std::vector<buf_desc_t> bufs(count);
  for (int i = 0; i < count; ++i) {
    const std::optional<zod_buf_desc_t> piece = Carve(arena, sizes[i], kPageSize);
    if (!piece) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate scratch for SuperRes module\n");
    if (ToBufDesc(*piece, bufs[i]) != ZOX_OK) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize buffer descriptor at idx: %d for SuperRes Module\n", i);
    }
  }
  if (super_res_set_scratch_from_buf_desc_arr(super_res_->session, bufs.data(), count) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to set scratch for SuperRes Module\n");
  }
  // UnsetSuperResScratch goes by this flag, so the session is asked to give back only what it has
  // accepted.
  super_res_scratch_set_ = true;
  return ZOX_OK;
}

// Does nothing harmful when no scratch is set, which SetScratch and the destructor rely on. The
// optical flow must free its memory before it is destroyed. If that fails, the function returns
// with both engines and all descriptors still in place, and the call can be repeated.
int DriverModules::UnsetScratch() {
  if (usecase_open_) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to unset scratch while usecase is open\n");
  if (optical_flow_) {
    if (const int status = optical_flow_->FreeScratch()) {
      return ZOX_FAIL(status, "%s: Failed to free internal scratch for %s\n", kOpticalFlowName);
    }
  }
  downscaler_.reset();
  optical_flow_.reset();
  if (const int status = UnsetSuperResScratch()) return status;
  breldma_app_scratch_ = algo_top_scratch_ = fint_scratch_ = mvr_scratch_ = {};
  scratch_set_ = false;
  return ZOX_OK;
}

int DriverModules::UnsetSuperResScratch() {
  // The flag is tested first, so a null `super_res_` is never followed. After a failure it stays
  // set, and the next call tries again.
  if (super_res_scratch_set_ && super_res_unset_scratch(super_res_->session) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to unset scratch for SuperRes module");
  }
  super_res_scratch_set_ = false;
  return ZOX_OK;
}

}  // namespace zod::driver::impl
