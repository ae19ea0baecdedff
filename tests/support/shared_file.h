// A zero-filled file in memory, as a host would share a buffer: by its descriptor.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <stdexcept>

namespace test {

class SharedFile {
 public:
  explicit SharedFile(size_t size) : fd_(memfd_create("test buffer", MFD_CLOEXEC)) {
    if (fd_ < 0 || ftruncate(fd_, size) != 0) throw std::runtime_error("cannot make a file in memory");
  }
  ~SharedFile() { close(fd_); }
  SharedFile(const SharedFile&) = delete;
  SharedFile& operator=(const SharedFile&) = delete;

  int fd() const { return fd_; }

  // Reads the file itself, not a mapping of it. -1 beyond its end.
  int ByteAt(size_t offset) const {
    uint8_t byte;
    return pread(fd_, &byte, 1, offset) == 1 ? byte : -1;
  }

 private:
  int fd_;
};

}  // namespace test
