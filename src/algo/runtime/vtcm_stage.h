// Moves per-block arrays and luma planes into the fast memory and back. A function's name is a verb and a kind, such as
// VtcmLoadDruskStats.
//
// The library's own stages stage nothing: they call the kernels' cores on the data where it lies.
// These functions serve callers of the exported SEBU_ kernels, which insist on staged arrays.
//
// | Verb          | What it does                                                       | Result              |
// |---------------|--------------------------------------------------------------------|---------------------|
// | VtcmAlloc     | puts a new block of the heap table into `alternate`                | its address or 0    |
// | VtcmAllocZero | the same, zeroed                                                   | its address or 0    |
// | VtcmFree      | gives the block in `alternate` back                                | the table's         |
// | VtcmLoad      | allocates, copies in, exchanges the two pointers, inverts `staged` | 0, or 1: no room    |
// | VtcmUnload    | exchanges and inverts again, copies out, frees                     | 0, or 1: not staged |
// | VtcmSave      | copies out; the array stays staged                                 | 0, or 1: not staged |
// | VtcmAllocCopy | copies `src` into a new block, which both pointers of `dst` name   | its address or 0    |
//
// `one_page` non-zero: the block may not cross a page border. After a failure the data is where it was. Several threads
// may stage different descriptors at once; none may be loaded twice without an unload between.
#pragma once

#include <cstdint>

#include "heap_tab.h"
#include "zod_mv.h"
#include "zox/types.h"

// Each kind has Alloc, Free, Load and Unload. The lists give its name and the bytes of an element.
#define ZOD_STAGED_KINDS(X) X(Mv, 2) X(Mv16, 4) X(MeInfo, 2) X(DruskStats, 8) X(Info, 2) X(InfoAux1, 2) X(TempDiff, 8)
#define ZOD_STAGED_KINDS_WITH_ZERO(X) X(Mv, 2) X(Mv16, 4) X(MeInfo, 2) X(DruskStats, 8) X(Info, 2) X(TempDiff, 8)
#define ZOD_STAGED_KINDS_WITH_COPIES(X) X(Mv, 2) X(Info, 2)

#define ZOD_DECLARE_STAGING(Kind, element_bytes)                                         \
  ZOX_API uintptr_t VtcmAlloc##Kind(heap_tab_t* heap, MvArrDesc_s* array, int one_page); \
  ZOX_API int VtcmFree##Kind(heap_tab_t* heap, MvArrDesc_s* array);                      \
  ZOX_API int VtcmLoad##Kind(heap_tab_t* heap, MvArrDesc_s* array, int one_page);        \
  ZOX_API int VtcmUnload##Kind(heap_tab_t* heap, MvArrDesc_s* array);
ZOD_STAGED_KINDS(ZOD_DECLARE_STAGING)
#undef ZOD_DECLARE_STAGING

#define ZOD_DECLARE_ZERO(Kind, element_bytes) \
  ZOX_API uintptr_t VtcmAllocZero##Kind(heap_tab_t* heap, MvArrDesc_s* array, int one_page);
ZOD_STAGED_KINDS_WITH_ZERO(ZOD_DECLARE_ZERO)
#undef ZOD_DECLARE_ZERO

#define ZOD_DECLARE_COPIES(Kind, element_bytes)                     \
  ZOX_API int VtcmSave##Kind(heap_tab_t* heap, MvArrDesc_s* array); \
  ZOX_API uintptr_t VtcmAllocCopy##Kind(heap_tab_t* heap, MvArrDesc_s* dst, const MvArrDesc_s* src, int one_page);
ZOD_STAGED_KINDS_WITH_COPIES(ZOD_DECLARE_COPIES)
#undef ZOD_DECLARE_COPIES

// The visible rows of the luma plane; chroma is never staged.
ZOX_API uintptr_t VtcmAllocLumaFrame(heap_tab_t* heap, FrameBuf* frame, const FrameBufDim* dim, int one_page);
ZOX_API uintptr_t VtcmAllocZeroLumaFrame(heap_tab_t* heap, FrameBuf* frame, const FrameBufDim* dim, int one_page);
ZOX_API int VtcmFreeLumaFrame(heap_tab_t* heap, FrameBuf* frame, const FrameBufDim* dim);
ZOX_API int VtcmLoadLumaFrame(heap_tab_t* heap, FrameBuf* frame, const FrameBufDim* dim, int one_page);
ZOX_API int VtcmUnloadLumaFrame(heap_tab_t* heap, FrameBuf* frame, const FrameBufDim* dim);
