#include "algo/top/algo_data.h"

#include "algo/core/algo_desc.h"
#include "zox/mem.h"
#include "zox/os/log.h"

namespace zod::algo::top::impl {
namespace {

using zod::utils::kAlgoScratchAlign;

uint32_t PairSetSize(const zod_algo_mv_desc_t& desc) { return 2 * zod_algo_mv_set_desc_get_size(&desc); }

// Calls step(name, record, descriptor, size, initialiser) for each part in turn, until one fails.
template <class Step>
int32_t ForEachPart(const Usecase& usecase, Step step) {
  const zod_algo_mv_desc_t full = MvDesc(usecase.mbi_desc);
  const zod_algo_mv_desc_t low = MvDesc(usecase.mbi_low_res_desc);
  const zod_algo_mv_post_proc_out_desc_t pair = PostProcOutDesc(usecase);
  const zod_algo_mv_interp_out_desc_t output = MvInterpOutDesc(usecase);

  if (const int32_t status =
          step("mv_bidir_set", &AlgoData::mv_bidir_set, full, PairSetSize(full), zod_algo_mv_bidir_set_init)) {
    return status;
  }
  if (const int32_t status = step("mv_low_res_bidir_set", &AlgoData::mv_low_res_bidir_set, low, PairSetSize(low),
                                  zod_algo_mv_bidir_set_init)) {
    return status;
  }
  if (const int32_t status = step("mv_post_proc_out", &AlgoData::mv_post_proc_out, pair, MvPostProcOutSize(pair),
                                  zod_algo_mv_post_proc_out_init)) {
    return status;
  }
  return step("mv_interp_out", &AlgoData::mv_interp_out, output, MvInterpOutSize(output), zod_algo_mv_interp_out_init);
}

template <class Record, class Desc, class InitFn>
int32_t InitAlgoObj(const char* name, Record& record, const Desc& desc, uint32_t size, InitFn init,
                    zod::utils::ScratchArena& arena) {
  uint8_t* buffer = nullptr;
  if (arena.Alloc(size, kAlgoScratchAlign, &buffer) != ZOX_OK) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Failed to allocate algo data from scratch\n");
  }
  // The scratch holds anything, and not every use case writes all that the modules read.
  zox_opt_memset(buffer, 0, size);
  if (const int32_t status = init(&record, &desc, buffer, size))
    return ZOX_FAIL(status, "%s: Failed to initialize %s\n", name);
  return ZOX_OK;
}

}  // namespace

void AddAlgoDataReq(const Usecase& usecase, zod::utils::ScratchReq& req) {
  ForEachPart(usecase, [&](const char*, auto, const auto&, uint32_t size, auto) {
    req.Add(size, kAlgoScratchAlign);
    return ZOX_OK;
  });
}

int32_t ConfigAlgoData(const Usecase& usecase, zod::utils::ScratchArena& arena, AlgoData& data) {
  const int32_t status =
      ForEachPart(usecase, [&](const char* name, auto part, const auto& desc, uint32_t size, auto init) {
        return InitAlgoObj(name, data.*part, desc, size, init, arena);
      });
  return status == ZOX_OK ? ZOX_OK : ZOX_FAIL(status, "%s: Failed to initialize algo data\n");
}

}  // namespace zod::algo::top::impl
