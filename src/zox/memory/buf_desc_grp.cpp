// Groups of buffer descriptors: three loops (init, destroy, map), each given what to do with one element.
#include <new>

#include "zox/buf_desc.h"

namespace {

void KeepBuffer(buf_desc_t*, uint32_t) {}
void FreeHeapBuffer(buf_desc_t* desc, uint32_t) { buf_desc_heap_alloc_destroy(desc); }
void FreeContigBuffer(buf_desc_t* desc, uint32_t) { buf_desc_contig_alloc_destroy(desc); }

auto BindDestroyCallback(buf_desc_destroy_cb_t destroy_cb, void* ctx) {
  return [=](buf_desc_t* desc, uint32_t index) {
    if (destroy_cb != nullptr) destroy_cb(desc, index, ctx);
  };
}

template <typename DestroyElement>
void DestroyGroup(buf_desc_grp_t* grp, DestroyElement destroy_element) {
  if (grp == nullptr) return;
  for (uint32_t i = 0; i < grp->num_descs; ++i) destroy_element(&grp->descs[i], i);
  delete[] grp->descs;
  *grp = {};
}

// `has_source` says that what `init_element` reads from was given.
template <typename InitElement, typename DestroyElement>
int InitGroup(buf_desc_grp_t* grp, uint32_t count, bool has_source, InitElement init_element,
              DestroyElement destroy_element) {
  if (grp == nullptr) return ZOX_FAILED;
  *grp = {};
  if (count == 0) return ZOX_OK;
  if (!has_source) return ZOX_FAILED;
  grp->descs = new (std::nothrow) buf_desc_t[count];
  if (grp->descs == nullptr) return ZOX_FAILED;

  for (; grp->num_descs < count; ++grp->num_descs) {
    buf_desc_t* desc = &grp->descs[grp->num_descs];
    buf_desc_nullify(desc);
    if (const int status = init_element(desc, grp->num_descs)) {
      DestroyGroup(grp, destroy_element);
      return status;
    }
  }
  return ZOX_OK;
}

template <typename MapElement>
int MapGroup(buf_desc_grp_t* grp, MapElement map_element) {
  if (grp == nullptr) return ZOX_FAILED;
  for (uint32_t i = 0; i < grp->num_descs; ++i) {
    if (const int status = map_element(&grp->descs[i])) {
      for (uint32_t mapped = 0; mapped < i; ++mapped) buf_desc_unmap(&grp->descs[mapped]);
      return status;
    }
  }
  return ZOX_OK;
}

}  // namespace

int buf_desc_grp_init(buf_desc_grp_t* grp, const buf_desc_t* src, uint32_t count) {
  const auto copy = [=](buf_desc_t* desc, uint32_t i) { return buf_desc_init_from_desc(desc, &src[i]); };
  return InitGroup(grp, count, src != nullptr, copy, KeepBuffer);
}

int buf_desc_grp_init_from_desc_grp(buf_desc_grp_t* grp, const buf_desc_grp_t* src) {
  if (src != nullptr) return buf_desc_grp_init(grp, src->descs, src->num_descs);
  if (grp != nullptr) *grp = {};
  return ZOX_FAILED;
}

int buf_desc_grp_init_using_cb(buf_desc_grp_t* grp, uint32_t count, buf_desc_init_cb_t init_cb,
                               buf_desc_destroy_cb_t destroy_cb, void* ctx) {
  const auto init = [=](buf_desc_t* desc, uint32_t i) { return init_cb(desc, i, ctx); };
  return InitGroup(grp, count, init_cb != nullptr, init, BindDestroyCallback(destroy_cb, ctx));
}

int buf_desc_grp_heap_alloc_init(buf_desc_grp_t* grp, const uint32_t* sizes, uint32_t count) {
  return buf_desc_grp_heap_aligned_alloc_init(grp, sizes, /*alignment=*/0, count);
}

int buf_desc_grp_heap_aligned_alloc_init(buf_desc_grp_t* grp, const uint32_t* sizes, uint32_t alignment,
                                         uint32_t count) {
  const auto allocate = [=](buf_desc_t* desc, uint32_t i) {
    return buf_desc_heap_aligned_alloc_init(desc, sizes[i], alignment);
  };
  return InitGroup(grp, count, sizes != nullptr, allocate, FreeHeapBuffer);
}

int buf_desc_grp_contig_alloc_init(buf_desc_grp_t* grp, const uint32_t* sizes, uint32_t count) {
  const auto allocate = [=](buf_desc_t* desc, uint32_t i) { return buf_desc_contig_alloc_init(desc, sizes[i]); };
  return InitGroup(grp, count, sizes != nullptr, allocate, FreeContigBuffer);
}

void buf_desc_grp_destroy(buf_desc_grp_t* grp) { DestroyGroup(grp, KeepBuffer); }

void buf_desc_grp_destroy_using_cb(buf_desc_grp_t* grp, buf_desc_destroy_cb_t destroy_cb, void* ctx) {
  DestroyGroup(grp, BindDestroyCallback(destroy_cb, ctx));
}

void buf_desc_grp_heap_alloc_destroy(buf_desc_grp_t* grp) { DestroyGroup(grp, FreeHeapBuffer); }

void buf_desc_grp_contig_alloc_destroy(buf_desc_grp_t* grp) { DestroyGroup(grp, FreeContigBuffer); }

int buf_desc_grp_map(buf_desc_grp_t* grp) { return MapGroup(grp, buf_desc_map); }

int buf_desc_grp_map_get(buf_desc_grp_t* grp, bool clean_on_unmap) {
  return MapGroup(grp, [=](buf_desc_t* desc) { return buf_desc_map_get(desc, clean_on_unmap); });
}

int buf_desc_grp_unmap(buf_desc_grp_t* grp) {
  return grp != nullptr ? buf_desc_grp_unmap_range(grp, 0, grp->num_descs) : ZOX_FAILED;
}

int buf_desc_grp_unmap_range(buf_desc_grp_t* grp, uint32_t first, uint32_t end) {
  if (grp == nullptr || end > grp->num_descs) return ZOX_FAILED;
  for (uint32_t i = first; i < end; ++i) {
    if (const int status = buf_desc_unmap(&grp->descs[i])) return status;
  }
  return ZOX_OK;
}
