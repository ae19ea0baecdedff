// Sizes and buffers of the per-block arrays of zod_mv.h. A status is 0 or -1, and a failure changes nothing.
#pragma once

#include <cstdint>

#include "zod_mv.h"

// Bytes of one level's rows; 0 beyond 256 columns or 240 rows.
uint32_t MvArrDescGetSize(uint32_t element_size, int cols, int rows);
// The same with the gap before the first row.
uint32_t MvArrDescGetAllocBufSize(uint32_t element_size, int cols, int rows);
// Bytes of a set's buffer; 0 outside 16..256 columns and 8..240 rows.
uint32_t MvArrayGetBufSize(uint32_t element_size, int cols, int rows, bool pyramid);

// Lay a level or a set of at most 240 columns over `buffer`, which is not cleared.
int MvArrDescBufSetup(MvArrDesc_s* desc, uint32_t element_size, int cols, int rows, void* buffer, uint32_t length);
int MvArrayBufSetup(MvArrSetDesc_s* set, uint32_t element_size, int cols, int rows, bool pyramid, void* buffer,
                    uint32_t length);
// MvArrayBufSetup over exactly MvArrayGetBufSize bytes, which are then cleared.
int MvArrayBufConfig(MvArrSetDesc_s* set, uint32_t element_size, int cols, int rows, bool pyramid, void* buffer);

// A set on the heap, not cleared. The grid must be valid.
int MvArrayBufAllocate(MvArrSetDesc_s* set, uint32_t element_size, int width, int height, bool pyramid);
void MvArrayBufDeallocate(MvArrSetDesc_s* set);

// Fills the set's whole buffer with zeros.
void MvArrayBufClear(const MvArrSetDesc_s* set);
