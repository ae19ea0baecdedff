// Noise by place, and fingerprints of planes and fields over the rows without their padding.
#pragma once

#include <cstddef>
#include <cstdint>

namespace test {

// A byte of noise for each place.
inline int Noise(uint32_t x, uint32_t y) {
  uint32_t hash = x * 73856093 ^ y * 19349663;
  hash = (hash ^ hash >> 13) * 0x5bd1e995;
  return (hash ^ hash >> 15) & 0xFF;
}

template <class Step>
uint32_t FoldBytes(uint32_t hash, const void* first_row, size_t stride, size_t row_bytes, size_t rows, Step step) {
  for (size_t y = 0; y < rows; ++y) {
    for (size_t x = 0; x < row_bytes; ++x) hash = step(hash ^ static_cast<const uint8_t*>(first_row)[y * stride + x]);
  }
  return hash;
}

// The usual CRC-32: "123456789" gives cbf43926.
inline uint32_t Crc32(const void* first_row, size_t stride, size_t row_bytes, size_t rows) {
  return ~FoldBytes(~0u, first_row, stride, row_bytes, rows, [](uint32_t crc) {
    for (int bit = 0; bit < 8; ++bit) crc = (crc >> 1) ^ (crc & 1 ? 0xEDB88320 : 0);
    return crc;
  });
}

// 32-bit FNV-1a.
inline uint32_t Fnv1a(const void* first_row, size_t stride, size_t row_bytes, size_t rows) {
  return FoldBytes(2166136261u, first_row, stride, row_bytes, rows, [](uint32_t hash) { return hash * 16777619u; });
}

}  // namespace test
