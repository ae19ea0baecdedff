/*
 * Exercises filling, copying, comparing and summing images plane by plane, on frames small enough
 * to list their bytes. The plain operations work on the visible bytes of each row, while the
 * clobbering ones may also write the padding up to the stride. Calls return 0 on success and 1 on
 * refusal; comparisons return 2 for a difference. Each test owns its frames, whose memory is
 * expected to start as zeros unless a fill value is given.
 */
#include "zox/image_plane.h"

#include <gmock/gmock.h>

#include <numeric>

#include "support/log_capture.h"
#include "support/owned_image.h"

namespace {

using test::DescOf;
using test::OwnedImage;
using testing::ElementsAre;
using testing::FieldsAre;

// Luma takes three scanlines of three bytes and chroma one, 12 bytes in all. The clobbering fill
// reaches the third byte of each image row but not the spare third scanline, which stays 0. The
// last fill starts at plane 1 with extent 1, so only the two chroma bytes become 3.
TEST(ImagePlanes, FillSparesRowPaddingUnlessItClobbers) {
  OwnedImage frame(DescOf(IMAGE_FMT_NV12, 2, 2, 3, 3));
  ASSERT_EQ(image_planes_fill_all(frame.planes(), 1), 0);
  EXPECT_THAT(frame.Bytes(), ElementsAre(1, 1, 0, 1, 1, 0, 0, 0, 0, 1, 1, 0));
  ASSERT_EQ(image_planes_fill_clobber_all(frame.planes(), 2), 0);
  ASSERT_EQ(image_planes_fill(frame.planes(), 1, 1, 3), 0);
  EXPECT_THAT(frame.Bytes(), ElementsAre(2, 2, 2, 2, 2, 2, 0, 0, 0, 3, 3, 2));
}

// Only the overlap is copied: 2x2 luma bytes land at offsets 0 and 4 of the larger frame and the
// chroma pair at 16. The second copy moves chroma plane 1 into luma plane 0, which works because
// rows are matched in bytes and not in elements. Copying a frame onto itself must succeed.
TEST(ImagePlanes, CopiesTheCommonRectangle) {
  OwnedImage small(DescOf(IMAGE_FMT_NV12, 2, 2)), large(DescOf(IMAGE_FMT_NV12, 4, 4));
  std::iota(small.memory.begin(), small.memory.end(), 1);
  ASSERT_EQ(image_planes_copy_to_all(small.planes(), large.planes()), 0);
  EXPECT_THAT(large.Bytes(), ElementsAre(1, 2, 0, 0, 3, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5, 6, 0, 0, 0, 0, 0, 0));
  ASSERT_EQ(image_planes_copy_to(large.planes(), 1, small.planes(), 0, 1), 0);
  EXPECT_THAT(small.Bytes(), ElementsAre(5, 6, 0, 0, 5, 6));
  EXPECT_EQ(image_planes_copy_to_all(small.planes(), small.planes()), 0);
}

// Copying whole rows with their padding makes sense only if stride and byte width agree on both
// sides. The two refused targets break one condition each: stride 8 against 16, then width 16
// against 8 at the same stride.
TEST(ImagePlanes, ClobberingCopyNeedsEqualRows) {
  OwnedImage src(DescOf(IMAGE_FMT_NV12, 8, 4, 16, 4)), dst(src.image.fmt_desc);
  src.Randomize(1);
  ASSERT_EQ(image_planes_copy_to_clobber_all(src.planes(), dst.planes()), 0);
  EXPECT_EQ(dst.Bytes(), src.Bytes());

  LogCapture log;
  EXPECT_EQ(image_planes_copy_to_clobber_all(src.planes(), OwnedImage(DescOf(IMAGE_FMT_NV12, 8, 4)).planes()), 1);
  EXPECT_EQ(image_planes_copy_to_clobber_all(src.planes(), OwnedImage(DescOf(IMAGE_FMT_NV12, 16, 4)).planes()), 1);
  EXPECT_THAT(log.Texts(), ElementsAre("image_plane_copy_to_clobber: Error: The plane strides must be equal\n",
                                       "image_planes_copy_to_main: Failed to process src plane 0\n",
                                       "image_plane_copy_to_clobber: Error: The plane byte widths must be equal\n",
                                       "image_planes_copy_to_main: Failed to process src plane 0\n"));
}

// The result holds row, byte and plane, with plane -1 when no plane can be named. Of the differing
// bytes 5 and 7 in the last chroma row the first is reported.
TEST(ImagePlanes, CompareFindsTheFirstDifference) {
  OwnedImage a(DescOf(IMAGE_FMT_NV12, 8, 8)), b(DescOf(IMAGE_FMT_NV12, 8, 8, 16, 8));
  OwnedImage luma(DescOf(IMAGE_FMT_NV12_Y, 8, 8)), wider(DescOf(IMAGE_FMT_NV12, 10, 8));
  image_plane_diff_t diff;
  b.Row(0, 0)[8] = 1;  // padding
  EXPECT_EQ(image_planes_compare_all(a.planes(), b.planes(), &diff), 0);
  EXPECT_THAT(diff, FieldsAre(0, 0, -1));

  b.Row(1, 3)[5] = b.Row(1, 3)[7] = 1;
  EXPECT_EQ(image_planes_compare_all(a.planes(), b.planes(), &diff), 2);
  EXPECT_THAT(diff, FieldsAre(3, 5, 1));
  EXPECT_EQ(
      image_plane_compare(&a.image.fmt_desc.planes[1], a.Row(1, 0), &b.image.fmt_desc.planes[1], b.Row(1, 0), &diff),
      2);
  EXPECT_THAT(diff, FieldsAre(3, 5, 0));

  // A different number of planes counts as a difference without a position. The common variant
  // compares only what both have, so the changed chroma of b goes unseen next to a luma-only
  // image.
  EXPECT_EQ(image_planes_compare_all(b.planes(), luma.planes(), &diff), 2);
  EXPECT_EQ(diff.plane, -1);
  EXPECT_EQ(image_planes_compare_common_all(b.planes(), luma.planes(), nullptr), 0);
  EXPECT_EQ(image_planes_compare_all(a.planes(), wider.planes(), nullptr), 2);
  EXPECT_EQ(image_planes_compare_common_all(a.planes(), wider.planes(), nullptr), 0);
}

// Everything including the three padding bytes per row is 255, except the second luma row, which
// is random. Two full rows give 2 * 255 * width, the random row is added, and one padded row
// counted by mistake would add 765. The largest width takes a single row sum far beyond 16 bits.
TEST(ImagePlanes, ChecksumIsTheSumOfTheBytesWithoutPadding) {
  for (const uint32_t width : {2u, 62u, 64u, 1922u, 20000u}) {
    OwnedImage frame(DescOf(IMAGE_FMT_NV12, width, 2, width + 3, 2), 255);
    test::Random(width).Fill(frame.Row(0, 1), width);
    uint64_t sum = 0;
    ASSERT_EQ(image_planes_get_crc_all(frame.planes(), &sum), 0);
    EXPECT_EQ(sum, std::accumulate(frame.Row(0, 1), frame.Row(0, 1) + width, uint64_t{2} * 255 * width)) << width;
  }
}

TEST(ImagePlanes, RefusesBadRangesAndMissingPlanes) {
  OwnedImage frame(DescOf(IMAGE_FMT_NV12, 2, 2));
  uint64_t sum;
  LogCapture log;
  EXPECT_EQ(image_planes_fill(frame.planes(), 1, 2, 9), 1);
  EXPECT_EQ(image_planes_copy_to(frame.planes(), 0, frame.planes(), -1, 1), 1);
  EXPECT_EQ(image_planes_compare_all(frame.planes(), nullptr, nullptr), 1);
  frame.image.buf->addr = 0;
  EXPECT_EQ(image_planes_get_crc_all(frame.planes(), &sum), 1);
  EXPECT_THAT(
      log.Texts(),
      ElementsAre("image_planes_fill: Invalid plane start 1 or extent 2 for plane intf src with max planes: 2\n",
                  "image_planes_copy_to: Invalid plane start -1 or extent 1 for plane intf dst with max planes: 2\n",
                  "log_null_error: Received Null args\n", "log_null_error: Received Null args\n",
                  "image_planes_get_crc_main: Failed to process src plane 0\n"));
  // Start plus extent wraps around to 0 here, so a check on the plain sum would let it through. It
  // runs after the log has been matched, which keeps its message out of that list.
  EXPECT_EQ(image_planes_fill(frame.planes(), 1, SIZE_MAX, 9), 1);
  EXPECT_THAT(frame.Bytes(), testing::Each(0));
}

}  // namespace
