// Stands in until frames are upscaled: a session takes its scratch, but never opens.
#include "super_res.h"

int32_t super_res_open(super_res_ctx_impl*, const super_res_open_params_t*) { return ZOX_FAILED; }

int32_t super_res_close(super_res_ctx_impl*) { return ZOX_FAILED; }

int32_t super_res_set_ctrls(super_res_ctx_impl*, const super_res_ctrls_t*) { return ZOX_FAILED; }

int32_t super_res_process(super_res_ctx_impl*, const image_t*, image_t*, uint32_t) { return ZOX_FAILED; }

int32_t super_res_enter_lpm(super_res_ctx_impl*) { return ZOX_FAILED; }

int32_t super_res_exit_lpm(super_res_ctx_impl*) { return ZOX_FAILED; }
