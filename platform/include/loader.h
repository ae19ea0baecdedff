// The dynamic loader, for the libraries that are opened at run time. A test can put its own calls in their place
// (platform_set_loader, or support/served_library.h).
//
//   void* library = loader.open("name.so", LOADER_NOW_GLOBAL);
//   auto* entry = loader_find<uint32_t()>(library, "entry");
//   loader.close(library);
#pragma once

constexpr int LOADER_NOW = 0x2;           // bind all symbols at once
constexpr int LOADER_NOW_GLOBAL = 0x102;  // and offer them to libraries that follow

struct loader_calls_t {
  void* (*open)(const char* file, int flags);        // null on failure
  void* (*symbol)(void* library, const char* name);  // null when it is missing
  int (*close)(void* library);                       // 0 for success
  char* (*error)();  // the text of this thread's last failure, once; null when there is none
};

extern loader_calls_t loader;

template <typename Function>
Function* loader_find(void* library, const char* name) {
  return reinterpret_cast<Function*>(loader.symbol(library, name));
}

// loader.error() for a message: never null.
inline const char* loader_error_text() {
  const char* text = loader.error();
  return text != nullptr ? text : "";
}
