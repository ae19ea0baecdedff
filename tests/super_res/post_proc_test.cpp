/*
 * Tests the step that turns a network's tensor into picture pixels: the elements of each tensor
 * pixel are spread over a block of output pixels and added as residuals to a bilinear picture,
 * with optional smoothing. Worked values pin down the arithmetic, and comparisons with a plain
 * form cover the factors 1 to 3 and both sample sizes. Splitting the work over threads must give
 * the same bytes as the plain form. The last test starts from a valid call, spoils it in one way
 * per case and expects a particular message.
 */
#include <cmath>
#include <optional>

#include "image_plane/plane_rig.h"
#include "super_res/post_proc_twins.h"
#include "support/allocation_count.h"
#include "support/thread_group.h"

namespace plane_twins {
namespace {

// By default a valid call at factor 2: each row of eight tensor bytes is two pixels of four
// elements, so two rows make a 4 x 4 output. The params_ptr member points into the object itself,
// so a copied Call would go on reading the params of the original.
struct Call {
  Plane tensor{{{128, 138, 118, 128, 255, 0, 128, 130}, {100, 101, 102, 103, 150, 151, 152, 153}}};
  Plane bilinear{Rows(4, {100, 100, 100, 100})}, out{4, 4};
  // Scale, offset, the controls (gain, lower and upper clip), the smooth flag and the bitwidth.
  // With this scale and offset, 128 means no change and one tensor step is about one 8-bit level.
  super_res_post_proc_params_t params = {1.0f / 256, -128, {1, -1, 1}, 0, 8};
  const super_res_post_proc_params_t* params_ptr = &params;
  // Must stay below bilinear, because members are initialised in the order of their declaration.
  const uint8_t* bilinear_ptr = bilinear.Row();
  std::optional<image_plane_scratch_info_t> scratch;
  const image_plane_thread_info_t* threads = nullptr;

  // The bitwidth and the two bytes per sample belong together: 10 bits with one byte is refused.
  // The tensor keeps its one byte.
  void TenBits() { params.bitwidth = 10, bilinear.desc.bpp_num = out.desc.bpp_num = 2; }
  int Run() {
    return super_res_post_proc(&tensor.desc, tensor.Row(), &bilinear.desc, bilinear_ptr, &out.desc, out.Row(),
                               params_ptr, scratch ? &*scratch : nullptr, threads);
  }
  Rows Result(bool smooth) {
    params.smooth = smooth;
    EXPECT_EQ(Run(), 0);
    // Ten-bit samples sit in the upper bits of 16, so they are shifted down by 6 before comparing.
    return out.Values(params.bitwidth == 8 ? 0 : 6);
  }
};

TEST(PostProc, GivesTheWorkedValuesAtFactor2) {
  Call call;
  // The element 138 adds 10 to the bilinear 100, 255 gives 227, and 0 gives -28, which is clamped
  // to 0. The four elements of a pixel fill its block row by row: 100, 110 above 90, 100.
  EXPECT_EQ(call.Result(false),
            Rows({{100, 110, 227, 0}, {90, 100, 100, 102}, {72, 73, 122, 123}, {74, 75, 124, 125}}));
  // Smoothing at factor 2 averages each pixel with those to the left, above and above left,
  // repeats the edge and rounds down. In the second row, third column: (110 + 227 + 100 + 100) / 4
  // = 134.25, so 134.
  EXPECT_EQ(call.Result(true), Rows({{100, 105, 168, 113}, {95, 100, 134, 107}, {81, 83, 98, 111}, {73, 73, 98, 123}}));
  // The gain comes before the clip. 138 gives 10 x 1.5 = 15, so 115. 118 gives -15, which the
  // lower bound cuts to about -13, a twentieth of the full range, so 87.
  call.params.ctrls = {1.5f, -0.05f, 0.1f};
  EXPECT_EQ(call.Result(false),
            Rows({{100, 115, 125, 87}, {87, 100, 100, 103}, {87, 87, 125, 125}, {87, 87, 125, 125}}));
}

TEST(PostProc, GivesTheWorkedValuesAtFactor3) {
  const Rows tensor(1, {128, 133, 138, 143, 148, 153, 158, 163, 168});
  Call call = {Plane(tensor), Plane(Rows(3, {50, 50, 50})), Plane(3, 3)};
  EXPECT_EQ(call.Result(false), Rows({{50, 55, 60}, {65, 70, 75}, {80, 85, 90}}));
  // At factor 3 the filter is centred, so the middle of this even ramp keeps its 70 while the
  // corners move inwards.
  EXPECT_EQ(call.Result(true), Rows({{52, 56, 61}, {65, 70, 74}, {78, 83, 87}}));
  Call deep = {Plane(tensor), Plane(Rows(3, {512, 512, 512}), 2, 6), Plane(3, 3, 2)};
  deep.TenBits();
  // A tensor step of 5 is 20 levels at ten bits, so the next column adds 20 and the next row 60.
  // The neighbours on either side weigh an eighth: the top left pixel is 512 + 20/8 + 60/8 = 522.
  EXPECT_EQ(deep.Result(true), Rows({{522, 539, 557}, {574, 592, 609}, {627, 644, 662}}));
}

TEST(PostProc, EveryModeEqualsTheObviousForm) {
  for (int d2s : {1, 2, 3}) {
    for (bool smooth : {false, true}) {
      SCOPED_TRACE(testing::Message() << "factor " << d2s << ", smooth " << smooth);
      EXPECT_EQ(CompareTwins(PostProcTwin("8 bit", {d2s, 1, smooth}), 16), "");
      EXPECT_EQ(CompareTwins(PostProcTwin("10 bit", {d2s, 2, smooth}), 16), "");
      EXPECT_EQ(CompareTwins(PostProcTwin("ref", {d2s, 1, smooth}, super_res_post_proc_ref), 4), "");
      // Two-byte tensors go through the reference function. super_res_post_proc has no function
      // for them at ten bits and refuses them in the last test.
      EXPECT_EQ(CompareTwins(PostProcTwin("16-bit tensor", {d2s, 2, smooth, 2}, super_res_post_proc_ref), 6), "");
    }
  }
}

// The picture is just large enough for six bands. Each thread count gets the least scratch, at an odd address.
TEST(PostProc, ThreadsShareThePictureWithoutAllocating) {
  // Both sizes divide by 6, so one picture serves factor 2 as well as factor 3.
  constexpr int kWidth = 690, kHeight = 1146;
  test::ThreadGroup group(6);
  for (int d2s : {2, 3}) {
    const PostProcMode mode = {d2s, 2, true};
    const KernelTwin twin = PostProcTwin("", mode);
    const test::TwinPlanes expected(twin, kWidth, kHeight, 1), got(twin, kWidth, kHeight, 1);
    twin.plain(expected.Call());
    for (uint32_t count = 1; count <= 6; ++count) {
      const test::Buffer memory(super_res_post_proc_get_scratch_size(kWidth, d2s, 2, count) + 1);
      const image_plane_scratch_info_t scratch = {memory.data() + 1, uint32_t(memory.size() - 1)};
      const image_plane_thread_info_t threads = {group.get(), count};
      // Four threads run without scratch memory, and the allocation check is skipped for them.
      const bool with_scratch = count != 4;
      const KernelTwin shared =
          PostProcTwin("", mode, super_res_post_proc, with_scratch ? &scratch : nullptr, &threads);
      // Wipes the result of the previous thread count, so that rows a band leaves out cannot pass
      // with old pixels. The comparison below takes in the whole guarded buffer, so a stray write
      // next to the picture shows up too.
      got.guarded_output().Fill(expected.guarded_output()[0]);
      const uint64_t allocations = test::AllocationCount();
      shared.fast(got.Call());
      EXPECT_TRUE(!with_scratch || test::AllocationCount() == allocations);
      // A single thread leaves no worker active, even right after the six threads of the previous
      // factor.
      EXPECT_EQ(group.get()->num_active, count == 1 ? 0 : count);
      EXPECT_EQ(std::memcmp(got.guarded_output().data(), expected.guarded_output().data(), got.guarded_output().size()),
                0)
          << "factor " << d2s << ", " << count << " threads";
    }
  }
}

TEST(PostProc, TakesTheLimitsThemselvesAndAnEmptyTensor) {
  super_res_post_proc_ctrls_limits_t limits;
  ASSERT_EQ(super_res_post_proc_ctrls_get_limits(&limits), 0);
  Call call;
  // Even a tensor value of 0 gives (0 + 255) x 0.04 = 10.2 before the gain. That is clipped to the
  // upper bound of 1, a full range above the bilinear 100, so the whole output saturates at 255.
  call.params = {0.04f, 255, {limits.residual_gain_max, limits.residual_clip_min, limits.residual_clip_max}, 0, 8};
  EXPECT_EQ(call.Result(false), Rows(4, {255, 255, 255, 255}));
  Call empty;
  // An empty tensor is a success that writes nothing, although the output still measures 4 x 4.
  empty.tensor.desc.width = 0;
  EXPECT_EQ(empty.Run(), 0);
  EXPECT_TRUE(empty.out.Untouched());
  EXPECT_EQ(super_res_post_proc_query_d2s_factor_supported(0), 1u);
  // A row of 3840 two-byte samples takes 7680 bytes. Each of the eight threads gets five such rows
  // and 128 bytes more.
  EXPECT_EQ(super_res_post_proc_get_scratch_size(3840, 3, 2, 8), (7680u * 5 + 128) * 8);
}

TEST(PostProc, Refuses) {
  const std::string pair = "check_valid_in_out_plane_desc: ", bilinear = "check_valid_bilinear_plane_desc: Invalid ";
  const std::string ctrls = "super_res_post_proc_validate_ctrls: ", scalars = "check_valid_scalar_params: ";
  // A refused control is logged twice: first the exact reason, then this line from the function
  // that asked for the check. Quantization follows the same pattern.
  const std::string bad_ctrls = scalars + "Received invalid controls\n";
  const std::string bad_quant = scalars + "Received invalid quantization params\n";
  const std::string clip_range = " bound must be in the range -1.000000 to 1.000000, but got ";
  // The factor is inferred as tensor width over output width, here 8 / 4 = 2. Width 12 gives 3,
  // and 12 is not a multiple of 3 x 3. Height 0x80000002 doubled wraps to 4 in 32 bits, just the
  // output height, so it must be caught without the wrap. A NaN gain fails every comparison, so
  // the range check has to refuse what is not inside. The value just above 1 prints as 1.000000
  // but is still out of range. Scratch is measured even with smoothing off.
  ExpectRefusals<Call>({
      {SPOIL(c.params_ptr = nullptr), scalars + "Received NULL args\n"},
      {SPOIL(c.tensor.desc.bpp_denom = 3), kFraction},
      {SPOIL(c.out.desc.bpp_num = 3), "check_valid_plane_desc: Unsupported bpp 3.\n"},
      {SPOIL(c.tensor.desc.bpp_num = 2), pair + "Invalid bpp, input bpp 2 and output bpp 1 may not differ\n"},
      {SPOIL(c.out.desc.width = 0),
       "check_d2s_factor_valid_width: Invalid Non-integral d2s_factor for in width 8 and out width 0\n"},
      {SPOIL(c.tensor.desc.width = 12), "check_d2s_factor_valid_width: In width 12 must be divisible by 9\n"},
      {SPOIL(c.tensor.desc.height = 0x80000002),
       "check_d2s_factor_valid_height: Invalid height dimensions in 2147483650 and out 4 for inferred d2s_factor 2\n"},
      {SPOIL(c.tensor.desc = Desc(16, 1, 1, 128)), pair + "Unsupported inferred d2s factor 4\n"},
      {SPOIL(c.bilinear.desc.bpp_num = 2), bilinear + "bpp, bilinear bpp 2 and output bpp 1 may not differ\n"},
      {SPOIL(c.bilinear.desc.width = 5), bilinear + "bilinear width, width 5 must match output width 4\n"},
      {SPOIL(c.bilinear.desc.height = 5), bilinear + "bilinear height, height 5 must match output height 4\n"},
      {SPOIL(c.params.bitwidth = 10), bilinear + "bpp 1 for bitwidth 10"},
      {SPOIL(c.bilinear_ptr = nullptr), "check_valid_plane_ptr: Received NULL plane ptr\n"},
      {SPOIL(c.TenBits(), ++c.bilinear_ptr), "check_valid_plane_ptr: Received unaligned plane ptr 0x"},
      {SPOIL(c.params.ctrls.residual_gain = NAN),
       ctrls + "Residual gain must be in the range 0.000000 to 2.000000, but got nan instead\n" + bad_ctrls},
      {SPOIL(c.params.ctrls.residual_clip_lower = -2),
       ctrls + "Residual clip lower" + clip_range + "-2.000000 instead\n" + bad_ctrls},
      {SPOIL(c.params.ctrls.residual_clip_upper = std::nextafter(1.0f, 2.0f)),
       ctrls + "Residual clip upper" + clip_range + "1.000000 instead\n" + bad_ctrls},
      {SPOIL(c.params.ctrls = {1, 0.5f, 0.25f}), ctrls +
                                                     "Invalid residual clip bound provided, the residual clip upper "
                                                     "bound must be greater than or equal to the lower bound\n" +
                                                     bad_ctrls},
      {SPOIL(c.params.quant_scale = 0.05f),
       "validate_quant_params: Quantization scale must be in the range 0.000000 to 0.040000, but got 0.050000 "
       "instead\n" +
           bad_quant},
      {SPOIL(c.params.quant_offset = -256),
       "validate_quant_params: Quantization offset must be in the range -255 to 255, but got -256instead\n" +
           bad_quant},
      {SPOIL(c.params.bitwidth = 7), scalars + "Recieved invalid bitwidth 7"},
      {SPOIL(c.threads = &kZeroThreads), kNoThreads},
      {SPOIL(c.scratch = {c.out.Row(), 511}),
       "check_scratch_info_valid: Incorrect scratch size, expected at least: 512, got: 511\n"},
      {SPOIL(c.threads = &kNoWorkers), "post_proc_sebu_mt: Failed to execute on thread group\n"},
      {SPOIL(c.TenBits(), c.tensor.desc.bpp_num = 2), "post_proc_sebu_range: Unable to resolve process fptr\n"},
  });
}

}  // namespace
}  // namespace plane_twins
