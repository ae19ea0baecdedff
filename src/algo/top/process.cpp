// One call of the top: posting it, and the way through the modules on the processing thread.
#include "algo/core/blk_info.h"
#include "algo/top/algo_top_impl.h"
#include "zox/os/log.h"

namespace zod::algo::top::impl {
namespace {

// All steps of a call report under this name.
constexpr char kProcessMain[] = "ProcessMain";

// Only `equiv` is required, because ProcessMain clears it before anything else. A null `frame` or
// `mv_interp_out` is legal: RunOutput then draws nothing, or falls back on a record of its own.
int32_t CheckProcParams(const zod_algo_top_out_params_t& out) { return out.equiv != nullptr ? ZOX_OK : ZOX_NULL_ARG; }

}  // namespace

int32_t AlgoTopImpl::ProcessAsync(const zod_algo_top_in_params_t& in, const zod_algo_top_out_params_t& out) {
  if (const int32_t status = CheckProcParams(out)) return ZOX_FAIL(status, "%s: Invalid process parameters\n");
  // Before the copies below, on which a posted call is still working.
  if (posted_) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to run ProcessMain on proc thread\n");

  // The copies are shallow. The frames, metadata and output records they point to have to stay
  // alive until Wait returns, since the processing thread works through these pointers.
  in_ = in;
  out_ = out;
  const auto run = [](void* arg) {
    auto* const self = static_cast<AlgoTopImpl*>(arg);
    self->status_ = self->ProcessMain();
  };
  const zox_thread_job_t job = {run, this};
  if (const int32_t status = zod_thread_group_execute(&proc_thread_, &job, 1, ZOX_THREAD_GROUP_NO_WAIT)) {
    return ZOX_FAIL(status, "%s: Failed to run ProcessMain on proc thread\n");
  }
  // Set only once the job is accepted, so a failed post leaves the object ready for another call.
  posted_ = true;
  return ZOX_OK;
}

// `status_` is written on the processing thread, so it is read only after the group has finished.
// An accepted ProcessAsync needs a Wait before the next one, or the next is refused.
int32_t AlgoTopImpl::Wait() {
  zod_thread_group_wait(&proc_thread_);
  posted_ = false;
  return status_;
}

int32_t AlgoTopImpl::ProcessMain() {
  *out_.equiv = {};
  // The outputs of a frame pair share the vectors that index 0 leaves in `data_`. If index 0
  // failed, indices 1 and 2 return that same status from `pair_status_` and do not interpolate
  // from stale vectors. A bypassed output is let through.
  const bool carries_pair = in_.interp_idx == 0;
  if (!carries_pair && !in_.interp_bypass && pair_status_ != ZOX_OK) return pair_status_;

  zod_vtcm_ctx* const vtcm = vtcm_ ? &*vtcm_ : nullptr;
  if (const int32_t status = zod_vtcm_acquire(vtcm, kVtcmTimeoutUs)) {
    // Index 0 has to record this failure itself, because RunModules, which otherwise sets
    // `pair_status_`, is not reached. A failure at a later index leaves it alone, so the pair's
    // vectors stay usable for the outputs that follow.
    if (carries_pair) pair_status_ = status;
    return ZOX_FAIL(status, "%s: Failed to acquire Vtcm\n");
  }
  const int32_t status = RunModules();
  zod_vtcm_release(vtcm);
  return status;
}

int32_t AlgoTopImpl::RunModules() {
  // An output that is not drawn repeats the previous frame, unless its time is that of the next one.
  const bool repeats_previous = in_.interp_bypass && in_.interp_pos != kPhaseNext;
  if (repeats_previous) ReportLeftEquivalent();
  if (in_.interp_idx == 0) {
    // A bypassed pair has no use for vectors, but post-processing still upscales it.
    pair_status_ = in_.interp_bypass ? ZOX_OK : RunParsers();
    if (pair_status_ == ZOX_OK) pair_status_ = RunMvPostProc();
    if (pair_status_ != ZOX_OK) return pair_status_;
  }
  // Comes after the pair's work, so that index 0 still gets its post-processing when it is
  // bypassed or when no frames are to be interpolated.
  if (repeats_previous || in_.mc_config_params.num_interp_frames == 0) return ZOX_OK;
  return RunOutput();
}

void AlgoTopImpl::ReportLeftEquivalent() {
  out_.equiv->left = 1;
  // The caller's record is filled in here because RunMvInterp, which otherwise writes it, is
  // skipped for a repeated frame.
  if (zod_algo_mv_interp_out_t* const motion = out_.mv_interp_out) {
    motion->left_equiv = 1;
    motion->right_equiv = 0;
    motion->interp_idx = in_.interp_idx;
  }
}

int32_t AlgoTopImpl::RunParsers() {
  if (usecase_.full_search_me) {
    ZOX_LOG(ZOX_LOG_LOW, "%s: Full Search ME enabled, MBI parsing disabled! \n", kProcessMain);
    return ZOX_OK;
  }
  if (const int32_t status = RunMbiParser(modules_.mbi_parser, in_.mbi_fwd, in_.mbi_bwd, data_.mv_bidir_set))
    return status;
  if (!HasLowResMbi()) {
    ZOX_LOG(ZOX_LOG_LOW, "%s: Bypassing mbi_low_res_parser, NULL mbi provided\n", kProcessMain);
    return ZOX_OK;
  }
  return RunMbiParser(modules_.mbi_low_res_parser, in_.mbi_low_res_fwd, in_.mbi_low_res_bwd,
                      data_.mv_low_res_bidir_set);
}

int32_t AlgoTopImpl::RunOutput() {
  zod_algo_mv_interp_out_t* const motion = out_.mv_interp_out != nullptr ? out_.mv_interp_out : &data_.mv_interp_out;
  if (const int32_t status = RunMvInterp(motion)) return status;

  *out_.equiv = {.left = motion->left_equiv != 0, .right = motion->right_equiv != 0};
  // With `left_equiv` set and `copy_left` 0 nothing is drawn, and the caller has to show the
  // previous frame in its place, as `equiv` tells it.
  if (motion->left_equiv && !in_.copy_left) {
    ZOX_LOG(ZOX_LOG_LOW, "%s: Left equivalent no copy\n", kProcessMain);
    return ZOX_OK;
  }
  if (motion->right_equiv && !in_.copy_right) {
    ZOX_LOG(ZOX_LOG_LOW, "%s: Right equivalent no copy\n", kProcessMain);
    return ZOX_OK;
  }
  return out_.frame != nullptr ? RunInterp(motion) : ZOX_OK;
}

template <class AnyModule, class ProcessFn, class In, class Out>
int32_t AlgoTopImpl::Run(AnyModule& module, ProcessFn process, const In& in, const Out& out) {
  ZOX_LOG(ZOX_LOG_LOW, "%s: Running %s module\n", kProcessMain, module.name);
  const zod_algo_resource_desc_t resources = {&workers_, &*vtcm_};
  const int32_t status = process(&module.handle, &resources, &in, &out);
  if (status != ZOX_OK) ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to run %s module\n", kProcessMain, module.name);
  return status;
}

int32_t AlgoTopImpl::RunMbiParser(ParserModule& parser, const zod_mbi_t* forward, const zod_mbi_t* backward,
                                  const zod_algo_mv_bidir_t& sets) {
  zod_algo_mbi_parser_in_params_t in = {
      .mc_config = in_.mc_config, .frame_num = in_.frame_num, .use_ref = usecase_.use_ref};
  zod_algo_mbi_parser_out_params_t out = {};
  int count = 0;
  const auto add = [&](const zod_mbi_t* mbi, const zod_algo_mv_t& set) {
    // Slot i of `in.mbi` belongs to slot i of `out.mv`. With both directions, backward takes slot
    // 0 and forward slot 1; with forward alone, forward takes slot 0.
    in.mbi[count] = mbi;
    out.mv[count++] = &set;
  };
  // An unknown direction adds nothing, which the parser refuses.
  const uint32_t direction = usecase_.mv_direction;
  if (direction == kMvDirectionBoth || direction == kMvDirectionBackward) add(backward, sets.backward);
  if (direction == kMvDirectionBoth || direction == kMvDirectionForward) add(forward, sets.forward);
  return Run(parser, zod_algo_mbi_parser_process, in, out);
}

int32_t AlgoTopImpl::RunMvPostProc() {
  // `super_res_only` follows the flag on which RunModules skips the parsers, when `data_` holds no
  // vectors of this pair. The low-resolution set is passed under the same test by which RunParsers
  // fills it, so an old one is not taken for new.
  const zod_algo_mv_post_proc_in_params_t in = {
      .in_ctrl = in_.mc_config_params,
      .super_res_only = in_.interp_bypass,
      .frame_prev = in_.frame_prev,
      .frame_next = in_.frame_next,
      .frame_prev_full_res = in_.frame_prev_full_res,
      .frame_next_full_res = in_.frame_next_full_res,
      .mv_in = &data_.mv_bidir_set,
      .mv_in_x2 = HasLowResMbi() ? &data_.mv_low_res_bidir_set : nullptr,
      .mc_config = in_.mc_config,
      .super_res = in_.super_res,
      .frame_seq_no = in_.frame_num,
      .use_ref = usecase_.use_ref,
      .hw_mvr = in_.mvr,
  };
  const zod_algo_mv_post_proc_out_params_t out = {&data_.mv_post_proc_out, out_.frame_prev_upscaled,
                                                  out_.frame_next_upscaled};
  return Run(modules_.mv_post_proc, zod_algo_mv_post_proc_process, in, out);
}

int32_t AlgoTopImpl::RunMvInterp(zod_algo_mv_interp_out_t* motion) {
  // At a later index `mv_post_proc_out` is still what index 0 left there; the index and position
  // are what tell the outputs of a pair apart.
  const zod_algo_mv_interp_in_params_t in = {
      .top_in = in_.mc_config_params,
      .mv_post_proc_out = &data_.mv_post_proc_out,
      .interp_idx = in_.interp_idx,
      .interp_pos = in_.interp_pos,
      .mc_config = in_.mc_config,
      .pass_word = in_.frame_num,
      .use_ref = usecase_.use_ref,
  };
  return Run(modules_.mv_interp, zod_algo_mv_interp_process, in, zod_algo_mv_interp_out_params_t{motion});
}

int32_t AlgoTopImpl::RunInterp(const zod_algo_mv_interp_out_t* motion) {
  const zod_algo_interp_in_params_t in = {
      .prev_img = in_.frame_prev,
      .next_img = in_.frame_next,
      .mv_interp_out = motion,
      .mc_config = in_.mc_config,
      .frame_num = in_.frame_num,
      .use_ref = usecase_.use_ref,
  };
  return Run(modules_.interp, zod_algo_interp_process, in, zod_algo_interp_out_params_t{out_.frame});
}

}  // namespace zod::algo::top::impl
