// The JORV wrapper library: the frame-interpolation engine (FINT, "frc") and the motion-vector
// refinement engine (MVR). Both have the same family of calls, used in this order:
//
//   size queries    at any time
//   Alloc           makes an engine on a configuration buffer, which is the engine's until Free
//   MetaBuf_Register  for each metadata buffer, at most kJorvMaxMetaBufs
//   Prepare         hands over a parameter block; the library copies it
//   Update          starts the prepared run, which proceeds on its own
//   Wait            returns the run's status; until then its buffers must stay valid
//   votes           between runs; in low power Prepare fails
//   Free            finishes a running job first
//
// A status is 0 for success, a handle is 0 for failure. One thread at a time drives a handle.
//
// A parameter block is the engine's little-endian wire format, followed by a native tail. The
// 32-bit address words of the wire format hold only the low halves of the pointers: the engines take
// every address from the tail.
#pragma once

#include <cstddef>
#include <cstdint>

enum JorvStatus : int32_t {
  JORV_OK = 0,
  JORV_BAD_ARGUMENT = 1,  // null handle, impossible block, full buffer table
  JORV_BAD_STATE = 2,     // a run is unfinished, none is prepared, or the engine is in low power
  JORV_BAD_FRAME = 3,     // status of a run: a BREL frame was never written in its format
  JORV_NO_MEMORY = 4,     // status of a run: no room for the working planes of this frame size
};

inline constexpr uint32_t kJorvMaxMetaBufs = 20;

enum JorvFormat : uint16_t {
  JORV_FORMAT_NV12 = 1,  // also NV21
  JORV_FORMAT_LUMA = 2,  // 8-bit luma alone; MVR only
  JORV_FORMAT_P010 = 4,  // FINT only
  JORV_FORMAT_TP10 = 7,  // FINT only: the inputs or the outputs are BREL TP10
  JORV_FORMAT_OTHER = 13,
};

enum JorvMvSize : uint8_t {
  JORV_MV_8BIT = 0,   // a vector is {int8_t x, y}
  JORV_MV_16BIT = 1,  // {int16_t x, y}
};

// A frame. In a linear one the chroma plane starts stride * (height + extra_rows) samples after the
// luma plane and has the same stride. A BREL frame (see brel_layout.h) has 0 in both fields.
struct JorvFrame {
  uint32_t address_low;
  uint32_t size;        // bytes of all planes
  uint16_t stride;      // in samples: bytes for 8-bit frames, bytes / 2 for P010
  uint16_t extra_rows;  // luma scanlines minus height; always 0 for MVR
};

// A metadata buffer: rows of per-block elements. The address and the stride are multiples of the
// element's size, as a frame's address is of its sample's.
struct JorvBuffer {
  uint32_t address_low;
  uint32_t size;    // bytes
  uint32_t stride;  // bytes, at most 65535; 0 for statistics
};

// ---- FINT ----

inline constexpr uint32_t kJorvfrcMaxFrameSize = 4096;
inline constexpr uint32_t kJorvfrcMaxOutputs = 4;
inline constexpr uint32_t kJorvfrcMaxPhase = 256;
inline constexpr uint32_t kJorvfrcGradientCell = 4;  // pixels each way per byte of a gradient field

enum JorvfrcMode : uint8_t { JORVFRC_INTERPOLATE = 0, JORVFRC_GRADIENT = 1 };
enum JorvfrcBlockSize : uint16_t { JORVFRC_BLOCK_8 = 0, JORVFRC_BLOCK_16 = 1 };
enum JorvfrcCandidates : uint16_t {
  JORVFRC_9_CANDIDATES = 0,
  JORVFRC_5_CANDIDATES = 1,
  JORVFRC_1_CANDIDATE = 2,
};
enum JorvfrcPixelWidth : uint8_t { JORVFRC_PIXEL_8BIT = 0, JORVFRC_PIXEL_10BIT = 1 };

// Pixels, inclusive. A box whose last row or column lies before its first is legal and empty.
struct JorvfrcBox {
  uint16_t top;
  uint16_t bottom;
  uint16_t left;
  uint16_t right;
};

// Where the buffers of a FINT run are. Entries that the run does not use are null or 0.
struct JorvfrcTail {
  const void* prev;
  const void* next;
  void* output[kJorvfrcMaxOutputs];
  void* forward_gradient;
  void* backward_gradient;
  const void* forward[kJorvfrcMaxOutputs];
  const void* backward[kJorvfrcMaxOutputs];
  const void* blend[kJorvfrcMaxOutputs];
  const void* fallback[kJorvfrcMaxOutputs];
  void* stats;
  // Numbers of image_fmt_t. The block's one format code cannot tell BREL P010 from BREL TP10 when a
  // run has both.
  uint32_t prev_format;
  uint32_t next_format;
  uint32_t output_format[kJorvfrcMaxOutputs];
};

// One FINT run: up to four pictures between two frames, or the gradient fields of both frames.
//
// Fields and maps have one element per block, width / block size by height / block size of them:
//
//   forward, backward  vectors at the output's phase t. The pixel at p comes from the previous frame
//                      at p - forward * t / 256 and from the next at p - backward * (256 - t) / 256.
//                      They count pixels with 8-pixel blocks, and pairs of pixels with 16-pixel blocks.
//   blend              bytes {weight of the next, of the previous prediction}, together 64
//   fallback           bytes {0 = motion picture ... 64 = plain blend at fallback_phase, unused}
//
// Prepare accepts a block only if width and height are 1 to 4096 and multiples of the block size (of
// 8 in gradient mode), all codes and formats are known and agree, the phases are at most 256, and
// every buffer that the run uses is present and large enough. It does not look at the boxes.
struct JorvfrcParam {
  uint16_t height;
  uint16_t width;
  JorvFormat format;
  uint16_t reserved0;
  uint32_t input_is_brel;
  uint32_t output_is_brel;
  uint32_t reserved1;
  JorvFrame prev;
  JorvFrame next;
  JorvFrame output[kJorvfrcMaxOutputs];
  JorvBuffer forward_gradient;   // of the previous frame
  JorvBuffer backward_gradient;  // of the next frame
  JorvBuffer forward[kJorvfrcMaxOutputs];
  JorvBuffer backward[kJorvfrcMaxOutputs];
  JorvBuffer blend[kJorvfrcMaxOutputs];
  JorvBuffer fallback[kJorvfrcMaxOutputs];
  JorvBuffer stats;
  JorvfrcBox inner_box;  // the picture inside its black borders; both only with black_border_enable
  JorvfrcBox outer_box;
  JorvfrcBlockSize block_size;
  uint16_t mv_size;  // JorvMvSize
  uint16_t num_outputs;
  JorvfrcCandidates candidates;
  uint16_t frame_bypass;               // always 0
  uint16_t phase[kJorvfrcMaxOutputs];  // 0 (previous frame) to 256 (next frame)
  uint16_t fallback_phase[kJorvfrcMaxOutputs];
  uint16_t weight_gain;
  uint16_t gradient_gain;
  uint16_t gradient_option;
  uint16_t reserved2;
  uint8_t stats_enable;
  uint8_t gradient_filter_enable;
  JorvfrcMode mode;
  uint8_t black_border_enable;
  JorvfrcPixelWidth pixel_width;
  uint8_t reserved3[17];
  uint32_t prefetch_fifo_depth;  // in units of 32
  uint8_t reserved4[16];
  uint32_t padding;
  JorvfrcTail tail;
};

inline constexpr size_t kJorvfrcWireSize = 412;
static_assert(offsetof(JorvfrcParam, input_is_brel) == 0x008);
static_assert(offsetof(JorvfrcParam, prev) == 0x014);
static_assert(offsetof(JorvfrcParam, output) == 0x02C);
static_assert(offsetof(JorvfrcParam, forward_gradient) == 0x05C);
static_assert(offsetof(JorvfrcParam, forward) == 0x074);
static_assert(offsetof(JorvfrcParam, fallback) == 0x104);
static_assert(offsetof(JorvfrcParam, stats) == 0x134);
static_assert(offsetof(JorvfrcParam, inner_box) == 0x140);
static_assert(offsetof(JorvfrcParam, block_size) == 0x150);
static_assert(offsetof(JorvfrcParam, phase) == 0x15A);
static_assert(offsetof(JorvfrcParam, weight_gain) == 0x16A);
static_assert(offsetof(JorvfrcParam, stats_enable) == 0x172);
static_assert(offsetof(JorvfrcParam, pixel_width) == 0x176);
static_assert(offsetof(JorvfrcParam, prefetch_fifo_depth) == 0x188);
static_assert(offsetof(JorvfrcParam, padding) == kJorvfrcWireSize);
static_assert(offsetof(JorvfrcParam, tail) == kJorvfrcWireSize + 4);

// ---- MVR ----

inline constexpr uint32_t kJorvmvrMaxFrameSize = 2048;
inline constexpr uint32_t kJorvmvrRecordSize = 32;  // bytes of a block's SAD record

enum JorvmvrPass : uint32_t { JORVMVR_PASS_1 = 0, JORVMVR_PASS_2 = 1 };

// Threshold of the forward-backward cross check.
struct JorvmvrCrossCheck {
  uint32_t l1_norm_scale;
  uint32_t threshold_offset;
};

// Where the buffers of an MVR pass are, in the order of the block. Null where the pass has none.
struct JorvmvrTail {
  const void* prev;
  const void* next;
  const void* forward8;
  const void* forward32;
  const void* backward8;
  const void* backward32;
  const void* cross_check_in;
  void* cross_check_out;
  void* forward_out;
  void* backward_out;
  void* records_out;
  void* stats;
};

// One MVR pass. The 8x8 grid is width / 8 by height / 8; the 32x32 grid a quarter of it, rounded up.
//
//                    pass 1                   pass 2
//   frames (luma)    width / 4 x height / 4   width / 2 x height / 2, or full size
//   forward8 ...     unrefined 8x8 fields     the same
//   forward32 ...    -                        pass 1's fields
//   cross_check_in   -                        pass 1's bytes
//   cross_check_out  of the unrefined fields  of the refined fields
//   forward_out ...  refined 32x32 fields     refined 8x8 fields
//   records_out      -                        one SAD record per 8x8 block
//
// A cross-check byte has bit 0 set when the block's backward vector passed, bit 1 when its forward
// vector did. With both_passes set the two blocks are prepared in turn and one Update runs both.
//
// The engine holds 16-bit vector components to the range of 8 bits.
//
// Prepare accepts a block only if width and height are 8 to 2048, both multiples of 8, all codes are
// known, and every buffer that the pass uses is present and large enough.
struct JorvmvrParam {
  uint16_t height;  // of the full-size frame, in both passes
  uint16_t width;
  JorvFormat format;
  uint16_t reserved0;
  uint32_t is_brel;
  uint32_t reserved1[2];
  JorvFrame prev;
  JorvFrame next;
  JorvBuffer forward8;
  JorvBuffer forward32;
  JorvBuffer backward8;
  JorvBuffer backward32;
  JorvBuffer cross_check_in;
  JorvBuffer cross_check_out;
  JorvBuffer forward_out;
  JorvBuffer backward_out;
  JorvBuffer records_out;
  JorvBuffer stats;
  uint32_t full_size;
  uint32_t engine_switch1;  // the engine_ fields and the constant ones have no effect here
  JorvmvrPass pass;
  uint32_t mv_size;  // JorvMvSize
  uint32_t constant_one;
  uint32_t engine_switch0;
  uint32_t stats_enable;
  uint32_t engine_limits[2];
  JorvmvrCrossCheck cross_check32;
  JorvmvrCrossCheck cross_check8;
  uint32_t refine32_border_cost;
  uint32_t refine32_unreliable_cost;
  uint32_t refine32_deviation_cost;
  uint32_t refine32_length_cost;
  uint32_t engine_extras[3];
  uint32_t engine_option;
  uint32_t refine8_border_cost;
  uint32_t refine8_unreliable_cost;
  uint32_t engine_settings[2];
  uint32_t refine8_deviation_cost;
  uint32_t refine8_length_cost;
  uint32_t reserved2;
  uint32_t constant_ones[4];
  uint32_t reserved3[8];
  uint32_t reliable_check_threshold;  // these three steer the statistics
  uint32_t start_interp_mv_magnitude;
  uint32_t reliable_check_shift;
  uint32_t both_passes;
  uint32_t reserved4[4];
  uint32_t padding;
  JorvmvrTail tail;
};

inline constexpr size_t kJorvmvrWireSize = 356;
static_assert(offsetof(JorvmvrParam, is_brel) == 8);
static_assert(offsetof(JorvmvrParam, prev) == 20);
static_assert(offsetof(JorvmvrParam, forward8) == 44);
static_assert(offsetof(JorvmvrParam, cross_check_out) == 104);
static_assert(offsetof(JorvmvrParam, stats) == 152);
static_assert(offsetof(JorvmvrParam, full_size) == 164);
static_assert(offsetof(JorvmvrParam, engine_limits) == 192);
static_assert(offsetof(JorvmvrParam, refine32_border_cost) == 216);
static_assert(offsetof(JorvmvrParam, refine8_border_cost) == 248);
static_assert(offsetof(JorvmvrParam, constant_ones) == 276);
static_assert(offsetof(JorvmvrParam, reliable_check_threshold) == 324);
static_assert(offsetof(JorvmvrParam, both_passes) == 336);
static_assert(offsetof(JorvmvrParam, padding) == kJorvmvrWireSize);
static_assert(offsetof(JorvmvrParam, tail) == kJorvmvrWireSize + 4);

extern "C" {

uint32_t u32JorvfrcWrapper_GetConfigBuffSize(void);
uintptr_t hJorvfrcWrapper_AllocJorvfrc(void* config_buffer, uint32_t size);
int32_t nJorvfrcWrapper_FreeJorvfrc(uintptr_t handle);
int32_t nJorvfrcWrapper_MetaBuf_Register(uintptr_t handle, void* buffer, uint32_t size);
int32_t nJorvfrcWrapper_Prepare(uintptr_t handle, const JorvfrcParam* param);
int32_t nJorvfrcWrapper_Update(uintptr_t handle);
int32_t nJorvfrcWrapper_Wait(uintptr_t handle);
int32_t nJorvfrcWrapper_VoteforClkBw_2(uintptr_t handle, uint32_t thread_hz, uint32_t total_hz, uint32_t bytes_per_s);
int32_t nJorvfrcWrapper_VoteforLPM(uintptr_t handle, uint32_t low_power);

uint32_t u32JorvmvrWrapper_GetConfigBuffSize(void);
uint32_t u32JorvmvrWrapper_GetStatusBuffSize(void);
uintptr_t hJorvmvrWrapper_AllocJorvmvr(void* config_buffer, uint32_t size);
int32_t nJorvmvrWrapper_FreeJorvmvr(uintptr_t handle);
int32_t nJorvmvrWrapper_MetaBuf_Register(uintptr_t handle, void* buffer, uint32_t size);
// `full_size` is non-zero when the frames of a pass 2 are full size.
int32_t nJorvmvrWrapper_Prepare(uintptr_t handle, const JorvmvrParam* param, uint32_t full_size);
int32_t nJorvmvrWrapper_Update(uintptr_t handle);
int32_t nJorvmvrWrapper_Wait(uintptr_t handle);
int32_t nJorvmvrWrapper_VoteforClkBw_2(uintptr_t handle, uint32_t thread_hz, uint32_t total_hz, uint32_t bytes_per_s);
int32_t nJorvmvrWrapper_VoteforLPM(uintptr_t handle, uint32_t low_power);

}  // extern "C"
