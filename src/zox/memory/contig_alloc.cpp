// Each contiguous buffer is a memory region of its own. The region's first page holds its handle,
// and the caller gets what follows.
#include "mosk.h"
#include "zox/buf_desc.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace {

constexpr uint64_t kPageSize = 4096;
constexpr uint32_t kCacheModeMask = 0xf;
constexpr uint32_t kCacheMode = 1;

// On success `header` is the start of a new region with room for the header page and `size` bytes.
int CreateRegion(mosk_mem_pool_t pool, uint32_t size, mosk_mem_region_t** header) {
  const uint64_t region_size = kPageSize + zox::AlignUp(uint64_t{size}, kPageSize);
  if (!zox::FitsU32(region_size)) return ZOX_FAILED;

  mosk_mem_region_attr_t attr;
  mosk_mem_region_attr_init(&attr);
  attr.cache = (attr.cache & ~kCacheModeMask) | kCacheMode;
  mosk_mem_region_attr_set_perms(&attr, MOSK_PERM_READ | MOSK_PERM_WRITE);

  mosk_mem_region_t region;
  if (const int status = mosk_mem_region_create(&region, static_cast<uint32_t>(region_size), pool, &attr)) {
    return status;
  }
  if (const int status = mosk_mem_region_attr_get(region, &attr)) {
    mosk_mem_region_delete(region);
    return status;
  }
  *header = reinterpret_cast<mosk_mem_region_t*>(attr.virtual_address);
  **header = region;
  return ZOX_OK;
}

}  // namespace

int contig_alloc_init() { return ZOX_OK; }

int contig_alloc_deinit() { return ZOX_OK; }

void* contig_alloc(uint32_t size) {
  mosk_mem_pool_t pool;
  if (const int status = mosk_mem_pool_attach(MOSK_MEM_DEFAULT_POOL, &pool)) {
    ZOX_LOG(ZOX_LOG_ERROR, "Failed to attach the DDR memory region. The error code is: %d.\n", status);
    return nullptr;
  }
  mosk_mem_region_t* header = nullptr;
  if (const int status = CreateRegion(pool, size, &header)) {
    ZOX_LOG(ZOX_LOG_ERROR, "Failed to create the DDR memory region mapping. The error code is: %d.\n", status);
    return nullptr;
  }
  return reinterpret_cast<uint8_t*>(header) + kPageSize;
}

void* contig_alloc_uncached(uint32_t size) { return contig_alloc(size); }

int contig_free(void* address) {
  if (address == nullptr) return ZOX_FAILED;
  const auto* header = reinterpret_cast<const mosk_mem_region_t*>(static_cast<uint8_t*>(address) - kPageSize);
  return mosk_mem_region_delete(*header);
}

int32_t contig_alloc_to_fd() { return BUF_DESC_NO_FD; }
