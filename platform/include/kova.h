// The KOVA vision-engine library: downscaling and optical flow on luma planes.
//
// All work happens in a session:
//
//   1. create it; allocate or register the memory that it will work on
//   2. look up configuration indices by name, fill in the values, init scalers and optical flows
//   3. start it, submit commands, stop it
//   4. deinit the instances, free and deregister the memory, delete it
//
// Memory calls need a stopped session, commands a running one. A session's commands run one after
// the other in the order of submission, so one may read what the one before wrote. The library
// copies every record that it is given; only the memory itself must outlive a command.
//
// A status is 0 for success, a handle is 0 for failure. One thread at a time drives a session.
#pragma once

#include <cstddef>
#include <cstdint>

enum kovaStatus : int32_t {
  KOVA_OK = 0,
  KOVA_BAD_ARGUMENT = 1,
  KOVA_BAD_STATE = 2,
  KOVA_NO_MEMORY = 3,
  KOVA_BAD_BUFFER = 4,  // not registered with the session, without an address, misaligned, or too small
  KOVA_BAD_FRAME = 5,   // a BREL frame was never written in its format
};

// ---- Sessions ----

using kovaEvent = int32_t;
inline constexpr kovaEvent KOVA_EVENT_FATAL = 0;

// May be called on a thread of the library, but never after kovaDeleteSession has returned.
using KovaSessionCallback = void (*)(void* session, kovaEvent event, void* context);

struct _kovaConfigSession {
  uint16_t reserved;  // 0
  uint8_t secure;
  int32_t option;  // -1
};
static_assert(sizeof(_kovaConfigSession) == 8);

// ---- Memory and images ----

enum kovaMemType : uint32_t { KOVA_MEM_ORDINARY = 0, KOVA_MEM_SECURE_IMAGE = 1, KOVA_MEM_SECURE_DATA = 2 };

struct _kovaMem {
  uint32_t type;  // kovaMemType
  uint32_t size;
  int32_t fd;
  uint32_t reserved;
  alignas(8) void* address;
};
static_assert(offsetof(_kovaMem, address) == 16 && sizeof(_kovaMem) == 24);

enum kovaColorFormat : uint8_t {
  KOVA_COLOR_LUMA = 0,
  KOVA_COLOR_BREL_LUMA = 1,
  KOVA_COLOR_NV12 = 2,
  KOVA_COLOR_BREL_NV12 = 3,
};

inline constexpr uint32_t kKovaMaxPlanes = 4;

// The planes follow each other from the buffer's address on. Samples have 8 bits.
//
//   linear  plane 0 is the luma, with plane_size[0] / stride[0] scanlines; the engine touches no other
//   BREL    luma metadata, luma and, for NV12, chroma metadata and chroma, as in brel_layout.h
struct _kovaImageInfo {
  kovaColorFormat format;
  uint32_t width;
  uint32_t height;
  uint32_t num_planes;
  uint32_t total_size;                  // bytes
  uint32_t stride[kKovaMaxPlanes];      // bytes
  uint32_t plane_size[kKovaMaxPlanes];  // bytes
};
static_assert(offsetof(_kovaImageInfo, stride) == 20 && sizeof(_kovaImageInfo) == 52);

struct _kovaImage {
  _kovaMem* buffer;
  _kovaImageInfo info;
};

// ---- Configuration ----
//
//   name                                                   value                        of
//   ICONFIG_ACTUAL_FPS, ICONFIG_OPERATIONAL_FPS            number                       both
//   ICONFIG_MAX_SRC_WIDTH, _HEIGHT                         number                       scaler
//   ICONFIG_MIN_DST_WIDTH, _HEIGHT                         number                       scaler
//   ICONFIG_SRC_FORMAT, ICONFIG_DST_FORMAT                 pointer to kovaColorFormat   scaler
//   FCONFIG_INTERPOLATION                                  pointer to byte: 1 bilinear  one scaler run
//   ICONFIG_REF_IMAGE_INFO, ICONFIG_CUR_IMAGE_INFO         pointer to _kovaImageInfo    optical flow
//   ICONFIG_AM_FILTER_CONFIG                               pointer to five words        optical flow
//   ICONFIG_CONF_OUTPUT_ENABLE, ICONFIG_SLIC_OUTPUT_ENABLE byte                         optical flow
//   ICONFIG_MV_PACK_FORMAT                                 pointer to byte              optical flow
//   ICONFIG_OF_DIRECTION                                   pointer to byte: 1 both ways optical flow

struct kovaConfigEntry {
  int32_t index = -1;  // filled by the index query
  uint8_t type = 5;    // the only one in use
  union alignas(8) {
    uint64_t bits;
    uint32_t number;
    uint8_t byte;
    const void* pointer;
  } value = {};
};
static_assert(offsetof(kovaConfigEntry, value) == 8 && sizeof(kovaConfigEntry) == 16);

struct kovaConfigList {
  uint32_t count;
  kovaConfigEntry* entries;
};

// ---- Commands ----

// Called exactly once for each accepted asynchronous command, on the session's thread.
using KovaDone = void (*)(int32_t status, void* reserved0, void* reserved1, void* reserved2, void* request);

// A scaler shrinks by any factor from 1 to this, for each axis on its own. It fills the rest of the
// destination's luma plane, up to stride and scanlines, by repeating the edge.
inline constexpr uint32_t kKovaMaxScaleFactor = 8;

// The optical flow reads two linear images of one size: the width a multiple of 4, the height of 8,
// both at least kKovaFlowMinSize. It writes one 32-bit record per 4x4 pixels: bits 11..0 are x and
// bits 27..16 y, signed, in 1/32 pixel and limited to +-2032; the other bits are 0.
inline constexpr uint32_t kKovaFlowMinSize = 128;
inline constexpr uint32_t kKovaFlowBlockSize = 4;

// Bytes from one row of records to the next, and of all rows.
constexpr uint32_t kovaFlowPitch(uint32_t width) { return (width + 127) / 128 * 128; }
constexpr uint64_t kovaFlowSize(uint32_t width, uint32_t height) {
  return uint64_t{kovaFlowPitch(width)} * (height / kKovaFlowBlockSize);
}

struct kovaOFOutput {
  _kovaMem* forward;   // for each block of the reference image, its match in the current one
  _kovaMem* backward;  // the reverse; only for an instance that works both ways
  void* unused[6];
};

// Handed to kovaInitOF zeroed; this library leaves it as it is.
struct kovaOFInitRecord {
  uint32_t words[4];
};

extern "C" {

uintptr_t kovaCreateSession(KovaSessionCallback callback, void* context, const _kovaConfigSession* config);
int32_t kovaStartSession(uintptr_t session);
int32_t kovaStopSession(uintptr_t session);  // returns when all submitted commands have completed
int32_t kovaDeleteSession(uintptr_t session);

// Zeroed memory on a 4096-byte boundary, registered with the session; the record is the library's.
int32_t kovaMemAlloc(uintptr_t session, uint32_t size, uint32_t type, _kovaMem** mem);
int32_t kovaMemFree(uintptr_t session, _kovaMem* mem);
// The caller's memory. The record's address identifies it until it is deregistered.
int32_t kovaMemRegister(uintptr_t session, _kovaMem* mem);
int32_t kovaMemDeregister(uintptr_t session, _kovaMem* mem);

// The layout of an image in one of the two BREL formats.
int32_t kovaQueryImageInfo(uint32_t format, uint32_t width, uint32_t height, _kovaImageInfo* info);

// Give entry i of the list the index of names[i].
int32_t kovaScaledownQueryConfigIndices(const char* const* names, kovaConfigList* list);
int32_t kovaOFQueryConfigIndices(const char* const* names, kovaConfigList* list);

// `done` may be null for a scaler that only runs synchronously. Every `reserved` is 0.
uintptr_t kovaInitScaledown(uintptr_t session, const kovaConfigList* config, KovaDone done, uint32_t reserved);
int32_t kovaScaledown_Sync(uintptr_t scaler, const _kovaImage* src, const _kovaImage* dst,
                           const kovaConfigList* run_config);
int32_t kovaScaledown_Async(uintptr_t scaler, const _kovaImage* src, const _kovaImage* dst, uint32_t reserved,
                            void* request);
int32_t kovaDeInitScaledown(uintptr_t scaler);  // finishes the session's commands first

uintptr_t kovaInitOF(uintptr_t session, const kovaConfigList* config, const kovaOFInitRecord* record, KovaDone done,
                     uint32_t reserved);
// `reuse` says that the pair continues the one before; the result does not depend on it.
int32_t kovaOF_Async(uintptr_t flow, const _kovaImage* ref, const _kovaImage* cur, uint32_t reuse,
                     const kovaOFOutput* output, uint32_t reserved, void* request);
int32_t kovaDeInitOF(uintptr_t flow);  // finishes the session's commands first

}  // extern "C"
