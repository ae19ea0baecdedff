// The records that pass between the service and the driver, and the interface of the driver's
// pipelines.
//
// None of them owns memory: what they point to lives at least as long as the call that gets them.
// A `uint32_t` flag is on when it is not 0.
#pragma once

#include <algorithm>
#include <cstdint>

#include "zod_algo_top.h"
#include "zod_mbi.h"
#include "zod_mc_config.h"
#include "zox/image.h"

struct zod_driver_params_t {
  uint32_t usecase_options_en;  // 0: every "option" of the use case acts as if it were 0
  uint32_t secure;              // protected content
  uint32_t fint_supported;
  uint32_t mvr_supported;
};

enum zod_pipeline_mode_t : uint32_t {
  ZOD_PIPELINE_PARALLEL = 0,
  ZOD_PIPELINE_SEQUENTIAL = 2,
};

struct zod_driver_usecase_params_t {
  image_fmt_t in_fmt;
  uint32_t in_width;
  uint32_t in_height;
  image_fmt_t out_fmt;
  uint32_t out_width;
  uint32_t out_height;
  uint32_t max_interp_rate;        // most interpolated outputs between two inputs
  uint32_t multi_out_batch_en;     // a call delivers up to four outputs instead of one
  uint32_t pipeline_mode;          // zod_pipeline_mode_t
  uint32_t latency_mode;           // 0 to 2: depth of the parallel pipeline, row of the vote table
  double frame_rate_hint;          // expected input frames/s
  uint32_t force_half_res;         // half resolution whatever the size
  uint32_t advance_out_frame_seq;  // an interval's outputs end with the copy of the next input
  double max_nom_in_frame_rate;    // frames/s; 0: no bound

  // The options: honoured only with `usecase_options_en`.
  uint32_t ext_mbi_en;  // motion metadata comes from the host instead of the optical flow
  zod_mbi_desc_t mbi_desc;
  uint32_t low_res_mbi_en;
  zod_mbi_desc_t low_res_mbi_desc;
  uint32_t full_search_me_en;  // the motion stage searches by itself; excludes `ext_mbi_en` and `force_gme_disable`
  uint32_t ext_ds_en;          // the host supplies a downscaled copy of each input
  image_fmt_t ext_ds_fmt;
  uint32_t ext_ds_width;
  uint32_t ext_ds_height;
  uint32_t algo_threads_override_en;  // the next two apply
  uint32_t algo_num_threads;          // 0: the default
  uint32_t algo_usecase_flag;         // the algorithm runs its reference form
  uint32_t force_gme_disable;         // no motion stage: refinement gets the incoming vectors as they are
  uint32_t camera_2x_into_1x_mv;      // keeps MVR out
  uint32_t mv_dir;                    // kMvDirectionBoth, kMvDirectionForward or kMvDirectionBackward
  uint32_t low_res_mbi_disable;       // no low-resolution metadata from any source
  uint32_t fixed_vote_en;             // the fixed vote instead of the table's
  uint32_t camera_vote_en;            // the same, for the first five inputs of a stream only
  uint32_t breldma_shared_en;         // join the process-wide BREL DMA session
  uint32_t scale_mode_disable;        // refuse scaling, keep super resolution out
};

struct zod_dynamic_ctrls_t {
  uint32_t use_nom_frame_rate;  // outputs follow the two nominal rates instead of `interp_rate`
  uint32_t interp_rate;         // interpolated outputs between two inputs
  double nom_input_frame_rate;
  double nom_output_frame_rate;
  double snap_thresh_ratio;    // an output this many output periods before an input becomes it
  uint32_t input_copy_bypass;  // leave out the output that coincides with the previous input
  uint32_t interp_bypass;      // every output is a copy
  uint32_t bypass_motion_en;   // with `interp_bypass` and FINT: do not decode or downscale the input either
  uint32_t left_frame_copy;    // produce outputs that equal the previous input
  uint32_t right_frame_copy;   // produce outputs that equal the next input
  double frame_rate_hint;      // input frames/s; 0: the stream's last one, at first and after low power the use case's
};

// The motion metadata of one frame pair; null where absent.
struct zod_driver_mbi_in_params_t {
  const zod_mbi_t* fwd;
  const zod_mbi_t* bwd;
  const zod_mbi_t* low_res_fwd;
  const zod_mbi_t* low_res_bwd;
};

namespace zod::driver {

// Of one process call.
constexpr int kMaxInputs = 4;
constexpr int kMaxOutputs = 4;

// The largest frame, in either orientation, that motion is worked out on.
constexpr uint32_t kMaxProcLongSide = 1920;
constexpr uint32_t kMaxProcShortSide = 1088;

// Pixels that one motion vector covers in the output, each way.
constexpr int kFullResBlockSize = 8;
constexpr int kHalfResBlockSize = 16;

inline bool IsLargeFrame(uint32_t width, uint32_t height) {
  return std::max(width, height) > kMaxProcLongSide || std::min(width, height) > kMaxProcShortSide;
}

// Motion is worked out at half the output size.
inline bool IsHalfRes(const zod_driver_usecase_params_t& usecase) {
  return usecase.force_half_res != 0 || IsLargeFrame(usecase.out_width, usecase.out_height);
}

inline bool IsScaling(const zod_driver_usecase_params_t& usecase) {
  return usecase.in_width != usecase.out_width || usecase.in_height != usecase.out_height;
}

inline int MotionBlockSize(const zod_driver_usecase_params_t& usecase) {
  return IsHalfRes(usecase) ? kHalfResBlockSize : kFullResBlockSize;
}

}  // namespace zod::driver

// Bits of ZodOutReleaseEntry::flags.
enum : uint32_t {
  ZOD_OUT_FILLED = 0x01,        // the frame holds a picture
  ZOD_OUT_LEFT_EQUIV = 0x02,    // the output equals the previous input
  ZOD_OUT_RIGHT_EQUIV = 0x04,   // the output equals the next input
  ZOD_OUT_NOT_PRODUCED = 0x10,  // it failed, or its step never got to it
  ZOD_OUT_LEADING_COPY = 0x20,  // it is the copy of the previous input that begins its set
};

struct ZodOutReleaseEntry {
  uint32_t flags;
  int32_t status;
  double time_point;  // 0.0 at the previous input, 1.0 at the next
  uint32_t last_of_set;
};

// Bits of zod_driver_out_release_meta_t::flags.
enum : uint32_t {
  ZOD_RELEASE_END_OF_SET = 0x1,     // this batch is the last of its input interval
  ZOD_RELEASE_END_OF_STREAM = 0x2,  // the stream is complete
};

// What one process call reports about its outputs. All 0 when no output step ran.
struct zod_driver_out_release_meta_t {
  uint32_t valid;
  int32_t status;
  ZodOutReleaseEntry outputs[zod::driver::kMaxOutputs];
  uint32_t num_out;
  uint32_t input_copy_bypassed;  // the copy that would have begun this set was left out
  uint32_t flags;
};

namespace zod::driver::impl {
struct DriverData;
class DriverModules;
}  // namespace zod::driver::impl

namespace zod::driver::synchronous {

struct InParams {
  const image_t* in_frame = nullptr;  // null: the call only collects outputs, or ends the stream
  zod_driver_mbi_in_params_t mbi{};   // with `ext_mbi_en`: motion between the last input and this
  const image_t* ext_ds_frame = nullptr;
  zod_dynamic_ctrls_t dyn_ctrls{};
  McConfigParams mc_config_params{};
  const McConfig* mc_config = nullptr;
  bool eos = false;  // deliver what is still owed, then reset
};

struct OutParams {
  image_t* out_frames[kMaxOutputs] = {};
  int32_t num_out = 0;
};

struct InOutReq {
  int32_t num_in = 0;
  int32_t num_out = 0;
};

// Runs the steps of a process call; the operations mean what they mean at ZodDriverSynchronous.
//
// Each pipeline also has `int Init()` and a static `GetDriverDataDesc`, which scales the batches of
// the driver data to what it keeps in flight.
class PipelineIntf {
 public:
  // `data` and `modules` are borrowed until CloseUsecase.
  virtual int OpenUsecase(const zod_driver_params_t& params, const zod_driver_usecase_params_t& usecase,
                          zod::driver::impl::DriverData& data, zod::driver::impl::DriverModules& modules) = 0;
  virtual int CloseUsecase() = 0;
  virtual int Reset() = 0;
  virtual int GetInOutReqToSteadyState(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const = 0;
  virtual int GetInOutReq(const zod_dynamic_ctrls_t& dyn, int num_in_avail, bool eos, InOutReq& req) const = 0;
  virtual bool IsDraining() const = 0;
  virtual int Process(const InParams& in, const OutParams& out, zod_driver_out_release_meta_t& release_meta) = 0;
  virtual ~PipelineIntf() = default;
};

}  // namespace zod::driver::synchronous
