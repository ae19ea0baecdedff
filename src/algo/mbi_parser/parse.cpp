/*
 * Turns the motion records of each input into vector arrays, with a loader chosen by format from
 * one table. ParseMbi does the work for one input; the sequential forms call it for the inputs in
 * turn, while the parallel form gives each input to the workers as a command. The context's
 * description is shared and only read, and each input has its own output set, so the commands do
 * not depend on each other.
 */
#include "algo/mbi_parser/parse.h"

#include "algo/motion/mbi_load.h"
#include "zox/os/log.h"

namespace zod::algo::mbi_parser::impl {
namespace {

using LoadFn = void (*)(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out, int, int);

// One row of the table. The two forms disagree on their fourth argument, so `vector_option` goes
// to the vector form alone and the reference gets 0.
struct Loader {
  uint32_t format;
  LoadFn reference;
  LoadFn vector;
  int vector_option;  // the vector form's fourth argument: aligned rows (generation 2 ignores it)
  int layout;         // the fifth argument of both forms: aligned rows, or generation 2's format
};

// clang-format off
constexpr Loader kLoaders[] = {
    {ZOD_MBI_DRUSK2_WITH_STATS,         load_mvecs_binary_DRUSK2, SEBU_load_mvecs_binary_DRUSK2, 3, ZOD_MBI_DRUSK2_WITH_STATS},
    {ZOD_MBI_DRUSK2,                    load_mvecs_binary_DRUSK2, SEBU_load_mvecs_binary_DRUSK2, 3, ZOD_MBI_DRUSK2},
    {ZOD_MBI_DRUSK3_ALIGNED_WITH_STATS, load_mvecs_binary_DRUSK3, SEBU_load_mvecs_binary_DRUSK3, 1, 1},
    {ZOD_MBI_DRUSK3_ALIGNED,            load_mvecs_binary_DRUSK3, SEBU_load_mvecs_binary_DRUSK3, 1, 1},
    {ZOD_MBI_DRUSK3_WITH_STATS,         load_mvecs_binary_DRUSK3, SEBU_load_mvecs_binary_DRUSK3, 0, 0},
    {ZOD_MBI_DRUSK3,                    load_mvecs_binary_DRUSK3, SEBU_load_mvecs_binary_DRUSK3, 0, 0},
    {ZOD_MBI_GPU_ALIGNED,               load_mvecs_binary_GPU1,   SEBU_load_mvecs_binary_GPU1,   1, 1},
    {ZOD_MBI_GPU,                       load_mvecs_binary_GPU1,   SEBU_load_mvecs_binary_GPU1,   0, 0},
};
// clang-format on

const Loader* FindLoader(uint32_t format) {
  for (const Loader& loader : kLoaders) {
    if (loader.format == format) return &loader;
  }
  return nullptr;
}

int ParseInTurn(MbiParserCtx* ctx, bool use_ref) {
  for (MbiParserCtx::Input& input : ctx->input) {
    // Stops at the first failure; the inputs behind it stay unparsed.
    if (const int status = ParseMbi(ctx->desc, input.address, &input.set, use_ref)) return status;
  }
  return ZOX_OK;
}

int ParseMbi_cmd(MbiParserCtx* ctx, void* arg) {
  auto* const input = static_cast<MbiParserCtx::Input*>(arg);
  return ParseMbi(ctx->desc, input->address, &input->set, /*use_ref=*/false);
}

}  // namespace

bool HasVectors(uint32_t format) { return FindLoader(format) != nullptr; }

int ParseMbi(const zod_mbi_desc_t& desc, uintptr_t address, MvArrSetDesc_s* set, bool use_ref) {
  // An absent input counts as success, which lets callers pass every slot without asking.
  if (address == 0) return ZOX_OK;
  const Loader* const loader = FindLoader(desc.format);
  if (loader == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Unsupported MBI format\n");

  const auto* const records = reinterpret_cast<const uint32_t*>(address);
  if (use_ref) {
    loader->reference(records, &desc, set, 0, loader->layout);
  } else {
    loader->vector(records, &desc, set, loader->vector_option, loader->layout);
  }
  return ZOX_OK;
}

int ParseMbiSequentialRef(MbiParserCtx* ctx) { return ParseInTurn(ctx, true); }

int ParseMbiSequential(MbiParserCtx* ctx) { return ParseInTurn(ctx, false); }

int ParseMbiParallel(zod::utils::ZodWorkers<MbiParserCtx>& workers) {
  MbiParserCtx* const ctx = workers.ctx();
  if (ctx == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Received NULL MBI parser context\n");
  int status = ZOX_OK;
  // Codes are combined with OR, so the result says only that something failed: two different codes
  // can mix into a third.
  for (int i = 0; i < kNumInputs; ++i) status |= workers.AddCmd(i, ParseMbi_cmd, &ctx->input[i]);
  status |= workers.ProcessCmds();
  // Reached after failures too, so that no command is left over for the next run.
  workers.ClearCmds();
  return status;
}

}  // namespace zod::algo::mbi_parser::impl
