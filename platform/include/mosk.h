// The mosk real-time operating system: locks, threads, clocks, cache maintenance, memory regions.
//
// Calls that return `int` give 0 for success, unless their comment says otherwise. Most code wants
// the wrappers in zox/os/lock.h and zox/thread.h instead of the locks and threads here.
#pragma once

#include <pthread.h>
#include <semaphore.h>

#include <cstdint>

// ---- Mutexes (not recursive) and conditions ----

struct mosk_mutex_t {
  pthread_mutex_t native;
};

// For a process-wide mutex, in place of mosk_mutex_init.
#define MOSK_MUTEX_INIT \
  { PTHREAD_MUTEX_INITIALIZER }

void mosk_mutex_init(mosk_mutex_t* mutex);
void mosk_mutex_destroy(mosk_mutex_t* mutex);
int mosk_mutex_lock(mosk_mutex_t* mutex);
int mosk_mutex_try_lock(mosk_mutex_t* mutex);  // 0 = taken; never blocks
int mosk_mutex_unlock(mosk_mutex_t* mutex);

struct mosk_cond_t {
  pthread_cond_t native;
};

void mosk_cond_init(mosk_cond_t* cond);
void mosk_cond_destroy(mosk_cond_t* cond);
void mosk_cond_wait(mosk_cond_t* cond, mosk_mutex_t* held_mutex);  // may return spuriously
void mosk_cond_broadcast(mosk_cond_t* cond);

// ---- Counting semaphores ----
// A waiter may destroy the semaphore as soon as it wakes, while the poster is still in mosk_sem_add.

struct mosk_sem_t {
  sem_t native;
};

void mosk_sem_init_val(mosk_sem_t* sem, uint32_t count);
void mosk_sem_destroy(mosk_sem_t* sem);
int mosk_sem_try_down(mosk_sem_t* sem);  // 0 = unit taken; never blocks
int mosk_sem_down(mosk_sem_t* sem);
int mosk_sem_add(mosk_sem_t* sem, uint32_t units);

// ---- Futexes on a 32-bit word ----

// Sleeps while the word holds `expected`; may return spuriously.
int mosk_futex_wait(void* word, int expected);
// Wakes at most `count` sleepers and returns how many woke.
int mosk_futex_wake(void* word, int count);

// ---- Threads ----

constexpr uint16_t MOSK_THREAD_PRIORITY_DEFAULT = 100;

// A new record holds the defaults of the OS.
struct mosk_thread_attr_t {
  char name[16] = {};
  uint16_t priority = MOSK_THREAD_PRIORITY_DEFAULT;  // kept as a number, not applied
  uint32_t stack_size = 0;                           // can only raise the stack above 1 MiB
  void* stack_addr = nullptr;                        // not used: every thread gets a stack of its own
  uint16_t thread_mode = 0;
};

// Starts entry(arg). `entry` must not be noexcept: mosk_thread_exit unwinds through it.
int mosk_thread_create(uint32_t* id, const mosk_thread_attr_t* attr, void (*entry)(void*), void* arg);
// `status` (may be null) gets 0 when the entry returned, else the value given to mosk_thread_exit.
// Fails for an id that is unknown or already joined.
int mosk_thread_join(uint32_t id, int* status);
[[noreturn]] void mosk_thread_exit(int status);
// Every thread has an id, also one that mosk did not create. Never 0.
uint32_t mosk_thread_get_id();
// -1 for an unknown id.
int mosk_thread_get_priority(uint32_t id);

// ---- Clocks and the processor ----

uint64_t mosk_sysclock_get_hw_ticks();
uint64_t mosk_timer_timetick_to_us(uint64_t ticks);
uint64_t mosk_get_core_pcycles();
// Idles the calling core for at least `cycles` processor cycles; for spin loops.
void mosk_core_pause(uint32_t cycles);

// Bits 8 to 15 hold the number of vector units. Use sebu_contexts().
uint32_t mosk_sebu_get_units();

// How many threads can do vector work at the same time: the usable cores, at most 8.
inline uint32_t sebu_contexts() { return (mosk_sebu_get_units() >> 8) & 0xff; }

// ---- Cache maintenance ----

constexpr uint32_t MOSK_MEM_CACHE_FLUSH = 0;             // operation: write dirty lines back
constexpr uint32_t MOSK_MEM_CACHE_FLUSH_INVALIDATE = 2;  // operation: write back, then invalidate
constexpr uint32_t MOSK_MEM_DCACHE = 1;                  // cache: the data cache

int mosk_mem_cache_clean(uintptr_t address, uint32_t size, uint32_t operation, uint32_t cache);

// ---- Memory regions: page-aligned memory out of a named physical pool ----

using mosk_mem_pool_t = uint32_t;
using mosk_mem_region_t = uint32_t;

constexpr char MOSK_MEM_DEFAULT_POOL[] = "DEFAULT_PHYSPOOL";
constexpr uint32_t MOSK_PERM_READ = 1;
constexpr uint32_t MOSK_PERM_WRITE = 2;

struct mosk_mem_region_attr_t {
  uint32_t cache;  // the low four bits are the cache mode
  uint32_t perms;
  uintptr_t virtual_address;  // filled by mosk_mem_region_attr_get
  uint32_t size;              // likewise
};

int mosk_mem_pool_attach(const char* name, mosk_mem_pool_t* pool);
void mosk_mem_region_attr_init(mosk_mem_region_attr_t* attr);
void mosk_mem_region_attr_set_perms(mosk_mem_region_attr_t* attr, uint32_t perms);
// Fails for a size of 0 or one beyond what the pool has left.
int mosk_mem_region_create(mosk_mem_region_t* region, uint32_t size, mosk_mem_pool_t pool,
                           const mosk_mem_region_attr_t* attr);
int mosk_mem_region_attr_get(mosk_mem_region_t region, mosk_mem_region_attr_t* attr);
int mosk_mem_region_delete(mosk_mem_region_t region);
