/*
 * Sets up what the tasks of one use case work on, and keeps count of unbroken frame pairs. Init
 * brings up the manager first, then fills the pools with pointers to elements of the driver data,
 * creates the queues, and last generates the equivalence maps, before a task can be queued. A
 * nonzero status ends the setup at once and is passed up with a message from each level. The
 * driver data and the modules are only pointed to, so both must outlive the context.
 */
#include "driver/pipelines/parallel/context.h"

#include "driver/config/config.h"
#include "driver/outputs/output_ops.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::synchronous::impl {
namespace {

template <typename Element>
Element* ResourceOf(Element* element) {
  return element;
}

// For an McConfigRef this exact match wins over the template above, so the pool gets the record
// that is referred to, not the reference.
McConfig* ResourceOf(McConfigRef* element) { return element->record; }

template <typename Pool, typename BatchType>
int InitPoolFromBatch(Pool& pool, const char* name, BatchType& batch) {
  if (const int status = pool.Init(name, {})) return status;
  for (int i = 0; i < batch.size(); ++i) {
    if (const int status = pool.AddResource(ResourceOf(batch.Get(i)))) {
      return ZOX_FAIL(status, "%s: Failed to add resource %d to pool %s\n", i, name);
    }
  }
  return ZOX_OK;
}

// Makes one pool resource of every `view_size` neighbouring elements. A batch of 12 with views of
// 4 gives views starting at 0, 4 and 8; a batch of 10 is refused, since two elements would be left
// over.
template <typename Pool, typename BatchType>
int InitPoolFromBatchAsView(Pool& pool, const char* name, BatchType& batch, int view_size,
                            std::vector<BatchView<BatchType>>& views) {
  if (const int status = pool.Init(name, {})) return status;
  if (batch.size() % view_size != 0) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Received data batch for %s with size %d does not split evenly into batch views of size %d\n",
                    name, batch.size(), view_size);
  }
  // The pool is handed the address of each view, so the vector must not reallocate while it grows.
  // The reserve covers just this batch, hence `views` has to be empty on entry.
  views.reserve(batch.size() / view_size);
  for (int start = 0; start < batch.size(); start += view_size) {
    views.push_back({&batch, start, view_size});
    if (const int status = pool.AddResource(&views.back())) {
      return ZOX_FAIL(status, "%s: Failed to add batch view resource %d to pool %s\n", start, name);
    }
  }
  return ZOX_OK;
}

int InitTaskQueueWithExecutors(TaskQueue*& queue, gen_pipeline::PipelineManager& manager, const char* name, int count,
                               const gen_pipeline::ThreadOpts& thread_opts, const TaskQueue::Opts& queue_opts) {
  const auto [create_status, created] = manager.CreateTaskQueue(name, queue_opts);
  if (create_status != ZOX_OK) return ZOX_FAIL(create_status, "%s: Failed to create task queue %s\n", name);
  if (const int status = manager.AddTaskExecutors(*created, name, count, thread_opts)) {
    return ZOX_FAIL(status, "%s: Failed to add task queue executors for task queue %s\n", name);
  }
  // Set only once the executors exist, so after a failure the caller's pointer keeps its old
  // value.
  queue = created;
  return ZOX_OK;
}

}  // namespace

// If the last success ended at frame 5 with length 2, Begin(6) returns 3, and Begin(5), for
// another batch of the same pair, returns 2 again. Begin(7) returns 0 because a pair is absent,
// and so does a call whose `algo_frame` is 0.
uint32_t PairChain::Begin(uint32_t frame, uint32_t algo_frame) {
  const bool next_pair = EndsAt(frame - 1);
  const bool same_pair = EndsAt(frame);  // a later batch of its outputs
  length_ = algo_frame != 0 && (next_pair || same_pair) ? length_ + next_pair : 0;
  // Forgotten until Extend is called, so a task that gives up in between breaks the chain and the
  // next Begin returns 0. It must follow the two EndsAt calls, which read it.
  last_frame_.reset();
  return length_;
}

int PipelineParallelCtx::Init(const zod_driver_params_t& driver_params,
                              const zod_driver_usecase_params_t& driver_usecase, DriverData& data,
                              DriverModules& driver_modules) {
  params = driver_params;
  // From here on the adjusted use case is the one to read; the argument may differ from it.
  usecase = EffectiveUsecase(driver_params, driver_usecase);
  modules = &driver_modules;
  if (const int status = manager.Init()) return ZOX_FAIL(status, "%s: Failed to initialize gen pipeline manager\n");
  if (const int status = InitPools(data)) return ZOX_FAIL(status, "%s: Failed to initialize gen pipeline pools\n");
  if (const int status = InitTaskQueues()) {
    return ZOX_FAIL(status, "%s: Failed to initialize gen pipeline task queues\n");
  }
  // The view spans the whole batch, whose size PipelineParallel::GetDriverDataDesc has multiplied
  // by the number of maps.
  equiv_maps = MvInterpOutView::Whole(data.mv_interp_out_equiv_map);
  if (const int status = GenerateEquivMaps(equiv_maps)) {
    return ZOX_FAIL(status, "%s: Failed to generate equivalence maps\n");
  }
  return ZOX_OK;
}

int PipelineParallelCtx::InitPools(DriverData& data) {
  if (const int status = InitPoolFromBatch(in_copy_pool, "In copy image", data.in_copy_image)) {
    return ZOX_FAIL(status, "%s: Failed to initialize input copy image pool\n");
  }
  if (const int status = InitPoolFromBatch(downshift_pool, "In downshift image", data.in_downshift_image)) {
    return ZOX_FAIL(status, "%s: Failed to initialize input downshift image pool\n");
  }
  if (const int status = InitPoolFromBatch(linear_pool, "In linear image", data.in_linear_image)) {
    return ZOX_FAIL(status, "%s: Failed to initialize input linear image pool\n");
  }
  if (const int status = InitPoolFromBatch(upscaled_pool, "In upscaled image", data.in_upscaled_image)) {
    return ZOX_FAIL(status, "%s: Failed to initialize input upscaled image pool\n");
  }
  if (const int status = InitPoolFromBatch(mc_config_pool, "In copy McConfig", data.mc_config)) {
    return ZOX_FAIL(status, "%s: Failed to initialize input copy McConfig pool\n");
  }
  if (const int status = InitPoolFromBatch(mbi_pool, "OpticalFlow MBI", data.optical_flow_mbi)) {
    return ZOX_FAIL(status, "%s: Failed to initialize OpticalFlow MBI pool\n");
  }
  // A reference to this pool covers the motion of a whole batch of outputs. A base size of 1
  // becomes 2 * kMaxOutputs elements, which makes two views.
  if (const int status = InitPoolFromBatchAsView(mv_interp_pool, "MvInterpOut batch", data.mv_interp_out, kMaxOutputs,
                                                 mv_interp_views_)) {
    return ZOX_FAIL(status, "%s: Failed to initialize MvInterpOut batch pool\n");
  }
  if (const int status = InitPoolFromBatchAsView(out_image_pool, "Out linear image batch", data.out_linear_image,
                                                 kMaxOutputs, out_image_views_)) {
    return ZOX_FAIL(status, "%s: Failed to initialize out linear image batch pool\n");
  }
  return ZOX_OK;
}

int PipelineParallelCtx::InitTaskQueues() {
  const struct {
    const char* name;
    // A reference to the context's own pointer, so it can be assigned through the const table
    // below.
    TaskQueue*& queue;
  } queues[] = {{"breldma", breldma_queue}, {"algo", algo_queue}, {"ocra", ocra_queue}, {"fint", fint_queue}};
  for (const auto& [name, queue] : queues) {
    // A single executor runs the tasks of a queue one after another. The pair chains, which have
    // no lock, and the modules rely on that.
    if (const int status = InitTaskQueueWithExecutors(queue, manager, name, /*count=*/1, {}, {})) {
      return ZOX_FAIL(status, "%s: Failed to initialize %s task queue\n", name);
    }
  }
  return ZOX_OK;
}

}  // namespace zod::driver::synchronous::impl
