/*
 * Prints, compares and sums raw memory for debugging, and reads the place and size of the VTCM
 * from the configuration table. The printers share one template that gathers values into lines,
 * and two of the comparisons share a byte loop that logs every difference. Output goes through the
 * log, except the byte sum, which goes to standard output. The only state touched is the log mask,
 * which one pair of functions lowers and raises. The file hooks at the end do nothing, and the
 * loaders among them return 0.
 */
#include <cstdio>
#include <cstring>

#include "compute_resource.h"
#include "sebu.h"
#include "zod_debug_hooks.h"
#include "zox/os/log.h"

namespace {

// The classes that log_stop silences; ZOX_LOG_ALWAYS is not among them, so the dumps and mismatch
// reports here do not depend on it.
constexpr uint32_t kChattyClasses = ZOX_LOG_LOW | ZOX_LOG_MEDIUM | ZOX_LOG_HIGH;

template <class Element>
void PrintValues(const char* name, const void* values, size_t bytes, const char* conversion, bool empty_line) {
  constexpr size_t kPerLine = 16;
  // Counts 11 characters and the terminating zero, 12 bytes in all. Sixteen values with 15 spaces
  // and one zero then need exactly 16 * 12 = 192 bytes, the size of line. A conversion that prints
  // wider values would need more.
  constexpr size_t kLongestValue = sizeof("-2147483648");
  ZOX_LOG(ZOX_LOG_ALWAYS, "%s\n", name);

  // Bytes beyond the last whole element are not printed, and with no whole element only the name
  // is.
  const size_t count = bytes / sizeof(Element);
  char line[kPerLine * kLongestValue];
  size_t length = 0;
  for (size_t i = 0; i < count; ++i) {
    Element value;
    // Copying the bytes lets values have any alignment.
    std::memcpy(&value, static_cast<const uint8_t*>(values) + i * sizeof(Element), sizeof(Element));
    if (length > 0) line[length++] = ' ';
    length += std::snprintf(line + length, sizeof(line) - length, conversion, value);
    const bool last = i + 1 == count;
    if (last || (i + 1) % kPerLine == 0) {
      ZOX_LOG(ZOX_LOG_ALWAYS, last && empty_line ? "%s\n\n" : "%s\n", line);
      length = 0;
    }
  }
}

const uint8_t* Bytes(const void* data) { return static_cast<const uint8_t*>(data); }

// Differences are numbered from `first_index`.
bool Compare(const uint8_t* a, const uint8_t* b, int n, int first_index) {
  // The loop goes on after a difference so that the log shows all of them.
  bool equal = true;
  for (int i = 0; i < n; ++i) {
    if (a[i] == b[i]) continue;
    ZOX_LOG(ZOX_LOG_ALWAYS, "i=%d, 0x%x - 0x%x\n", first_index + i, a[i], b[i]);
    equal = false;
  }
  return equal;
}

}  // namespace

#define ZOD_DEFINE_PRINTER(printer, Element, bytes, conversion, empty_line) \
  void printer(const char* name, const void* values) {                      \
    PrintValues<Element>(name, values, bytes, conversion, empty_line);      \
  }
// Expands the macro above once per entry of the list, which defines the printers, such as printvb
// used below.
ZOD_VECTOR_PRINTERS(ZOD_DEFINE_PRINTER)

int check_vector(const void* a, const void* b, int n) { return Compare(Bytes(a), Bytes(b), n, 0); }

// Compares a packed vector with rows of 32 bytes that lie stride bytes apart in block: with a
// stride of 100, vector byte 64 meets block byte 200. Returns 1 when all are equal.
int check_vector_32(const void* vector, const void* block, int stride) {
  constexpr int kRowBytes = 32;
  bool equal = true;
  for (int first = 0; first < static_cast<int>(sebu::kVectorBytes); first += kRowBytes) {
    // The &= still runs Compare after a mismatch, so later rows are logged too.
    equal &= Compare(Bytes(vector) + first, Bytes(block) + first / kRowBytes * stride, kRowBytes, first);
  }
  return equal;
}

// Lanes whose mask byte is 0 are ignored. It stops at the first mismatch, prints both vectors and
// returns 1; equality gives 0, the reverse of check_vector.
int compare_vect_byte(const char* name, const void* a, const void* b, const void* mask) {
  for (uint32_t lane = 0; lane < sebu::kVectorBytes; ++lane) {
    if (Bytes(mask)[lane] == 0 || Bytes(a)[lane] == Bytes(b)[lane]) continue;
    ZOX_LOG(ZOX_LOG_ALWAYS, "Error: %s vectors mismatch byte %d !\n", name, lane);
    printvb("v1", a);
    printvb("v2", b);
    return 1;
  }
  return 0;
}

void log_stop() { zox_log_set_mask(zox_log_get_mask() & ~kChattyClasses); }

// Turns on all three classes, even one that was off before log_stop.
void log_resume() { zox_log_set_mask(zox_log_get_mask() | kChattyClasses); }

// The value is a plain sum of bytes, so swapped bytes go unnoticed: 1, 2 and 2, 1 both give 3. The
// numbers a and b are only printed as labels.
void print_crc(const char* name, const void* data, int n, int a, int b) {
  uint32_t sum = 0;
  for (int i = 0; i < n; ++i) sum += Bytes(data)[i];
  std::printf("%s(%d, %d) crc=%d\n", name, a, b, static_cast<int>(sum));
}

uint32_t SmallDelay(uint32_t n) {
  // Being volatile, the counter must really be stepped, so the compiler cannot drop the loop.
  volatile uint32_t counter = 0;
  while (counter < n) counter = counter + 1;
  return counter;
}

int Get_VTCM_Info(uintptr_t* base, uint32_t* size) {
  // The fields hold shifted values. The base is widened to uintptr_t before its shift, so that
  // upper address bits are not lost where pointers are wider than 32 bits.
  const uint32_t table = get_cfgbase() << CFG_BASE_SHIFT;
  *base = uintptr_t{memphy(table, CFG_VTCM_BASE_OFFSET)} << CFG_VTCM_BASE_SHIFT;
  *size = memphy(table, CFG_VTCM_SIZE_OFFSET) << CFG_VTCM_SIZE_SHIFT;
  return 0;
}

void clean_file(const char*) {}
void clean_idx_file(const char*, int) {}
void print_mv_crc(const MvArrDesc_s*) {}
void print_mv_set_crc(const MvArrSetDesc_s*) {}
void print_info_crc(const MvArrDesc_s*) {}
void print_info_set_crc(const MvArrSetDesc_s*) {}
void print_stats_crc(const MvArrDesc_s*) {}
void print_stats_set_crc(const MvArrSetDesc_s*) {}
void print_drusk_stats_crc(const MvArrDesc_s*) {}
void print_drusk_stats_meanvar_crc(const MvArrDesc_s*) {}
void print_drusk_stats_set_crc(const MvArrSetDesc_s*) {}
void print_yuv_crc(const FrameBuf*, const FrameBufDim*) {}

// The loaders leave their targets untouched, so a result of 0 does not tell that data has arrived.
int load_info3p0_from_file(MvArrDesc_s*, const char*) { return 0; }
int load_drusk_stats_from_file(MvArrDesc_s*, const char*) { return 0; }
int load_mv_from_file(MvArrDesc_s*, const char*) { return 0; }
int load_mv16_from_file(Mv16ArrDesc_s*, const char*, int, int) { return 0; }
int load_me_info_from_file(MeInfoArrDesc_s*, const char*, int) { return 0; }
int load_y_from_file(FrameBuf*, const FrameBufDim*, const char*) { return 0; }
int load_nv12_from_file(FrameBuf*, const FrameBufDim*, const char*) { return 0; }
int load_P010_from_file(FrameBuf*, const FrameBufDim*, const char*) { return 0; }
int load_bin_from_file(void*, uint32_t, const char*) { return 0; }
int load_bin_from_file_ext(void*, uint32_t, const char*, uint32_t) { return 0; }
int load_interp_controls_from_file(void*, const char*) { return 0; }
