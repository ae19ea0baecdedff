// The scope in which a module has a heap in the fast memory.
//
//   HeapTabMgr scope(&ctx.heap, vtcm);
//   if (int status = scope.HeapTabSetup()) return status;
//   ... heap_tab_allocate ...
//   scope.Release();                  // lends the memory out; all blocks are gone
//   status = scope.HeapTabSetup();    // takes it back
//
// However the scope ends, the memory is left as it was found: held or not held.
#pragma once

#include <cstdint>

#include "heap_tab.h"
#include "zod_vtcm.h"

namespace zod::algo::utils {

class HeapTabMgr {
 public:
  HeapTabMgr(heap_tab_t* heap, zod_vtcm_ctx* vtcm);
  ~HeapTabMgr();
  HeapTabMgr(const HeapTabMgr&) = delete;
  HeapTabMgr& operator=(const HeapTabMgr&) = delete;

  // Acquires the memory unless this scope holds it.
  int32_t VtcmAcquire();

  // Acquires the memory and starts an empty heap over it.
  int32_t HeapTabSetup(bool release_on_failure);
  int32_t HeapTabSetup() { return HeapTabSetup(!held_on_entry_); }

  // Ends the heap and gives the memory back.
  void Release();

  heap_tab_t* heap() const { return heap_; }

 private:
  void EndHeap();

  heap_tab_t* const heap_;
  zod_vtcm_ctx* const vtcm_;
  const bool held_on_entry_;
  bool acquired_;
  bool heap_ready_ = false;
};

}  // namespace zod::algo::utils
