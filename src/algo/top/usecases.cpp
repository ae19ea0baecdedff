/*
 * Translates the top's use case into the records that describe each module's work. The functions
 * keep no state and can be called in any order. Neighbouring modules agree on their shared buffers
 * because both sides take the layout from one function: PostProcOutDesc gives the output of
 * post-processing and the input of vector interpolation, and MvInterpOutDesc links that step to
 * the drawing of frames in the same way.
 */
#include "algo/top/usecases.h"

#include <algorithm>

#include "algo/runtime/zod_workers.h"

namespace zod::algo::top::impl {
namespace {

// A request above `kMaxWorkers` is cut to it; 0 is passed on as it is.
uint32_t NumThreads(const Usecase& usecase) { return std::min<uint32_t>(usecase.num_threads, zod::utils::kMaxWorkers); }

}  // namespace

zod_algo_mv_desc_t MvDesc(const zod_mbi_desc_t& mbi) { return {kMvFormat8, mbi.width, mbi.height}; }

zod_algo_mv_post_proc_out_desc_t PostProcOutDesc(const Usecase& usecase) {
  const zod_mbi_desc_t& grid = usecase.mbi_desc;
  return {MvDesc(grid), {kInfoFormat, grid.width, grid.height}, {kInfoFormatAux, grid.width, grid.height}};
}

zod_algo_mv_interp_out_desc_t MvInterpOutDesc(const Usecase& usecase) {
  // Vectors, blend map and fb map share one layout, so a change to MvDesc changes all three.
  const zod_algo_mv_desc_t field = MvDesc(usecase.mbi_desc);
  return {field, field, field};
}

zod_algo_mbi_parser_usecase_params_t ParserUsecase(const Usecase& usecase) {
  return {usecase.mbi_desc, MvDesc(usecase.mbi_desc), NumThreads(usecase)};
}

zod_algo_mbi_parser_usecase_params_t LowResParserUsecase(const Usecase& usecase) {
  return {usecase.mbi_low_res_desc, MvDesc(usecase.mbi_low_res_desc), NumThreads(usecase)};
}

zod_algo_mv_post_proc_usecase_params_t PostProcUsecase(const Usecase& usecase) {
  const zod_algo_mv_post_proc_out_desc_t out = PostProcOutDesc(usecase);
  const uint32_t mbi_format = usecase.mbi_desc.format;
  return {.mv_desc = out.mv,
          .info_desc = out.info,
          .info2_desc = out.info2,
          .img_desc = usecase.img_desc,
          .mv_dir = usecase.mv_direction,
          .num_threads = NumThreads(usecase),
          .me_enable = usecase.me_enable,
          .hw_mvr_enable = usecase.use_hw_mvr,
          .full_search_me = usecase.full_search_me,
          .gpu_mbi = mbi_format == ZOD_MBI_GPU_ALIGNED || mbi_format == ZOD_MBI_GPU};
}

zod_algo_mv_interp_usecase_params_t MvInterpUsecase(const Usecase& usecase) {
  const zod_algo_mv_post_proc_out_desc_t in = PostProcOutDesc(usecase);
  const zod_algo_mv_interp_out_desc_t out = MvInterpOutDesc(usecase);
  // The thread count is signed in this record, and braces do not accept an unsigned variable there
  // without the cast.
  return {.out_mv_desc = out.mv,
          .out_blend_desc = out.blend_map,
          .out_fb_desc = out.fb_map,
          .img_desc = usecase.img_desc,
          .in_mv_desc = in.mv,
          .in_info_desc = in.info,
          .in_info_aux_desc = in.info2,
          .no_threads = static_cast<int32_t>(NumThreads(usecase))};
}

zod_algo_interp_usecase_params_t InterpUsecase(const Usecase& usecase) {
  return {usecase.img_desc, MvInterpOutDesc(usecase), NumThreads(usecase)};
}

}  // namespace zod::algo::top::impl
