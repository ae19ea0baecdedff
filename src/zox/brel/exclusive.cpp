// The handle with an engine session of its own. Sleeping closes the session, and its vote is lost with it.
#include <new>

#include "zox/brel/handle.h"
#include "zox/brel/impl_v3p0.h"
#include "zox/os/log.h"

namespace zox::breldma_app {
namespace {

class ExclusiveHandle final : public BreldmaHandle {
 public:
  Status Open(const UsecaseParams&, const UsecaseParams& requested, const BufDesc& scratch) override {
    return OpenDmaApp(requested, scratch);
  }
  Status Close() override { return CloseDmaApp(); }
  Status Encode(const UsecaseParams& usecase, const image_t& linear, image_t& brel) override {
    return session_.Encode(usecase, linear, brel);
  }
  Status Decode(const UsecaseParams& usecase, const image_t& brel, image_t& linear) override {
    return session_.Decode(usecase, brel, linear);
  }
  Status Pad(const UsecaseParams& usecase, image_t& brel, const PaddingParams& padding) override {
    return session_.Pad(usecase, brel, padding);
  }
  Status Vote(const VoteParams& vote) override { return session_.Vote(vote); }
  Status EnterSleep() override { return CloseDmaApp(); }
  Status ExitSleep() override { return OpenDmaApp(usecase_, scratch_); }
  bool IsOpen() const override { return session_.IsOpen(); }

 private:
  Status OpenDmaApp(const UsecaseParams& usecase, const BufDesc& scratch) {
    if (const Status status = session_.Open(usecase, scratch)) {
      return ZOX_FAIL(status, "%s: Failed to open BRELDMA app\n");
    }
    usecase_ = usecase;
    scratch_ = scratch;
    return ZOX_OK;
  }

  Status CloseDmaApp() {
    if (const Status status = session_.Close()) return ZOX_FAIL(status, "%s: Failed to close BRELDMA app\n");
    return ZOX_OK;
  }

  ImplV3p0 session_;
  UsecaseParams usecase_;  // kept, with the scratch, for waking up
  BufDesc scratch_;
};

}  // namespace

std::unique_ptr<BreldmaHandle> MakeExclusiveHandle() {
  return std::unique_ptr<BreldmaHandle>(new (std::nothrow) ExclusiveHandle);
}

}  // namespace zox::breldma_app
