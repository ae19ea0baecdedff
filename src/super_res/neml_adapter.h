// The only contact with the neural runtime (neml.h): runs its graphs on image tensors.
//
//   init;  load_module;  module_process ...;  unload_module;  destroy
//
// The first init of the process opens the runtime's library and the last destroy closes it. Those two take a lock; the
// others do not. Statuses are 0, 1, or the low 32 bits of the runtime's result.
#pragma once

#include <cstdint>

#include "neml.h"
#include "super_res_networks.h"
#include "zox/image_tensor.h"
#include "zox/types.h"

constexpr uint32_t kNemlMaxRank = 4;

struct zox_neml_handle_t {
  neml_handle_t backend;
  neml_handle_t log;
};

// A copy of a tensor record that does not depend on the memory that it came from.
struct zox_neml_tensor_info_t {
  neml_tensor_t record;  // points at `dimensions`
  uint32_t dimensions[kNemlMaxRank];
  [[no_unique_address]] zox::Pinned pinned;
};

struct zox_neml_tensors_info_t {
  zox_neml_tensor_info_t* infos;  // owned
  uint32_t count;
};

struct zox_neml_module_t {
  neml_handle_t context;
  zox_neml_tensors_info_t inputs;
  zox_neml_tensors_info_t outputs;
};

ZOX_API int32_t zox_neml_init(zox_neml_handle_t* handle);
ZOX_API void zox_neml_destroy(zox_neml_handle_t* handle);
// `handle` is not read.
ZOX_API int32_t zox_neml_get_version(const zox_neml_handle_t* handle, neml_version_t* version);

// A module has at least one input and one output.
ZOX_API int32_t zox_neml_load_module(const zox_neml_handle_t* handle, const zox_neml_module_desc_t* desc,
                                     zox_neml_module_t* module);
ZOX_API void zox_neml_unload_module(zox_neml_module_t* module);
// The tensors are tightly packed, and have the volume and the element size of the module's. Allocates nothing.
ZOX_API int32_t zox_neml_module_process(const zox_neml_module_t* module, const char* graph_name,
                                        const image_tensor_t* inputs, uint32_t num_inputs, image_tensor_t* outputs,
                                        uint32_t num_outputs);
