// The runtime's table of entries.
#include "neml.h"

namespace {

constexpr neml_result_t kInvalidArgument = 1;

// Logs and backends have no state: each kind is one object that all share.
char the_log;
char the_backend;

neml_result_t GetApiVersion(neml_version_t* version) {
  if (version == nullptr) return kInvalidArgument;
  *version = {.major = 1};
  return 0;
}

neml_result_t LogCreate(void*, uint32_t, neml_handle_t* log) {
  if (log == nullptr) return kInvalidArgument;
  *log = &the_log;
  return 0;
}

neml_result_t LogFree(neml_handle_t log) { return log == &the_log ? 0 : kInvalidArgument; }

neml_result_t BackendCreate(neml_handle_t log, const void*, neml_handle_t* backend) {
  if (log != &the_log || backend == nullptr) return kInvalidArgument;
  *backend = &the_backend;
  return 0;
}

neml_result_t BackendFree(neml_handle_t backend) { return backend == &the_backend ? 0 : kInvalidArgument; }

constexpr neml_provider_t kProvider = {
    .backend_create = BackendCreate,
    .get_api_version = GetApiVersion,
    .backend_free = BackendFree,
    .log_create = LogCreate,
    .log_free = LogFree,
};
const neml_provider_t* providers[] = {&kProvider};

}  // namespace

neml_result_t NemlInterface_getProviders(const neml_provider_t*** list, uint32_t* count) {
  if (list == nullptr || count == nullptr) return kInvalidArgument;
  *list = providers;
  *count = 1;
  return 0;
}
