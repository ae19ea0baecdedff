// The PLON platform interface: logging, mapping of shared buffers by file descriptor, and power requests.
//
// The calls for logging and mapping may be missing at run time. Product code therefore goes through the table
// `plon` and tests the entry first:
//   if (plon.mmap_put == nullptr) return ZOX_FAILED;
//   return plon.mmap_put(fd);
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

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

// ---- Power: always there. A client is any address; it lives from its first request until it is destroyed. ----

enum PlonPowerType : uint8_t {
  PLON_POWER_MIPS_BW = 1,      // the compute core's clock and bus bandwidth
  PLON_POWER_APPTYPE = 3,      // the client's class
  PLON_POWER_DCVS = 5,         // dynamic clock and voltage scaling
  PLON_POWER_BURST = 7,        // for the time of one network execution
  PLON_POWER_PUMO_CLOCK = 14,  // the matrix unit's clock
};

// The type in byte 0, then the fields that this type has; all other bytes are 0.
//   PlonPowerRequest request = PlonPowerRequest(PLON_POWER_DCVS).Set<uint8_t>(9, 1);
struct alignas(8) PlonPowerRequest {
  explicit PlonPowerRequest(PlonPowerType type) : bytes{type} {}

  template <typename Field>
  PlonPowerRequest& Set(size_t offset, Field value) {
    std::memcpy(bytes + offset, &value, sizeof value);
    return *this;
  }

  uint8_t bytes[120];
};
static_assert(sizeof(PlonPowerRequest) == 120);

// `request` is a PlonPowerRequest. 0: accepted.
int PLON_power_set(void* context, void* request);
// Withdraws all requests of the client. Fails, and does no harm, when there is no such client.
int PLON_power_destroy_client(void* context);
