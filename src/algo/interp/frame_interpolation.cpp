/*
 * Sets up and runs the interpolation of a frame between two others, block row by block row. A host
 * asks for the scratch size, lets a setup function divide the buffer, and then calls
 * FrameInterpolation once per thread or the reference form. The reference path ends in
 * DrawBlockRows, which gathers views of frames, vectors and maps into one job and draws its rows
 * through a Strips object placed in the scratch. Flags for reads outside the frame are collected
 * over all rows and logged afterwards.
 */
#include "algo/interp/frame_interpolation.h"

#include <algorithm>
#include <new>

#include "algo/core/views.h"
#include "algo/interp/frame_interpolation_sebu.h"
#include "zox/mem.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace interp = zod::algo::interp;

namespace {

// Hosts size their buffers by these, so they stay although the strips need less.
constexpr uint32_t kThreadPairScratchBytes = 387072;
// 193536 bytes for each thread.
constexpr uint32_t kThreadScratchBytes = kThreadPairScratchBytes / 2;
constexpr uint32_t kRefScratchBytes = 114688;
// A Strips object is built in either kind of scratch, so it has to fit the smaller one, here the
// 114688 bytes of the reference.
static_assert(sizeof(interp::Strips) <= std::min(kThreadScratchBytes, kRefScratchBytes));
// Keeps the part of each thread aligned as long as the start of the buffer is.
static_assert(kThreadScratchBytes % kInterpScratchAlign == 0);

bool IsThreadCount(uint32_t count) { return count == 1 || count == 2 || count == 4; }

uint8_t* BytesOf(const FrameInterpolationScratch& scratch) { return reinterpret_cast<uint8_t*>(scratch.address); }

bool CheckWidth(const char* function, const FrameBufDim& dim) {
  if (dim.width <= interp::kMaxWidth) return true;
  ZOX_LOG(ZOX_LOG_ERROR, "%s ERROR: Maximum supported width is %d but got %d\n", function, interp::kMaxWidth,
          dim.width);
  return false;
}

}  // namespace

// One and two threads both get 387072 bytes, four get 774144. Other counts are not rejected here.
uint32_t FrameInterpolationCommon_GetScratchSize(uint32_t num_threads) {
  return (num_threads == 4 ? 2 : 1) * kThreadPairScratchBytes;
}

uint32_t FrameInterpolationRef_GetScratchSize() { return kRefScratchBytes; }

uint32_t FrameInterpolation_GetScratchSize(uint32_t num_threads) {
  // 0 marks a thread count that is not supported.
  if (!IsThreadCount(num_threads)) return 0;
  return std::max(FrameInterpolationCommon_GetScratchSize(num_threads), FrameInterpolationRef_GetScratchSize());
}

// Checks nothing itself: the scratch must be valid and large enough for `num_threads`. Clears all
// of `size`, even what the threads do not use.
int FrameInterpolationCommon_SetupArgs(FrameInterpolationCommonArgs* args, uint32_t num_threads,
                                       const FrameInterpolationScratch* scratch) {
  zox_opt_memset(BytesOf(*scratch), 0, scratch->size);
  *args = {.num_threads = num_threads};
  // The limit keeps the loop inside the thread array. With four threads the last part starts at
  // 580608 and ends at 774144, exactly the size asked for.
  for (uint32_t i = 0; i < std::min(num_threads, kMaxInterpThreads); ++i) {
    args->thread[i].scratch = BytesOf(*scratch) + i * kThreadScratchBytes;
  }
  return ZOX_OK;
}

// Does not look at `size`, so the buffer must hold at least kRefScratchBytes.
int FrameInterpolationRef_SetupArgs(FrameInterpolationRefArgs* args, const FrameInterpolationScratch* scratch) {
  args->scratch = BytesOf(*scratch);
  zox_opt_memset(args->scratch, 0, kRefScratchBytes);
  return ZOX_OK;
}

int FrameInterpolation_SetupArgs(FrameInterpolationArgs* args, uint32_t num_threads,
                                 const FrameInterpolationScratch* scratch) {
  // Null pointers are ruled out before the checks below read through them.
  if (!IsThreadCount(num_threads) || args == nullptr || scratch == nullptr) return ZOX_FAILED;
  if (scratch->size < FrameInterpolation_GetScratchSize(num_threads)) return ZOX_FAILED;
  // The parts are aligned only relative to the start, so an unaligned address is refused.
  if (scratch->address == 0 || !zox::IsAligned(scratch->address, kInterpScratchAlign)) return ZOX_FAILED;
  // The reference shares its scratch with thread 0, so the two must not run at the same time on
  // the same arguments.
  args->ref.scratch = BytesOf(*scratch);  // cleared with the rest
  return FrameInterpolationCommon_SetupArgs(&args->common, num_threads, scratch);
}

int FrameInterpolation(const FrameInterpolationParams* params, const FrameInterpolationCommonArgs* args,
                       int32_t thread_index) {
  if (params == nullptr || args == nullptr || !IsThreadCount(args->num_threads)) return ZOX_FAILED;
  // The index picks the thread's own scratch, so each thread of a frame must pass a different one.
  if (thread_index < 0 || static_cast<uint32_t>(thread_index) >= args->num_threads) return ZOX_FAILED;
  if (!CheckWidth(__func__, *params->dim)) return ZOX_FAILED;
  return FrameInterpolationCommon_mt(params, args, thread_index);
}

int FrameInterpolation_Ref(const FrameInterpolationParams* params, const FrameInterpolationArgs* args,
                           uint32_t thread_index) {
  if (params == nullptr || args == nullptr) return ZOX_FAILED;
  // Thread 0 draws the whole frame; the others return success without doing anything, so a host
  // can call this from all its threads.
  return thread_index == 0 ? ZOD_FrameInterpolationCommon(params, &args->ref) : ZOX_OK;
}

int ZOD_FrameInterpolationCommon(const FrameInterpolationParams* params, const FrameInterpolationRefArgs* args) {
  if (params->block_size != interp::kBlockSize) {
    ZOX_LOG(ZOX_LOG_ERROR, "ERROR: SEBU currently does not support block size !=8\n");
    return ZOX_FAILED;
  }
  if (!CheckWidth(__func__, *params->dim)) return ZOX_FAILED;

  // Starting at row 0 with a step of 1 covers all rows in one call.
  const interp::Outside outside = interp::DrawBlockRows(*params, interp::kReferenceRules, 0, 1, args->scratch);
  interp::ReportCandidatesOutOfRange(outside);
  // One report is enough, whichever of the two directions left the window.
  if ((outside.next | outside.previous) & interp::kWindowOutside) interp::ReportWindowOutside();
  return ZOX_OK;
}

namespace zod::algo::interp {

mc::Plane<const uint8_t> MapView(const MvArrDesc_s& map) {
  // The stride comes from kMvRowElements and not from the columns in use, so a map cropped to
  // fewer columns still steps over full rows.
  return {static_cast<const uint8_t*>(map.data), 2 * kMvRowElements, map.rows, map.cols};
}

// Draws every `row_step`-th row from `first_row` on: 1 and 4 give rows 1, 5, 9 and so on, so
// callers with different first rows share a frame without overlap. `scratch` must be aligned,
// large enough for Strips and used by no other call meanwhile.
Outside DrawBlockRows(const FrameInterpolationParams& params, Rules rules, int first_row, int row_step,
                      uint8_t* scratch) {
  const FrameBufDim& dim = *params.dim;
  // A field may be larger than the frame; the blocks beyond it have no pixels.
  const int rows = std::min<int>(params.mv_backward->rows, zox::DivUp(dim.height, kBlockSize));
  // Rounded up, so a partly filled last block is drawn too: a width of 1084 needs 136 columns. The
  // columns are also limited to what a row of a field can hold.
  const int cols = std::min<int>({params.mv_backward->cols, kMvRowElements, zox::DivUp<int>(dim.width, kBlockSize)});
  if (cols <= 0) return {};
  const auto on_grid = [=](const MvArrDesc_s* field) {
    // Same data, smaller size. The forward vectors and both maps get the grid taken from the
    // backward field, so they must cover it.
    return MvArrDesc_s{.data = field->data, .rows = static_cast<int16_t>(rows), .cols = static_cast<int16_t>(cols)};
  };
  const auto source = [&](const FrameBuf* frame, const MvArrDesc_s* vectors, int scale) {
    return Source{LumaView(*frame, dim), ChromaView(*frame, dim), MvView(on_grid(vectors)), scale};
  };
  // The scales of the two sources add up to a full phase: at a quarter of the way, forward vectors
  // count for one quarter and backward ones for three.
  const Interpolation job = {.next = source(params.next, params.mv_backward, mc::kFullPhase - params.t),
                             .previous = source(params.prev, params.mv_forward, params.t),
                             .blend_map = MapView(on_grid(params.blend_map)),
                             .fallback_map = MapView(on_grid(params.fb_map)),
                             .fallback_phase = params.t_lfb,
                             .gains = {params.settings->weight_gain, params.settings->grad_gain},
                             .rules = rules,
                             .out_luma = LumaView(*params.out, dim),
                             .out_chroma = ChromaView(*params.out, dim)};

  // Built in place, so nothing is allocated or freed. The same strips serve all rows of this call.
  Strips* strips = new (scratch) Strips;
  Outside all;
  for (int row = first_row; row < rows; row += row_step) {
    const Outside outside = InterpolateBlockRow(job, row, strips);
    // The flags are only ever added, so one block outside is enough to mark the whole call.
    all.next |= outside.next;
    all.previous |= outside.previous;
  }
  return all;
}

// Called once with the collected flags, so each direction is logged at most once per call and not
// once per block.
void ReportCandidatesOutOfRange(Outside outside) {
  constexpr char kName[] = "get_mv_9candidates";
  if (outside.next & kVisiblePartOutside) ZOX_LOG(ZOX_LOG_ERROR, "%s: mv_bw_scaled not in frame range\n", kName);
  if (outside.previous & kVisiblePartOutside) ZOX_LOG(ZOX_LOG_ERROR, "%s: mv_fw_scaled not in frame range\n", kName);
}

void ReportWindowOutside() {
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Error: Candidate clipping is not supported\n", "unidir_blend_mod");
}

}  // namespace zod::algo::interp
