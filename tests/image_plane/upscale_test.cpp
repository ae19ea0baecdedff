/*
 * Checks bilinear upscaling by 2, 3 and 1.5 for joined and planar layouts, 8 and 10 bits, one
 * output or two. Small helpers describe a plane's layout and run a single upscale, whose result
 * other tests compare by value or by digest. Whole pictures are scaled on thread groups and must
 * give the same digests whatever the number of threads. The fixture near the end serves the tests
 * on scratch size, empty pictures and refusals.
 */
#include <optional>

#include "image_plane/plane_rig.h"
#include "support/allocation_count.h"
#include "support/thread_group.h"

namespace plane_twins {
namespace {

using Layout = image_plane_upscale_pix_layout_t;

// One plane with interleaved components; their number is the pixel size divided by the bytes of a
// number.
Layout Joined(const Plane& p) { return {{p.Row()}, 1, p.bytes == 1 ? 8u : 10u, p.desc.bpp_num / p.bytes}; }
// A call takes a single descriptor for both planes, so u and v must agree in size and stride.
Layout Planar(const Plane& u, const Plane& v) { return {{u.Row(), v.Row()}, 2, u.bytes == 1 ? 8u : 10u, 2}; }

// Runs without scratch, and the counters around the call show that it allocates nothing. The
// output size is truncated, so the input should divide evenly by denom.
Plane Upscaled(const Plane& in, int num, int denom, const image_plane_thread_info_t* threads = nullptr) {
  Plane out(in.desc.width * num / denom, in.desc.height * num / denom, in.bytes, in.desc.bpp_num / in.bytes);
  const Layout from = Joined(in), to = Joined(out);
  const uint64_t allocations = test::AllocationCount();
  EXPECT_EQ(image_plane_upscale_bilinear(&in.desc, &from, &out.desc, &to, nullptr, threads), 0);
  EXPECT_EQ(test::AllocationCount(), allocations);
  return out;
}

// At 3/2 the middle of {10, 20}, {30, 41} has weights 1 and 2 both ways: (10 + 2 * 20) + 2 * (30 +
// 2 * 41) = 274, and 274 * 114 / 1024 is 30. At 3/1 a flat 600 gives 601, because 114 / 1024
// slightly exceeds 1 / 9.
TEST(Upscale, GivesTheWorkedValues) {
  const struct {
    int bytes, num, denom;
    Rows in, out;
  } kCases[] = {
      {1, 2, 1, {{0, 1}}, Rows(2, {0, 0, 1, 1})},
      {1, 3, 1, {{0, 1}}, Rows(3, {0, 0, 0, 1, 1, 1})},
      {1, 3, 1, {{130, 255}}, Rows(3, {130, 172, 213, 255, 255, 255})},
      {1, 3, 2, Rows(2, {0, 255, 0, 255}), Rows(3, {0, 170, 170, 0, 170, 255})},
      {1, 2, 1, {{10, 20}, {30, 41}}, {{10, 15, 20, 20}, {20, 25, 30, 30}, {30, 35, 41, 41}, {30, 35, 41, 41}}},
      {1, 3, 2, {{10, 20}, {30, 41}}, {{10, 16, 20}, {23, 30, 34}, {30, 37, 41}}},
      {2, 2, 1, {{0, 1023}}, Rows(2, {0, 511, 1023, 1023})},
      {2, 3, 1, {{0, 1023}}, Rows(3, {0, 341, 683, 1023, 1023, 1023})},
      {2, 3, 1, {{600}}, Rows(3, {601, 601, 601})},
  };
  for (const auto& c : kCases) {
    const int shift = c.bytes == 1 ? 0 : 6;
    EXPECT_EQ(Upscaled(Plane(c.in, c.bytes, shift), c.num, c.denom).Values(shift), c.out);
  }
}

TEST(Upscale, EveryLayoutEqualsTheObviousForm) {
  // 1.5 at 2 bytes is left out because the kernel refuses it.
  for (Scaling s : {Scaling{2, 1}, {3, 1}, {3, 2}, {2, 1, 2}, {3, 1, 2}}) {
    EXPECT_EQ(CompareTwins(UpscaleTwin("luma", s), 12), "");
    EXPECT_EQ(CompareTwins(UpscaleTwin("luma, ref", s, image_plane_upscale_bilinear_ref), 3), "");
    for (int planes = 0; planes < 4; ++planes) {
      // The two bits of planes choose joined or planar for the input and the output, which covers
      // the four combinations.
      EXPECT_EQ(CompareTwins(UpscaleTwin("chroma", {s.num, s.denom, s.bytes, 2, 1 + planes / 2, 1 + planes % 2}), 8),
                "")
          << s.num << "/" << s.denom << ", " << s.bytes << " bytes, layouts " << planes;
    }
  }
}

TEST(Upscale, WholePicturesDoNotDependOnTheThreads) {
  test::ThreadGroup group(6);
  const Plane luma[] = {TestPicture(1920, 1080), TestPicture(1920, 1080, 2)};
  const struct {
    int bytes, num, denom;
    uint32_t threads, digest;
  } kCases[] = {{1, 2, 1, 1, 4133870408}, {1, 2, 1, 6, 4133870408}, {1, 3, 1, 2, 2819953741},
                {1, 3, 2, 3, 1777221695}, {2, 2, 1, 2, 1292405280}, {2, 3, 1, 6, 1782879945}};
  for (const auto& c : kCases) {
    const image_plane_thread_info_t threads = {group.get(), c.threads};
    EXPECT_EQ(Upscaled(luma[c.bytes - 1], c.num, c.denom, &threads).Digest(), c.digest);
    // At most three workers are expected to take part in these pictures, even when 6 are named.
    // The case with one thread comes first, before anything has run on this group, and expects 0.
    EXPECT_EQ(group.get()->num_active, c.threads == 1 ? 0 : std::min(c.threads, 3u)) << "workers that took a band";
  }
}

TEST(Upscale, DualWritesJoinedAndPlanarChromaInEitherOrder) {
  test::ThreadGroup group(3);
  const image_plane_thread_info_t threads = {group.get(), 3};
  // v starts from component 1, so u and v hold the same numbers as the two components of uv, and
  // either input must lead to the same digests.
  const Plane uv = TestPicture(960, 540, 1, 2), u = TestPicture(960, 540), v = TestPicture(960, 540, 1, 1, 1);
  const std::pair<image_plane_desc_t, Layout> inputs[] = {{uv.desc, Joined(uv)}, {u.desc, Planar(u, v)}};
  for (int round = 0; round < 4; ++round) {
    const Plane out_uv(1920, 1080, 1, 2), out_u(1920, 1080), out_v(1920, 1080);
    std::pair a(out_uv.desc, Joined(out_uv)), b(out_u.desc, Planar(out_u, out_v));
    // Swaps descriptor and layout together; the planes behind them stay put, so the digests below
    // apply in both orders.
    if (round % 2 == 1) std::swap(a, b);
    const auto& [desc, layout] = inputs[round / 2];
    const auto form = round == 3 ? image_plane_upscale_bilinear_dual_ref : image_plane_upscale_bilinear_dual;
    ASSERT_EQ(form(&desc, &layout, &a.first, &a.second, &b.first, &b.second, nullptr, &threads), 0);
    EXPECT_EQ(out_uv.Digest(), 2066043670u);
    EXPECT_EQ(out_u.Digest(), 3185112650u);
    EXPECT_EQ(out_v.Digest(), 3175464842u);
  }
}

// An expected log also means an expected return value of 1. At 10 bits the factors 2 and 3 go
// together in one call, while 2 and 2 work only in the reference form. Accepted pairs must match
// two separate single upscales.
TEST(Upscale, DualTakesAnyTwoFactorsButEqualOnesAt10Bits) {
  const struct {
    int bytes, second_factor;
    decltype(&image_plane_upscale_bilinear_dual) form;
    std::string log;
  } kCases[] = {{1, 2, image_plane_upscale_bilinear_dual},
                {2, 3, image_plane_upscale_bilinear_dual},
                {2, 2, image_plane_upscale_bilinear_dual_ref},
                {2, 2, image_plane_upscale_bilinear_dual,
                 "upscale_bilinear_sebu_range: Dual upscale is not supported in 10 bit mode\n"}};
  for (const auto& c : kCases) {
    const Plane in = TestPicture(9, 5, c.bytes), a(18, 10, c.bytes),
                b(9 * c.second_factor, 5 * c.second_factor, c.bytes);
    const Layout from = Joined(in), to_a = Joined(a), to_b = Joined(b);
    LogCapture log;
    EXPECT_EQ(c.form(&in.desc, &from, &a.desc, &to_a, &b.desc, &to_b, nullptr, nullptr), !c.log.empty());
    EXPECT_EQ(log.Text(), c.log);
    if (!c.log.empty()) continue;
    EXPECT_EQ(a.Values(), Upscaled(in, 2, 1).Values());
    EXPECT_EQ(b.Values(), Upscaled(in, c.second_factor, 1).Values());
  }
}

TEST(Upscale, AnswersQueries) {
  // A denominator of 0 gives a size of 0, and a size too large for 32 bits gives UINT32_MAX, so
  // callers have to check for both before allocating.
  EXPECT_EQ(image_plane_upscale_bilinear_get_scratch_size(1920, 7, 3, 1, 3, 1, 2, 8), 369664u);
  EXPECT_EQ(image_plane_upscale_bilinear_get_scratch_size(1920, 7, 3, 2, 0, 0, 1, 1), 3840u * 3 * 2 + 128);
  EXPECT_EQ(image_plane_upscale_bilinear_get_scratch_size(1920, 7, 3, 0, 3, 1, 2, 8), 0u);
  EXPECT_EQ(image_plane_upscale_bilinear_get_scratch_size(1u << 31, 7, 2, 1, 2, 1, 1, 1), UINT32_MAX);
  // The query truncates: 5 * 3 / 2 is 7 and 4 * 3 / 2 is 6, so the pair counts as supported,
  // although the upscale itself refuses 5x4 to 7x6 below. Width and height must share one factor,
  // and 2 * (1u << 31) must not pass as 0.
  EXPECT_EQ(image_plane_upscale_bilinear_query_in_out_res_supported(5, 4, 7, 6), 1u);
  EXPECT_EQ(image_plane_upscale_bilinear_query_in_out_res_supported(1, 1, 1, 1), 1u);
  EXPECT_EQ(image_plane_upscale_bilinear_query_in_out_res_supported(8, 8, 16, 24), 0u);
  EXPECT_EQ(image_plane_upscale_bilinear_query_in_out_res_supported(1u << 31, 8, 0, 16), 0u);
  EXPECT_EQ(image_plane_upscale_bilinear_get_max_components_per_pix(), 2u);
}

// Doubles an 8x8 plane. The layouts take their pointers from the planes of this object, so the
// planes come first, and replacing a plane later would leave its layout pointing at the old bytes.
struct Call {
  Plane in{8, 8}, out{16, 16};
  Layout from = Joined(in), to = Joined(out);
  std::optional<image_plane_scratch_info_t> scratch;
  const image_plane_thread_info_t* threads = nullptr;
  bool dual_without_b = false;

  // Changes only the descriptors, so sizes that are accepted must still fit the buffers allocated
  // for 8x8 and 16x16.
  void Sizes(uint32_t in_width, uint32_t in_height, uint32_t out_width, uint32_t out_height) {
    in.desc.width = in_width, in.desc.height = in_height, out.desc.width = out_width, out.desc.height = out_height;
  }
  int Run() {
    // The dual branch gives the second output a valid descriptor but no layout, and it ignores
    // scratch and threads.
    return dual_without_b
               ? image_plane_upscale_bilinear_dual(&in.desc, &from, &out.desc, &to, &out.desc, nullptr, nullptr,
                                                   nullptr)
               : image_plane_upscale_bilinear(&in.desc, &from, &out.desc, &to, scratch ? &*scratch : nullptr, threads);
  }
};

TEST(Upscale, AsksScratchForEveryThreadNamed) {
  test::ThreadGroup group(2);
  const image_plane_thread_info_t threads = {group.get(), 6};
  const test::Buffer scratch(92928);
  // The requirement follows the 6 threads named, not the 2 workers present: 92928 is 6 * 15488.
  // One byte less is refused.
  Call call = {.in = Plane(1920, 2), .out = Plane(3840, 4), .scratch = {{scratch.data(), 92928}}, .threads = &threads};
  EXPECT_EQ(call.Run(), 0);
  LogCapture log;
  --call.scratch->size;
  EXPECT_EQ(call.Run(), 1);
  EXPECT_EQ(log.Text(), "check_scratch_info_valid: Incorrect scratch size, expected at least: 92928, got: 92927\n");
}

TEST(Upscale, AnEmptyPictureIsDone) {
  for (uint32_t width : {0, 8}) {
    Call call;
    // Covers a width of 0 with 8 rows, then 8 columns with a height of 0.
    call.Sizes(width, 8 - width, 2 * width, 16 - 2 * width);
    EXPECT_EQ(call.Run(), 0);
    EXPECT_TRUE(call.out.Untouched());
  }
}

TEST(Upscale, Refuses) {
  const std::string sizes = "check_in_out_desc_supported: Invalid ", pixels = "check_pix_layout_valid: Invalid ";
  // Input and output are compared before their values are judged, so rows about an unsupported
  // value, such as 12 bits, set it on both sides. An offset of 64 bytes is not enough alignment
  // for a plane, and neither is a stride of 64. At 1.5 the input must be even: 6x5 to 9x7 fits by
  // truncation but is refused for its height.
  ExpectRefusals<Call>({
      {SPOIL(c.dual_without_b = true), "check_valid_plane_layout: Received NULL args\n"},
      {SPOIL(c.to.components_per_pix = 2),
       pixels + "components per pixels, input and output components per pixels value must match \n"},
      {SPOIL(c.to.bitwidth = 10), pixels + "bitwidth, input and output bitwidth value must match \n"},
      {SPOIL(c.from.bitwidth = c.to.bitwidth = 12), pixels + "bitwidth value: 12\n"},
      {SPOIL(c.from.components_per_pix = c.to.components_per_pix = 3),
       "check_valid_components_per_pix: Unsupported components per pixel: 3\n"},
      {SPOIL(c.to.num_planes = 2), "check_valid_num_planes: Unsupported number of planes: 2\n"},
      {SPOIL(c.to.planes[0] = nullptr), "check_valid_plane_layout: Received NULL plane ptr in index 0\n"},
      {SPOIL(c.from.planes[0] += 64), "check_valid_plane_layout: Received unaligned plane ptr 0x"},
      {SPOIL(c.in.desc.bpp_denom = 3), kFraction},
      {SPOIL(c.out.desc.bpp_num = 2),
       "check_valid_plane_desc: Invalid bpp 2, product of bpp and num_planes must equal the components per pixel\n"},
      {SPOIL(c.out.desc.stride = 64), "check_valid_plane_desc: Received unaligned stride 64\n"},
      {SPOIL(c.Sizes(8, 8, 17, 16)), sizes + "in/out resolution pair 8x8 to 17x16\n"},
      {SPOIL(c.Sizes(5, 4, 7, 6)), ""},
      {SPOIL(c.Sizes(6, 5, 9, 7)),
       sizes + "in resolution 6x5.Input width and height must be divisible by the scale factor denominator\n "},
      {SPOIL(c.Sizes(8, 8, 12, 12), c.from.bitwidth = c.to.bitwidth = 10, c.in.desc.bpp_num = c.out.desc.bpp_num = 2),
       sizes + "configuration, 1.5x scaling is not supported for 10b pixels\n"},
      {SPOIL(c.threads = &kZeroThreads), kNoThreads},
      {SPOIL(c.threads = &kNullGroup), kNoGroup},
      {SPOIL(c.scratch = {nullptr, 4096}), "check_scratch_info_valid: Received NULL scratch buffer\n"},
      {SPOIL(c.threads = &kNoWorkers), "upscale_bilinear_sebu_mt: Failed to execute on thread group\n"},
      {SPOIL(c.threads = &kBusy), "upscale_bilinear_sebu_mt: Failed to execute on thread group\n"},
  });
}

}  // namespace
}  // namespace plane_twins
