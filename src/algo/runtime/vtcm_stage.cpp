#include "algo/runtime/vtcm_stage.h"

#include <cstring>
#include <utility>

#include "zox/os/log.h"
#include "zox/types.h"

namespace {

// The fields of an array's or a frame's record that staging works on.
template <class Pointer>
class Staging {
 public:
  Staging(heap_tab_t* heap, Pointer& data, Pointer& alternate, uint8_t& staged, uint32_t bytes)
      : heap_(heap), data_(data), alternate_(alternate), staged_(staged), bytes_(bytes) {}

  // A failure is logged under `name`.
  uintptr_t Alloc(const char* name, int one_page) {
    const uintptr_t block = heap_tab_allocate(heap_, bytes_, one_page);
    if (block == 0) {
      ZOX_LOG(ZOX_LOG_ERROR, "%s Error: Heap allocation size=%d faild!\n", name, static_cast<int>(bytes_));
      return 0;
    }
    alternate_ = reinterpret_cast<Pointer>(block);
    return block;
  }

  uintptr_t AllocZero(const char* name, int one_page) {
    const uintptr_t block = Alloc(name, one_page);
    if (block != 0) std::memset(alternate_, 0, bytes_);
    return block;
  }

  int Free() { return heap_tab_free(heap_, reinterpret_cast<uintptr_t>(std::exchange(alternate_, nullptr))); }

  int Load(const char* name, int one_page) {
    if (Alloc(name, one_page) == 0) return ZOX_FAILED;
    std::memcpy(alternate_, data_, bytes_);
    Exchange();
    return ZOX_OK;
  }

  int Save() {
    if (data_ == nullptr || alternate_ == nullptr) return ZOX_FAILED;
    if (data_ != alternate_) std::memcpy(alternate_, data_, bytes_);  // after AllocCopy both name one block
    return ZOX_OK;
  }

  int Unload() {
    if (Save() != ZOX_OK) return ZOX_FAILED;
    Exchange();
    Free();
    return ZOX_OK;
  }

 private:
  void Exchange() {
    std::swap(data_, alternate_);
    staged_ = !staged_;
  }

  heap_tab_t* heap_;
  Pointer& data_;
  Pointer& alternate_;
  uint8_t& staged_;
  uint32_t bytes_;
};

uint32_t ArrayBytes(const MvArrDesc_s& array, uint32_t element_bytes) {
  return array.rows > 0 ? array.rows * kMvRowElements * element_bytes : 0;
}

Staging<void*> Array(heap_tab_t* heap, MvArrDesc_s* array, uint32_t element_bytes) {
  return {heap, array->data, array->alternate, array->staged, ArrayBytes(*array, element_bytes)};
}

Staging<uint8_t*> Luma(heap_tab_t* heap, FrameBuf* frame, const FrameBufDim* dim) {
  return {heap, frame->luma, frame->alternate, frame->staged, dim->stride * dim->height};
}

uintptr_t AllocCopy(const char* name, heap_tab_t* heap, MvArrDesc_s* dst, const MvArrDesc_s& src,
                    uint32_t element_bytes, int one_page) {
  MvArrDesc_s copy = {.staged = dst->staged, .rows = src.rows, .cols = src.cols};
  const uintptr_t block = Array(heap, &copy, element_bytes).Alloc(name, one_page);
  if (block == 0) return 0;
  copy.data = std::memcpy(copy.alternate, src.data, ArrayBytes(src, element_bytes));
  *dst = copy;
  return block;
}

}  // namespace

#define ZOD_DEFINE_STAGING(Kind, element_bytes)                                                                 \
  uintptr_t VtcmAlloc##Kind(heap_tab_t* heap, MvArrDesc_s* array, int one_page) {                               \
    return Array(heap, array, element_bytes).Alloc("VtcmAlloc" #Kind, one_page);                                \
  }                                                                                                             \
  int VtcmFree##Kind(heap_tab_t* heap, MvArrDesc_s* array) { return Array(heap, array, element_bytes).Free(); } \
  int VtcmLoad##Kind(heap_tab_t* heap, MvArrDesc_s* array, int one_page) {                                      \
    return Array(heap, array, element_bytes).Load("VtcmAlloc" #Kind, one_page);                                 \
  }                                                                                                             \
  int VtcmUnload##Kind(heap_tab_t* heap, MvArrDesc_s* array) { return Array(heap, array, element_bytes).Unload(); }
ZOD_STAGED_KINDS(ZOD_DEFINE_STAGING)

#define ZOD_DEFINE_ZERO(Kind, element_bytes)                                          \
  uintptr_t VtcmAllocZero##Kind(heap_tab_t* heap, MvArrDesc_s* array, int one_page) { \
    return Array(heap, array, element_bytes).AllocZero("VtcmAlloc" #Kind, one_page);  \
  }
ZOD_STAGED_KINDS_WITH_ZERO(ZOD_DEFINE_ZERO)

#define ZOD_DEFINE_COPIES(Kind, element_bytes)                                                                  \
  int VtcmSave##Kind(heap_tab_t* heap, MvArrDesc_s* array) { return Array(heap, array, element_bytes).Save(); } \
  uintptr_t VtcmAllocCopy##Kind(heap_tab_t* heap, MvArrDesc_s* dst, const MvArrDesc_s* src, int one_page) {     \
    return AllocCopy("VtcmAlloc" #Kind, heap, dst, *src, element_bytes, one_page);                              \
  }
ZOD_STAGED_KINDS_WITH_COPIES(ZOD_DEFINE_COPIES)

uintptr_t VtcmAllocLumaFrame(heap_tab_t* heap, FrameBuf* frame, const FrameBufDim* dim, int one_page) {
  return Luma(heap, frame, dim).Alloc("VtcmAllocLumaFrame", one_page);
}

uintptr_t VtcmAllocZeroLumaFrame(heap_tab_t* heap, FrameBuf* frame, const FrameBufDim* dim, int one_page) {
  return Luma(heap, frame, dim).AllocZero("VtcmAllocLumaFrame", one_page);
}

int VtcmFreeLumaFrame(heap_tab_t* heap, FrameBuf* frame, const FrameBufDim* dim) {
  return Luma(heap, frame, dim).Free();
}

int VtcmLoadLumaFrame(heap_tab_t* heap, FrameBuf* frame, const FrameBufDim* dim, int one_page) {
  return Luma(heap, frame, dim).Load("VtcmAllocLumaFrame", one_page);
}

int VtcmUnloadLumaFrame(heap_tab_t* heap, FrameBuf* frame, const FrameBufDim* dim) {
  return Luma(heap, frame, dim).Unload();
}
