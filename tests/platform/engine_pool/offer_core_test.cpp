#include "offer_core.h"

#include <gtest/gtest.h>

namespace {

using std::chrono::microseconds;
using std::chrono::milliseconds;

TEST(OfferBudget, IsSpentWhereOthersTakeEveryCore) {
  // So many threads at a time lose their cores for so long, and then work.
  const struct {
    const char* name;
    int threads;
    microseconds away, work;
    bool is_spent;
  } cases[] = {
      {"our own threads", 12, microseconds(900), microseconds(0), false},
      {"our own threads, with much to do", 3, milliseconds(4), milliseconds(1), false},
      {"a container that may use a quarter of the cores", 20, milliseconds(75), milliseconds(25), false},
      {"other programs", 12, milliseconds(4), microseconds(0), true},
      {"other programs with short slices", 12, microseconds(1400), microseconds(100), true},
      {"many other programs", 12, milliseconds(16), microseconds(100), true},
  };
  for (const auto& c : cases) {
    OfferBudget budget;
    OfferBudget::Time now{std::chrono::hours(1)};
    for (const auto end = now + std::chrono::seconds(1); now < end && !budget.IsSpent(now); now += c.away + c.work) {
      for (int thread = 0; thread < c.threads; ++thread) budget.Charge(now, now + c.away);
    }
    EXPECT_EQ(budget.IsSpent(now), c.is_spent) << c.name;
    EXPECT_FALSE(budget.IsSpent(now + milliseconds(250))) << c.name;
  }
}

}  // namespace
