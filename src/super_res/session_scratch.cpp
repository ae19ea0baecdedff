// The session's scratch: how much it needs, and taking and returning it. The networks are loaded while it is held.
#include <algorithm>

#include "super_res/limits.h"
#include "super_res/session.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

using namespace zod::super_res;

namespace {

constexpr uint32_t kStacksSize = 3 * kThreadStackSize + ZOX_THREAD_STACK_ALIGN;

// Of the format with the widest samples.
int32_t get_algo_image_size(const super_res_limits_t& limits, uint32_t width, uint32_t height, uint32_t& size) {
  const uint32_t stride = super_res_limits_get_upper_compliant_stride(&limits, 2 * width);
  image_fmt_desc_t desc;
  if (const int32_t status = image_fmt_get_desc_(IMAGE_FMT_P010, width, height, stride, height, false, &desc)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get algo image format descriptor, ret: %d\n", status);
  }
  size = image_fmt_desc_get_total_plane_size(&desc);
  return ZOX_OK;
}

// Room for any internal image of one side, lying or standing, wherever it starts.
int32_t get_worst_case_algo_image_size(const super_res_ctx_impl* session,
                                       decltype(super_res_algo_get_worst_case_in_limits) get_limits, uint32_t& size) {
  if (!IsAlive(session)) return ZOX_FAIL(ZOX_FAILED, "%s: Received uninitialized/NULL args\n");
  super_res_limits_t limits;
  get_limits(&session->algo, &limits);
  if (zox::breldma_app::BreldmaApp::Supported()) {
    super_res_limits_t dma_limits;
    if (const int32_t status = super_res_dma_get_worst_case_limits(&dma_limits)) return status;
    super_res_limits_get_intersection(&limits, &dma_limits, &limits);
  }
  uint32_t lying = 0, standing = 0;
  if (const int32_t status = get_algo_image_size(limits, limits.max_width, limits.max_height, lying)) return status;
  if (const int32_t status = get_algo_image_size(limits, limits.max_height, limits.max_width, standing)) return status;
  size = zox::AlignUp(std::max(lying, standing), limits.addr_alignment) + limits.addr_alignment;
  return ZOX_OK;
}

int32_t super_res_set_scratch_common(super_res_ctx_impl& session) {
  uint32_t sizes[kSuperResNumScratch];
  if (const int32_t status = super_res_get_scratch_req(&session, sizes, kSuperResNumScratch)) {
    return ZOX_FAIL(status, "%s: Unable to get scratch buffer requirements\n");
  }
  for (uint32_t i = 0; i < kSuperResNumScratch; ++i) {
    const buf_desc_t& buf = session.scratch.descs[i];
    const uint32_t usable = buf.size - std::min(buf.offset, buf.size);
    if (usable < sizes[i]) {
      return ZOX_FAIL(ZOX_INVALID_SCRATCH,
                      "%s: Incorrect buffer %d in scratch group, expecting size at least: %lu, got: %lu\n", i, sizes[i],
                      usable);
    }
  }
  if (const int32_t status = buf_desc_grp_map_get(&session.scratch, /*clean_on_unmap=*/false)) {
    return ZOX_FAIL(ZOX_INVALID_SCRATCH, "%s: Unable to map scratch group, ret: %d\n", status);
  }
  if (const int32_t status = super_res_algo_prepare(&session.algo)) {
    buf_desc_grp_unmap(&session.scratch);
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to prepare the algo context, ret: %d\n", status);
  }
  session.state = SUPER_RES_PREPARED;
  return ZOX_OK;
}

int32_t TakeScratch(const char* reporter, super_res_ctx_impl& session, const buf_desc_t* bufs) {
  if (const int32_t status = buf_desc_grp_init(&session.scratch, bufs, kSuperResNumScratch)) {
    return ZOX_FAIL_AS(reporter, ZOX_NO_MEMORY, "%s: Unable to create buffer descriptor group, ret: %d\n", status);
  }
  const int32_t status = super_res_set_scratch_common(session);
  if (status != ZOX_OK) buf_desc_grp_destroy(&session.scratch);
  return status;
}

int32_t CheckTakesScratch(const char* reporter, const super_res_ctx_impl& session) {
  if (session.state == SUPER_RES_INITIALIZED) return ZOX_OK;
  return ZOX_FAIL_AS(reporter, ZOX_WRONG_STATE, "%s: Attempting to set scratch from incorrect state\n");
}

}  // namespace

uint32_t super_res_get_num_scratch_req(const super_res_ctx_impl*) { return kSuperResNumScratch; }

int32_t super_res_get_scratch_req(const super_res_ctx_impl* session, uint32_t* sizes, uint32_t count) {
  if (sizes == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  if (count < kSuperResNumScratch) return ZOX_FAIL(ZOX_FAILED, "%s: Requirement array too small\n");
  uint32_t in_size = 0, out_size = 0;
  if (const int32_t status =
          get_worst_case_algo_image_size(session, super_res_algo_get_worst_case_in_limits, in_size) |
          get_worst_case_algo_image_size(session, super_res_algo_get_worst_case_out_limits, out_size)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to get worst case image size, ret: %d\n", status);
  }
  if (const int32_t status = super_res_algo_get_scratch_size(&session->algo, &sizes[kAlgoScratch])) {
    return ZOX_FAIL(status, "%s: Failed to get algo scratch size, ret: %d\n", status);
  }
  sizes[kSessionScratch] = kStacksSize + 2 * (in_size + out_size);
  const auto [size, alignment] = super_res_dma_get_scratch_prop();
  sizes[kDmaScratch] = alignment != 0 ? zox::AlignDown(size + alignment, alignment) : 0;
  return ZOX_OK;
}

int32_t super_res_set_scratch_from_buf_desc_arr(super_res_ctx_impl* session, const buf_desc_t* bufs, uint32_t count) {
  ZOX_TRACE("%s\n");
  if (session == nullptr || bufs == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  if (const int32_t status = CheckTakesScratch(__func__, *session)) return status;
  if (count < kSuperResNumScratch) {
    return ZOX_FAIL(ZOX_INVALID_SCRATCH, "%s: Scratch buffer descriptor array too small\n");
  }
  return TakeScratch(__func__, *session, bufs);
}

int32_t super_res_set_scratch_from_buf_desc_grp(super_res_ctx_impl* session, const buf_desc_grp_t* group,
                                                uint32_t first) {
  ZOX_TRACE("%s\n");
  if (session == nullptr || group == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  if (group->descs == nullptr || uint64_t{first} + kSuperResNumScratch > group->num_descs) {
    return ZOX_FAIL(ZOX_INVALID_SCRATCH, "%s: Scratch buffer descriptor group too small\n");
  }
  if (const int32_t status = CheckTakesScratch(__func__, *session)) return status;
  return TakeScratch(__func__, *session, group->descs + first);
}

int32_t super_res_unset_scratch(super_res_ctx_impl* session) {
  ZOX_TRACE("%s\n");
  if (session == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  if (session->state != SUPER_RES_PREPARED) {
    return ZOX_FAIL(ZOX_WRONG_STATE,
                    "%s: Attempting to unset scratch from incorrect state, SuperResmust be closed first.\n");
  }
  if (const int32_t status = buf_desc_grp_unmap(&session->scratch)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to unmap scratch group, ret: %d\n", status);
  }
  if (const int32_t status = super_res_algo_unprepare(&session->algo)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to unprepare algo, ret: %d\n", status);
  }
  buf_desc_grp_destroy(&session->scratch);
  session->state = SUPER_RES_INITIALIZED;
  return ZOX_OK;
}
