#include "algo/runtime/heap_tab_mgr.h"

#include "zox/os/log.h"

namespace zod::algo::utils {

HeapTabMgr::HeapTabMgr(heap_tab_t* heap, zod_vtcm_ctx* vtcm)
    : heap_(heap), vtcm_(vtcm), held_on_entry_(zod_vtcm_acquired(vtcm) != 0), acquired_(held_on_entry_) {}

HeapTabMgr::~HeapTabMgr() {
  if (!held_on_entry_) {
    Release();
    return;
  }
  EndHeap();
  if (VtcmAcquire() != ZOX_OK) ZOX_ERROR("%s: Vtcm could not be reaquired upon exit\n");
}

int32_t HeapTabMgr::VtcmAcquire() {
  if (acquired_) return ZOX_OK;
  if (const int32_t status = zod_vtcm_acquire(vtcm_, kVtcmTimeoutUs))
    return ZOX_FAIL(status, "%s: Unable to acquire vtcm\n");
  acquired_ = true;
  return ZOX_OK;
}

int32_t HeapTabMgr::HeapTabSetup(bool release_on_failure) {
  if (const int32_t status = VtcmAcquire()) return status;
  EndHeap();
  const auto address = reinterpret_cast<uintptr_t>(zod_vtcm_get_ptr(vtcm_));
  heap_ready_ = heap_tab_init(heap_, address, zod_vtcm_get_size(vtcm_), /*clear=*/0) == ZOX_OK;
  if (heap_ready_) return ZOX_OK;
  ZOX_ERROR("%s: Unable to initialize the heap tab\n");
  if (release_on_failure) Release();
  return ZOX_FAILED;
}

void HeapTabMgr::Release() {
  EndHeap();
  if (acquired_) zod_vtcm_release(vtcm_);
  acquired_ = false;
}

void HeapTabMgr::EndHeap() {
  if (heap_ready_) heap_tab_done(heap_);
  heap_ready_ = false;
}

}  // namespace zod::algo::utils
