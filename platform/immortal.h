// The process-wide state of a stand-in: `Immortal<Registry>()` is the one object of that type.
//
// It is made at its first use, without allocating, and never destroyed: a host may call the library from the destructor
// of a static object, and threads may outlive the statics.
#pragma once

#include <cstddef>
#include <new>

template <class T>
T& Immortal() {
  alignas(T) static std::byte room[sizeof(T)];
  static T* const object = new (room) T;
  return *object;
}
