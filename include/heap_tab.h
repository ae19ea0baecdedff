// The allocator inside the fast-memory block: first fit over a fixed table, aware of page borders.
//
// A table lives from heap_tab_init to heap_tab_done, within one holding of the block
// (zod_vtcm.h). Between the two, any thread may allocate and free.
// Blocks are packed without padding, so they are as aligned as the sizes asked for before them.
// With `no_crossing` set, a block lies inside one page.
#pragma once

#include <cstdint>

#include "zox/types.h"

constexpr uint32_t HEAP_TAB_MAX = 128;
constexpr uint32_t HEAP_TAB_MAX_BORDER = 16;

struct heap_tab_node_t {
  uintptr_t address;  // 0: the slot is vacant
  uint32_t size;
  uint8_t used;
  heap_tab_node_t* next;
  heap_tab_node_t* prev;
};

struct heap_tab_t {
  heap_tab_node_t node[HEAP_TAB_MAX];
  heap_tab_node_t* head;  // the nodes cover the block in address order; null in a cleared table
  uint32_t node_count;
  uint32_t total_size;
  uint32_t min_available;  // the least that heap_tab_print has seen
  uint32_t border_count;
  uintptr_t border[HEAP_TAB_MAX_BORDER];  // where one page ends and the next begins, ascending
  uint64_t mutex[6];  // room for a mutex of the OS, which guards the nodes, node_count and min_available
};

struct heap_tab_part_t {
  uintptr_t address;
  uint32_t size;
};

// Fails, leaving a cleared table, when the block has more than 15 pages, or a size but no address.
// `clear` zeroes the block.
ZOX_API int32_t heap_tab_init(heap_tab_t* heap, uintptr_t address, uint32_t size, int clear);
// Ends the table; harmless on a cleared one.
ZOX_API int32_t heap_tab_done(heap_tab_t* heap);
// Makes a cleared table, from which nothing can be allocated, out of uninitialised memory.
ZOX_API int32_t heap_tab_void(heap_tab_t* heap);

// The block's address, or 0.
ZOX_API uintptr_t heap_tab_allocate(heap_tab_t* heap, uint32_t size, int no_crossing);
// Takes the largest block there is and stores its size.
ZOX_API uintptr_t heap_tab_allocate_max_size(heap_tab_t* heap, uint32_t* size, int no_crossing);
// An address that is no allocated block is logged and otherwise ignored.
ZOX_API int32_t heap_tab_free(heap_tab_t* heap, uintptr_t address);

// The largest block that could be allocated now.
ZOX_API uint32_t heap_tab_get_max_available_size(heap_tab_t* heap, int no_crossing);
ZOX_API uint32_t heap_tab_get_total_available_size(heap_tab_t* heap);
ZOX_API uint32_t heap_tab_get_total_used_size(heap_tab_t* heap);

// Cuts the node's range at the page borders; returns the number of parts.
ZOX_API uint32_t heap_tab_partition_node(const heap_tab_t* heap, const heap_tab_node_t* node,
                                         heap_tab_part_t parts[HEAP_TAB_MAX_BORDER]);

// Traces the nodes and the totals.
ZOX_API int32_t heap_tab_print(heap_tab_t* heap);
