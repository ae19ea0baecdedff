// Cache maintenance, and memory regions as anonymous mappings.
#include <sys/mman.h>

#include <cerrno>
#include <cstring>
#include <map>
#include <mutex>
#include <new>

#include "immortal.h"
#include "mosk.h"
#include "platform_test.h"
#include "sebu.h"

namespace {

constexpr mosk_mem_pool_t kDefaultPool = 1;
// 2 GiB. The 64-bit operand matters, as 2 << 30 does not fit an int.
constexpr uint64_t kDefaultPoolSize = uint64_t{2} << 30;

struct Pool {
  std::mutex mutex;  // guards everything below
  uint64_t size = kDefaultPoolSize;
  uint64_t used = 0;
  // Raised before use, so the first region is 1. Handles are not reused after a delete.
  mosk_mem_region_t last_region = 0;
  std::map<mosk_mem_region_t, mosk_mem_region_attr_t> regions;
};

// The size may fall below what is in use: existing regions stay, and creation fails until enough
// of them are deleted.
void SetPoolSize(uint64_t bytes) {
  Pool& pool = Immortal<Pool>();
  std::lock_guard<std::mutex> lock(pool.mutex);
  pool.size = bytes;
}

// With neither permission the result is 0, which is PROT_NONE, and any access to the region
// faults.
int ProtectionOf(uint32_t perms) {
  return ((perms & MOSK_PERM_READ) ? PROT_READ : 0) | ((perms & MOSK_PERM_WRITE) ? PROT_WRITE : 0);
}

}  // namespace

// The caches of this machine are coherent; ordering is all that is left to do.
int mosk_mem_cache_clean(uintptr_t address, uint32_t size, uint32_t operation, uint32_t cache) {
  // A forced result ends the call before it has any effect or is reported, here and in the other
  // entry points.
  if (auto forced = platform_enter(__func__)) return *forced;
  _mm_mfence();
  PlatformSink<PlatformCacheClean>::Report({address, size, operation, cache});
  return 0;
}

int mosk_mem_pool_attach(const char* name, mosk_mem_pool_t* pool) {
  if (auto forced = platform_enter(__func__)) return *forced;
  if (std::strcmp(name, MOSK_MEM_DEFAULT_POOL) != 0) return ENOENT;
  *pool = kDefaultPool;
  return 0;
}

void mosk_mem_region_attr_init(mosk_mem_region_attr_t* attr) {
  *attr = {};
  attr->perms = MOSK_PERM_READ | MOSK_PERM_WRITE;
}

void mosk_mem_region_attr_set_perms(mosk_mem_region_attr_t* attr, uint32_t perms) { attr->perms = perms; }

int mosk_mem_region_create(mosk_mem_region_t* region, uint32_t size, mosk_mem_pool_t pool_id,
                           const mosk_mem_region_attr_t* attr) {
  if (auto forced = platform_enter(__func__)) return *forced;
  if (pool_id != kDefaultPool) return ENOENT;

  Pool& pool = Immortal<Pool>();
  std::lock_guard<std::mutex> lock(pool.mutex);
  // The sum is made in 64 bits and cannot wrap for a 32-bit size. Filling the pool exactly is
  // allowed: 2147479552 used plus 4096 is 2147483648, which is not more than the default size.
  if (pool.used + size > pool.size) return ENOMEM;
  void* memory = mmap(nullptr, size, ProtectionOf(attr->perms), MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  // A size of 0 ends here too, since mmap refuses it with EINVAL.
  if (memory == MAP_FAILED) return errno;

  try {
    // The map may have to allocate. If that fails, the mapping is undone and nothing is charged to
    // the pool; only the handle number is skipped.
    pool.regions[++pool.last_region] = {attr->cache, attr->perms, reinterpret_cast<uintptr_t>(memory), size};
  } catch (const std::bad_alloc&) {
    munmap(memory, size);
    return ENOMEM;
  }
  pool.used += size;
  *region = pool.last_region;
  return 0;
}

int mosk_mem_region_attr_get(mosk_mem_region_t region, mosk_mem_region_attr_t* attr) {
  if (auto forced = platform_enter(__func__)) return *forced;
  Pool& pool = Immortal<Pool>();
  std::lock_guard<std::mutex> lock(pool.mutex);
  const auto found = pool.regions.find(region);
  if (found == pool.regions.end()) return ENOENT;
  *attr = found->second;
  return 0;
}

int mosk_mem_region_delete(mosk_mem_region_t region) {
  if (auto forced = platform_enter(__func__)) return *forced;
  Pool& pool = Immortal<Pool>();
  std::lock_guard<std::mutex> lock(pool.mutex);
  const auto found = pool.regions.find(region);
  if (found == pool.regions.end()) return ENOENT;
  // The address and size come from the entry, so it is erased last.
  munmap(reinterpret_cast<void*>(found->second.virtual_address), found->second.size);
  pool.used -= found->second.size;
  pool.regions.erase(found);
  return 0;
}

void platform_set_pool_size(uint64_t bytes) {
  SetPoolSize(bytes);
  // The reset restores only the limit; regions and the amount in use stay as they are.
  platform_on_reset([] { SetPoolSize(kDefaultPoolSize); });
}
