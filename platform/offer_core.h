// How threads wait for each other without sleeping: they offer their core to whoever needs it.
//
// We have more threads than cores, so that is often one of ours, which soon gives it back. Another program keeps it for
// its whole slice, some milliseconds, and a frame has dozens of waits: where others take every core, offers must stop.
#pragma once

#include <sched.h>

#include <algorithm>
#include <atomic>
#include <chrono>

// What offers may cost, for all threads together. A few take long on a quiet machine too, as our own threads can have
// much to do. Beside programs that take every core, most of our threads are away at any time.
class OfferBudget {
 public:
  using Time = std::chrono::steady_clock::time_point;

  bool IsSpent(Time now) const { return settled_.load(std::memory_order_relaxed) - now > kCredit; }

  // An offer lasted from `begin` to `end`.
  void Charge(Time begin, Time end) {
    if (end - begin < kLong) return;
    const auto charged = std::min<Time::duration>(end - begin, kMaxCharge);
    Time seen = settled_, settled;
    do {
      settled = std::max(seen, begin) + charged / kThreadsAway;
      if (settled - end > kCredit) settled = end + kCredit + kRest;
    } while (!settled_.compare_exchange_weak(seen, settled));
  }

 private:
  using Ms = std::chrono::milliseconds;
  static constexpr Ms kLong{1};
  static constexpr Ms kMaxCharge{8};      // a container's limit stops all threads for longer, whatever they do
  static constexpr int kThreadsAway = 4;  // so many may always be away
  static constexpr Ms kCredit{50};        // and more of them for a moment
  static constexpr Ms kRest{200};         // without offers, once the credit is used up

  std::atomic<Time> settled_{Time{}};  // when all charges will be paid off
};

// Returns the time afterwards.
inline OfferBudget::Time OfferCore(OfferBudget::Time now = std::chrono::steady_clock::now()) {
  static OfferBudget budget;
  if (!budget.IsSpent(now)) sched_yield();
  const OfferBudget::Time end = std::chrono::steady_clock::now();
  budget.Charge(now, end);
  return end;
}
