// What stands behind the host's context pointer: the driver, and all that lasts from call to call.
//
// exports.cpp checks the context pointer and calls in here; service.cpp holds the life cycle,
// process.cpp the requirement query and the process call. Operations that return a `uint32_t` give
// the host's statuses, those that return an `int` the driver's.
//
// A stream is in one of three states:
//
// | State    | Told by              | Entered                                                              |
// |----------|----------------------|----------------------------------------------------------------------|
// | starting | is_reset_            | by open, a reset, the completion of a stream, or a failed first call |
// | running  | neither              | with the first outputs                                               |
// | draining | driver_.IsDraining() | when the host brings fewer inputs than needed, and outputs are left  |
#pragma once

#include <cstdint>
#include <optional>

#include "driver/synchronous.h"
#include "kolo_svc.h"
#include "service/host_frames.h"
#include "service/usecase_params.h"

struct ZodServiceContext {
 public:
  ZodServiceContext() = default;
  ~ZodServiceContext();

  int Init(bool secure);

  uint32_t GetNumScratchReq(zod::service::ParamList params) const;
  void GetScratchReq(zod::service::ParamList params, uint32_t* sizes, int32_t num_sizes);
  uint32_t SetScratch(zod::service::ParamList params, const HostScratchBuf* bufs, int32_t num_bufs);
  uint32_t UnsetScratch();

  uint32_t OpenUsecase(const HostPortDesc* in_port, const HostPortDesc* out_port, zod::service::ParamList params);
  uint32_t CloseUsecase();
  uint32_t Reset();
  uint32_t Lpm(bool enter);

  uint32_t GetInOutReq(const HostDynCtrls* dyn, bool max, HostBufReq* req) const;
  uint32_t Process(const HostDynCtrls* dyn, const HostFrameGroup* in_group, HostFrameGroup* out_group, HostBufReq* req);

  McConfigTuning& tuning() { return tuning_; }
  // The record that the last process call ran with.
  const McConfig& mc_config() const { return mc_config_; }

 private:
  using InOutReq = zod::driver::synchronous::InOutReq;
  using InParams = zod::driver::synchronous::InParams;
  using HostFrames = zod::service::HostFrames;

  struct ScratchPlan {
    zod_driver_usecase_params_t worst_case;
    int num_bufs;
  };

  // What a call with valid controls replaces.
  struct Controls {
    zod_dynamic_ctrls_t dyn{};
    McConfigParams mc_config_params{};
    std::optional<image_fmt_desc_t> ext_ds_fmt_desc;
  };

  // All that is decided about a process call before anything changes.
  struct Call {
    Controls controls;
    HostFrames frames;
    bool starts_stream = false;  // the host has brought more inputs than the running stream takes
  };

  struct ProcessResult {
    InOutReq next_req;
    bool input_copy_bypassed = false;
    bool last_of_set = false;
    uint32_t num_out_filled = 0;
  };

  // How far the driver's steps have come through the lists of a call.
  struct Cursor {
    int input = 0;
    int mbi_set = 0;
    int output = 0;
    bool at_end = false;  // of the stream
  };

  std::optional<ScratchPlan> PlanScratch(const char* reporter, zod::service::ParamList params) const;
  int ResetImpl();

  int GetStepReq(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const;
  int GetDriverInOutReq(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const;
  int PlanCall(const HostDynCtrls& dyn, const HostFrameGroup& in_group, HostFrameGroup& out_group, Call& call) const;
  int GetHostFrames(const HostDynCtrls& dyn, const HostFrameGroup& in_group, const HostFrameGroup& out_group,
                    const HostBufReq& call_req, Call& call) const;
  int GetExtDsFrames(const HostDynCtrls& dyn, const HostFrameGroup& in_group, const HostBufReq& call_req,
                     int num_inputs, Call& call) const;
  int ProcessLoop(Call& call, ProcessResult& result);
  int PreProcessImpl(Call& call) const;
  int ProcessImpl(Call& call, ProcessResult& result);
  int RunStep(Call& call, Cursor& cursor, zod_driver_out_release_meta_t& release);
  InParams TakeInput(const InOutReq& req, bool eos, Call& call, Cursor& cursor) const;
  void PostProcessImpl(const zod_dynamic_ctrls_t& dyn, ProcessResult& result) const;
  int WriteProcessResult(const ProcessResult& result, HostBufReq& req) const;

  bool initialized_ = false;
  bool is_reset_ = true;

  McConfigTuning tuning_{};
  McConfig mc_config_{};

  // Of the last open that succeeded.
  HostPortDesc out_port_{};
  image_fmt_desc_t in_fmt_desc_{};
  image_fmt_desc_t out_fmt_desc_{};
  zod_driver_usecase_params_t usecase_{};
  zod::service::HostUsecaseOptions host_opts_;

  Controls controls_;  // set by open, then by every process call that succeeds

  zod::driver::synchronous::ZodDriverSynchronous driver_;
};
