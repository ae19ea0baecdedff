// Clocks, the spin pause and the number of vector units.
#include <sched.h>

#include <algorithm>
#include <chrono>

#include "mosk.h"
#include "offer_core.h"
#include "platform_test.h"
#include "sebu.h"

namespace {

constexpr uint64_t kTicksPerMicrosecond = 1000;  // a tick is a nanosecond
constexpr int kMaxVectorUnits = 8;

uint64_t Nanoseconds() { return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count(); }

uint64_t Cycles() {
#ifdef __x86_64__
  return __builtin_ia32_rdtsc();
#else
  return Nanoseconds();  // stands in for a cycle: ARM keeps its counter of those from programs
#endif
}

uint32_t CountVectorUnits() {
  cpu_set_t usable;
  if (sched_getaffinity(0, sizeof(usable), &usable) != 0) return kMaxVectorUnits;  // more cores than the set holds
  return std::min(CPU_COUNT(&usable), kMaxVectorUnits);
}

}  // namespace

uint64_t mosk_sysclock_get_hw_ticks() {
  platform_enter(__func__);
  return Nanoseconds();
}

uint64_t mosk_timer_timetick_to_us(uint64_t ticks) { return ticks / kTicksPerMicrosecond; }

uint64_t mosk_get_core_pcycles() {
  platform_enter(__func__);
  return Cycles();
}

// One pause instruction takes anything from 10 to 150 cycles, so the counter decides how many. There are more threads
// than cores here, and whoever is past the short pauses probably waits for one that has none: offer it ours.
void mosk_core_pause(uint32_t cycles) {
  constexpr uint32_t kLongPause = 200;
  const uint64_t start = Cycles();
  if (cycles >= kLongPause) OfferCore();
  while (Cycles() - start < cycles) _mm_pause();
}

uint32_t mosk_sebu_get_units() {
  if (auto forced = platform_enter(__func__)) return *forced;
  static const uint32_t units = CountVectorUnits();
  return units << 8;
}
