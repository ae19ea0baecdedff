// The driver that the service holds: one use case from open to close, every call run to its end on
// the caller's thread. The caller makes one call at a time.
//
//   Init
//     GetNumScratchReq, GetScratchReq, SetScratch      for the worst use case to come
//       OpenUsecase
//         GetInOutReq, Process, ...                    Reset, EnterSleep and ExitSleep in between
//       CloseUsecase
//     UnsetScratch
//
// Every operation returns ZOX_OK, or a failure that it has logged. The destructor closes and takes
// back whatever is still open.
#pragma once

#include <memory>

#include "driver/records.h"

namespace zod::driver::synchronous {

namespace impl {
class Impl;
}

class ZodDriverSynchronous {
 public:
  ZodDriverSynchronous();
  ~ZodDriverSynchronous();

  // Must succeed before anything else is called.
  int Init(const zod_driver_params_t& params);

  // Buffer 0 is an arena for everything small; each further one holds one image or one motion
  // field that the vision engine must reach, and needs a file descriptor.
  int GetNumScratchReq(const zod_driver_usecase_params_t& worst_case, int& num) const;
  int GetScratchReq(const zod_driver_usecase_params_t& worst_case, zod_buf_prop_t* props, int num_props);
  // Replaces any scratch in place; after a failure the driver holds none. Both are refused, with
  // nothing changed, while a use case is open.
  int SetScratch(const zod_driver_usecase_params_t& worst_case, zod_buf_desc_t* bufs, int num_bufs);
  int UnsetScratch();

  // Replaces any open use case; after a failure none is open.
  int OpenUsecase(const zod_driver_usecase_params_t& usecase);
  int CloseUsecase();
  // Forgets the frames in flight: the next input starts a new stream.
  int Reset();

  int EnterSleep();
  int ExitSleep();

  // The inputs that a new stream needs until its first outputs come, and how many those are.
  int GetInOutReqToSteadyState(const zod_dynamic_ctrls_t& dyn, InOutReq& req) const;
  // Exactly what the next Process call must bring. The end of the stream counts as an input.
  int GetInOutReq(const zod_dynamic_ctrls_t& dyn, int num_in_avail, bool eos, InOutReq& req) const;
  int GetMaxInOutReq(InOutReq& req) const;
  // Whether it has taken the end of the stream and still owes outputs.
  bool IsDraining() const;

  // Takes at most one input and delivers one batch of outputs. The input is copied: its buffer is
  // free again on return.
  int Process(const InParams& in, const OutParams& out, zod_driver_out_release_meta_t& release_meta);

 private:
  std::unique_ptr<impl::Impl> impl_;
};

}  // namespace zod::driver::synchronous
