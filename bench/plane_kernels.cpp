// The plane kernels on one core, for an input of 1920 x 1080. The yardstick copies as many bytes as a kernel writes;
// for the downshift as many as it reads, for the edge fill the whole tensor.
#include "image_plane/plane_twins.h"
#include "timing.h"

namespace {

using namespace plane_twins;
using Layout = image_plane_upscale_pix_layout_t;

constexpr uint32_t kWidth = 1920, kHeight = 1080;

// The steps of super resolution around its network, to twice the size. A 10-bit frame is also cut to 8 bits for it.
class Frame {
 public:
  // `bytes` is the size of one sample in the frame: 1 for 8 bits, 2 for 10 bits.
  explicit Frame(uint32_t bytes) : bytes_(bytes) {}

  void Chroma() const {
    // Two results are made from the chroma at 960 x 540: the interleaved plane of the large frame
    // and the separate U and V planes for the network's input, both at 1920 x 1080.
    const Layout in = {{uv8_.data()}, 1, 8, 2}, planar = {{u_.data(), v_.data()}, 2, 8, 2};
    const image_plane_desc_t in_desc = Tight(kWidth / 2, kHeight / 2, 2), out_desc = Tight(kWidth, kHeight, 2 * bytes_);
    const Layout out = {{out_uv_.data()}, 1, Bits(), 2};
    // With 8 bits both results come from the same samples, so one call can write them together.
    // With 10 bits the frame's chroma comes from the deep samples and the planar pair from the
    // 8-bit ones, which takes two calls.
    if (bytes_ == 1) {
      image_plane_upscale_bilinear_dual(&in_desc, &in, &out_desc, &out, &plane_, &planar, nullptr, nullptr);
    } else {
      // A pixel here is a pair of 16-bit samples, hence 4 bytes.
      const image_plane_desc_t deep_desc = Tight(kWidth / 2, kHeight / 2, 4);
      const Layout deep = {{uv_.data()}, 1, 10, 2};
      image_plane_upscale_bilinear(&deep_desc, &deep, &out_desc, &out, nullptr, nullptr);
      image_plane_upscale_bilinear(&in_desc, &in, &plane_, &planar, nullptr, nullptr);
    }
  }

  void Edges() const {
    // The margins are 10 rows above and below and 30 bytes at each side, which is 10 pixels of 3
    // bytes. They match the room that tensor_ has around the tile.
    const image_plane_edge_config_t margins = {IMAGE_PLANE_EDGE_CLAMP, 10, 10, 30, 30, 3};
    image_plane_edge_apply(&tile_, Tile(), &margins, 0, nullptr);
  }

  void All() const {
    // The order follows the data: the downshift makes the 8-bit planes, Chroma reads uv8_ and
    // makes U and V, the packing joins them with luma, and the edges are filled from the packed
    // tile.
    if (bytes_ == 2) {
      Downshift(y_, y8_, kHeight);
      Downshift(uv_, uv8_, kHeight / 2);
    }
    Chroma();
    const void* const planes[] = {y8_.data(), u_.data(), v_.data()};
    image_plane_pack(&plane_, planes, 3, &tile_, Tile(), nullptr, nullptr);
    Edges();
    const image_plane_desc_t in_desc = Tight(kWidth, kHeight, bytes_),
                             out_desc = Tight(2 * kWidth, 2 * kHeight, bytes_);
    // Luma is enlarged at the frame's own depth: a 10-bit frame is read from y_, and its 8-bit
    // copy serves only the packing.
    const Layout in = {{(bytes_ == 1 ? y8_ : y_).data()}, 1, Bits(), 1}, out = {{out_y_.data()}, 1, Bits(), 1};
    image_plane_upscale_bilinear(&in_desc, &in, &out_desc, &out, nullptr, nullptr);
  }

 private:
  static constexpr size_t kArea = kWidth * kHeight;

  static image_plane_desc_t Tight(uint32_t width, uint32_t height, uint32_t bpp) {
    return Desc(width, height, bpp, width * bpp);
  }
  static void Downshift(const test::Buffer& in, const test::Buffer& out, uint32_t rows) {
    const image_plane_desc_t in_desc = Tight(kWidth, rows, 2), out_desc = Tight(kWidth, rows, 1);
    image_plane_downshift(&in_desc, in.data(), &out_desc, out.data(), 0, false, nullptr);
  }
  uint32_t Bits() const { return bytes_ == 1 ? 8 : 10; }
  // The tile starts 10 rows down and 30 bytes in. With a stride of 3 x 1940 = 5820 bytes that is
  // byte 58,230 of the tensor.
  uint8_t* Tile() const { return tensor_.data() + 10 * tile_.stride + 30; }

  const uint32_t bytes_;
  // tile_ must stay declared before tensor_, whose size is computed from its stride, since members
  // are initialised in the order of their declaration.
  const image_plane_desc_t plane_ = Tight(kWidth, kHeight, 1), tile_ = Desc(3 * kWidth, kHeight, 1, 3 * (kWidth + 20));
  // The sizes suit the 10-bit case, and the 8-bit one uses part of them. Enlarged luma, for
  // example, has four times the pixels at 2 bytes each, so out_y_ takes 8 areas.
  const test::Buffer y_{2 * kArea}, uv_{kArea}, y8_{kArea}, uv8_{kArea / 2}, u_{kArea}, v_{kArea};
  const test::Buffer tensor_{tile_.stride * (kHeight + 20)}, out_y_{8 * kArea}, out_uv_{4 * kArea};
};

}  // namespace

int main() {
  const std::pair<const char*, Scaling> upscales[] = {{"upscale luma x2", {2, 1}},
                                                      {"upscale luma x3", {3, 1}},
                                                      {"upscale luma x3/2", {3, 2}},
                                                      {"upscale luma x2, 10 bit", {2, 1, 2}},
                                                      {"upscale luma x3, 10 bit", {3, 1, 2}},
                                                      {"upscale chroma x2", {2, 1, 1, 2}},
                                                      {"upscale chroma x2 to planar", {2, 1, 1, 2, 1, 2}},
                                                      {"upscale chroma x3", {3, 1, 1, 2}},
                                                      {"upscale chroma x3/2", {3, 2, 1, 2}}};
  for (const auto& [name, s] : upscales) {
    // The size passed is that of the output, worked out from left to right in whole numbers:
    // chroma x3/2 gives 1920 / 2 * 3 / 2 = 1440 by 810. Planar output counts its planes as more
    // rows, so 1080 becomes 2160.
    bench::ReportTwin(UpscaleTwin(name, s), kWidth / s.components * s.num / s.denom,
                      kHeight / s.components * s.num / s.denom * s.out_planes);
  }
  const Frame frame(1), deep_frame(2);
  // The interleaved result and the two planar ones have 2 x 1920 x 1080 bytes each, so the
  // yardstick is two such copies.
  bench::Report("upscale chroma x2 to both", bench::BestMs([&] { frame.Chroma(); }),
                {{"memcpy", 2 * bench::MemcpyMs(2 * kWidth * kHeight)}});
  for (const KernelTwin& twin : {PackTwin("pack 3 planes", 3, 1), PackTwin("pack 3 planes, 16 bit", 3, 2),
                                 DownshiftTwin("downshift 16 to 8", 2, 1)}) {
    bench::ReportTwin(twin);
  }
  for (const KernelTwin& twin : {PackTwin("pack 8 planes, 270 rows", 8, 1), PackTwin("pack 16 planes, 270 rows", 16, 1),
                                 PackTwin("pack 32 planes, 270 rows", 32, 1)}) {
    // A quarter of the height keeps the work bounded as the number of planes grows.
    bench::ReportTwin(twin, kWidth, kHeight / 4);
  }
  bench::Report("edge fill, 10 pixels round a tensor", bench::BestMs([&] { frame.Edges(); }),
                {{"memcpy", bench::MemcpyMs(3 * kWidth * kHeight)}});
  // These two lines stand without a yardstick: they are the sum of several kernels with different
  // amounts of data.
  bench::Report("all kernels of a frame to 3840 x 2160", bench::BestMs([&] { frame.All(); }));
  bench::Report("all kernels of a frame to 3840 x 2160, 10 bit", bench::BestMs([&] { deep_frame.All(); }));
}
