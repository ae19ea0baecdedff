/*
 * Checks a session and its helpers against the test platform: what reaches KOVA, what is refused
 * and which messages are logged. Most tests open a session through OpenSession, create buffers
 * through its manager and look at the last entry in the queue. TakeMessages empties the log, so
 * each step can be matched on its own. A running session or an open usecase locks its buffers, so
 * the order of calls matters there. The last three tests cover the translation of formats, layouts
 * and images.
 */
#include "engine/ocra/session.h"

#include "engine/ocra/downscaler_alpha.h"
#include "engine/ocra/ocra_test_support.h"
#include "engine/ocra/session_bufs.h"
#include "engine/ocra/session_kova.h"
#include "engine/ocra/translate_image.h"

namespace test {
namespace {

using namespace zod::ocra;
using testing::ElementsAre;
using testing::HasSubstr;
using SessionTest = OcraTest;

// The manager is made from the session, so the session is declared first and outlives it. Init
// runs in the constructor body, after both members exist.
struct OpenSession {
  explicit OpenSession(bool secure = false) { EXPECT_EQ(session.Init({secure}, nullptr, nullptr), 0); }
  Session session;
  utils::BufMgr bufs{session};
};

TEST_F(SessionTest, AllocatesWholePages) {
  OpenSession open;
  for (const auto& [asked, given] : {std::pair{0u, 4096u}, {4096u, 4096u}, {5000u, 8192u}}) {
    ASSERT_EQ(open.bufs.CreateBuf(BufType::kImage, asked), 0);
    const BufDesc desc = open.bufs.queue().Back()->buf_desc();
    EXPECT_EQ(desc.size, given);
    EXPECT_EQ(desc.addr % 4096, 0u);
  }
  // 4294967195 bytes round up to 1048576 pages, which is 4294967296 bytes and no longer fits in 32
  // bits. The message shows the full size, so the rounding did not wrap to 0.
  EXPECT_THAT(open.session.CreateSessionBuf(BufType::kImage, UINT32_MAX - 100), testing::Pair(1, nullptr));
  EXPECT_THAT(TakeMessages(log_), ElementsAre(HasSubstr("Failed to allocate KOVA memory, size: 4294967296"),
                                              "Failed to initialize KOVA session buffer",
                                              "Failed to create session buffer implementation"));
}

TEST_F(SessionTest, ChecksTheBuffersThatItRegisters) {
  // Both address and size must be multiples of 4096: 6144 is one and a half pages, and 4000 falls
  // short of one.
  const std::pair<BufDesc, const char*> cases[] = {
      {{.fd = 3, .addr = 0, .size = 4096}, "Received NULL buffer"},
      {{.fd = -1, .addr = 4096, .size = 4096}, "Invalid fd -1 for buffer 0x1000"},
      {{.fd = 3, .addr = 6144, .size = 4096},
       "Buffer 0x1800 with size 4096 does not meet required address alignment 4096"},
      {{.fd = 3, .addr = 4096, .size = 4000}, "with size 4000 does not meet"},
  };
  OpenSession open;
  for (const auto& [desc, message] : cases) {
    EXPECT_EQ(open.bufs.CreateBuf(desc), 1);
    EXPECT_THAT(TakeMessages(log_), ElementsAre(HasSubstr(message), "Failed to create session buffer implementation",
                                                "Failed to create session buffer"));
  }
  EXPECT_EQ(platform_calls("kovaMemRegister"), 0u);
}

// The null address that an ordinary session refuses is accepted here. The type of the buffer picks
// the memory type in its native handle.
TEST_F(SessionTest, TakesUnmappedMemoryWhenItIsSecure) {
  OpenSession open(/*secure=*/true);
  for (const auto& [type, mem_type] : {std::pair{BufType::kImage, 1u}, {BufType::kMetadata, 2u}}) {
    ASSERT_EQ(open.bufs.CreateBuf(BufDesc{type, 3, 0, 4096}), 0);
    EXPECT_EQ(open.bufs.queue().Back()->native_handle()->type, mem_type);
  }
}

TEST_F(SessionTest, KeepsItsBuffersAndDownscalersWhileItRuns) {
  OpenSession open;
  ASSERT_EQ(open.bufs.CreateBuf(BufType::kImage, 1), 0);
  const auto [status, downscaler] = open.session.CreateDownScalerAlpha();
  ASSERT_EQ(status, 0);
  // The second start returns 0 as well, but does not reach the platform again.
  EXPECT_EQ(open.session.Start() | open.session.Start(), 0);
  EXPECT_EQ(platform_calls("kovaStartSession"), 1u);

  EXPECT_EQ(open.bufs.CreateBuf(BufType::kImage, 1), 1);
  EXPECT_EQ(open.bufs.DeleteBufs(), 1);
  EXPECT_EQ(open.bufs.queue().size(), 1u);
  EXPECT_EQ(open.session.CreateDownScalerAlpha().first, 1);
  EXPECT_EQ(open.session.DeleteDownScaler(downscaler), 1);
  EXPECT_EQ(log_.Count("session is active"), 4u);
  // The & needs both calls to fail, as a 0 from either would make the result 0.
  EXPECT_EQ(downscaler->OpenUsecase({}) & downscaler->CloseUsecase(), 1);
  EXPECT_EQ(log_.Count("during active session"), 2u);

  EXPECT_EQ(open.session.Stop(), 0);
  EXPECT_EQ(open.session.DeleteDownScaler(downscaler), 0);
}

TEST_F(SessionTest, HasDownscalersThatKeepTheirBuffersWhileOpen) {
  EXPECT_THAT(Session().CreateDownScalerAlpha(), testing::Pair(1, nullptr));
  OpenSession open;
  ASSERT_EQ(open.bufs.CreateBuf(BufType::kImage, 1), 0);
  auto& downscaler = *open.session.CreateDownScalerAlpha().second;  // left to the session, open
  EXPECT_EQ(downscaler.RegisterBuf(nullptr), 2);
  ASSERT_EQ(downscaler.OpenUsecase({.fmts = {IMAGE_FMT_NV12, IMAGE_FMT_NV12}}), 0);
  EXPECT_EQ(downscaler.RegisterBuf(open.bufs.queue().Back()), 1);
  EXPECT_EQ(downscaler.DeRegisterBufs(), 1);
  EXPECT_EQ(TakeMessages(log_),
            (Messages{"Attempting to create downscaler from invalid session", "Received NULL session buffer",
                      "Unable to register buffer while usecase is open",
                      "Unable to deregister buffers while usecase is open"}));
}

TEST_F(SessionTest, HoldsThirtyTwoBuffers) {
  OpenSession open;
  // Counting from 1 keeps clear of address 0, which would be refused as NULL. The comparison gives
  // 0 for the first 32 buffers and 1 for the 33rd, which are the expected statuses.
  for (uintptr_t i = 1; i <= 33; ++i) EXPECT_EQ(open.bufs.CreateBuf(SessionBufOf(i * 4096, 4096)), i > 32);
  EXPECT_EQ(log_.Text(),
            "PushBack: Unable to add buffer, max limit reached\nCreateBuf: Failed to store session buffer\n");
  // The 33rd buffer fails when it is to be stored, and must not stay registered after that.
  EXPECT_EQ(platform_kova_usage().buffers, 32u);
}

TEST_F(SessionTest, PassesEventsOn) {
  std::vector<Session::Evt> events;
  Session session;
  const auto record = [](Session::Evt evt, void* context) { static_cast<decltype(events)*>(context)->push_back(evt); };
  ASSERT_EQ(session.Init({}, record, &events), 0);
  platform_kova_post_event(0, 0);
  platform_kova_post_event(0, 7);
  impl::OcraSession::SessionCb(nullptr, 0, nullptr);
  EXPECT_THAT(events, ElementsAre(Session::Evt::kFatal, Session::Evt::kOther));
  EXPECT_EQ(TakeMessages(log_),
            (Messages{"Received fatal KOVA session event 0", "Received unknown KOVA session event 7",
                      "Received NULL context in KOVA session callback"}));
}

TEST_F(SessionTest, TranslatesFormats) {
  // Stands for a refused format. Formats 4 and 9 pass only with the flag, and then give the same
  // colours as 1 and 7.
  constexpr int kNone = -1;
  const struct {
    uint32_t fmt;
    int plain;
    int nv21_as_nv12;
  } cases[] = {{1, 2, 2}, {2, 0, 0}, {4, kNone, 2}, {5, 0, 0},  {6, kNone, kNone},
               {7, 3, 3}, {8, 1, 1}, {9, kNone, 3}, {10, 1, 1}, {17, kNone, kNone}};
  for (const auto& c : cases) {
    for (const bool flag : {false, true}) {
      kovaColorFormat color;
      const int32_t status = utils::TranslateImageFmt(image_fmt_t(c.fmt), color, {flag});
      EXPECT_EQ(status == 0 ? int{color} : kNone, flag ? c.nv21_as_nv12 : c.plain) << c.fmt;
    }
  }
}

TEST_F(SessionTest, TranslatesLayouts) {
  _kovaImageInfo info;
  ASSERT_EQ(utils::TranslateImageFmtDesc(DescOf(IMAGE_FMT_NV12, 100, 60, 128, 64), info, {}), 0);
  // The first plane takes 128 * 64 = 8192 bytes with its padding lines, the second 128 * 30 = 3840
  // without any, and together they make 12032.
  EXPECT_THAT(info,
              testing::FieldsAre(2, 100, 60, 2, 12032, ElementsAre(128, 128, 0, 0), ElementsAre(8192, 3840, 0, 0)));

  image_fmt_desc_t compressed = DescOf(IMAGE_FMT_NV12_BREL, 1920, 1080);
  ASSERT_EQ(utils::TranslateImageFmtDesc(compressed, info, {}), 0);
  // The four sizes add up to 3153920. Of these, 2088960 is 1920 * 1088, so 1080 lines are padded
  // to 1088, and 1044480 is 1920 * 544, half of that.
  EXPECT_THAT(info, testing::FieldsAre(3, 1920, 1080, 4, 3153920, ElementsAre(64, 1920, 64, 1920),
                                       ElementsAre(12288, 2088960, 8192, 1044480)));
  compressed.planes[0].stride -= 1;
  EXPECT_EQ(utils::TranslateImageFmtDesc(compressed, info, {}), 1);
  EXPECT_TRUE(log_.Contains("Detected internal inconsistency"));
}

TEST_F(SessionTest, FindsAnImageOnlyAtTheStartOfABufferThatHoldsIt) {
  const OwnedImage frame(EngineDescOf(IMAGE_FMT_NV12_Y, 128, 64));
  const uintptr_t address = frame.memory.address();
  OpenSession open;
  _kovaImage record;
  // Covers the whole image, but starts a page before it.
  ASSERT_EQ(open.bufs.CreateBuf(SessionBufOf(address - 4096, 16384)), 0);
  // Starts at the image, but holds only half of its 128 * 64 = 8192 bytes.
  ASSERT_EQ(open.bufs.CreateBuf(SessionBufOf(address, 4096)), 0);
  EXPECT_EQ(utils::TranslateImage(frame.image, record, open.bufs.queue(), {}), 1);
  ASSERT_EQ(open.bufs.CreateBuf(SessionBufOf(address, 8192)), 0);
  EXPECT_EQ(utils::TranslateImage(frame.image, record, open.bufs.queue(), {}), 0);
  // The search has to go past the shorter buffer at the same address.
  EXPECT_EQ(record.buffer, open.bufs.queue().Back()->native_handle());
}

}  // namespace
}  // namespace test
