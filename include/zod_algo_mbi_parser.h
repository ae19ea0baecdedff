// The module that reads the motion metadata of a frame pair into level 0 of one or two vector sets.
//
//   init, get_scratch_req, config, then process once for each frame pair, destroy
//
// The functions return ZOX_OK, ZOX_FAILED or ZOX_NULL_ARG. One thread at a time may use a handle.
#pragma once

#include <cstdint>

#include "zod_algo_desc.h"
#include "zod_mbi.h"
#include "zox/types.h"

struct McConfig;
struct zod_vtcm_info;
struct zod_vtcm_params;

namespace zod::algo::mbi_parser::impl {
class MbiParserImpl;
}
using zod_algo_mbi_parser_t = zod::algo::mbi_parser::impl::MbiParserImpl*;

struct zod_algo_mbi_parser_usecase_params_t {
  zod_mbi_desc_t mbi_desc;     // any format that has vectors
  zod_algo_mv_desc_t mv_desc;  // kMvFormat8, on the same grid
  uint32_t num_threads;        // 1, or anything else for 2
};
static_assert(sizeof(zod_algo_mbi_parser_usecase_params_t) == 7 * sizeof(uint32_t));

struct zod_algo_mbi_parser_in_params_t {
  uint32_t reserved;
  const zod_mbi_t* mbi[2];    // the second may be null; one without an address is passed over
  const McConfig* mc_config;  // required, but not read
  uint32_t frame_num;         // not read
  uint32_t use_ref;           // non-zero: the reference loaders, on the calling thread
};

struct zod_algo_mbi_parser_out_params_t {
  const zod_algo_mv_t* mv[2];  // one for each input; only their buffers are written
};

ZOX_API int32_t zod_algo_mbi_parser_init(zod_algo_mbi_parser_t* handle);

// All zero for a null use case.
ZOX_API void zod_algo_mbi_parser_get_scratch_req(zod_buf_prop_t* out,
                                                 const zod_algo_mbi_parser_usecase_params_t* usecase);

// Always all zero: the module needs no fast memory.
ZOX_API void zod_algo_mbi_parser_get_vtcm_req(zod_vtcm_params* out, const zod_algo_mbi_parser_usecase_params_t* usecase,
                                              const zod_vtcm_info* info);

// The module uses `scratch` until it is configured again. A failure leaves the former configuration.
ZOX_API int32_t zod_algo_mbi_parser_config(zod_algo_mbi_parser_t* handle,
                                           const zod_algo_mbi_parser_usecase_params_t* usecase,
                                           const zod_buf_desc_t* scratch);

// A refused call writes nothing.
ZOX_API int32_t zod_algo_mbi_parser_process(zod_algo_mbi_parser_t* handle, const zod_algo_resource_desc_t* resources,
                                            const zod_algo_mbi_parser_in_params_t* in,
                                            const zod_algo_mbi_parser_out_params_t* out);

// Leaves the caller's handle as it is.
ZOX_API void zod_algo_mbi_parser_destroy(zod_algo_mbi_parser_t* handle);
