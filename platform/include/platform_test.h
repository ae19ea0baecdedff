// Test control of the platform stand-ins. Product code never includes this header.
//
// In a test:
//   platform_reset();                               // forget earlier settings, start counting
//   platform_fail("mosk_thread_create", 2, -1);     // two calls succeed, the third returns -1
//   ...
//   EXPECT_EQ(platform_calls("mosk_thread_join"), 2u);
//
// As the first line of a stand-in:
//   if (auto forced = platform_enter(__func__)) return *forced;
//
// The general switches come first, then one section for each platform library.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

// ---- All libraries: for tests ----

// Clears counts and pending failures, puts every library's switches back to their defaults, and
// arms the test control. Until then nothing is counted.
void platform_reset();

// After `good_calls_before` further calls of `call`, one call returns `result` without doing its
// work. A call that returns a pointer gives its own failure value instead. One failure can be
// pending for each name.
void platform_fail(const char* call, uint32_t good_calls_before, int32_t result);

// How often `call` was entered since platform_reset(), failed calls included.
uint32_t platform_calls(const char* call);

// Takes an optional platform call away for a scope: `PlatformCallAbsent absent(plon.debug_v2);`
template <typename Function>
class PlatformCallAbsent {
 public:
  explicit PlatformCallAbsent(Function*& entry) : entry_(entry), saved_(std::exchange(entry, nullptr)) {}
  ~PlatformCallAbsent() { entry_ = saved_; }
  PlatformCallAbsent(const PlatformCallAbsent&) = delete;
  PlatformCallAbsent& operator=(const PlatformCallAbsent&) = delete;

 private:
  Function*& entry_;
  Function* saved_;
};

// Receives, for a scope, every event of one type that a stand-in reports, from any thread but one
// at a time. The newest sink of a type gets the events.
//   PlatformSink<PlatformCacheClean> sink([&](const PlatformCacheClean& clean) { seen.push_back(clean); });
template <typename Event>
class PlatformSink {
 public:
  explicit PlatformSink(std::function<void(const Event&)> receive) : receive_(std::move(receive)) {
    std::lock_guard<std::mutex> lock(mutex_);
    outer_ = current_.exchange(this);
  }
  ~PlatformSink() {
    std::lock_guard<std::mutex> lock(mutex_);
    current_ = outer_;
  }
  PlatformSink(const PlatformSink&) = delete;
  PlatformSink& operator=(const PlatformSink&) = delete;

  // For the stand-in. False when nobody listens.
  static bool Report(const Event& event) {
    if (current_.load(std::memory_order_relaxed) == nullptr) return false;
    std::lock_guard<std::mutex> lock(mutex_);
    PlatformSink* sink = current_;
    if (sink != nullptr) sink->receive_(event);
    return sink != nullptr;
  }

 private:
  static inline std::mutex mutex_;  // held to change `current_` and while a sink receives
  static inline std::atomic<PlatformSink*> current_{nullptr};
  std::function<void(const Event&)> receive_;
  PlatformSink* outer_;
};

// ---- All libraries: for stand-ins ----

namespace platform_test_detail {
extern std::atomic<bool> armed;
std::optional<int32_t> CountCall(const char* call);
}  // namespace platform_test_detail

// Counts a call and gives the result that it must return at once, if a test asked for one. Outside
// tests this is one flag test; in them it neither locks nor allocates.
inline std::optional<int32_t> platform_enter(const char* call) {
  if (!platform_test_detail::armed.load(std::memory_order_relaxed)) return std::nullopt;
  return platform_test_detail::CountCall(call);
}

// Has the next platform_reset() call `restore`, once. Every switch that changes a setting calls this.
void platform_on_reset(void (*restore)());

// ---- mosk ----
// Events: PlatformCacheClean, and the mosk_thread_attr_t of every thread that is created.
// A mosk_thread_join that is made to fail still does its work, or the thread would run on in memory that is freed.

struct PlatformCacheClean {
  uintptr_t address;
  uint32_t size;
  uint32_t operation;
  uint32_t cache;
};

// The bytes that all memory regions together may take; 2 GiB by default.
void platform_set_pool_size(uint64_t bytes);

// ---- PLON logging ----
// Event: PlatformLogLine. A line that a sink takes is not printed. See also support/log_capture.h.

struct PlatformLogLine {
  const char* call;  // "PLON_debug", "PLON_debug_v2" or "PLON_debug_runtime"
  int level;         // the priority, for PLON_debug_runtime
  const char* file;
  int line;
  const char* text;  // formatted; lives only during the report
};

// What PLON_setTAMORuntimeLoggingParams was given since load; platform_reset() leaves it.
struct PlatformLogMasks {
  uint32_t count;
  uint32_t last;
};
PlatformLogMasks platform_log_masks();

// ---- The loader ----
// platform_fail does not reach into a loaded library: serve one of your own instead (support/served_library.h).

struct loader_calls_t;
void platform_set_loader(const loader_calls_t& calls);

// ---- PLON power ----
// Events: every request, also one that is made to fail, and the end of every client. Neither has another effect here.

struct PlatformPowerRequest {
  const void* client;
  std::array<uint8_t, 120> bytes;
  bool accepted;
};

struct PlatformPowerEnd {
  const void* client;
};

// How many clients are alive now.
uint32_t platform_power_clients();

// ---- VTCM ----

struct PlatformVtcmPages {
  uint32_t page_size;
  uint32_t page_count;
};

// The page list that the query reports, up to 8 entries. By default: one page of the block's size.
void platform_set_vtcm_pages(const std::vector<PlatformVtcmPages>& pages);
// The usable size of a block, at most the default of 16 MiB.
void platform_set_vtcm_size(uint32_t bytes);
// How many blocks can be held at a time; further callers wait. By default there is no limit.
void platform_set_vtcm_blocks(uint32_t count);
// How many blocks are held now.
uint32_t platform_vtcm_blocks_held();

// Holds one block for a scope, as another user of the processor would.
class PlatformHeldVtcmBlock {
 public:
  PlatformHeldVtcmBlock();
  ~PlatformHeldVtcmBlock();
  PlatformHeldVtcmBlock(const PlatformHeldVtcmBlock&) = delete;
  PlatformHeldVtcmBlock& operator=(const PlatformHeldVtcmBlock&) = delete;

 private:
  uint32_t handle_;
};

// ---- User DMA ----
// A userdma_wait that is made to fail still does its work, or the engine would keep descriptors that are gone.

// Holds the calling thread's engine: chains stay pending until `polls` calls of userdma_poll have come, or a wait.
void platform_hold_userdma(uint32_t polls = UINT32_MAX);

// ---- BREL DMA ----
// Events: every session that opens, and every vote, which has no other effect here.

struct PlatformBrelOpen {
  uint32_t format_code;
  uint32_t width;
  uint32_t height;
};

struct PlatformBrelVote {
  uint32_t clock;
  uint32_t bandwidth;
};

// How many sessions are open now.
uint32_t platform_brel_sessions();

// ---- JORV ----
// Events: every JorvfrcParam and JorvmvrParam that is handed to Prepare, and every vote, which has no
// other effect here. A Wait or a Free that is made to fail still does its work, or the engine would go
// on writing into buffers that its caller takes for free.

struct PlatformJorvVote {
  const char* engine;  // "frc" or "mvr"
  uint32_t thread_hz;
  uint32_t total_hz;
  uint32_t bytes_per_s;
};

// How many engines of both kinds are allocated now.
uint32_t platform_jorv_engines();

// ---- KOVA ----
// Submitted commands are counted as calls of "kovaScaledown_Async" and "kovaOF_Async". Their execution is
// a call too, "kovaScaledown_Run" or "kovaOF_Run": make that fail to get a completion with a status.
// A kovaDeleteSession that is made to fail still does its work.

// Event, on the session's thread just before a completion. A sink that blocks holds completions back.
struct PlatformKovaCompletion {
  int32_t status;
};

// What is open now.
struct PlatformKovaUsage {
  uint32_t sessions;
  uint32_t instances;  // scalers and optical flows that were not deinitialised, also those of deleted sessions
  uint32_t buffers;    // allocated or registered, likewise
};
PlatformKovaUsage platform_kova_usage();

// Calls a session's callback, from this thread. The open sessions count from 0, the oldest first.
void platform_kova_post_event(uint32_t session_index, int32_t event);
