// The records that pass from module to module. They lie in the scratch and last from call to call,
// so that the later outputs of a pair find what its first output left.
#pragma once

#include <cstdint>

#include "algo/core/scratch.h"
#include "algo/top/usecases.h"

namespace zod::algo::top::impl {

struct AlgoData {
  zod_algo_mv_bidir_t mv_bidir_set;  // written by the parsers
  zod_algo_mv_bidir_t mv_low_res_bidir_set;
  zod_algo_mv_post_proc_out_t mv_post_proc_out;
  zod_algo_mv_interp_out_t mv_interp_out;  // for a caller that brings none
};

void AddAlgoDataReq(const Usecase& usecase, zod::utils::ScratchReq& req);

// Carves what AddAlgoDataReq added, and clears it.
int32_t ConfigAlgoData(const Usecase& usecase, zod::utils::ScratchArena& arena, AlgoData& data);

}  // namespace zod::algo::top::impl
