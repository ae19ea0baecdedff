/*
 * Wraps the host's raw buffers in the image and metadata objects that the driver works on, and
 * writes the results back into the output group. Metadata lies in one flat array with meta_stride
 * slots for each input; the request's flags and the group's buffers share the same index, and a
 * buffer is looked at only if its flag is set. The objects point into host memory, which must stay
 * valid while they are in use. A failure ends the filling at once and leaves earlier entries in
 * the list.
 */
#include "service/host_frames.h"

#include <algorithm>
#include <cassert>

#include "zox/os/log.h"

namespace zod::service {
namespace {

// By HostMetaKind.
constexpr const char* kMbiKindNames[MbiSet::kNumKinds] = {"forward", "backward", "low-res forward", "low-res backward"};

uintptr_t AddressOf(const HostBufRef& buf) { return reinterpret_cast<uintptr_t>(buf.address); }

// A negative size must not pass for a huge one.
uint32_t SizeOf(const HostBufRef& buf) { return static_cast<uint32_t>(std::max(buf.size, 0)); }

// With a stride of 5, kind 3 of input 2 is at 2 * 5 + 3 = 13.
int MetaIndex(const HostBufReq& req, int input, uint32_t kind) {
  return static_cast<int>(input * req.meta_stride + kind);
}

// Looks at the first kNumKinds slots of the input, which are those of the motion metadata.
bool NeedsMbi(const HostBufReq& req, int input) {
  const uint8_t* flags = &req.meta[MetaIndex(req, input, 0)];
  return std::any_of(flags, flags + MbiSet::kNumKinds, [](uint8_t flag) { return flag != 0; });
}

}  // namespace

// The caller must make sure that there is room. The size grows only after both steps have
// succeeded, so a failed call does not add an entry.
int ImageList::Append(const image_fmt_desc_t& desc, const HostBufRef& buf) {
  assert(size_ < kMaxListSize);
  buf_desc_t buffer;
  if (const int status = buf_desc_init(&buffer, BUF_DESC_NO_FD, AddressOf(buf), SizeOf(buf), 0, 0)) return status;
  if (const int status = entries_[size_].frame.emplace(desc, buffer).init_status) return status;
  ++size_;
  return ZOX_OK;
}

// Kinds that were absent or failed to initialize hold no value and are skipped. As each set
// destroys what it holds, a copy would destroy the same objects twice; hence the deleted copy
// operations.
MbiSet::~MbiSet() {
  for (std::optional<zod_mbi_t>& mbi : mbis_) {
    if (mbi) zod_mbi_destroy(&*mbi);
  }
}

int MbiSet::InitMbi(uint32_t kind, const zod_mbi_desc_t& desc, const HostBufRef& buf) {
  // A size without an address is a contradiction and fails, so that it cannot pass for an absent
  // kind.
  if (buf.address == nullptr) {
    return buf.size == 0 ? ZOX_OK : ZOX_FAIL(ZOX_FAILED, "%s: Invalid mbi buffer provided\n");
  }
  const zod_buf_desc_t buffer = {BUF_DESC_NO_FD, AddressOf(buf), SizeOf(buf), 0};
  zod_mbi_t mbi;
  if (const int status = zod_mbi_init(&mbi, &desc, &buffer)) return status;
  // Stored only after success, since the destructor destroys whatever is stored.
  mbis_[kind] = mbi;
  return ZOX_OK;
}

// The pointers lead into this set, so it must outlive their use. An absent kind is a null pointer.
zod_driver_mbi_in_params_t MbiSet::InParams() const {
  const auto of = [this](HostMetaKind kind) { return mbis_[kind] ? &*mbis_[kind] : nullptr; };
  return {of(KOLO_META_FWD_MBI), of(KOLO_META_BWD_MBI), of(KOLO_META_LOW_RES_FWD_MBI), of(KOLO_META_LOW_RES_BWD_MBI)};
}

int GetImagesFromKolo(const HostFrameGroup& group, const image_fmt_desc_t& desc, ImageList& list) {
  // The first empty buffer ends the list without an error: of a good, an empty and another good
  // buffer, only the first is taken. A negative count gives an empty list.
  for (int i = 0; i < std::min(group.num_bufs, kMaxListSize); ++i) {
    const HostBufRef& buf = group.bufs[i];
    if (buf.address == nullptr || buf.size <= 0) break;
    if (const int status = list.Append(desc, buf)) return status;
  }
  return ZOX_OK;
}

int InitMbiSetList(const HostFrameGroup& in_group, const zod_driver_usecase_params_t& usecase, const HostBufReq& req,
                   int num_inputs, MbiSetList& list) {
  const auto init_kind = [&](int input, uint32_t kind, MbiSet& set) {
    const int index = MetaIndex(req, input, kind);
    if (!req.meta[index]) return ZOX_OK;
    // Checked after the flag, so the array need only reach the last flagged slot. With a stride of
    // 5, a flagged kind 0 of input 1 has index 5 and needs at least 6 buffers.
    if (index >= in_group.num_meta_bufs) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize %s MBI at index %d, meta array of size %d is too short\n",
                      kMbiKindNames[kind], index, in_group.num_meta_bufs);
    }
    // The low-resolution kinds come after the others, so one comparison picks the right layout.
    const zod_mbi_desc_t& desc = kind >= KOLO_META_LOW_RES_FWD_MBI ? usecase.low_res_mbi_desc : usecase.mbi_desc;
    const int status = set.InitMbi(kind, desc, in_group.meta_bufs[index]);
    if (status != ZOX_OK) ZOX_ERROR("%s: Failed to initialize %s MBI at index %d\n", kMbiKindNames[kind], index);
    return status;
  };

  assert(num_inputs <= driver::kMaxInputs);
  for (int input = 0; input < num_inputs; ++input) {
    if (!NeedsMbi(req, input)) continue;
    // Sets are packed: if inputs 0 and 2 need metadata, they use sets 0 and 1. An index into this
    // list is therefore not an input number.
    MbiSet& set = list.sets[list.size++];
    for (uint32_t kind = 0; kind < MbiSet::kNumKinds; ++kind) {
      if (const int status = init_kind(input, kind, set)) {
        return ZOX_FAIL(status, "%s: Failed to initialize MBI set %d\n", input);
      }
    }
  }
  return ZOX_OK;
}

int InitExtDsImageList(const HostFrameGroup& in_group, const image_fmt_desc_t& desc, const HostBufReq& req,
                       int num_inputs, ImageList& list) {
  for (int input = 0; input < num_inputs; ++input) {
    const int index = MetaIndex(req, input, KOLO_META_DOWNSCALED_FRAME);
    if (!req.meta[index]) continue;
    if (index >= in_group.num_meta_bufs) {
      return ZOX_FAIL(ZOX_FAILED,
                      "%s: Failed to initialize external downscale image at index %d, meta array of size %d is too "
                      "short\n",
                      index, in_group.num_meta_bufs);
    }
    if (const int status = list.Append(desc, in_group.meta_bufs[index])) {
      return ZOX_FAIL(status, "%s: Failed to initialize external downscale image at index %d\n", index);
    }
  }
  return ZOX_OK;
}

int UpdateImageFmtDescExtDs(const zod_driver_usecase_params_t& usecase, const HostDynCtrls& dyn, bool fixed,
                            std::optional<image_fmt_desc_t>& desc) {
  // A fixed layout stays as it is, and a stride or scanline count from the host is refused rather
  // than silently dropped.
  if (fixed) {
    if (dyn.ext_ds_stride == 0 && dyn.ext_ds_scanlines == 0) return ZOX_OK;
    return ZOX_FAIL(ZOX_FAILED, "%s: External downscale image stride and scanlines expected to be 0\n");
  }
  // Built in a local first, so a failure leaves the previous layout in place.
  image_fmt_desc_t updated;
  if (image_fmt_get_desc_(usecase.ext_ds_fmt, usecase.ext_ds_width, usecase.ext_ds_height, dyn.ext_ds_stride,
                          dyn.ext_ds_scanlines, false, &updated) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to set external downscale image_fmt_desc_t\n");
  }
  desc = updated;
  return ZOX_OK;
}

int GetKoloPlaneAttributes(const HostPortDesc& out_port, HostFrameGroup& out_group) {
  out_group.width = out_port.width;
  out_group.height = out_port.height;
  out_group.color_format = out_port.color_format;
  out_group.tag = out_port.tag;
  // Keeps the loop below within the slots of the group: a count of -1 becomes 0, and one above
  // kKoloGroupSlots is cut to it.
  out_group.num_attrs = static_cast<uint16_t>(std::clamp(out_group.num_bufs, 0, kKoloGroupSlots));

  kolo_buffer_attributes attributes;
  if (kolo_get_buffer_attributes(&attributes, out_port) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to retrieve buffer attrribute\n");
  }
  for (uint32_t i = 0; i < out_group.num_attrs; ++i) {
    // All buffers share the port's layout and differ only in their index, which has to be set
    // after the copy.
    out_group.attrs[i] = attributes;
    out_group.attrs[i].index = i;
  }
  return ZOX_OK;
}

void WriteOutputResults(const ImageList& outputs, HostFrameGroup& out_group) {
  // The list never holds more than kKoloGroupSlots images, so the index fits the results. Results
  // past the last output keep their old content.
  for (int i = 0; i < outputs.size(); ++i) {
    const ImageEntry& output = outputs[i];
    HostFrameResult& result = out_group.results[i];
    // The driver's flags are translated one by one, as the host has its own constants; other
    // driver flags are not passed on.
    result.flags = (output.flags & ZOD_OUT_FILLED ? KOLO_FRAME_FILLED : 0) |
                   (output.flags & ZOD_OUT_LEADING_COPY ? KOLO_FRAME_INPUT_COPY : 0);
    result.time_point = output.time_point;
  }
}

}  // namespace zod::service
