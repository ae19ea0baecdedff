// Runs a module's commands on the algorithm's worker threads, batch by batch.
//
//   ZodWorkers<Ctx> workers;
//   workers.Init(&ctx, group, 2);
//   workers.AddCmd(0, Backward_cmd, nullptr);
//   workers.AddCmd(1, Forward_cmd, nullptr);
//   status = workers.ProcessCmds();     // returns when both are done
//   workers.ClearCmds();
//
// The commands of one worker run in order. Different workers run at the same time on the one
// context, so they must write to different things. Nothing is allocated. For a long series of
// steps that also exists without threads, see flow.h.
#pragma once

#include <cstdint>

#include "zod_thread_group.h"
#include "zox/os/log.h"

namespace zod::utils {

constexpr int kMaxWorkers = 6;
constexpr int kMaxWorkerCmds = 20;  // per worker and batch

// A command returns 0 for success.
template <class Ctx>
using CmdFn = int (*)(Ctx* ctx, void* arg);

template <class Ctx>
class ZodWorkers {
 public:
  // There may be one worker more than the group has threads: worker 0 then runs on the caller.
  int Init(Ctx* ctx, zod_thread_group_t& group, int num_workers) {
    if (num_workers > NumThreads(group) + 1) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Not enough workers in the thread group to support %d workers\n", num_workers);
    }
    if (num_workers < 0 || num_workers > kMaxWorkers) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Invalid number of workers %d received\n", num_workers);
    }
    ctx_ = ctx;
    group_ = &group;
    num_workers_ = num_workers;
    return ZOX_OK;
  }

  // `arg` must live until ProcessCmds has returned.
  int AddCmd(int worker, CmdFn<Ctx> cmd, void* arg) {
    if (worker < 0 || worker >= num_workers_) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid worker id %d\n", worker);
    if (cmd == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received invalid null cmd\n");
    ZodWorkerCmdList& list = lists_[worker];
    if (list.count == kMaxWorkerCmds) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to add any more commands\n");
    list.cmd[list.count++] = {cmd, arg};
    return ZOX_OK;
  }

  // Runs every command, whether or not others fail, and returns the first failure of the lowest
  // worker that had one. The lists stay filled.
  int ProcessCmds() {
    ZodWorkerExecRecord records[kMaxWorkers];
    zox_thread_job_t jobs[kMaxWorkers] = {};
    int engaged = 0;  // workers up to the last one that has commands
    for (int i = 0; i < num_workers_; ++i) {
      records[i] = {i, ctx_, &lists_[i], ZOX_OK};
      jobs[i] = {ExecCmds, &records[i]};
      if (lists_[i].count > 0) engaged = i + 1;
    }

    const int on_caller = engaged > 0 && num_workers_ > NumThreads(*group_) ? 1 : 0;
    if (const int status =
            zod_thread_group_execute(group_, jobs + on_caller, engaged - on_caller, ZOX_THREAD_GROUP_NO_WAIT)) {
      return ZOX_FAIL(status, "%s: Failed to execute on the thread group\n");
    }
    if (on_caller) ExecCmds(&records[0]);
    zod_thread_group_wait(group_);

    for (int i = 0; i < engaged; ++i) {
      if (records[i].status != ZOX_OK) return records[i].status;
    }
    return ZOX_OK;
  }

  // Empties the lists for the next batch.
  void ClearCmds() {
    for (ZodWorkerCmdList& list : lists_) list.count = 0;
  }

  Ctx* ctx() const { return ctx_; }
  int num_workers() const { return num_workers_; }

 private:
  struct ZodWorkerCmd {
    CmdFn<Ctx> fn;
    void* arg;
  };

  struct ZodWorkerCmdList {
    ZodWorkerCmd cmd[kMaxWorkerCmds];
    int count = 0;
  };

  struct ZodWorkerExecRecord {
    int worker;
    Ctx* ctx;
    const ZodWorkerCmdList* list;
    int status;
  };

  static int NumThreads(const zod_thread_group_t& group) {
    return static_cast<int>(zod_thread_group_get_num_threads(&group));
  }

  // The job of one worker.
  static void ExecCmds(void* arg) {
    auto& record = *static_cast<ZodWorkerExecRecord*>(arg);
    for (int i = 0; i < record.list->count; ++i) {
      const ZodWorkerCmd& cmd = record.list->cmd[i];
      const int status = cmd.fn(record.ctx, cmd.arg);
      if (status == ZOX_OK) continue;
      if (record.status == ZOX_OK) record.status = status;
      ZOX_ERROR("%s: Failed to execute cmd %d on worker %d, status: %d\n", i, record.worker, status);
    }
  }

  Ctx* ctx_ = nullptr;
  zod_thread_group_t* group_ = nullptr;
  int num_workers_ = 0;
  ZodWorkerCmdList lists_[kMaxWorkers];
};

}  // namespace zod::utils
