// Rounding of sizes and addresses. A result has the type of the value: widen the value first where it might not fit.
#pragma once

#include <cstdint>

namespace zox {

constexpr bool IsPowerOfTwo(uint64_t value) { return value != 0 && (value & (value - 1)) == 0; }

// The value is not negative and the unit is above 0; it need not be a power of two.
template <class T, class Unit>
constexpr T DivUp(T value, Unit unit) {
  return static_cast<T>(value / static_cast<T>(unit) + (value % static_cast<T>(unit) != 0));
}

template <class T, class Unit>
constexpr T AlignUp(T value, Unit unit) {
  return static_cast<T>(DivUp(value, unit) * static_cast<T>(unit));
}

template <class T, class Unit>
constexpr T AlignDown(T value, Unit unit) {
  return static_cast<T>(value - value % static_cast<T>(unit));
}

// Nothing is aligned to 0.
constexpr bool IsAligned(uint64_t value, uint64_t unit) { return unit != 0 && value % unit == 0; }

inline bool IsPointerAligned(const void* pointer, uint64_t unit) {
  return IsAligned(reinterpret_cast<uintptr_t>(pointer), unit);
}

constexpr bool FitsU32(uint64_t value) { return value <= UINT32_MAX; }

constexpr uint32_t Saturate(uint64_t size) { return FitsU32(size) ? static_cast<uint32_t>(size) : UINT32_MAX; }

// For units that nobody has checked: 0 when the unit is 0 or the result does not fit.
constexpr uint32_t AlignUpOrZero(uint32_t value, uint32_t unit) {
  const uint64_t aligned = unit != 0 ? AlignUp(uint64_t{value}, unit) : 0;
  return FitsU32(aligned) ? static_cast<uint32_t>(aligned) : 0;
}

}  // namespace zox
