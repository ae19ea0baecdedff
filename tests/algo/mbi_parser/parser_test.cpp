/*
 * Runs the parser that turns two inputs of motion records into two sets of vectors, and checks the
 * results, the skipped inputs and the refusals. The fixture owns the threads, the scratch memory
 * and the parser; Prepare configures the parser and builds matching inputs and outputs, a test
 * then alters some of them, and Process makes the call. Outputs start with a known fill byte, so a
 * test can tell whether anything was written. The configuration stays in the parser between calls,
 * and inputs must match it.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "support/buffers.h"
#include "support/log_capture.h"
#include "zod_algo_mbi_parser.h"
#include "zod_mc_config.h"
#include "zod_thread_group.h"

namespace {

constexpr zod_algo_mv_desc_t kGrid = {kMvFormat8, 18, 9};
// As a signed byte this is 90, which differs from the x values that the format test expects.
constexpr uint8_t kUntouched = 0x5A;

// The record of the vector (x, 0).
uint32_t Record(uint32_t format, uint32_t x) {
  // The scale depends on the format, and the comparisons rely on the numeric order of the
  // constants. For x = 44 the word is 44, 32 * 44 = 1408 or 16 * 44 = 704.
  return format <= ZOD_MBI_DRUSK2 ? x : format >= ZOD_MBI_GPU_ALIGNED ? 32 * x : 16 * x;
}

class MbiParser : public testing::Test {
 protected:
  MbiParser() {
    threads_.Init({2, nullptr, 1 << 17});
    zod_algo_mbi_parser_init(&parser_);
  }
  // The body runs before the members are destroyed, so the parser goes while its threads and
  // scratch memory still exist.
  ~MbiParser() override { zod_algo_mbi_parser_destroy(&parser_); }

  int Config(const zod_algo_mbi_parser_usecase_params_t& usecase, int32_t size_change = 0) {
    zod_buf_prop_t req;
    zod_algo_mbi_parser_get_scratch_req(&req, &usecase);
    // Exactly the requested size is offered, shifted by size_change, so -1 gives a scratch area
    // one byte too small. The request has to fit in the 4096 bytes of scratch_.
    const zod_buf_desc_t scratch = {-1, scratch_.address(), req.size + size_change};
    return zod_algo_mbi_parser_config(&parser_, &usecase, &scratch);
  }

  // Word i of input n holds the vector ((i + n) mod 128, 0).
  void Prepare(uint32_t format, uint32_t num_threads) {
    const zod_mbi_desc_t desc = {format, kGrid.width, kGrid.height};
    // A failed assertion here leaves only Prepare; the calling test carries on.
    ASSERT_EQ(Config({desc, kGrid, num_threads}), ZOX_OK);
    zod_buf_prop_t req;
    zod_mbi_desc_get_buf_prop(&req, &desc, false);
    for (int n = 0; n < 2; ++n) {
      records_[n] = test::Buffer(req.size);
      auto* const words = reinterpret_cast<uint32_t*>(records_[n].data());
      // The second input is one ahead of the first, so swapped inputs or outputs show up. The
      // modulus keeps x within a signed byte.
      for (uint32_t i = 0; i < req.size / 4; ++i) words[i] = Record(format, (i + n) % 128);
      mbi_[n] = {desc, {-1, records_[n].address(), req.size}};
      vectors_[n] = test::Buffer(zod_algo_mv_set_desc_get_size(&kGrid), kUntouched);
      zod_algo_mv_set_init(&sets_[n], &kGrid, vectors_[n].data(), vectors_[n].size());
    }
    // This replaces the whole structure, so use_ref or a null pointer has to be set after Prepare.
    in_ = {.mbi = {&mbi_[0], &mbi_[1]}, .mc_config = &config_};
    out_ = {{&sets_[0], &sets_[1]}};
  }

  int Process() { return zod_algo_mbi_parser_process(&parser_, &resources_, &in_, &out_); }

  bool Untouched(int n) const {
    return std::all_of(vectors_[n].begin(), vectors_[n].end(), [](uint8_t byte) { return byte == kUntouched; });
  }

  LogCapture log_;
  zod_thread_group_t threads_;
  zod_algo_resource_desc_t resources_ = {&threads_, nullptr};
  zod_algo_mbi_parser_t parser_;
  McConfig config_{};
  // The scratch bytes start as 0xA5 rather than zero, so a parser that counts on cleared memory
  // would be noticed.
  test::Buffer scratch_{4096, 0xA5}, records_[2], vectors_[2];
  zod_mbi_t mbi_[2];
  zod_algo_mv_t sets_[2];
  zod_algo_mbi_parser_in_params_t in_;
  zod_algo_mbi_parser_out_params_t out_;
};

TEST_F(MbiParser, EachFormatReachesItsLoaderOnEveryPath) {
  const struct {
    uint32_t format;
    // Block (2, 4) shows the row pitch: packed rows of 18 words give 2 * 18 + 4 = 40, rows of 20
    // give 44. Format 7 expects word 196, which is 68 mod 128. Format 2 is absent because the
    // configuration refuses it.
    int8_t x;  // the word that block (2, 4) comes from, mod 128
  } formats[] = {{0, 44}, {1, 44}, {3, 68}, {4, 40}, {5, 68}, {6, 40}, {7, (3 * 64 + 4) % 128}, {8, 40}};
  const struct { uint32_t num_threads, use_ref; } paths[] = {{0, 1}, {1, 0}, {0, 0}, {5, 0}};

  for (const auto& [format, x] : formats) {
    for (const auto& path : paths) {
      Prepare(format, path.num_threads);
      in_.use_ref = path.use_ref;
      ASSERT_EQ(Process(), ZOX_OK);
      for (int n = 0; n < 2; ++n) {
        EXPECT_EQ(sets_[n].arrays.level[0].at<mv_t_>(2, 4).x, x + n) << "format " << format;
        EXPECT_EQ(sets_[n].arrays.level[1].at<mv_t_>(0, 0).x, kUntouched) << "format " << format;
      }
    }
  }
}

TEST_F(MbiParser, AnAbsentInputIsPassedOver) {
  Prepare(ZOD_MBI_DRUSK3, 2);
  // A zero address marks the input as absent without an error, while the other pair is still
  // parsed.
  mbi_[0].buf.address = 0;
  EXPECT_EQ(Process(), ZOX_OK);
  EXPECT_TRUE(Untouched(0));
  EXPECT_FALSE(Untouched(1));

  // Nothing of the call before is parsed again.
  vectors_[1].Fill(kUntouched);
  mbi_[0].buf.address = records_[0].address();
  // Input and output of the second pair are dropped together; a null output beside a present input
  // is refused.
  in_.mbi[1] = nullptr;
  out_.mv[1] = nullptr;
  EXPECT_EQ(Process(), ZOX_OK);
  EXPECT_FALSE(Untouched(0));
  EXPECT_TRUE(Untouched(1));
}

TEST_F(MbiParser, ARefusedConfigurationKeepsTheLastOne) {
  Prepare(ZOD_MBI_DRUSK3, 1);
  EXPECT_EQ(Config({{2, 18, 9}, kGrid}), ZOX_FAILED);
  EXPECT_EQ(Config({{9, 18, 9}, kGrid}), ZOX_FAILED);
  EXPECT_EQ(Config({{5, 19, 9}, kGrid}), ZOX_FAILED);
  EXPECT_EQ(Config({{5, 18, 9}, {kMvFormat16, 18, 9}}), ZOX_FAILED);
  EXPECT_EQ(log_.Count("Unsupported usecase\n"), 4u);
  // The use case is valid here and only the scratch area is short, hence a different message and
  // still four of the others.
  EXPECT_EQ(Config({{5, 18, 9}, kGrid}, -1), ZOX_FAILED);
  EXPECT_TRUE(log_.Contains("Received invalid scratch\n"));
  // Process checks its inputs against the configuration, so success shows that the one from
  // Prepare is still in force.
  EXPECT_EQ(Process(), ZOX_OK);
}

TEST_F(MbiParser, ARefusedCallWritesNothing) {
  zod_thread_group_t no_threads;
  const struct {
    std::function<void()> spoil;
    int status;
    const char* message;
  } cases[] = {
      {[&] { in_.mbi[0] = nullptr; }, ZOX_NULL_ARG, "Received Null parameter"},
      {[&] { in_.mc_config = nullptr; }, ZOX_NULL_ARG, "Received Null parameter"},
      {[&] { out_.mv[1] = nullptr; }, ZOX_NULL_ARG, "Received Null parameter"},
      {[&] { mbi_[0].desc.format = ZOD_MBI_GPU; }, ZOX_FAILED, "Invalid MBI parameter"},
      {[&] { mbi_[1].desc.height = 10; }, ZOX_FAILED, "Invalid MBI parameter"},
      {[&] { sets_[1].desc.width = 17; }, ZOX_FAILED, "Invalid MV parameter"},
      {[&] { resources_.thread_group = &no_threads; }, ZOX_FAILED, "at least 2 threads are required"},
  };
  // Prepare undoes what a case did to mbi_, sets_, in_ and out_, but not to resources_. The case
  // that swaps the thread group therefore has to stay last.
  for (const auto& c : cases) {
    Prepare(ZOD_MBI_DRUSK3, 2);
    log_.Clear();
    c.spoil();
    EXPECT_EQ(Process(), c.status) << c.message;
    EXPECT_TRUE(log_.Contains(c.message)) << log_.Text();
    // Both outputs are checked even where one argument is bad, so all checks must come before the
    // first write.
    EXPECT_TRUE(Untouched(0) && Untouched(1));
  }
}

}  // namespace
