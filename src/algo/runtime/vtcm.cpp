#include <algorithm>

#include "compute_resource.h"
#include "zod_vtcm.h"
#include "zox/os/log.h"

namespace {

constexpr uint32_t kDefaultReserveTimeoutUs = 500;

static_assert(sizeof(compute_res_attr_t) == sizeof(zod_vtcm_ctx::attr) && alignof(compute_res_attr_t) == 4);
compute_res_attr_t* AttrOf(zod_vtcm_ctx* ctx) { return reinterpret_cast<compute_res_attr_t*>(ctx->attr); }

// Makes a call of the manager, if the platform has it.
template <class Function, class... Args>
bool Succeeds(Function* call, Args... args) {
  return call != nullptr && call(args...) == 0;
}

// Gets the context its handle, and unless it is persistent the block with it.
bool AcquireHandle(zod_vtcm_ctx* ctx, uint32_t timeout_us) {
  ctx->handle = compute_res.acquire != nullptr ? compute_res.acquire(AttrOf(ctx), timeout_us) : 0;
  return ctx->handle != 0;
}

void GiveBlockBack(const zod_vtcm_ctx* ctx) {
  const auto release = ctx->persistent ? compute_res.release_cached : compute_res.release;
  if (release != nullptr) release(ctx->handle);
}

template <class Request>
Request Combine(const Request& a, const Request& b) {
  const auto least = [](const Request& request) { return request.min_size != 0 ? request.min_size : request.size; };
  const uint32_t size = std::max(a.size, b.size);
  const uint32_t min_size = std::max(least(a), least(b));
  return {size, min_size == size ? 0 : min_size, std::max(a.min_page_size, b.min_page_size)};
}

}  // namespace

int32_t zod_vtcm_get_info(zod_vtcm_info* info) {
  if (info == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Null zod_vtcm_info received");
  uint32_t total_size = 0, free_size = 0;
  compute_res_vtcm_layout_t layout{}, free_layout{};
  if (!Succeeds(compute_res.query_VTCM, 0u, &total_size, &layout, &free_size, &free_layout)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Error querying VTCM resource with PLON_compute_res_query_VTCM");
  }

  zod_vtcm_info best{};
  for (uint32_t i = 0; i < std::min(layout.count, COMPUTE_RES_MAX_PAGE_ENTRIES); ++i) {
    const auto [page_size, reported_count] = layout.pages[i];
    if (page_size == 0) continue;
    // Of a run too long for a 32-bit size, as many pages count as fit.
    const uint32_t page_count = std::min(reported_count, UINT32_MAX / page_size);
    if (page_size * page_count > best.size) best = {page_size * page_count, page_size, page_count};
  }
  if (best.size == 0) return ZOX_FAIL(ZOX_FAILED, "%s: No valid pages defined by PLON_compute_res_query_VTCM");

  *info = best;
  ZOX_TRACE("%s: Available vtcm: max_page_size %lu page_count %lu size %lu", best.max_page_size, best.page_count,
            best.size);
  return ZOX_OK;
}

void zod_vtcm_combine_req(zod_vtcm_req* out, const zod_vtcm_req* a, const zod_vtcm_req* b) {
  if (out != nullptr) *out = a != nullptr && b != nullptr ? Combine(*a, *b) : zod_vtcm_req{};
}

void zod_vtcm_combine_params(zod_vtcm_params* out, const zod_vtcm_params* a, const zod_vtcm_params* b) {
  if (out == nullptr) return;
  zod_vtcm_params both{};
  if (a != nullptr && b != nullptr) {
    both = Combine(*a, *b);
    both.persistent = a->persistent || b->persistent;
  }
  *out = both;
}

int32_t zod_vtcm_init(zod_vtcm_ctx* ctx, const zod_vtcm_params* params) {
  if (ctx == nullptr || params == nullptr)
    return ZOX_FAIL(ZOX_NULL_ARG, "%s: Null zod_vtcm context or parameters received");
  *ctx = {};
  ZOX_TRACE("%s: Requesting vtcm: size %lu min_page_size %lu min_size %lu persistent pointer %lu", params->size,
            params->min_page_size, params->min_size, params->persistent);
  if (params->size == 0) {
    ctx->no_vtcm = 1;
    return ZOX_OK;
  }

  const bool persistent = params->persistent != 0;
  if (!Succeeds(compute_res.attr_init, AttrOf(ctx)))
    return ZOX_FAIL(ZOX_FAILED, "%s: PLON_compute_res_attr_init failed");
  if (!Succeeds(compute_res.attr_set_vtcm_param_v2, AttrOf(ctx), params->size, params->min_page_size,
                params->min_size)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: PLON_compute_res_attr_set_vtcm_param_v2 failed");
  }
  if (!Succeeds(compute_res.attr_set_cache_mode, AttrOf(ctx), persistent)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: PLON_compute_res_attr_set_cache_mode failed");
  }
  if (persistent && !AcquireHandle(ctx, params->timeout_valid ? params->timeout_us : kDefaultReserveTimeoutUs)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: PLON_compute_res_acquire failed");
  }
  ctx->persistent = persistent;
  return ZOX_OK;
}

void zod_vtcm_destroy(zod_vtcm_ctx* ctx) {
  if (ctx == nullptr) return;
  if (ctx->acquired) zod_vtcm_release(ctx);
  if (ctx->persistent && compute_res.release != nullptr) compute_res.release(ctx->handle);
  *ctx = {};
}

int32_t zod_vtcm_acquire(zod_vtcm_ctx* ctx, uint32_t timeout_us) {
  if (ctx == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Null zod_vtcm context received");
  if (ctx->acquired) ZOX_TRACE("%s: Vtcm resource already aquired");
  if (ctx->acquired || ctx->no_vtcm) {
    ctx->acquired = 1;
    return ZOX_OK;
  }

  if (ctx->persistent) {
    if (!Succeeds(compute_res.acquire_cached, ctx->handle, timeout_us)) {
      return ZOX_FAIL(ZOX_FAILED, "%s: PLON_compute_res_acquire_cached failed");
    }
  } else if (!AcquireHandle(ctx, timeout_us)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: PLON_compute_res_acquire failed");
  }

  void* address = nullptr;
  uint32_t size = 0;
  if (!Succeeds(compute_res.attr_get_vtcm_ptr_v2, AttrOf(ctx), &address, &size)) {
    GiveBlockBack(ctx);
    return ZOX_FAIL(ZOX_FAILED, "%s: PLON_compute_res_attr_get_vtcm_ptr_v2 failed");
  }
  ctx->address = address;
  ctx->size = size;
  ctx->acquired = 1;
  return ZOX_OK;
}

void zod_vtcm_release(zod_vtcm_ctx* ctx) {
  if (ctx == nullptr) return ZOX_ERROR("%s: Null zod_vtcm context received");
  if (!ctx->acquired) return ZOX_TRACE("%s: Nothing to do, no Vtcm resource already aquired");
  if (!ctx->no_vtcm) GiveBlockBack(ctx);
  ctx->address = nullptr;
  ctx->size = 0;
  ctx->acquired = 0;
}

uint32_t zod_vtcm_acquired(const zod_vtcm_ctx* ctx) { return ctx != nullptr ? ctx->acquired : 0; }

void* zod_vtcm_get_ptr(zod_vtcm_ctx* ctx) {
  return ctx != nullptr ? ctx->address : ZOX_FAIL(nullptr, "%s: Null zod_vtcm context received");
}

const void* zod_vtcm_get_const_ptr(const zod_vtcm_ctx* ctx) {
  return ctx != nullptr ? ctx->address : ZOX_FAIL(nullptr, "%s: Null zod_vtcm context received");
}

uint32_t zod_vtcm_get_size(const zod_vtcm_ctx* ctx) {
  return ctx != nullptr ? ctx->size : ZOX_FAIL(0, "%s: Null zod_vtcm context received");
}
