// The adapter of the FINT engine, in the engine's own terms: frames, vector fields and maps as plain
// buffers. It has two modes: interpolation (up to four frames between a previous and a next one) and
// gradient (the gradient fields of both). Its user is ZodFint; its life cycle is that of
// engine/jorv/adapter.h; jorv.h says what the fields and maps mean.
#pragma once

#include <cstdint>
#include <utility>

#include "engine/jorv/adapter.h"
#include "zox/image.h"
#include "zox/image_limits.h"

namespace zod::hw::fint {

using hw::BufDesc;
using hw::ProcMode;
using hw::VoteParams;
using FintMetaBuf = MetaBuf;

inline constexpr uint32_t kMaxInterps = 4;
inline constexpr int32_t kPrefetchFifoUnit = 32;

// Pixels, inclusive.
struct BorderBox {
  int32_t top = 0;
  int32_t bottom = 0;
  int32_t left = 0;
  int32_t right = 0;
};

struct FintInterpRecord {
  uint32_t phase = 0;     // 0 (previous frame) to 256 (next frame)
  uint32_t lf_phase = 0;  // for blocks that fell back locally
  FintMetaBuf mv_fw;
  FintMetaBuf mv_bw;
  uint32_t mv_comp_byte_width = 0;  // bytes of a vector's x or y: 1 or 2
  FintMetaBuf blend_map;
  FintMetaBuf fallback_map;
};

struct InterpInParams {
  bool bb_en = false;  // the frames have black borders
  BorderBox bb_inner;
  BorderBox bb_outer;
  bool grad_filter_en = false;
  uint32_t weight_gain = 0;
  uint32_t gradient_gain = 0;
  uint32_t gradient_option = 0;
  int32_t blk_size = 0;
  int32_t num_candidates = 0;
  int32_t prefetch_fifo_depth = 0;
  bool copy_prev = false;  // not supported
  const image_t* prev = nullptr;
  const image_t* next = nullptr;
  FintInterpRecord record[kMaxInterps];
  uint32_t num_interps = 0;
  bool stats_en = false;
};

struct InterpOutParams {
  image_t* output[kMaxInterps] = {};
  BufDesc stats;
};

struct GradInParams {
  uint32_t gradient_option = 0;
  int32_t blk_size = 0;
  const image_t* prev = nullptr;
  const image_t* next = nullptr;
  bool stats_en = false;
};

// A gradient field has one byte per 4x4 pixels.
struct GradOutParams {
  FintMetaBuf grad_fw;
  FintMetaBuf grad_bw;
  BufDesc stats;
};

// Over which buffers the data cache is cleaned before the run.
struct ProcOpts {
  bool clean_inputs = false;
  bool clean_metadata = false;
  bool clean_outputs = false;
  bool clean_stats = false;
};

class Fint : public Adapter {
 public:
  static bool Supported() { return true; }
  static uint32_t GetFeatures() { return 0; }
  static bool FmtSupported(image_fmt_t fmt);
  static bool BlkSizeSupported(int32_t blk_size);
  static bool NumCandSupported(int32_t num_candidates);
  static bool PrefetchFifoDepthSupported(int32_t depth);
  static std::pair<int32_t, ImageLimits> GetImageLimits(image_fmt_t fmt, int32_t blk_size);
  static BufProp GetConfigBufProp();
  static BufProp GetStatsBufProp();

  Fint();

  // A refused request touches neither the engine nor any buffer. Zero interpolations are no run.
  int32_t Process(ProcMode mode, const InterpInParams& in, const InterpOutParams& out, const ProcOpts& opts);
  int32_t Process(ProcMode mode, const GradInParams& in, const GradOutParams& out, const ProcOpts& opts);
};

}  // namespace zod::hw::fint
