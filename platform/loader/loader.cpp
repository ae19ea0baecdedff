/*
 * Holds the table of dynamic loading functions in use, which tests can replace until the next
 * platform reset.
 */
#include "loader.h"

#include <dlfcn.h>

#include "platform_test.h"

static_assert(LOADER_NOW == RTLD_NOW && LOADER_NOW_GLOBAL == (RTLD_NOW | RTLD_GLOBAL));

namespace {
constexpr loader_calls_t kSystemLoader = {dlopen, dlsym, dlclose, dlerror};
}

loader_calls_t loader = kSystemLoader;

void platform_set_loader(const loader_calls_t& calls) {
  loader = calls;
  platform_on_reset([] { loader = kSystemLoader; });
}
