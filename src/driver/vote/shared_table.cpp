#include "driver/vote/shared_table.h"

#include <functional>

#include "mosk.h"
#include "zox/os/lock.h"
#include "zox/os/log.h"
#include "zox/os/no_throw.h"
#include "zox/thread.h"

namespace zod::driver::synchronous::impl {
namespace {

constexpr uint32_t kBuildStackSize = 512 * 1024;

mosk_mutex_t vote_map_mutex = MOSK_MUTEX_INIT;  // guards vote_map_created, and the table until that is set
bool vote_map_created = false;

using BuildStep = std::function<void()>;

void CreateVoteMapThreadFunc(void* argument) {
  const BuildStep* build = static_cast<const BuildStep*>(argument);
  if (build == nullptr || !*build) mosk_thread_exit(ZOX_FAIL(ZOX_FAILED, "%s: Null thread argument\n"));
  const int status = zox::NoThrow(__func__, ZOX_FAILED, [&] {
    (*build)();
    return ZOX_OK;
  });
  if (status != ZOX_OK) mosk_thread_exit(status);
}

bool CreateVoteMapOnThread(BuildStep build) {
  zox_threadx_t thread;
  zox_thread_attr_t attr = {.stack_size = kBuildStackSize};
  if (const int status = zox_threadx_impl_create(&thread, &attr, CreateVoteMapThreadFunc, &build)) {
    return ZOX_FAIL(false, "%s: Failed to create thread, ret: %d\n", status);
  }
  int32_t exit_status = 0;
  if (const int status = zox_threadx_impl_join(&thread, &exit_status)) {
    return ZOX_FAIL(false, "%s: Failed to join thread, ret: %d\n", status);
  }
  if (exit_status != 0) return ZOX_FAIL(false, "%s: Thread returned error, ret: %d\n", exit_status);
  return true;
}

}  // namespace

const vote::VoteMap* CreateVoteMap() {
  const uint64_t start = mosk_get_core_pcycles();
  zox::CMutex mutex(&vote_map_mutex);
  zox::LockGuard guard(mutex);
  static vote::VoteMap* const table = new vote::VoteMap;
  if (!vote_map_created) {
    vote_map_created = CreateVoteMapOnThread([] {
      ZOX_TRACE("%s: Generating EKTO vote map\n");
      *table = CreateVoteMapEkto();
    });
    if (!vote_map_created) {
      ZOX_ERROR("%s: Failed to create vote map on thread\n");
      table->clear();
    }
  }
  const vote::VoteMap* result = vote_map_created ? table : nullptr;
  guard.Unlock();
  ZOX_TRACE("%s: Create vote map cycles: %llu\n", mosk_get_core_pcycles() - start);
  return result;
}

}  // namespace zod::driver::synchronous::impl
