// Call counts and forced failures.
//
// The table is lock-free and all of its accesses are relaxed. A lock here would order the threads
// of the code under test, and hide their races from ThreadSanitizer.
#include <algorithm>
#include <array>
#include <cstdlib>

#include "platform_test.h"

namespace {

constexpr auto kRelaxed = std::memory_order_relaxed;

struct CallRecord {
  std::atomic<uint64_t> name_hash{0};  // 0 = free record
  std::atomic<uint32_t> calls{0};
  std::atomic<uint32_t> failing_call{0};  // counted from 1; 0 = none
  std::atomic<int32_t> forced_result{0};
};

// Open addressing; several times the number of platform calls there are.
std::array<CallRecord, 1024> call_records;

// FNV-1a, never 0.
uint64_t HashName(const char* name) {
  uint64_t hash = 0xcbf29ce484222325;
  for (; *name != '\0'; ++name) hash = (hash ^ static_cast<uint8_t>(*name)) * 0x100000001b3;
  return std::max<uint64_t>(hash, 1);
}

CallRecord& RecordOf(const char* call) {
  const uint64_t hash = HashName(call);
  for (size_t probe = 0; probe < call_records.size(); ++probe) {
    CallRecord& record = call_records[(hash + probe) % call_records.size()];
    uint64_t found = 0;
    if (record.name_hash.compare_exchange_strong(found, hash, kRelaxed) || found == hash) return record;
  }
  std::abort();
}

std::mutex restorers_mutex;  // guards Restorers()

std::vector<void (*)()>& Restorers() {
  static std::vector<void (*)()> restorers;
  return restorers;
}

std::vector<void (*)()> TakeRestorers() {
  std::lock_guard<std::mutex> lock(restorers_mutex);
  return std::exchange(Restorers(), {});
}

}  // namespace

std::atomic<bool> platform_test_detail::armed{false};

std::optional<int32_t> platform_test_detail::CountCall(const char* call) {
  CallRecord& record = RecordOf(call);
  const uint32_t this_call = record.calls.fetch_add(1, kRelaxed) + 1;
  if (this_call != record.failing_call.load(kRelaxed)) return std::nullopt;
  return record.forced_result.load(kRelaxed);
}

void platform_reset() {
  for (auto restore : TakeRestorers()) restore();
  for (CallRecord& record : call_records) {
    record.failing_call.store(0, kRelaxed);
    record.calls.store(0, kRelaxed);
  }
  platform_test_detail::armed.store(true, kRelaxed);
}

void platform_fail(const char* call, uint32_t good_calls_before, int32_t result) {
  CallRecord& record = RecordOf(call);
  record.forced_result.store(result, kRelaxed);
  record.failing_call.store(record.calls.load(kRelaxed) + good_calls_before + 1, kRelaxed);
  platform_test_detail::armed.store(true, kRelaxed);
}

uint32_t platform_calls(const char* call) { return RecordOf(call).calls.load(kRelaxed); }

void platform_on_reset(void (*restore)()) {
  std::lock_guard<std::mutex> lock(restorers_mutex);
  auto& restorers = Restorers();
  if (std::find(restorers.begin(), restorers.end(), restore) == restorers.end()) restorers.push_back(restore);
}
