// The PLON platform interface: logging, and mapping of shared buffers by file descriptor.
//
// Each of these calls may be missing at run time. Product code therefore goes through the table
// `plon` and tests the entry first:
//   if (plon.mmap_put == nullptr) return ZOX_FAILED;
//   return plon.mmap_put(fd);
#pragma once

#include <cstdint>

// ---- Logging: each message becomes one line on the standard error stream ----

int PLON_setTAMORuntimeLoggingParams(uint32_t mask, const char** files, int num_files);
void PLON_debug_runtime(int priority, const char* file, int line, const char* format, ...);
void PLON_debug_v2(int level, const char* file, int line, const char* format, ...);
void PLON_debug(const char* text, int level, const char* file, int line);

// ---- Mapping ----

constexpr int PLON_PROT_READ = 1;
constexpr int PLON_PROT_WRITE = 2;

// A shared mapping of `size` bytes of the file, never released. The address -1 on failure.
void* PLON_mmap(void* hint, uint32_t size, int prot, int flags, int fd, long offset);
// The one mapping of the whole file behind `fd`, counted: it goes with the last put. `physical` may
// be null. 0 for success.
int PLON_mmap_get(int fd, void** address, uint64_t* physical);
// Fails when there was no get.
int PLON_mmap_put(int fd);

// A null entry is a call that the platform does not have.
struct PlonCalls {
  decltype(&PLON_setTAMORuntimeLoggingParams) set_runtime_logging_params;
  decltype(&PLON_debug_runtime) debug_runtime;
  decltype(&PLON_debug_v2) debug_v2;
  decltype(&PLON_debug) debug;
  decltype(&PLON_mmap) mmap;
  decltype(&PLON_mmap_get) mmap_get;
  decltype(&PLON_mmap_put) mmap_put;
};

// Constant-initialised, so static initialisers may use it.
extern PlonCalls plon;
