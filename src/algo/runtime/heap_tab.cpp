#include "heap_tab.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "zox/os/lock.h"
#include "zox/os/log.h"

namespace {

constexpr uint32_t kSmallestPage = 4096;  // pages grow from here by factors of 4
constexpr uint32_t kLargestPage = 16 << 20;
constexpr uint32_t kMaxBorders = HEAP_TAB_MAX_BORDER - 2;

static_assert(sizeof(mosk_mutex_t) <= sizeof(heap_tab_t::mutex) && alignof(mosk_mutex_t) <= alignof(uint64_t));
mosk_mutex_t* MutexOf(heap_tab_t* heap) { return reinterpret_cast<mosk_mutex_t*>(heap->mutex); }

// A cleared table has no mutex. Its head changes only in init and done, so this needs no lock.
bool IsLive(const heap_tab_t* heap) { return heap->head != nullptr; }

// The page with which the platform maps `address` when `remaining` bytes of the block are left.
uint32_t PageSizeAt(uintptr_t address, int64_t remaining) {
  uint32_t size = kLargestPage;
  while (size > kSmallestPage && (address % size != 0 || size > remaining)) size /= 4;
  return size;
}

bool FindBorders(heap_tab_t* heap, uintptr_t address, uint32_t size, const char* function) {
  uintptr_t page = address - address % kSmallestPage;
  for (int64_t remaining = size;;) {
    const uint32_t page_size = PageSizeAt(page, remaining);
    ZOX_LOG(ZOX_LOG_LOW, "%s: Page[%d]: addrc=0x%x, size=%u", function, heap->border_count, page, page_size);
    page += page_size;
    remaining -= page_size;
    if (remaining <= 0) return true;
    ZOX_LOG(ZOX_LOG_LOW, "%s: Border[%d]: addrc=0x%x", function, heap->border_count, page);
    if (heap->border_count == kMaxBorders) return false;
    heap->border[heap->border_count++] = page;
  }
}

// The ranges of a node inside which a block may lie.
class Ranges {
 public:
  Ranges(const heap_tab_t* heap, const heap_tab_node_t* node, bool no_crossing) {
    if (node->used) return;
    parts_[0] = {node->address, node->size};
    count_ = no_crossing ? heap_tab_partition_node(heap, node, parts_) : 1;
  }
  const heap_tab_part_t* begin() const { return parts_; }
  const heap_tab_part_t* end() const { return parts_ + count_; }

 private:
  heap_tab_part_t parts_[HEAP_TAB_MAX_BORDER];
  uint32_t count_ = 0;
};

struct Place {
  heap_tab_node_t* node = nullptr;
  uintptr_t address = 0;
};

Place FirstFit(const heap_tab_t* heap, uint32_t size, bool no_crossing) {
  for (heap_tab_node_t* node = heap->head; node != nullptr; node = node->next) {
    for (const heap_tab_part_t& range : Ranges(heap, node, no_crossing)) {
      if (range.size >= size) return {node, range.address};
    }
  }
  return {};
}

// Cuts a free node in two and returns the part that starts at `address`. A slot must be vacant.
heap_tab_node_t* Split(heap_tab_t* heap, heap_tab_node_t* node, uintptr_t address) {
  heap_tab_node_t* const rest = std::find_if(std::begin(heap->node), std::end(heap->node),
                                             [](const heap_tab_node_t& slot) { return slot.address == 0; });
  const auto front_size = static_cast<uint32_t>(address - node->address);
  *rest = {.address = address, .size = node->size - front_size, .next = node->next, .prev = node};
  if (rest->next != nullptr) rest->next->prev = rest;
  node->next = rest;
  node->size = front_size;
  ++heap->node_count;
  return rest;
}

void MergeWithNextIfBothFree(heap_tab_t* heap, heap_tab_node_t* node) {
  if (node == nullptr || node->used || node->next == nullptr || node->next->used) return;
  heap_tab_node_t* const absorbed = node->next;
  node->size += absorbed->size;
  node->next = absorbed->next;
  if (node->next != nullptr) node->next->prev = node;
  *absorbed = {};
  --heap->node_count;
}

// The next two need the lock.
uint32_t LargestBlock(const heap_tab_t* heap, bool no_crossing) {
  uint32_t largest = 0;
  for (const heap_tab_node_t* node = heap->head; node != nullptr; node = node->next) {
    for (const heap_tab_part_t& range : Ranges(heap, node, no_crossing)) largest = std::max(largest, range.size);
  }
  return largest;
}

uint32_t FreeBytes(const heap_tab_t* heap) {
  uint32_t total = 0;
  for (const heap_tab_node_t* node = heap->head; node != nullptr; node = node->next)
    total += node->used ? 0 : node->size;
  return total;
}

}  // namespace

int32_t heap_tab_init(heap_tab_t* heap, uintptr_t address, uint32_t size, int clear) {
  if (heap == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Error Heap is NULL!\n");
  heap_tab_void(heap);
  if (address == 0 && size != 0) return ZOX_FAIL(ZOX_FAILED, "%s Error: %u bytes at address 0\n", size);
  if (!FindBorders(heap, address, size, __func__)) {
    heap_tab_void(heap);
    return ZOX_FAIL(ZOX_FAILED,
                    "%s Error: Ran out of indexes for VTCM no of borders!HEAP_TAB_MAX_BORDER needs to be incresed.\n");
  }
  ZOX_TRACE("%s: VTCM pages=%d, VTCM page borders=%d\n ", heap->border_count + 1, heap->border_count);

  if (clear && size != 0) std::memset(reinterpret_cast<void*>(address), 0, size);
  heap->node[0] = {.address = address, .size = size};
  heap->head = &heap->node[0];
  heap->node_count = 1;
  heap->total_size = size;
  heap->min_available = size;
  mosk_mutex_init(MutexOf(heap));
  return ZOX_OK;
}

int32_t heap_tab_done(heap_tab_t* heap) {
  if (heap == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Error Heap is NULL!\n");
  if (IsLive(heap)) mosk_mutex_destroy(MutexOf(heap));
  return heap_tab_void(heap);
}

int32_t heap_tab_void(heap_tab_t* heap) {
  if (heap == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Error Heap is NULL!\n");
  *heap = {};
  return ZOX_OK;
}

uintptr_t heap_tab_allocate(heap_tab_t* heap, uint32_t size, int no_crossing) {
  if (heap == nullptr) return ZOX_FAIL(0, "%s Error: heap is NULL \n");
  if (size == 0 || !IsLive(heap)) return 0;

  zox::CMutex mutex(MutexOf(heap));
  const zox::LockGuard lock(mutex);
  auto [node, address] = FirstFit(heap, size, no_crossing);
  if (node == nullptr) return ZOX_FAIL(0, "%s Error: Not enough memory \n");
  const bool gap_before = address > node->address;
  const bool gap_behind = address + size < node->address + node->size;
  if (heap->node_count + gap_before + gap_behind > HEAP_TAB_MAX) {
    return ZOX_FAIL(0, "%s Error: Ran out of indexes !HEAP_TAB_MAX needs to be incresed.\n");
  }
  if (gap_before) node = Split(heap, node, address);
  if (gap_behind) Split(heap, node, address + size);
  node->used = 1;
  return address;
}

uintptr_t heap_tab_allocate_max_size(heap_tab_t* heap, uint32_t* size, int no_crossing) {
  if (heap == nullptr || size == nullptr) return ZOX_FAIL(0, "%s: Error Heap is NULL!\n");
  *size = heap_tab_get_max_available_size(heap, no_crossing);
  return heap_tab_allocate(heap, *size, no_crossing);
}

int32_t heap_tab_free(heap_tab_t* heap, uintptr_t address) {
  if (heap == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Error Heap is NULL!\n");
  if (!IsLive(heap)) return ZOX_FAILED;

  zox::CMutex mutex(MutexOf(heap));
  const zox::LockGuard lock(mutex);
  heap_tab_node_t* node = heap->head;
  while (node != nullptr && !(node->used && node->address == address)) node = node->next;
  if (node == nullptr) {
    ZOX_ERROR("%s Error: Address 0x%x to be freed not found.\n", address);
    return ZOX_OK;
  }
  node->used = 0;
  MergeWithNextIfBothFree(heap, node);
  MergeWithNextIfBothFree(heap, node->prev);
  return ZOX_OK;
}

uint32_t heap_tab_get_max_available_size(heap_tab_t* heap, int no_crossing) {
  if (heap == nullptr) return ZOX_FAIL(0, "%s: Error Heap is NULL!\n");
  if (!IsLive(heap)) return 0;
  zox::CMutex mutex(MutexOf(heap));
  const zox::LockGuard lock(mutex);
  return LargestBlock(heap, no_crossing);
}

uint32_t heap_tab_get_total_available_size(heap_tab_t* heap) {
  if (heap == nullptr) return ZOX_FAIL(0, "%s: Error Heap is NULL!\n");
  if (!IsLive(heap)) return 0;
  zox::CMutex mutex(MutexOf(heap));
  const zox::LockGuard lock(mutex);
  return FreeBytes(heap);
}

uint32_t heap_tab_get_total_used_size(heap_tab_t* heap) {
  if (heap == nullptr) return ZOX_FAIL(0, "%s: Error Heap is NULL!\n");
  return heap->total_size - heap_tab_get_total_available_size(heap);
}

uint32_t heap_tab_partition_node(const heap_tab_t* heap, const heap_tab_node_t* node,
                                 heap_tab_part_t parts[HEAP_TAB_MAX_BORDER]) {
  if (heap == nullptr || node == nullptr || parts == nullptr) return ZOX_FAIL(0, "%s: Error Heap is NULL!\n");
  const uintptr_t end = node->address + node->size;
  uintptr_t start = node->address;
  uint32_t count = 0;
  for (uint32_t i = 0; i < heap->border_count; ++i) {
    const uintptr_t border = heap->border[i];
    if (border <= start || border >= end) continue;
    parts[count++] = {start, static_cast<uint32_t>(border - start)};
    start = border;
  }
  parts[count++] = {start, static_cast<uint32_t>(end - start)};
  return count;
}

int32_t heap_tab_print(heap_tab_t* heap) {
  if (heap == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Error Heap is NULL!\n");
  if (!IsLive(heap)) return ZOX_OK;

  zox::CMutex mutex(MutexOf(heap));
  const zox::LockGuard lock(mutex);
  ZOX_TRACE("%s: heap=%p, start_addrr=0x%x, heap size=%u, list_cnt=%d, list=%p, no_borders=%d\n", heap,
            heap->head->address, heap->total_size, heap->node_count, heap->head, heap->border_count);
  for (const heap_tab_node_t* node = heap->head; node != nullptr; node = node->next) {
    ZOX_TRACE("%s: addr=0x%x, size=%u, used=%d\n", node->address, node->size, node->used);
    if (node->next != nullptr && node->next->prev != node) ZOX_ERROR("%s: Error in prev field!\n");
  }
  const uint32_t available = FreeBytes(heap);
  heap->min_available = std::min(heap->min_available, available);
  ZOX_TRACE(
      "%s: max block avail with page crossing size=%u, max block avail no page crossing size=%u, "
      "total avail size=%u, total_used=%u, minimal available=%u\n",
      LargestBlock(heap, false), LargestBlock(heap, true), available, heap->total_size - available,
      heap->min_available);
  return ZOX_OK;
}
