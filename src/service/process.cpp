// The requirement query and the process call, which feeds the driver step by step until a batch of
// outputs has come or the stream is complete. The call decides first (PlanCall, PreProcessImpl), then runs, and stores
// its controls last: one that is refused changes nothing.
#include <algorithm>
#include <cstring>
#include <utility>

#include "service/controls.h"
#include "service/service.h"
#include "zox/os/log.h"

using namespace zod::service;
using zod::driver::synchronous::InOutReq;
using zod::driver::synchronous::OutParams;

namespace {

// A call that needs this many steps of the driver is taken to be stuck.
constexpr int kMaxSteps = 30;

void LogInOutReq(const char* label, const InOutReq& req) {
  ZOX_LOG(ZOX_LOG_HIGH, "%s InOutReq in:%d out:%d\n", label, req.num_in, req.num_out);
}

bool HasNullList(const HostBufRef* list, int32_t count) { return list == nullptr && count > 0; }

// Writes a requirement in the host's form, with the metadata that each input needs. The first
// input of a stream has no predecessor, and so no motion metadata.
int CheckMetaReqSizes(const zod_driver_usecase_params_t& usecase, const InOutReq& counts, bool first_without_mbi,
                      const zod_dynamic_ctrls_t& dyn, HostBufReq& req) {
  req.num_in = counts.num_in;
  req.num_out = counts.num_out;
  req.num_meta = static_cast<uint32_t>(counts.num_in);
  req.meta_stride = KOLO_NUM_META_KINDS;
  std::memset(req.meta, 0, sizeof req.meta);
  std::memset(req.reserved0, 0, sizeof req.reserved0);
  if (req.num_meta > sizeof req.meta / KOLO_NUM_META_KINDS) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Internal error: required metadata req array size exceeds available size\n");
  }

  for (uint32_t i = 0; i < req.num_meta; ++i) {
    const bool needs_mbi = usecase.ext_mbi_en && !dyn.interp_bypass && !(first_without_mbi && i == 0);
    const bool forward = needs_mbi && usecase.mv_dir != kMvDirectionBackward;
    const bool backward = needs_mbi && usecase.mv_dir != kMvDirectionForward;
    uint8_t* flags = &req.meta[i * KOLO_NUM_META_KINDS];
    flags[KOLO_META_FWD_MBI] = forward;
    flags[KOLO_META_BWD_MBI] = backward;
    flags[KOLO_META_LOW_RES_FWD_MBI] = forward && usecase.low_res_mbi_en;
    flags[KOLO_META_LOW_RES_BWD_MBI] = backward && usecase.low_res_mbi_en;
    flags[KOLO_META_DOWNSCALED_FRAME] = usecase.ext_ds_en && zod::driver::IsHalfRes(usecase);
  }
  return ZOX_OK;
}

// Notes the release entries at the outputs from `first` on; returns how many of them were filled.
uint32_t RecordOutputs(const zod_driver_out_release_meta_t& release, int first, ImageList& outputs) {
  uint32_t num_filled = 0;
  const int count = std::min(static_cast<int>(release.num_out), outputs.size() - first);
  for (int i = 0; i < count; ++i) {
    const ZodOutReleaseEntry& entry = release.outputs[i];
    outputs[first + i].flags = entry.flags;
    outputs[first + i].time_point = entry.time_point;
    if (entry.flags & ZOD_OUT_FILLED) ++num_filled;
  }
  return num_filled;
}

}  // namespace

// ---- Requirements ----

// What the driver's next step needs.
int ZodServiceContext::GetStepReq(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const {
  const int num_in_avail = driver_.IsDraining() ? 0 : 1;
  return driver_.GetInOutReq(dyn, num_in_avail, false, req);
}

// What the host's next call needs: at the start of a stream, enough for all steps up to the first outputs.
int ZodServiceContext::GetDriverInOutReq(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const {
  int status = GetStepReq(dyn, req);
  if (status == ZOX_OK && is_reset_) status = driver_.GetInOutReqToSteadyState(dyn, req);
  if (status != ZOX_OK) return ZOX_FAIL_AS("GetInOutReq", status, "%s: Unable to retrieve inout buffer requirements\n");
  return ZOX_OK;
}

uint32_t ZodServiceContext::GetInOutReq(const HostDynCtrls* dyn, bool max, HostBufReq* req) const {
  if (req == nullptr) return ZOX_FAIL(KOLO_FAILED, "%s: Null pointer received\n");
  zod_dynamic_ctrls_t ctrls = controls_.dyn;
  if (!max && dyn != nullptr) TranslateDynamicCtrls(*dyn, usecase_, ctrls);

  InOutReq counts;
  if ((max ? driver_.GetMaxInOutReq(counts) : GetDriverInOutReq(ctrls, counts)) != ZOX_OK) return KOLO_FAILED;
  return CheckMetaReqSizes(usecase_, counts, is_reset_, ctrls, *req) == ZOX_OK ? KOLO_OK : KOLO_FAILED;
}

// ---- The process call ----

uint32_t ZodServiceContext::Process(const HostDynCtrls* dyn, const HostFrameGroup* in_group, HostFrameGroup* out_group,
                                    HostBufReq* req) {
  if (dyn == nullptr || in_group == nullptr || out_group == nullptr || req == nullptr ||
      HasNullList(in_group->bufs, in_group->num_bufs) || HasNullList(in_group->meta_bufs, in_group->num_meta_bufs) ||
      HasNullList(out_group->bufs, out_group->num_bufs)) {
    return ZOX_FAIL(KOLO_FAILED, "%s: Null pointer received\n");
  }

  Call call = {controls_};
  ProcessResult result;
  if (PlanCall(*dyn, *in_group, *out_group, call) != ZOX_OK || ProcessLoop(call, result) != ZOX_OK) return KOLO_FAILED;
  controls_ = call.controls;
  WriteOutputResults(call.frames.outputs, *out_group);
  return WriteProcessResult(result, *req) == ZOX_OK ? KOLO_OK : KOLO_FAILED;
}

int ZodServiceContext::PlanCall(const HostDynCtrls& dyn, const HostFrameGroup& in_group, HostFrameGroup& out_group,
                                Call& call) const {
  Controls& controls = call.controls;
  TranslateDynamicCtrls(dyn, usecase_, controls.dyn);
  SelectMcConfig(dyn, controls.mc_config_params);

  // Only the query for a new stream judges the controls in any case: a step that delivers owed outputs ignores them.
  InOutReq start;
  HostBufReq call_req{};
  if (GetInOutReq(&dyn, false, &call_req) != KOLO_OK ||
      driver_.GetInOutReqToSteadyState(controls.dyn, start) != ZOX_OK) {
    return ZOX_FAIL_AS("Process", ZOX_FAILED, "%s: Unable to get in/out requirements\n");
  }
  if (const int status = CheckScalingControls(usecase_, controls.mc_config_params.scaling)) {
    return ZOX_FAIL_AS("Process", status, "%s: Invalid scaling controls\n");
  }
  if (const int status = GetKoloPlaneAttributes(out_port_, out_group)) {
    return ZOX_FAIL_AS("Process", status, "%s: Unable to set kolo frame group descriptors\n");
  }
  LogControls("Process", driver_.IsDraining(), controls.dyn, controls.mc_config_params);

  if (const int status = GetImagesFromKolo(in_group, in_fmt_desc_, call.frames.inputs)) {
    return ZOX_FAIL_AS("Process", status, "%s: Unable to retrieve input images from kolo\n");
  }
  // More inputs than required start a new stream: their metadata is then laid out as for such a start.
  if (call.frames.inputs.size() > call_req.num_in) {
    if (const int status = CheckMetaReqSizes(usecase_, start, true, controls.dyn, call_req)) return status;
  }
  return GetHostFrames(dyn, in_group, out_group, call_req, call);
}

// All but the inputs themselves.
int ZodServiceContext::GetHostFrames(const HostDynCtrls& dyn, const HostFrameGroup& in_group,
                                     const HostFrameGroup& out_group, const HostBufReq& call_req, Call& call) const {
  const int num_inputs = std::min(call.frames.inputs.size(), call_req.num_in);
  if (const int status = InitMbiSetList(in_group, usecase_, call_req, num_inputs, call.frames.mbi_sets)) {
    return ZOX_FAIL_AS("Process", status, "%s: Unable to retrieve input mbi sets from kolo\n");
  }
  if (usecase_.ext_ds_en) {
    if (const int status = GetExtDsFrames(dyn, in_group, call_req, num_inputs, call)) return status;
  }
  if (const int status = GetImagesFromKolo(out_group, out_fmt_desc_, call.frames.outputs)) {
    return ZOX_FAIL_AS("Process", status, "%s: Unable to retrieve output images from kolo\n");
  }
  return ZOX_OK;
}

int ZodServiceContext::GetExtDsFrames(const HostDynCtrls& dyn, const HostFrameGroup& in_group,
                                      const HostBufReq& call_req, int num_inputs, Call& call) const {
  std::optional<image_fmt_desc_t>& desc = call.controls.ext_ds_fmt_desc;
  const bool fixed = host_opts_.ext_ds_fmt_desc.has_value();
  if (dyn.valid && UpdateImageFmtDescExtDs(usecase_, dyn, fixed, desc) != ZOX_OK) {
    return ZOX_FAIL_AS("Process", ZOX_FAILED, "%s: Failed to update external downscale image format descriptor\n");
  }
  if (!desc) return ZOX_FAIL_AS("Process", ZOX_FAILED, "%s: External downscale image format descriptor is unset\n");
  if (const int status = InitExtDsImageList(in_group, *desc, call_req, num_inputs, call.frames.ext_ds)) {
    return ZOX_FAIL_AS("Process", status, "%s: Unable to retrieve input external downscale images from kolo\n");
  }
  return ZOX_OK;
}

int ZodServiceContext::ProcessLoop(Call& call, ProcessResult& result) {
  const HostFrames& frames = call.frames;
  ZOX_LOG(ZOX_LOG_LOW, "%s: Available buffers in:%d in_mbi:%d out:%d\n", "Process", frames.inputs.size(),
          frames.mbi_sets.size, frames.outputs.size());
  if (const int status = PreProcessImpl(call)) return ZOX_FAIL_AS("Process", status, "%s: PreProcessImpl failed\n");
  if (const int status = ProcessImpl(call, result)) {
    // The host will be asked for the whole start again, so the driver must not keep a part of it.
    if (is_reset_) ResetImpl();
    return ZOX_FAIL_AS("Process", status, "%s: ProcessImpl failed\n");
  }
  PostProcessImpl(call.controls.dyn, result);
  return ZOX_OK;
}

// Checks the numbers of buffers, which also tell whether the host starts a new stream.
int ZodServiceContext::PreProcessImpl(Call& call) const {
  InOutReq init;
  InOutReq proc;
  if (const int status = driver_.GetInOutReqToSteadyState(call.controls.dyn, init)) {
    return ZOX_FAIL(status, "%s: Unable to retrieve init inout_req\n");
  }
  if (const int status = GetStepReq(call.controls.dyn, proc)) {
    return ZOX_FAIL(status, "%s: Unable to retrieve proc inout_req\n");
  }
  const auto log_both = [&] {
    LogInOutReq("PreProcess Init Requirements", init);
    LogInOutReq("PreProcess Proc Requirements", proc);
  };

  call.starts_stream = call.frames.inputs.size() > proc.num_in;
  const InOutReq& needed = call.starts_stream ? init : proc;
  if (call.frames.inputs.size() > needed.num_in) {
    log_both();
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided input buffers do not meet driver requirements\n");
  }
  LogInOutReq(call.starts_stream ? "PreProcess Requirements (reset)" : "PreProcess Requirements (steady state)",
              needed);
  if (call.frames.outputs.size() < needed.num_out) {
    log_both();
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided output buffers do not meet driver requirements\n");
  }
  return ZOX_OK;
}

int ZodServiceContext::ProcessImpl(Call& call, ProcessResult& result) {
  if (zod_mc_config_tuning_get_mc_config(&tuning_, &mc_config_, call.controls.mc_config_params) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to retrieve McConfig");
  }
  if (call.starts_stream) {
    if (const int status = ResetImpl()) return status;
  }

  Cursor cursor;
  for (int step = 0; step < kMaxSteps; ++step) {
    const int first_output = cursor.output;
    zod_driver_out_release_meta_t release{};
    if (const int status = RunStep(call, cursor, release)) return status;
    result.input_copy_bypassed = release.input_copy_bypassed != 0;
    result.last_of_set = (release.flags & ZOD_RELEASE_END_OF_SET) != 0;
    result.num_out_filled += RecordOutputs(release, first_output, call.frames.outputs);
    if (release.flags & ZOD_RELEASE_END_OF_STREAM) {
      ZOX_LOG(ZOX_LOG_HIGH, "%s: Driver Eos complete\n", __func__);
      return ResetImpl();
    }
    if (release.valid) {
      is_reset_ = false;
      return ZOX_OK;
    }
  }
  return ZOX_FAIL(ZOX_FAILED, "%s: Internal error: Exceeded maximum allowed number of loop iterations\n");
}

// One process call of the driver. An input that it needs and the host did not bring ends the stream.
int ZodServiceContext::RunStep(Call& call, Cursor& cursor, zod_driver_out_release_meta_t& release) {
  HostFrames& frames = call.frames;
  InOutReq req;
  if (const int status = GetStepReq(call.controls.dyn, req)) {
    return ZOX_FAIL_AS("ProcessImpl", status, "%s: Unable to retrieve current inout_req\n");
  }
  LogInOutReq("Process Requirement", req);

  const bool eos = req.num_in != 0 && cursor.input == frames.inputs.size();
  if (eos) {
    if (!std::exchange(cursor.at_end, true)) ZOX_LOG(ZOX_LOG_HIGH, "%s: Eos detected\n", "ProcessImpl");
    if (const int status = driver_.GetInOutReq(call.controls.dyn, 1, true, req)) {
      return ZOX_FAIL_AS("ProcessImpl", status, "%s: Unable to retrieve current inout_req after setting EOS\n");
    }
  }

  const InParams in = TakeInput(req, eos, call, cursor);
  if (cursor.output + req.num_out > frames.outputs.size()) {
    return ZOX_FAIL_AS("ProcessImpl", ZOX_FAILED, "%s: Internal error: output index exceeds number of output images\n");
  }
  OutParams out;
  while (out.num_out < req.num_out) out.out_frames[out.num_out++] = frames.outputs.image(cursor.output++);

  if (const int status = driver_.Process(in, out, release)) {
    return ZOX_FAIL_AS("ProcessImpl", status, "%s: Error with driver processing\n");
  }
  return ZOX_OK;
}

// The parameters of a step, with the next input and its metadata if the step needs one.
auto ZodServiceContext::TakeInput(const InOutReq& req, bool eos, Call& call, Cursor& cursor) const -> InParams {
  HostFrames& frames = call.frames;
  const int num_inputs = frames.inputs.size();
  InParams in = {
      .dyn_ctrls = call.controls.dyn,
      .mc_config_params = call.controls.mc_config_params,
      .mc_config = &mc_config_,
      .eos = eos,
  };

  // A stream may begin with repeats, which come sooner. Only the last input among them has to be
  // prepared for motion: it is the first of a pair that is interpolated.
  if (is_reset_ && host_opts_.max_num_initial_frame_repeats != 0) {
    const int64_t last_repeat =
        std::min<int64_t>(host_opts_.max_num_initial_frame_repeats, std::max(num_inputs - 1, 0));
    if (cursor.input <= last_repeat) in.dyn_ctrls.interp_bypass = 1;
    if (cursor.input < last_repeat) in.dyn_ctrls.bypass_motion_en = 1;
  }

  if (req.num_in == 0 || eos) return in;
  const bool first_of_stream = num_inputs > 1 && cursor.input == 0;
  if (!first_of_stream && cursor.mbi_set < frames.mbi_sets.size) {
    in.mbi = frames.mbi_sets.sets[cursor.mbi_set++].InParams();
  }
  if (cursor.input < frames.ext_ds.size()) in.ext_ds_frame = frames.ext_ds.image(cursor.input);
  in.in_frame = frames.inputs.image(cursor.input++);
  return in;
}

// The outputs are drawn, and count whatever comes of the next interval: if that is refused, the next call says so.
void ZodServiceContext::PostProcessImpl(const zod_dynamic_ctrls_t& dyn, ProcessResult& result) const {
  if (GetDriverInOutReq(dyn, result.next_req) != ZOX_OK) {
    ZOX_ERROR("%s: Unable to retrieve next inout_req\n");
    result.next_req = {1, zod::driver::kMaxOutputs};
  }
  LogInOutReq("NextProcess Requirement", result.next_req);
}

int ZodServiceContext::WriteProcessResult(const ProcessResult& result, HostBufReq& req) const {
  if (const int status = CheckMetaReqSizes(usecase_, result.next_req, is_reset_, controls_.dyn, req)) return status;
  if (result.input_copy_bypassed) req.result_flags |= KOLO_RESULT_INPUT_COPY_BYPASSED;
  if (result.last_of_set) req.result_flags |= KOLO_RESULT_END_OF_SET;
  req.num_out_filled = static_cast<uint16_t>(result.num_out_filled);
  return ZOX_OK;
}
