// The driver's working buffers, all of them in the host's scratch: DriverData, and the batches of motion metadata
// inside it. These are composites of the batches of data_batches.h, with the same four operations; the separate
// buffers go to the parts in the order in which they are declared here.
#pragma once

#include <cstdint>
#include <memory>

#include "driver/data/data_batches.h"
#include "driver/data/index_range.h"

namespace zod::driver::impl {

using zod::utils::IndexRangeManager;

// The motion metadata of one frame pair.
class OpticalFlowMbi {
 public:
  // The elements of `primary` and `low_res`.
  static constexpr int kForward = 0;
  static constexpr int kBackward = 1;

  struct Desc {
    zod_mbi_desc_t mbi_desc{};
    bool low_res_en = false;
    zod_mbi_desc_t low_res_mbi_desc{};
    bool separate_bufs = false;
  };

  static int CreateIndexRangeManager(const Desc& desc, IndexRangeManager& ranges);
  static int GetNumBufsReq(const Desc& desc);
  static int GetBufReqs(const Desc& desc, ScratchReq* req, zod_buf_prop_t* props, int num_props);
  int Init(const Desc& desc, ScratchArena* arena, const zod_buf_desc_t* bufs, int num_bufs);
  int Config(const Desc& desc);

  const Desc& desc() const { return desc_; }
  const MbiBatch& primary() const { return primary_; }
  const MbiBatch& low_res() const { return low_res_; }  // empty without `low_res_en`

 private:
  Desc capacity_;
  Desc desc_;
  MbiBatch primary_;
  MbiBatch low_res_;
};

class OpticalFlowMbiBatch {
 public:
  struct Desc {
    OpticalFlowMbi::Desc mbi;
    int32_t batch_size = 0;
  };

  static int CreateIndexRangeManager(const Desc& desc, IndexRangeManager& ranges);
  static int GetNumBufsReq(const Desc& desc);
  static int GetBufReqs(const Desc& desc, ScratchReq* req, zod_buf_prop_t* props, int num_props);
  int Init(const Desc& desc, ScratchArena* arena, const zod_buf_desc_t* bufs, int num_bufs);
  int Config(const Desc& desc);

  int size() const { return num_live_; }
  // Null unless element `i` is live.
  OpticalFlowMbi* Get(int i) const { return i >= 0 && i < num_live_ ? &elements_[i] : nullptr; }

 private:
  std::unique_ptr<OpticalFlowMbi[]> elements_;
  int capacity_ = 0;
  int num_live_ = 0;
};

struct DriverData {
  struct Desc {
    ImageBatch::Desc in_copy_image;
    ImageBatch::Desc in_downshift_image;
    OpticalFlowMbiBatch::Desc optical_flow_mbi;
    ImageBatch::Desc in_linear_image;
    MvInterpOutBatch::Desc mv_interp_out;
    ImageBatch::Desc in_upscaled_image;
    ImageBatch::Desc out_linear_image;
    McConfigBatch::Desc mc_config;
    MvInterpOutBatch::Desc mv_interp_out_equiv_map;
  };

  static int CreateIndexRangeManager(const Desc& desc, IndexRangeManager& ranges);
  static int GetNumBufsReq(const Desc& desc);
  static int GetBufReqs(const Desc& desc, ScratchReq* req, zod_buf_prop_t* props, int num_props);
  int Init(const Desc& desc, ScratchArena* arena, const zod_buf_desc_t* bufs, int num_bufs);
  int Config(const Desc& desc);

  ImageBatch in_copy_image;                  // the inputs as the host gave them
  ImageBatch in_downshift_image;             // a 10-bit input in 8 bits, for the downscaler
  OpticalFlowMbiBatch optical_flow_mbi;      // the motion between two inputs
  ImageBatch in_linear_image;                // the inputs decoded or downscaled, for the motion stages
  MvInterpOutBatch mv_interp_out;            // the motion at each output's phase
  ImageBatch in_upscaled_image;              // the inputs at the output's size, when that differs
  ImageBatch out_linear_image;               // outputs that cannot be drawn straight into the host's frame
  McConfigBatch mc_config;                   // the settings of the interval
  MvInterpOutBatch mv_interp_out_equiv_map;  // the motion that makes FINT reproduce the previous input
};

}  // namespace zod::driver::impl
