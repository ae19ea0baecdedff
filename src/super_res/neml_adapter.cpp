/*
 * Opens the NEML library for its first user, keeps its function table in one static context shared
 * by all handles, and closes it after the last. The order is init, load module, process, unload
 * module, destroy. Loading copies the descriptions of the module's tensors; processing checks the
 * caller's image tensors against these copies, turns them into the runtime's records and executes
 * a graph by name. Calls into the runtime go through Run, which turns its results into this code's
 * status values.
 */
#include "super_res/neml_adapter.h"

#include <alloca.h>

#include <algorithm>
#include <cstdio>
#include <functional>
#include <new>
#include <numeric>

#include "loader.h"
#include "zox/os/lock.h"
#include "zox/os/log.h"

namespace {

// The table and the library are set when the user count leaves 0 and dropped when it returns
// there. Version, module and process calls read the table without the lock, so they must run while
// some handle is initialized.
struct {
  mosk_mutex_t mutex = MOSK_MUTEX_INIT;  // held to change the others, and to create or free a log or a backend
  uint32_t num_users = 0;
  neml_provider_t neml_fptrs = {};  // all null while the library is closed
  void* library = nullptr;
} static_ctx;

template <typename Entry, typename... Args>
int32_t Run(const char* name, Entry* entry, Args... args) {
  // An entry is null while the library is closed, or if the provider left it out; either way the
  // caller gets a status instead of a jump to null.
  if (entry == nullptr) return ZOX_FAIL_AS(name, ZOX_FAILED, "Failed to run %s, null function pointer\n");
  const neml_result_t result = entry(args...);
  if (result == 0) return ZOX_OK;
  const auto low_bits = static_cast<int32_t>(result);
  // The result is narrowed to 32 bits, and a nonzero one must not turn into success on the way:
  // 0x100000005 yields 5, but 0x100000000 has low bits of 0 and yields ZOX_FAILED.
  return ZOX_FAIL_AS(name, low_bits != 0 ? low_bits : ZOX_FAILED, "Failed to run %s, ret: %llu\n", result);
}

// Messages name an entry as it is written here.
#define NEML_RUN(entry, ...) Run("static_ctx.neml_fptrs." #entry, static_ctx.neml_fptrs.entry, __VA_ARGS__)

// ---- The library ----

int32_t load_neml_fptrs() {
  constexpr char kName[] = "NemlInterface_getProviders";
  auto* get_providers = loader_find<decltype(NemlInterface_getProviders)>(static_ctx.library, kName);
  if (get_providers == nullptr) {
    if (const char* text = loader.error()) {
      std::printf("Unable to access symbol [%s]. Error: %s", kName, text);
    } else {
      std::printf("Unable to access symbol [%s].", kName);
    }
    return ZOX_FAILED;
  }

  const neml_provider_t** providers = nullptr;
  uint32_t count = 0;
  // Called directly, not through NEML_RUN, because the table is still empty at this point.
  if (const int32_t status = Run("get_providers", get_providers, &providers, &count)) return status;
  // Exactly one provider is accepted, so there is never a choice to make between tables.
  if (count != 1) {
    ZOX_LOG(ZOX_LOG_ALWAYS, "%s: Unexpected number of providers %d\n", __func__, count);
    return ZOX_FAILED;
  }
  if (providers == nullptr || providers[0] == nullptr) return ZOX_FAILED;
  // The table is copied, but its entries point into the library and are good only while that stays
  // open.
  static_ctx.neml_fptrs = *providers[0];
  return ZOX_OK;
}

// A failure can leave the library open without a table; the caller then has to call CloseLibrary.
// `reporter` is the public function under whose name errors are logged.
int32_t OpenLibrary(const char* reporter) {
  static_ctx.library = loader.open(NEML_LIBRARY, LOADER_NOW_GLOBAL);
  if (static_ctx.library == nullptr) {
    return ZOX_FAIL_AS(reporter, ZOX_FAILED, "%s: Failed to load neml lib %s, dlerror(): %s\n", NEML_LIBRARY,
                       loader_error_text());
  }
  if (const int32_t status = load_neml_fptrs()) {
    return ZOX_FAIL_AS(reporter, status, "%s: Failed to load Neml function pointers, ret: %d\n", status);
  }
  return ZOX_OK;
}

void CloseLibrary(const char* reporter) {
  // Cleared before the library goes, so that a later call finds a null entry and not an address in
  // unloaded code.
  static_ctx.neml_fptrs = {};
  // The library is null if opening it failed. A failed close is only logged, and the handle is
  // dropped all the same.
  if (static_ctx.library != nullptr && loader.close(static_ctx.library) != 0) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to close neml library, dlerror(): %s\n", reporter, loader_error_text());
  }
  static_ctx.library = nullptr;
}

// ---- A module's tensor infos ----

int32_t fill_tensor_info(zox_neml_tensor_info_t& info, const neml_tensor_t& record) {
  if (record.encoding != NEML_ENCODING_SCALE_OFFSET) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported tensor encoding: %d\n", record.encoding);
  }
  // The dimensions are copied into the info's own array below, so the rank has to be bounded
  // first.
  if (record.rank > kNemlMaxRank) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Tensor rank %lu higher than max allowed rank %d\n", record.rank, kNemlMaxRank);
  }
  if (record.rank != 0 && record.dimensions == nullptr) return ZOX_FAILED;
  info.record = record;
  std::copy_n(record.dimensions, record.rank, info.dimensions);
  // The copied record now points at the info's own dimensions, so the caller's array isn't needed
  // after loading. In turn an info must stay where it was allocated, since its record points into
  // it.
  info.record.dimensions = info.dimensions;
  return ZOX_OK;
}

// After a failure the caller frees what there is.
int32_t tensors_info_init(zox_neml_tensors_info_t& tensors, const neml_tensor_t* records, uint32_t count) {
  // With a count of 0 or null records nothing is allocated and the next line fails, so a module
  // needs at least one input and one output. `infos` must be null on entry, which
  // zox_neml_load_module ensures by clearing the module.
  if (count != 0 && records != nullptr) tensors.infos = new (std::nothrow) zox_neml_tensor_info_t[count]{};
  if (tensors.infos == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate tensors info, cnt: %lu\n", count);
  tensors.count = count;
  for (uint32_t i = 0; i < count; ++i) {
    if (fill_tensor_info(tensors.infos[i], records[i]) != ZOX_OK) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to fill info for tensor %lu\n", i);
    }
  }
  return ZOX_OK;
}

int32_t get_module_desc_detailed(const zox_neml_module_desc_t& desc, zox_neml_module_t& module) {
  // Only the runtime's system library could read them from the binary, and that is never opened.
  if (desc.inputs == nullptr && desc.num_inputs == 0 && desc.outputs == nullptr && desc.num_outputs == 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s: NEML system library support must be enabled to fill tensor information\n");
  }
  // If the outputs fail after this, the inputs are already allocated; the caller releases both
  // with FreeInfos.
  if (const int32_t status = tensors_info_init(module.inputs, desc.inputs, desc.num_inputs)) return status;
  return tensors_info_init(module.outputs, desc.outputs, desc.num_outputs);
}

// Works on a half-filled module, as deleting null does nothing. It also clears the context
// pointer, so the context must be freed before.
void FreeInfos(zox_neml_module_t& module) {
  delete[] module.inputs.infos;
  delete[] module.outputs.infos;
  module = {};
}

// ---- Image tensors as the runtime's records ----

uint32_t Volume(const image_tensor_desc_t& desc) { return desc.height * desc.width * desc.depth; }

// The low byte of the type spells the width in bits with its hex digits: 0x32 reads as 32 bits,
// stands at index 2 and gives 1 << 2 = 4 bytes. Any other byte gives 0, which no tensor with a
// nonzero bpp_num matches.
uint32_t ElementBytes(uint32_t data_type) {
  constexpr uint8_t kSpelledBits[] = {0x08, 0x16, 0x32, 0x64};
  for (uint32_t i = 0; i < std::size(kSpelledBits); ++i) {
    if ((data_type & 0xff) == kSpelledBits[i]) return 1u << i;
  }
  return 0;
}

// Only the number of elements is compared, not the shape: dimensions 1, 224, 224, 3 and an image
// of 224 by 224 with depth 3 both give 150528. A rank of 0 counts as one element.
bool check_volume_match(const neml_tensor_t& record, const image_tensor_desc_t& desc) {
  const uint32_t expected = std::accumulate(record.dimensions, record.dimensions + record.rank, 1u, std::multiplies());
  return Volume(desc) == expected ||
         ZOX_FAIL(false, "%s: Tensor volume %zu mismatches expected tensor volume %zu\n", Volume(desc), expected);
}

bool check_bpp_match(const neml_tensor_t& record, const image_tensor_desc_t& desc) {
  const uint32_t expected = ElementBytes(record.data_type);
  if (desc.bpp_num != expected) {
    return ZOX_FAIL(false, "%s: Tensor Bpp %lu does not match expected Neml bpp %lu\n", desc.bpp_num, expected);
  }
  return desc.bpp_denom == 1 || ZOX_FAIL(false, "%s: Fractional tensor bpp not supported with Neml\n");
}

// The runtime is given just the address of plane 0, so the data must follow it without gaps. Rows
// may have no padding, and planar tensors none between planes either: 4 rows of 16 bytes need a
// stride of 16 and a plane size of 64.
bool check_tensor_tp(const image_tensor_t& tensor) {
  const image_tensor_depth_layout_t layout = tensor.desc.depth_layout;
  if (layout != IMAGE_TENSOR_INTERLEAVED && layout != IMAGE_TENSOR_PLANAR) {
    return ZOX_FAIL(false, "%s: Unknown depth layout: %d\n", layout);
  }
  image_plane_desc_t plane = {};
  image_tensor_desc_get_plane_desc(&tensor.desc, &plane);
  const uint32_t row_bytes = image_plane_desc_get_byte_width(&plane);
  const bool planes_touch = layout == IMAGE_TENSOR_INTERLEAVED || tensor.plane_size == plane.height * row_bytes;
  return (plane.stride == row_bytes && planes_touch) || ZOX_FAIL(false, "%s: Tensor must be tightly packed\n");
}

int32_t fill_tensor(const zox_neml_tensors_info_t& expected, const image_tensor_t* tensors, uint32_t count,
                    neml_tensor_t* records) {
  // This also protects `records`, which the caller sizes by the expected count and not by the
  // received one.
  if (count != expected.count) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Number of received tensors %lu mismatches number of expected tensors %lu\n", count,
                    expected.count);
  }
  for (uint32_t i = 0; i < count; ++i) {
    const image_tensor_t& tensor = tensors[i];
    // Starts from the module's own description, dimensions included; the image tensor only
    // supplies the memory, which is used in place.
    neml_tensor_t& record = records[i] = expected.infos[i].record;
    if (!check_volume_match(record, tensor.desc) || !check_bpp_match(record, tensor.desc) || !check_tensor_tp(tensor)) {
      ZOX_ERROR("%s: Provided tensor not compliant with info\n");
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to process tensor %lu\n", i);
    }
    record.memory_type = NEML_MEMORY_RAW;
    record.data = image_tensor_get_plane_ptr(&tensor, 0);
    record.data_size = Volume(tensor.desc);
  }
  return ZOX_OK;
}

}  // namespace

int32_t zox_neml_init(zox_neml_handle_t* handle) {
  if (handle == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received Null args\n");
  // Held to the end, so that two first users can't both open the library, nor a last one close it
  // in between.
  zox::CMutex mutex(&static_ctx.mutex);
  zox::LockGuard guard(mutex);
  // Lets the error path below tell whether a log was created.
  handle->log = nullptr;
  const bool first_user = static_ctx.num_users == 0;

  int32_t status = first_user ? OpenLibrary(__func__) : ZOX_OK;
  if (status == ZOX_OK) status = NEML_RUN(log_create, nullptr, NEML_LOG_LEVEL_WARN, &handle->log);
  if (status == ZOX_OK) status = NEML_RUN(backend_create, handle->log, nullptr, &handle->backend);
  if (status != ZOX_OK) {
    // Undone in reverse: freeing the log runs library code, so it precedes closing. A later user
    // leaves the library open for the others. The backend comes last in the chain, so it needs no
    // undoing.
    if (handle->log != nullptr) NEML_RUN(log_free, handle->log);
    if (first_user) CloseLibrary(__func__);
    return status;
  }
  // Only a successful init is counted, so a failed one must not be followed by destroy.
  ++static_ctx.num_users;
  return ZOX_OK;
}

void zox_neml_destroy(zox_neml_handle_t* handle) {
  if (handle == nullptr) return;
  zox::CMutex mutex(&static_ctx.mutex);
  zox::LockGuard guard(mutex);
  // The backend was created with the log and goes first; both must go before the library that
  // holds their functions.
  NEML_RUN(backend_free, handle->backend);
  NEML_RUN(log_free, handle->log);
  // Without this test the unsigned count would wrap around to UINT32_MAX.
  if (static_ctx.num_users == 0) {
    ZOX_ERROR("%s: Invalid reference count\n");
  } else if (--static_ctx.num_users == 0) {
    CloseLibrary(__func__);
  }
}

int32_t zox_neml_get_version(const zox_neml_handle_t*, neml_version_t* version) {
  if (version == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received Null args\n");
  return NEML_RUN(get_api_version, version);
}

int32_t zox_neml_load_module(const zox_neml_handle_t* handle, const zox_neml_module_desc_t* desc,
                             zox_neml_module_t* module) {
  if (handle == nullptr || desc == nullptr || module == nullptr)
    return ZOX_FAIL(ZOX_FAILED, "%s: Received Null args\n");
  *module = {};
  // The tensor infos come first, so a bad description fails before any context exists.
  int32_t status = get_module_desc_detailed(*desc, *module);
  if (status == ZOX_OK) {
    status = NEML_RUN(context_create_from_binary, handle->backend, nullptr, nullptr, desc->binary, desc->binary_size,
                      &module->context, nullptr);
  }
  // The module is left empty, with nothing to unload.
  if (status != ZOX_OK) FreeInfos(*module);
  return status;
}

void zox_neml_unload_module(zox_neml_module_t* module) {
  if (module == nullptr) return;
  // Needs the function table, so unload modules before the last handle is destroyed.
  NEML_RUN(context_free, module->context, nullptr);
  FreeInfos(*module);
}

int32_t zox_neml_module_process(const zox_neml_module_t* module, const char* graph_name, const image_tensor_t* inputs,
                                uint32_t num_inputs, image_tensor_t* outputs, uint32_t num_outputs) {
  if (module == nullptr || graph_name == nullptr || (inputs == nullptr && num_inputs != 0) ||
      (outputs == nullptr && num_outputs != 0)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Received Null args\n");
  }
  const size_t num_records = size_t{module->inputs.count} + module->outputs.count;
  // One stack block holds both lists, inputs first: with 2 inputs and 1 output, three records and
  // `out_records` at index 2. It lasts until this function returns, so it must not be kept beyond
  // that.
  auto* in_records = static_cast<neml_tensor_t*>(alloca(num_records * sizeof(neml_tensor_t)));
  neml_tensor_t* out_records = in_records + module->inputs.count;
  if (const int32_t status = fill_tensor(module->inputs, inputs, num_inputs, in_records)) return status;
  if (const int32_t status = fill_tensor(module->outputs, outputs, num_outputs, out_records)) return status;

  neml_handle_t graph = nullptr;
  // The graph is looked up on every call; the module stores only its context.
  if (const int32_t status = NEML_RUN(graph_retrieve, module->context, graph_name, &graph)) return status;
  return NEML_RUN(graph_execute, graph, in_records, num_inputs, out_records, num_outputs, nullptr, nullptr);
}
