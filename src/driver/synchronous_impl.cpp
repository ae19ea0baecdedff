/*
 * Ties the engine modules, the vote manager, the driver data and the chosen pipeline together and
 * decides in which order they are set up and taken down. Scratch is sized and placed for a worst
 * case; opening a use case then configures the same driver data for the actual one, opens the
 * modules, creates the pipeline and sets the vote. Process checks the frames, updates the vote,
 * adjusts the dynamic controls and leaves the rest to the pipeline. Three flags guard the order of
 * calls: scratch_set_ for opening, usecase_active_ for processing and for changing scratch, and
 * asleep_ for processing and for renewing the vote.
 */
#include "driver/synchronous_impl.h"

#include "driver/buffers.h"
#include "driver/config/config.h"
#include "driver/pipelines/parallel/pipeline_parallel.h"
#include "driver/pipelines/pipeline_sequential.h"
#include "driver/register_bufs.h"
#include "driver/timing.h"
#include "zox/os/log.h"
#include "zox/os/no_throw.h"
#include "zox/types.h"

namespace zod::driver::synchronous::impl {
namespace {

// Scratch buffer 0 is the arena; the separate buffers of the driver data follow.
constexpr int kNumArenaBufs = 1;

// Scratch does not depend on the vote.
constexpr vote::VoteConfig kScratchSizingVote;

// A plain function for each pipeline type, so that the table below can hold its address. A
// pipeline whose Init fails is destroyed here and comes back as null, which OpenUsecaseImpl
// reports.
template <typename Pipeline>
std::unique_ptr<PipelineIntf> MakePipeline() {
  auto pipeline = std::make_unique<Pipeline>();
  if (pipeline->Init() != ZOX_OK) return nullptr;
  return pipeline;
}

// All that depends on the pipeline mode. The descriptor function is static in each pipeline
// because scratch is sized before a pipeline exists.
struct PipelineKind {
  uint32_t mode;
  const char* name;
  decltype(&PipelineSequential::GetDriverDataDesc) get_driver_data_desc;
  std::unique_ptr<PipelineIntf> (*make)();
};

constexpr PipelineKind kPipelineKinds[] = {
    {ZOD_PIPELINE_SEQUENTIAL, "sequential", PipelineSequential::GetDriverDataDesc, MakePipeline<PipelineSequential>},
    {ZOD_PIPELINE_PARALLEL, "parallel", PipelineParallel::GetDriverDataDesc, MakePipeline<PipelineParallel>},
};

// Searches by value because the modes are not contiguous: 0 and 2 are found, 1 gives null. The
// reporter is the name of the calling function, so the log shows who asked.
const PipelineKind* FindPipelineKind(uint32_t mode, const char* reporter) {
  for (const PipelineKind& kind : kPipelineKinds) {
    if (kind.mode == mode) return &kind;
  }
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Unsupported pipeline mode %lu\n", reporter, mode);
  return nullptr;
}

std::unique_ptr<PipelineIntf> CreatePipeline(const zod_driver_usecase_params_t& usecase) {
  const PipelineKind* kind = FindPipelineKind(usecase.pipeline_mode, __func__);
  return kind != nullptr ? kind->make() : nullptr;
}

// Works in two steps: the base descriptor follows from the use case, and the pipeline then scales
// its batches to what it keeps in flight. The scratch operations ask for the flexible form and
// OpenUsecaseImpl for the exact one. GetNumScratchReq, GetScratchReq and SetScratch must get the
// same worst case, or the buffers that the host brings will not match the descriptor computed
// here.
int GetDataDesc(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase, bool flexible,
                DriverData::Desc& out) {
  const auto [base_status, base] =
      flexible ? GetDriverDataDescFlexible(params, usecase) : GetDriverDataDesc(params, usecase);
  if (base_status != ZOX_OK) return ZOX_FAIL(base_status, "%s: Failed to get base driver data descriptor\n");

  const PipelineKind* kind = FindPipelineKind(usecase.pipeline_mode, __func__);
  if (kind == nullptr) return ZOX_FAILED;
  if (const int status = kind->get_driver_data_desc(params, usecase, base, flexible, out)) {
    return ZOX_FAIL(status, "%s: Failed to get %s pipeline driver data descriptor\n", kind->name);
  }
  return ZOX_OK;
}

// Nothing that an earlier use case or the host left in the scratch may show in an output.
void ClearData(DriverData& data) {
  for (ImageBatch* batch : {&data.in_copy_image, &data.in_downshift_image, &data.in_linear_image,
                            &data.in_upscaled_image, &data.out_linear_image}) {
    FillImageBatchMem(*batch, 0);
  }
  // A stream of one frame ends before any McConfig has been copied here.
  for (int i = 0; i < data.mc_config.size(); ++i) *data.mc_config.Get(i)->record = {};
}

// Compares only the descriptor, not the planes or their memory. Null is a failure here, so callers
// for which a frame is optional test for null first.
int CheckFrame(const image_t* frame, image_fmt_t fmt, uint32_t width, uint32_t height) {
  if (frame == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received null frame\n");
  const image_fmt_desc_t& desc = frame->fmt_desc;
  if (desc.fmt != fmt) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Frame format %d does not match expected frame format %d\n", desc.fmt, fmt);
  }
  if (desc.width != width || desc.height != height) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Frame resolution %dx%d does not match expected frame resolution %dx%d\n",
                    desc.width, desc.height, width, height);
  }
  return ZOX_OK;
}

// Checks the upper bounds only: 4 outputs pass and 5 fail. OutParams has room for no more than
// kMaxOutputs frames, so a larger requirement could never be met.
int ValidateInOutReq(const InOutReq& req) {
  if (req.num_in > kMaxInputs) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid input requirement %d greater than the maximum allowed %d\n", req.num_in,
                    kMaxInputs);
  }
  if (req.num_out > kMaxOutputs) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid output requirement %d greater than the maximum allowed %d\n", req.num_out,
                    kMaxOutputs);
  }
  return ZOX_OK;
}

}  // namespace

int Impl::Init(const zod_driver_params_t& params) {
  const auto [config_status, config] = GetDriverModulesConfig(params);
  if (config_status != ZOX_OK) return ZOX_FAIL(config_status, "%s: Failed to get driver modules configuration\n");
  if (const int status = modules_.Init(config)) return ZOX_FAIL(status, "%s: Failed to initialize driver modules\n");
  vote_mgr_ = std::make_unique<VoteMgr>();
  if (const int status = vote_mgr_->Init()) return ZOX_FAIL(status, "%s: Failed to initialize vote manager\n");
  // Stored last, so params_ is set only once the modules and the vote manager are ready. After a
  // failure the owner discards the whole Impl, which is why nothing is undone here.
  params_ = params;
  return ZOX_OK;
}

// ---- Scratch ----

int Impl::GetNumScratchReq(const zod_driver_usecase_params_t& worst_case, int& num) const {
  DriverData::Desc desc;
  if (const int status = GetDataDesc(params_, worst_case, /*flexible=*/true, desc)) {
    return ZOX_FAIL(status, "%s: Failed to get driver data descriptor\n");
  }
  // If the driver data asks for 12 separate buffers, the answer is 13, and the first of the 12 is
  // at index 1 of the host's array.
  num = kNumArenaBufs + DriverData::GetNumBufsReq(desc);
  return ZOX_OK;
}

// One arena requirement collects the needs of the driver data and then those of the modules.
// TakeScratch hands out the arena in the same order; keep the two in step, since alignment can
// make the total depend on the order.
int Impl::GetScratchReq(const zod_driver_usecase_params_t& worst_case, zod_buf_prop_t* props, int num_props) const {
  if (props == nullptr || num_props < kNumArenaBufs) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Received invalid scratch requirements: scratch_reqs: %p, num_scratch: %d\n", props,
                    num_props);
  }
  ScratchReq arena_req;
  if (const int status = arena_req.Init(kArenaMinAlign)) {
    return ZOX_FAIL(status, "%s: Failed to initialize scratch_arena_req\n");
  }
  DriverData::Desc desc;
  if (const int status = GetDataDesc(params_, worst_case, /*flexible=*/true, desc)) {
    return ZOX_FAIL(status, "%s: Failed to get driver data descriptor\n");
  }
  if (const int status = DriverData::GetBufReqs(desc, &arena_req, props + kNumArenaBufs, num_props - kNumArenaBufs)) {
    return ZOX_FAIL(status, "%s: Failed to get driver data scratch requirements\n");
  }
  const auto [config_status, config] = GetDriverModulesUsecaseConfigFlexible(params_, worst_case, kScratchSizingVote);
  if (config_status != ZOX_OK) {
    return ZOX_FAIL(config_status, "%s: Failed to get driver modules usecase configuration\n");
  }
  if (const int status = modules_.GetScratchReq(config, arena_req)) {
    return ZOX_FAIL(status, "%s: Failed to get driver modules scratch requirements\n");
  }
  // The size of the arena is known only after both have added their share, so entry 0 is written
  // last. After a failure the later entries may already be filled in.
  props[0] = arena_req.get_prop();
  return ZOX_OK;
}

int Impl::SetScratch(const zod_driver_usecase_params_t& worst_case, const zod_buf_desc_t* bufs, int num_bufs) {
  if (usecase_active_) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to set scratch while the usecase is active\n");
  scratch_set_ = false;  // also if the old scratch comes back only in part
  // The old scratch goes before the new one is looked at, so even a call with invalid buffers ends
  // with none.
  if (const int status = UnsetScratch()) return status;
  // TakeScratch allocates and so can throw; NoThrow keeps that from skipping the cleanup below.
  if (const int status = zox::NoThrow(__func__, ZOX_FAILED, [&] { return TakeScratch(worst_case, bufs, num_bufs); })) {
    UnsetScratch();  // the host may free what it has offered
    return status;
  }
  scratch_set_ = true;
  return ZOX_OK;
}

// Places the driver data in the arena first, then the modules in what is left, and registers the
// buffers last, when both sides exist. A failure returns with the work half done; SetScratch
// undoes it through UnsetScratch.
int Impl::TakeScratch(const zod_driver_usecase_params_t& worst_case, const zod_buf_desc_t* bufs, int num_bufs) {
  // Fills the first %s with "SetScratch", so that the messages carry the name of the operation
  // that the host called.
  const auto fail = [](int status, const char* format, auto... values) {
    ZOX_LOG(ZOX_LOG_ERROR, format, "SetScratch", values...);
    return status;
  };
  if (bufs == nullptr || num_bufs < kNumArenaBufs) {
    return fail(ZOX_FAILED, "%s: Received invalid scratch buffers: scratch_bufs: %p, num_scratch: %d\n", bufs,
                num_bufs);
  }
  ScratchArena arena;
  // The arena starts at the bare address and an offset would be ignored, so any offset other than
  // 0 is refused.
  if (bufs[0].offset != 0) return fail(ZOX_FAILED, "%s: The scratch arena must not have an offset\n");
  if (const int status = arena.Init(reinterpret_cast<void*>(bufs[0].address), bufs[0].size, kArenaMinAlign)) {
    return fail(status, "%s: Failed to initialize scratch arena\n");
  }
  DriverData::Desc desc;
  if (const int status = GetDataDesc(params_, worst_case, /*flexible=*/true, desc)) {
    return fail(status, "%s: Failed to get driver data descriptor\n");
  }
  driver_data_ = std::make_unique<DriverData>();
  if (const int status = driver_data_->Init(desc, &arena, bufs + kNumArenaBufs, num_bufs - kNumArenaBufs)) {
    return fail(status, "%s: Failed to initialize driver data\n");
  }
  const auto [config_status, config] = GetDriverModulesUsecaseConfigFlexible(params_, worst_case, kScratchSizingVote);
  if (config_status != ZOX_OK) return fail(config_status, "%s: Failed to get driver modules usecase configuration\n");
  if (const int status = modules_.SetScratch(config, arena)) {
    return fail(status, "%s: Failed to set driver modules scratch\n");
  }
  if (const int status = RegisterDataBufs(*driver_data_, modules_)) {
    return fail(status, "%s: Failed to register driver data buffers to modules\n");
  }
  return ZOX_OK;
}

// The order matters: the engines forget the buffers before the modules give up their scratch and
// the driver data is destroyed. If either of the first two steps fails, the driver data stays,
// since an engine may still know its buffers. It does not require that scratch is set, because
// SetScratch calls it before the first scratch too.
int Impl::UnsetScratch() {
  if (usecase_active_) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to unset scratch while the usecase is active\n");
  if (const int status = DeRegisterDataBufs(modules_)) {
    return ZOX_FAIL(status, "%s: Failed to deregister data buffers from modules\n");
  }
  if (const int status = modules_.UnsetScratch()) {
    return ZOX_FAIL(status, "%s: Failed to unset modules scratch buffers\n");
  }
  driver_data_.reset();
  scratch_set_ = false;
  return ZOX_OK;
}

// ---- The use case ----

int Impl::OpenUsecase(const zod_driver_usecase_params_t& usecase) {
  if (!scratch_set_) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to open the usecase, scratch is unset\n");
  const int status = zox::NoThrow(__func__, ZOX_FAILED, [&] { return OpenUsecaseImpl(usecase); });
  // OpenUsecaseImpl returns from the middle on failure and undoes nothing itself, so whatever it
  // had opened is closed here.
  if (status != ZOX_OK) CloseUsecaseImpl();
  usecase_active_ = status == ZOX_OK;
  asleep_ = false;
  return status;
}

// Each step builds on those before it: the driver data is configured before the modules and the
// pipeline open, and the vote comes last because it is set on the opened modules. The use case and
// its configuration are stored only at the end, so CheckProcessErrors compares frames with a use
// case that did open.
int Impl::OpenUsecaseImpl(const zod_driver_usecase_params_t& usecase) {
  if (const int status = CheckFrameSize(usecase)) return status;

  vote::VoteConfig vote_config;
  if (const int status = vote_mgr_->GetVoteConfigForUsecase(params_, usecase, vote_config)) {
    return ZOX_FAIL(status, "%s: Failed to get vote config for the given usecase\n");
  }

  DriverData::Desc desc;
  // The exact descriptor of this use case, not the flexible one for which scratch was taken.
  if (const int status = GetDataDesc(params_, usecase, /*flexible=*/false, desc)) {
    return ZOX_FAIL(status, "%s: Failed to get driver data descriptor\n");
  }
  // Has to come before Config, so that a refused size does not touch the batches.
  if (const int status = CheckFrameSize(usecase, desc, *driver_data_)) return status;
  if (const int status = driver_data_->Config(desc)) return ZOX_FAIL(status, "%s: Failed to configure driver data\n");
  // Follows Config, so that it clears the batches as this use case has them.
  ClearData(*driver_data_);

  // Here the vote found above goes into the configuration; the scratch operations pass a default
  // one.
  const auto [config_status, config] = GetDriverModulesUsecaseConfig(params_, usecase, vote_config);
  if (config_status != ZOX_OK) {
    return ZOX_FAIL(config_status, "%s: Failed to get driver modules usecase configuration\n");
  }
  if (const int status = modules_.OpenUsecase(config)) return ZOX_FAIL(status, "%s: Failed to open modules usecase\n");

  pipeline_ = CreatePipeline(usecase);
  if (!pipeline_) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to create pipeline\n");
  if (const int status = pipeline_->OpenUsecase(params_, usecase, *driver_data_, modules_)) {
    return ZOX_FAIL(status, "%s: Failed to open pipeline usecase\n");
  }

  if (const int status = vote_mgr_->SetUsecaseVote(params_, usecase, config, modules_)) {
    return ZOX_FAIL(status, "%s: Failed to set usecase vote\n");
  }
  usecase_ = usecase;
  modules_usecase_ = config;
  return ZOX_OK;
}

int Impl::CloseUsecase() {
  // If the modules fail to close, the use case still counts as active: scratch stays locked and
  // the close can be tried again. The pipeline is already gone by then, which is why the frame
  // operations test pipeline_ as well as usecase_active_.
  if (const int status = CloseUsecaseImpl()) return status;
  usecase_active_ = false;
  return ZOX_OK;
}

// Takes things down in the reverse of the order in which they were opened. The pipeline goes
// before the modules because it borrows them. It also cleans up after a failed open, when there
// may be no pipeline yet.
int Impl::CloseUsecaseImpl() {
  vote_mgr_->UnsetUsecaseVote();
  // The status is ignored, so that a pipeline that fails to close does not keep the modules open.
  if (pipeline_) pipeline_->CloseUsecase();
  pipeline_.reset();
  if (const int status = modules_.CloseUsecase()) return ZOX_FAIL(status, "%s: Failed to close modules usecase\n");
  usecase_ = {};
  modules_usecase_ = {};
  return ZOX_OK;
}

// The pipeline forgets its frames even during sleep; only the vote waits. With no pipeline, that
// step is skipped.
int Impl::Reset() {
  if (pipeline_) {
    if (const int status = pipeline_->Reset()) return ZOX_FAIL(status, "%s: Failed to reset the pipeline\n");
  }
  if (asleep_) return ZOX_OK;  // the wake-up sets the vote
  if (const int status = RenewVote()) return ZOX_FAIL(status, "%s: Failed to reset the usecase vote\n");
  return ZOX_OK;
}

int Impl::EnterSleep() {
  vote_mgr_->UnsetUsecaseVote();
  if (const int status = modules_.EnterSleep()) return ZOX_FAIL(status, "%s: Failed to enter sleep mode for modules\n");
  // Set only once the modules are asleep; from then on Process refuses, and Reset leaves the vote
  // alone.
  asleep_ = true;
  return ZOX_OK;
}

int Impl::ExitSleep() {
  if (const int status = modules_.ExitSleep()) return ZOX_FAIL(status, "%s: Failed to exit sleep mode for modules\n");
  // Cleared before the vote is renewed, because the modules are awake whether or not that
  // succeeds. If RenewVote fails, a later Reset can try it again.
  asleep_ = false;
  if (const int status = RenewVote()) return ZOX_FAIL(status, "%s: Failed to set usecase vote\n");
  return ZOX_OK;
}

// ---- Frames ----

int Impl::GetInOutReqToSteadyState(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const {
  if (!usecase_active_) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to get in/out steady state requirement without an active usecase\n");
  }
  if (!pipeline_) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid pipeline\n");
  if (const int status = pipeline_->GetInOutReqToSteadyState(dyn, req)) return status;
  if (const int status = ValidateInOutReq(req)) return ZOX_FAIL(status, "%s: Failed to validate in/out requirement\n");
  return ZOX_OK;
}

int Impl::GetInOutReq(const zod_dynamic_ctrls_t& dyn, int num_in_avail, bool eos, InOutReq& req) const {
  if (!usecase_active_) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to get in/out requirement without an active usecase\n");
  if (!pipeline_) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid pipeline\n");
  // The end of the stream is itself counted as an input, so eos with 0 available is a
  // contradiction, while eos with 1 goes on to the pipeline.
  if (eos && num_in_avail <= 0) return ZOX_FAIL(ZOX_FAILED, "%s: num_in_avail must be positive when EOS is set\n");
  if (const int status = pipeline_->GetInOutReq(dyn, num_in_avail, eos, req)) return status;
  if (const int status = ValidateInOutReq(req)) return ZOX_FAIL(status, "%s: Failed to validate in/out requirement\n");
  return ZOX_OK;
}

int Impl::CheckProcessErrors(const InParams& in, const OutParams& out) const {
  // A null input is valid: the call then continues a set or ends the stream.
  if (in.in_frame != nullptr) {
    if (const int status = CheckFrame(in.in_frame, usecase_.in_fmt, usecase_.in_width, usecase_.in_height)) {
      return ZOX_FAIL(status, "%s: Invalid input frame\n");
    }
  }
  // The downscaled copy is looked at only if its option is in effect; otherwise a frame of any
  // format passes unchecked.
  if (in.ext_ds_frame != nullptr && ExternalDownscaleEnabled(params_, usecase_)) {
    if (const int status =
            CheckFrame(in.ext_ds_frame, usecase_.ext_ds_fmt, usecase_.ext_ds_width, usecase_.ext_ds_height)) {
      return ZOX_FAIL(status, "%s: Invalid external downscaled frame\n");
    }
  }
  for (int i = 0; i < out.num_out; ++i) {
    // Must come before the array is read, as out_frames has 4 elements. With num_out at 5, indices
    // 0 to 3 are checked and the call fails at 4, before out_frames[4] is touched. With num_out at
    // 0 the loop does not run.
    if (i == kMaxOutputs) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Provided number of outputs %d exceeds the maximum allowed %d\n", out.num_out,
                      kMaxOutputs);
    }
    if (const int status = CheckFrame(out.out_frames[i], usecase_.out_fmt, usecase_.out_width, usecase_.out_height)) {
      return ZOX_FAIL(status, "%s: Invalid output frame at index %d\n", i);
    }
  }
  return ZOX_OK;
}

int Impl::Process(const InParams& in, const OutParams& out, zod_driver_out_release_meta_t& release_meta) {
  if (!usecase_active_) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to process without an active usecase\n");
  const uint64_t start_us = LogTimeUs();
  if (!pipeline_) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid pipeline\n");
  // Comes before the vote and the pipeline, so a call with a wrong frame changes neither.
  if (const int status = CheckProcessErrors(in, out)) return ZOX_FAIL(status, "%s: Invalid process parameters\n");

  // Only a new input brings controls that may change the vote; calls that continue a set leave it
  // as it is.
  if (in.in_frame != nullptr) {
    if (const int status = vote_mgr_->UpdateUsecaseVote(in.dyn_ctrls)) {
      return ZOX_FAIL(status, "%s: Failed to update usecase vote\n");
    }
  }
  // The engines would refuse, and the parallel pipeline does not try an interval again.
  if (asleep_) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to process in sleep mode\n");
  // The caller's record is const, so the controls are changed in a copy. The copy is shallow:
  // frames and motion metadata are still the caller's.
  InParams voted = in;
  // Beyond the vote limit every output becomes a copy. This only switches the bypass on; one that
  // the host has set itself stays on below the limit.
  if (vote_mgr_->IsVoteLimitExceeded()) voted.dyn_ctrls.interp_bypass = 1;
  // Without FINT, the copies of the next input are made from its decoded frame.
  if (!params_.fint_supported) voted.dyn_ctrls.bypass_motion_en = 0;

  const int status = pipeline_->Process(voted, out, release_meta);
  // Logged even if the pipeline fails, but not for calls refused above.
  LogExecuteTimeFrom("Driver::Process", start_us);
  return status;
}

}  // namespace zod::driver::synchronous::impl
