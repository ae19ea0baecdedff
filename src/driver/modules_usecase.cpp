// DriverModules: open, close, sleep and wake, as one table with a row for each module.
#include "driver/modules.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

using Usecase = ModulesUsecaseConfig;

// Copies the listed fields.
template <auto... fields>
void Record([[maybe_unused]] const Usecase& from, [[maybe_unused]] Usecase& to) {
  ((to.*fields = from.*fields), ...);
}

// These take the accessor of a module in DriverModules.
template <auto module>
bool Exists(const DriverModules& modules) {
  // For super resolution the accessor returns the address of the handle, so this tests whether the
  // owner exists, not the handle's value.
  return (modules.*module)() != nullptr;
}

// Follows the accessor without a null test. ApplyOpToModule calls `exists` first, and the three
// templates below depend on that too.
template <auto module>
int Close(DriverModules& modules) {
  return (modules.*module)()->CloseUsecase();
}

template <auto module>
int Release(DriverModules& modules) {
  (modules.*module)()->Release();
  // Release reports no status here, so the row always counts it as a success.
  return ZOX_OK;
}

template <auto module>
int Sleep(DriverModules& modules) {
  return (modules.*module)()->EnterSleep();
}

template <auto module>
int Wake(DriverModules& modules) {
  return (modules.*module)()->ExitSleep();
}

// Fills the places of a module without such a step. Closing the algorithm therefore only clears
// its part of `usecase_`.
int Nothing(DriverModules&) { return ZOX_OK; }

}  // namespace

struct DriverModules::ModuleOps {
  const char* name;
  // A pointer to member, so the same row can test the requested use case and the flag in
  // `usecase_` that says the module is open.
  bool Usecase::*enabled;
  void (*record)(const Usecase& from, Usecase& to);  // copies the module's other fields
  bool (*exists)(const DriverModules&);
  int (*open)(DriverModules&, const Usecase&);
  int (*close)(DriverModules&);
  int (*enter_sleep)(DriverModules&);
  int (*exit_sleep)(DriverModules&);
};

// The order of the rows is the order of every walk, closing included. A new module needs its row
// here and its flag in ModulesUsecaseConfig, and any other field of its own must be listed in
// Record, or usecase() will not show it.
const DriverModules::ModuleOps DriverModules::kModuleOps[] = {
    {
        kDownScalerName,
        &Usecase::downscaler_en,
        Record<&Usecase::downscaler_usecase>,
        Exists<&DriverModules::downscaler>,
        [](DriverModules& m, const Usecase& usecase) { return m.downscaler_->OpenUsecase(usecase.downscaler_usecase); },
        Close<&DriverModules::downscaler>,
        Sleep<&DriverModules::downscaler>,
        Wake<&DriverModules::downscaler>,
    },
    {
        kBreldmaAppName,
        &Usecase::breldma_en,
        Record<&Usecase::breldma_worst_usecase, &Usecase::breldma_usecase, &Usecase::breldma_shared>,
        Exists<&DriverModules::breldma_app>,
        [](DriverModules& m, const Usecase& usecase) {
          // The piece that SetScratch stored. If the use case given to SetScratch did not enable
          // this module, the descriptor is still zero, so that use case must enable whatever is
          // opened later. The same holds for the algorithm, Fint and Mvr.
          const zox::breldma_app::BufDesc scratch{m.breldma_app_scratch_.address, m.breldma_app_scratch_.size};
          if (!usecase.breldma_shared) return m.breldma_app_->OpenUsecase(usecase.breldma_usecase, scratch);
          ZOX_TRACE("%s: Enabling shared Breldma\n");
          return m.breldma_app_->OpenUsecaseShared(usecase.breldma_worst_usecase, usecase.breldma_usecase, scratch);
        },
        Close<&DriverModules::breldma_app>,
        Sleep<&DriverModules::breldma_app>,
        Wake<&DriverModules::breldma_app>,
    },
    {
        kOpticalFlowName,
        &Usecase::optical_flow_en,
        Record<&Usecase::optical_flow_usecase>,
        Exists<&DriverModules::optical_flow>,
        [](DriverModules& m, const Usecase& usecase) {
          // Takes no scratch, since AllocScratch has already run in SetScratch, with the
          // parameters of the use case given there.
          return m.optical_flow_->OpenUsecase(usecase.optical_flow_usecase);
        },
        Close<&DriverModules::optical_flow>,
        Sleep<&DriverModules::optical_flow>,
        Wake<&DriverModules::optical_flow>,
    },
    {
        kAlgoTopName,
        &Usecase::algo_top_en,
        Record<&Usecase::algo_top_usecase>,
        Exists<&DriverModules::algo_top>,
        [](DriverModules& m, const Usecase& usecase) {
          return zod_algo_top_config(m.algo_top(), &usecase.algo_top_usecase, &m.algo_top_scratch_);
        },
        Nothing,
        Nothing,
        Nothing,
    },
    {
        kFintName,
        &Usecase::fint_en,
        Record<>,
        Exists<&DriverModules::fint>,
        [](DriverModules& m, const Usecase&) { return m.fint_->Acquire(m.fint_scratch_); },
        Release<&DriverModules::fint>,
        Sleep<&DriverModules::fint>,
        Wake<&DriverModules::fint>,
    },
    {
        kSuperResName,
        &Usecase::super_res_en,
        Record<&Usecase::super_res_params>,
        Exists<&DriverModules::super_res>,
        [](DriverModules& m, const Usecase& usecase) {
          return super_res_open(*m.super_res(), &usecase.super_res_params);
        },
        [](DriverModules& m) { return super_res_close(*m.super_res()); },
        [](DriverModules& m) { return super_res_enter_lpm(*m.super_res()); },
        [](DriverModules& m) { return super_res_exit_lpm(*m.super_res()); },
    },
    {
        kMvrName,
        &Usecase::mvr_en,
        Record<>,
        Exists<&DriverModules::mvr>,
        [](DriverModules& m, const Usecase&) {
          return m.mvr_->Acquire({m.mvr_scratch_.address, m.mvr_scratch_.size});
        },
        Release<&DriverModules::mvr>,
        Sleep<&DriverModules::mvr>,
        Wake<&DriverModules::mvr>,
    },
};

// Checks that the module exists before `op` may touch it. `op` takes the modules alone, so that
// close, sleep and wake can be passed straight from the table.
template <typename Op>
int DriverModules::ApplyOpToModule(const ModuleOps& module, const char* op_name, Op op) {
  if (!module.exists(*this)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to %s for inactive module %s\n", op_name, module.name);
  }
  if (const int status = op(*this)) return ZOX_FAIL(status, "%s: Failed to %s for %s\n", op_name, module.name);
  return ZOX_OK;
}

// Scratch must be set first. The old use case is closed before the new one opens, and with nothing
// open that close finds no enabled row and succeeds.
int DriverModules::OpenUsecase(const ModulesUsecaseConfig& usecase) {
  if (!scratch_set_) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to open the usecase, scratch is unset\n");
  if (const int status = CloseUsecase()) return ZOX_FAIL(status, "%s: Failed to close the current usecase\n");
  if (const int status = OpenUsecaseImpl(usecase)) {
    // Rolls back just the modules that did open, because a flag is set only after its module's
    // success. If the third row fails, rows one and two are closed, as far as they were enabled,
    // and the third is not touched. The first error is the one returned.
    CloseUsecaseImpl();
    return status;
  }
  usecase_open_ = true;
  return ZOX_OK;
}

// After a failed close `usecase_open_` keeps its value, so UnsetScratch still refuses to take
// memory from modules that may be using it.
int DriverModules::CloseUsecase() {
  if (const int status = CloseUsecaseImpl()) return status;
  usecase_open_ = false;
  return ZOX_OK;
}

int DriverModules::OpenUsecaseImpl(const ModulesUsecaseConfig& usecase) {
  for (const ModuleOps& module : kModuleOps) {
    if (!(usecase.*module.enabled)) continue;
    // Binds the use case, giving `open` the one-argument form that ApplyOpToModule expects.
    const auto open = [&](DriverModules& modules) { return module.open(modules, usecase); };
    if (const int status = ApplyOpToModule(module, "open usecase", open)) return status;
    usecase_.*module.enabled = true;
    module.record(usecase, usecase_);
  }
  return ZOX_OK;
}

int DriverModules::CloseUsecaseImpl() {
  for (const ModuleOps& module : kModuleOps) {
    if (!(usecase_.*module.enabled)) continue;
    if (const int status = ApplyOpToModule(module, "close usecase", module.close)) return status;
    // Cleared module by module, so a repeated call after a failure passes over those already
    // closed and resumes at the one that failed.
    usecase_.*module.enabled = false;
    // Copying from a default configuration puts the module's fields back to their defaults, as
    // usecase() promises for whatever is not open.
    module.record(ModulesUsecaseConfig{}, usecase_);
  }
  return ZOX_OK;
}

// Nothing records which modules are asleep. After a failure the rows before it have entered sleep
// and the rows after it have not, and another call starts from the first open module again.
int DriverModules::EnterSleep() {
  for (const ModuleOps& module : kModuleOps) {
    if (!(usecase_.*module.enabled)) continue;
    if (const int status = ApplyOpToModule(module, "enter sleep", module.enter_sleep)) return status;
  }
  return ZOX_OK;
}

// Sleeping leaves `usecase_` alone, so this reaches the same modules as EnterSleep did, provided
// that no use case was opened or closed in between.
int DriverModules::ExitSleep() {
  for (const ModuleOps& module : kModuleOps) {
    if (!(usecase_.*module.enabled)) continue;
    if (const int status = ApplyOpToModule(module, "exit sleep", module.exit_sleep)) return status;
  }
  return ZOX_OK;
}

}  // namespace zod::driver::impl
