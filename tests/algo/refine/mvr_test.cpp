// The way to the refinement engine and back.
#include <gtest/gtest.h>

#include "algo/core/views.h"
#include "algo/refine/mvr_params.h"
#include "algo/refine/refine_twins.h"
#include "mc/block_median.h"
#include "support/algo_frame.h"
#include "support/allocation_count.h"
#include "support/log_capture.h"

namespace {

using namespace refine_twins;
using namespace zod::algo;
using namespace zod::hw::mvr;
using namespace zod::mvr::utils;

auto Components(const sad_comps_t& s) { return std::vector<int>{s.c0, s.c1, s.c2, s.c3}; }

TEST(MvrResults, EachValueGoesToItsPlace) {
  // 70 is not a multiple of 16, 32 or 64, so a kernel that works in such groups has a remainder,
  // and column 69 lies in it.
  Field<mvr_blk_result_t> results(1, 70);
  results.Fill([](int, int) {
    // The values all differ, so a swapped pair would show: 104 and 100 are expected in prev as c2
    // and c3, 105 and 101 in next.
    return mvr_blk_result_t{100, 101, {102, 103}, 104, 105, {106, 107}, 108, 109, 110, 111, 112, 113, 0x20000};
  });
  Field<uint8_t> flags(1, 70, 0xFE);
  // The presets 1 to 4 show which components stay untouched: c0 and c1 of prev and next, and c0 of
  // zero.
  Sads prev(1, 70, {1, 2, 3, 4}), next = prev, zero = prev, match = prev;
  // 0xEF7F has bits 7 and 12 clear and bits 8 and 11 set. The expected 0xF6FF is the other way
  // round in just these four, so a bit that is not written, or a wrong one that is, shows up.
  Words info(1, 70, 0xEF7F);
  TranslateMvrXchkInfo(flags.desc(), info.desc());
  TranslateMvrSadResults(results.desc(), prev.desc(), next.desc(), zero.desc(), match.desc());
  TranslateMvrLargeSadResults(results.desc(), info.desc());
  for (int col : {0, 69}) {
    EXPECT_EQ(Components(prev(0, col)), (std::vector{1, 2, 104, 100}));
    EXPECT_EQ(Components(next(0, col)), (std::vector{1, 2, 105, 101}));
    EXPECT_EQ(Components(match(0, col)), (std::vector{108, 109, 106, 107}));
    EXPECT_EQ(Components(zero(0, col)), (std::vector{1, 110, 111, 112}));
  }
  EXPECT_EQ(info.Hash(), Words(1, 70, 0xF6FF).Hash());
}

TEST(MvrResults, PartsAreQuartersOfTheRows) {
  Field<mvr_blk_result_t> results(10, 1, {.best_sad_fwd = 1, .flags = 0x30000});
  Field<uint8_t> flags(10, 1, 0xFF);
  // The bounds are rows * part / 4 rounded down: 10 rows split at 2, 5 and 7. Part 5 stands for
  // all rows.
  for (auto [part, first, last] : {std::tuple(1, 0, 1), {2, 2, 4}, {3, 5, 6}, {4, 7, 9}, {5, 0, 9}}) {
    // New fields for each part, so a block that is set can only come from this round.
    Words verdicts(10, 1), large(10, 1);
    Sads sads[4] = {{10, 1}, {10, 1}, {10, 1}, {10, 1}};
    SEBU_TranslateMvrXchkInfo(flags.desc(), verdicts.desc(), part);
    SEBU_TranslateMvrLargeSadResults(results.desc(), large.desc(), part);
    SEBU_TranslateMvrSadResults(results.desc(), sads[0].desc(), sads[1].desc(), sads[2].desc(), sads[3].desc(), part);
    const Blocks rows = Rectangle(first, last, 0, 0);
    EXPECT_EQ(verdicts.WithBits(0xFFFF), rows);
    EXPECT_EQ(large.WithBits(0xFFFF), rows);
    EXPECT_EQ(sads[0].Where([](sad_comps_t s) { return s.c2 != 0; }), rows);
  }
}

// The engine wants rows of whole 256 bytes.
struct EngineFrames {
  explicit EngineFrames(const Frames& frames) : prev(Copy(frames.prev)), next(Copy(frames.next)) {}

  static AlgoFrame Copy(const Luma& luma) {
    // A picture 64 wide gets rows of 256 bytes, one 424 wide gets 512.
    AlgoFrame frame(luma.width, luma.height, 0, zox::AlignUp(luma.width, 256));
    // FillLuma asks by x, y while Luma is indexed by y, x.
    frame.FillLuma([&](int x, int y) { return luma(y, x); });
    return frame;
  }

  AlgoFrame prev;
  AlgoFrame next;
};

// Both passes over a pair, in the algorithm's terms.
struct EngineJob {
  // The descriptors point into the pair, so it must outlive the job. Members are initialised in
  // declaration order: s, the frames and the fields have to stay above the records built from
  // them. frames8() is asked here, so ref8 must be configured before.
  explicit EngineJob(Pair& s) : s(s) {}

  int TranslatePass1() { return data.Translate(in1, out1, config, in.pass1, out.pass1); }
  int TranslatePass2() { return data.Translate(in2, out2, config, in.pass2, out.pass2); }

  Pair& s;
  EngineFrames quarter{s.quarter};
  EngineFrames frames{s.frames8()};
  // Pass 2 reads s.mv and writes here, so its input stays intact. The vectors of pass 1 go
  // straight into s.mv32.
  VectorPair refined = s.mv;
  // Written by pass 1 and read by pass 2.
  Field<uint8_t> flags1{s.rows, s.cols};
  Field<uint8_t> flags2{s.rows, s.cols};
  Field<mvr_blk_result_t> results{s.rows, s.cols};
  MvrConfig config = {uint32_t(8 * s.cols), uint32_t(8 * s.rows), 1, 3, 3, 3, 4, 400, 20000, 32, 0, 400, 20000, 32, 32};
  InParamsPass1 in1 = {*quarter.prev.dim(), quarter.prev.buf(), quarter.next.buf(), {s.mv.fwd.desc(), s.mv.bwd.desc()}};
  OutParamsPass1 out1 = {{s.mv32.fwd.desc(), s.mv32.bwd.desc()}, flags1.desc(), {0x1000, 12}};
  InParamsPass2 in2 = {s.cfg.ref8.EN_MVR_FULLRES_NO_OVERLAP != 0,
                       *frames.prev.dim(),
                       frames.prev.buf(),
                       frames.next.buf(),
                       {s.mv.fwd.desc(), s.mv.bwd.desc(), s.mv32.fwd.desc(), s.mv32.bwd.desc()},
                       flags1.desc()};
  OutParamsPass2 out2 = {{refined.fwd.desc(), refined.bwd.desc()}, flags2.desc(), results.desc()};
  MvrData data;
  MvrInParams in;
  MvrOutParams out;
};

// ASSERT_EQ leaves only this function, so after a failure the caller still goes on to compare,
// without the results having been copied back.
void RefineByEngine(Pair& s) {
  EngineJob job(s);
  ASSERT_EQ(job.TranslatePass1(), ZOX_OK);
  ASSERT_EQ(job.TranslatePass2(), ZOX_OK);
  // Declared before the engine, so it is destroyed after it and the memory lasts as long as the
  // engine.
  const Buffer config_buf(Mvr::GetConfigBufProp().size);
  Mvr engine;
  ASSERT_EQ(engine.Init(), ZOX_OK);
  ASSERT_EQ(engine.Acquire({config_buf.address(), static_cast<uint32_t>(config_buf.size())}), ZOX_OK);
  ASSERT_EQ(engine.Process(ProcMode::kSync, job.in, job.out, {}), ZOX_OK);

  s.mv = job.refined;
  TranslateMvrXchkInfo(job.flags2.desc(), s.info.desc());
  // stats is indexed by direction: 1 belongs to the previous frame and 0 to the next, hence this
  // order.
  TranslateMvrSadResults(job.results.desc(), s.stats[1].desc(), s.stats[0].desc(), s.zero.desc(), s.match.desc());
  TranslateMvrLargeSadResults(job.results.desc(), s.info.desc());
}

// The median makes mv32 anew from mv. The coarse check runs before each refinement, because
// candidates that failed it cost more, and so has to be repeated once Refine32 has changed the
// vectors. The last check does the same for the final mv.
void RefineBySoftware(Pair& s) {
  const auto check32 = [&] { MVCrossCheck(s.mv32.bwd.desc(), s.mv32.fwd.desc(), s.info32.desc(), &s.cfg.xchk32); };
  kCrossCheck.named(s);
  for (uint32_t dir : {kBackward, kForward}) mc::BlockMedian(MvView(*s.mv[dir].desc()), MvView(*s.mv32[dir].desc()));
  check32();
  kRefine32.named(s);
  check32();
  kRefine8.named(s);
  kCrossCheck.named(s);
}

TEST(Mvr, RefinesExactlyLikeTheSoftware) {
  // 424 by 232 makes 53 by 29 blocks and 328 by 184 makes 41 by 23. None of these divides by 4, so
  // the last row and column of the coarse grid are only partly covered.
  for (auto [width, height, full_size] : {std::tuple(256, 160, false), {424, 232, false}, {328, 184, true}}) {
    SCOPED_TRACE(width);
    Random random(width);
    Pair software = RandomPair(width, height, 30, random);
    // This flag and the stride belong together: blocks are 8 apart in the full frame and 4 apart
    // in the half one. Both are set before the copy, so that both sides get them.
    software.cfg.ref8.EN_MVR_FULLRES_NO_OVERLAP = full_size;
    software.cfg.ref8.BLK_STRIDE = full_size ? 8 : 4;
    Pair engine = software;
    RefineBySoftware(software);
    RefineByEngine(engine);
    EXPECT_EQ(Differences(engine, software), "");
  }
}

auto Described(const MvrMetaBuf& buf) { return std::tuple(reinterpret_cast<void*>(buf.addr), buf.size, buf.stride); }

TEST(MvrData, DescribesFieldsAndFramesWithoutAllocating) {
  Random random(1);
  Pair s = RandomPair(256, 160, 0, random);
  EngineJob job(s);
  // Counted only after the job is built, since building it allocates frames and fields.
  const uint64_t allocations = AllocationCount();
  // Pass 1 comes twice to cover records that are already filled. The single | runs all three
  // calls, where || could stop early.
  const int status = job.TranslatePass1() | job.TranslatePass2() | job.TranslatePass1();
  EXPECT_EQ(AllocationCount(), allocations);
  ASSERT_EQ(status, ZOX_OK);

  EXPECT_EQ(image_get_plane_ptr(job.in.pass1.next, 0), job.quarter.next.buf()->luma);
  EXPECT_EQ(image_get_plane_ptr(job.in.pass2.prev, 0), job.frames.prev.buf()->luma);
  const image_fmt_desc_t& format = job.in.pass1.prev->fmt_desc;
  EXPECT_EQ(std::tuple(format.fmt, format.width, format.height, format.planes[0].stride),
            std::tuple(IMAGE_FMT_NV12_Y, 64, 40, 256));
  // The size is rows times stride: 160 / 8 = 20 rows of 512 bytes.
  EXPECT_EQ(Described(job.in.pass1.mv8.fw), std::tuple(s.mv.fwd.desc()->data, 20 * 512, 512));
  EXPECT_EQ(Described(job.in.pass2.xchk), std::tuple(job.flags1.desc()->data, 20 * 256, 256));
  EXPECT_EQ(Described(job.out.pass2.results), std::tuple(job.results.desc()->data, 20 * 8192, 8192));
  EXPECT_EQ(std::tuple(job.out.pass1.stats.addr, job.out.pass1.stats.size), std::tuple(0x1000, 12));

  const LogCapture quiet;
  // Only the descriptor changes, not the field. With 241 rows the translation still returns ZOX_OK
  // but gives the results size 0, so the status alone does not tell that they are absent.
  job.results.desc()->rows = 241;
  EXPECT_EQ(job.TranslatePass2(), ZOX_OK);
  EXPECT_EQ(job.out.pass2.results.size, 0u);
}

TEST(MvrData, AFailureLeavesTheAdaptersRecordsAlone) {
  Random random(1);
  Pair s = RandomPair(256, 160, 0, random);
  EngineJob job(s);
  const FrameBuf no_pixels = {};
  job.in1.next = &no_pixels;
  // The half frame is 128 wide, so a stride of 8 cannot hold a row.
  job.in2.dim.stride = 8;
  LogCapture log;
  EXPECT_EQ(job.TranslatePass1(), ZOX_FAILED);
  EXPECT_EQ(job.TranslatePass2(), ZOX_FAILED);
  for (const char* line :
       {"InitImage: Unable to create image for Mvr\n",
        "TranslateParams: Unable to initialize the 4x downscale next image for pass 1 input\n",
        "InitFmtDesc: Unable to create Mvr image format descriptor for image width=128 height=80 rowpitch=8\n",
        "TranslateParams: Unable to initialize the image descriptor for pass 2\n"}) {
    EXPECT_TRUE(log.Contains(line)) << log.Text();
  }
  // Only next was spoiled in pass 1, yet prev is not handed over either: the records stay empty
  // unless the whole pass can be translated.
  EXPECT_TRUE(job.in.pass1.prev == nullptr && job.in.pass2.prev == nullptr && job.out.pass1.xchk.addr == 0);
}

}  // namespace
