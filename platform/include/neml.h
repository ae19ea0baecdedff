// The NEML neural runtime, a library that is opened at run time (loader.h). It exports one function, which hands out
// a table of entries.
//
//   log_create;  backend_create;  context_create_from_binary;        once
//   graph_retrieve;  graph_execute;                                  for each execution; neither allocates
//   context_free;  backend_free;  log_free;
//
// Every entry returns 0 for success. Handles are opaque. The format of a context binary is the runtime's own. Entries
// may be called from any thread; a context executes one graph at a time.
#pragma once

#include <cstdint>

constexpr char NEML_LIBRARY[] = "libKoloZodNemlZelt.so";

using neml_result_t = uint64_t;
using neml_handle_t = void*;

constexpr uint32_t NEML_LOG_LEVEL_WARN = 2;

// The low byte of a data type spells the bits of an element: 0x08, 0x16, 0x32 or 0x64.
constexpr uint32_t NEML_DATA_TYPE_UFIXED_8 = 0x0408;
constexpr uint32_t NEML_ENCODING_SCALE_OFFSET = 0;  // an element q stands for scale * (q + offset)
constexpr uint32_t NEML_MEMORY_RAW = 0;             // `data` is an address

struct neml_version_t {
  uint32_t major;
  uint32_t minor;
  uint32_t patch;
  uint32_t reserved[3];
};

// Describes an input or an output of a graph and, for an execution, says where its elements are. They are tightly
// packed, and the last dimension runs fastest: {1, height, width, channels} for a picture.
struct neml_tensor_t {
  uint32_t reserved0[5];
  uint32_t data_type;
  uint32_t reserved1;
  uint32_t encoding;
  float scale;
  int32_t offset;
  uint32_t reserved2[3];
  uint32_t rank;
  const uint32_t* dimensions;  // `rank` of them
  uint32_t memory_type;
  void* data;
  uint32_t data_size;  // in elements
  uint32_t reserved3[5];
};

// The arguments without a name are options; callers pass null.
struct neml_provider_t {
  using Reserved = void (*)();

  uint32_t identity[9];
  neml_result_t (*backend_create)(neml_handle_t log, const void*, neml_handle_t* backend);
  Reserved reserved0;
  neml_result_t (*get_api_version)(neml_version_t* version);
  Reserved reserved1[4];
  // After all of its contexts.
  neml_result_t (*backend_free)(neml_handle_t backend);
  Reserved reserved2[4];
  // Fails for a binary that is damaged or cut. The binary outlives the context.
  neml_result_t (*context_create_from_binary)(neml_handle_t backend, void*, const void*, const void* binary,
                                              uint64_t binary_size, neml_handle_t* context, void*);
  neml_result_t (*context_free)(neml_handle_t context, void*);
  Reserved reserved3[5];
  // Fails for a name that the binary does not hold. The graph belongs to the context, and is not freed.
  neml_result_t (*graph_retrieve)(neml_handle_t context, const char* name, neml_handle_t* graph);
  // Returns when all elements of the outputs are written. Fails for tensors that do not fit the graph.
  neml_result_t (*graph_execute)(neml_handle_t graph, const neml_tensor_t* inputs, uint32_t num_inputs,
                                 neml_tensor_t* outputs, uint32_t num_outputs, void*, void*);
  Reserved reserved4[3];
  neml_result_t (*log_create)(void*, uint32_t level, neml_handle_t* log);
  Reserved reserved5;
  neml_result_t (*log_free)(neml_handle_t log);
};

// The list and its providers are valid while the library is open.
extern "C" __attribute__((visibility("default"))) neml_result_t NemlInterface_getProviders(
    const neml_provider_t*** list, uint32_t* count);
