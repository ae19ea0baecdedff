// Stands in until super resolution is built: a session can be made and ended, but it takes no scratch and never opens.
// A host that does not scale keeps it out of the way with `scale_mode_disable`.
#include "super_res.h"

int32_t super_res_init(super_res_ctx_impl** session, uint32_t, void*) {
  if (session == nullptr) return ZOX_NULL_ARG;
  *session = nullptr;
  return ZOX_OK;
}

int32_t super_res_term(super_res_ctx_impl*) { return ZOX_OK; }

uint32_t super_res_get_num_scratch_req(const super_res_ctx_impl*) { return kSuperResNumScratch; }

int32_t super_res_get_scratch_req(const super_res_ctx_impl*, uint32_t*, uint32_t) { return ZOX_FAILED; }

int32_t super_res_set_scratch_from_buf_desc_arr(super_res_ctx_impl*, const buf_desc_t*, uint32_t) { return ZOX_FAILED; }

int32_t super_res_unset_scratch(super_res_ctx_impl*) { return ZOX_FAILED; }

int32_t super_res_get_aligned_open_params(const super_res_frame_desc_t*, const super_res_frame_desc_t*,
                                          super_res_open_params_t*) {
  return ZOX_FAILED;
}

int32_t super_res_open(super_res_ctx_impl*, const super_res_open_params_t*) { return ZOX_FAILED; }

int32_t super_res_close(super_res_ctx_impl*) { return ZOX_FAILED; }

int32_t super_res_set_ctrls(super_res_ctx_impl*, const super_res_ctrls_t*) { return ZOX_FAILED; }

int32_t super_res_process(super_res_ctx_impl*, const image_t*, image_t*, uint32_t) { return ZOX_FAILED; }

int32_t super_res_enter_lpm(super_res_ctx_impl*) { return ZOX_FAILED; }

int32_t super_res_exit_lpm(super_res_ctx_impl*) { return ZOX_FAILED; }
