// A frame is three jobs: resolve the input into an image that the algorithm can read, run the algorithm, resolve its
// result into the caller's output. A linear image that suits the algorithm is used in place, and its job does nothing.
//
// | Latency              | resolve_in_main     | run_algo_main  | resolve_out_main         |
// |----------------------|---------------------|----------------|--------------------------|
// | 0                    | this frame          | this frame     | this frame               |
// | 1, compressed output | this frame          | this frame     | the frame before, posted |
// | 1, linear output     | this frame, posted  | the one before | the one before           |
//
// A posted job runs on its side's thread while the others run on the caller's, and is waited for before the call
// returns. The two work on internal images of different parity.
#include <utility>

#include "mosk.h"
#include "super_res/limits.h"
#include "super_res/scale.h"
#include "super_res/session.h"
#include "super_res/thread_groups.h"
#include "zox/image_plane.h"
#include "zox/os/log.h"

using namespace zod::super_res;

namespace {

constexpr uint32_t kMaxOutLatency = 1;

uint64_t NowUs() { return mosk_timer_timetick_to_us(mosk_sysclock_get_hw_ticks()); }

// ---- The jobs. Their argument is the session. ----

bool HasWork(const ConvertJob& job) { return job.src != nullptr && job.dst != nullptr && job.src != job.dst; }

void resolve_in_main(void* arg) {
  auto& session = *static_cast<super_res_ctx_impl*>(arg);
  ConvertJob& job = session.in.job;
  if (!HasWork(job)) return;
  if (image_fmt_is_brel(job.src->fmt_desc.fmt)) {
    ZOX_TRACE("%s: Decoding input\n");
    const uint64_t start = mosk_get_core_pcycles();
    job.status = super_res_dma_decode(&session.dma, job.src, job.dst);
    ZOX_TRACE("%s: DMA decode cycles: %llu\n", mosk_get_core_pcycles() - start);
    if (job.status != ZOX_OK) ZOX_ERROR("%s: Failed to decode BREL input, ret: %d\n", job.status);
    return;
  }
  ZOX_TRACE("%s: Copying input image for processing\n");
  if (const int32_t status = image_planes_copy_to_all(&job.src->plane_intf, &job.dst->plane_intf)) {
    job.status = ZOX_FAIL(ZOX_FAILED, "%s: Unable to copy input frame into scratch, ret: %d\n", status);
  }
}

void run_algo_main(void* arg) {
  auto& session = *static_cast<super_res_ctx_impl*>(arg);
  AlgoJob& job = session.algo_job;
  if (job.in == nullptr || job.out == nullptr) return;
  ZOX_TRACE("%s: Processing input image\n");
  job.status = job.pad ? super_res_algo_pad_and_process(&session.algo, session.frame_count, job.in, job.out)
                       : super_res_algo_process(&session.algo, session.frame_count, job.in, job.out);
  if (job.status != ZOX_OK) ZOX_ERROR("%s: Failed to run algo process, ret: %d\n", job.status);
}

void resolve_out_main(void* arg) {
  auto& session = *static_cast<super_res_ctx_impl*>(arg);
  ConvertJob& job = session.out.job;
  if (!HasWork(job)) return;
  if (image_fmt_is_brel(job.dst->fmt_desc.fmt)) {
    ZOX_TRACE("%s: Encoding output\n");
    const uint64_t start = mosk_get_core_pcycles();
    job.status = super_res_dma_encode(&session.dma, job.src, job.dst);
    ZOX_TRACE("%s: DMA encode cycles: %llu\n", mosk_get_core_pcycles() - start);
    if (job.status != ZOX_OK) ZOX_ERROR("%s: Failed to encode into BREL output, ret: %d\n", job.status);
    return;
  }
  ZOX_TRACE("%s: Copying processed output\n");
  if (const int32_t status = image_planes_copy_to_all(&job.src->plane_intf, &job.dst->plane_intf)) {
    job.status = ZOX_FAIL(ZOX_FAILED, "%s: Unable to copy into the external output frame, ret: %d\n", status);
  }
}

// ---- Running them ----

enum Where { kPosted, kHere };

int32_t thread_exec_mux(zox_thread_group_t& group, const zox_thread_job_t& job, Where where) {
  if (where == kHere) {
    job.fn(job.arg);
    return ZOX_OK;
  }
  const int32_t status = super_res_thread_group_execute(&group, 1, &job, /*wait=*/0);
  return status == ZOX_OK ? ZOX_OK : ZOX_FAIL(status, "%s: Failed to execute on thread group\n");
}

// A job from its start until its status is taken. One that is left behind is waited for, and its status dropped.
class RunningJob {
 public:
  // `status` is the field of the job's record, which is filled by now.
  RunningJob(zox_thread_group_t& group, zox_thread_job_t job, Where where, int32_t& status, const char* what)
      : group_(group), status_(status), what_(what) {
    if (thread_exec_mux(group, job, where) != ZOX_OK) status = ZOX_FAILED;
  }
  ~RunningJob() { Take(); }
  RunningJob(const RunningJob&) = delete;
  RunningJob& operator=(const RunningJob&) = delete;

  int32_t Finish(const char* reporter) {
    const int32_t status = Take();
    return status == ZOX_OK ? ZOX_OK : ZOX_FAIL_AS(reporter, status, "%s: Failed to %s\n", what_);
  }

 private:
  int32_t Take() {
    super_res_thread_group_wait(&group_);
    return std::exchange(status_, ZOX_OK);
  }

  zox_thread_group_t& group_;
  int32_t& status_;
  const char* what_;
};

RunningJob ResolveIn(super_res_ctx_impl& s, const image_t* src, image_t* dst, Where where = kHere) {
  s.in.job = {src, dst};
  return {s.in.thread, {resolve_in_main, &s}, where, s.in.job.status, "resolve input"};
}

RunningJob RunAlgo(super_res_ctx_impl& s, image_t* in, image_t* out) {
  s.algo_job = {in, out, pad_required(&s.params)};
  return {s.algo_thread, {run_algo_main, &s}, kHere, s.algo_job.status, "run algo"};
}

RunningJob ResolveOut(super_res_ctx_impl& s, const image_t* src, image_t* dst, Where where = kHere) {
  s.out.job = {src, dst};
  return {s.out.thread, {resolve_out_main, &s}, where, s.out.job.status, "resolve output"};
}

// ---- The images that the algorithm gets: the caller's where they will do, else the internal ones of `index` ----

bool Suits(const Side& side, const image_t& image) {
  return !image_fmt_is_brel(image.fmt_desc.fmt) && super_res_limits_query_image_compliant(&side.algo_limits, &image);
}

image_t* AlgoInput(super_res_ctx_impl& s, const image_t& in, uint32_t index) {
  const bool stride_too_wide = s.algo.open_params.Scales() && get_bitwidth_from_image_fmt(in.fmt_desc.fmt) == 8 &&
                               in.fmt_desc.planes[0].stride > kSuperResMaxInStride;
  if (pad_required(&s.params) || stride_too_wide || !Suits(s.in, in)) return &s.in.images[index];
  return const_cast<image_t*>(&in);  // without padding to fill, it is only read
}

image_t* AlgoOutput(super_res_ctx_impl& s, image_t& out, uint32_t index) {
  return Suits(s.out, out) ? &out : &s.out.images[index];
}

// ---- The pipelines ----

int32_t EndStream(super_res_ctx_impl& s) {
  s.end_of_stream = true;
  return ZOX_OK;
}

int32_t algo_process_latency_zero(super_res_ctx_impl& s, const image_t* in, image_t* out) {
  ZOX_TRACE("%s\n");
  if (in == nullptr) return EndStream(s);
  if (out == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  image_t* algo_in = AlgoInput(s, *in, 0);
  image_t* algo_out = AlgoOutput(s, *out, 0);
  if (const int32_t status = ResolveIn(s, in, algo_in).Finish(__func__)) return status;
  if (const int32_t status = RunAlgo(s, algo_in, algo_out).Finish(__func__)) return status;
  return ResolveOut(s, algo_out, out).Finish(__func__);
}

int32_t RefuseNullOutput(const char* reporter) {
  return ZOX_FAIL_AS(reporter, ZOX_NULL_ARG, "%s: Received NULL output where an output is available to be consumed\n");
}

// In both of these the pending slot changes last, so that a call that failed can be repeated.

int32_t algo_process_latency_one_out_brel(super_res_ctx_impl& s, const image_t* in, image_t* out) {
  const uint32_t parity = s.frame_count & 1;
  const image_t* due = s.out.pending[1 - parity];
  if (in == nullptr && due == nullptr) return EndStream(s);
  if (out == nullptr && due != nullptr) return RefuseNullOutput(__func__);
  image_t* algo_in = in != nullptr ? AlgoInput(s, *in, parity) : nullptr;
  image_t* algo_out = in != nullptr ? &s.out.images[parity] : nullptr;

  if (const int32_t status = ResolveIn(s, in, algo_in).Finish(__func__)) return status;
  RunningJob encode = ResolveOut(s, due, out, kPosted);
  if (const int32_t status = RunAlgo(s, algo_in, algo_out).Finish(__func__)) return status;
  if (const int32_t status = encode.Finish(__func__)) return status;
  s.out.pending[parity] = algo_out;
  return ZOX_OK;
}

int32_t algo_process_latency_one_out_lin(super_res_ctx_impl& s, const image_t* in, image_t* out) {
  const uint32_t parity = s.frame_count & 1;
  image_t* due = s.in.pending[1 - parity];
  if (in == nullptr && due == nullptr) return EndStream(s);
  if (out == nullptr && due != nullptr) return RefuseNullOutput(__func__);
  image_t* kept = in != nullptr ? &s.in.images[parity] : nullptr;  // the caller's input need not outlive the call
  image_t* algo_out = due != nullptr ? AlgoOutput(s, *out, parity) : nullptr;

  RunningJob decode = ResolveIn(s, in, kept, kPosted);
  if (const int32_t status = RunAlgo(s, due, algo_out).Finish(__func__)) return status;
  if (const int32_t status = ResolveOut(s, algo_out, out).Finish(__func__)) return status;
  if (const int32_t status = decode.Finish(__func__)) return status;
  s.in.pending[parity] = kept;
  return ZOX_OK;
}

int32_t algo_process_latency_one(super_res_ctx_impl& s, const image_t* in, image_t* out) {
  ZOX_TRACE("%s\n");
  return image_fmt_is_brel(s.params.out.fmt) ? algo_process_latency_one_out_brel(s, in, out)
                                             : algo_process_latency_one_out_lin(s, in, out);
}

int32_t verify_process_inputs(const super_res_open_params_t& params, const image_t* in, const image_t* out,
                              uint32_t latency) {
  const struct {
    const image_t* image;
    const super_res_frame_desc_t& expected;
    const char* name;
    int32_t status;
  } sides[] = {{in, params.in, "Input", ZOX_INVALID_INPUT}, {out, params.out, "Output", ZOX_INVALID_OUTPUT}};
  for (const auto& [image, expected, name, status] : sides) {
    if (image == nullptr) continue;
    if (!IsImageOf(image->fmt_desc, expected)) {
      return ZOX_FAIL(status, "%s: %s parameters do not match parameters provided during open\n", name);
    }
    if (image->buf == nullptr || image->buf->addr == 0) {
      return ZOX_FAIL(status, "%s: %s image buffer may not be NULL\n", name);
    }
  }
  if (latency > kMaxOutLatency) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Out latency %lu larger than max allowed %lu\n", latency, kMaxOutLatency);
  }
  return ZOX_OK;
}

int32_t super_res_process_main(super_res_ctx_impl* session, const image_t* in, const super_res_roi_split_t& split,
                               image_t* out, uint32_t latency) {
  if (session == nullptr) return ZOX_NULL_ARG;
  super_res_ctx_impl& s = *session;
  for (int i = 0; i < 3; ++i) ZOX_LOG(ZOX_LOG_LOW, "#########################################\n");
  ZOX_TRACE("%s: %ld\n", s.frame_count);
  if (s.state != SUPER_RES_OPEN) return ZOX_FAIL(ZOX_WRONG_STATE, "%s: Attempting to process from incorrect state\n");
  if (s.low_power) return ZOX_FAIL(ZOX_WRONG_STATE, "%s: Unable to process while in low power mode\n");
  if (s.frame_count != 0 && latency != s.out_latency) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided out_latency %lu does not match expected out_latency %ld\n", latency,
                    s.out_latency);
  }
  s.out_latency = latency;
  if (split.roi_en && split.params == nullptr) {
    ZOX_LOG(ZOX_LOG_ERROR, "ROI split parameters may not be NULL when roi_en is asserted\n");
    return ZOX_NULL_ARG;
  }
  if (const int32_t status = verify_process_inputs(s.params, in, out, latency)) return status;

  const uint64_t start_cycles = mosk_get_core_pcycles();
  const uint64_t start_us = NowUs();
  const int32_t status = latency == 1 ? algo_process_latency_one(s, in, out) : algo_process_latency_zero(s, in, out);
  ZOX_TRACE("%s: algo process time: %llu\n", NowUs() - start_us);
  ZOX_TRACE("%s: algo_process cycles: %llu\n", mosk_get_core_pcycles() - start_cycles);
  if (status != ZOX_OK) return status;

  if (s.end_of_stream) {
    super_res_reset(session);
  } else {
    ++s.frame_count;
  }
  return ZOX_OK;
}

}  // namespace

int32_t super_res_process(super_res_ctx_impl* session, const image_t* in, image_t* out, uint32_t latency) {
  return super_res_process_main(session, in, {}, out, latency);
}

int32_t super_res_process_roi_split(super_res_ctx_impl* session, const image_t* in, super_res_roi_split_t split,
                                    image_t* out, uint32_t latency) {
  return super_res_process_main(session, in, split, out, latency);
}
