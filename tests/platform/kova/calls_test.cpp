// What the library promises beyond the paths that the adapters take; those are shown in tests/engine/ocra.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "kova.h"

namespace {

using Statuses = std::vector<int32_t>;

// The library hands back the request pointer that came with the command. Submit passes completed_
// there, so the vector collects statuses in the order in which commands complete.
void NoteStatus(int32_t status, void*, void*, void*, void* request) {
  static_cast<Statuses*>(request)->push_back(status);
}

// A session with a scaler from up to 64x64 down to 8x8.
class KovaCalls : public testing::Test {
 protected:
  void SetUp() override {
    const char* const names[] = {"ICONFIG_MAX_SRC_WIDTH",  "ICONFIG_MAX_SRC_HEIGHT", "ICONFIG_MIN_DST_WIDTH",
                                 "ICONFIG_MIN_DST_HEIGHT", "ICONFIG_SRC_FORMAT",     "ICONFIG_DST_FORMAT"};
    const kovaColorFormat format = KOVA_COLOR_LUMA;
    kovaConfigEntry entries[6];
    kovaConfigList list = {6, entries};
    // The values follow the order of names: entries 0 and 1 are the largest source sides, 2 and 3
    // the smallest destination sides, 4 and 5 the formats.
    entries[0].value.number = entries[1].value.number = 64;
    entries[2].value.number = entries[3].value.number = 8;
    entries[4].value.pointer = entries[5].value.pointer = &format;
    ASSERT_EQ(kovaInitScaledown(session_, &list, NoteStatus, 0), 0u);  // without indices
    // The flow's query must refuse the scaler's names. The right query then fills in the indices,
    // and the list that failed above is accepted unchanged.
    ASSERT_NE(kovaOFQueryConfigIndices(names, &list), KOVA_OK);
    ASSERT_EQ(kovaScaledownQueryConfigIndices(names, &list), KOVA_OK);
    scaler_ = kovaInitScaledown(session_, &list, NoteStatus, 0);
    ASSERT_NE(scaler_, 0u);
  }

  // Stopping comes first because memory cannot be freed while the session runs. Tests that have
  // already stopped the session, or never started it, rely on another stop returning KOVA_OK.
  void TearDown() override {
    EXPECT_EQ(kovaStopSession(session_), KOVA_OK);
    EXPECT_EQ(kovaDeInitScaledown(scaler_), KOVA_OK);
    for (_kovaMem* mem : memory_) EXPECT_EQ(kovaMemFree(session_, mem), KOVA_OK);
    EXPECT_EQ(kovaDeleteSession(session_), KOVA_OK);
  }

  // One byte per pixel without padding, so a side of 64 takes 4096 bytes. The memory goes into
  // memory_, from which TearDown frees it.
  _kovaImage Square(uint32_t size) {
    EXPECT_EQ(kovaMemAlloc(session_, size * size, KOVA_MEM_ORDINARY, &memory_.emplace_back()), KOVA_OK);
    return {memory_.back(), {KOVA_COLOR_LUMA, size, size, 1, size * size, {size}, {size * size}}};
  }
  // src and dst end with this call, so the tests hold only if the library keeps no pointer to them
  // for a command that is still waiting.
  int32_t Submit(_kovaImage src, _kovaImage dst) { return kovaScaledown_Async(scaler_, &src, &dst, 0, &completed_); }

  const _kovaConfigSession config_ = {.option = -1};
  // Members are initialised in the order of declaration, so config_ has to stay above this line.
  const uintptr_t session_ = kovaCreateSession(nullptr, nullptr, &config_);
  uintptr_t scaler_ = 0;
  std::vector<_kovaMem*> memory_;
  Statuses completed_;
};

// Sides 64, 62 and so on down to 16 make 25 images and 24 commands. Only the first image is
// filled, so the 90 reaches the last one only if each command reads what the one before it wrote.
TEST_F(KovaCalls, RunsAnyNumberOfCommandsInOrderBeforeItStops) {
  std::vector<_kovaImage> chain;
  for (uint32_t size = 64; size >= 16; size -= 2) chain.push_back(Square(size));
  std::memset(chain.front().buffer->address, 90, 64 * 64);
  // A refused submission must not call back either: the statuses counted below are those of the 24
  // later commands.
  EXPECT_EQ(Submit(chain[0], chain[1]), KOVA_BAD_STATE);

  ASSERT_EQ(kovaStartSession(session_), KOVA_OK);
  EXPECT_EQ(kovaMemFree(session_, chain[0].buffer), KOVA_BAD_STATE);
  for (size_t i = 1; i < chain.size(); ++i) EXPECT_EQ(Submit(chain[i - 1], chain[i]), KOVA_OK);
  ASSERT_EQ(kovaStopSession(session_), KOVA_OK);
  EXPECT_EQ(completed_, Statuses(chain.size() - 1, KOVA_OK));
  EXPECT_EQ(*static_cast<const uint8_t*>(chain.back().buffer->address), 90);
}

// Submitting succeeds here, and the fault arrives through the callback. In order: a copied memory
// descriptor at an address the session does not know, 64x64 pixels claimed in 1024 bytes, a
// destination larger than its source, and a side of 4 below the minimum of 8.
TEST_F(KovaCalls, CompletesCommandsOnBadImagesWithAStatus) {
  const _kovaImage large = Square(64), small = Square(32), too_small = Square(4);
  _kovaMem stranger = *small.buffer;
  ASSERT_EQ(kovaStartSession(session_), KOVA_OK);
  EXPECT_EQ(Submit(large, {&stranger, small.info}), KOVA_OK);
  EXPECT_EQ(Submit({small.buffer, large.info}, small), KOVA_OK);
  EXPECT_EQ(Submit(small, large), KOVA_OK);
  EXPECT_EQ(Submit(small, too_small), KOVA_OK);
  ASSERT_EQ(kovaStopSession(session_), KOVA_OK);
  EXPECT_THAT(completed_, testing::ElementsAre(KOVA_BAD_BUFFER, KOVA_BAD_BUFFER, KOVA_BAD_ARGUMENT, KOVA_BAD_ARGUMENT));
}

TEST_F(KovaCalls, CompletesAFlowIntoABadOutputWithAStatus) {
  const _kovaImage image = Square(kKovaFlowMinSize);
  const char* const names[] = {"ICONFIG_REF_IMAGE_INFO", "ICONFIG_CUR_IMAGE_INFO", "ICONFIG_OF_DIRECTION"};
  const uint8_t both_ways = 1;
  kovaConfigEntry entries[3];
  kovaConfigList list = {3, entries};
  entries[0].value.pointer = entries[1].value.pointer = &image.info;
  entries[2].value.pointer = &both_ways;
  ASSERT_EQ(kovaOFQueryConfigIndices(names, &list), KOVA_OK);
  const kovaOFInitRecord record = {};
  const uintptr_t flow = kovaInitOF(session_, &list, &record, NoteStatus, 0);

  // Sides 64, 65 and 63 give 4096, 4225 and 3969 bytes. The largest leaves room for 4096 bytes
  // that start one byte late, so the misaligned block fails for its address and not for its size.
  _kovaMem *const forward = Square(64).buffer, *const backward = Square(65).buffer,
                  *const too_small = Square(63).buffer;
  _kovaMem stranger = *backward;
  _kovaMem misaligned = {.size = forward->size, .address = static_cast<uint8_t*>(backward->address) + 1};
  ASSERT_EQ(kovaMemRegister(session_, &misaligned), KOVA_OK);
  ASSERT_EQ(kovaStartSession(session_), KOVA_OK);
  for (_kovaMem* second : {backward, too_small, &stranger, &misaligned}) {
    const kovaOFOutput output = {forward, second};
    EXPECT_EQ(kovaOF_Async(flow, &image, &image, 0, &output, 0, &completed_), KOVA_OK);
  }
  ASSERT_EQ(kovaStopSession(session_), KOVA_OK);
  EXPECT_THAT(completed_, testing::ElementsAre(KOVA_OK, KOVA_BAD_BUFFER, KOVA_BAD_BUFFER, KOVA_BAD_BUFFER));
  // The descriptor is a local over memory of backward, so it has to be deregistered before
  // TearDown frees that memory.
  EXPECT_EQ(kovaMemDeregister(session_, &misaligned) | kovaDeInitOF(flow), KOVA_OK);
}

}  // namespace
