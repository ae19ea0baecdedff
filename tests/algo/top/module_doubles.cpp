/*
 * Plays the four modules for the top under test without doing their work. Init, config and process
 * calls append a name such as "mv_interp.process" to `doubles.steps`, copy arguments that the
 * tests look at, and return the status listed for that name. Destroy calls leave a step too, while
 * the requirement queries answer from `doubles.scratch_req` or a constant and leave none.
 * Everything meets in one global without a lock, so a test sets its answers before a call and
 * reads the record once that call has ended.
 */
#include "module_doubles.h"

#include "zod_vtcm.h"

ModuleDoubles doubles;

namespace {

// The name is recorded before the status is looked up, so a step that is told to fail still
// appears in `steps`. A name that no test listed is added by operator[] with the value 0, which
// means success.
int32_t Step(const std::string& name) {
  doubles.steps.push_back(name);
  return doubles.results[name];
}

// Copies the descriptor itself, so the record holds after the caller's own is gone. The entries
// follow the order in which the top configures its modules.
int32_t ConfigStep(const std::string& module, const zod_buf_desc_t* scratch) {
  doubles.scratch.push_back(*scratch);
  return Step(module + ".config");
}

// The hook comes first, so a test can hold a module here while it makes other calls. The size is
// taken during the step because the top gives its fast memory back before its process call
// returns.
int32_t ProcessStep(const std::string& module, const zod_algo_resource_desc_t* resources) {
  if (doubles.during_process) doubles.during_process();
  doubles.vtcm_size = zod_vtcm_get_size(resources->vtcm);
  return Step(module + ".process");
}

}  // namespace

// What is alike in all four; `vtcm_bytes` is the module's wish for fast memory.
#define DOUBLE_LIFE_CYCLE(module, vtcm_bytes)                                                              \
  int32_t zod_algo_##module##_init(zod_algo_##module##_t*) { return Step(#module ".init"); }               \
  void zod_algo_##module##_destroy(zod_algo_##module##_t*) { Step(#module ".destroy"); }                   \
  void zod_algo_##module##_get_vtcm_req(zod_vtcm_params* out, const zod_algo_##module##_usecase_params_t*, \
                                        const zod_vtcm_info*) {                                            \
    *out = {vtcm_bytes};                                                                                   \
  }

// The two wishes differ so that a test can tell the largest, 4 MiB, from the sum, 5 MiB.
DOUBLE_LIFE_CYCLE(mbi_parser, 0)
DOUBLE_LIFE_CYCLE(mv_post_proc, 4 << 20)
DOUBLE_LIFE_CYCLE(mv_interp, 1 << 20)
DOUBLE_LIFE_CYCLE(interp, 0)

void zod_algo_mbi_parser_get_scratch_req(zod_buf_prop_t* out, const zod_algo_mbi_parser_usecase_params_t*) {
  *out = doubles.scratch_req;
}

void zod_algo_mv_post_proc_get_scratch_req(zod_buf_prop_t* out, const zod_algo_mv_post_proc_t*,
                                           const zod_algo_mv_post_proc_usecase_params_t*) {
  *out = doubles.scratch_req;
}

void zod_algo_mv_interp_get_scratch_req(zod_buf_prop_t* out, const zod_algo_mv_interp_usecase_params_t*) {
  *out = doubles.scratch_req;
}

void zod_algo_interp_get_scratch_req(zod_buf_prop_t* out, const zod_algo_interp_usecase_params_t*) {
  *out = doubles.scratch_req;
}

int32_t zod_algo_mbi_parser_config(zod_algo_mbi_parser_t*, const zod_algo_mbi_parser_usecase_params_t* usecase,
                                   const zod_buf_desc_t* scratch) {
  doubles.parser_usecases.push_back(*usecase);
  return ConfigStep("mbi_parser", scratch);
}

int32_t zod_algo_mv_post_proc_config(zod_algo_mv_post_proc_t*, const zod_algo_mv_post_proc_usecase_params_t* usecase,
                                     const zod_buf_desc_t* scratch) {
  doubles.post_proc_usecase = *usecase;
  return ConfigStep("mv_post_proc", scratch);
}

int32_t zod_algo_mv_interp_config(zod_algo_mv_interp_t*, const zod_algo_mv_interp_usecase_params_t*,
                                  const zod_buf_desc_t* scratch) {
  return ConfigStep("mv_interp", scratch);
}

int32_t zod_algo_interp_config(zod_algo_interp_t*, const zod_algo_interp_usecase_params_t*,
                               const zod_buf_desc_t* scratch) {
  return ConfigStep("interp", scratch);
}

int32_t zod_algo_mbi_parser_process(zod_algo_mbi_parser_t*, const zod_algo_resource_desc_t* resources,
                                    const zod_algo_mbi_parser_in_params_t* in,
                                    const zod_algo_mbi_parser_out_params_t* out) {
  // The structs are copied, but the pointers in them still lead to the top's and the test's own
  // objects, which is what the tests compare.
  doubles.parser_calls.emplace_back(*in, *out);
  return ProcessStep("mbi_parser", resources);
}

int32_t zod_algo_mv_post_proc_process(zod_algo_mv_post_proc_t*, const zod_algo_resource_desc_t* resources,
                                      const zod_algo_mv_post_proc_in_params_t* in,
                                      const zod_algo_mv_post_proc_out_params_t* out) {
  doubles.post_proc_in = *in;
  doubles.post_proc_out = *out;
  return ProcessStep("mv_post_proc", resources);
}

int32_t zod_algo_mv_interp_process(zod_algo_mv_interp_t*, const zod_algo_resource_desc_t* resources,
                                   const zod_algo_mv_interp_in_params_t* in,
                                   const zod_algo_mv_interp_out_params_t* out) {
  doubles.mv_interp_in = *in;
  doubles.mv_interp_out = *out;
  // The top reads these two back to decide whether interpolation is still needed, so they are
  // written even if the step is about to fail.
  out->mv_interp_out->left_equiv = doubles.left_equiv;
  out->mv_interp_out->right_equiv = doubles.right_equiv;
  return ProcessStep("mv_interp", resources);
}

int32_t zod_algo_interp_process(zod_algo_interp_t*, const zod_algo_resource_desc_t* resources,
                                const zod_algo_interp_in_params_t* in, const zod_algo_interp_out_params_t* out) {
  doubles.interp_in = *in;
  doubles.interp_out = *out;
  return ProcessStep("interp", resources);
}
