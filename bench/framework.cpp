// What the algorithm's frame costs apart from the work in it: a batch on the workers, and a call of the top.
#include <cstdlib>

#include "algo/runtime/flow.h"
#include "algo/top/module_doubles.h"
#include "timing.h"
#include "zod_algo_top.h"

namespace {

constexpr int kRuns = 1000;

void Must(int status) {
  if (status != ZOX_OK) std::abort();
}

double EmptyBatchMs() {
  using zod::utils::kMaxWorkers;
  struct Nothing {
  } ctx;
  zod_thread_group_t threads;
  Must(threads.Init({kMaxWorkers, nullptr, kMaxWorkers * 65536}));
  zod::utils::ZodWorkers<Nothing> workers;
  Must(workers.Init(&ctx, threads, kMaxWorkers));
  zod::algo::Flow<Nothing> flow{ctx, zod::algo::Form::par, &workers};
  return bench::MedianMs([&] { flow.bands([](Nothing*, void*) { return 0; }, kMaxWorkers); }, kRuns);
}

// The first output of a pair, through all five modules. They are the tests' doubles, which only take notes.
double EmptyCallMs() {
  zod_algo_top_usecase_params_t usecase = {.mbi_desc = {ZOD_MBI_DRUSK3_ALIGNED, 240, 135},
                                           .mbi_low_res_desc = {ZOD_MBI_DRUSK3_ALIGNED, 120, 68},
                                           .num_threads = 6};
  Must(zod_algo_get_img_desc(kAlgoImgFormat420, 1920, 1080, 0, 0, &usecase.img_desc));
  zod::algo::top::AlgoTop top;
  Must(zod_algo_top_init(&top, nullptr));
  zod_buf_prop_t req;
  zod_algo_top_get_scratch_req(&req, &top, &usecase);
  const test::Buffer memory(req.size);
  const zod_buf_desc_t scratch = {-1, memory.address(), req.size};
  Must(zod_algo_top_config(&top, &usecase, &scratch));

  zod_algo_top_equiv_t equiv;
  const zod_mbi_t mbi = {};
  zod_algo_img_t frame = {};
  const zod_algo_top_in_params_t in = {
      .mc_config_params = {.num_interp_frames = 1}, .mbi_low_res_fwd = &mbi, .mbi_low_res_bwd = &mbi};
  const zod_algo_top_out_params_t out = {.frame = &frame, .equiv = &equiv};
  const double ms = bench::MedianMs([&] { Must(zod_algo_top_process(&top, &in, &out)); }, kRuns);
  if (doubles.steps.back() != "interp.process") std::abort();
  zod_algo_top_destroy(&top);
  return ms;
}

}  // namespace

int main() {
  bench::Report("empty batch on six workers, median", EmptyBatchMs(), {{"budget", 0.080}});
  bench::Report("call of the top with idle modules, median", EmptyCallMs(), {{"budget", 0.200}});
}
