/*
 * Checks the filling of margins around an inner plane, in a form that trusts the caller's margins
 * and in a safe form that cuts them to an outer plane. The fixture places the inner plane inside
 * the buffer of the outer one, so pointer, origin and stride must agree, and a test that moves one
 * has to move the others. Results are compared with a plain form, with literal rows and with exact
 * log texts.
 */
#include "image_plane/plane_rig.h"
#include "support/thread_group.h"

namespace plane_twins {
namespace {

constexpr char kInternalError[] = "Internal error when processing reference\n";

// An inner plane of 3 x 2 at (2, 1) of an outer one.
struct Call {
  // The margins are top 5, bottom 1, left 9 and right 2, in units of one element. Only one row
  // above and two columns to the left exist, so a default call already depends on the cutting. The
  // inner descriptor and both pointers are derived from out, which therefore has to be declared
  // first.
  Plane out{8, 6};
  image_plane_desc_t inner = Desc(3, 2, 1, out.desc.stride);
  uint8_t *outer_ptr = out.Row(), *inner_ptr = out.Row(1) + 2;
  image_plane_edge_origin_t origin = {2, 1};
  image_plane_edge_config_t config = {IMAGE_PLANE_EDGE_CLAMP, 5, 1, 9, 2, 1};
  const image_plane_edge_config_t* config_ptr = &config;
  const image_plane_thread_info_t* threads = nullptr;
  decltype(&image_plane_edge_apply_safe) form = image_plane_edge_apply_safe;

  int Run() { return form(&inner, inner_ptr, &out.desc, outer_ptr, config_ptr, &origin, 0, threads); }
};

TEST(Edge, EqualsTheObviousForm) {
  // Bytes per pixel times unit_elems stays within 4 in these pairs; a larger unit is refused.
  for (auto [bpp, unit_elems] : {std::pair{1, 1}, {1, 2}, {1, 3}, {1, 4}, {2, 1}, {2, 2}, {3, 1}, {4, 1}}) {
    EXPECT_EQ(CompareTwins(EdgeTwin("edge", bpp, unit_elems), 12), "") << bpp << " x " << unit_elems;
  }
  EXPECT_EQ(CompareTwins(EdgeTwin("edge, ref", 1, 3, image_plane_edge_apply_ref), 4), "");
}

TEST(Edge, EachSideContinuesThePhaseOfItsOwnEnd) {
  // The unit is two elements. To the left the pair 50, 51 runs on backwards from the first
  // element, giving 51, 50, 51; to the right the last pair 53, 54 starts again, giving 53, 54, 53.
  const Plane row({{0, 0, 0, 50, 51, 52, 53, 54, 0, 0, 0}});
  const image_plane_desc_t inner = Desc(5, 1, 1, 128);
  const image_plane_edge_config_t config = {.left = 3, .right = 3, .unit_elems = 2};
  EXPECT_EQ(image_plane_edge_apply(&inner, row.Row() + 3, &config, 0, nullptr), 0);
  EXPECT_EQ(row.Values(), Rows({{51, 50, 51, 50, 51, 52, 53, 54, 53, 54, 53}}));
}

TEST(Edge, SafeFormsStayInsideTheOuterPlane) {
  for (auto form : {image_plane_edge_apply_safe, image_plane_edge_apply_safe_ref}) {
    Call call = {.form = form};
    // The inner plane holds 11, 12, 13 above 21, 22, 23, and the rest is 0, so an element written
    // outside the permitted margins shows up in the comparison.
    call.out.Draw([](int x, int y) { return x >= 2 && x < 5 && y >= 1 && y < 3 ? 10 * y + x - 1 : 0; });
    EXPECT_EQ(call.Run(), 0);
    const std::vector<int> upper = {11, 11, 11, 12, 13, 13, 13, 0}, lower = {21, 21, 21, 22, 23, 23, 23, 0}, zeros(8);
    EXPECT_EQ(call.out.Values(), Rows({upper, upper, lower, lower, zeros, zeros}));

    // Too much on all four sides of an outer plane that ends a column and a row before the buffer.
    call.config.bottom = call.config.right = 9;
    --call.out.desc.width;
    --call.out.desc.height;
    EXPECT_EQ(call.Run(), 0);
    // Values() reads as many rows as desc.height says, so the height is restored to see the row
    // that must stay 0. The width can stay reduced, because the row length comes from a separate
    // count.
    ++call.out.desc.height;
    EXPECT_EQ(call.out.Values(), Rows({upper, upper, lower, lower, lower, zeros}));
  }
}

TEST(Edge, PadsATileOfATensor) {
  test::ThreadGroup group(2);
  const image_plane_thread_info_t threads = {group.get(), 2};
  Plane tensor(40 * 3, 24);
  tensor.Draw([](int i, int y) { return i < 90 && y < 20 ? 5 * (i / 3) + 3 * y + 50 * (i % 3) : 0; });
  const image_plane_desc_t tile = Desc(30 * 3, 20, 1, tensor.desc.stride);
  // The tile sits in the corner of the tensor, so the top and left margins shrink to 0, the bottom
  // one to 4 rows and the right one to 30. The unit of 3 keeps components in step: the last
  // element repeats 5 * 29 + 3 * 19 = 202, then 252, then 302, stored as 46.
  const image_plane_edge_config_t config = {IMAGE_PLANE_EDGE_CLAMP, 10, 10, 30, 30, 3};
  const image_plane_edge_origin_t origin = {0, 0};
  EXPECT_EQ(image_plane_edge_apply_safe(&tile, tensor.Row(), &tensor.desc, tensor.Row(), &config, &origin, 0, &threads),
            0);
  EXPECT_EQ(tensor.Digest(1), 417560u);
  EXPECT_EQ(std::vector<int>(tensor.Row(23) + 117, tensor.Row(23) + 120), std::vector({202, 252, 46}));
}

TEST(Edge, SideMarginsWithoutRowsFailOnlyInTheReferenceForm) {
  Call call;
  call.inner.height = call.config.top = call.config.bottom = 0;
  EXPECT_EQ(call.Run(), 0);
  call.form = image_plane_edge_apply_safe_ref;
  LogCapture log;
  EXPECT_EQ(call.Run(), 1);
  EXPECT_EQ(log.Text(), kInternalError);
  EXPECT_TRUE(call.out.Untouched());
}

TEST(Edge, Refuses) {
  const std::string safe = "set_edge_params_safe: ", config = "check_valid_edge_config: ";
  const std::string no_group = std::string("run: Failed to execute on thread group\n") + kInternalError;
  // Some rows guard against 32-bit wrapping: an inner width of UINT32_MAX plus the origin 2 would
  // become 1, and a unit of 0x80000001 elements at 2 bytes would become 2. Where an earlier check
  // would fire first, the row adjusts its other fields too, such as origin.x = 1 once a pixel has
  // 2 bytes.
  ExpectRefusals<Call>({
      {SPOIL(c.config_ptr = nullptr), safe + "Received NULL args\n"},
      {SPOIL(c.out.desc.bpp_denom = 3), kFraction},
      {SPOIL(c.inner.bpp_num = 2), safe + "The outer plane bpp.num must match the input plane bpp.num\n"},
      {SPOIL(c.inner.stride = 8), safe + "The outer plane stride must match the input plane stride\n"},
      {SPOIL(c.origin.x = 1), safe + "Failed to align inner plane origin to the inner plane pointer\n"},
      {SPOIL(c.inner.height = 6), safe + "Inner plane is not contained within the outer plane\n"},
      {SPOIL(c.inner.width = UINT32_MAX), safe + "Inner plane is not contained within the outer plane\n"},
      {SPOIL(c.inner.bpp_denom = 3), kFraction},
      {SPOIL(c.config.condition = image_plane_edge_condition_t{1}), config + "Received invalid edge condition 1\n"},
      {SPOIL(c.config.unit_elems = 0), config + "Unsupported edge byte extent\n"},
      {SPOIL(c.config.unit_elems = 5), config + "Unsupported edge byte extent\n"},
      {SPOIL(c.config.unit_elems = 0x80000001, c.inner.bpp_num = c.out.desc.bpp_num = 2, c.origin.x = 1),
       config + "Unsupported edge byte extent\n"},
      {SPOIL(c.config.unit_elems = 4), config + "Unsupported resolution\n"},
      {SPOIL(c.inner.height = 0), config + "Unsupported resolution\n"},
      {SPOIL(c.inner_ptr = c.outer_ptr = nullptr, c.origin = {}), "check_valid_plane_ptr: Received NULL args\n"},
      {SPOIL(c.inner.width = c.config.left = c.config.right = 0), kInternalError},
      {SPOIL(c.threads = &kZeroThreads), kNoThreads},
      {SPOIL(c.threads = &kNullGroup, c.form = image_plane_edge_apply_safe_ref), kNoGroup},
      {SPOIL(c.threads = &kNoWorkers), no_group},
      {SPOIL(c.threads = &kBusy), no_group},
  });
}

}  // namespace
}  // namespace plane_twins
