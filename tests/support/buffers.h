// Memory for tests and benchmarks, and repeatable random bytes to fill it with.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>

namespace test {

// Page-aligned bytes, exactly as many as asked for, so that the address sanitizer sees the first byte too many.
class Buffer {
 public:
  Buffer() = default;
  explicit Buffer(size_t size, uint8_t fill = 0, size_t alignment = 4096) : size_(size) {
    void* bytes = nullptr;
    if (posix_memalign(&bytes, alignment, size) != 0) throw std::bad_alloc();
    bytes_.reset(static_cast<uint8_t*>(bytes));
    Fill(fill);
  }

  uint8_t* data() const { return bytes_.get(); }
  uintptr_t address() const { return reinterpret_cast<uintptr_t>(data()); }
  size_t size() const { return size_; }
  uint8_t* begin() const { return data(); }
  uint8_t* end() const { return data() + size_; }
  uint8_t& operator[](size_t index) const { return data()[index]; }
  void Fill(uint8_t value) const { std::memset(data(), value, size_); }

 private:
  struct Free {
    void operator()(uint8_t* bytes) const { std::free(bytes); }
  };
  std::unique_ptr<uint8_t, Free> bytes_;
  size_t size_ = 0;
};

// A linear congruential generator: the same numbers on every machine.
class Random {
 public:
  explicit Random(uint32_t seed) : state_(seed) {}

  uint32_t Next() { return state_ = 1664525 * state_ + 1013904223; }
  uint8_t Byte() { return static_cast<uint8_t>(Next() >> 24); }
  // From `low` to `high`, both included.
  int Between(int low, int high) { return low + static_cast<int>(uint64_t{Next()} * (high - low + 1) >> 32); }
  void Fill(uint8_t* bytes, size_t count) {
    for (size_t i = 0; i < count; ++i) bytes[i] = Byte();
  }

 private:
  uint32_t state_;
};

}  // namespace test
