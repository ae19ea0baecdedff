/*
 * Compares the down-shift of image planes with a plain form, with hand-worked values and with
 * calls it must refuse. The fixture owns an input and an output plane and passes raw pointers to
 * them, so a test alters a field and then runs the call. Its Run() leaves the lsb-aligned flag
 * off; the value table and the twins cover that flag.
 */
#include "image_plane/plane_rig.h"
#include "support/thread_group.h"

namespace plane_twins {
namespace {

// Members initialize in order, so the pointers refer to the planes of this same object, also when
// a test supplies its own planes. A copied Call would still point into the one it was copied from.
struct Call {
  Plane in{10, 5, 2}, out{10, 5};
  const image_plane_desc_t* in_desc = &in.desc;
  uint8_t *in_ptr = in.Row(), *out_ptr = out.Row();
  uint32_t shift = 0;
  const image_plane_thread_info_t* threads = nullptr;

  int Run() { return image_plane_downshift(in_desc, in_ptr, &out.desc, out_ptr, shift, false, threads); }
};

TEST(Downshift, EqualsTheObviousForm) {
  for (const KernelTwin& twin :
       {DownshiftTwin("8 to 8", 1, 1), DownshiftTwin("16 to 8", 2, 1), DownshiftTwin("16 to 16", 2, 2)}) {
    EXPECT_EQ(CompareTwins(twin), "");
  }
}

// Narrowing picks a byte after the shift: 0x1234 >> 4 is 0x0123, which gives 0x01, or 0x23 when
// lsb_aligned is set. A shift by the input's full width is legal and yields 0.
TEST(Downshift, GivesTheWorkedValues) {
  const struct {
    int in_bytes, out_bytes, in, shift, lsb_aligned, out;
  } kCases[] = {{2, 1, 0xFFC0, 0, 0, 0xFF}, {2, 1, 0xFFC0, 0, 1, 0xC0}, {2, 1, 0x1234, 4, 0, 0x01},
                {2, 1, 0x1234, 4, 1, 0x23}, {2, 1, 0x1234, 16, 1, 0},   {2, 2, 0x1234, 4, 0, 0x0123},
                {1, 1, 0xAB, 3, 0, 0x15},   {1, 1, 0xAB, 8, 0, 0}};
  for (const auto& c : kCases) {
    const Plane in(Rows(1, {c.in}), c.in_bytes), out(1, 1, c.out_bytes);
    EXPECT_EQ(image_plane_downshift_ref(&in.desc, in.Row(), &out.desc, out.Row(), c.shift, c.lsb_aligned), 0u);
    EXPECT_EQ(out.Values()[0][0], c.out);
  }
}

TEST(Downshift, TakesNoMoreThreadsThanWorkers) {
  test::ThreadGroup group(2);
  image_plane_thread_info_t threads = {group.get(), 3};
  Call call = {.in = TestPicture(1920, 1080, 2), .out = Plane(1920, 1080), .threads = &threads};
  LogCapture log;
  EXPECT_EQ(call.Run(), 1);
  EXPECT_EQ(log.Text(), "ImagePlaneDownshiftMultithread: Failed to execute on thread group: 1\n");
  // The call holds a pointer to threads, so its next Run() sees this change.
  threads.num_threads = 2;
  EXPECT_EQ(call.Run(), 0);
  EXPECT_EQ(group.get()->num_active, 2u);
  EXPECT_EQ(call.out.Digest(1), 264386220u);
}

TEST(Downshift, IgnoresTheGroupForOneThreadOrMoreThanRows) {
  // One thread, or 6 for 5 rows, works with a null group, while 2 threads are refused below.
  for (uint32_t count : {1, 6}) {
    const image_plane_thread_info_t threads = {nullptr, count};
    EXPECT_EQ(Call{.threads = &threads}.Run(), 0);
  }
}

TEST(Downshift, Refuses) {
  const std::string name = "ValidateExecParams: ", unaligned = " not aligned to number of bytes per pixel.\n";
  const std::string too_wide =
      name + "Width of image plane times bytes per pixel should not be larger than the stride.\n";
  const std::string no_group = "ImagePlaneDownshiftMultithread: Failed to execute on thread group: 1\n";
  // An empty log stands for a refusal without a message. A width of 1u << 31 at 2 bytes makes
  // 2^32, which would wrap to 0 in 32 bits and seem to fit the stride of 0. The output is widened
  // to 2 bytes for its alignment rows, since 1-byte pixels cannot be misaligned.
  ExpectRefusals<Call>({
      {SPOIL(c.in_desc = nullptr), kNoDesc},
      {SPOIL(c.in.desc.width = 9), ""},
      {SPOIL(c.in.desc.height = 4), ""},
      {SPOIL(c.out.desc.bpp_denom = 3), ""},
      {SPOIL(c.in.desc.bpp_num = 3, c.out.desc.bpp_num = 4),
       name +
           "Output plane needs to have less byte per pixel than the input plane does for image plane down-shifting.\n"},
      {SPOIL(c.in.desc.bpp_num = 3), name + "Image plane of more than 2 bytes per pixel currently not supported.\n"},
      {SPOIL(c.out.desc.bpp_num = 0),
       name + "Image plane of 0 or negative number of bytes per pixel is not supported.\n"},
      {SPOIL(c.in.desc.stride = 18), too_wide},
      {SPOIL(c.in.desc = c.out.desc = Desc(1u << 31, 5, 2, 0)), too_wide},
      {SPOIL(c.shift = 17), name + "Too many bits to shift.\n"},
      {SPOIL(++c.in_ptr), name + "Input plane address" + unaligned},
      {SPOIL(c.in.desc.stride = 21), name + "Input stride" + unaligned},
      {SPOIL(c.out.desc.bpp_num = 2, ++c.out_ptr), name + "Output plane address" + unaligned},
      {SPOIL(c.out.desc.bpp_num = 2, c.out.desc.stride = 21), name + "Output stride" + unaligned},
      {SPOIL(c.in_ptr = nullptr), "check_valid_plane_ptr: Received NULL args\n"},
      {SPOIL(c.threads = &kZeroThreads), kNoThreads},
      {SPOIL(c.threads = &kNullGroup), no_group},
      {SPOIL(c.threads = &kNoWorkers), no_group},
      {SPOIL(c.threads = &kBusy), no_group},
  });
}

}  // namespace
}  // namespace plane_twins
