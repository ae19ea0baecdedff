// The tuning descriptors, and tuning buffers.
#include <algorithm>
#include <set>

#include "service/service.h"
#include "service_test.h"

namespace service_test {
namespace {

using Words = std::vector<uint32_t>;

// Asks for the count first and then for the table, whose capacity goes in bytes. EXPECT serves
// here because ASSERT needs a function that returns void.
std::vector<ZodTuneDescriptor> Descriptors() {
  uint32_t count = 0;
  kolo_svc_get_num_tuning_params_zod(&count);
  std::vector<ZodTuneDescriptor> descriptors(count);
  EXPECT_EQ(kolo_svc_get_tuning_params_zod(descriptors.data(), count * sizeof descriptors[0]), KOLO_OK);
  return descriptors;
}

class Tuning : public ServiceTest {
 protected:
  void SetUp() override { ASSERT_EQ(session.Start(), KOLO_OK); }

  // From an odd address, with no byte to spare behind it.
  uint32_t Apply(const Words& words) {
    const size_t size = words.size() * sizeof(uint32_t);
    const test::Buffer buffer(size + 1);
    std::memcpy(buffer.data() + 1, words.data(), size);
    return kolo_svc_apply_tuning_params_frombuff_zod(session.context(), buffer.data() + 1, size);
  }

  McConfigTuning& store() { return session.context()->tuning(); }
};

TEST(TuningDescriptors, DescribeEveryParameter) {
  const std::vector<ZodTuneDescriptor> descriptors = Descriptors();
  ASSERT_EQ(descriptors.size(), 121u);
  const std::set<uint32_t> fixed_point = {18, 24, 29, 76, 77, 78, 79, 80, 83, 84, 85,
                                          86, 87, 88, 89, 90, 95, 96, 97, 98, 99};
  for (uint32_t id = 0; id < descriptors.size(); ++id) {
    const bool is_preset = id <= 72 || (id >= 91 && id <= 93);
    EXPECT_EQ(descriptors[id].id, id);
    EXPECT_EQ(descriptors[id].kind, fixed_point.count(id) ? ZOD_TUNE_Q16 : ZOD_TUNE_INTEGER) << id;
    EXPECT_EQ(descriptors[id].count, is_preset ? 6u : 11u) << id;
  }
  // Twenty-five characters and 175 zeros make up the 200 bytes of the name, so leftovers behind
  // the text would show.
  EXPECT_EQ(std::string(descriptors[0].name, 200), "FRCTUNE_BLENDWGT_OCCL_THR" + std::string(175, '\0'));
  EXPECT_EQ(std::pair(descriptors[26].min, descriptors[26].max), std::pair(32, 64));

  // The whole table is 121 * 220 = 26620 bytes, so one is missing. The first byte must keep its
  // fill, which rules out a copy that starts and then stops.
  const test::Buffer too_small(26619, 0xA5);
  EXPECT_EQ(kolo_svc_get_tuning_params_zod(too_small.data(), too_small.size()), KOLO_BAD_TUNING_CONTENT);
  EXPECT_EQ(too_small[0], 0xA5);
}

TEST_F(Tuning, EachParameterHasBytesOfItsOwn) {
  std::set<size_t> taken;
  for (const ZodTuneDescriptor& descriptor : Descriptors()) {
    store() = {};
    // The largest value leaves nonzero bytes in an integer as well as a fixed-point field, and a
    // byte already marked by another parameter makes the insert below fail.
    ASSERT_EQ(session.Tune(descriptor.name, UINT32_MAX), KOLO_OK);
    const auto* bytes = reinterpret_cast<const uint8_t*>(&store());
    const size_t before = taken.size();
    for (size_t i = 0; i < sizeof(McConfigTuning); ++i) {
      if (bytes[i] == 0) continue;
      EXPECT_TRUE(taken.insert(i).second) << descriptor.name;
    }
    // One byte per value is the least; wider fields mark more.
    EXPECT_GE(taken.size(), before + descriptor.count) << descriptor.name;
  }
  EXPECT_LT(*taken.rbegin(), offsetof(McConfigTuning, camera_local));
}

TEST_F(Tuning, ValuesAreCutOrConvertedToTheirField) {
  // First the number of records, then for each its id, its number of values and the values. 300 is
  // cut to 300 - 256 = 44, and 0x12345 loses its top digit. Fixed point is divided by 65536: 32768
  // gives 0.5, 3276800 gives 50, and UINT32_MAX rounds to 65536 as a float.
  ASSERT_EQ(Apply({4,  0,  6,       300, 0, 0, 0, 0,          0,  // 8 bits
                   17, 6,  0x12345, 0,   0, 0, 0, 0,              // 16 bits
                   18, 6,  32768,   0,   0, 0, 0, UINT32_MAX,     // fixed point
                   76, 11, 0,       0,   0, 0, 0, 0,          0, 0, 0, 0, 3276800}),
            KOLO_OK);
  EXPECT_EQ(store().record[0].blend.BLENDWGT_OCCL_THR, 44);
  EXPECT_EQ(store().record[0].fallback.FBK_LOW_SAD_THR, 0x2345);
  EXPECT_EQ(store().record[0].fallback.FBK_UNREL_RATIO_THR, 0.5f);
  EXPECT_EQ(store().record[5].fallback.FBK_UNREL_RATIO_THR, 65536.0f);
  EXPECT_EQ(store().smart[10].SMART_FB_START_INTERP_MV_MAG, 50.0f);
}

TEST_F(Tuning, ABadRecordEndsTheBufferAndThoseBeforeItStay) {
  const struct {
    Words rest;
    uint32_t status;
    const char* message;
  } cases[] = {
      {{121, 1, 0}, KOLO_BAD_TUNING_CONTENT, ": Tunable ID 121 is invalid\n"},
      {{73, 6, 0, 0, 0, 0, 0, 0}, KOLO_BAD_TUNING_CONTENT, ": FRCTUNE_SMART_FB_EN contains incorrect body contents\n"},
      {{0, 6, 9, 9, 9, 9, 9}, KOLO_OK, ""},  // cut off
      {{0, 0x40000000, 9}, KOLO_OK, ""},     // its size in bytes would wrap
      {{0}, KOLO_OK, ""},
      {{}, KOLO_OK, ""},
  };
  uint32_t value = 20;
  for (const auto& c : cases) {
    // The header claims far more records than follow, so reading must stop at the end of the
    // bytes. A new value each time shows that this case's good record was stored, and not an
    // earlier one.
    Words words = {UINT32_MAX, 0, 6, ++value, 0, 0, 0, 0, 0};
    words.insert(words.end(), c.rest.begin(), c.rest.end());
    log.Clear();
    EXPECT_EQ(Apply(words), c.status);
    EXPECT_THAT(log.Text(), testing::EndsWith(c.message));
    EXPECT_EQ(store().record[0].blend.BLENDWGT_OCCL_THR, value);
  }
  // With a count of zero the invalid id 121 does no harm. The next buffer has only 12 bytes and is
  // refused as a buffer, not for its content.
  EXPECT_EQ(Apply({0, 121, 0, 0}), KOLO_OK);
  EXPECT_EQ(Apply({1, 0, 0}), KOLO_BAD_TUNING_BUFFER);
  EXPECT_EQ(kolo_svc_apply_tuning_params_frombuff_zod(nullptr, nullptr, 16), KOLO_BAD_TUNING_BUFFER);
}

TEST_F(Tuning, ReachesTheNextCallAndOutlastsTheUsecase) {
  const auto threshold_with = [&](HostMode mode, HostLevel level) {
    session.controls.mode = mode;
    session.controls.level = level;
    Convert(2);
    return session.context()->mc_config().blend.BLENDWGT_OCCL_THR;
  };
  ASSERT_EQ(session.Open(port), KOLO_OK);
  const uint8_t by_default = threshold_with(KOLO_MODE_NORMAL, KOLO_LEVEL_HIGH);
  // Normal mode at the high level reads record 5, which gets 16; alternate mode at the low level
  // reads record 0, which gets 11.
  ASSERT_EQ(Apply({1, 0, 6, 11, 12, 13, 14, 15, 16}), KOLO_OK);
  EXPECT_EQ(threshold_with(KOLO_MODE_NORMAL, KOLO_LEVEL_HIGH), 16);

  ASSERT_EQ(session.Close(), KOLO_OK);
  ASSERT_EQ(session.Open(port), KOLO_OK);
  EXPECT_EQ(threshold_with(KOLO_MODE_ALTERNATE, KOLO_LEVEL_LOW), 11);

  // Tuning belongs to one context: a new session still has the value that was read before the
  // tuning.
  host::Session fresh;
  ASSERT_EQ(fresh.Start(), KOLO_OK);
  EXPECT_EQ(fresh.context()->tuning().record[5].blend.BLENDWGT_OCCL_THR, by_default);
}

}  // namespace
}  // namespace service_test
