// The algorithm part's life cycle, limits and controls, and how it lays out its scratch.
#include <algorithm>

#include "mosk.h"
#include "sebu.h"
#include "super_res/algo.h"
#include "super_res/limits.h"
#include "super_res/scale.h"
#include "super_res/scratch_mgr.h"
#include "super_res/thread_groups.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

using sebu::kVectorBytes;
using zod::super_res::CheckAlive;
using zod::super_res::CheckState;
using zod::super_res::IsAlive;

namespace {

// Bytes of stack for one worker. Both the scratch size query and init_algo_thread_group multiply
// it by the number of vector contexts, so four contexts take 4 * 65536 = 262144 bytes. Keep both
// on this constant, or the size asked for and the size carved drift apart.
constexpr uint32_t kWorkerStackSize = 65536;

// Made on entry; Done() traces the cycles since then.
class CycleTrace {
 public:
  // Gives ZOX_OK, so that a method can end its success path with one return statement. The failure
  // paths return without it and leave no trace line.
  int32_t Done(const char* reporter) const {
    ZOX_LOG(ZOX_LOG_LOW, "%s cycles: %llu\n", reporter, mosk_get_core_pcycles() - start_);
    return ZOX_OK;
  }

 private:
  // Read by the member initializer when the object is constructed, which is why a trace is
  // declared as the first statement of a method: work done before it is not counted.
  const uint64_t start_ = mosk_get_core_pcycles();
};

// The liveness test comes first, so a context that is not alive supports no format. GetLimits
// relies on this before it touches ctx->nn.
bool IsSupported(const super_res_algo_ctx_t* ctx, image_fmt_t fmt) {
  return IsAlive(ctx) && (fmt == IMAGE_FMT_NV12 || fmt == IMAGE_FMT_NV21 || fmt == IMAGE_FMT_P010);
}

// Shared by the input and the output side, which differ just in the network query passed as
// `get_nn_limits`. `fmt` decides whether there are limits at all, but it does not reach the
// network query, so the three supported formats get the same numbers.
void GetLimits(const super_res_algo_ctx_t* ctx, image_fmt_t fmt, decltype(super_res_nn_get_in_limits) get_nn_limits,
               super_res_limits_t* limits) {
  if (limits == nullptr || !IsSupported(ctx, fmt)) return super_res_limits_nullify(limits);
  get_nn_limits(&ctx->nn, limits);
  // The network may ask for less alignment than the vector kernels of the other steps need, so
  // both alignments are raised to at least one vector. The frame checks and the scratch size
  // inherit this lower bound.
  limits->addr_alignment = std::max(limits->addr_alignment, kVectorBytes);
  limits->stride_alignment = std::max(limits->stride_alignment, kVectorBytes);
}

// Decides whether the bilinear kernels can take this pair of sizes. It is asked for use cases that
// scale, after the sizes have passed the limits.
bool query_in_out_res_upscale_supported(const super_res_frame_desc_t& in, const super_res_frame_desc_t& out) {
  if (in.width == 0 || in.height == 0) return false;  // within the limits, but the kernels would refuse every frame
  super_res_scale_t scale;
  if (get_scale_factor(out.width, out.height, in.width, in.height, &scale) != ZOX_OK) return false;
  // Both input dimensions have to be whole multiples of the factor's granule; a remainder in
  // either one refuses the use case.
  if (in.width % scale.Granule() != 0 || in.height % scale.Granule() != 0) return false;
  // A denominator other than 1 means a fractional factor such as 3/2. An 8-bit input may still use
  // it, while a 10-bit input may not. ZOX_FAIL logs and hands back its first argument, here false.
  if (get_bitwidth_from_image_fmt(in.fmt) == 10 && scale.den != 1) {
    return ZOX_FAIL(false, "%s: Bitwidth 10 is not supported for non-integer scale factors\n");
  }
  return image_plane_upscale_bilinear_query_in_out_res_supported(in.width, in.height, out.width, out.height);
}

// The network is told the sizes alone. It needs no format, because its input is packed from 8-bit
// planes whatever the frame holds.
super_res_nn_open_params_t NnParams(const super_res_algo_open_params_t& params) {
  return {params.in.width, params.in.height, params.out.width, params.out.height};
}

// Builds the public controls from the two stages' own. The initializer is positional, so its order
// must follow the fields of super_res_ctrls_t; super_res_algo_set_ctrls does the split the other
// way.
super_res_ctrls_t Joined(const super_res_nn_ctrls_t& nn, const super_res_post_proc_ctrls_t& post_proc) {
  return {nn.quality, post_proc.residual_gain, post_proc.residual_clip_lower, post_proc.residual_clip_upper};
}

// ---- The pieces of the scratch. The kernels' are sized for the largest factor and the widest samples. ----

uint32_t UpscaleScratchSize(uint32_t in_width, uint32_t in_height, uint32_t num_threads) {
  // Factor 3/1 in both directions and two components are fixed here, so the size follows from the
  // input size and the thread count alone. One piece of this size serves luma and chroma, since
  // the upscales run one after the other and never share it at the same time.
  return image_plane_upscale_bilinear_get_scratch_size(in_width, in_height, 3, 1, 3, 1, /*components_per_pix=*/2,
                                                       num_threads);
}

uint32_t PostProcScratchSize(uint32_t out_width, uint32_t num_threads) {
  // As with the upscale scratch, the factor 3 and two bytes a sample are fixed, whatever the open
  // use case has. The size query and the carving call this same function, so for the same width
  // and thread count they agree.
  return super_res_post_proc_get_scratch_size(out_width, /*d2s=*/3, /*bpp=*/2, num_threads);
}

int32_t GetDownshiftedDesc(uint32_t width, uint32_t height, image_fmt_desc_t* desc) {
  // The copy is NV12 with each row padded to whole vectors. With vectors of 128 bytes, a width of
  // 1000 gives a stride of 1024. This stride also becomes that of the U and V planes when a 10-bit
  // frame is processed.
  return image_fmt_nv12_get_desc(width, height, zox::AlignUp(width, kVectorBytes), height, desc);
}

// Describes a luma plane without chroma, in the sample width of `fmt`: the upscaled chroma goes
// straight to the output and needs no place in between.
int32_t get_y_up_bilinear_fmt_desc(uint32_t width, uint32_t height, image_fmt_t fmt, image_fmt_desc_t* desc) {
  const int32_t bytes = get_bytes_per_comp_from_image_fmt(fmt);
  // Zero bytes a component marks a format that the lookup does not know. It has to be caught here,
  // since the choice below would take it for a two-byte format.
  if (bytes == 0)
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to get y_up_bilinear fmt descriptor, Invalid fmt: %ld\n", fmt);
  const auto get_desc = bytes == 1 ? image_fmt_nv12_y_get_desc : image_fmt_p010_y_get_desc;
  // The stride is aligned in bytes, not in pixels: a row of 1920 samples is 1920 bytes at 8 bits,
  // but 3840 at 10 bits, before it is rounded up.
  return get_desc(width, height, zox::AlignUp(width * bytes, kVectorBytes), height, desc);
}

// ---- Open: each step carves its piece, for the sizes of ctx.open_params ----

uint8_t* Carve(scratch_mgr_t& mgr, uint32_t size, uint32_t alignment = kVectorBytes) {
  // A failed allocation comes back as address 0 and so turns into a null pointer, which the
  // callers test for.
  return reinterpret_cast<uint8_t*>(scratch_mgr_alloc(&mgr, size, alignment));
}

// Carved for the open input size, which the limits keep within the worst case that the size query
// counts.
int32_t set_upscale_scratch(super_res_algo_ctx_t& ctx, scratch_mgr_t& mgr, uint32_t num_threads) {
  const uint32_t size = UpscaleScratchSize(ctx.open_params.in.width, ctx.open_params.in.height, num_threads);
  ctx.upscale_scratch = {Carve(mgr, size), size};
  if (ctx.upscale_scratch.ptr == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate scratch for upscale\n");
  return ZOX_OK;
}

int32_t init_algo_thread_group(super_res_algo_ctx_t& ctx, scratch_mgr_t& mgr, uint32_t num_threads) {
  const uint32_t size = num_threads * kWorkerStackSize;
  // Stacks have an alignment of their own in place of the vector's. They lie in the scratch, so
  // the scratch must stay in place until the workers are destroyed.
  void* stacks = Carve(mgr, size, ZOX_THREAD_STACK_ALIGN);
  if (stacks == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate stack for thread group\n");
  if (const int32_t status = super_res_thread_group_init(&ctx.thread_group, num_threads, 0, stacks, size)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize thread group, ret: %d\n", status);
  }
  return ZOX_OK;
}

// The messages spell the image's name in two ways.
int32_t CarveImage(const char* reporter, const char* field, const char* name, scratch_mgr_t& mgr,
                   const image_fmt_desc_t& desc, image_t& image) {
  // The size is that of all planes of the descriptor together, so one piece of scratch holds the
  // whole image.
  const uint32_t size = image_fmt_desc_get_total_plane_size(&desc);
  const uintptr_t address = scratch_mgr_alloc(&mgr, size, kVectorBytes);
  if (address == 0) return ZOX_FAIL_AS(reporter, ZOX_FAILED, "%s: Failed to allocate %s pointer\n", field);
  buf_desc_t buf;
  // The buffer is described by its plain address, with BUF_DESC_NO_FD in place of a file
  // descriptor.
  if (const int32_t status = buf_desc_init(&buf, BUF_DESC_NO_FD, address, size, 0, 0)) {
    return ZOX_FAIL_AS(reporter, status, "%s: Failed to initialize %s buf desc, ret: %d\n", name, status);
  }
  if (const int32_t status = image_init(&image, &desc, &buf)) {
    return ZOX_FAIL_AS(reporter, status, "%s: Failed to initialize %s image, ret: %d\n", name, status);
  }
  return ZOX_OK;
}

// Done for 8-bit inputs too, although their frames go to the network directly. The layout of the
// scratch thus has the same pieces for each format, as the size query counts them.
int32_t init_input_downshifed(super_res_algo_ctx_t& ctx, scratch_mgr_t& mgr) {
  image_fmt_desc_t desc;
  if (const int32_t status = GetDownshiftedDesc(ctx.open_params.in.width, ctx.open_params.in.height, &desc)) {
    ZOX_LOG(ZOX_LOG_ALWAYS, "%s: Failed to get input downshited format descriptor, ret: %d\n", __func__, status);
    return status;
  }
  return CarveImage(__func__, "input_downshifted", "input downshifted", mgr, desc, ctx.input_downshifted);
}

int32_t init_nn_tensor(scratch_mgr_t& mgr, const image_tensor_desc_t& desc, image_tensor_t& tensor) {
  // The tensor's own recommendation is used rather than its bare content size, because the plane
  // is aligned inside the buffer and the start carved here may be at any byte.
  const uint32_t size = image_tensor_desc_get_recommended_buf_size(&desc);
  const image_tensor_buf_t buf = {Carve(mgr, size, 1), size};  // the tensor aligns its plane itself
  if (buf.ptr == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate tensor pointer\n");
  return image_tensor_init(&tensor, &desc, &buf);
}

// The tile is the part of the tensor that holds the picture; what lies around it is room for the
// edge. It refers to the tensor, so the tensor must be initialized first.
int32_t init_nn_tensor_and_tile(scratch_mgr_t& mgr, const super_res_nn_tensor_config_t& config, image_tensor_t& tensor,
                                image_tensor_tile_t& tile) {
  if (const int32_t status = init_nn_tensor(mgr, config.desc, tensor)) {
    return ZOX_FAIL(status, "%s: Failed to allocate tensor\n");
  }
  if (image_tensor_tile_create(&tile, &tensor, &config.tile) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate tensor tile\n");
  }
  return ZOX_OK;
}

// The network is opened before its tensor configurations are asked for, since they belong to the
// sizes it was opened with. If a later step fails, ctx.nn.state tells super_res_algo_close_main
// that the network has to be closed again.
int32_t OpenNetwork(super_res_algo_ctx_t& ctx, scratch_mgr_t& mgr) {
  const super_res_nn_open_params_t params = NnParams(ctx.open_params);
  super_res_nn_tensor_configs_t configs;
  if (const int32_t status = super_res_nn_open(&ctx.nn, &params)) return status;
  if (const int32_t status = super_res_nn_get_tensor_configs(&ctx.nn, &configs)) return status;
  if (const int32_t status = init_nn_tensor_and_tile(mgr, configs.in, ctx.nn_in_tensor, ctx.nn_in_tile)) return status;
  return init_nn_tensor_and_tile(mgr, configs.out, ctx.nn_out_tensor, ctx.nn_out_tile);
}

int32_t init_uv444_planar(super_res_algo_ctx_t& ctx, scratch_mgr_t& mgr) {
  const super_res_frame_desc_t& in = ctx.open_params.in;
  // The stride of a frame's luma is not known at open, so the planes are carved for the largest
  // one allowed. Each frame then replaces the stride in this descriptor by its own. For 1080 rows,
  // a plane takes 1080 * 2432 = 2626560 bytes.
  ctx.uv444_plane_desc = {in.width, in.height, 1, 1, kSuperResMaxInStride, in.height};
  ctx.uv444_max_stride = kSuperResMaxInStride;
  for (const int i : {0, 1}) {
    ctx.uv444_planes[i] = Carve(mgr, in.height * kSuperResMaxInStride);
    if (ctx.uv444_planes[i] == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate UV pointer %d\n", i);
  }
  return ZOX_OK;
}

// Holds the enlarged luma until post-processing adds the network's residual. It has the size and
// the sample width of the output, so a 10-bit use case keeps its full depth here.
int32_t init_y_up_bilinear(super_res_algo_ctx_t& ctx, scratch_mgr_t& mgr) {
  const super_res_frame_desc_t& out = ctx.open_params.out;
  image_fmt_desc_t desc;
  if (const int32_t status = get_y_up_bilinear_fmt_desc(out.width, out.height, out.fmt, &desc)) {
    ZOX_LOG(ZOX_LOG_ALWAYS, "%s: Failed to get y bilinear up format descriptor, ret: %d\n", __func__, status);
    return status;
  }
  return CarveImage(__func__, "y_up_bilinear", "y up bilinear", mgr, desc, ctx.y_up_bilinear);
}

int32_t set_post_proc_scratch(super_res_algo_ctx_t& ctx, scratch_mgr_t& mgr, uint32_t num_threads) {
  // Sized by the output width, not the input's as for the upscale scratch, because post-processing
  // works on rows of the enlarged picture.
  const uint32_t size = PostProcScratchSize(ctx.open_params.out.width, num_threads);
  ctx.post_proc_scratch = {Carve(mgr, size), size};
  if (ctx.post_proc_scratch.ptr == nullptr) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate scratch for post_proc\n");
  }
  return ZOX_OK;
}

// Checks the scratch, then lets each step carve its piece from it in turn. The steps read their
// sizes from ctx.open_params, which super_res_algo_open must have stored before.
int32_t super_res_algo_open_main(super_res_algo_ctx_t& ctx, const buf_desc_t* scratch) {
  // The number of vector contexts fixes the number of workers, and with it the size of the stacks
  // and of two kernels' scratch. Without any context there would be no worker to run a step.
  const uint32_t num_threads = sebu_contexts();
  if (num_threads == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to run using any available threads\n");
  ZOX_LOG(ZOX_LOG_LOW, "num_threads: %lu\n", num_threads);
  uint32_t size = 0;
  if (const int32_t status = super_res_algo_get_scratch_size(&ctx, &size)) {
    return ZOX_FAIL(status, "%s: Failed to get scratch size, ret: %d\n", status);
  }
  // The size compared is the worst case over the limits, not the need of this use case, so a
  // smaller scratch is refused even if the open sizes would fit into it.
  if (scratch == nullptr || scratch->size < size || scratch->addr == 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Received invalid scratch\n");
  }
  scratch_mgr_t mgr;
  if (const int32_t status = scratch_mgr_init(&mgr, scratch->addr, scratch->size)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize scratch manager, ret: %d\n", status);
  }

  // From here each step runs only if those before it succeeded, and the first failure is the one
  // returned. The order matches the list in super_res_algo_get_scratch_size; a step that carves
  // something new needs an entry there too.
  int32_t status = set_upscale_scratch(ctx, mgr, num_threads);
  if (status == ZOX_OK) status = init_algo_thread_group(ctx, mgr, num_threads);
  if (status == ZOX_OK) status = init_input_downshifed(ctx, mgr);
  if (status == ZOX_OK) status = OpenNetwork(ctx, mgr);
  if (status == ZOX_OK) status = init_uv444_planar(ctx, mgr);
  if (status == ZOX_OK) status = init_y_up_bilinear(ctx, mgr);
  if (status == ZOX_OK) status = set_post_proc_scratch(ctx, mgr, num_threads);
  // The manager is needed just while pieces are carved. The pointers kept in ctx refer to the
  // scratch itself and remain in use until close.
  scratch_mgr_destroy(&mgr);
  if (status != ZOX_OK) {
    super_res_algo_close_main(&ctx);  // undoes however many steps were done
    return status;
  }
  image_tensor_mem_fill(&ctx.nn_in_tensor, 0);  // frames write only the picture and its edge
  return ZOX_OK;
}

}  // namespace

int32_t super_res_algo_init(super_res_algo_ctx_t* ctx) {
  const CycleTrace trace;
  if (ctx == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args\n");
  // The network comes first: if it fails, the state is not set, and the context does not count as
  // initialized.
  if (const int32_t status = super_res_nn_init(&ctx->nn)) return status;
  // The controls start from the defaults here and not at open, so values set before an open, or
  // between two sessions, stay in force.
  super_res_post_proc_get_default_ctrls(&ctx->post_proc_ctrls);
  ctx->state = SUPER_RES_INITIALIZED;
  return trace.Done(__func__);
}

void super_res_algo_destroy(super_res_algo_ctx_t* ctx) {
  const CycleTrace trace;
  if (ctx != nullptr) {
    // The state is read anew for each step down. An open context is closed, which makes it
    // prepared, and the next test then unloads the networks. If closing fails, the state stays
    // open and the unloading is skipped, but the network stage is destroyed all the same.
    if (ctx->state == SUPER_RES_OPEN && super_res_algo_close(ctx) != ZOX_OK) {
      ZOX_ERROR("%s: Failed to close SuperRes session\n");
    }
    if (ctx->state == SUPER_RES_PREPARED && super_res_algo_unprepare(ctx) != ZOX_OK) {
      ZOX_ERROR("%s: Failed to unprepare SuperRes session\n");
    }
    super_res_nn_destroy(&ctx->nn);
  }
  trace.Done(__func__);
}

int32_t super_res_algo_prepare(super_res_algo_ctx_t* ctx) {
  const CycleTrace trace;
  if (const int32_t status = CheckState(__func__, "prepare", SUPER_RES_INITIALIZED, ctx)) return status;
  // The state moves on only after the modules are loaded, so after a failure the context is still
  // initialized and prepare can be called again.
  if (const int32_t status = super_res_nn_load_modules(&ctx->nn)) {
    return ZOX_FAIL(status, "%s: Failed to load nn modules\n");
  }
  ctx->state = SUPER_RES_PREPARED;
  return trace.Done(__func__);
}

int32_t super_res_algo_unprepare(super_res_algo_ctx_t* ctx) {
  const CycleTrace trace;
  // An open session is refused here: it must be closed before its networks can be unloaded.
  if (const int32_t status = CheckState(__func__, "unprepare", SUPER_RES_PREPARED, ctx)) return status;
  if (const int32_t status = super_res_nn_unload_modules(&ctx->nn)) {
    return ZOX_FAIL(status, "%s: Failed to unload nn modules\n");
  }
  ctx->state = SUPER_RES_INITIALIZED;
  return trace.Done(__func__);
}

uint32_t super_res_algo_query_in_fmt_supported(const super_res_algo_ctx_t* ctx, image_fmt_t fmt) {
  // Input and output support the same formats. That the two must also be equal is checked with the
  // open parameters.
  return IsSupported(ctx, fmt);
}

uint32_t super_res_algo_query_out_fmt_supported(const super_res_algo_ctx_t* ctx, image_fmt_t fmt) {
  return IsSupported(ctx, fmt);
}

void super_res_algo_get_in_limits(const super_res_algo_ctx_t* ctx, image_fmt_t fmt, super_res_limits_t* limits) {
  GetLimits(ctx, fmt, super_res_nn_get_in_limits, limits);
}

void super_res_algo_get_out_limits(const super_res_algo_ctx_t* ctx, image_fmt_t fmt, super_res_limits_t* limits) {
  GetLimits(ctx, fmt, super_res_nn_get_out_limits, limits);
}

void super_res_algo_get_worst_case_in_limits(const super_res_algo_ctx_t* ctx, super_res_limits_t* limits) {
  // NV12 stands for all supported formats, as the limits do not vary with the format.
  super_res_algo_get_in_limits(ctx, IMAGE_FMT_NV12, limits);
}

void super_res_algo_get_worst_case_out_limits(const super_res_algo_ctx_t* ctx, super_res_limits_t* limits) {
  super_res_algo_get_out_limits(ctx, IMAGE_FMT_NV12, limits);
}

int32_t super_res_algo_get_scratch_size(const super_res_algo_ctx_t* ctx, uint32_t* size) {
  // The worst case depends on the limits of a live network stage, so this works before prepare and
  // open but not before init.
  if (!IsAlive(ctx) || size == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args\n");
  const uint32_t num_threads = sebu_contexts();
  super_res_limits_t in, out;
  super_res_algo_get_worst_case_in_limits(ctx, &in);
  super_res_algo_get_worst_case_out_limits(ctx, &out);
  image_fmt_desc_t downshifted = {}, bilinear = {};
  GetDownshiftedDesc(in.max_width, in.max_height, &downshifted);
  // P010 is taken because its two bytes a sample make the largest image; an 8-bit output needs
  // half the row bytes.
  get_y_up_bilinear_fmt_desc(out.max_width, out.max_height, IMAGE_FMT_P010, &bilinear);

  // One entry for each piece that super_res_algo_open_main carves, in the same order, at the
  // largest sizes the limits allow. The 2 before kSuperResMaxInStride counts U and V.
  const uint32_t pieces[] = {
      UpscaleScratchSize(in.max_width, in.max_height, num_threads),
      num_threads * kWorkerStackSize,
      image_fmt_desc_get_total_plane_size(&downshifted),
      super_res_nn_get_worst_case_in_tensor_size(&ctx->nn),
      super_res_nn_get_worst_case_out_tensor_size(&ctx->nn),
      2 * kSuperResMaxInStride * in.max_height,
      image_fmt_desc_get_total_plane_size(&bilinear),
      PostProcScratchSize(out.max_width, num_threads),
  };
  // The strictest of the four alignments, which GetLimits has already raised to at least a vector.
  const uint32_t alignment =
      std::max({in.addr_alignment, in.stride_alignment, out.addr_alignment, out.stride_alignment});
  *size = 0;
  // Each piece is rounded up by itself, which leaves room for the gaps that aligning the next
  // piece makes. At an alignment of 128, pieces of 100 and 300 bytes count as 128 + 384 = 512, not
  // 400.
  for (const uint32_t piece : pieces) *size += zox::AlignUp(piece, alignment);
  return ZOX_OK;
}

uint32_t super_res_algo_query_open_params_supported(const super_res_algo_ctx_t* ctx,
                                                    const super_res_algo_open_params_t* params) {
  if (params == nullptr) return 0;
  const auto& [active_en, active, in, out] = *params;
  // The format is never converted: the output must have the input's. This test also makes sure
  // that the context is alive before its limits are read.
  if (!IsSupported(ctx, in.fmt) || out.fmt != in.fmt) return 0;
  // The active region may be as large as the input but not larger; super_res_algo_pad_input_image
  // subtracts the two as unsigned numbers and relies on this. Without active_en the region is not
  // looked at.
  if (active_en && (active.fmt != in.fmt || active.width > in.width || active.height > in.height)) return 0;
  super_res_limits_t in_limits, out_limits;
  super_res_algo_get_in_limits(ctx, in.fmt, &in_limits);
  super_res_algo_get_out_limits(ctx, out.fmt, &out_limits);
  if (!super_res_limits_query_res_compliant(&in_limits, in.width, in.height) ||
      !super_res_limits_query_res_compliant(&out_limits, out.width, out.height)) {
    return 0;
  }
  // Equal sizes mean a plain copy, so neither the factor nor the network has a say. The limits
  // above still hold for it.
  if (!params->Scales()) return 1;
  const super_res_nn_open_params_t nn_params = NnParams(*params);
  return query_in_out_res_upscale_supported(in, out) && super_res_nn_query_open_params_supported(&ctx->nn, &nn_params);
}

// Puts together the defaults of both stages and changes nothing in the context. The result is
// written once both queries have succeeded.
int32_t super_res_algo_get_default_ctrls(const super_res_algo_ctx_t* ctx, super_res_ctrls_t* ctrls) {
  if (const int32_t status = CheckAlive(__func__, "get controls", ctx, ctrls)) return status;
  super_res_nn_ctrls_t nn;
  super_res_post_proc_ctrls_t post_proc;
  if (const int32_t status = super_res_nn_get_default_ctrls(&ctx->nn, &nn)) return status;
  if (const int32_t status = super_res_post_proc_get_default_ctrls(&post_proc)) return status;
  *ctrls = Joined(nn, post_proc);
  return ZOX_OK;
}

int32_t super_res_algo_ctrls_get_limits(const super_res_algo_ctx_t* ctx, super_res_ctrls_limits_t* limits) {
  if (const int32_t status = CheckAlive(__func__, "get control limits", ctx, limits)) return status;
  // The lower and the upper residual clip share one range, so six numbers bound the four controls.
  super_res_nn_ctrls_limits_t nn;
  super_res_post_proc_ctrls_limits_t post_proc;
  if (const int32_t status = super_res_nn_ctrls_get_limits(&ctx->nn, &nn)) return status;
  if (const int32_t status = super_res_post_proc_ctrls_get_limits(&post_proc)) return status;
  *limits = {nn.quality_min,
             nn.quality_max,
             post_proc.residual_gain_min,
             post_proc.residual_gain_max,
             post_proc.residual_clip_min,
             post_proc.residual_clip_max};
  return ZOX_OK;
}

int32_t super_res_algo_get_ctrls(const super_res_algo_ctx_t* ctx, super_res_ctrls_t* ctrls) {
  if (const int32_t status = CheckAlive(__func__, "get controls", ctx, ctrls)) return status;
  super_res_nn_ctrls_t nn;
  if (const int32_t status = super_res_nn_get_ctrls(&ctx->nn, &nn)) return status;
  *ctrls = Joined(nn, ctx->post_proc_ctrls);
  return ZOX_OK;
}

int32_t super_res_algo_set_ctrls(super_res_algo_ctx_t* ctx, const super_res_ctrls_t* ctrls) {
  if (const int32_t status = CheckAlive(__func__, "set controls", ctx, ctrls)) return status;
  const super_res_nn_ctrls_t nn = {ctrls->quality};
  const super_res_post_proc_ctrls_t post_proc = {ctrls->residual_gain, ctrls->residual_clip_lower,
                                                 ctrls->residual_clip_upper};
  if (const int32_t status = super_res_nn_set_ctrls(&ctx->nn, &nn)) return status;
  // The post-processing values are stored only after this check, and run_post_proc reads the
  // stored ones for each frame. A change made while the session is open thus shows from the next
  // frame on.
  if (const int32_t status = super_res_post_proc_validate_ctrls(&post_proc)) return status;
  ctx->post_proc_ctrls = post_proc;
  return ZOX_OK;
}

int32_t super_res_algo_open(super_res_algo_ctx_t* ctx, const super_res_algo_open_params_t* params,
                            const buf_desc_t* scratch) {
  const CycleTrace trace;
  if (const int32_t status = CheckState(__func__, "open", SUPER_RES_PREPARED, ctx, params)) return status;
  if (!super_res_algo_query_open_params_supported(ctx, params)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported open parameters\n");
  }
  // Stored before anything is acquired, because the steps of super_res_algo_open_main take their
  // sizes from here.
  ctx->open_params = *params;
  // The empty group matters in two cases: a use case that keeps the size never starts workers, and
  // a failed open may be undone before they were started.
  ctx->thread_group = {};  // no workers, unless they are started
  // Kept for the whole session, so that each frame's strides and addresses can be checked without
  // asking the network again.
  super_res_algo_get_in_limits(ctx, params->in.fmt, &ctx->in_limits);
  super_res_algo_get_out_limits(ctx, params->out.fmt, &ctx->out_limits);
  // A use case that keeps the size skips this and never looks at `scratch`. On failure the state
  // stays prepared, and another open may follow.
  if (const int32_t status = params->Scales() ? super_res_algo_open_main(*ctx, scratch) : ZOX_OK) return status;
  ctx->state = SUPER_RES_OPEN;
  return trace.Done(__func__);
}

int32_t super_res_algo_close(super_res_algo_ctx_t* ctx) {
  const CycleTrace trace;
  if (const int32_t status = CheckState(__func__, "close", SUPER_RES_OPEN, ctx)) return status;
  // Asks the stored parameters the same question as open did, so what is released matches what was
  // acquired.
  if (ctx->open_params.Scales()) super_res_algo_close_main(ctx);
  ctx->state = SUPER_RES_PREPARED;
  return trace.Done(__func__);
}

// Runs without a check of the state, since a failed open calls it while the context is still
// prepared.
void super_res_algo_close_main(super_res_algo_ctx_t* ctx) {
  image_destroy(&ctx->input_downshifted);
  image_destroy(&ctx->y_up_bilinear);
  ctx->uv444_planes[0] = ctx->uv444_planes[1] = nullptr;
  image_tensor_destroy(&ctx->nn_out_tensor);
  image_tensor_destroy(&ctx->nn_in_tensor);
  // A failed open may get here before the network was opened, so its own state decides.
  if (ctx->nn.state == SUPER_RES_OPEN) super_res_nn_close(&ctx->nn);
  // The workers' stacks lie in the scratch, so the workers have to end before the caller may reuse
  // that memory.
  super_res_thread_group_destroy(&ctx->thread_group);
  ctx->upscale_scratch = ctx->post_proc_scratch = {};
}
