// What the scheduler, the frame pipelines and the tasks of one use case share: pools over the driver data, and four
// queues with one thread each.
//
//   queue     runs
//   breldma   decoding, padding, the copy of the host's downscaled frame, compressed outputs without FINT
//   algo      the copies of input, McConfig and the host's motion; the algorithm; linear outputs without FINT
//   ocra      downscaler and optical flow
//   fint      the outputs of the interpolation engine
//
// A module is only ever used from one queue. After Init nothing here changes but what says so.
#pragma once

#include <optional>
#include <vector>

#include "driver/data/data.h"
#include "driver/modules.h"
#include "driver/records.h"
#include "gen_pipeline/circular_pool.h"
#include "gen_pipeline/manager.h"

namespace zod::driver::synchronous::impl {

using namespace zod::driver::impl;
using gen_pipeline::CircularPool;
using gen_pipeline::ReadRef;
using gen_pipeline::TaskQueue;
using gen_pipeline::WriteRef;

// The motion, and the linear frames, of one batch of outputs.
using MvInterpOutView = BatchView<MvInterpOutBatch>;
using ImageView = BatchView<ImageBatch>;

// Optical flow and algorithm keep what they made of a pair's next frame, to use it as the previous frame of the pair
// after. A frame that is lost on the way breaks that chain, and the scheduler cannot know: it runs ahead of the tasks.
class PairChain {
 public:
  // The last task has succeeded, with the pair that ends at `frame`.
  bool EndsAt(uint32_t frame) const { return last_frame_ == frame; }
  // Before a task's checks. Returns how many pairs in a row have been worked out before the one that ends at `frame`.
  uint32_t Begin(uint32_t frame, uint32_t algo_frame);
  // After the task's success.
  void Extend(uint32_t frame) { last_frame_ = frame; }

 private:
  std::optional<uint32_t> last_frame_;
  uint32_t length_ = 0;
};

class PipelineParallelCtx {
 public:
  // No reference to its pools may be left outside the queues.
  ~PipelineParallelCtx() { manager.Flush({}); }

  int Init(const zod_driver_params_t& driver_params, const zod_driver_usecase_params_t& driver_usecase,
           DriverData& data, DriverModules& driver_modules);

  zod_driver_params_t params{};
  zod_driver_usecase_params_t usecase{};  // as EffectiveUsecase gives it
  DriverModules* modules = nullptr;
  gen_pipeline::PipelineManager manager;

  CircularPool<image_t> in_copy_pool;
  CircularPool<image_t> downshift_pool;
  CircularPool<image_t> linear_pool;
  CircularPool<image_t> upscaled_pool;
  CircularPool<McConfig> mc_config_pool;
  CircularPool<OpticalFlowMbi> mbi_pool;
  CircularPool<MvInterpOutView> mv_interp_pool;
  CircularPool<ImageView> out_image_pool;

  TaskQueue* breldma_queue = nullptr;
  TaskQueue* algo_queue = nullptr;
  TaskQueue* ocra_queue = nullptr;
  TaskQueue* fint_queue = nullptr;

  MvInterpOutView equiv_maps;
  PairChain flow_chain;  // changed by the tasks of the "ocra" queue
  PairChain algo_chain;  // changed by the tasks of the "algo" queue

 private:
  int InitPools(DriverData& data);
  int InitTaskQueues();

  // The resources of the last two pools; they never move.
  std::vector<MvInterpOutView> mv_interp_views_;
  std::vector<ImageView> out_image_views_;
};

}  // namespace zod::driver::synchronous::impl
