/*
 * Tells the engines which image and motion field buffers of the driver data they may reach, and
 * empties their lists again. RegisterDataBufs offers the batches to the downscaler and then to the
 * optical flow, passing over an engine that is absent. The first failure ends the walk, and
 * DeRegisterDataBufs then takes back what was already registered. The lists live in the modules
 * and nothing is remembered here, so deregistration needs no driver data.
 */
#include "driver/register_bufs.h"

#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

using zod::ocra::BufType;

zod::ocra::BufDesc ToOcraBuf(BufType type, const zod_buf_desc_t& buf) { return {type, buf.fd, buf.address, buf.size}; }

// Serves any module that has RegisterBuf. It returns at the first refusal and leaves the earlier
// images of the batch registered; undoing them is up to RegisterDataBufs. An empty batch succeeds.
template <typename Module>
int RegisterImages(Module& module, const ImageBatch& batch) {
  for (int i = 0; i < batch.size(); ++i) {
    if (const int status = module.RegisterBuf(ToOcraBuf(BufType::kImage, batch.buf(i)))) return status;
  }
  return ZOX_OK;
}

int RegisterDownScalerImageBatch(DownScaler& downscaler, const ImageBatch& batch) {
  const int status = RegisterImages(downscaler, batch);
  if (status != ZOX_OK) ZOX_ERROR("%s: Failed to register downscaler image batch\n");
  return status;
}

int RegisterOpticalFlowImageBatch(OpticalFlow& optical_flow, const ImageBatch& batch) {
  const int status = RegisterImages(optical_flow, batch);
  if (status != ZOX_OK) ZOX_ERROR("%s: Failed to register optical flow image batch\n");
  return status;
}

// An element holds up to four fields: two directions, each at two resolutions. The table pairs
// each with the name that the log shows if it is refused.
int RegisterOpticalFlowMbi(OpticalFlow& optical_flow, const OpticalFlowMbi& element) {
  const struct {
    const char* name;
    const zod_mbi_t* mbi;
  } fields[] = {
      {"forward", element.primary().Get(OpticalFlowMbi::kForward)},
      {"backward", element.primary().Get(OpticalFlowMbi::kBackward)},
      {"forward low-res", element.low_res().Get(OpticalFlowMbi::kForward)},
      {"backward low-res", element.low_res().Get(OpticalFlowMbi::kBackward)},
  };
  for (const auto& [name, mbi] : fields) {
    // A field that the element lacks is no error: with no low-resolution pair, two buffers are
    // registered and the element succeeds.
    if (mbi == nullptr) continue;
    if (const int status = optical_flow.RegisterBuf(ToOcraBuf(BufType::kMetadata, mbi->buf))) {
      return ZOX_FAIL(status, "%s: Failed to register %s MBI\n", name);
    }
  }
  return ZOX_OK;
}

int RegisterOpticalFlowMbiBatch(OpticalFlow& optical_flow, const OpticalFlowMbiBatch& batch) {
  for (int i = 0; i < batch.size(); ++i) {
    if (const int status = RegisterOpticalFlowMbi(optical_flow, *batch.Get(i))) {
      return ZOX_FAIL(status, "%s: Failed to register optical flow MBI batch\n");
    }
  }
  return ZOX_OK;
}

// An absent engine has nothing to forget and counts as success, so DeRegisterDataBufs can ask for
// every engine without testing for it.
template <typename Module>
int DeRegister(Module* module, const char* name) {
  const int status = module != nullptr ? module->DeRegisterBufs() : ZOX_OK;
  if (status != ZOX_OK) ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to deregister %s buffers\n", "DeRegisterDataBufs", name);
  return status;
}

}  // namespace

int RegisterDataBufs(const DriverData& data, DriverModules& modules) {
  // Clears all engines, not just the one that refused: if the optical flow fails, the downscaler
  // already holds its three batches. The result of the clearing is dropped, so the caller gets the
  // status of the first failure.
  const auto give_up = [&](int status, const char* batch_name, const char* module_name) {
    DeRegisterDataBufs(modules);
    return ZOX_FAIL(status, "%s: Failed to register %s to %s\n", batch_name, module_name);
  };

  struct NamedBatch {
    const char* name;
    const ImageBatch& images;
  };
  const NamedBatch copy{"in copy image batch", data.in_copy_image};
  const NamedBatch downshift{"in downshift image batch", data.in_downshift_image};
  const NamedBatch linear{"in linear image batch", data.in_linear_image};

  if (DownScaler* downscaler = modules.downscaler()) {
    for (const NamedBatch& batch : {copy, downshift, linear}) {
      if (const int status = RegisterDownScalerImageBatch(*downscaler, batch.images)) {
        return give_up(status, batch.name, kDownScalerName);
      }
    }
  }
  if (OpticalFlow* optical_flow = modules.optical_flow()) {
    // The downshift batch goes to the downscaler alone.
    for (const NamedBatch& batch : {copy, linear}) {
      if (const int status = RegisterOpticalFlowImageBatch(*optical_flow, batch.images)) {
        return give_up(status, batch.name, kOpticalFlowName);
      }
    }
    if (const int status = RegisterOpticalFlowMbiBatch(*optical_flow, data.optical_flow_mbi)) {
      return give_up(status, "optical flow MBI batch", kOpticalFlowName);
    }
  }
  return ZOX_OK;
}

// FINT and MVR get nothing from RegisterDataBufs but are cleared as well. A failure ends the walk,
// and the engines after it keep their lists.
int DeRegisterDataBufs(DriverModules& modules) {
  if (const int status = DeRegister(modules.fint(), kFintName)) return status;
  if (const int status = DeRegister(modules.mvr(), kMvrName)) return status;
  if (const int status = DeRegister(modules.downscaler(), kDownScalerName)) return status;
  return DeRegister(modules.optical_flow(), kOpticalFlowName);
}

}  // namespace zod::driver::impl
