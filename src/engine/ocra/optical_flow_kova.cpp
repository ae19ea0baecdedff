/*
 * Estimates motion between two frames by downscaling both and running the library's optical flow
 * on the results. OcraImpl drives one or two Level objects with a shared configuration: scratch
 * memory is allocated first, then OpenUsecaseMain creates the instances and lays images over that
 * memory, and Process can run. In a run, each level translates images to library records, submits
 * its commands without waiting, and leaves the wait to Process. The index of the previous
 * downscaled frame and the flag that says whether it may be reused live in OcraImpl, so both
 * levels swap in step.
 */
#include "engine/ocra/optical_flow_kova.h"

#include <new>

#include "engine/ocra/callback_mgr.h"
#include "engine/ocra/translate_image.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::optical_flow_ocra::impl {

struct LevelSpec {
  uint32_t factor;
  uint32_t first_command_id;
  // What tells the levels' messages apart.
  const char* for_low_res;
  const char* low_res;
  const char* output_suffix;
};

namespace {

using ocra::utils::kIgnoreChromaOrder;
using ocra::utils::TranslateImage;

constexpr LevelSpec kMainLevel = {2, 0, "", "", ""};
constexpr LevelSpec kLowResLevel = {4, 3, " for low res", "low res ", "_low_res"};

// The values are offsets that Submit adds to first_command_id. A fourth command would give the
// main level id 3, which is the first id of the low resolution level, so the specs would have to
// move apart as well.
enum Command : uint32_t { kScalePrev, kScaleNext, kFlow };

// Counted in pixels of the full frame, at the main level. The low resolution level covers twice as
// much each way: 1920x1080 needs 240x135 blocks at the main level and 120x68 at the low one, where
// 67.5 rows round up.
constexpr uint32_t kMvBlockSize = 8;

constexpr char kOpen[] = "OpenUsecaseMain";
constexpr char kClose[] = "CloseUsecaseMain";
constexpr char kProcess[] = "Process";

bool HasBlocksOf(const zod_mbi_desc_t& mv_desc, const image_fmt_desc_t& frame, uint32_t block_size) {
  return mv_desc.width == zox::DivUp(frame.width, block_size) && mv_desc.height == zox::DivUp(frame.height, block_size);
}

// The low resolution descriptor is looked at only when that level is enabled, so it may hold
// anything otherwise. When it is enabled, both levels must use the same motion vector format.
int32_t CheckUsecaseParams(const UsecaseParams& params) {
  const uint32_t format = params.mv_desc.format;
  if (format != ZOD_MBI_DRUSK3_ALIGNED && format != ZOD_MBI_DRUSK3_ALIGNED_WITH_STATS) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported MV format\n");
  }
  if (!HasBlocksOf(params.mv_desc, params.fmt_desc, kMvBlockSize)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: MBI resolution is not compatible with the image\n");
  }
  if (!params.low_res_en) return ZOX_OK;
  if (params.mv_low_res_desc.format != format) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported low_res MV format\n");
  if (!HasBlocksOf(params.mv_low_res_desc, params.fmt_desc, 2 * kMvBlockSize)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Low res MBI resolution is not compatible with the image\n");
  }
  return ZOX_OK;
}

// Lays an image over session memory that already exists. The slot must be empty: emplace would
// overwrite an earlier image without calling image_destroy, which is why OpenUsecaseMain closes
// the old use case before it opens a new one.
int32_t InitImage(std::optional<image_t>& image, const image_fmt_desc_t& desc, const ocra::SessionBuf* buf) {
  if (buf == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Session buffer doesn't exist\n");
  const ocra::BufDesc memory = buf->buf_desc();
  const buf_desc_t buf_desc = {.fd = memory.fd, .addr = memory.addr, .size = memory.size};
  if (image_init(&image.emplace(), &desc, &buf_desc)) {
    // An engaged slot means an initialised image to DestroyImage, so a failed one must not stay
    // behind.
    image.reset();
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to init image\n");
  }
  image_mem_fill(&*image, 0);
  return ZOX_OK;
}

void DestroyImage(std::optional<image_t>& image) {
  if (image) image_destroy(&*image);
  image.reset();
}

int32_t TranslateFrame(const image_t& frame, _kovaImage& record, const ocra::utils::BufQueue& bufs) {
  if (const int32_t status = TranslateImage(frame, record, bufs, kIgnoreChromaOrder)) return status;
  record.info.format = WithoutLinearChroma(record.info.format);
  return ZOX_OK;
}

// Gives null when the caller's buffer, matched by address and size, is not registered on the
// session that this queue belongs to.
_kovaMem* FindOutput(const zod_mbi_t& mbi, const ocra::utils::BufQueue& bufs) {
  const ocra::SessionBuf* buf = bufs.Find(mbi.buf.address, mbi.buf.size);
  return buf != nullptr ? buf->native_handle() : nullptr;
}

}  // namespace

// ---- One level ----

struct Level::Records {
  _kovaImage prev;
  _kovaImage next;
  _kovaImage downscaled[2];
  _kovaImage flow_views[2];
};

// The spec is kept by reference and must outlive the level. The session handle is read once, here,
// and Session gives 0 before its Init has succeeded, so sessions have to be initialised before an
// OcraImpl is built.
Level::Level(const LevelSpec& spec, ocra::Session& session)
    : spec_(spec), session_(session.native_handle()), scratch_(session) {}

// One buffer for each of the two frames that swap roles. If the second cannot be created the first
// stays, and OcraImpl::AllocScratch frees it.
int32_t Level::AllocScratch(uint32_t frame_size) {
  for (size_t i = 0; i < std::size(downscaled_); ++i) {
    if (const int32_t status = scratch_.CreateBuf(ocra::BufType::kImage, frame_size)) return status;
  }
  return ZOX_OK;
}

// A failure may leave the scaler open without the flow; OpenUsecaseMain then calls Close, which
// recognises an open instance by its nonzero handle. Both instances must be created before the
// next level's call, because that call overwrites the values in the shared config.
int32_t Level::OpenInstances(const UsecaseParams& params, UsecaseConfigMgr& config, kovaOFInitRecord& init_record) {
  if (const int32_t status = config.SetUsecaseParams(params, spec_.factor)) {
    return ZOX_FAIL_AS(kOpen, status, "%s: Failed to set config manager usecase parameters\n");
  }
  scaler_ = kovaInitScaledown(session_, config.scaler_list(), KovaCallback, 0);
  if (scaler_ == 0) return ZOX_FAIL_AS(kOpen, ZOX_FAILED, "%s: Failed to init KOVA %ux downscaler\n", spec_.factor);
  flow_ = kovaInitOF(session_, config.flow_list(), &init_record, KovaCallback, 0);
  if (flow_ == 0) return ZOX_FAIL_AS(kOpen, ZOX_FAILED, "%s: Failed to init KOVA optical flow%s\n", spec_.for_low_res);
  return ZOX_OK;
}

int32_t Level::InitImagePair(ImagePair& images, const image_fmt_desc_t& desc) {
  for (uint32_t i = 0; i < std::size(images); ++i) {
    if (const int32_t status = InitImage(images[i], desc, scratch_.queue().At(i))) return status;
  }
  return ZOX_OK;
}

// Needs the scratch buffers, since both pairs are laid over them. For 1920x1080 at factor 2, the
// same buffer is seen as 960x540 by the scaler and, if the minimum size allows, as 960x544 by the
// flow.
int32_t Level::InitImages(const UsecaseParams& params) {
  const auto [scaled_status, scaled_desc] = GetOFImageFmtDesc(DownscaledSize(params.fmt_desc, spec_.factor));
  if (scaled_status != ZOX_OK) {
    return ZOX_FAIL_AS(kOpen, scaled_status, "%s: Failed to get %sbilinear downscale image descriptor\n",
                       spec_.low_res);
  }
  if (const int32_t status = InitImagePair(downscaled_, scaled_desc)) {
    return ZOX_FAIL_AS(kOpen, status, "%s: Failed to init frame_ds%ux image\n\n", spec_.factor);
  }
  const auto [view_status, view_desc] = GetOFImageFmtDesc(FlowImageSize(params.fmt_desc, spec_.factor));
  if (view_status != ZOX_OK) {
    return ZOX_FAIL_AS(kOpen, view_status, "%s: Failed to get optical flow %simage descriptor\n", spec_.low_res);
  }
  if (const int32_t status = InitImagePair(flow_views_, view_desc)) {
    return ZOX_FAIL_AS(kOpen, status, "%s: Failed to init frame_ds%ux_of_adj image\n\n", spec_.factor);
  }
  return ZOX_OK;
}

// Handles are cleared even when the library refuses to close an instance, so a second call does
// not try again. The scratch buffers stay allocated and can serve the next use case.
void Level::Close() {
  for (auto& image : downscaled_) DestroyImage(image);
  for (auto& image : flow_views_) DestroyImage(image);
  if (flow_ != 0 && kovaDeInitOF(flow_)) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to DeInit KOVA optical flow%s\n", kClose, spec_.for_low_res);
  }
  if (scaler_ != 0 && kovaDeInitScaledown(scaler_)) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to DeInit KOVA %ux downscaler\n", kClose, spec_.factor);
  }
  flow_ = scaler_ = 0;
}

// The caller's frames are looked up among the buffers registered for this level, the downscaled
// ones among its own scratch buffers. Both frames are translated even when the previous one is
// reused, so the caller's previous image must be valid then too.
int32_t Level::TranslateImages(const Run& run, Records& records) const {
  if (const int32_t status = TranslateFrame(*run.in.prev, records.prev, run.registered)) {
    return ZOX_FAIL_AS(kProcess, status, "%s: Failed to translate previous image\n");
  }
  if (const int32_t status = TranslateFrame(*run.in.next, records.next, run.registered)) {
    return ZOX_FAIL_AS(kProcess, status, "%s: Failed to translate next image\n");
  }
  // Here i is a buffer and not a point in time: either one may hold the previous frame, depending
  // on prev_index.
  for (size_t i = 0; i < std::size(downscaled_); ++i) {
    if (const int32_t status = TranslateFrame(*downscaled_[i], records.downscaled[i], scratch_.queue())) {
      return ZOX_FAIL_AS(kProcess, status, "%s: Failed to translate previous bilinear frame_ds%ux image\n",
                         spec_.factor);
    }
    if (const int32_t status = TranslateFrame(*flow_views_[i], records.flow_views[i], scratch_.queue())) {
      return ZOX_FAIL_AS(kProcess, status, "%s: Failed to translate previous opflow adjusted ds%ux image\n",
                         spec_.factor);
    }
  }
  return ZOX_OK;
}

// Backward motion alone is the library's forward motion with the frames swapped.
int32_t Level::FindOutputs(const Run& run, kovaOFOutput& output) const {
  // With both directions, mv_bw goes to the backward output and mv_fw to the forward one. A
  // direction that is not wanted leaves its pointer in the caller's parameters untouched, so that
  // one may be null.
  if (run.direction != Direction::kForward) {
    _kovaMem* const mem = FindOutput(*run.mv_bw, run.registered);
    if (mem == nullptr)
      return ZOX_FAIL_AS(kProcess, ZOX_FAILED, "%s: Failed to find mv_bw%s buffer \n", spec_.output_suffix);
    (run.direction == Direction::kBackward ? output.forward : output.backward) = mem;
  }
  if (run.direction != Direction::kBackward) {
    output.forward = FindOutput(*run.mv_fw, run.registered);
    if (output.forward == nullptr) {
      return ZOX_FAIL_AS(kProcess, ZOX_FAILED, "%s: Failed to find mv_fw%s buffer \n", spec_.output_suffix);
    }
  }
  return ZOX_OK;
}

int32_t Level::Submit(const Run& run, CallbackMgr& callbacks) {
  Records records;
  if (const int32_t status = TranslateImages(run, records)) return status;

  // Each returns the library's status.
  const auto submit = [&](Command command, auto call) {
    const uint32_t id = spec_.first_command_id + command;
    const int32_t ret = call(callbacks.Request(id));
    // Only an accepted command is marked, so that the wait does not count on a callback for one
    // that was refused.
    if (ret == KOVA_OK) callbacks.MarkPending(id);
    return ret;
  };
  const auto scale = [&](Command command, const _kovaImage& src, const _kovaImage& dst) {
    return submit(command, [&](void* request) { return kovaScaledown_Async(scaler_, &src, &dst, 0, request); });
  };

  // The index is 0 or 1. The first run reads previous from 0 and writes next to 1; Process then
  // flips the index, and the second run finds that frame at 1 as its previous one.
  const uint32_t prev = run.prev_index;
  const uint32_t next = 1 - prev;
  // On reuse the buffer already holds this frame, downscaled as the next one of the run before,
  // and the level submits two commands instead of three.
  if (!run.in.reuse_prev) {
    if (const int32_t ret = scale(kScalePrev, records.prev, records.downscaled[prev])) {
      return ZOX_FAIL_AS(kProcess, ZOX_FAILED, "%s: Failed to process frame prev %ux downscale: %d \n", spec_.factor,
                         ret);
    }
  }
  if (const int32_t ret = scale(kScaleNext, records.next, records.downscaled[next])) {
    return ZOX_FAIL_AS(kProcess, ZOX_FAILED, "%s: Failed to process frame next %ux downscale: %d\n", spec_.factor, ret);
  }

  kovaOFOutput output = {};
  // Scaling is already under way here, so a missing output buffer still leaves commands for the
  // caller's CallbackMgr to wait for.
  if (const int32_t status = FindOutputs(run, output)) return status;
  const bool swapped = run.direction == Direction::kBackward;
  // For backward motion the next frame becomes the reference, which matches FindOutputs putting
  // mv_bw in the forward output.
  const _kovaImage& ref = records.flow_views[swapped ? next : prev];
  const _kovaImage& cur = records.flow_views[swapped ? prev : next];
  const auto flow = [&](void* request) {
    return kovaOF_Async(flow_, &ref, &cur, run.in.reuse_prev, &output, 0, request);
  };
  if (const int32_t ret = submit(kFlow, flow)) {
    return ZOX_FAIL_AS(kProcess, ZOX_FAILED, "%s: Failed to process optical flow: %d \n", ret);
  }
  return ZOX_OK;
}

// ---- Both levels ----

OcraImpl::OcraImpl(ocra::Session& main, ocra::Session& low_res)
    : main_(kMainLevel, main), low_res_(kLowResLevel, low_res) {}

// A front that is destroyed while a session will not stop has left the instances open.
OcraImpl::~OcraImpl() { CloseUsecaseMain(); }

int32_t OcraImpl::Init() {
  if (config_.Init()) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize usecase config manager\n");
  return ZOX_OK;
}

int32_t OcraImpl::AllocScratch(const UsecaseParams& params) {
  const auto [desc_status, desc] = GetOFImageFmtDesc({params.fmt_desc.width, params.fmt_desc.height});
  if (desc_status != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get optical flow image descriptor\n");
  // The size is that of a luma image of the full frame, not of a downscaled one, and serves both
  // levels alike.
  const uint32_t size = image_fmt_desc_get_total_plane_size(&desc);
  int32_t status = main_.AllocScratch(size);
  if (status == ZOX_OK && params.low_res_en) status = low_res_.AllocScratch(size);
  // If the second level fails, the first level's buffers are released too, so the caller has
  // nothing to undo.
  if (status != ZOX_OK) FreeScratch();
  return status;
}

int32_t OcraImpl::FreeScratch() {
  if (const int32_t status = main_.FreeScratch()) {
    return ZOX_FAIL(status, "%s: Failed to delete internal intermediate buffers\n");
  }
  if (const int32_t status = low_res_.FreeScratch()) {
    return ZOX_FAIL(status, "%s: Failed to delete internal low-res intermediate buffers\n");
  }
  return ZOX_OK;
}

// The old use case is closed before the new parameters are checked, so even a rejected call leaves
// nothing open.
int32_t OcraImpl::OpenUsecaseMain(const UsecaseParams& params) {
  CloseUsecaseMain();
  if (CheckUsecaseParams(params)) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid usecase parameters\n");
  const int32_t status = OpenLevels(params);
  if (status != ZOX_OK) CloseUsecaseMain();
  return status;
}

int32_t OcraImpl::OpenLevels(const UsecaseParams& params) {
  // One record passes through both levels' flow initialisation, main level first.
  kovaOFInitRecord init_record = {};
  if (const int32_t status = main_.OpenInstances(params, config_, init_record)) return status;
  if (params.low_res_en) {
    if (const int32_t status = low_res_.OpenInstances(params, config_, init_record)) return status;
  }
  if (const int32_t status = main_.InitImages(params)) return status;
  return params.low_res_en ? low_res_.InitImages(params) : ZOX_OK;
}

void OcraImpl::CloseUsecaseMain() {
  main_.Close();
  low_res_.Close();
  prev_index_ = 0;
  ForgetPrevious();
}

int32_t OcraImpl::Process(const UsecaseParams& params, const InParams& in, const OutParams& out,
                          const ocra::utils::BufMgr& main_bufs, const ocra::utils::BufMgr& low_res_bufs) {
  // The caller's wish for reuse counts only if the last run succeeded; otherwise the previous
  // frame is downscaled again.
  const InParams frames = {.reuse_prev = in.reuse_prev && previous_valid_, .prev = in.prev, .next = in.next};
  const Level::Run main_run = {params.direction, frames, out.mv_fw, out.mv_bw, main_bufs.queue(), prev_index_};
  const Level::Run low_res_run = {params.direction,     frames,     out.mv_fw_low_res, out.mv_bw_low_res,
                                  low_res_bufs.queue(), prev_index_};
  // Cleared before anything is submitted, so that each early return below makes the next run
  // downscale its previous frame anew. The runs above have already taken what they need from the
  // flag.
  ForgetPrevious();

  CallbackMgr callbacks;  // waits on every way out
  if (const int32_t status = main_.Submit(main_run, callbacks)) return status;
  if (params.low_res_en) {
    if (const int32_t status = low_res_.Submit(low_res_run, callbacks)) return status;
  }
  const int32_t status = callbacks.WaitForCallbacks();
  // The roles swap even when the wait reports a failure; previous_valid_ then stays false, and the
  // next run fills both buffers again.
  prev_index_ = 1 - prev_index_;
  previous_valid_ = status == ZOX_OK;
  return status;
}

std::unique_ptr<OcraImpl> CreateOcraIntf(ocra::Session& main, ocra::Session& low_res) {
  std::unique_ptr<OcraImpl> engine(new (std::nothrow) OcraImpl(main, low_res));
  if (!engine) return ZOX_FAIL(nullptr, "%s: Failed to create KOVA optical flow implementation\n");
  if (engine->Init()) return ZOX_FAIL(nullptr, "%s: Failed to initialize KOVA optical flow implementation\n");
  return engine;
}

}  // namespace zod::optical_flow_ocra::impl
