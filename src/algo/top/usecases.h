// What the top's use case means for each module, and for the records that pass between them.
#pragma once

#include "zod_algo_interp.h"
#include "zod_algo_mbi_parser.h"
#include "zod_algo_mv_interp.h"
#include "zod_algo_mv_post_proc.h"
#include "zod_algo_top.h"

namespace zod::algo::top::impl {

using Usecase = zod_algo_top_usecase_params_t;

// The field of vectors that has the grid of `mbi`.
zod_algo_mv_desc_t MvDesc(const zod_mbi_desc_t& mbi);
zod_algo_mv_post_proc_out_desc_t PostProcOutDesc(const Usecase& usecase);
zod_algo_mv_interp_out_desc_t MvInterpOutDesc(const Usecase& usecase);

zod_algo_mbi_parser_usecase_params_t ParserUsecase(const Usecase& usecase);
zod_algo_mbi_parser_usecase_params_t LowResParserUsecase(const Usecase& usecase);
zod_algo_mv_post_proc_usecase_params_t PostProcUsecase(const Usecase& usecase);
zod_algo_mv_interp_usecase_params_t MvInterpUsecase(const Usecase& usecase);
zod_algo_interp_usecase_params_t InterpUsecase(const Usecase& usecase);

}  // namespace zod::algo::top::impl
