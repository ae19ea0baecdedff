// The library of upscaling networks, which is opened at run time (loader.h): a table of modules, each a graph for the
// neural runtime (neml.h) at one scale and one size.
//
// A module of the size W x H and the scale num / den has one input and one output, both of bytes:
//   input   {1, H, W, 3}                        Y, U, V; the picture lies at the top left, and its last column and row
//                                               are repeated 10 times where there is room
//   output  {1, H / den, W / den, num * num}    what to add to the bilinear luma: element dy * num + dx belongs to
//                                               row dy and column dx of a block of num x num output pixels
// The output's scale (at most 0.04) and offset (within +-255) give the residual in units of the whole sample range.
#pragma once

#include <cstdint>

#include "neml.h"

constexpr char SUPER_RES_NETWORKS_LIBRARY[] = "zazuvev_uvar_izidozed.so";
constexpr uint32_t SUPER_RES_NETWORKS_API_VERSION = 5;

// What the runtime needs of a module.
struct zox_neml_module_desc_t {
  const void* binary;  // a context binary
  uint32_t binary_size;
  const neml_tensor_t* inputs;  // without data
  uint32_t num_inputs;
  const neml_tensor_t* outputs;
  uint32_t num_outputs;
};

struct super_res_nn_module_desc_t {
  zox_neml_module_desc_t neml;
  const char* graph_name;  // inside the binary
  uint32_t max_in_width;   // W, at most 2560
  uint32_t max_in_height;  // H, likewise
  uint32_t scale_num;
  uint32_t scale_den;
  uint32_t cost;     // of the modules that fit a use case, the cheapest is taken
  uint32_t enabled;  // only 1 counts
};

#pragma GCC visibility push(default)
extern "C" {
uint32_t super_res_networks_get_api_version();
uint32_t super_res_networks_get_num_nn_modules();
// The table, and all that it points to, is valid while the library is open.
const super_res_nn_module_desc_t* super_res_networks_get_nn_module_desc_grp();
}
#pragma GCC visibility pop
