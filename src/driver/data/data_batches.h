// Batches: arrays of like elements (images, motion metadata, records) laid over the host's scratch.
//
// An element lies in a piece of the scratch arena or, in a batch with `separate_bufs`, in a host buffer of its own.
// Every batch has the same four operations:
//
//   GetNumBufsReq   how many separate buffers a descriptor needs
//   GetBufReqs      what each must be like; the other elements are added to the arena's requirement
//   Init            once: binds the elements to their memory. The descriptor is the capacity from now on
//   Config          for each use case: rebuilds the elements that it needs (the "live" ones) within the capacity
//
// Elements never move after Init. A batch hands them out as a pointer does: its own constness does not reach them.
#pragma once

#include <cstdint>
#include <memory>

#include "algo/core/scratch.h"
#include "zod_algo_desc.h"
#include "zod_mbi.h"
#include "zod_mc_config.h"
#include "zox/image.h"

namespace zod::driver::impl {

using zod::utils::ScratchArena;
using zod::utils::ScratchReq;

struct ImageBatchDesc {
  image_fmt_desc_t fmt_desc{};
  int32_t batch_size = 0;
  bool separate_bufs = false;
};

struct MbiBatchDesc {
  zod_mbi_desc_t mbi_desc{};
  int32_t batch_size = 0;
  bool separate_bufs = false;
};

struct MvInterpOutBatchDesc {
  zod_algo_mv_interp_out_desc_t mv_interp_out_desc{};
  int32_t batch_size = 0;
  bool separate_bufs = false;
};

struct McConfigBatchDesc {
  int32_t batch_size = 0;
  bool separate_bufs = false;
};

// The other objects describe their buffer; a McConfig is its buffer.
struct McConfigRef {
  McConfig* record = nullptr;
};

template <typename DescType, typename ObjectType>
class Batch {
 public:
  using Desc = DescType;
  using Object = ObjectType;

  static int GetNumBufsReq(const Desc& desc) { return desc.separate_bufs ? desc.batch_size : 0; }
  static int GetBufReqs(const Desc& desc, ScratchReq* req, zod_buf_prop_t* props, int num_props);

  Batch() = default;
  ~Batch();

  int Init(const Desc& desc, ScratchArena* arena, const zod_buf_desc_t* bufs, int num_bufs);
  int Config(const Desc& desc);

  const Desc& desc() const { return desc_; }
  int size() const { return num_live_; }
  // Null unless element `i` is live.
  Object* Get(int i) const { return i >= 0 && i < num_live_ ? &elements_[i].object : nullptr; }
  const zod_buf_desc_t& buf(int i) const { return elements_[i].buf; }
  // The bytes that each of the first `count` elements can take, live or not.
  uint32_t GetRoom(int count) const;

 private:
  struct Element {
    Object object;
    zod_buf_desc_t buf;
  };

  void ReleaseLive();

  Desc capacity_;
  Desc desc_;
  std::unique_ptr<Element[]> elements_;
  int num_live_ = 0;
};

using ImageBatch = Batch<ImageBatchDesc, image_t>;
using MbiBatch = Batch<MbiBatchDesc, zod_mbi_t>;
using MvInterpOutBatch = Batch<MvInterpOutBatchDesc, zod_algo_mv_interp_out_t>;
using McConfigBatch = Batch<McConfigBatchDesc, McConfigRef>;

// What Config of any batch demands of a descriptor; each logs its refusal.
int CheckBatchSize(int batch_size, int capacity);
int CheckSeparateBufs(bool separate_bufs, bool at_init);

// Fills the planes of every live image, padding included. The rest of its buffer, which is sized for the worst case,
// stays untouched: fresh memory is dear.
void FillImageBatchMem(ImageBatch& batch, int value);

// A run of consecutive elements of a batch.
template <typename BatchType>
struct BatchView {
  BatchType* batch = nullptr;
  int start = 0;
  int size = 0;

  static BatchView Whole(BatchType& batch) { return {&batch, 0, batch.size()}; }

  // Null outside the view, and for an element that is not live.
  typename BatchType::Object* Get(int i) const {
    return batch != nullptr && i >= 0 && i < size ? batch->Get(start + i) : nullptr;
  }
};

}  // namespace zod::driver::impl
