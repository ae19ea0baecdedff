/*
 * Checks the log mask, the choice of platform call for a message, and the formatting of its
 * arguments. Messages go through the macros and are caught on the platform side, with the call
 * used, level, text, file and line. The table of platform calls is global, so a test that removes
 * entries must put them back. The mask set at load is recorded before the first test, as later
 * tests change it.
 */
#include "zox/os/log.h"

#include <gmock/gmock.h>

#include "support/allocation_count.h"
#include "support/log_capture.h"

namespace {

// Taken after the static initialisers and before the first test.
struct StateAtLoad : testing::Environment {
  void SetUp() override {
    mask = zox_log_get_mask();
    given_to_platform = platform_log_masks();
  }
  uint32_t mask;
  PlatformLogMasks given_to_platform;
};
// Registered during static initialisation, so its SetUp runs before the tests. The framework owns
// and deletes the object; this pointer just reads it.
const auto* const at_load = static_cast<StateAtLoad*>(testing::AddGlobalTestEnvironment(new StateAtLoad));

TEST(LogMask, IsAnnouncedOnceAtLoad) {
  EXPECT_EQ(at_load->mask, 0x3cu);
  EXPECT_EQ(at_load->given_to_platform.count, 1u);
  EXPECT_EQ(at_load->given_to_platform.last, 0x3cu);
}

TEST(LogMask, KeepsTheAlwaysClassButPassesTheBareMaskOn) {
  const LogCapture restores_the_mask;
  for (uint32_t mask : {0x00, 0x0f}) {
    // The stored mask gains the bit 0x20, so 0x0f reads back as 0x2f, while the platform gets
    // 0x0f.
    EXPECT_EQ(zox_log_set_mask(mask), 0u);
    EXPECT_EQ(zox_log_get_mask(), mask | 0x20);
    EXPECT_EQ(platform_log_masks().last, mask);
  }
  platform_fail("PLON_setTAMORuntimeLoggingParams", 0, 9);
  EXPECT_EQ(zox_log_set_mask(0x01), 9u);

  // With no platform call to tell, setting the mask still succeeds and takes effect.
  const PlatformCallAbsent absent(plon.set_runtime_logging_params);
  EXPECT_EQ(zox_log_set_mask(0x02), 0u);
  EXPECT_EQ(zox_log_get_mask(), 0x22u);
}

TEST(Log, TakesTheRouteThatThePresentCallsAllow) {
  enum : uint32_t { kParams = 1, kLevel2 = 2, kRuntime = 4, kPlain = 8, kAll = 15 };
  // With the logging parameters present, a message takes the runtime call if `debug_v2` is there
  // too. If `debug_v2` is absent it takes the plain call at 32 plus the level, so error is 32 + 3
  // = 35. If just the runtime call is absent, it is dropped. The always class avoids the runtime
  // call.
  const struct {
    uint32_t log_class;
    uint32_t present;
    const char* call;  // null: nothing is logged
    int level;
  } kCases[] = {
      {ZOX_LOG_LOW, kAll, "PLON_debug_runtime", 0},
      {ZOX_LOG_ERROR, kAll, "PLON_debug_runtime", 3},
      {ZOX_LOG_FATAL, kAll, "PLON_debug_runtime", 4},
      {ZOX_LOG_ERROR, kParams | kLevel2 | kPlain, nullptr, 0},
      {ZOX_LOG_ERROR, kParams | kPlain, "PLON_debug", 35},
      {ZOX_LOG_MEDIUM, kParams | kRuntime | kPlain, "PLON_debug", 33},
      {ZOX_LOG_ERROR, kLevel2 | kPlain, "PLON_debug_v2", 2},
      {ZOX_LOG_ERROR, kPlain, "PLON_debug", 2},
      {ZOX_LOG_ERROR, 0, nullptr, 0},
      {ZOX_LOG_ALWAYS, kAll, "PLON_debug_v2", 2},
      {ZOX_LOG_ALWAYS, kParams | kPlain, "PLON_debug", 2},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << "class " << c.log_class << ", calls " << c.present);
    const LogCapture log(c.log_class);
    const PlonCalls all = plon;
    if (!(c.present & kParams)) plon.set_runtime_logging_params = nullptr;
    if (!(c.present & kLevel2)) plon.debug_v2 = nullptr;
    if (!(c.present & kRuntime)) plon.debug_runtime = nullptr;
    if (!(c.present & kPlain)) plon.debug = nullptr;
    // The log call must stay on the very next line, or the expected line number is wrong.
    const int line_of_message = __LINE__ + 1;
    ZOX_LOG(c.log_class, "%s: %d\n", "Name", 5);
    // Restored before the assertions, since a failed ASSERT returns at once and would leave later
    // tests without these calls.
    plon = all;

    ASSERT_EQ(log.Lines().size(), c.call != nullptr ? 1u : 0u);
    for (const LogCapture::Line& line : log.Lines()) {
      EXPECT_EQ(line.call, c.call);
      EXPECT_EQ(line.level, c.level);
      EXPECT_EQ(line.text, "Name: 5\n");
      EXPECT_EQ(line.file, __FILE__);
      EXPECT_EQ(line.line, line_of_message);
    }
  }
}

TEST(Log, ThePlainRouteCutsLongMessages) {
  const LogCapture log;
  // Without `debug_v2` the message takes the plain call, where 300 characters are cut to 255.
  const PlatformCallAbsent absent(plon.debug_v2);
  ZOX_LOG(ZOX_LOG_ERROR, "%s", std::string(300, 'x').c_str());
  EXPECT_EQ(log.Text(), std::string(255, 'x'));
}

TEST(Log, ADisabledClassEvaluatesNoArgument) {
  const LogCapture log;
  int evaluated = 0;
  // The macro supplies the function name for %s, so the increment stands for %d. It must not run
  // while the class is off.
  ZOX_TRACE("%s: %d\n", ++evaluated);
  EXPECT_EQ(evaluated, 0);
  EXPECT_TRUE(log.Empty());
}

// So many arguments that some travel on the stack, where the upper half of a word is not cleared.
TEST(Log, IntegersSuitEveryLengthModifier) {
  enum class Level : int8_t { kBelow = -2 };
  const LogCapture log;
  // Narrow values have to be widened with their own sign: the 16-bit -3 prints as -3 under %ld,
  // and 0xffffffff as 4294967295 under %lu. Under %x, -1 must stay 32 bits wide.
  ZOX_LOG(ZOX_LOG_ERROR, "%d %ld %lu %llu %zu %x %ld %lu %.1f", -1, int16_t{-3}, 0xffffffffu, uint8_t{200}, 7u, -1,
          Level::kBelow, true, 1.5f);
  EXPECT_EQ(log.Text(), "-1 -3 4294967295 200 7 ffffffff -2 1 1.5");
}

int Reporter() {
  ZOX_TRACE("%s: Enter\n");
  ZOX_ERROR("%s: Width %lu\n", 3u);
  // Logs the message and yields the status, so that reporting and returning are one statement.
  return ZOX_FAIL(ZOX_NULL_ARG, "%s: No frame\n");
}

TEST(Log, TheShortFormsNameTheFunction) {
  const LogCapture log(ZOX_LOG_LOW);
  EXPECT_EQ(Reporter(), ZOX_NULL_ARG);
  EXPECT_THAT(log.Texts(), testing::ElementsAre("Reporter: Enter\n", "Reporter: Width 3\n", "Reporter: No frame\n"));
}

TEST(Log, AMessageAllocatesNothing) {
  int lines = 0;
  const PlatformSink<PlatformLogLine> sink([&](const PlatformLogLine&) { ++lines; });
  // Taken after the sink is installed, so that setting it up does not count.
  const uint64_t allocations = test::AllocationCount();
  Reporter();
  EXPECT_EQ(test::AllocationCount(), allocations);
  // The trace line is off at the usual mask, which leaves the other two.
  EXPECT_EQ(lines, 2);
}

}  // namespace
