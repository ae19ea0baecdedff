// Takes the place of a library that is opened at run time, for a scope, and counts how it is used. All other libraries
// are the real ones. Make it after platform_reset(), and before the threads that load.
//
//   test::ServedLibrary library("name.so", {{"entry", test::Symbol(MyEntry)}});
//   test::ServedLibrary missing("name.so", {});   // without symbols it cannot be opened
#pragma once

#include <atomic>
#include <map>
#include <string>
#include <utility>

#include "loader.h"
#include "platform_test.h"

namespace test {

template <typename Function>
void* Symbol(Function* function) {
  return reinterpret_cast<void*>(function);
}

class ServedLibrary {
 public:
  ServedLibrary(std::string file, std::map<std::string, void*> entries)
      : symbols(std::move(entries)), file_(std::move(file)), outer_(std::exchange(newest_, this)) {
    if (outer_ == nullptr) real_ = loader;
    platform_set_loader({Open, Find, Close, Error});
  }
  ~ServedLibrary() {
    newest_ = outer_;
    if (outer_ == nullptr) platform_set_loader(real_);
  }
  ServedLibrary(const ServedLibrary&) = delete;
  ServedLibrary& operator=(const ServedLibrary&) = delete;

  bool IsOpen() const { return opens != closes; }

  std::map<std::string, void*> symbols;
  std::atomic<int> opens{0};  // those that succeeded
  std::atomic<int> closes{0};

 private:
  static void* Fail(const std::string& text) {
    error_ = text;
    has_error_ = true;
    return nullptr;
  }

  static ServedLibrary* Served(void* handle) {
    ServedLibrary* library = newest_;
    while (library != nullptr && library != handle) library = library->outer_;
    return library;
  }

  static void* Open(const char* file, int flags) {
    for (ServedLibrary* library = newest_; library != nullptr; library = library->outer_) {
      if (library->file_ != file) continue;
      if (library->symbols.empty()) return Fail("no such library");
      ++library->opens;
      return library;
    }
    return real_.open(file, flags);
  }

  static void* Find(void* handle, const char* name) {
    const ServedLibrary* library = Served(handle);
    if (library == nullptr) return real_.symbol(handle, name);
    const auto found = library->symbols.find(name);
    return found != library->symbols.end() ? found->second : Fail("no such symbol");
  }

  static int Close(void* handle) {
    ServedLibrary* library = Served(handle);
    if (library == nullptr) return real_.close(handle);
    ++library->closes;
    return 0;
  }

  static char* Error() { return std::exchange(has_error_, false) ? error_.data() : real_.error(); }

  static inline ServedLibrary* newest_ = nullptr;
  static inline loader_calls_t real_;
  static inline thread_local std::string error_;
  static inline thread_local bool has_error_ = false;
  const std::string file_;
  ServedLibrary* const outer_;
};

}  // namespace test
