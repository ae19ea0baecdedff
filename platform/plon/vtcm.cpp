// The compute-resource manager: ordinary memory in the role of VTCM.
//
// Callers wait only a few milliseconds for VTCM, and a frame in software takes longer. So that two
// engines in one process do not fail each other, there are as many blocks as holders. Blocks are
// kept for reuse: once warm, acquiring allocates nothing and touches no fresh page.
#include <sys/mman.h>

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <new>
#include <vector>

#include "compute_resource.h"
#include "immortal.h"
#include "map_aligned.h"
#include "platform_test.h"

namespace {

// Lends blocks of ordinary memory to callers of the compute-resource functions, which are thin
// wrappers around one VtcmManager. Acquiring creates a grant, known by its handle, and a block
// records the handle of its holder. A plain grant holds its block from acquire to release; a
// cached one holds a block just between acquire_cached and release_cached. All of this state sits
// behind one mutex, and waiting threads are woken when a block comes back or the settings change.
// The platform_ functions at the end alter the settings for tests.
constexpr uint32_t kBlockSize = 16 << 20;  // also its alignment
constexpr uint32_t kCfgBase = 0x10000;     // arbitrary

struct Settings {
  uint32_t size = kBlockSize;
  uint32_t max_blocks = UINT32_MAX;
  std::optional<compute_res_vtcm_layout_t> layout;  // in place of one page of `size`
};

// Blocks stay mapped after their release, and are found again by holder 0.
struct Block {
  void* memory;
  uint32_t holder;  // a handle; 0 = free
};

// What a handle stands for.
struct Grant {
  uint32_t handle;
  uint32_t size;
  // such a grant starts without a block
  bool cached;
};

// False when memory is short.
template <class T>
bool Append(std::vector<T>& list, const T& element) try {
  list.push_back(element);
  return true;
} catch (const std::bad_alloc&) {
  return false;
}

class VtcmManager {
 public:
  static VtcmManager& Get() { return Immortal<VtcmManager>(); }

  Settings settings() {
    Lock lock(mutex_);
    return settings_;
  }

  // Waiters are woken because a higher max_blocks may let them in. A lower one takes nothing from
  // present holders: new ones wait until enough blocks are back.
  void Configure(const Settings& settings) {
    Lock lock(mutex_);
    settings_ = settings;
    block_released_.notify_all();
  }

  uint32_t BlocksHeld() {
    Lock lock(mutex_);
    return CountHeld();
  }

  // Maps a block if there is none yet, but leaves it free, so asking for the address does not
  // count as holding.
  void* FirstBlock() {
    Lock lock(mutex_);
    return blocks_.empty() && AddBlock() == nullptr ? nullptr : blocks_.front().memory;
  }

  uint32_t Acquire(const compute_res_attr_t& request, uint32_t timeout_us) {
    Lock lock(mutex_);
    // Without a minimum the request is all or nothing. With 16 MB set, a request for 32 MB fails
    // at once, but with a minimum of 4 MB it is granted 16 MB.
    const uint32_t least_size = request.min_size != 0 ? std::min(request.min_size, request.size) : request.size;
    if (least_size > settings_.size) return 0;
    // Skips 0 when the counter wraps, as 0 means failure to callers and a free block in `holder`.
    if (++last_handle_ == 0) ++last_handle_;
    const Grant grant = {last_handle_, std::min(request.size, settings_.size), request.cached != 0};
    // The wait inside TakeBlock gives up the mutex, so the grant is stored afterwards, when a
    // block is certain.
    if (!grant.cached && !TakeBlock(lock, grant.handle, timeout_us)) return 0;
    if (Append(grants_, grant)) return grant.handle;
    // Without this the block would stay taken under a handle that nobody was given. For a cached
    // grant it does nothing.
    ReturnBlock(grant.handle);
    return 0;
  }

  // A handle can hold one block at a time: a second call without a release between them gives
  // EINVAL, not another block.
  int AcquireCached(uint32_t handle, uint32_t timeout_us) {
    Lock lock(mutex_);
    if (!IsCached(handle) || FindBlock(handle) != nullptr) return EINVAL;
    return TakeBlock(lock, handle, timeout_us) ? 0 : ETIMEDOUT;
  }

  // Fails for a cached grant that holds no block at the moment. The size is the granted one, which
  // may be less than the block's.
  int GetMemory(uint32_t handle, void** address, uint32_t* size) {
    Lock lock(mutex_);
    const auto grant = FindGrant(handle);
    const Block* block = FindBlock(handle);
    if (grant == grants_.end() || block == nullptr) return EINVAL;
    *address = block->memory;
    *size = grant->size;
    return 0;
  }

  int ReleaseCached(uint32_t handle) {
    Lock lock(mutex_);
    return IsCached(handle) && ReturnBlock(handle) ? 0 : EINVAL;
  }

  int Release(uint32_t handle) {
    Lock lock(mutex_);
    const auto grant = FindGrant(handle);
    if (grant == grants_.end()) return EINVAL;
    // The result is ignored, since a cached grant may have given its block back already.
    ReturnBlock(handle);
    grants_.erase(grant);
    return 0;
  }

 private:
  using Lock = std::unique_lock<std::mutex>;

  std::vector<Grant>::iterator FindGrant(uint32_t handle) {
    return std::find_if(grants_.begin(), grants_.end(), [&](const Grant& grant) { return grant.handle == handle; });
  }

  bool IsCached(uint32_t handle) {
    const auto grant = FindGrant(handle);
    return grant != grants_.end() && grant->cached;
  }

  Block* FindBlock(uint32_t holder) {
    for (Block& block : blocks_) {
      if (block.holder == holder) return &block;
    }
    return nullptr;
  }

  uint32_t CountHeld() const {
    return std::count_if(blocks_.begin(), blocks_.end(), [](const Block& block) { return block.holder != 0; });
  }

  Block* AddBlock() {
    void* memory = MapAligned(kBlockSize, kBlockSize);
    if (memory == nullptr) return nullptr;
    if (Append(blocks_, {memory, 0})) return &blocks_.back();
    // A block that is not in the list could not be found again, so it is unmapped here.
    munmap(memory, kBlockSize);
    return nullptr;
  }

  bool TakeBlock(Lock& lock, uint32_t handle, uint32_t timeout_us) {
    const auto one_is_left = [this] { return CountHeld() < settings_.max_blocks; };
    // The condition is tested before any waiting, so a timeout of 0 gives an immediate answer.
    // After a wait it is tested again under the mutex, as another waiter may have taken the block.
    if (!block_released_.wait_for(lock, std::chrono::microseconds(timeout_us), one_is_left)) return false;
    // A used block is preferred to a new one, whose pages would have to be touched for the first
    // time.
    Block* block = FindBlock(0);
    if (block == nullptr) block = AddBlock();
    if (block != nullptr) block->holder = handle;
    return block != nullptr;
  }

  bool ReturnBlock(uint32_t handle) {
    Block* block = FindBlock(handle);
    if (block == nullptr) return false;
    block->holder = 0;
    block_released_.notify_all();
    return true;
  }

  std::mutex mutex_;  // guards everything below
  std::condition_variable block_released_;
  Settings settings_;
  std::vector<Block> blocks_;
  std::vector<Grant> grants_;
  uint32_t last_handle_ = 0;
};

// Changes one setting until the next platform_reset().
template <typename Field, typename Value>
void ChangeSetting(Field Settings::*field, const Value& value) {
  // Starts from the current settings, so that earlier changes to other fields survive.
  Settings settings = VtcmManager::Get().settings();
  settings.*field = value;
  VtcmManager::Get().Configure(settings);
  // Restores all settings, not just this field. Mapped blocks and grants stay as they are.
  platform_on_reset([] { VtcmManager::Get().Configure({}); });
}

}  // namespace

int compute_resource_query_VTCM(uint32_t /*application_id*/, uint32_t* size, compute_res_vtcm_layout_t* layout,
                                uint32_t* free_size, compute_res_vtcm_layout_t* free_layout) {
  if (auto forced = platform_enter(__func__)) return *forced;
  const Settings settings = VtcmManager::Get().settings();
  const auto pages = settings.layout.value_or(compute_res_vtcm_layout_t{0, 1, {{settings.size, 1}}});
  // With max_blocks at 1 and that block held, the free size is 0 while the total stays unchanged.
  // Another thread can change this before the caller acts on it.
  const bool any_free = VtcmManager::Get().BlocksHeld() < settings.max_blocks;
  if (size != nullptr) *size = settings.size;
  if (layout != nullptr) *layout = pages;
  if (free_size != nullptr) *free_size = any_free ? settings.size : 0;
  if (free_layout != nullptr) *free_layout = any_free ? pages : compute_res_vtcm_layout_t{};
  return 0;
}

int compute_resource_attr_init(compute_res_attr_t* attr) {
  if (auto forced = platform_enter(__func__)) return *forced;
  *attr = {};
  return 0;
}

int compute_resource_attr_set_vtcm_param_v2(compute_res_attr_t* attr, uint32_t size, uint32_t min_page_size,
                                            uint32_t min_size) {
  if (auto forced = platform_enter(__func__)) return *forced;
  attr->size = size;
  attr->min_page_size = min_page_size;  // always met: a block is one page
  attr->min_size = min_size;
  return 0;
}

int compute_resource_attr_set_cache_mode(compute_res_attr_t* attr, uint8_t cached) {
  if (auto forced = platform_enter(__func__)) return *forced;
  attr->cached = cached;
  return 0;
}

// Returns a handle, not an error code: 0 means failure, and a forced result is passed on as if it
// were the handle.
uint32_t compute_resource_acquire(compute_res_attr_t* attr, uint32_t timeout_us) {
  if (auto forced = platform_enter(__func__)) return *forced;
  attr->handle = VtcmManager::Get().Acquire(*attr, timeout_us);
  return attr->handle;
}

int compute_resource_acquire_cached(uint32_t handle, uint32_t timeout_us) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return VtcmManager::Get().AcquireCached(handle, timeout_us);
}

int compute_resource_attr_get_vtcm_ptr_v2(compute_res_attr_t* attr, void** address, uint32_t* size) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return VtcmManager::Get().GetMemory(attr->handle, address, size);
}

int compute_resource_release_cached(uint32_t handle) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return VtcmManager::Get().ReleaseCached(handle);
}

int compute_resource_release(uint32_t handle) {
  if (auto forced = platform_enter(__func__)) return *forced;
  return VtcmManager::Get().Release(handle);
}

uint32_t get_cfgbase() { return kCfgBase; }

// Of all physical memory only the two VTCM words exist here; everything else reads as 0.
uint32_t memphy(uint32_t base, uint32_t offset) {
  // Expects a base that is already shifted by CFG_BASE_SHIFT, unlike the value of get_cfgbase().
  switch (base + offset - (kCfgBase << CFG_BASE_SHIFT)) {
    case CFG_VTCM_BASE_OFFSET:
      return static_cast<uint32_t>(reinterpret_cast<uintptr_t>(VtcmManager::Get().FirstBlock()) >> CFG_VTCM_BASE_SHIFT);
    case CFG_VTCM_SIZE_OFFSET:
      return VtcmManager::Get().settings().size >> CFG_VTCM_SIZE_SHIFT;
    default:
      return 0;
  }
}

void platform_set_vtcm_pages(const std::vector<PlatformVtcmPages>& pages) {
  // The layout holds its pages in an array of fixed length, and `count` is the index of the next
  // free entry.
  assert(pages.size() <= COMPUTE_RES_MAX_PAGE_ENTRIES);
  compute_res_vtcm_layout_t layout = {};
  for (const PlatformVtcmPages& entry : pages) layout.pages[layout.count++] = {entry.page_size, entry.page_count};
  ChangeSetting(&Settings::layout, layout);
}

void platform_set_vtcm_size(uint32_t bytes) {
  // Blocks are mapped with kBlockSize bytes, so a larger size would promise memory that is not
  // there.
  assert(bytes <= kBlockSize);
  ChangeSetting(&Settings::size, bytes);
}

void platform_set_vtcm_blocks(uint32_t count) { ChangeSetting(&Settings::max_blocks, count); }

uint32_t platform_vtcm_blocks_held() { return VtcmManager::Get().BlocksHeld(); }

// The timeout of 0 makes this fail at once, instead of waiting, when max_blocks is reached.
PlatformHeldVtcmBlock::PlatformHeldVtcmBlock() : handle_(VtcmManager::Get().Acquire({}, /*timeout_us=*/0)) {
  assert(handle_ != 0);
}

PlatformHeldVtcmBlock::~PlatformHeldVtcmBlock() { VtcmManager::Get().Release(handle_); }
