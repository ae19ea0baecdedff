// Threads with small ids and a priority number, over POSIX threads.
#include <algorithm>
#include <cerrno>
#include <map>
#include <mutex>
#include <new>

#include "immortal.h"
#include "mosk.h"
#include "platform_test.h"

namespace {

constexpr size_t kMinStackSize = 1 << 20;

struct Thread {
  uint32_t id = 0;
  mosk_thread_attr_t attr;
  void (*entry)(void*) = nullptr;
  void* arg = nullptr;
  pthread_t native{};
  bool joinable = false;  // created here, and nobody has begun to join it
};

// All threads that have an id. A created thread stays until it is joined.
struct Registry {
  std::mutex mutex;  // guards everything below
  std::map<uint32_t, Thread> threads;
  uint32_t last_id = 0;

  Thread& Add() {
    Thread& thread = threads[++last_id];
    thread.id = last_id;
    return thread;
  }
};

void Forget(uint32_t id) {
  Registry& registry = Immortal<Registry>();
  std::lock_guard<std::mutex> lock(registry.mutex);
  registry.threads.erase(id);
}

thread_local uint32_t own_id = 0;

// The entry of a thread that somebody else created, from its first question for its id to its end.
struct AdoptedThread {
  AdoptedThread() {
    Registry& registry = Immortal<Registry>();
    std::lock_guard<std::mutex> lock(registry.mutex);
    id = registry.Add().id;
  }
  ~AdoptedThread() { Forget(id); }

  uint32_t id;
};

void* RunThread(void* record) {
  const Thread& thread = *static_cast<const Thread*>(record);
  own_id = thread.id;
  if (thread.attr.name[0] != '\0') pthread_setname_np(pthread_self(), thread.attr.name);
  thread.entry(thread.arg);
  return nullptr;
}

// Stack sizes are chosen for the DSP. Code for this machine, above all under a sanitizer, needs
// more, so a thread never gets less than the system's own default.
int StartNative(Thread& thread) {
  pthread_attr_t native_attr;
  pthread_attr_init(&native_attr);
  size_t default_size = 0;
  pthread_attr_getstacksize(&native_attr, &default_size);
  pthread_attr_setstacksize(&native_attr, std::max({default_size, kMinStackSize, size_t{thread.attr.stack_size}}));
  const int status = pthread_create(&thread.native, &native_attr, RunThread, &thread);
  pthread_attr_destroy(&native_attr);
  return status;
}

// Only one caller gets the handle of a thread.
std::optional<pthread_t> ClaimForJoin(uint32_t id) {
  Registry& registry = Immortal<Registry>();
  std::lock_guard<std::mutex> lock(registry.mutex);
  const auto found = registry.threads.find(id);
  if (found == registry.threads.end() || !std::exchange(found->second.joinable, false)) return std::nullopt;
  return found->second.native;
}

}  // namespace

int mosk_thread_create(uint32_t* id, const mosk_thread_attr_t* attr, void (*entry)(void*), void* arg) try {
  if (auto forced = platform_enter(__func__)) return *forced;
  if (id == nullptr || attr == nullptr || entry == nullptr) return EINVAL;
  PlatformSink<mosk_thread_attr_t>::Report(*attr);

  Registry& registry = Immortal<Registry>();
  std::lock_guard<std::mutex> lock(registry.mutex);
  Thread& thread = registry.Add();
  thread.attr = *attr;
  thread.attr.name[sizeof(thread.attr.name) - 1] = '\0';
  thread.entry = entry;
  thread.arg = arg;
  thread.joinable = true;
  *id = thread.id;  // before the start, so that the new thread may read it
  const int status = StartNative(thread);
  if (status != 0) registry.threads.erase(std::exchange(*id, 0));
  return status;
} catch (const std::bad_alloc&) {
  return ENOMEM;
}

int mosk_thread_join(uint32_t id, int* status) {
  const std::optional<int32_t> forced = platform_enter(__func__);
  if (id == own_id) return EDEADLK;
  const std::optional<pthread_t> native = ClaimForJoin(id);
  if (!native) return ESRCH;

  void* exit_value = nullptr;
  if (const int error = pthread_join(*native, &exit_value)) return error;
  Forget(id);
  if (status != nullptr) *status = static_cast<int>(reinterpret_cast<intptr_t>(exit_value));
  return forced.value_or(0);
}

void mosk_thread_exit(int status) {
  platform_enter(__func__);
  pthread_exit(reinterpret_cast<void*>(intptr_t{status}));
}

uint32_t mosk_thread_get_id() try {
  if (auto forced = platform_enter(__func__)) return *forced;
  if (own_id == 0) {
    thread_local AdoptedThread adopted;
    own_id = adopted.id;
  }
  return own_id;
} catch (const std::bad_alloc&) {
  return 0;  // no thread has this id
}

int mosk_thread_get_priority(uint32_t id) {
  if (auto forced = platform_enter(__func__)) return *forced;
  Registry& registry = Immortal<Registry>();
  std::lock_guard<std::mutex> lock(registry.mutex);
  const auto found = registry.threads.find(id);
  return found == registry.threads.end() ? -1 : found->second.attr.priority;
}
