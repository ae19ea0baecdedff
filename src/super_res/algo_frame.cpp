// One frame of the algorithm part. The steps run one after the other, each on the workers:
//
//   input chroma --bilinear--+--------------------------------------------------------------> output chroma
//                            +--> U, V at the input's size --+
//   input luma --+-------------------------------------------+--> tensor --> network --+
//                +--bilinear-----------------------------------------------------------(+)--> output luma
//
// The network sees 8 bits: a 10-bit input is shifted down for it, and only for it.
#include <algorithm>
#include <iterator>

#include "mosk.h"
#include "super_res/algo.h"
#include "super_res/limits.h"
#include "super_res/scale.h"
#include "zox/image_plane.h"
#include "zox/mem.h"
#include "zox/os/log.h"

namespace {

using Context = super_res_algo_ctx_t;
using Layout = image_plane_upscale_pix_layout_t;

// The plane indices of the two-plane formats. ClearOutsideActiveRegion also calculates with them,
// so their values matter beyond the lookup.
constexpr uint32_t kLuma = 0;
constexpr uint32_t kChroma = 1;
constexpr uint32_t kNetworkEdge = 10;  // pixels; as far as a network looks
// The one quality setting for which post-processing is asked to smooth; see run_post_proc.
constexpr uint32_t kSmoothQuality = 3;

// The most threads that a step takes.
constexpr uint32_t kEdgeThreads = 2;
constexpr uint32_t kDownshiftThreads = 3;
constexpr uint32_t kPackThreads = 2;
constexpr uint32_t kUpscaleThreads = 6;
constexpr uint32_t kPostProcThreads = 6;
// No real limit: the minimum in Threads then gives the size of the group.
constexpr uint32_t kAllThreads = UINT32_MAX;

// With a group of four workers, a step that takes at most three gets 3, and one that takes at most
// six gets 4. Without workers the result is 0 threads, which PadPlane has to handle, as it also
// runs for use cases that keep the size.
image_plane_thread_info_t Threads(Context& ctx, uint32_t at_most) {
  return {&ctx.thread_group, std::min(ctx.thread_group.num_threads, at_most)};
}

// Points into the image's own descriptor, so the result is valid only as long as the image is.
const image_plane_desc_t* Plane(const image_t& image, uint32_t index) { return &image.fmt_desc.planes[index]; }

// Compares one image of a frame with what was agreed at open: format and size first, then the
// alignment of the luma stride and address. Which limits apply, input or output, is up to the
// caller.
bool check_image_valid(const image_t& image, const super_res_frame_desc_t& expected, const super_res_limits_t& limits) {
  if (!IsImageOf(image.fmt_desc, expected)) {
    return ZOX_FAIL(false, "%s: Input parameters do not match parameters provided during open\n");
  }
  const uint32_t stride = Plane(image, kLuma)->stride;
  if (!super_res_limits_query_stride_compliant(&limits, stride)) {
    return ZOX_FAIL(false, "%s: Received unaligned image stride %lu\n", stride);
  }
  const uint8_t* luma = image_get_plane_ptr(&image, kLuma);
  // The message is logged only if the address fails, because the right side of the || is then
  // evaluated; it gives false.
  return super_res_limits_query_addr_compliant(&limits, reinterpret_cast<uintptr_t>(luma)) ||
         ZOX_FAIL(false, "%s: Received unaligned image ptr %p\n", luma);
}

// Fills the last `right` columns and `bottom` rows of a plane from those before them.
int32_t PadPlane(Context& ctx, image_t& image, uint32_t index, uint32_t right, uint32_t bottom) {
  // A copy, shrunk to the part that holds valid pixels; the image's own descriptor stays as it is
  // and serves as the outer plane. Inner and outer start at the same pixel, so the plane is
  // extended in place and the valid part does not move.
  image_plane_desc_t inner = *Plane(image, index);
  inner.width -= right;
  inner.height -= bottom;
  uint8_t* pixels = image_get_plane_ptr(&image, index);
  // One unit is one element of the plane. In the chroma plane that is a pair, so U and V are
  // repeated together and do not get mixed.
  const image_plane_edge_config_t edge = {.bottom = bottom, .right = right, .unit_elems = 1};
  const image_plane_edge_origin_t origin = {0, 0};
  const image_plane_thread_info_t threads = Threads(ctx, kEdgeThreads);
  // A use case that keeps the size has no workers.
  return image_plane_edge_apply_safe(&inner, pixels, Plane(image, index), pixels, &edge, &origin, 0,
                                     threads.num_threads != 0 ? &threads : nullptr);
}

// ---- Bilinear ----

int32_t GetLayout(const char* reporter, const image_t& image, uint32_t index, Layout& layout) {
  // The width of the samples comes from the image's format; 0 means that the format is unknown,
  // and no layout is made.
  const uint32_t bitwidth = get_bitwidth_from_image_fmt(image.fmt_desc.fmt);
  if (bitwidth == 0) return ZOX_FAIL_AS(reporter, ZOX_FAILED, "%s: Unsupported image fmt: %ld\n", image.fmt_desc.fmt);
  // The samples of an image's plane stay interleaved, so there is one pointer, with two components
  // a pixel for chroma and one for luma.
  layout = {.planes = {image_get_plane_ptr(&image, index)},
            .num_planes = 1,
            .bitwidth = bitwidth,
            .components_per_pix = index == kChroma ? 2u : 1u};
  return ZOX_OK;
}

int32_t get_upscale_pix_layout_from_image_luma(const image_t& image, Layout& layout) {
  return GetLayout(__func__, image, kLuma, layout);
}

int32_t get_upscale_pix_layout_from_image_chroma(const image_t& image, Layout& layout) {
  return GetLayout(__func__, image, kChroma, layout);
}

// Gives the plain ZOX_FAILED instead of the status of the layout, and logs under the name of the
// step that asked.
int32_t FailLayout(const char* reporter, const char* side, const char* plane) {
  return ZOX_FAIL_AS(reporter, ZOX_FAILED, "%s: Failed to get %s upscale pix layout for %s\n", side, plane);
}

// Whichever of the two comes first in the source's pairs, U lands in the first of the planes.
Layout Uv444Layout(const Context& ctx, const image_t& source) {
  // Used as an index. In NV21 the pairs start with V, so the first component goes to plane 1 and
  // the second to plane 0; in NV12 they go to 0 and 1. Packing can then take U, V in a fixed
  // order.
  const bool v_first = source.fmt_desc.fmt == IMAGE_FMT_NV21;
  return {.planes = {ctx.uv444_planes[v_first], ctx.uv444_planes[!v_first]},
          .num_planes = 2,
          .bitwidth = 8,
          .components_per_pix = 2};
}

// Two separate upscales, because the targets differ in depth: the output's chroma is made from the
// 10-bit input, the network's U and V from the 8-bit copy. downshift_in must have filled that copy
// before.
int32_t scale_uv420_in_10b(Context& ctx, const image_t& in, image_t& out) {
  ZOX_TRACE("%s: \n");
  const image_plane_thread_info_t threads = Threads(ctx, kAllThreads);
  Layout from, to;
  if (get_upscale_pix_layout_from_image_chroma(in, from)) return FailLayout(__func__, "input", "10b Chroma");
  if (get_upscale_pix_layout_from_image_chroma(out, to)) return FailLayout(__func__, "output", "10b Chroma");
  if (const int32_t status = image_plane_upscale_bilinear(Plane(in, kChroma), &from, Plane(out, kChroma), &to,
                                                          &ctx.upscale_scratch, &threads)) {
    return ZOX_FAIL(status, "%s: Failed to run UV upscale for 10b\n");
  }

  const image_t& in_8b = ctx.input_downshifted;
  if (get_upscale_pix_layout_from_image_chroma(in_8b, from)) return FailLayout(__func__, "input", "8b Chroma");
  to = Uv444Layout(ctx, in_8b);
  // Brings the chroma to the size of the luma. An input of 1920x1080 has 960x540 pairs, which
  // become two planes of 1920x1080 samples. Both upscales use the same scratch, so this one has to
  // wait for the first.
  if (const int32_t status = image_plane_upscale_bilinear(Plane(in_8b, kChroma), &from, &ctx.uv444_plane_desc, &to,
                                                          &ctx.upscale_scratch, &threads)) {
    return ZOX_FAIL(status, "%s: Failed to run UV upscale for 8b\n");
  }
  return ZOX_OK;
}

// At 8 bits the output and the network can share one source, so a single dual call writes both:
// interleaved pairs at the output's size, and separate U and V at the input's.
int32_t scale_uv420_in_8b(Context& ctx, const image_t& in, image_t& out) {
  ZOX_TRACE("%s\n");
  Layout from, to;
  if (get_upscale_pix_layout_from_image_chroma(in, from)) return FailLayout(__func__, "input", "Chroma");
  if (get_upscale_pix_layout_from_image_chroma(out, to)) return FailLayout(__func__, "output dual", "Chroma");
  const Layout uv444 = Uv444Layout(ctx, in);
  const image_plane_thread_info_t threads = Threads(ctx, kUpscaleThreads);
  return image_plane_upscale_bilinear_dual(Plane(in, kChroma), &from, &ctx.uv444_plane_desc, &uv444,
                                           Plane(out, kChroma), &to, &ctx.upscale_scratch, &threads);
}

// Takes the frame's own luma, not the downshifted copy, so a 10-bit output keeps its depth. The
// result goes to the image in between, for run_post_proc to add the residual.
int32_t scale_y_in(Context& ctx, const image_t& in, image_t& bilinear) {
  ZOX_TRACE("%s\n");
  Layout from, to;
  if (get_upscale_pix_layout_from_image_luma(in, from)) return FailLayout(__func__, "input", "Luma");
  if (get_upscale_pix_layout_from_image_luma(bilinear, to)) return FailLayout(__func__, "output", "Luma");
  const image_plane_thread_info_t threads = Threads(ctx, kUpscaleThreads);
  return image_plane_upscale_bilinear(Plane(in, kLuma), &from, Plane(bilinear, kLuma), &to, &ctx.upscale_scratch,
                                      &threads);
}

// ---- The network ----

// Packing takes one descriptor for its three planes.
int32_t set_uv444_planar_stride(Context& ctx, uint32_t luma_stride) {
  // The rows of U and V are spaced like the luma's, and a stride above the one they were carved
  // for would run past their end. With 1080 rows, a stride of 2048 uses 1080 * 2048 bytes of the
  // 1080 * 2432 in each plane.
  if (luma_stride > ctx.uv444_max_stride) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Input stride %lu exceeded maximum allowed %lu\n", luma_stride,
                    ctx.uv444_max_stride);
  }
  // Has to happen before the chroma is scaled: the upscale writes U and V with this stride, and
  // packing reads them with it.
  ctx.uv444_plane_desc.stride = luma_stride;
  return ZOX_OK;
}

// A plane whose elements are single samples, also where they came in pairs.
image_plane_desc_t Samples(const image_t& image, uint32_t index) {
  image_plane_desc_t plane = *Plane(image, index);
  // 960 pairs become 1920 samples of half the size, so the row keeps its length in bytes. The
  // downshift can then treat both planes alike, one sample at a time.
  if (index == kChroma) {
    plane.width *= 2;
    plane.bpp_num /= 2;
  }
  return plane;
}

int32_t downshift_in(Context& ctx, const image_t& in) {
  ZOX_TRACE("%s: Downshifting input\n");
  const image_plane_thread_info_t threads = Threads(ctx, kDownshiftThreads);
  // Both planes are needed: the luma is packed into the tensor as it is, the chroma is first
  // scaled up by scale_uv420_in_10b.
  for (const uint32_t index : {kLuma, kChroma}) {
    const image_plane_desc_t from = Samples(in, index);
    const image_plane_desc_t to = Samples(ctx.input_downshifted, index);
    // P010 holds its ten bits at the upper end of each 16-bit word, which is why the samples are
    // not marked as aligned to the low bit.
    if (const int32_t status = image_plane_downshift(&from, image_get_plane_ptr(&in, index), &to,
                                                     image_get_plane_ptr(&ctx.input_downshifted, index), /*shift=*/0,
                                                     /*lsb_aligned=*/0, &threads)) {
      return ZOX_FAIL(status, "%s: Failed to downshift input %s\n", index == kLuma ? "luma" : "chroma");
    }
  }
  return ZOX_OK;
}

image_plane_desc_t PlaneOf(const image_tensor_tile_t& tile) {
  image_plane_desc_t plane = {};
  image_tensor_tile_get_plane_desc(&tile, &plane);
  return plane;
}

// Interleaves the three planes into the tile of the input tensor. `in_8b` supplies the luma only;
// U and V come from the planes that the chroma step has just written, at the same stride.
int32_t pack_into_nn_tensor(Context& ctx, const image_t& in_8b) {
  ZOX_TRACE("%s\n");
  if (get_bitwidth_from_image_fmt(in_8b.fmt_desc.fmt) == 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid input fmt: %d\n", in_8b.fmt_desc.fmt);
  }
  // The order Y, U, V is fixed here for both chroma orders, as Uv444Layout has already sorted them
  // out.
  const void* planes[] = {image_get_plane_ptr(&in_8b, kLuma), ctx.uv444_planes[0], ctx.uv444_planes[1]};
  const image_plane_desc_t tile = PlaneOf(ctx.nn_in_tile);
  const image_plane_thread_info_t threads = Threads(ctx, kPackThreads);
  return image_plane_pack(&ctx.uv444_plane_desc, planes, std::size(planes), &tile,
                          image_tensor_tile_get_plane_ptr(&ctx.nn_in_tile, 0), /*scratch=*/nullptr, &threads);
}

// Repeats the picture's edge into the tensor around it, as far as there is room.
int32_t apply_nn_edge(Context& ctx) {
  ZOX_TRACE("%s\n");
  super_res_nn_tensor_configs_t configs;
  if (const int32_t status = super_res_nn_get_tensor_configs(&ctx.nn, &configs)) {
    ZOX_LOG(ZOX_LOG_ALWAYS, "%s: Failed to get tensor config\n", __func__);
    return status;
  }
  // The elements of a pixel lie side by side in the tensor's rows, so horizontal distances count
  // depth times. With a depth of 3, the ten pixels at the left are 30 elements, while the ten rows
  // at the top remain 10.
  const uint32_t depth = configs.in.desc.depth;
  const image_plane_desc_t inner = PlaneOf(ctx.nn_in_tile);
  image_plane_desc_t outer = {};
  image_tensor_desc_get_plane_desc(&ctx.nn_in_tensor.desc, &outer);
  const image_plane_edge_config_t edge = {.top = kNetworkEdge,
                                          .bottom = kNetworkEdge,
                                          .left = kNetworkEdge * depth,
                                          .right = kNetworkEdge * depth,
                                          .unit_elems = depth};
  // Where the tile starts within the tensor, in elements across and in rows down. It has to agree
  // with the pointer to the tile passed below.
  const image_plane_edge_origin_t origin = {configs.in.tile.x * depth, configs.in.tile.y};
  const image_plane_thread_info_t threads = Threads(ctx, kEdgeThreads);
  // Source and target lie in the same tensor: the tile is read, and the room around it is written.
  // This must come after packing and before the network runs, for each frame, since the edge
  // repeats this frame's outermost pixels.
  return image_plane_edge_apply_safe(&inner, image_tensor_tile_get_plane_ptr(&ctx.nn_in_tile, 0), &outer,
                                     image_tensor_get_plane_ptr(&ctx.nn_in_tensor, 0), &edge, &origin, 0, &threads);
}

// `quant` takes the scale and offset of the output tensor, which run_post_proc needs to turn the
// stored numbers back into a residual.
int32_t nn_process(Context& ctx, super_res_nn_quant_params_t& quant) {
  ZOX_TRACE("%s\n");
  return super_res_nn_process(&ctx.nn, &ctx.nn_in_tensor, &ctx.nn_out_tensor, &quant);
}

// ---- The output ----

int32_t run_post_proc(Context& ctx, const super_res_nn_quant_params_t& quant, image_t& out) {
  ZOX_TRACE("%s\n");
  // Controls and quality are read from the context for each frame, so a change needs no new open.
  // The bit width is that of the output, which open made sure is the input's as well.
  const super_res_post_proc_params_t params = {
      .quant_scale = quant.scale,
      .quant_offset = quant.offset,
      .ctrls = ctx.post_proc_ctrls,
      .smooth = ctx.nn.ctrls.quality == kSmoothQuality,
      .bitwidth = static_cast<uint32_t>(get_bitwidth_from_image_fmt(out.fmt_desc.fmt))};
  const image_plane_desc_t residual = PlaneOf(ctx.nn_out_tile);
  const image_plane_thread_info_t threads = Threads(ctx, kPostProcThreads);
  // Joins the network's residual with the enlarged luma and writes the output's luma plane. Both
  // sources must be complete by now.
  return super_res_post_proc(&residual, image_tensor_tile_get_plane_ptr(&ctx.nn_out_tile, 0),
                             Plane(ctx.y_up_bilinear, kLuma), image_get_plane_ptr(&ctx.y_up_bilinear, kLuma),
                             Plane(out, kLuma), image_get_plane_ptr(&out, kLuma), &params, &ctx.post_proc_scratch,
                             &threads);
}

// The padding of the input was scaled along with the picture; this sets its share of the output to
// zero in both planes. It is called only for use cases that scale.
int32_t ClearOutsideActiveRegion(const super_res_algo_open_params_t& params, image_t& out) {
  super_res_scale_t scale;
  if (get_scale_factor(params.out.width, params.out.height, params.in.width, params.in.height, &scale))
    return ZOX_FAILED;
  // In bytes, and the same for both planes: chroma has half as many columns, but two samples in
  // each. With a factor of 2 and an active width of 800, 1600 bytes are kept in NV12 and 3200 in
  // P010.
  const uint32_t kept_bytes =
      get_out_dim(params.active.width, &scale) * get_bytes_per_comp_from_image_fmt(params.out.fmt);
  for (const uint32_t index : {kLuma, kChroma}) {
    const image_plane_desc_t& plane = *Plane(out, index);
    const uint32_t row_bytes = image_plane_desc_get_byte_width(&plane);
    // Chroma has half the rows, hence the division by index + 1. With a factor of 2 and an active
    // height of 450, 900 luma rows and 450 chroma rows are kept.
    const uint32_t kept_rows = get_out_dim(params.active.height, &scale) / (index + 1);
    uint8_t* pixels = image_get_plane_ptr(&out, index);
    // First the columns to the right, over the full height, then the rows below, over the full
    // width. The corner is cleared twice, and a region as large as the input leaves both
    // rectangles empty.
    zox_opt_memset_rect(pixels + kept_bytes, row_bytes - kept_bytes, plane.height, plane.stride, 0);
    zox_opt_memset_rect(pixels + size_t{kept_rows} * plane.stride, row_bytes, plane.height - kept_rows, plane.stride,
                        0);
  }
  return ZOX_OK;
}

// The chroma comes first, since it yields both the output's chroma and the U and V that packing
// needs. The luma of the output is written last, by post-processing.
int32_t super_res_algo_process_main(Context& ctx, const image_t& in, image_t& out) {
  const bool ten_bits = get_bitwidth_from_image_fmt(in.fmt_desc.fmt) == 10;
  // What the network sees. The copy's descriptor exists since open, so its stride can be read
  // before the pixels are filled in.
  const image_t& in_8b = ten_bits ? ctx.input_downshifted : in;
  if (const int32_t status = set_uv444_planar_stride(ctx, Plane(in_8b, kLuma)->stride)) return status;
  if (const int32_t status = ten_bits ? downshift_in(ctx, in) : ZOX_OK) {
    return ZOX_FAIL(status, "%s: Failed to downshift input\n");
  }
  if (const int32_t status = ten_bits ? scale_uv420_in_10b(ctx, in, out) : scale_uv420_in_8b(ctx, in, out)) {
    return ZOX_FAIL(status, "%s: Failed to run UV scale\n");
  }

  super_res_nn_quant_params_t quant = {};
  // Packing, edge and network each work on what the step before left in the input tensor, so their
  // order is fixed.
  if (const int32_t status = pack_into_nn_tensor(ctx, in_8b)) {
    return ZOX_FAIL(status, "%s: Failed to pack into NN tensor\n");
  }
  if (const int32_t status = apply_nn_edge(ctx)) return ZOX_FAIL(status, "%s: Failed to apply NN edge\n");
  if (const int32_t status = nn_process(ctx, quant)) return ZOX_FAIL(status, "%s: Failed to run NN process\n");

  // Depends on nothing from the network and has to be done just before post-processing reads it.
  if (const int32_t status = scale_y_in(ctx, in, ctx.y_up_bilinear)) {
    return ZOX_FAIL(status, "%s: Failed to run Y scale\n");
  }
  if (const int32_t status = run_post_proc(ctx, quant, out)) {
    return ZOX_FAIL(status, "%s: Failed to run depth to space operation\n");
  }
  return ctx.open_params.active_en ? ClearOutsideActiveRegion(ctx.open_params, out) : ZOX_OK;
}

// `reporter` and `start_cycles` come from the public method, so the log line bears its name and
// includes the time for checks and padding.
int32_t ScaleOrCopy(const char* reporter, uint64_t start_cycles, Context& ctx, const image_t& in, image_t& out) {
  // For equal sizes the planes are copied as they are. The formats match too, as open refuses any
  // other pair.
  const int32_t status = ctx.open_params.Scales() ? super_res_algo_process_main(ctx, in, out)
                                                  : image_planes_copy_to_all(&in.plane_intf, &out.plane_intf);
  ZOX_LOG(ZOX_LOG_LOW, "%s: cycles: %llu\n", reporter, mosk_get_core_pcycles() - start_cycles);
  return status;
}

}  // namespace

int32_t super_res_algo_check_process_params(const Context* ctx, const image_t* in, const image_t* out) {
  // The pointers are dereferenced right below, so this check has to stay in front.
  if (const int32_t status = zod::super_res::CheckState(__func__, "process", SUPER_RES_OPEN, ctx, in, out))
    return status;
  if (!check_image_valid(*in, ctx->open_params.in, ctx->in_limits)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Received invalid input image\n");
  }
  if (!check_image_valid(*out, ctx->open_params.out, ctx->out_limits)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Received invalid output image\n");
  }
  return ZOX_OK;
}

// Writes into the caller's input, which is why that image is not const. The context is used
// without a check of its state, so a caller has to make sure that the session is open, as
// super_res_algo_pad_and_process does.
int32_t super_res_algo_pad_input_image(Context* ctx, image_t* in) {
  const super_res_algo_open_params_t& params = ctx->open_params;
  if (!params.active_en) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid padding parameters provided\n");
  // Open has refused an active region larger than the input, so these differences cannot wrap. An
  // input of 1920x1080 with 1900x1070 active gives 20 columns and 10 rows for luma, and 10 pairs
  // and 5 rows for chroma.
  const uint32_t right = params.in.width - params.active.width;
  const uint32_t bottom = params.in.height - params.active.height;
  if (const int32_t status = PadPlane(*ctx, *in, kLuma, right, bottom)) {
    return ZOX_FAIL(status, "%s: Failed to pad input luma plane\n");
  }
  if (const int32_t status = PadPlane(*ctx, *in, kChroma, right / 2, bottom / 2)) {
    return ZOX_FAIL(status, "%s: Failed to pad input chroma plane\n");
  }
  return ZOX_OK;
}

// Does not pad: with an active region, the pixels outside it go to the network as the caller left
// them.
int32_t super_res_algo_process(Context* ctx, uint32_t, const image_t* in, image_t* out) {
  const uint64_t start = mosk_get_core_pcycles();
  if (const int32_t status = super_res_algo_check_process_params(ctx, in, out)) return status;
  return ScaleOrCopy(__func__, start, *ctx, *in, *out);
}

int32_t super_res_algo_pad_and_process(Context* ctx, uint32_t, image_t* in, image_t* out) {
  const uint64_t start = mosk_get_core_pcycles();
  // The check comes before the padding, which writes to the image by the sizes given at open; an
  // image of another size must not get that far.
  if (const int32_t status = super_res_algo_check_process_params(ctx, in, out)) return status;
  if (const int32_t status = super_res_algo_pad_input_image(ctx, in)) return status;
  return ScaleOrCopy(__func__, start, *ctx, *in, *out);
}
