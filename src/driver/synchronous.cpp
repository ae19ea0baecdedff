/*
 * Forwards the operations of the public class to impl::Impl, so that callers of the header need
 * not see the engines, the vote or the pipelines. Init creates the Impl and keeps it only on
 * success; until then the forwarding operations return ZOX_FAILED. GetMaxInOutReq needs no Impl,
 * since it answers from constants.
 */
#include "driver/synchronous.h"

#include "driver/synchronous_impl.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::synchronous {

// Both are defined here because the header only declares Impl, and unique_ptr needs the complete
// type to destroy it.
ZodDriverSynchronous::ZodDriverSynchronous() = default;
ZodDriverSynchronous::~ZodDriverSynchronous() = default;

int ZodDriverSynchronous::Init(const zod_driver_params_t& params) {
  // On a repeated Init, the earlier Impl is destroyed once the new one is constructed, but before
  // that one is initialized.
  impl_ = std::make_unique<impl::Impl>();
  if (const int status = impl_->Init(params)) {
    // The other operations test only the pointer, so an Impl that is half initialized must not
    // stay behind it.
    impl_.reset();
    return ZOX_FAIL(status, "%s: Failed to initialize impl\n");
  }
  return ZOX_OK;
}

int ZodDriverSynchronous::GetNumScratchReq(const zod_driver_usecase_params_t& worst_case, int& num) const {
  return impl_ ? impl_->GetNumScratchReq(worst_case, num) : ZOX_FAILED;
}

int ZodDriverSynchronous::GetScratchReq(const zod_driver_usecase_params_t& worst_case, zod_buf_prop_t* props,
                                        int num_props) {
  return impl_ ? impl_->GetScratchReq(worst_case, props, num_props) : ZOX_FAILED;
}

int ZodDriverSynchronous::SetScratch(const zod_driver_usecase_params_t& worst_case, zod_buf_desc_t* bufs,
                                     int num_bufs) {
  return impl_ ? impl_->SetScratch(worst_case, bufs, num_bufs) : ZOX_FAILED;
}

int ZodDriverSynchronous::UnsetScratch() { return impl_ ? impl_->UnsetScratch() : ZOX_FAILED; }

int ZodDriverSynchronous::OpenUsecase(const zod_driver_usecase_params_t& usecase) {
  return impl_ ? impl_->OpenUsecase(usecase) : ZOX_FAILED;
}

int ZodDriverSynchronous::CloseUsecase() { return impl_ ? impl_->CloseUsecase() : ZOX_FAILED; }

int ZodDriverSynchronous::Reset() { return impl_ ? impl_->Reset() : ZOX_FAILED; }

int ZodDriverSynchronous::EnterSleep() { return impl_ ? impl_->EnterSleep() : ZOX_FAILED; }

int ZodDriverSynchronous::ExitSleep() { return impl_ ? impl_->ExitSleep() : ZOX_FAILED; }

int ZodDriverSynchronous::GetInOutReqToSteadyState(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const {
  return impl_ ? impl_->GetInOutReqToSteadyState(dyn, req) : ZOX_FAILED;
}

int ZodDriverSynchronous::GetInOutReq(const zod_dynamic_ctrls_t& dyn, int num_in_avail, bool eos, InOutReq& req) const {
  return impl_ ? impl_->GetInOutReq(dyn, num_in_avail, eos, req) : ZOX_FAILED;
}

int ZodDriverSynchronous::GetMaxInOutReq(InOutReq& req) const {
  // These are the bounds that ValidateInOutReq holds each requirement to, whatever the use case.
  req = {kMaxInputs, kMaxOutputs};
  return ZOX_OK;
}

// Without an Impl no stream can have ended, so the answer is false and not a failure.
bool ZodDriverSynchronous::IsDraining() const { return impl_ && impl_->IsDraining(); }

int ZodDriverSynchronous::Process(const InParams& in, const OutParams& out,
                                  zod_driver_out_release_meta_t& release_meta) {
  return impl_ ? impl_->Process(in, out, release_meta) : ZOX_FAILED;
}

}  // namespace zod::driver::synchronous
