// Aids for whoever develops a kernel: printers and comparators for vectors, switches for the traces, and hooks for
// dumping and loading test data. Printers and comparators write to the platform's debug log whatever the log mask says.
#pragma once

#include <cstdint>

#include "zod_mv.h"
#include "zox/types.h"

// The printers log `name`, then the values in memory order, 16 to a line: in hexadecimal, or signed (_dec) or unsigned
// (_udec) decimal. d is 8 bytes, v a vector of 128, dv two vectors; b, h and w are elements of 8, 16 and 32 bits.
// X(name, element, bytes, conversion, whether an empty line follows)
#define ZOD_VECTOR_PRINTERS(X)                \
  X(printdb, uint8_t, 8, "%x", false)         \
  X(printduh, uint16_t, 8, "%x", false)       \
  X(printdh, int16_t, 8, "%x", false)         \
  X(printduw, uint32_t, 8, "%x", false)       \
  X(printdw, int32_t, 8, "%x", false)         \
  X(printvb, uint8_t, 128, "%x", true)        \
  X(printvb_udec, uint8_t, 128, "%u", true)   \
  X(printvb_dec, int8_t, 128, "%d", true)     \
  X(printvh, uint16_t, 128, "%x", true)       \
  X(printvh_udec, uint16_t, 128, "%u", false) \
  X(printvh_dec, int16_t, 128, "%d", false)   \
  X(printvw, uint32_t, 128, "%x", false)      \
  X(printvw_udec, uint32_t, 128, "%u", false) \
  X(printvw_dec, int32_t, 128, "%d", false)   \
  X(printdvb, uint8_t, 256, "%x", true)       \
  X(printdvb_udec, uint8_t, 256, "%u", true)  \
  X(printdvb_dec, int8_t, 256, "%d", true)    \
  X(printdvh, uint16_t, 256, "%x", true)      \
  X(printdvh_udec, uint16_t, 256, "%u", true) \
  X(printdvh_dec, int16_t, 256, "%d", true)   \
  X(printdvw, uint32_t, 256, "%x", true)      \
  X(printdvw_udec, uint32_t, 256, "%u", true) \
  X(printdvw_dec, int32_t, 256, "%d", true)   \
  X(printvp, uint8_t, 128, "%x", false)

#define ZOD_DECLARE_PRINTER(printer, ...) ZOX_API void printer(const char* name, const void* values);
ZOD_VECTOR_PRINTERS(ZOD_DECLARE_PRINTER)
#undef ZOD_DECLARE_PRINTER

// 1 when all bytes are equal; otherwise 0, and each difference is logged. check_vector_32 compares a vector with 4 rows
// of 32 bytes.
ZOX_API int check_vector(const void* a, const void* b, int n);
ZOX_API int check_vector_32(const void* vector, const void* block, int stride);
// The other way round: 1, and both vectors are printed, when they differ in a lane whose byte of `mask` is not 0.
ZOX_API int compare_vect_byte(const char* name, const void* a, const void* b, const void* mask);

// Switch the low, medium and high log classes off and on.
ZOX_API void log_stop();
ZOX_API void log_resume();

// Writes the sum of `n` bytes to the standard output, labelled with `name`, `a` and `b`.
ZOX_API void print_crc(const char* name, const void* data, int n, int a, int b);

// Spins for `n` counts and returns `n`.
ZOX_API uint32_t SmallDelay(uint32_t n);

// The address and the bytes of the fast memory, from the processor's configuration table. Returns 0.
ZOX_API int Get_VTCM_Info(uintptr_t* base, uint32_t* size);

// Hooks for checksums and files of test data. In the product they do nothing; the loaders return 0.
ZOX_API void clean_file(const char* file);
ZOX_API void clean_idx_file(const char* file, int index);
ZOX_API void print_mv_crc(const MvArrDesc_s* field);
ZOX_API void print_mv_set_crc(const MvArrSetDesc_s* set);
ZOX_API void print_info_crc(const MvArrDesc_s* field);
ZOX_API void print_info_set_crc(const MvArrSetDesc_s* set);
ZOX_API void print_stats_crc(const MvArrDesc_s* field);
ZOX_API void print_stats_set_crc(const MvArrSetDesc_s* set);
ZOX_API void print_drusk_stats_crc(const MvArrDesc_s* field);
ZOX_API void print_drusk_stats_meanvar_crc(const MvArrDesc_s* field);
ZOX_API void print_drusk_stats_set_crc(const MvArrSetDesc_s* set);
ZOX_API void print_yuv_crc(const FrameBuf* frame, const FrameBufDim* dim);

ZOX_API int load_info3p0_from_file(MvArrDesc_s* field, const char* file);
ZOX_API int load_drusk_stats_from_file(MvArrDesc_s* field, const char* file);
ZOX_API int load_mv_from_file(MvArrDesc_s* field, const char* file);
ZOX_API int load_mv16_from_file(Mv16ArrDesc_s* field, const char* file, int, int);
ZOX_API int load_me_info_from_file(MeInfoArrDesc_s* field, const char* file, int);
ZOX_API int load_y_from_file(FrameBuf* frame, const FrameBufDim* dim, const char* file);
ZOX_API int load_nv12_from_file(FrameBuf* frame, const FrameBufDim* dim, const char* file);
ZOX_API int load_P010_from_file(FrameBuf* frame, const FrameBufDim* dim, const char* file);
ZOX_API int load_bin_from_file(void* buffer, uint32_t size, const char* file);
ZOX_API int load_bin_from_file_ext(void* buffer, uint32_t size, const char* file, uint32_t offset);
ZOX_API int load_interp_controls_from_file(void* controls, const char* file);
