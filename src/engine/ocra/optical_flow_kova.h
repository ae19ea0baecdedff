// The KOVA side of the optical flow. It works at two levels, each on a session of its own:
//
//   level           frames downscaled by   commands (ids of CallbackMgr)
//   main            2                      0 previous frame, 1 next frame, 2 optical flow
//   low resolution  4                      3, 4, 5
//
// A run submits all its commands and then waits once. Each level keeps two downscaled frames that swap
// their roles after every run, so that a run's next frame can serve as the previous one of the run after.
//
// The front has checked states and parameters: the sessions run during Process and at no other call.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "engine/ocra/optical_flow.h"
#include "engine/ocra/optical_flow_config.h"
#include "engine/ocra/session_bufs.h"

namespace zod::optical_flow_ocra::impl {

class CallbackMgr;
struct LevelSpec;

// The scaler, the optical flow and the downscaled frames of one level.
class Level {
 public:
  struct Run {
    Direction direction;
    const InParams& in;
    const zod_mbi_t* mv_fw;
    const zod_mbi_t* mv_bw;
    const ocra::utils::BufQueue& registered;  // the caller's buffers on this level's session
    uint32_t prev_index;                      // which of the two downscaled frames is the previous one
  };

  Level(const LevelSpec& spec, ocra::Session& session);

  int32_t AllocScratch(uint32_t frame_size);
  int32_t FreeScratch() { return scratch_.DeleteBufs(); }

  int32_t OpenInstances(const UsecaseParams& params, UsecaseConfigMgr& config, kovaOFInitRecord& init_record);
  int32_t InitImages(const UsecaseParams& params);
  void Close();  // whatever is open

  // Stops at the first command that is refused; those before it are pending in `callbacks`.
  int32_t Submit(const Run& run, CallbackMgr& callbacks);

 private:
  struct Records;
  using ImagePair = std::optional<image_t>[2];

  int32_t InitImagePair(ImagePair& images, const image_fmt_desc_t& desc);
  int32_t TranslateImages(const Run& run, Records& records) const;
  int32_t FindOutputs(const Run& run, kovaOFOutput& output) const;

  const LevelSpec& spec_;
  const uintptr_t session_;
  ocra::utils::BufMgr scratch_;  // buffer i lies under image i of both pairs
  uintptr_t scaler_ = 0;
  uintptr_t flow_ = 0;
  ImagePair downscaled_;  // as the scaler writes them
  ImagePair flow_views_;  // as the optical flow reads them
};

class OcraImpl {
 public:
  OcraImpl(ocra::Session& main, ocra::Session& low_res);
  ~OcraImpl();

  int32_t Init();
  int32_t AllocScratch(const UsecaseParams& params);
  int32_t FreeScratch();
  int32_t OpenUsecaseMain(const UsecaseParams& params);
  void CloseUsecaseMain();  // also when nothing is open

  // Returns when every command that it submitted has completed.
  int32_t Process(const UsecaseParams& params, const InParams& in, const OutParams& out,
                  const ocra::utils::BufMgr& main_bufs, const ocra::utils::BufMgr& low_res_bufs);

  // Has the next run downscale its previous frame, whatever its caller says about reuse.
  void ForgetPrevious() { previous_valid_ = false; }

 private:
  int32_t OpenLevels(const UsecaseParams& params);

  Level main_;
  Level low_res_;
  UsecaseConfigMgr config_;
  uint32_t prev_index_ = 0;
  bool previous_valid_ = false;  // the downscaled frames at prev_index_ come from a run that succeeded
};

// Null on failure.
std::unique_ptr<OcraImpl> CreateOcraIntf(ocra::Session& main, ocra::Session& low_res);

}  // namespace zod::optical_flow_ocra::impl
