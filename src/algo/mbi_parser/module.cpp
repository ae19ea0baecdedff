// The parser's six functions: checks, and the choice among the three ways to run.
#include <new>

#include "algo/core/scratch.h"
#include "algo/mbi_parser/parse.h"
#include "algo/runtime/module.h"
#include "zod_algo_mbi_parser.h"
#include "zod_vtcm.h"
#include "zox/os/log.h"

namespace zod::algo::mbi_parser::impl {

using Usecase = zod_algo_mbi_parser_usecase_params_t;
using InParams = zod_algo_mbi_parser_in_params_t;
using OutParams = zod_algo_mbi_parser_out_params_t;

// Holds one configuration and runs it: Config checks the use case and builds the context in the
// caller's scratch, and Process points that context at the buffers of one call and hands it to the
// drivers. The scratch has to stay in place for as long as Process is called.
class MbiParserImpl {
 public:
  int32_t Config(const Usecase& usecase, const zod_buf_desc_t& scratch);
  int32_t Process(const zod_algo_resource_desc_t& resources, const InParams& in, const OutParams& out);

 private:
  MbiParserCtx* ctx_ = nullptr;  // in the scratch; null before the first configuration
  Usecase usecase_{};
};

namespace {

constexpr zod_buf_prop_t kScratchReq = {sizeof(MbiParserCtx), zod::utils::kAlgoScratchAlign, false};

constexpr modules::Drivers<MbiParserCtx> kDrivers = {
    .reference = ParseMbiSequentialRef,
    .reference_failed = "%s: Failed to run MBI parser reference\n",
    .sequential = ParseMbiSequential,
    .sequential_failed = "%s: Failed to run sequential MBI parser\n",
    .parallel = ParseMbiParallel,
    .parallel_failed = "%s: Failed to run parallel MBI parser\n",
    .too_few_threads =
        "%s: Failed to initialize MBI parser workers, at least %d threads are required in the worker pool\n",
};

int32_t CheckUsecaseParams(const Usecase& usecase) {
  const zod_mbi_desc_t& mbi = usecase.mbi_desc;
  // The vectors must have the size of the MBI: one of 240 by 136 asks for exactly {kMvFormat8,
  // 240, 136}. HasVectors looks in the loader table, so a format accepted here is also found when
  // parsing.
  const bool supported =
      HasVectors(mbi.format) && usecase.mv_desc == zod_algo_mv_desc_t{kMvFormat8, mbi.width, mbi.height};
  return supported ? ZOX_OK : ZOX_FAILED;
}

int32_t CheckProcParams(const Usecase& usecase, const zod_algo_resource_desc_t& resources, const InParams& in,
                        const OutParams& out) {
  // Input 0 is required. Input 1 may be absent, but when present it needs an output of its own.
  if (resources.thread_group == nullptr || in.mc_config == nullptr || in.mbi[0] == nullptr || out.mv[0] == nullptr ||
      (in.mbi[1] != nullptr && out.mv[1] == nullptr)) {
    return ZOX_FAIL(ZOX_NULL_ARG, "%s: Received Null parameter\n");
  }
  // Parsing uses the one description stored at configuration for each input, so a buffer that
  // differs from it would be read with the wrong layout.
  for (const zod_mbi_t* mbi : in.mbi) {
    if (mbi != nullptr && mbi->desc != usecase.mbi_desc) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid MBI parameter\n");
  }
  for (const zod_algo_mv_t* mv : out.mv) {
    if (mv != nullptr && mv->desc != usecase.mv_desc) return ZOX_FAIL(ZOX_FAILED, "%s: Invalid MV parameter\n");
  }
  return ZOX_OK;
}

}  // namespace

int32_t MbiParserImpl::Config(const Usecase& usecase, const zod_buf_desc_t& scratch) {
  if (CheckUsecaseParams(usecase) != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported usecase\n");
  if (!zod::utils::IsScratchValid(kScratchReq, scratch)) return ZOX_FAIL(ZOX_FAILED, "%s: Received invalid scratch\n");
  // The old context is replaced only after both checks, so a refused configuration leaves the
  // previous one in force.
  ctx_ = new (reinterpret_cast<void*>(scratch.address)) MbiParserCtx{usecase.mbi_desc};
  usecase_ = usecase;
  return ZOX_OK;
}

int32_t MbiParserImpl::Process(const zod_algo_resource_desc_t& resources, const InParams& in, const OutParams& out) {
  if (const int32_t status = CheckProcParams(usecase_, resources, in, out)) {
    return ZOX_FAIL(status, "%s: Invalid process parameters\n");
  }
  if (ctx_ == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to prepare algo context for processing\n");
  for (int i = 0; i < kNumInputs; ++i) {
    // The context outlives the call. Without this reset, an input left out now would keep the
    // address of an earlier call and be parsed again; with address 0, ParseMbi skips it.
    ctx_->input[i] = {};
    if (in.mbi[i] != nullptr) ctx_->input[i] = {in.mbi[i]->buf.address, out.mv[i]->arrays};
  }

  // Only a thread count of exactly 1 passes 1; 0 or 4 pass kNumInputs, as the parallel form adds
  // one command for each input.
  return kDrivers.Run(ctx_, in.use_ref, usecase_.num_threads == 1 ? 1 : kNumInputs, *resources.thread_group);
}

}  // namespace zod::algo::mbi_parser::impl

using namespace zod::algo::mbi_parser::impl;
namespace modules = zod::algo::modules;

int32_t zod_algo_mbi_parser_init(zod_algo_mbi_parser_t* handle) {
  const int32_t status = modules::Create(handle);
  // Only ZOX_FAILED gets a message here; other codes go back as they are.
  return status == ZOX_FAILED ? ZOX_FAIL(status, "%s: Failed to initialize MBI parser implementation\n") : status;
}

void zod_algo_mbi_parser_get_scratch_req(zod_buf_prop_t* out, const Usecase* usecase) {
  // Without a use case the answer is a zeroed requirement, not the size of the context.
  if (out != nullptr) *out = usecase != nullptr ? kScratchReq : zod_buf_prop_t{};
}

// The requirement is zeroed whatever the use case, since parsing works without the fast memory.
void zod_algo_mbi_parser_get_vtcm_req(zod_vtcm_params* out, const Usecase* /*usecase*/, const zod_vtcm_info* /*info*/) {
  if (out != nullptr) *out = {};
}

int32_t zod_algo_mbi_parser_config(zod_algo_mbi_parser_t* handle, const Usecase* usecase,
                                   const zod_buf_desc_t* scratch) {
  return modules::Call(handle, &MbiParserImpl::Config, usecase, scratch);
}

int32_t zod_algo_mbi_parser_process(zod_algo_mbi_parser_t* handle, const zod_algo_resource_desc_t* resources,
                                    const InParams* in, const OutParams* out) {
  return modules::Call(handle, &MbiParserImpl::Process, resources, in, out);
}

void zod_algo_mbi_parser_destroy(zod_algo_mbi_parser_t* handle) { modules::Destroy(handle); }
