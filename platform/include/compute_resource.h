// The compute-resource manager, which lends out the processor's fast vector memory (VTCM), and the
// processor's configuration table, which says where that memory lies.
//
//   for one use:    attr_init, attr_set_...;  acquire, attr_get_vtcm_ptr_v2, release
//   in cache mode:  attr_init, attr_set_..., acquire;
//                   any number of { acquire_cached, attr_get_vtcm_ptr_v2, release_cached };  release
//
// Every holder gets a block of its own, 16 MiB large and aligned to 16 MiB; its content is undefined.
// Each manager call may be missing at run time: product code goes through the table `compute_res`
// and tests the entry first. Calls that return `int` give 0 for success.
#pragma once

#include <cstdint>

constexpr uint32_t COMPUTE_RES_MAX_PAGE_ENTRIES = 8;

struct compute_res_vtcm_page_t {
  uint32_t page_size;
  uint32_t page_count;
};

struct compute_res_vtcm_layout_t {
  uint32_t unused;
  uint32_t count;  // entries of `pages`
  compute_res_vtcm_page_t pages[COMPUTE_RES_MAX_PAGE_ENTRIES];
};

// A request. The caller owns the record; only the manager reads and writes its fields.
struct compute_res_attr_t {
  uint32_t size;
  uint32_t min_page_size;
  uint32_t min_size;
  uint32_t cached;
  uint32_t handle;  // of the last acquisition
  uint32_t reserved[11];
};
static_assert(sizeof(compute_res_attr_t) == 64);

// Any of the four outputs may be null.
int compute_resource_query_VTCM(uint32_t application_id, uint32_t* size, compute_res_vtcm_layout_t* layout,
                                uint32_t* free_size, compute_res_vtcm_layout_t* free_layout);
int compute_resource_attr_init(compute_res_attr_t* attr);
// Asks for `size` bytes; where there are fewer, for all there are, if that is at least `min_size`
// (0 = nothing less will do).
int compute_resource_attr_set_vtcm_param_v2(compute_res_attr_t* attr, uint32_t size, uint32_t min_page_size,
                                            uint32_t min_size);
int compute_resource_attr_set_cache_mode(compute_res_attr_t* attr, uint8_t cached);
// Returns a handle, 0 on failure. In cache mode the handle holds no memory yet.
uint32_t compute_resource_acquire(compute_res_attr_t* attr, uint32_t timeout_us);
int compute_resource_acquire_cached(uint32_t handle, uint32_t timeout_us);
// The memory held for `attr`, and how much of it was granted.
int compute_resource_attr_get_vtcm_ptr_v2(compute_res_attr_t* attr, void** address, uint32_t* size);
// Gives the memory back and keeps the handle.
int compute_resource_release_cached(uint32_t handle);
int compute_resource_release(uint32_t handle);

// A null entry is a call that the platform does not have.
struct ComputeResCalls {
  decltype(&compute_resource_query_VTCM) query_VTCM;
  decltype(&compute_resource_attr_init) attr_init;
  decltype(&compute_resource_attr_set_vtcm_param_v2) attr_set_vtcm_param_v2;
  decltype(&compute_resource_attr_set_cache_mode) attr_set_cache_mode;
  decltype(&compute_resource_acquire) acquire;
  decltype(&compute_resource_acquire_cached) acquire_cached;
  decltype(&compute_resource_attr_get_vtcm_ptr_v2) attr_get_vtcm_ptr_v2;
  decltype(&compute_resource_release_cached) release_cached;
  decltype(&compute_resource_release) release;
};

extern ComputeResCalls compute_res;

// ---- The configuration table, at physical address get_cfgbase() << CFG_BASE_SHIFT ----

constexpr uint32_t CFG_BASE_SHIFT = 5;
constexpr uint32_t CFG_VTCM_BASE_OFFSET = 56;  // word: the first block's address >> CFG_VTCM_BASE_SHIFT
constexpr uint32_t CFG_VTCM_BASE_SHIFT = 16;   // shift it back in 64 bits
constexpr uint32_t CFG_VTCM_SIZE_OFFSET = 60;  // word: the block's size >> CFG_VTCM_SIZE_SHIFT
constexpr uint32_t CFG_VTCM_SIZE_SHIFT = 10;

// The processor's configuration-base register.
uint32_t get_cfgbase();
// The word at physical address base + offset.
uint32_t memphy(uint32_t base, uint32_t offset);
