// The session's way to compressed frames: a thin layer over the BREL DMA application, whose statuses it passes on.
//
//   init;  open or open_shared;  decode, encode, enter_lpm and exit_lpm ...;  close;  destroy
//
// A format stands for its pair of a linear and a compressed one, whichever of the two is named.
#pragma once

#include <cstdint>

#include "super_res.h"
#include "zox/brel/breldma_app.h"

struct super_res_dma_ctx_t {
  zox::breldma_app::BreldmaApp* app;  // owned; null before init
};

ZOX_API int32_t super_res_dma_init(super_res_dma_ctx_t* ctx);
// Also ends a use case that is open or asleep.
ZOX_API void super_res_dma_destroy(super_res_dma_ctx_t* ctx);
ZOX_API zox::breldma_app::BreldmaApp* super_res_get_breldma_app_from_ctx(super_res_dma_ctx_t* ctx);

ZOX_API zox::breldma_app::BufProp super_res_dma_get_scratch_prop();
ZOX_API zox::breldma_app::FmtDesc super_res_dma_get_fmt_desc(image_fmt_t fmt);
ZOX_API bool super_res_dma_query_fmt_supported(image_fmt_t fmt);
// Of the pair's linear image; nullified after a failure.
ZOX_API int32_t super_res_dma_get_limits(image_fmt_t fmt, super_res_limits_t* limits);
// What suits every pair; untouched after a failure.
ZOX_API int32_t super_res_dma_get_worst_case_limits(super_res_limits_t* limits);

// The pair that counts is that of the use case.
ZOX_API int32_t super_res_dma_open(super_res_dma_ctx_t* ctx, zox::breldma_app::FmtDesc fmt,
                                   zox::breldma_app::UsecaseParams usecase, const buf_desc_t* scratch);
ZOX_API int32_t super_res_dma_open_shared(super_res_dma_ctx_t* ctx, zox::breldma_app::FmtDesc fmt,
                                          zox::breldma_app::UsecaseParams worst,
                                          zox::breldma_app::UsecaseParams requested, const buf_desc_t* scratch);
ZOX_API int32_t super_res_dma_close(super_res_dma_ctx_t* ctx);

ZOX_API int32_t super_res_dma_decode(super_res_dma_ctx_t* ctx, const image_t* brel, image_t* linear);
ZOX_API int32_t super_res_dma_encode(super_res_dma_ctx_t* ctx, const image_t* linear, image_t* brel);
ZOX_API int32_t super_res_dma_enter_lpm(super_res_dma_ctx_t* ctx);
ZOX_API int32_t super_res_dma_exit_lpm(super_res_dma_ctx_t* ctx);
