// A session's use case, from its parameters to open and close.
#include "super_res/limits.h"
#include "super_res/scale.h"
#include "super_res/scratch_mgr.h"
#include "super_res/session.h"
#include "super_res/thread_groups.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

using namespace zod::super_res;
using zox::breldma_app::FmtDesc;
using zox::breldma_app::UsecaseParams;

namespace {

constexpr int32_t kEncodePriorityDelta = -10;
// All users of the shared DMA session state the same worst case.
constexpr UsecaseParams kSharedWorstCase = {{IMAGE_FMT_P010, IMAGE_FMT_P010_BREL}, 4096, 4096, /*relaxed_dims=*/true};

// Undoes a step at the end of the scope, unless the session is open by then.
template <typename Action>
class Undo {
 public:
  // The session is held by reference, so the destructor sees the state at the end of the scope and
  // not the one at construction.
  Undo(const super_res_ctx_impl& session, Action action) : session_(session), action_(action) {}
  ~Undo() {
    if (session_.state != SUPER_RES_OPEN) action_();
  }
  // A copy would run the action twice.
  Undo(const Undo&) = delete;
  Undo& operator=(const Undo&) = delete;

 private:
  const super_res_ctx_impl& session_;
  Action action_;
};

super_res_frame_desc_t Linear(const super_res_frame_desc_t& frame) {
  return {image_fmt_to_linear(frame.fmt), frame.width, frame.height};
}

// The algorithm is given linear formats only, also for a compressed side. Without active_en the
// active frame is passed on as it stands, so its contents mean nothing then.
super_res_algo_open_params_t get_algo_open_params(const super_res_open_params_t& params) {
  return {params.active_en != 0, Linear(params.active), Linear(params.in), Linear(params.out)};
}

// A compressed frame needs room for a tile of chroma, which the published limits leave out.
bool IsSupportedResolution(const super_res_limits_t& limits, const super_res_frame_desc_t& frame) {
  if (!super_res_limits_query_res_compliant(&limits, frame.width, frame.height)) return false;
  if (!image_fmt_is_brel(frame.fmt)) return true;
  super_res_limits_t dma;
  super_res_dma_get_limits(frame.fmt, &dma);
  // The published minimum is the algorithm's, so the DMA part's own is tested here.
  return frame.width >= dma.min_width && frame.height >= dma.min_height;
}

// Goes from formats to single sizes to the pair of sizes, and returns the status of the first
// check that fails. The format checks also fail for a dead session, so the limits are filled in by
// the time they are read. With logging off, a refusal is the bare status without a message.
int32_t verify_open_params(const super_res_ctx_impl* session, const super_res_open_params_t* params, bool logging) {
#define REFUSE(status, ...) (logging ? ZOX_FAIL(status, __VA_ARGS__) : status)
  if (session == nullptr || params == nullptr) return REFUSE(ZOX_NULL_ARG, "%s: Received NULL args");
  // Binds by position, so the names must follow the order of the struct's fields.
  const auto& [active_en, active, in, out, shared_dma] = *params;
  if (!super_res_query_in_fmt_supported(session, in.fmt)) {
    return REFUSE(ZOX_UNSUPPORTED_FORMAT, "%s: Unsupported input format: %ld\n", in.fmt);
  }
  // Two compressed sides pass only with the same format; one compressed and one linear side can
  // pass as well.
  const bool two_brel_formats = image_fmt_is_brel(in.fmt) && image_fmt_is_brel(out.fmt) && in.fmt != out.fmt;
  if (!super_res_query_out_fmt_supported(session, out.fmt) || two_brel_formats) {  // the DMA part opens one
    return REFUSE(ZOX_UNSUPPORTED_FORMAT, "%s: Unsupported output format: %ld\n", out.fmt);
  }
  if (active_en && !super_res_query_in_fmt_supported(session, active.fmt)) {
    return REFUSE(ZOX_UNSUPPORTED_FORMAT, "%s: Unsupported input active format: %ld\n", active.fmt);
  }

  super_res_limits_t limits;
  super_res_get_in_limits(session, in.fmt, &limits);
  if (!IsSupportedResolution(limits, in)) {
    return REFUSE(ZOX_UNSUPPORTED_RESOLUTION, "%s: Unsupported input resolution: %ldx%ld\n", in.width, in.height);
  }
  // The active picture may be as large as the input but not empty, and counts only with active_en.
  if (active_en && (active.width == 0 || active.height == 0 || active.width > in.width || active.height > in.height)) {
    return REFUSE(ZOX_UNSUPPORTED_RESOLUTION, "%s: Unsupported input active resolution: %ld x%ld\n",
                  static_cast<int32_t>(active.width), static_cast<int32_t>(active.height));
  }
  super_res_get_out_limits(session, out.fmt, &limits);
  if (!IsSupportedResolution(limits, out)) {
    return REFUSE(ZOX_UNSUPPORTED_RESOLUTION, "%s: Unsupported output resolution: %ldx%ld\n", out.width, out.height);
  }
  const super_res_algo_open_params_t algo_params = get_algo_open_params(*params);
  if (!super_res_algo_query_open_params_supported(&session->algo, &algo_params)) {
    return REFUSE(ZOX_UNSUPPORTED_RESOLUTION, "%s: Unsupported input/output resolution pair: %ldx%ld to %ldx%ld\n",
                  in.width, in.height, out.width, out.height);
  }
  return ZOX_OK;
#undef REFUSE
}

// A scratch buffer from its offset on.
buf_desc_t UsableScratch(const super_res_ctx_impl& session, ScratchIndex index) {
  // A missing buffer keeps address 0 instead of turning into its offset, so that scratch_mgr_init
  // can still refuse it.
  const buf_desc_t& buf = session.scratch.descs[index];
  return {.fd = BUF_DESC_NO_FD, .addr = buf.addr != 0 ? buf.addr + buf.offset : 0, .size = buf.size - buf.offset};
}

// What an internal image has to meet: the algorithm works on it, and the DMA part too where its side is compressed.
super_res_limits_t get_joint_limits(const super_res_limits_t& algo_limits, image_fmt_t fmt) {
  // Only a compressed side adds the DMA part's limits, since the DMA part does not work on the
  // images of a linear one.
  if (!image_fmt_is_brel(fmt)) return algo_limits;
  super_res_limits_t joint;
  super_res_dma_get_limits(fmt, &joint);
  super_res_limits_get_intersection(&algo_limits, &joint, &joint);
  return joint;
}

// The frame keeps its size; its stride and scanlines are padded.
int32_t get_algo_dma_fmt_desc(const super_res_frame_desc_t& frame, const super_res_limits_t& limits,
                              image_fmt_desc_t& desc) {
  // Expects a linear format; a compressed one yields 0 bytes and is refused.
  const int32_t bytes = get_bytes_per_comp_from_image_fmt(frame.fmt);
  if (bytes == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid image fmt: %ld\n", frame.fmt);
  // The stride starts from the padded width: if 1000 samples are padded to 1024, P010 needs at
  // least 1024 x 2 = 2048 bytes a row.
  const uint32_t padded_width = super_res_limits_get_upper_compliant_width(&limits, frame.width);
  const uint32_t stride = super_res_limits_get_upper_compliant_stride(&limits, padded_width * bytes);
  const uint32_t scanlines = super_res_limits_get_upper_compliant_height(&limits, frame.height);
  return image_fmt_get_desc_(frame.fmt, frame.width, frame.height, stride, scanlines, false, &desc);
}

// Lays out both images of a side alike, each in its own block of scratch. If the second fails, the
// first stays initialized and is left to the caller's Undo.
int32_t open_algo_image_params(image_t (&images)[2], const super_res_frame_desc_t& frame,
                               const super_res_limits_t& limits, scratch_mgr_t& mgr) {
  image_fmt_desc_t desc;
  if (const int32_t status = get_algo_dma_fmt_desc(frame, limits, desc)) {
    return ZOX_FAIL(status, "%s: Failed to get algo format descriptor, ret: %d\n", status);
  }
  const uint32_t size = image_fmt_desc_get_total_plane_size(&desc);
  for (const int i : {0, 1}) {
    const buf_desc_t buf = {BUF_DESC_NO_FD, scratch_mgr_alloc(&mgr, size, limits.addr_alignment), size};
    if (buf.addr == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to advance scratch for algo image %d\n", i);
    if (const int32_t status = image_init(&images[i], &desc, &buf)) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize algo image %d, ret: %d\n", i, status);
    }
  }
  return ZOX_OK;
}

// Goes backwards through the order of opening. An open that failed early has not reached all the
// images, so image_destroy has to accept those too.
void DestroyImages(super_res_ctx_impl& session) {
  for (Side* side : {&session.out, &session.in}) {
    for (image_t& image : side->images) image_destroy(&image);
  }
}

// The use case is as large as an output can be, so that it takes the frames of both sides.
int32_t open_dma(super_res_dma_ctx_t& dma, const super_res_open_params_t& params, const super_res_limits_t& out_limits,
                 const buf_desc_t& scratch) {
  // Two linear sides need no DMA part. close_dma makes the same test, so that it closes only what
  // was opened here.
  if (!uses_brel(&params)) return ZOX_OK;
  const FmtDesc fmt = super_res_dma_get_fmt_desc(image_fmt_is_brel(params.in.fmt) ? params.in.fmt : params.out.fmt);
  const UsecaseParams usecase = {fmt, out_limits.max_width, out_limits.max_height, /*relaxed_dims=*/true};
  if (!params.shared_dma) return super_res_dma_open(&dma, fmt, usecase, &scratch);

  // The shared session has one fixed size, so a larger use case cannot join it; 4096 x 4096 itself
  // still passes.
  if (usecase.width > kSharedWorstCase.width || usecase.height > kSharedWorstCase.height) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Failed to open dma for shared session, requested resolution %lux%lu exceeds the maximum "
                    "allowed resolution %dx%d\n",
                    usecase.width, usecase.height, kSharedWorstCase.width, kSharedWorstCase.height);
  }
  ZOX_TRACE("%s: Enabling shared Breldma\n");
  return super_res_dma_open_shared(&dma, fmt, kSharedWorstCase, usecase, &scratch);
}

// A failure is only logged, so that the caller goes on releasing the rest.
void close_dma(super_res_dma_ctx_t& dma, const super_res_open_params_t& params) {
  if (const int32_t status = uses_brel(&params) ? super_res_dma_close(&dma) : ZOX_OK) {
    ZOX_ERROR("%s: Failed to close breldma app usecase, ret: %d\n", status);
  }
}

// Starts a group of one thread whose stack is the next block of the session's scratch, so the
// group has to be gone before that buffer is given back.
int32_t open_thread(zox_thread_group_t& group, scratch_mgr_t& mgr, int32_t priority_delta) {
  const uintptr_t stack = scratch_mgr_alloc(&mgr, kThreadStackSize, ZOX_THREAD_STACK_ALIGN);
  if (stack == 0) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to advance scratch for algo thread\n");
  return super_res_thread_group_init(&group, 1, priority_delta, reinterpret_cast<void*>(stack), kThreadStackSize);
}

// Also those that were never started.
void DestroyThreads(super_res_ctx_impl& session) {
  for (zox_thread_group_t* group : {&session.out.thread, &session.in.thread, &session.algo_thread}) {
    super_res_thread_group_destroy(group);
  }
}

}  // namespace

// Enlarges both sizes until the scaling is exact, and marks the original input as the active part.
// For 853 x 480 to 1280 x 720 the factor is 3/2 with a granule of 2 << 1 = 4, so the input becomes
// 856 x 480 with 853 x 480 active, and the output 1284 x 720, wider than asked for. shared_dma is
// not written and stays the caller's to set.
int32_t super_res_get_aligned_open_params(const super_res_frame_desc_t* in, const super_res_frame_desc_t* out,
                                          super_res_open_params_t* params) {
  if (in == nullptr || out == nullptr || params == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  super_res_scale_t scale;
  if (get_scale_factor(out->width, out->height, in->width, in->height, &scale) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Invalid scale factor\n");
  }
  const uint32_t width = zox::AlignUp(in->width, scale.Granule());
  const uint32_t height = zox::AlignUp(in->height, scale.Granule());
  params->active_en = width != in->width || height != in->height;
  if (params->active_en) params->active = *in;
  params->in = {in->fmt, width, height};
  params->out = {out->fmt, scale.Apply(width), scale.Apply(height)};
  return ZOX_OK;
}

uint32_t super_res_query_open_params_supported(const super_res_ctx_impl* session,
                                               const super_res_open_params_t* params) {
  return verify_open_params(session, params, /*logging=*/false) == ZOX_OK;
}

// Takes the session from PREPARED to OPEN; on a failure the Undo objects take back the finished
// steps in reverse, and it stays PREPARED. The session's scratch is used up in a fixed order, two
// input images, two output images, then three stacks, and has to be large enough for all of them
// with their alignment.
int32_t super_res_open(super_res_ctx_impl* session, const super_res_open_params_t* params) {
  ZOX_TRACE("%s\n");
  if (session == nullptr || params == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  super_res_ctx_impl& s = *session;
  if (s.state != SUPER_RES_PREPARED) {
    return ZOX_FAIL(ZOX_WRONG_STATE, "%s: Attempting to open SuperRes from incorrect state\n");
  }
  if (const int32_t status = verify_open_params(session, params, /*logging=*/true)) return status;
  // close_dma and the low-power calls read this copy later.
  s.params = *params;
  const super_res_algo_open_params_t algo_params = get_algo_open_params(s.params);

  super_res_algo_get_in_limits(&s.algo, algo_params.in.fmt, &s.in.algo_limits);
  super_res_algo_get_out_limits(&s.algo, algo_params.out.fmt, &s.out.algo_limits);
  const super_res_limits_t joint_in = get_joint_limits(s.in.algo_limits, s.params.in.fmt);
  const super_res_limits_t joint_out = get_joint_limits(s.out.algo_limits, s.params.out.fmt);
  super_res_limits_log(&s.in.algo_limits, "super_res_open algo_limits_in");
  super_res_limits_log(&s.out.algo_limits, "super_res_open algo_limits_out");
  super_res_limits_log(&joint_in, "super_res_open joint_limits_in");
  super_res_limits_log(&joint_out, "super_res_open joint_limits_out");

  const buf_desc_t own_scratch = UsableScratch(s, kSessionScratch);
  const buf_desc_t algo_scratch = UsableScratch(s, kAlgoScratch);
  scratch_mgr_t mgr;
  if (const int32_t status = scratch_mgr_init(&mgr, own_scratch.addr, own_scratch.size)) {
    return ZOX_FAIL(status, "%s: Failed to initialize scratch manager, ret: %d\n", status);
  }

  // Stands before the first image is opened, because open_algo_image_params can fail with one
  // image already initialized.
  const Undo images(s, [&] { DestroyImages(s); });
  if (const int32_t status = open_algo_image_params(s.in.images, algo_params.in, joint_in, mgr)) {
    return ZOX_FAIL(status, "%s: Failed to open algo image in params, ret: %d\n", status);
  }
  if (const int32_t status = open_algo_image_params(s.out.images, algo_params.out, joint_out, mgr)) {
    return ZOX_FAIL(status, "%s: Failed to open algo image out params, ret: %d\n", status);
  }

  if (const int32_t status = super_res_algo_open(&s.algo, &algo_params, &algo_scratch)) {
    return ZOX_FAIL(status, "%s: Failed to open algo context, ret: %d\n", status);
  }
  // Comes after the open, so that a failed one is not closed; the same holds for the DMA part
  // below.
  const Undo algo(s, [&] { super_res_algo_close(&s.algo); });

  if (const int32_t status = open_dma(s.dma, s.params, joint_out, UsableScratch(s, kDmaScratch))) {
    return ZOX_FAIL(status, "%s: Failed to open dma context, ret: %d\n", status);
  }
  const Undo dma(s, [&] { close_dma(s.dma, s.params); });

  // Stands before the first thread starts, since a later one may fail when others already exist.
  const Undo threads(s, [&] { DestroyThreads(s); });
  if (const int32_t status = open_thread(s.algo_thread, mgr, 0)) {
    return ZOX_FAIL(status, "%s: Failed to initialize algo thread, ret: %d\n", status);
  }
  if (const int32_t status = open_thread(s.in.thread, mgr, 0)) {
    return ZOX_FAIL(status, "%s: Failed to initialize dma decode thread, ret: %d\n", status);
  }
  if (const int32_t status = open_thread(s.out.thread, mgr, kEncodePriorityDelta)) {
    return ZOX_FAIL(status, "%s: Failed to initialize dma encode thread, ret: %d\n", status);
  }

  // Disarms the Undo objects, so no step that can fail may come after this line.
  s.state = SUPER_RES_OPEN;
  s.low_power = false;
  // Waits on the thread groups, so they must exist by now, and clears the counters and pending
  // images that an earlier use case left.
  super_res_reset(session);
  return ZOX_OK;
}

// Takes things down in the order of a failed open: threads, DMA part, algorithm, images. The
// scratch stays with the session, which can be opened again from PREPARED.
int32_t super_res_close(super_res_ctx_impl* session) {
  ZOX_TRACE("%s\n");
  if (session == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  if (session->state != SUPER_RES_OPEN) {
    return ZOX_FAIL(ZOX_WRONG_STATE, "%s: Attempting to close SuperRes from incorrect state\n");
  }
  // The threads' jobs work on the images and the DMA part, so the threads go first.
  DestroyThreads(*session);
  // A use case that sleeps is left to the next open with a compressed side, or to term.
  if (!session->low_power) close_dma(session->dma, session->params);
  // Cleared only after the test above has read it.
  session->low_power = false;
  super_res_algo_close(&session->algo);
  DestroyImages(*session);
  session->state = SUPER_RES_PREPARED;
  return ZOX_OK;
}
