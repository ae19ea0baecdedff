// The sizes and offsets that records have on a 32-bit host. This file is compiled for 32-bit pointers and never run.
#include <cstddef>

static_assert(sizeof(void*) == 4);

// Buffers and threads
#include "zox/buf_desc.h"
#include "zox/thread.h"
static_assert(sizeof(buf_desc_t) == 32 && offsetof(buf_desc_t, value64) == 16);
static_assert(sizeof(zox_thread_attr_t) == 32 && sizeof(zox_threadx_t) == 8);

// Images and compressed frames
#include "breldma.h"
#include "zox/brel/breldma_app.h"
#include "zox/image_tensor.h"
static_assert(sizeof(image_plane_intf_t) == 20 && sizeof(image_t) == 184 && sizeof(ImageLimits) == 48);
static_assert(sizeof(image_tensor_desc_t) == 56 && sizeof(image_tensor_t) == 96 && sizeof(image_tensor_tile_t) == 64);
static_assert(sizeof(zox::breldma_app::FmtDesc) == 2 && sizeof(zox::breldma_app::UsecaseParams) == 16);
static_assert(sizeof(zox::breldma_app::BufDesc) == 8 && sizeof(DmaFrameProps) == 104);

// User DMA and pixel pipes
#include "userdma_engine.h"
#include "zox/pixel_pipe/types.h"
#include "zox/userdma.h"
static_assert(sizeof(dma_desc_t) == 16 && sizeof(dma_desc_2d_t) == 32);
static_assert(offsetof(zox_userdma_desc_t, desc) == 64 && sizeof(zox_userdma_desc_t) == 68);
static_assert(sizeof(zox_userdma_1d_params_t) == 16 && sizeof(zox_userdma_2d_params_t) == 28);
static_assert(sizeof(zox::pixel_pipe::BufDesc) == 8 && sizeof(zox::pixel_pipe::LinearRegionDesc) == 20);

// Algorithm records
#include "zod_algo_top.h"
static_assert(sizeof(mv_t_) == 2 && sizeof(mv16_t_) == 4);
static_assert(sizeof(MvArrDesc_s) == 16 && sizeof(MvArrSetDesc_s) == 56);
static_assert(sizeof(FrameBufDim) == 24 && sizeof(FrameBuf) == 20 && sizeof(black_border_coords_t) == 16);
static_assert(sizeof(zod_algo_img_desc_t) == 28 && sizeof(zod_algo_img_t) == 56);
static_assert(sizeof(zod_algo_mv_desc_t) == 12 && sizeof(zod_algo_mv_t) == 76 && sizeof(zod_algo_mv_bidir_t) == 156);
static_assert(sizeof(zod_algo_mv_post_proc_out_desc_t) == 36 && sizeof(zod_algo_mv_interp_out_desc_t) == 36);
static_assert(sizeof(zod_algo_pair_meta_t) == 56);
static_assert(sizeof(zod_algo_mv_post_proc_out_t) == 396 && sizeof(zod_algo_mv_interp_out_t) == 384);
static_assert(sizeof(zod_algo_resource_desc_t) == 8 && sizeof(zod_buf_prop_t) == 12 && sizeof(zod_buf_desc_t) == 16);
static_assert(sizeof(zod_mbi_desc_t) == 12 && sizeof(zod_mbi_t) == 28);
static_assert(offsetof(McConfig, fallback) == 1264 && offsetof(McConfig, local) == 1336);
static_assert(offsetof(McConfig, xchk32) == 1459 && offsetof(McConfig, interp) == 1528);
static_assert(sizeof(zod_algo_top_usecase_params_t) == 76);
static_assert(sizeof(zod_algo_top_in_params_t) == 104 && sizeof(zod_algo_top_out_params_t) == 20);

// Algorithm modules
#include "zod_algo_interp.h"
#include "zod_algo_mv_interp.h"
static_assert(sizeof(zod_algo_interp_usecase_params_t) == 68);
static_assert(sizeof(zod_algo_interp_in_params_t) == 28 && sizeof(zod_algo_interp_out_params_t) == 4);
static_assert(sizeof(zod_algo_mv_interp_in_params_t) == 60 && sizeof(zod_algo_mv_interp_out_params_t) == 4);

// Engines
#include "engine/ocra/downscaler_types.h"
#include "jorv.h"  // asserts its blocks itself
#include "kova.h"
static_assert(sizeof(_kovaImage) == 56 && sizeof(kovaConfigList) == 8 && sizeof(kovaOFOutput) == 32);
static_assert(sizeof(zod::ocra::BufDesc) == 16 && sizeof(zod::ocra::downscaler_alpha::InParams) == 16);

// The neural runtime and the networks
#include "super_res_networks.h"
static_assert(sizeof(super_res_nn_module_desc_t) == 52 && offsetof(super_res_nn_module_desc_t, graph_name) == 24);
static_assert(sizeof(neml_tensor_t) == 92 && offsetof(neml_tensor_t, data_type) == 20);
static_assert(offsetof(neml_tensor_t, encoding) == 28 && offsetof(neml_tensor_t, rank) == 52);
static_assert(offsetof(neml_tensor_t, data_size) == 68 && sizeof(neml_version_t) == 24);
static_assert(offsetof(neml_provider_t, backend_create) == 0x24 && offsetof(neml_provider_t, get_api_version) == 0x2c);
static_assert(offsetof(neml_provider_t, backend_free) == 0x40);
static_assert(offsetof(neml_provider_t, context_create_from_binary) == 0x54);
static_assert(offsetof(neml_provider_t, context_free) == 0x58 && offsetof(neml_provider_t, graph_retrieve) == 0x70);
static_assert(offsetof(neml_provider_t, graph_execute) == 0x74 && offsetof(neml_provider_t, log_create) == 0x84);
static_assert(offsetof(neml_provider_t, log_free) == 0x8c);

// Driver
#include "driver/records.h"
static_assert(sizeof(zod_driver_params_t) == 16 && sizeof(zod_driver_mbi_in_params_t) == 16);
static_assert(sizeof(zod_dynamic_ctrls_t) == 64 && offsetof(zod_dynamic_ctrls_t, input_copy_bypass) == 32);

// Host records
#include "kolo_svc.h"
static_assert(offsetof(HostPortDesc, color_format) == 8 && offsetof(HostPortDesc, tag) == 12);
static_assert(offsetof(kolo_buffer_attributes, plane_stride) == 8 &&
              offsetof(kolo_buffer_attributes, plane_size) == 24);
static_assert(offsetof(HostUsecaseParam, value_type) == 8 && offsetof(HostUsecaseParam, value) == 16);
static_assert(offsetof(HostUsecaseParam, port) == 24);
static_assert(sizeof(HostScratchBuf) == 24 && offsetof(HostScratchBuf, address) == 4);
static_assert(offsetof(HostScratchBuf, size) == 16 && offsetof(HostScratchBuf, offset) == 20);
static_assert(offsetof(HostDynCtrls, mode) == 8 && offsetof(HostDynCtrls, level) == 12);
static_assert(offsetof(HostDynCtrls, smart_fb_level) == 14 && offsetof(HostDynCtrls, input_copy) == 16);
static_assert(offsetof(HostDynCtrls, left_frame_copy) == 18 && offsetof(HostDynCtrls, frame_rate_hint) == 24);
static_assert(offsetof(HostDynCtrls, interp_rate) == 32 && offsetof(HostDynCtrls, use_nom_frame_rate) == 34);
static_assert(offsetof(HostDynCtrls, nom_input_frame_rate) == 40 && offsetof(HostDynCtrls, ext_ds_stride) == 56);
static_assert(offsetof(HostDynCtrls, scaling_enable) == 60 && offsetof(HostDynCtrls, residual_gain) == 64);
static_assert(offsetof(HostDynCtrls, in_quality) == 88);
static_assert(offsetof(HostBufReq, meta) == 16 && offsetof(HostBufReq, result_flags) == 152);
static_assert(offsetof(HostBufReq, num_out_filled) == 156);
static_assert(sizeof(HostBufRef) == 8 && sizeof(HostFrameResult) == 16 && sizeof(HostFrameGroup) == 560);
static_assert(offsetof(HostFrameGroup, num_attrs) == 12 && offsetof(HostFrameGroup, attrs) == 16);
static_assert(offsetof(HostFrameGroup, results) == 448 && offsetof(HostFrameGroup, bufs) == 544);
static_assert(offsetof(HostFrameGroup, num_bufs) == 548 && offsetof(HostFrameGroup, meta_bufs) == 552);
static_assert(offsetof(HostMbiProps, width_blocks) == 2 && offsetof(HostMbiProps, size) == 8);
static_assert(offsetof(HostPerfReq, bandwidth) == 20 && offsetof(ZodTuneDescriptor, id) == 200);
