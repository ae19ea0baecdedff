/*
 * Runs the commands of each session on a thread of its own and keeps the memory records and
 * instances that they use. Submit copies a command into a ring; Serve runs it, calls its callback,
 * and only then takes it out, so an empty ring means that the callbacks have returned too. Stop,
 * Remove and RunNow rely on this when they wait. The mutex covers the ring alone: running_ and the
 * lists are used without it, by the thread that drives the session. Counters and a list of open
 * sessions are kept beside this for the test interface.
 */
#include "kova/session.h"

#include <algorithm>
#include <atomic>

#include "immortal.h"
#include "platform_test.h"

namespace {

constexpr size_t kMemoryAlign = 4096;

// What platform_test.h shows.
std::mutex sessions_mutex;  // guards OpenSessions(), and is held while a test's event is delivered
// Atomic because sessions change the counts without taking sessions_mutex.
std::atomic<uint32_t> num_instances{0};
std::atomic<uint32_t> num_buffers{0};

std::vector<kova::Session*>& OpenSessions() { return Immortal<std::vector<kova::Session*>>(); }

// Removes the first element that matches; false when there is none.
template <class Container, class Matches>
bool EraseFirst(Container& container, Matches matches) {
  const auto found = std::find_if(container.begin(), container.end(), matches);
  if (found == container.end()) return false;
  container.erase(found);
  return true;
}

}  // namespace

PlatformKovaUsage platform_kova_usage() {
  std::lock_guard lock(sessions_mutex);
  return {static_cast<uint32_t>(OpenSessions().size()), num_instances, num_buffers};
}

void platform_kova_post_event(uint32_t session_index, int32_t event) {
  // Holding the mutex keeps the session alive, as its destructor needs it too. The callback must
  // therefore not open or close a session. The index counts open sessions from the oldest, and
  // at() throws when it is out of range.
  std::lock_guard lock(sessions_mutex);
  OpenSessions().at(session_index)->PostEvent(event);
}

namespace kova {

Session::Session(KovaSessionCallback callback, void* context) : callback_(callback), context_(context) {
  std::lock_guard lock(sessions_mutex);
  // An exception after that point would destroy a joinable std::thread, which ends the process.
  OpenSessions().reserve(OpenSessions().size() + 1);  // nothing may throw once the thread runs
  thread_ = std::thread(&Session::Serve, this);
  OpenSessions().push_back(this);
}

Session::~Session() {
  {
    std::lock_guard lock(sessions_mutex);
    EraseFirst(OpenSessions(), [&](const Session* session) { return session == this; });
  }
  {
    std::lock_guard lock(mutex_);
    // Set under the mutex, or the thread could miss it between testing its condition and going to
    // sleep.
    closing_ = true;
  }
  changed_.notify_all();
  // Serve empties the ring before it returns, so the instances and memory must outlast this join.
  thread_.join();
}

void Session::Stop() {
  WaitUntilIdle();
  running_ = false;
}

void Session::PostEvent(kovaEvent event) {
  if (callback_ != nullptr) callback_(this, event, context_);
}

// ---- Memory ----

int32_t Session::Allocate(uint32_t size, uint32_t type, _kovaMem** mem) {
  if (size == 0 || mem == nullptr) return KOVA_BAD_ARGUMENT;
  if (running_) return KOVA_BAD_STATE;
  engine_pool::WorkMemory memory = engine_pool::AllocateWorkMemory(size, kMemoryAlign);
  // The address is read before the memory is moved, as braces are evaluated from left to right.
  // The record goes out to the caller by address, and a std::list never moves its elements.
  Allocation allocation = {{.type = type, .size = size, .fd = -1, .address = memory.get()}, std::move(memory)};
  *mem = &allocations_.emplace_back(std::move(allocation)).record;
  ++num_buffers;
  return KOVA_OK;
}

int32_t Session::Free(const _kovaMem* mem) {
  if (running_) return KOVA_BAD_STATE;
  // Records are told apart by address; a copy of a record is not found.
  if (!EraseFirst(allocations_, [&](const Allocation& held) { return &held.record == mem; })) return KOVA_BAD_BUFFER;
  --num_buffers;
  return KOVA_OK;
}

int32_t Session::Register(const _kovaMem* mem) {
  if (mem == nullptr || std::count(registered_.begin(), registered_.end(), mem) != 0) return KOVA_BAD_ARGUMENT;
  if (running_) return KOVA_BAD_STATE;
  // Only the pointer is kept, so the caller's record must stay in place until Deregister.
  registered_.push_back(mem);
  ++num_buffers;
  return KOVA_OK;
}

int32_t Session::Deregister(const _kovaMem* mem) {
  if (running_) return KOVA_BAD_STATE;
  if (!EraseFirst(registered_, [&](const _kovaMem* held) { return held == mem; })) return KOVA_BAD_BUFFER;
  --num_buffers;
  return KOVA_OK;
}

bool Session::CanReach(const _kovaMem* mem) const {
  const bool known = std::count(registered_.begin(), registered_.end(), mem) != 0 ||
                     std::any_of(allocations_.begin(), allocations_.end(),
                                 [&](const Allocation& held) { return &held.record == mem; });
  // An unknown pointer is not dereferenced, because known is tested first.
  return known && mem->address != nullptr;
}

// ---- Instances and commands ----

Instance* Session::Adopt(std::unique_ptr<Instance> instance) {
  instances_.push_back(std::move(instance));
  ++num_instances;
  // The pointer stays valid when the vector grows, since the vector holds only owners.
  return instances_.back().get();
}

void Session::Remove(const Instance* instance) {
  // Queued commands refer to their instance by bare pointer, so none may be left when it is
  // destroyed.
  WaitUntilIdle();
  if (EraseFirst(instances_, [&](const auto& held) { return held.get() == instance; })) --num_instances;
}

int32_t Session::Submit(const Command& command) {
  if (!running_) return KOVA_BAD_STATE;
  if (command.instance->done() == nullptr) return KOVA_BAD_ARGUMENT;
  {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return count_ < queue_.size(); });
    // With first_ = 6 and count_ = 3, the command goes to slot 9 % 8 = 1.
    queue_[(first_ + count_++) % queue_.size()] = command;
  }
  changed_.notify_all();
  return KOVA_OK;
}

int32_t Session::RunNow(Command command) {
  if (!running_) return KOVA_BAD_STATE;
  WaitUntilIdle();
  // The status goes straight to the caller; the done callback is not called.
  return command.instance->Run(command);
}

// Not to be called from a done callback: that command still counts until the callback returns, so
// the wait would never end.
void Session::WaitUntilIdle() {
  std::unique_lock lock(mutex_);
  changed_.wait(lock, [&] { return count_ == 0; });
}

void Session::Serve() {
  std::unique_lock lock(mutex_);
  while (true) {
    changed_.wait(lock, [&] { return count_ != 0 || closing_; });
    // An empty ring gets here only when closing; commands that are still queued are run first.
    if (count_ == 0) return;
    Command command = queue_[first_];
    // Unlocked for the work and the callback, so that Submit can go on filling the ring.
    lock.unlock();

    const int32_t status = command.instance->Run(command);
    PlatformSink<PlatformKovaCompletion>::Report({status});
    command.instance->done()(status, nullptr, nullptr, nullptr, command.request);

    lock.lock();
    first_ = (first_ + 1) % queue_.size();
    --count_;
    // The threads waiting for room, for work and for idleness share one condition, so all must
    // wake and test their own.
    changed_.notify_all();
  }
}

}  // namespace kova
