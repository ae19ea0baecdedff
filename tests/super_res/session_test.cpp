// A session's life cycle and its scratch.
#include <gtest/gtest.h>

#include <array>

#include "platform_test.h"
#include "super_res.h"
#include "support/owned_image.h"

namespace {

TEST(Session, TakesTheScratchThatItAsksForAndGivesItBack) {
  super_res_ctx_impl* session = nullptr;
  ASSERT_EQ(super_res_init(&session, 0, nullptr), ZOX_OK);
  std::array<uint32_t, 3> sizes;
  platform_fail("mosk_sebu_get_units", 0, 8 << 8);
  ASSERT_EQ(super_res_get_scratch_req(session, sizes.data(), 3), ZOX_OK);
  EXPECT_EQ(sizes, (std::array<uint32_t, 3>{131741952, 129875976, 8192}));
  buf_desc_t bufs[3];
  for (int i = 0; i < 3; ++i) bufs[i] = {.fd = BUF_DESC_NO_FD, .addr = 4096, .size = sizes[i]};  // not touched yet
  EXPECT_EQ(super_res_set_scratch_from_buf_desc_arr(session, bufs, 3), ZOX_OK);
  EXPECT_EQ(super_res_term(session), ZOX_WRONG_STATE);
  EXPECT_EQ(super_res_unset_scratch(session), ZOX_OK);
  EXPECT_EQ(super_res_term(session), ZOX_OK);
}

}  // namespace
