// Mapping of shared buffers. A buffer is any file that can be mapped, such as a memfd.
#include <sys/mman.h>
#include <sys/stat.h>

#include <cerrno>
#include <map>
#include <mutex>
#include <new>

#include "immortal.h"
#include "platform_test.h"
#include "plon.h"

static_assert(PLON_PROT_READ == PROT_READ && PLON_PROT_WRITE == PROT_WRITE);

namespace {

struct Mapping {
  void* address;
  size_t size;
  uint32_t users;
};

struct Mappings {
  std::mutex mutex;  // guards by_fd
  std::map<int, Mapping> by_fd;
};

// 0 for a descriptor that is not open.
size_t FileSize(int fd) {
  struct stat file;
  return fstat(fd, &file) == 0 ? file.st_size : 0;
}

}  // namespace

void* PLON_mmap(void* hint, uint32_t size, int prot, int /*flags*/, int fd, long offset) {
  if (platform_enter(__func__)) return MAP_FAILED;
  // Linux would map pages beyond the end of the file, and kill the process when they are touched.
  if (offset < 0 || static_cast<uint64_t>(offset) + size > FileSize(fd)) return MAP_FAILED;
  return mmap(hint, size, prot, MAP_SHARED, fd, offset);
}

int PLON_mmap_get(int fd, void** address, uint64_t* physical) {
  if (auto forced = platform_enter(__func__)) return *forced;
  Mappings& mappings = Immortal<Mappings>();
  std::lock_guard<std::mutex> lock(mappings.mutex);
  auto found = mappings.by_fd.find(fd);
  if (found == mappings.by_fd.end()) {
    const size_t size = FileSize(fd);
    void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0);
    if (memory == MAP_FAILED) return errno;
    try {
      found = mappings.by_fd.emplace(fd, Mapping{memory, size, 0}).first;
    } catch (const std::bad_alloc&) {
      munmap(memory, size);
      return ENOMEM;
    }
  }
  Mapping& mapping = found->second;
  ++mapping.users;
  *address = mapping.address;
  if (physical != nullptr) *physical = reinterpret_cast<uintptr_t>(mapping.address);
  return 0;
}

int PLON_mmap_put(int fd) {
  if (auto forced = platform_enter(__func__)) return *forced;
  Mappings& mappings = Immortal<Mappings>();
  std::lock_guard<std::mutex> lock(mappings.mutex);
  const auto found = mappings.by_fd.find(fd);
  if (found == mappings.by_fd.end()) return ENOENT;
  Mapping& mapping = found->second;
  if (--mapping.users == 0) {
    munmap(mapping.address, mapping.size);
    mappings.by_fd.erase(found);
  }
  return 0;
}
