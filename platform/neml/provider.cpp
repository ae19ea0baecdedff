// The runtime's table of entries.
#include <algorithm>
#include <new>

#include "engine_pool/engine_pool.h"
#include "neml.h"
#include "neml/graph.h"

namespace {

// What the entries return when they fail; 0 is success.
constexpr neml_result_t kInvalidArgument = 1;
constexpr neml_result_t kOutOfMemory = 2;
constexpr neml_result_t kBadBinary = 3;
constexpr neml_result_t kUnknownGraph = 4;
constexpr neml_result_t kUnfitTensor = 5;

// Keeps the int products of a row in neml::Execute small: with at most 96 output channels, 8192 *
// 96 is 786432.
constexpr uint32_t kMaxSide = 8192;  // of a tensor

// Logs and backends have no state: each kind is one object that all share.
char the_log;
char the_backend;

neml_result_t GetApiVersion(neml_version_t* version) {
  if (version == nullptr) return kInvalidArgument;
  *version = {.major = 1};
  return 0;
}

neml_result_t LogCreate(void*, uint32_t, neml_handle_t* log) {
  if (log == nullptr) return kInvalidArgument;
  *log = &the_log;
  return 0;
}

// There is nothing to release, so this only checks that the handle is the one LogCreate gives out.
neml_result_t LogFree(neml_handle_t log) { return log == &the_log ? 0 : kInvalidArgument; }

neml_result_t BackendCreate(neml_handle_t log, const void*, neml_handle_t* backend) {
  if (log != &the_log || backend == nullptr) return kInvalidArgument;
  *backend = &the_backend;
  return 0;
}

neml_result_t BackendFree(neml_handle_t backend) { return backend == &the_backend ? 0 : kInvalidArgument; }

using Context = std::vector<neml::Graph>;

neml_result_t ContextCreateFromBinary(neml_handle_t backend, void*, const void*, const void* binary, uint64_t size,
                                      neml_handle_t* context, void*) try {
  if (backend != &the_backend || binary == nullptr || context == nullptr) return kInvalidArgument;
  // One bad graph spoils the whole binary: ReadGraphs then returns an empty list, as it also does
  // for a valid header that announces no graphs.
  Context graphs = neml::ReadGraphs(binary, size);
  if (graphs.empty()) return kBadBinary;
  // Starts the threads. Executions must not allocate, and a host that loads no graph needs none.
  engine_pool::Run(0, [](int) {});
  *context = new Context(std::move(graphs));
  return 0;
} catch (const std::bad_alloc&) {
  // Reached when reading the graphs or creating the Context runs out of memory. `*context` has not
  // been written then.
  return kOutOfMemory;
}

// The context owns its graphs, so the handles from GraphRetrieve end with it. No execution may
// still be using one.
neml_result_t ContextFree(neml_handle_t context, void*) {
  if (context == nullptr) return kInvalidArgument;
  delete static_cast<Context*>(context);
  return 0;
}

neml_result_t GraphRetrieve(neml_handle_t context, const char* name, neml_handle_t* graph) {
  if (context == nullptr || name == nullptr || graph == nullptr) return kInvalidArgument;
  // The handle points into the context's vector, which nothing here resizes after creation, so it
  // stays valid until ContextFree. If two graphs share a name, the first one is found.
  for (neml::Graph& candidate : *static_cast<Context*>(context)) {
    if (candidate.name != name) continue;
    *graph = &candidate;
    return 0;
  }
  return kUnknownGraph;
}

// Whether the tensor is bytes in memory, in this shape.
bool Holds(const neml_tensor_t& tensor, uint32_t height, uint32_t width, uint32_t channels) {
  // One picture, then rows, columns and channels. The size is worked out in 64 bits, because 8192
  // * 8192 * 96 bytes do not fit in 32. The rank is tested before the four dimensions are read.
  const uint32_t shape[] = {1, height, width, channels};
  return tensor.data_type == NEML_DATA_TYPE_UFIXED_8 && tensor.memory_type == NEML_MEMORY_RAW &&
         tensor.data != nullptr && tensor.data_size == uint64_t{height} * width * channels && tensor.rank == 4 &&
         tensor.dimensions != nullptr && std::equal(shape, shape + 4, tensor.dimensions);
}

neml_result_t GraphExecute(neml_handle_t handle, const neml_tensor_t* in, uint32_t num_inputs, neml_tensor_t* out,
                           uint32_t num_outputs, void*, void*) {
  if (handle == nullptr || in == nullptr || out == nullptr) return kInvalidArgument;
  const neml::Graph& graph = *static_cast<const neml::Graph*>(handle);
  // The height and width are read from the input before Holds has looked at it, so its rank and
  // dimensions must be tested first.
  if (num_inputs != 1 || num_outputs != 1 || in->rank != 4 || in->dimensions == nullptr) return kUnfitTensor;
  const uint32_t height = in->dimensions[1], width = in->dimensions[2];
  // Zero is refused, and so is a side that would leave part of a block: with blocks of 2, a side
  // of 7 does not fit. An input of 64 x 48 then needs an output of 32 x 24.
  const auto fits = [&](uint32_t side) { return side > 0 && side <= kMaxSide && side % graph.block == 0; };
  if (!fits(height) || !fits(width) || !Holds(*in, height, width, neml::kInputChannels) ||
      !Holds(*out, height / graph.block, width / graph.block, graph.outputs)) {
    return kUnfitTensor;
  }
  neml::Execute(graph, static_cast<const uint8_t*>(in->data), width, height, static_cast<uint8_t*>(out->data));
  return 0;
}

// C++ wants designated initializers in the order in which neml_provider_t declares its members, so
// a new entry must go in its place.
constexpr neml_provider_t kProvider = {
    .backend_create = BackendCreate,
    .get_api_version = GetApiVersion,
    .backend_free = BackendFree,
    .context_create_from_binary = ContextCreateFromBinary,
    .context_free = ContextFree,
    .graph_retrieve = GraphRetrieve,
    .graph_execute = GraphExecute,
    .log_create = LogCreate,
    .log_free = LogFree,
};
const neml_provider_t* providers[] = {&kProvider};

}  // namespace

// The list is static: the caller gets a pointer to it and must not free it.
neml_result_t NemlInterface_getProviders(const neml_provider_t*** list, uint32_t* count) {
  if (list == nullptr || count == nullptr) return kInvalidArgument;
  *list = providers;
  *count = 1;
  return 0;
}
