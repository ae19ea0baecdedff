// The tables of optional calls. This platform has them all.
#include "compute_resource.h"
#include "plon.h"

// Fills two global tables of function pointers with this platform's own functions, so a call
// through a table reaches the same code as a direct call.
PlonCalls plon = {
    .set_runtime_logging_params = PLON_setTAMORuntimeLoggingParams,
    .debug_runtime = PLON_debug_runtime,
    .debug_v2 = PLON_debug_v2,
    .debug = PLON_debug,
    .mmap = PLON_mmap,
    .mmap_get = PLON_mmap_get,
    .mmap_put = PLON_mmap_put,
};

// Designated initializers must keep the order in which the struct declares its fields.
ComputeResCalls compute_res = {
    .query_VTCM = compute_resource_query_VTCM,
    .attr_init = compute_resource_attr_init,
    .attr_set_vtcm_param_v2 = compute_resource_attr_set_vtcm_param_v2,
    .attr_set_cache_mode = compute_resource_attr_set_cache_mode,
    .acquire = compute_resource_acquire,
    .acquire_cached = compute_resource_acquire_cached,
    .attr_get_vtcm_ptr_v2 = compute_resource_attr_get_vtcm_ptr_v2,
    .release_cached = compute_resource_release_cached,
    .release = compute_resource_release,
};
