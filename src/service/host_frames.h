// Images and motion metadata over the host's buffers, for the length of one process call.
// Nothing is copied and nothing is allocated.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "driver/records.h"
#include "kolo_svc.h"
#include "zox/image/image_obj.h"

namespace zod::service {

// A frame group has results for no more buffers than this, and no call may bring as many inputs.
// Further buffers are not looked at.
constexpr int kMaxListSize = kKoloGroupSlots;
static_assert(kMaxListSize > driver::kMaxInputs && kMaxListSize >= driver::kMaxOutputs);

struct ImageEntry {
  std::optional<Image<BufNoAllocPolicy>> frame;
  // Of an output, once the driver has released it:
  uint32_t flags = 0;  // ZOD_OUT_*
  double time_point = 0.0;
};

class ImageList {
 public:
  // Fails, without a message, when the buffer cannot hold such a frame.
  int Append(const image_fmt_desc_t& desc, const HostBufRef& buf);

  int size() const { return size_; }
  ImageEntry& operator[](int i) { return entries_[i]; }
  const ImageEntry& operator[](int i) const { return entries_[i]; }
  image_t* image(int i) { return &entries_[i].frame->image; }

 private:
  std::array<ImageEntry, kMaxListSize> entries_;
  int size_ = 0;
};

// The motion metadata of one input.
class MbiSet {
 public:
  static constexpr uint32_t kNumKinds = KOLO_META_LOW_RES_BWD_MBI + 1;

  MbiSet() = default;
  ~MbiSet();
  MbiSet(const MbiSet&) = delete;
  MbiSet& operator=(const MbiSet&) = delete;

  // An entry without address and size leaves that kind absent.
  int InitMbi(uint32_t kind, const zod_mbi_desc_t& desc, const HostBufRef& buf);
  zod_driver_mbi_in_params_t InParams() const;

 private:
  std::array<std::optional<zod_mbi_t>, kNumKinds> mbis_;
};

// One set for each input that needs metadata, in their order.
struct MbiSetList {
  std::array<MbiSet, driver::kMaxInputs> sets;
  int size = 0;
};

// All that one process call works on.
struct HostFrames {
  ImageList inputs;
  MbiSetList mbi_sets;
  ImageList ext_ds;  // empty, or one for each input
  ImageList outputs;
};

// These fill an empty list. Metadata is taken as `req` flags it, for the first `num_inputs` inputs.
int GetImagesFromKolo(const HostFrameGroup& group, const image_fmt_desc_t& desc, ImageList& list);
int InitMbiSetList(const HostFrameGroup& in_group, const zod_driver_usecase_params_t& usecase, const HostBufReq& req,
                   int num_inputs, MbiSetList& list);
int InitExtDsImageList(const HostFrameGroup& in_group, const image_fmt_desc_t& desc, const HostBufReq& req,
                       int num_inputs, ImageList& list);

// Takes the layout of the downscaled frames from the controls; one that is `fixed` they must leave alone.
int UpdateImageFmtDescExtDs(const zod_driver_usecase_params_t& usecase, const HostDynCtrls& dyn, bool fixed,
                            std::optional<image_fmt_desc_t>& desc);

// What the service writes into the output group: the layout of its buffers, and what they hold.
int GetKoloPlaneAttributes(const HostPortDesc& out_port, HostFrameGroup& out_group);
void WriteOutputResults(const ImageList& outputs, HostFrameGroup& out_group);

}  // namespace zod::service
