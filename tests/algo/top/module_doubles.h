// Stand-ins for the four modules. They are linked in place of the real ones, record what they are
// given and fail on request.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "zod_algo_interp.h"
#include "zod_algo_mbi_parser.h"
#include "zod_algo_mv_interp.h"
#include "zod_algo_mv_post_proc.h"

struct ModuleDoubles {
  // Steps are named like "mv_interp.process".
  std::map<std::string, int> results;  // 0 unless listed
  zod_buf_prop_t scratch_req = {};     // of each module
  uint32_t left_equiv = 0;             // what vector interpolation reports
  uint32_t right_equiv = 0;
  std::function<void()> during_process;

  std::vector<std::string> steps;
  std::vector<zod_buf_desc_t> scratch;
  uint32_t vtcm_size = 0;  // held during the last process step
  std::vector<zod_algo_mbi_parser_usecase_params_t> parser_usecases;
  zod_algo_mv_post_proc_usecase_params_t post_proc_usecase = {};
  std::vector<std::pair<zod_algo_mbi_parser_in_params_t, zod_algo_mbi_parser_out_params_t>> parser_calls;
  zod_algo_mv_post_proc_in_params_t post_proc_in = {};
  zod_algo_mv_post_proc_out_params_t post_proc_out = {};
  zod_algo_mv_interp_in_params_t mv_interp_in = {};
  zod_algo_mv_interp_out_params_t mv_interp_out = {};
  zod_algo_interp_in_params_t interp_in = {};
  zod_algo_interp_out_params_t interp_out = {};
};

extern ModuleDoubles doubles;
