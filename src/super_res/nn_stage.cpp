/*
 * Carries a context through its states and runs one network from a table that the whole process
 * shares. The first load opens the network library and loads a runtime module for each descriptor
 * at the same index, so one index serves both arrays. Opening picks an index and derives the
 * tensor shapes from that descriptor; processing checks the tensors against those shapes, picks
 * again and runs the module. Reference counts, changed under the module mutex, decide when the
 * runtime and the table are set up and torn down.
 */
#include "super_res/nn_stage.h"

#include <new>
#include <tuple>

#include "loader.h"
#include "super_res/limits.h"
#include "super_res/neml_adapter.h"
#include "super_res/scale.h"
#include "super_res_networks.h"
#include "zox/os/lock.h"
#include "zox/os/log.h"

using zod::super_res::CheckAlive;
using zod::super_res::CheckState;
using zod::super_res::IsAlive;

namespace {

// Bounds both input sides. load_modules refuses a descriptor that exceeds it, so the worst-case
// sizes worked out from it hold for the loaded modules.
constexpr uint32_t kMaxInSide = 2560;
constexpr uint32_t kMaxOutSide = 3840;
constexpr uint32_t kPlaneAlignment = 128;
constexpr uint32_t kInDepth = 3;          // Y, U, V
constexpr uint32_t kMaxOutDepth = 3 * 3;  // a block of output pixels
constexpr super_res_nn_ctrls_t kDefaultCtrls = {.quality = 0};
constexpr super_res_nn_ctrls_limits_t kCtrlsLimits = {.quality_min = 0, .quality_max = 3};

// One instance serves the process. A count of zero means that its part is not set up and the next
// init or load has to do it; a count rises after that work has succeeded.
struct super_res_nn_shared_t {
  // Held to change all that follows the two. Who holds a reference to the modules reads their table without it.
  // The adapter takes its own mutex inside.
  mosk_mutex_t module_mutex = MOSK_MUTEX_INIT;
  mosk_mutex_t execution_mutex = MOSK_MUTEX_INIT;  // held while a network runs, and with no other
  uint32_t handle_refs = 0;
  uint32_t module_refs = 0;
  zox_neml_handle_t handle = {};
  zox_neml_module_t* modules = nullptr;  // one for each descriptor
  void* library = nullptr;
  const super_res_nn_module_desc_t* descs = nullptr;  // the library's
  uint32_t num_modules = 0;
} shared;

// mutex_ has to stay declared before guard_: members are built in that order and destroyed in
// reverse, so the guard unlocks while the wrapper still exists.
class Lock {
 public:
  explicit Lock(mosk_mutex_t& mutex) : mutex_(&mutex) {}

 private:
  zox::CMutex mutex_;
  zox::LockGuard<zox::CMutex> guard_{mutex_};
};

// ---- The table of modules ----

template <typename Function>
bool FindEntry(const char* name, Function*& entry) {
  entry = loader_find<Function>(shared.library, name);
  if (entry != nullptr) return true;
  if (const char* text = loader.error())
    return ZOX_FAIL_AS(name, false, "Unable to access symbol [%s]. Error: %s", text);
  return ZOX_FAIL_AS(name, false, "Unable to access symbol [%s].");
}

// A failure here can leave the library open and some fields set. Nothing is undone on the spot:
// super_res_nn_load_modules then calls unload_modules, which closes and clears.
int32_t load_nn_modules_desc_grp() {
  shared.library = loader.open(SUPER_RES_NETWORKS_LIBRARY, LOADER_NOW_GLOBAL);
  if (shared.library == nullptr) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to load networks lib %s, dlerror(): %s\n", SUPER_RES_NETWORKS_LIBRARY,
                    loader_error_text());
  }
  decltype(&super_res_networks_get_nn_module_desc_grp) get_descs;
  decltype(&super_res_networks_get_num_nn_modules) get_count;
  decltype(&super_res_networks_get_api_version) get_version;
  if (!FindEntry("super_res_networks_get_nn_module_desc_grp", get_descs) ||
      !FindEntry("super_res_networks_get_num_nn_modules", get_count) ||
      !FindEntry("super_res_networks_get_api_version", get_version)) {
    return ZOX_FAILED;
  }
  // Comes before the table is fetched, because the descriptors are read with the layout that the
  // header gives them.
  if (get_version() != SUPER_RES_NETWORKS_API_VERSION) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Incompatible API version for networks lib\n");
  }
  shared.descs = get_descs();
  shared.num_modules = get_count();
  // An empty table is accepted, even with a null pointer. Loading then succeeds, and find_module
  // returns 0, which equals the count and so means none.
  if (shared.num_modules != 0 && shared.descs == nullptr) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid network descriptor configuration\n");
  }
  return ZOX_OK;
}

void unload_modules_desc_grp() {
  if (shared.library != nullptr && loader.close(shared.library) != 0) {
    ZOX_ERROR("%s: Failed to close networks lib, dlerror(): %s\n", loader_error_text());
  }
  shared.library = nullptr;
  shared.descs = nullptr;
  shared.num_modules = 0;
}

// The library goes last: the graph names are its.
void unload_modules(uint32_t num_loaded) {
  // After a failed load, num_loaded can be smaller than the table. The entries from there on hold
  // no loaded module and must not reach the adapter.
  for (uint32_t i = 0; i < num_loaded; ++i) {
    zox_neml_unload_module(&shared.modules[i]);
    ZOX_LOG(ZOX_LOG_MEDIUM, "%s: Unloaded module %s\n", __func__, shared.descs[i].graph_name);
  }
  // Null when the library did not open, the table was empty or the allocation failed; delete[]
  // accepts that.
  delete[] shared.modules;
  shared.modules = nullptr;
  unload_modules_desc_grp();
}

// Counts in `num_loaded` what the caller has to unload after a failure.
int32_t load_modules(uint32_t& num_loaded) {
  if (const int32_t status = load_nn_modules_desc_grp()) return status;
  if (shared.num_modules == 0) return ZOX_OK;
  shared.modules = new (std::nothrow) zox_neml_module_t[shared.num_modules];
  if (shared.modules == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate NEML module group\n");

  // The caller's counter is the loop index and moves on after a successful load. If the entry at
  // index 2 of 5 fails, it stays at 2, and entries 0 and 1 are unloaded.
  for (; num_loaded < shared.num_modules; ++num_loaded) {
    const super_res_nn_module_desc_t& desc = shared.descs[num_loaded];
    zox_neml_module_t& module = shared.modules[num_loaded];
    if (desc.max_in_width > kMaxInSide || desc.max_in_height > kMaxInSide) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to load model %s, resolution larger than maximum allowed\n",
                      desc.graph_name);
    }
    if (const int32_t status = zox_neml_load_module(&shared.handle, &desc.neml, &module)) {
      return ZOX_FAIL(status, "%s: Failed to load model %s, ret: %d\n", desc.graph_name, status);
    }
    ZOX_LOG(ZOX_LOG_MEDIUM, "Loaded module %s, in_tensors: %lu out_tensors: %lu\n", desc.graph_name,
            module.inputs.count, module.outputs.count);
  }
  return ZOX_OK;
}

// The number of modules stands for none.
uint32_t find_module(const super_res_nn_open_params_t& params) {
  uint32_t best = shared.num_modules;
  super_res_scale_t scale;
  if (get_scale_factor(params.out_width, params.out_height, params.in_width, params.in_height, &scale)) return best;

  uint32_t best_cost = UINT32_MAX;
  for (uint32_t i = 0; i < shared.num_modules; ++i) {
    const super_res_nn_module_desc_t& desc = shared.descs[i];
    // Numerator and denominator are compared separately, so a descriptor that says 6/4 does not
    // serve a scale of 3/2.
    const bool fits = params.in_width <= desc.max_in_width && params.in_height <= desc.max_in_height &&
                      desc.scale_num == scale.num && desc.scale_den == scale.den;
    // The strict comparison keeps the first of equals: costs 7, 5, 5 give index 1. A cost of
    // UINT32_MAX is never chosen, and an `enabled` other than 1 counts as off.
    if (fits && desc.enabled == 1 && desc.cost < best_cost) {
      best = i;
      best_cost = desc.cost;
    }
  }
  return best;
}

// ---- Limits and tensors ----

void GetLimits(const super_res_nn_ctx_t* ctx, uint32_t max_side, super_res_limits_t* limits) {
  if (limits == nullptr || !IsAlive(ctx)) return super_res_limits_nullify(limits);
  *limits = {.max_width = max_side,
             .max_height = max_side,
             .width_alignment = 1,
             .height_alignment = 1,
             .addr_alignment = kPlaneAlignment,
             .stride_alignment = 1};
}

// The stride alignment of 1 keeps rows packed, as the adapter requires. Fields not named here,
// such as the pads and manual strides, keep their defaults, and query_tensor_compliant compares
// those too.
image_tensor_desc_t TensorDesc(uint32_t width, uint32_t height, uint32_t depth) {
  return {.height = height,
          .width = width,
          .depth = depth,
          .bpp_num = 1,
          .bpp_denom = 1,
          .depth_layout = IMAGE_TENSOR_INTERLEAVED,
          .stride_align = 1,
          .plane_align = kPlaneAlignment};
}

// The input's side serves for the output as well: that tensor has the module's input size divided
// by the scale's denominator, and the enlargement lies in the depth. Before any alignment, 2560 x
// 2560 x 3 is 19,660,800 bytes, and a depth of 9 makes 58,982,400. A context that is not alive
// gets 0.
uint32_t WorstCaseTensorSize(const super_res_nn_ctx_t* ctx, uint32_t depth) {
  const image_tensor_desc_t desc = TensorDesc(kMaxInSide, kMaxInSide, depth);
  return IsAlive(ctx) ? image_tensor_desc_get_recommended_buf_size(&desc) : 0;
}

// Compares the shape field by field, through tuples of references. The tile plays no part: where
// the picture lies is left to the caller.
bool query_tensor_compliant(const image_tensor_t& tensor, const super_res_nn_tensor_config_t& config) {
  const auto fields = [](const image_tensor_desc_t& d) {
    return std::tie(d.height, d.width, d.depth, d.bpp_num, d.bpp_denom, d.pad_left, d.pad_top, d.pad_right,
                    d.pad_bottom, d.depth_layout, d.stride_align, d.plane_align, d.manual_stride, d.manual_scanlines);
  };
  return fields(tensor.desc) == fields(config.desc);
}

// These four values are what open builds the tensor configurations from. If it comes to use
// another one, that has to be compared here too.
bool TakeTheSameTensors(const super_res_nn_module_desc_t& a, const super_res_nn_module_desc_t& b) {
  return a.max_in_width == b.max_in_width && a.max_in_height == b.max_in_height && a.scale_num == b.scale_num &&
         a.scale_den == b.scale_den;
}

// The caller needs a reference to the modules, which keeps the table in place without the module
// mutex.
int32_t process_main(uint32_t index, const image_tensor_t* in, image_tensor_t* out,
                     super_res_nn_quant_params_t* quant) {
  const zox_neml_module_t& module = shared.modules[index];
  const char* graph_name = shared.descs[index].graph_name;
  const Lock lock(shared.execution_mutex);
  if (const int32_t status = zox_neml_module_process(&module, graph_name, in, 1, out, 1)) {
    return ZOX_FAIL(status, "%s: Failed to process graph %s\n", graph_name);
  }
  // Index 0 exists, since a loaded module has at least one output. `quant` is written after a
  // successful run and left alone by a failed one.
  const neml_tensor_t& output = module.outputs.infos[0].record;
  if (quant != nullptr) *quant = {output.scale, output.offset};
  return ZOX_OK;
}

}  // namespace

int32_t super_res_nn_init(super_res_nn_ctx_t* ctx) {
  if (ctx == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args\n");
  ctx->ctrls = kDefaultCtrls;
  const Lock lock(shared.module_mutex);
  // The count goes up further down, after success, so a failed start leaves it at zero and the
  // next init tries again.
  if (const int32_t status = shared.handle_refs == 0 ? zox_neml_init(&shared.handle) : ZOX_OK) {
    return ZOX_FAIL_AS("init_main", status, "%s: Failed to initialize Neml handle\n");
  }
  neml_version_t version = {};
  zox_neml_get_version(&shared.handle, &version);
  ZOX_LOG(ZOX_LOG_MEDIUM, "Neml Version: %lu.%lu.%lu\n", version.major, version.minor, version.patch);
  ++shared.handle_refs;
  ctx->state = SUPER_RES_INITIALIZED;
  return ZOX_OK;
}

// Walks back from whatever state the context is in. The tests follow one another without else,
// because a close leaves the state at PREPARED, which the second test then picks up.
void super_res_nn_destroy(super_res_nn_ctx_t* ctx) {
  if (!IsAlive(ctx)) return;
  if (ctx->state == SUPER_RES_OPEN && super_res_nn_close(ctx) != ZOX_OK) {
    ZOX_ERROR("%s: Failed to close SuperRes session\n");
  }
  if (ctx->state == SUPER_RES_PREPARED && super_res_nn_unload_modules(ctx) != ZOX_OK) {
    ZOX_ERROR("%s: Failed to unload modules from SuperRes\n");
  }
  // Taken after the two steps above, since unloading takes this mutex itself. The runtime goes
  // after the modules, which were loaded through its handle.
  const Lock lock(shared.module_mutex);
  if (shared.handle_refs != 0 && --shared.handle_refs == 0) zox_neml_destroy(&shared.handle);
  ctx->state = SUPER_RES_DESTROYED;
}

int32_t super_res_nn_load_modules(super_res_nn_ctx_t* ctx) {
  if (const int32_t status = CheckState(__func__, "load modules", SUPER_RES_INITIALIZED, ctx)) return status;
  const Lock lock(shared.module_mutex);
  uint32_t num_loaded = 0;
  // Later contexts find the table in place and just add a reference. On failure the count and the
  // state stay as they were.
  if (const int32_t status = shared.module_refs == 0 ? load_modules(num_loaded) : ZOX_OK) {
    unload_modules(num_loaded);
    return status;
  }
  ++shared.module_refs;
  ctx->state = SUPER_RES_PREPARED;
  return ZOX_OK;
}

int32_t super_res_nn_unload_modules(super_res_nn_ctx_t* ctx) {
  if (const int32_t status = CheckState(__func__, "unload modules", SUPER_RES_PREPARED, ctx)) return status;
  const Lock lock(shared.module_mutex);
  if (shared.module_refs != 0 && --shared.module_refs == 0) unload_modules(shared.num_modules);
  ctx->state = SUPER_RES_INITIALIZED;
  return ZOX_OK;
}

uint32_t super_res_nn_query_open_params_supported(const super_res_nn_ctx_t* ctx,
                                                  const super_res_nn_open_params_t* params) {
  super_res_limits_t in_limits, out_limits;
  super_res_nn_get_in_limits(ctx, &in_limits);
  super_res_nn_get_out_limits(ctx, &out_limits);
  // For a context that is not alive the limits are the nullified ones, and this test has to turn
  // it away: ctx->state is read below.
  if (params == nullptr || !super_res_limits_query_res_compliant(&in_limits, params->in_width, params->in_height) ||
      !super_res_limits_query_res_compliant(&out_limits, params->out_width, params->out_height)) {
    return 0;
  }
  // Search and comparison sit in one call, so that where the lock is taken it covers both reads of
  // the table.
  const auto has_module = [=] { return find_module(*params) < shared.num_modules; };
  if (ctx->state != SUPER_RES_INITIALIZED) return has_module();
  const Lock lock(shared.module_mutex);  // without a reference, the table can come and go
  return has_module();
}

void super_res_nn_get_in_limits(const super_res_nn_ctx_t* ctx, super_res_limits_t* limits) {
  GetLimits(ctx, kMaxInSide, limits);
}

void super_res_nn_get_out_limits(const super_res_nn_ctx_t* ctx, super_res_limits_t* limits) {
  GetLimits(ctx, kMaxOutSide, limits);
}

uint32_t super_res_nn_get_worst_case_in_tensor_size(const super_res_nn_ctx_t* ctx) {
  return WorstCaseTensorSize(ctx, kInDepth);
}

uint32_t super_res_nn_get_worst_case_out_tensor_size(const super_res_nn_ctx_t* ctx) {
  return WorstCaseTensorSize(ctx, kMaxOutDepth);
}

int32_t super_res_nn_get_default_ctrls(const super_res_nn_ctx_t* ctx, super_res_nn_ctrls_t* ctrls) {
  if (const int32_t status = CheckAlive(__func__, "get controls", ctx, ctrls)) return status;
  *ctrls = kDefaultCtrls;
  return ZOX_OK;
}

int32_t super_res_nn_ctrls_get_limits(const super_res_nn_ctx_t* ctx, super_res_nn_ctrls_limits_t* limits) {
  if (const int32_t status = CheckAlive(__func__, "get control limits", ctx, limits)) return status;
  *limits = kCtrlsLimits;
  return ZOX_OK;
}

int32_t super_res_nn_get_ctrls(const super_res_nn_ctx_t* ctx, super_res_nn_ctrls_t* ctrls) {
  if (const int32_t status = CheckAlive(__func__, "get controls", ctx, ctrls)) return status;
  *ctrls = ctx->ctrls;
  return ZOX_OK;
}

int32_t super_res_nn_set_ctrls(super_res_nn_ctx_t* ctx, const super_res_nn_ctrls_t* ctrls) {
  if (const int32_t status = CheckAlive(__func__, "set controls", ctx, ctrls)) return status;
  // The lower limit is 0 and the value unsigned, so one comparison is enough. A refused set leaves
  // the earlier controls in force.
  if (ctrls->quality > kCtrlsLimits.quality_max) {
    return ZOX_FAIL_AS("validate_ctrls", ZOX_FAILED, "%s: Received invalid quality control: %ld\n", ctrls->quality);
  }
  ctx->ctrls = *ctrls;
  return ZOX_OK;
}

int32_t super_res_nn_open(super_res_nn_ctx_t* ctx, const super_res_nn_open_params_t* params) {
  if (const int32_t status = CheckState(__func__, "open", SUPER_RES_PREPARED, ctx, params)) return status;
  if (!super_res_nn_query_open_params_supported(ctx, params)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported open params\n");
  }
  ctx->module_index = find_module(*params);  // the query has found one
  const super_res_nn_module_desc_t& module = shared.descs[ctx->module_index];
  // A module for 1280 x 720 at 3/2 has an output tensor of 640 x 360 with depth 9, since 2 x 2
  // input pixels become 3 x 3 output pixels. A 960 x 540 picture fills 480 x 270 of it, which
  // stands for 1440 x 810.
  const uint32_t den = module.scale_den;
  ctx->tensor_configs = {
      .in = {TensorDesc(module.max_in_width, module.max_in_height, kInDepth),
             {.width = params->in_width, .height = params->in_height}},
      .out = {TensorDesc(module.max_in_width / den, module.max_in_height / den, module.scale_num * module.scale_num),
              {.width = params->in_width / den, .height = params->in_height / den}},
  };
  ctx->open_params = *params;
  ctx->state = SUPER_RES_OPEN;
  return ZOX_OK;
}

int32_t super_res_nn_close(super_res_nn_ctx_t* ctx) {
  if (const int32_t status = CheckState(__func__, "close", SUPER_RES_OPEN, ctx)) return status;
  // The modules stay loaded, and the context can be opened again with other parameters.
  ctx->state = SUPER_RES_PREPARED;
  return ZOX_OK;
}

int32_t super_res_nn_get_tensor_configs(const super_res_nn_ctx_t* ctx, super_res_nn_tensor_configs_t* configs) {
  if (const int32_t status = CheckState(__func__, "get tensor configs", SUPER_RES_OPEN, ctx, configs)) return status;
  *configs = ctx->tensor_configs;
  return ZOX_OK;
}

int32_t super_res_nn_process(super_res_nn_ctx_t* ctx, const image_tensor_t* in, image_tensor_t* out,
                             super_res_nn_quant_params_t* quant) {
  if (const int32_t status = CheckState(__func__, "process", SUPER_RES_OPEN, ctx, in, out)) return status;
  if (!query_tensor_compliant(*in, ctx->tensor_configs.in)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Received non-compliant input tensor\n");
  }
  if (!query_tensor_compliant(*out, ctx->tensor_configs.out)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Received non-compliant output tensor\n");
  }
  // The table is the library's, which may change costs and switches while it is open.
  const uint32_t index = find_module(ctx->open_params);
  if (index == shared.num_modules) return ZOX_FAIL(ZOX_FAILED, "%s: No valid module found for execution\n");
  // The tensors have been checked against the shapes from open, so a replacement must have the
  // same ones. A larger module is refused here even if the picture would fit in it.
  if (!TakeTheSameTensors(shared.descs[index], shared.descs[ctx->module_index])) {
    return ZOX_FAIL(ZOX_FAILED, "%s: New module found does not match the parameters passed in at open\n");
  }
  ctx->module_index = index;
  return process_main(index, in, out, quant);
}
