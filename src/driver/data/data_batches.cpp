#include "driver/data/data_batches.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "algo/core/algo_desc.h"
#include "driver/buffers.h"
#include "zox/mem.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

// ---- What differs between the kinds of element: size and alignment, how to build one, how to release it ----

struct ElementReq {
  uint32_t bytes;
  uint32_t alignment;
};

ElementReq GetElementReq(const ImageBatchDesc& desc) {
  return {image_fmt_desc_get_total_plane_size(&desc.fmt_desc), kPageSize};
}

ElementReq GetElementReq(const MbiBatchDesc& desc) {
  zod_buf_prop_t prop;
  zod_mbi_desc_get_buf_prop(&prop, &desc.mbi_desc, desc.separate_bufs);
  return {prop.size, prop.alignment};
}

ElementReq GetElementReq(const MvInterpOutBatchDesc& desc) {
  return {zod::algo::MvInterpOutSize(desc.mv_interp_out_desc), 1};
}

ElementReq GetElementReq(const McConfigBatchDesc&) { return {sizeof(McConfig), alignof(McConfig)}; }

int Build(image_t& image, const ImageBatchDesc& desc, const zod_buf_desc_t& buf, int index) {
  buf_desc_t image_buf;
  if (ToBufDesc(buf, image_buf) != ZOX_OK) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Unable to initialize buffer descriptor %d from batch\n", "InitImages", index);
    return ZOX_FAILED;
  }
  if (image_init(&image, &desc.fmt_desc, &image_buf) != ZOX_OK) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Unable to initialize image %d from batch\n", "InitImages", index);
    return ZOX_FAILED;
  }
  return ZOX_OK;
}

int Build(zod_mbi_t& mbi, const MbiBatchDesc& desc, const zod_buf_desc_t& buf, int index) {
  if (zod_mbi_init(&mbi, &desc.mbi_desc, &buf) == ZOX_OK) return ZOX_OK;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Unable to initialize mbi %d from batch\n", "InitMbi", index);
  return ZOX_FAILED;
}

int Build(zod_algo_mv_interp_out_t& out, const MvInterpOutBatchDesc& desc, const zod_buf_desc_t& buf, int index) {
  void* memory = reinterpret_cast<void*>(buf.address);
  if (zod_algo_mv_interp_out_init(&out, &desc.mv_interp_out_desc, memory, buf.size) == ZOX_OK) return ZOX_OK;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Unable to initialize mv_interp_out %d from batch\n", "InitMvInterpOut", index);
  return ZOX_FAILED;
}

// Size and alignment were checked when the buffer was assigned.
int Build(McConfigRef& ref, const McConfigBatchDesc&, const zod_buf_desc_t& buf, int index) {
  ref.record = reinterpret_cast<McConfig*>(buf.address);
  if (ref.record != nullptr) return ZOX_OK;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Invalid McConfig buffer received from the scratch manager at index %d\n", "Init", index);
  return ZOX_FAILED;
}

void Release(image_t& image) { image_destroy(&image); }
void Release(zod_mbi_t& mbi) { zod_mbi_destroy(&mbi); }
void Release(zod_algo_mv_interp_out_t& out) { zod_algo_mv_interp_out_destroy(&out); }
void Release(McConfigRef&) {}

// ---- What they share ----

struct BatchBufReq {
  int count;
  ElementReq element;
  bool separate_bufs;
};

template <typename Desc>
BatchBufReq GetBatchBufReq(const Desc& desc) {
  return {desc.batch_size, GetElementReq(desc), desc.separate_bufs};
}

// Gives each element one of the host's buffers.
int SetBufDescs(const BatchBufReq& req, const zod_buf_desc_t* bufs, int num_bufs, std::vector<zod_buf_desc_t>& out) {
  if (req.count > num_bufs) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Provided number of buffers (%d) does not meet required number (%d)\n", num_bufs,
                    req.count);
  }
  if (bufs == nullptr && num_bufs != 0) return ZOX_FAIL(ZOX_FAILED, "%s: Null BufDescs array received\n");
  for (int i = 0; i < req.count; ++i) {
    if (bufs[i].size < req.element.bytes) {
      return ZOX_FAIL(ZOX_FAILED,
                      "%s: Provided BufDesc[%d] size(%u bytes) is smaller than the required size (%u bytes)\n", i,
                      bufs[i].size, req.element.bytes);
    }
    if (bufs[i].address == 0 || bufs[i].fd < 0) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Provided BufDesc[%d] needs an address (0x%p) and a file descriptor (%d)\n", i,
                      reinterpret_cast<void*>(bufs[i].address), bufs[i].fd);
    }
    if (!zox::IsAligned(bufs[i].address, req.element.alignment)) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Provided BufDesc[%d] address (0x%p) is not alligned to %u\n", i,
                      reinterpret_cast<void*>(bufs[i].address), req.element.alignment);
    }
    out.push_back(bufs[i]);
  }
  return ZOX_OK;
}

// Gives each element a piece of the arena.
int SetBufDescs(const BatchBufReq& req, ScratchArena* arena, std::vector<zod_buf_desc_t>& out) {
  for (int i = 0; i < req.count; ++i) {
    if (arena == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Null ScratchArena received\n");
    const std::optional<zod_buf_desc_t> piece = Carve(*arena, req.element.bytes, req.element.alignment);
    if (!piece) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Unable to allocate memory (%u bytes) from ScratchArena\n", req.element.bytes);
    }
    out.push_back(*piece);
  }
  return ZOX_OK;
}

}  // namespace

int CheckBatchSize(int batch_size, int capacity) {
  if (batch_size <= capacity) return ZOX_OK;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Batch size provided in the descriptor exceeds the size specified during initialization\n",
          "Config");
  return ZOX_FAILED;
}

int CheckSeparateBufs(bool separate_bufs, bool at_init) {
  if (separate_bufs == at_init) return ZOX_OK;
  ZOX_LOG(
      ZOX_LOG_ERROR,
      "%s: File descriptor requirements in the descriptor does not match requirement specified during initialization\n",
      "Config");
  return ZOX_FAILED;
}

template <typename Desc, typename Object>
int Batch<Desc, Object>::GetBufReqs(const Desc& desc, ScratchReq* req, zod_buf_prop_t* props, int num_props) {
  const ElementReq element = GetElementReq(desc);
  if (desc.separate_bufs) {
    if (desc.batch_size > num_props) return ZOX_FAIL(ZOX_FAILED, "%s: Not enough BufProp buffers provided\n");
    if (props == nullptr && num_props != 0) return ZOX_FAIL(ZOX_FAILED, "%s: Null BufProp array received\n");
    for (int i = 0; i < desc.batch_size; ++i) props[i] = {element.bytes, element.alignment, /*needs_fd=*/1};
    return ZOX_OK;
  }
  for (int i = 0; i < desc.batch_size; ++i) {
    if (req == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Null ScratchReq received\n");
    req->Add(element.bytes, element.alignment);
  }
  return ZOX_OK;
}

template <typename Desc, typename Object>
Batch<Desc, Object>::~Batch() {
  ReleaseLive();
}

template <typename Desc, typename Object>
int Batch<Desc, Object>::Init(const Desc& desc, ScratchArena* arena, const zod_buf_desc_t* bufs, int num_bufs) {
  const BatchBufReq req = GetBatchBufReq(desc);
  std::vector<zod_buf_desc_t> assigned;
  if ((req.separate_bufs ? SetBufDescs(req, bufs, num_bufs, assigned) : SetBufDescs(req, arena, assigned)) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Unable to initialize the scratch manager\n");
  }
  elements_ = std::make_unique<Element[]>(assigned.size());
  for (size_t i = 0; i < assigned.size(); ++i) elements_[i].buf = assigned[i];
  capacity_ = desc;
  return Config(desc);
}

template <typename Desc, typename Object>
int Batch<Desc, Object>::Config(const Desc& desc) {
  if (const int status = CheckBatchSize(desc.batch_size, capacity_.batch_size)) return status;
  if (const int status = CheckSeparateBufs(desc.separate_bufs, capacity_.separate_bufs)) return status;
  ReleaseLive();
  desc_ = desc;
  for (; num_live_ < desc.batch_size; ++num_live_) {
    Element& element = elements_[num_live_];
    if (const int status = Build(element.object, desc, element.buf, num_live_)) return status;
  }
  return ZOX_OK;
}

template <typename Desc, typename Object>
uint32_t Batch<Desc, Object>::GetRoom(int count) const {
  uint32_t room = UINT32_MAX;
  for (int i = 0; i < std::min(count, capacity_.batch_size); ++i) room = std::min(room, elements_[i].buf.size);
  return room;
}

template <typename Desc, typename Object>
void Batch<Desc, Object>::ReleaseLive() {
  for (int i = 0; i < num_live_; ++i) Release(elements_[i].object);
  num_live_ = 0;
}

template class Batch<ImageBatchDesc, image_t>;
template class Batch<MbiBatchDesc, zod_mbi_t>;
template class Batch<MvInterpOutBatchDesc, zod_algo_mv_interp_out_t>;
template class Batch<McConfigBatchDesc, McConfigRef>;

void FillImageBatchMem(ImageBatch& batch, int value) {
  const uint32_t bytes = image_fmt_desc_get_total_plane_size(&batch.desc().fmt_desc);
  for (int i = 0; i < batch.size(); ++i) zox_opt_memset(image_get_plane_ptr(batch.Get(i), 0), value, bytes);
}

}  // namespace zod::driver::impl
