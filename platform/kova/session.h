// What is behind a session handle: its memory, its instances, and the thread that runs its commands in
// the order of their submission. Statuses are those of kovaStatus.
#pragma once

#include <array>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "engine_pool/work_plane.h"
#include "kova.h"
#include "kova/command.h"

namespace kova {

class Session {
 public:
  Session(KovaSessionCallback callback, void* context);
  ~Session();  // finishes its commands, and frees whatever is left on it

  void Start() { running_ = true; }
  void Stop();
  void PostEvent(kovaEvent event);

  int32_t Allocate(uint32_t size, uint32_t type, _kovaMem** mem);
  int32_t Free(const _kovaMem* mem);
  int32_t Register(const _kovaMem* mem);
  int32_t Deregister(const _kovaMem* mem);
  // Whether the record is one of this session's, and its memory mapped.
  bool CanReach(const _kovaMem* mem) const;

  Instance* Adopt(std::unique_ptr<Instance> instance);
  void Remove(const Instance* instance);

  // Waits while the queue is full.
  int32_t Submit(const Command& command);
  // After all earlier commands, on the caller's thread: that saves two thread switches.
  int32_t RunNow(Command command);

 private:
  struct Allocation {
    _kovaMem record;
    engine_pool::WorkMemory memory;
  };

  void WaitUntilIdle();
  void Serve();

  const KovaSessionCallback callback_;
  void* const context_;

  // Of the thread that drives the session.
  bool running_ = false;
  std::list<Allocation> allocations_;
  std::vector<const _kovaMem*> registered_;
  std::vector<std::unique_ptr<Instance>> instances_;

  std::mutex mutex_;              // guards the four below
  std::array<Command, 8> queue_;  // a ring; a command stays in it until it has completed
  uint32_t first_ = 0;
  uint32_t count_ = 0;
  bool closing_ = false;
  std::condition_variable changed_;
  std::thread thread_;
};

}  // namespace kova
