// The network stage: chooses a module of the network library (super_res_networks.h) for a use case, says which tensors
// it takes, and runs it.
//
//   init;  load_modules;  open;  get_tensor_configs;  process ...;  close;  unload_modules;  destroy
//
// All contexts of the process share the runtime, from the first init to the last destroy, and the modules, from the
// first load to the last unload. Contexts may sit on different threads; one network runs at a time.
#pragma once

#include <cstdint>

#include "super_res.h"
#include "super_res/state.h"
#include "zox/image_tensor.h"

struct super_res_nn_open_params_t {
  uint32_t in_width;
  uint32_t in_height;
  uint32_t out_width;
  uint32_t out_height;
};

struct super_res_nn_tensor_config_t {
  image_tensor_desc_t desc;       // as large as the module, whatever the picture
  image_tensor_tile_desc_t tile;  // where the picture lies in it
};

struct super_res_nn_tensor_configs_t {
  super_res_nn_tensor_config_t in;
  super_res_nn_tensor_config_t out;
};

// The stage only keeps the quality, for post-processing.
struct super_res_nn_ctrls_t {
  uint32_t quality;
};

struct super_res_nn_ctrls_limits_t {
  uint32_t quality_min;
  uint32_t quality_max;
};

// An element q of the output tensor stands for scale * (q + offset).
struct super_res_nn_quant_params_t {
  float scale;
  int32_t offset;
};

struct super_res_nn_ctx_t {
  super_res_state_t state;
  super_res_nn_open_params_t open_params;
  super_res_nn_tensor_configs_t tensor_configs;
  super_res_nn_ctrls_t ctrls;
  uint32_t module_index;
};

ZOX_API int32_t super_res_nn_init(super_res_nn_ctx_t* ctx);
// From any state.
ZOX_API void super_res_nn_destroy(super_res_nn_ctx_t* ctx);
// A load that fails leaves no trace.
ZOX_API int32_t super_res_nn_load_modules(super_res_nn_ctx_t* ctx);
ZOX_API int32_t super_res_nn_unload_modules(super_res_nn_ctx_t* ctx);

// 1 or 0. Finds a module only while some context has them loaded.
ZOX_API uint32_t super_res_nn_query_open_params_supported(const super_res_nn_ctx_t* ctx,
                                                          const super_res_nn_open_params_t* params);
ZOX_API void super_res_nn_get_in_limits(const super_res_nn_ctx_t* ctx, super_res_limits_t* limits);
ZOX_API void super_res_nn_get_out_limits(const super_res_nn_ctx_t* ctx, super_res_limits_t* limits);
// The bytes of a buffer that holds the tensor of any module.
ZOX_API uint32_t super_res_nn_get_worst_case_in_tensor_size(const super_res_nn_ctx_t* ctx);
ZOX_API uint32_t super_res_nn_get_worst_case_out_tensor_size(const super_res_nn_ctx_t* ctx);

ZOX_API int32_t super_res_nn_get_default_ctrls(const super_res_nn_ctx_t* ctx, super_res_nn_ctrls_t* ctrls);
ZOX_API int32_t super_res_nn_ctrls_get_limits(const super_res_nn_ctx_t* ctx, super_res_nn_ctrls_limits_t* limits);
ZOX_API int32_t super_res_nn_get_ctrls(const super_res_nn_ctx_t* ctx, super_res_nn_ctrls_t* ctrls);
ZOX_API int32_t super_res_nn_set_ctrls(super_res_nn_ctx_t* ctx, const super_res_nn_ctrls_t* ctrls);

// Takes the cheapest enabled module of the right scale that is large enough; of equals, the first.
ZOX_API int32_t super_res_nn_open(super_res_nn_ctx_t* ctx, const super_res_nn_open_params_t* params);
ZOX_API int32_t super_res_nn_close(super_res_nn_ctx_t* ctx);
ZOX_API int32_t super_res_nn_get_tensor_configs(const super_res_nn_ctx_t* ctx, super_res_nn_tensor_configs_t* configs);
// The tensors are built from exactly those configurations. `quant` may be null.
ZOX_API int32_t super_res_nn_process(super_res_nn_ctx_t* ctx, const image_tensor_t* in, image_tensor_t* out,
                                     super_res_nn_quant_params_t* quant);
