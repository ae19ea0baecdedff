#include "super_res/session.h"

#include <memory>
#include <new>

#include "zox/os/log.h"

using namespace zod::super_res;
using zox::breldma_app::BreldmaApp;

uint32_t super_res_get_ctx_size() { return sizeof(super_res_ctx_impl); }

int32_t super_res_init(super_res_ctx_impl** session, uint32_t, void* memory) {
  ZOX_TRACE("%s\n");
  if (session == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  *session = nullptr;
  std::unique_ptr<super_res_ctx_impl> owner(memory == nullptr ? new (std::nothrow) super_res_ctx_impl{} : nullptr);
  super_res_ctx_impl* ctx = memory == nullptr ? owner.get() : new (memory) super_res_ctx_impl{};
  if (ctx == nullptr) return ZOX_FAIL(ZOX_NO_MEMORY, "%s: Unable to allocate context\n");

  if (const int32_t status = super_res_algo_init(&ctx->algo)) {
    return ZOX_FAIL(status, "%s: Failed to initialize algo ctx, ret: %d\n", status);
  }
  if (const int32_t status = BreldmaApp::Supported() ? super_res_dma_init(&ctx->dma) : ZOX_OK) {
    super_res_algo_destroy(&ctx->algo);
    return status;
  }
  ctx->owned = owner.release() != nullptr;
  ctx->state = SUPER_RES_INITIALIZED;
  *session = ctx;
  return ZOX_OK;
}

int32_t super_res_term(super_res_ctx_impl* session) {
  ZOX_TRACE("%s\n");
  if (session == nullptr) return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received NULL args");
  if (session->state != SUPER_RES_INITIALIZED) {
    return ZOX_FAIL(ZOX_WRONG_STATE, "%s: Attempting to terminate SuperRes from incorrect state\n");
  }
  super_res_dma_destroy(&session->dma);
  super_res_algo_destroy(&session->algo);
  session->state = SUPER_RES_DESTROYED;
  if (session->owned) delete session;
  return ZOX_OK;
}
