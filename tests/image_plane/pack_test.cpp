/*
 * Checks the interleaving of several one-number planes into a single output plane, whose width is
 * the input width times the number of planes. The fixture feeds one input plane three times and
 * leaves scratch and threads out unless a test sets them. Around it stand comparisons with a plain
 * form, fixed digests, a run on a thread group, the handling of scratch memory and a table of
 * refusals.
 */
#include <optional>

#include "image_plane/plane_rig.h"
#include "support/allocation_count.h"
#include "support/thread_group.h"

namespace plane_twins {
namespace {

struct Call {
  Plane in{200, 10}, out{600, 10};
  // The literal 3 cannot convert to a pointer, so the braces select the count constructor: three
  // copies of the row pointer, not a list of two values.
  std::vector<const void*> planes{3, in.Row()};
  const image_plane_desc_t *in_desc = &in.desc, *out_desc = &out.desc;
  uint8_t* out_ptr = out.Row();
  std::optional<image_plane_scratch_info_t> scratch;
  const image_plane_thread_info_t* threads = nullptr;
  decltype(&image_plane_pack) form = image_plane_pack;

  // Changes the descriptors but not the buffers, which were sized for 1 byte, so it suits only
  // calls that are refused before they touch a pixel.
  void Bytes(uint32_t bpp) { in.desc.bpp_num = out.desc.bpp_num = bpp; }
  int Run() {
    return form(in_desc, planes.data(), planes.size(), out_desc, out_ptr, scratch ? &*scratch : nullptr, threads);
  }
};

TEST(Pack, EqualsTheObviousForm) {
  for (int planes : {1, 2, 3, 4, 8, 16, 32}) {
    for (int bytes : {1, 2}) {
      EXPECT_EQ(CompareTwins(PackTwin("whole", planes, bytes), 6), "") << planes << " x " << bytes;
      EXPECT_EQ(CompareTwins(PackTwin("with gaps, ref", planes, bytes, true, image_plane_pack_ref), 6), "")
          << planes << " x " << bytes;
    }
  }
}

TEST(Pack, GivesTheWorkedDigestsWithoutAllocating) {
  std::vector<Plane> in;
  for (int k = 0; k < 32; ++k) in.emplace_back(200, 10).Draw([k](int i, int y) { return 3 * i + 5 * y + 80 * k; });
  for (auto [count, digest] : {std::pair{1, 29816634u},
                               {2, 62303972},
                               {3, 96795018},
                               {4, 126110692},
                               {8, 254214995},
                               {16, 513207184},
                               {32, 1028080068}}) {
    // The call's own input plane supplies just the descriptor here; the pixels come from the
    // pictures in the vector.
    Call call = {.out = Plane(200 * count, 10), .planes = {}};
    for (int k = 0; k < count; ++k) call.planes.push_back(in[k].Row());
    // Read after the pointer list has grown, so that the difference covers Run() alone.
    const uint64_t allocations = test::AllocationCount();
    EXPECT_EQ(call.Run(), 0);
    EXPECT_EQ(test::AllocationCount(), allocations);
    EXPECT_EQ(call.out.Digest(), digest);
  }
}

TEST(Pack, ThreadsShareALargePictureOnceTheirGroupIsIdle) {
  test::ThreadGroup group(2);
  const image_plane_thread_info_t threads = {group.get(), 5};
  Call alone = {TestPicture(1280, 721), Plane(3840, 721)};
  Call shared = {.in = TestPicture(1280, 721), .out = Plane(3840, 721), .threads = &threads};
  // Starts work without waiting for it, which leaves the group claimed until
  // zox_thread_group_wait() below. The same call has to fail before that point and succeed after
  // it.
  ASSERT_EQ(zox_thread_group_execute(group.get(), nullptr, 2, ZOX_THREAD_GROUP_NO_WAIT), 0);
  LogCapture log;
  EXPECT_EQ(shared.Run(), 1);
  EXPECT_EQ(log.Text(), "pack_sebu_mt: Failed to execute on thread group\n");
  zox_thread_group_wait(group.get());
  EXPECT_EQ(shared.Run(), 0);
  // Naming 5 threads for a group of 2 is accepted here, unlike in the down-shift.
  EXPECT_EQ(group.get()->num_active, 2u);
  EXPECT_EQ(alone.Run(), 0);
  EXPECT_EQ(shared.out.Digest(), alone.out.Digest());
}

TEST(Pack, ClearsTheScratchEvenWhenItThenRefuses) {
  EXPECT_EQ(image_plane_pack_get_scratch_size(200, 1), 256u);
  EXPECT_EQ(image_plane_pack_get_scratch_size(1u << 31, 2), UINT32_MAX);
  const test::Buffer scratch(300, 1);
  LogCapture log;
  // The null output is refused, yet exactly the required 256 of the 300 bytes are zeroed by then.
  // The extra parentheses keep the macro from splitting its argument at the commas inside the
  // braces.
  EXPECT_EQ((Call{.out_ptr = nullptr, .scratch = {{scratch.data(), 300}}}.Run()), 1);
  EXPECT_EQ(std::count(scratch.begin(), scratch.end(), 0), 256);
}

TEST(Pack, Refuses) {
  const std::string sizes = "check_valid_in_out_plane_desc: ", pointers = "check_valid_plane_ptrs: Received ";
  // Four planes of width 1 << 30 make 2^32, which must not pass as the output width 0. An empty
  // list does match that width, as 0 * 200 is 0, and is stopped later by the pointer check. A null
  // plane may be followed only by null planes, so clearing index 1 is reported at index 2.
  ExpectRefusals<Call>({
      {SPOIL(c.in_desc = nullptr), "Init: Received NULL input plane desc.\n"},
      {SPOIL(c.in.desc.width = 0), "Init: Failed to allocate memory for shared scratch.\n"},
      {SPOIL(c.scratch = {nullptr, 256}), "CheckScratchInfo: Received NULL scratch buffer\n"},
      {SPOIL(c.scratch = {c.in.Row() + 64, 1}), "CheckScratchInfo: Scratch memory is improperly aligned.\n"},
      {SPOIL(c.scratch = {c.in.Row(), 255}),
       "CheckScratchInfo: Incorrect scratch size, expected at least: 256, got: 255\n"},
      {SPOIL(c.planes.resize(5)), "check_valid_num_planes: Invalid number of planes: 5\n"},
      {SPOIL(c.planes.resize(64)), "check_valid_num_planes: Invalid number of planes: 64\n"},
      {SPOIL(c.out_desc = nullptr), kNoDesc},
      {SPOIL(c.Bytes(2), c.in.desc.stride = 401), "check_valid_plane_desc: Received unaligned stride 401\n"},
      {SPOIL(c.planes.resize(2)), sizes + "Invalid output plane byte width\n"},
      {SPOIL(c.planes.resize(4), c.in.desc.width = 1 << 30, c.out.desc.width = 0),
       sizes + "Invalid output plane byte width\n"},
      {SPOIL(c.out.desc.height = 9), sizes + "Received mismatching plane heights in: 10, out: 9\n"},
      {SPOIL(c.planes = std::vector<const void*>(), c.out.desc.width = 0), pointers + "NULL args\n"},
      {SPOIL(c.planes[1] = nullptr), pointers + "non NULL plane ptr in index 2"},
      {SPOIL(c.Bytes(2), c.planes[1] = c.in.Row() + 1), pointers + "unaligned plane ptr 0x"},
      {SPOIL(c.out_ptr = nullptr), pointers + "NULL plane ptr in index 0\n"},
      {SPOIL(c.threads = &kNullGroup), kNoGroup},
      {SPOIL(c.threads = &kNoWorkers), "pack_sebu_mt: Failed to execute on thread group\n"},
      {SPOIL(c.Bytes(4)), "pack_sebu_range: Unable to resolve pack fptr\n"},
      {SPOIL(c.Bytes(4), c.form = image_plane_pack_ref), ""},
  });
}

}  // namespace
}  // namespace plane_twins
