// The decoder of compressed frames, which this platform does not have: it refuses all work.
#include <new>

#include "zox/os/log.h"
#include "zox/pixel_pipe/engine.h"

namespace zox::pixel_pipe {
namespace {

// Logs the refusal and yields ZOX_FAILED, so an override can refuse in a single return.
Status LogErrorMessage() { return ZOX_FAIL(ZOX_FAILED, "%s: %s engine not supported\n", "Breld"); }

// Such an object can be created, but opening a use case on it fails.
class BreldEngineImpl final : public PixelPipeEngineImpl {
 public:
  Status OpenUsecaseImpl(const UsecaseParams&, const BufDesc&) override { return LogErrorMessage(); }
  Status CloseUsecaseImpl() override { return LogErrorMessage(); }
  // No transfer ever runs, so no cache work is asked for.
  bool CacheCleanRequired(CacheClean) const override { return false; }
  TransferPlanesDesc PrepareTransferPlanesDescImpl(const image_t&, const image_t&,
                                                   const TransferPlanesOpts&) const override {
    // Only the status is set. The image pointers keep their null defaults, so test the status
    // before using them.
    return {LogErrorMessage()};
  }
  Status ActivateRoiModeImpl(const image_t&, const RoiModeOpts&) override { return LogErrorMessage(); }
  Status DeActivateRoiModeImpl(const RoiModeOpts&) override { return LogErrorMessage(); }
  Status TransferRoiImpl(const image_t&, const RoiDesc&, const LinearRegionDesc&, const RoiModeOpts&,
                         const TransferRoiOpts&) override {
    return LogErrorMessage();
  }
  Status WaitImpl(const TransferRoiOpts&) override { return LogErrorMessage(); }
  Status Vote(const VoteParams&) override { return LogErrorMessage(); }
  // Sleeping and waking succeed, since there is nothing here to power down or restore.
  Status EnterSleep() override { return ZOX_OK; }
  Status ExitSleep() override { return ZOX_OK; }
};

// The yes-or-no questions answer false without logging, which suits a caller that is only probing.
// The limit queries log an error and return empty values beside the failed status.
class BreldEngines final : public EngineFamily {
 public:
  bool EngineSupported() const override { return false; }
  bool EngineIsAsync(Engine) const override { return false; }
  bool PixelPipeConfigSupported(const PixelPipeConfig&) const override { return false; }
  std::pair<Status, ImageLimits> GetImageLimits(const PixelPipeConfig&) const override {
    return {LogErrorMessage(), {}};
  }
  std::pair<Status, RoiLimits> GetRoiLimits(const PixelPipeConfig&) const override { return {LogErrorMessage(), {}}; }
  std::pair<Status, uint32_t> GetEfficientRoiWidth(const PixelPipeConfig&) const override {
    return {LogErrorMessage(), 0};
  }
  std::pair<Status, uint32_t> GetThreadSliceRowAlignment(const PixelPipeConfig&) const override {
    return {LogErrorMessage(), 0};
  }
  std::unique_ptr<PixelPipeEngineImpl> CreateEngine() const override {
    // Null means only that memory is short. Lack of support shows later, in OpenUsecaseImpl.
    return std::unique_ptr<PixelPipeEngineImpl>(new (std::nothrow) BreldEngineImpl);
  }
};

}  // namespace

const EngineFamily& BreldFamily() {
  // The family has no state, so one constant object serves all callers, who must not delete it.
  static constexpr BreldEngines family;
  return family;
}

}  // namespace zox::pixel_pipe
