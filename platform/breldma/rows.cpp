// Rows of a compressed plane from and to linear samples.
#include <cstring>

#include "brel_layout.h"
#include "sebu.h"

namespace brel {
namespace {

// Packed rows may start at any address.
using Word [[gnu::aligned(1)]] = uint32_t;
using HalfWord [[gnu::aligned(1)]] = uint16_t;

constexpr uint32_t kTenBits = 0x3ff;

SEBU_INLINE uint16_t ToTenBits(uint16_t sample) { return sample >> 6; }
SEBU_INLINE uint16_t ToTenBits(uint8_t sample) { return sample << 2; }

template <typename Sample>
SEBU_INLINE Sample SampleOfWord(uint32_t word, int position) {
  const uint32_t ten_bits = (word >> (10 * position)) & kTenBits;
  return static_cast<Sample>(sizeof(Sample) == 1 ? ten_bits >> 2 : ten_bits << 6);
}

// In two halves: a vector holds twice as many 16-bit lanes.
template <typename Sample>
SEBU_INLINE void StoreWord(HalfWord* halves, Sample first, Sample second, Sample third) {
  halves[0] = static_cast<uint16_t>(ToTenBits(first) | ToTenBits(second) << 10);
  halves[1] = static_cast<uint16_t>(ToTenBits(second) >> 6 | ToTenBits(third) << 4);
}

template <typename Sample>
SEBU_INLINE void Pack(const Sample* __restrict samples, uint8_t* __restrict packed, size_t count) {
  HalfWord* halves = reinterpret_cast<HalfWord*>(packed);
  const size_t full_words = count / 3;
  for (size_t i = 0; i < full_words; ++i) {
    StoreWord(halves + 2 * i, samples[3 * i], samples[3 * i + 1], samples[3 * i + 2]);
  }
  if (count % 3 != 0) {
    StoreWord(halves + 2 * full_words, samples[3 * full_words], samples[count - 1], samples[count - 1]);
  }
}

template <typename Sample>
SEBU_INLINE void Unpack(const uint8_t* __restrict packed, Sample* __restrict samples, size_t count) {
  const Word* words = reinterpret_cast<const Word*>(packed);
  const size_t full_words = count / 3;
  for (size_t i = 0; i < full_words; ++i) {
    samples[3 * i] = SampleOfWord<Sample>(words[i], 0);
    samples[3 * i + 1] = SampleOfWord<Sample>(words[i], 1);
    samples[3 * i + 2] = SampleOfWord<Sample>(words[i], 2);
  }
  for (size_t position = 0; position < count % 3; ++position) {
    samples[3 * full_words + position] = SampleOfWord<Sample>(words[full_words], static_cast<int>(position));
  }
}

SEBU_CLONES void WidenRow(const uint8_t* __restrict narrow, uint16_t* __restrict wide, size_t count) {
  for (size_t x = 0; x < count; ++x) wide[x] = static_cast<uint16_t>(narrow[x] << 8);
}

SEBU_CLONES void NarrowRow(const uint16_t* __restrict wide, uint8_t* __restrict narrow, size_t count) {
  for (size_t x = 0; x < count; ++x) narrow[x] = static_cast<uint8_t>(wide[x] >> 8);
}

}  // namespace

SEBU_CLONES void PackTp10Row(const uint16_t* samples, uint8_t* packed, uint32_t count) { Pack(samples, packed, count); }
SEBU_CLONES void PackTp10Row(const uint8_t* samples, uint8_t* packed, uint32_t count) { Pack(samples, packed, count); }

SEBU_CLONES void UnpackTp10Row(const uint8_t* packed, uint16_t* samples, uint32_t count) {
  Unpack(packed, samples, count);
}

SEBU_CLONES void UnpackTp10Row(const uint8_t* packed, uint8_t* samples, uint32_t count) {
  Unpack(packed, samples, count);
}

void Plane::ReadRow(uint32_t y, uint8_t* samples) const {
  if (coding == Coding::kTp10) return UnpackTp10Row(Row(y), samples, width);
  if (coding == Coding::kP010) return NarrowRow(reinterpret_cast<const uint16_t*>(Row(y)), samples, width);
  std::memcpy(samples, Row(y), width);
}

void Plane::ReadRow(uint32_t y, uint16_t* samples) const {
  if (coding == Coding::kTp10) return UnpackTp10Row(Row(y), samples, width);
  if (coding == Coding::k8Bit) return WidenRow(Row(y), samples, width);
  std::memcpy(samples, Row(y), width * sizeof(uint16_t));
}

void Plane::WriteRow(uint32_t y, const uint8_t* samples) const {
  if (coding == Coding::kTp10) return PackTp10Row(samples, Row(y), width);
  if (coding == Coding::kP010) return WidenRow(samples, reinterpret_cast<uint16_t*>(Row(y)), width);
  std::memcpy(Row(y), samples, width);
}

void Plane::WriteRow(uint32_t y, const uint16_t* samples) const {
  if (coding == Coding::kTp10) return PackTp10Row(samples, Row(y), width);
  if (coding == Coding::k8Bit) return NarrowRow(samples, Row(y), width);
  std::memcpy(Row(y), samples, width * sizeof(uint16_t));
}

}  // namespace brel
