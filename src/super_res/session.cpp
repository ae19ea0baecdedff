/*
 * Creates and ends a session and serves its queries, controls and low-power requests, mostly by
 * passing them to the algorithm part and the DMA part in the session record. The record's state
 * orders the calls: init leaves it INITIALIZED, which is what term requires, while low power and
 * decoding need it OPEN. For formats and limits the algorithm is asked about the linear form, and
 * the DMA part has a say where the format is compressed. Reset goes back to the start of a stream
 * without closing anything.
 */
#include "super_res/session.h"

#include <memory>
#include <new>

#include "super_res/limits.h"
#include "super_res/thread_groups.h"
#include "zox/os/log.h"

using namespace zod::super_res;
using zox::breldma_app::BreldmaApp;

namespace {

// With a dead session or a null pointer the limits are left as they were. For a compressed format
// the maximum sizes are what both parts allow and the alignments are the DMA part's, while the
// minimum sizes stay the algorithm's.
void super_res_get_limits(const super_res_ctx_impl* session, image_fmt_t fmt,
                          decltype(super_res_algo_get_in_limits) get_algo_limits, super_res_limits_t* limits) {
  if (!IsAlive(session) || limits == nullptr) return;
  get_algo_limits(&session->algo, image_fmt_to_linear(fmt), limits);
  if (!image_fmt_is_brel(fmt)) {
    limits->addr_alignment = limits->stride_alignment = 1;  // what the algorithm cannot take as it is gets copied
    return;
  }
  super_res_limits_t dma, joint;
  super_res_dma_get_limits(fmt, &dma);
  super_res_limits_get_intersection(limits, &dma, &joint);
  limits->max_width = joint.max_width;
  limits->max_height = joint.max_height;
  limits->addr_alignment = dma.addr_alignment;
  limits->stride_alignment = dma.stride_alignment;
}

// A compressed format needs the consent of both parts, and a dead session supports nothing.
bool super_res_query_fmt_supported(const super_res_ctx_impl* session, image_fmt_t fmt,
                                   decltype(super_res_algo_query_in_fmt_supported) algo_supports) {
  if (!IsAlive(session) || (image_fmt_is_brel(fmt) && !super_res_dma_query_fmt_supported(fmt))) return false;
  return algo_supports(&session->algo, image_fmt_to_linear(fmt));
}

// Only the DMA part has a low-power mode; for all else it is a flag that refuses frames.
int32_t SetLowPower(const char* reporter, const char* verb, super_res_ctx_impl* session, bool low_power) {
  if (session == nullptr) return ZOX_NULL_ARG;
  if (session->state != SUPER_RES_OPEN) {
    return ZOX_FAIL_AS(reporter, ZOX_WRONG_STATE, "%s: Attempting to %s low power mode from an incorrect state\n",
                       verb);
  }
  // Asking for the present mode again, or without a compressed side, succeeds without reaching the
  // DMA part.
  if (session->low_power != low_power && uses_brel(&session->params)) {
    if (const int32_t status = (low_power ? super_res_dma_enter_lpm : super_res_dma_exit_lpm)(&session->dma)) {
      return ZOX_FAIL_AS(reporter, status, "%s: Failed to %s DMA low power mode, ret: %d\n", verb, status);
    }
  }
  // Set only once the DMA part has followed, so a failure keeps the old mode on record.
  session->low_power = low_power;
  return ZOX_OK;
}

}  // namespace

uint32_t super_res_get_ctx_size() { return sizeof(super_res_ctx_impl); }

// Builds the record in the caller's memory, or on the heap when that is null. The size argument is
// not looked at, so the memory must hold super_res_get_ctx_size() bytes and be aligned for the
// record.
int32_t super_res_init(super_res_ctx_impl** session, uint32_t, void* memory) {
  ZOX_TRACE("%s\n");
  if (session == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  *session = nullptr;
  // Frees a heap record on the early returns below, and stays empty for the caller's memory.
  std::unique_ptr<super_res_ctx_impl> owner(memory == nullptr ? new (std::nothrow) super_res_ctx_impl{} : nullptr);
  super_res_ctx_impl* ctx = memory == nullptr ? owner.get() : new (memory) super_res_ctx_impl{};
  if (ctx == nullptr) return ZOX_FAIL(ZOX_NO_MEMORY, "%s: Unable to allocate context\n");

  if (const int32_t status = super_res_algo_init(&ctx->algo)) {
    return ZOX_FAIL(status, "%s: Failed to initialize algo ctx, ret: %d\n", status);
  }
  if (const int32_t status = BreldmaApp::Supported() ? super_res_dma_init(&ctx->dma) : ZOX_OK) {
    super_res_algo_destroy(&ctx->algo);
    return status;
  }
  // release() gives null for the caller's memory, so this tells term whether to delete the record.
  ctx->owned = owner.release() != nullptr;
  ctx->state = SUPER_RES_INITIALIZED;
  *session = ctx;
  return ZOX_OK;
}

int32_t super_res_term(super_res_ctx_impl* session) {
  ZOX_TRACE("%s\n");
  if (session == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  if (session->state != SUPER_RES_INITIALIZED) {
    return ZOX_FAIL(ZOX_WRONG_STATE, "%s: Attempting to terminate SuperRes from incorrect state\n");
  }
  // Also runs where init skipped the DMA part, so it has to accept a record that was only
  // value-initialized.
  super_res_dma_destroy(&session->dma);
  super_res_algo_destroy(&session->algo);
  // In the caller's memory the record outlives this call, and the mark makes a second term fail.
  session->state = SUPER_RES_DESTROYED;
  if (session->owned) delete session;
  return ZOX_OK;
}

void super_res_get_in_limits(const super_res_ctx_impl* session, image_fmt_t fmt, super_res_limits_t* limits) {
  super_res_get_limits(session, fmt, super_res_algo_get_in_limits, limits);
}

void super_res_get_out_limits(const super_res_ctx_impl* session, image_fmt_t fmt, super_res_limits_t* limits) {
  super_res_get_limits(session, fmt, super_res_algo_get_out_limits, limits);
}

uint32_t super_res_query_in_fmt_supported(const super_res_ctx_impl* session, image_fmt_t fmt) {
  return super_res_query_fmt_supported(session, fmt, super_res_algo_query_in_fmt_supported);
}

uint32_t super_res_query_out_fmt_supported(const super_res_ctx_impl* session, image_fmt_t fmt) {
  return super_res_query_fmt_supported(session, fmt, super_res_algo_query_out_fmt_supported);
}

uint32_t super_res_query_brel_supported() { return BreldmaApp::Supported(); }

int32_t super_res_get_default_ctrls(const super_res_ctx_impl* session, super_res_ctrls_t* ctrls) {
  if (const int32_t status = CheckAlive(__func__, "get controls", session, ctrls)) return status;
  return super_res_algo_get_default_ctrls(&session->algo, ctrls);
}

int32_t super_res_ctrls_get_limits(const super_res_ctx_impl* session, super_res_ctrls_limits_t* limits) {
  if (const int32_t status = CheckAlive(__func__, "get controls limits", session, limits)) return status;
  return super_res_algo_ctrls_get_limits(&session->algo, limits);
}

int32_t super_res_get_ctrls(const super_res_ctx_impl* session, super_res_ctrls_t* ctrls) {
  if (const int32_t status = CheckAlive(__func__, "get controls", session, ctrls)) return status;
  return super_res_algo_get_ctrls(&session->algo, ctrls);
}

int32_t super_res_set_ctrls(super_res_ctx_impl* session, const super_res_ctrls_t* ctrls) {
  if (const int32_t status = CheckAlive(__func__, "set controls", session, ctrls)) return status;
  return super_res_algo_set_ctrls(&session->algo, ctrls);
}

// Waits for each thread before clearing its side, so that no running job writes a status or uses
// an image afterwards. Old errors, waiting images and the end-of-stream mark are dropped;
// parameters and low-power mode are kept. Open calls this as its last step.
void super_res_reset(super_res_ctx_impl* session) {
  ZOX_TRACE("%s\n");
  if (session == nullptr) return;
  super_res_thread_group_wait(&session->algo_thread);
  session->algo_job.status = ZOX_OK;
  for (Side* side : {&session->in, &session->out}) {
    super_res_thread_group_wait(&side->thread);
    side->job.status = ZOX_OK;
    side->pending[0] = side->pending[1] = nullptr;
  }
  session->end_of_stream = false;
  session->frame_count = 0;
}

int32_t super_res_enter_lpm(super_res_ctx_impl* session) { return SetLowPower(__func__, "enter", session, true); }

int32_t super_res_exit_lpm(super_res_ctx_impl* session) { return SetLowPower(__func__, "exit", session, false); }

int32_t super_res_decode_image(super_res_ctx_impl* session, const image_t* brel, image_t* linear) {
  if (session == nullptr || brel == nullptr || linear == nullptr)
    return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  if (session->state != SUPER_RES_OPEN) {
    return ZOX_FAIL(ZOX_WRONG_STATE, "%s: Attempting to decode from incorrect state\n");
  }
  // Low power leaves the state OPEN, so it needs a test of its own.
  if (session->low_power) return ZOX_FAIL(ZOX_WRONG_STATE, "%s: Unable to decode while in low power mode\n");
  return super_res_dma_decode(&session->dma, brel, linear);
}
