// The adapter of the MVR engine, which refines the motion-vector fields of a frame pair in two passes:
//
//   pass 1  on the frames downscaled by 4: cross-checks the 8x8 fields and makes refined 32x32 fields
//   pass 2  on half- or full-size frames: refines the 8x8 fields with the help of pass 1's results
//
// The driver owns the adapter and its life cycle (see engine/jorv/adapter.h); vector post-processing
// runs the passes.
#pragma once

#include <cstdint>
#include <utility>

#include "engine/jorv/adapter.h"
#include "zox/image.h"
#include "zox/image_limits.h"

namespace zod::hw::mvr {

using hw::BufDesc;
using hw::ProcMode;
using hw::VoteParams;
using MvrMetaBuf = MetaBuf;

enum class PassId : uint32_t { kBoth = 0, kPass1 = 1, kPass2 = 2 };

// The adapter reads the first three fields and stats_en; all others it only carries to the engine.
struct MvrConfig {
  uint32_t width;  // of the full-size frame, in both passes; multiples of 8
  uint32_t height;
  uint32_t mv_comp_byte_width;  // bytes of a vector's x or y: 1 or 2
  uint32_t xchk32_l1_norm_scale;
  uint32_t xchk32_thr_offset;
  uint32_t xchk8_l1_norm_scale;
  uint32_t xchk8_thr_offset;
  uint32_t ref32_unrel_fixed_cost;
  uint32_t ref32_border_fixed_cost;
  uint32_t ref32_mv_mag_cost_scale;
  uint32_t ref32_mv_bias_cost_scale;
  uint32_t ref8_unrel_fixed_cost;
  uint32_t ref8_border_fixed_cost;
  uint32_t ref8_mv_mag_cost_scale;
  uint32_t ref8_mv_bias_cost_scale;
  uint8_t engine_switches[2];   // The engine_ fields mean something to the engine alone. In use: {1, 0}
  uint32_t engine_settings[2];  // {2, 4}
  uint32_t engine_limits[2];    // {511, 511}
  uint32_t reliable_check_threshold;
  uint32_t reliable_check_shift_amount;
  uint32_t start_interp_mv_mag;
  uint32_t engine_option;  // 0
  bool stats_en;
  uint32_t engine_extras[3];  // {0, 0, 0}
};
static_assert(sizeof(MvrConfig) == 112);

struct MvrMvBidir {
  MvrMetaBuf fw;
  MvrMetaBuf bw;
};

struct MvrInParamsPass1 {
  const image_t* prev = nullptr;  // width / 4 x height / 4
  const image_t* next = nullptr;
  MvrMvBidir mv8;  // unrefined
  MvrConfig config = {};
};

struct MvrInParamsPass2 {
  bool full_res = false;  // the frames are width x height, not half of it
  const image_t* prev = nullptr;
  const image_t* next = nullptr;
  MvrMvBidir mv8;   // unrefined
  MvrMvBidir mv32;  // from pass 1
  MvrMetaBuf xchk;  // from pass 1
  MvrConfig config = {};
};

struct MvrInParams {
  PassId pass = PassId::kBoth;
  MvrInParamsPass1 pass1;
  MvrInParamsPass2 pass2;
};

struct MvrOutParamsPass1 {
  MvrMvBidir mv32;  // refined
  MvrMetaBuf xchk;  // of the unrefined 8x8 fields
  BufDesc stats;    // only with stats_en
};

struct MvrOutParamsPass2 {
  MvrMvBidir mv8;      // refined
  MvrMetaBuf xchk;     // of the refined fields
  MvrMetaBuf results;  // SAD records
  BufDesc stats;
};

struct MvrOutParams {
  MvrOutParamsPass1 pass1;
  MvrOutParamsPass2 pass2;
};

// Over which buffers the data cache is cleaned before the run.
struct ProcOpts {
  bool clean_frames = false;
  bool clean_metadata = false;
  bool clean_stats = false;
};

enum class MetaDataId : uint32_t {
  kMv8x8 = 0,
  kMv32x32 = 1,
  kCrossCheck = 2,  // a byte per 8x8 block
  kSad = 3,         // a 32-byte record per 8x8 block
};

struct MetaDataShape {
  int32_t row_bytes = 0;
  int32_t rows = 0;
};

struct MvrStats {
  uint32_t values[3] = {};
};

class Mvr : public Adapter {
 public:
  static bool Supported() { return true; }
  static bool ImageFmtSupported(image_fmt_t fmt);
  // {status, limits} of a pass's frames, which are downscaled by `ds_factor`: 1, 2 or 4.
  static std::pair<int32_t, ImageLimits> GetImageLimits(image_fmt_t fmt, int32_t ds_factor);
  static BufProp GetConfigBufProp();
  static BufProp GetStatsBufProp();
  // For a full-size frame of width x height; all 0 for an unknown id.
  static MetaDataShape GetMetaDataShape(MetaDataId id, int32_t width, int32_t height, int32_t mv_comp_byte_width);
  // Checks the statistics buffers of the given passes, and reads `stats` from that of pass 1.
  static int32_t GetMvrStats(PassId pass, const BufDesc& pass1_stats, const BufDesc& pass2_stats, MvrStats& stats);

  Mvr();

  // Runs one pass or both. A refused request touches neither the engine nor any buffer.
  int32_t Process(ProcMode mode, const MvrInParams& in, const MvrOutParams& out, const ProcOpts& opts);
};

}  // namespace zod::hw::mvr
