// The service: the functions through which a host raises a video's frame rate, and their records.
//
//   kolo_svc_init_zod
//     kolo_svc_get_scratch_bufs_req_zod, _get_scratch_bufs_len_zod, _set_scratch_bufs_zod
//       kolo_svc_open_zod
//         kolo_svc_get_inout_bufs_req_zod, then kolo_svc_process_zod again and again
//       kolo_svc_close_zod
//     kolo_svc_unset_scratch_bufs_zod
//   kolo_svc_deinit_zod
//
// Reset, low power and tuning may come at any time between init and deinit. Every call runs to its
// end on the caller's thread; make one call at a time for each context. The project's small host is
// a worked example. Clear every record before its first use: fields named `reserved` are not read.
#pragma once

#include <cstddef>
#include <cstdint>

#include "zox/types.h"

// ---- Statuses. The log says what went wrong. ----

constexpr uint32_t KOLO_OK = 0;
constexpr uint32_t KOLO_NULL_PORT = 1;
constexpr uint32_t KOLO_FAILED = 0x80000401;             // any other null pointer, and every failure below
constexpr uint32_t KOLO_BAD_TUNING_BUFFER = 0x80000402;  // null, or too short for one value
constexpr uint32_t KOLO_BAD_TUNING_CONTENT = 0x8000040e;

// ---- Ports ----

enum HostColorFormat : uint32_t {
  KOLO_COLOR_NV12 = 0,
  KOLO_COLOR_NV21 = 1,
  // 2 and 3 are linear layouts of the host that no port may have.
  KOLO_COLOR_P010 = 4,
  KOLO_COLOR_NV12_BREL = 5,
  KOLO_COLOR_NV21_BREL = 6,
  KOLO_COLOR_TP10_BREL = 7,
  KOLO_COLOR_P010_BREL = 8,
};

// The layout of the frames that go in or come out. In a linear frame chroma starts at
// stride x scanlines. An odd size is rounded up to even where the layout has room for that.
struct HostPortDesc {
  uint16_t width;  // pixels
  uint16_t height;
  uint16_t stride;        // bytes per luma row
  uint16_t scanlines;     // rows of the luma plane
  uint32_t color_format;  // HostColorFormat
  uint32_t tag;           // comes back in the output frame group
  uint32_t reserved;
};
static_assert(sizeof(HostPortDesc) == 20);

constexpr int kKoloMaxPlanes = 4;

// Linear planes: luma, chroma. BREL planes: luma metadata, luma, chroma metadata, chroma.
struct kolo_buffer_attributes {
  uint32_t index;  // in a frame group: the buffer's place
  uint32_t reserved0;
  uint32_t plane_stride[kKoloMaxPlanes];  // bytes
  uint32_t plane_size[kKoloMaxPlanes];
  uint32_t reserved1[8];
};
static_assert(sizeof(kolo_buffer_attributes) == 72);

// The planes of a buffer for `port`. Only here does the stride of linear P010 count samples.
// Returns 0, or 1 with the record untouched for a null record or an unknown colour format.
ZOX_API int32_t kolo_get_buffer_attributes(kolo_buffer_attributes* attributes, HostPortDesc port);

// ---- Use-case parameters ----

// A key that is given twice is applied twice. Unless noted, 0 is the default and anything else is "on".
enum HostUsecaseKey : int64_t {
  KOLO_KEY_PIPELINE = 0,                      // HostPipeline
  KOLO_KEY_LATENCY = 1,                       // 0 to 2
  KOLO_KEY_FRAME_RATE_HINT = 2,               // input frames/s; default 30
  KOLO_KEY_FORCE_HALF_RES = 3,                // work out motion at half size, as for frames above 1920x1088
  KOLO_KEY_ADVANCE_OUT_FRAME_SEQ = 4,         // an interval's outputs end with the next input
  KOLO_KEY_MAX_NOM_INPUT_FRAME_RATE = 5,      // frames/s; 0: no bound
  KOLO_KEY_FORCE_GME_DISABLE = 6,             // no motion stage: refinement gets the optical flow's vectors as they are
  KOLO_KEY_MVR_NO_OVERLAP = 7,                // counts only with KOLO_KEY_FORCE_HALF_RES
  KOLO_KEY_EXT_MBI = 8,                       // the host brings motion metadata: HostMbiFormat
  KOLO_KEY_EXT_DOWNSCALE = 9,                 // the host brings half-size frames: a port
  KOLO_KEY_FULL_SEARCH_ME = 10,               // search in software, in the motion stage; not with key 6 or 8
  KOLO_KEY_CAMERA_2X_INTO_1X_MV = 11,         // camera content
  KOLO_KEY_CAMERA_GFB_DECISION_DISABLE = 12,  // no global fallback for camera content
  KOLO_KEY_MV_DIR = 13,                       // vectors go 0: both ways, 1: forward, 2: backward
  KOLO_KEY_MAX_INITIAL_FRAME_REPEATS = 14,    // intervals of a stream's first call that are only repeated
  KOLO_KEY_LOCAL_FB_STRENGTH = 15,            // percent; default 50, for camera content 100
  KOLO_KEY_SCALE_MODE_DISABLE = 16,           // no scaling, and so no need for the network library
};

enum HostPipeline : int64_t {
  KOLO_PIPELINE_PARALLEL = 0,  // the default: works on up to three frames at a time, fewer with KOLO_KEY_LATENCY
  KOLO_PIPELINE_SEQUENTIAL = 1,
};

// "Aligned" layouts pad their rows. Only the codec's come with a low-resolution field too.
enum HostMbiFormat : uint32_t {
  KOLO_MBI_CODEC_ALIGNED = 0,
  KOLO_MBI_CODEC = 1,
  KOLO_MBI_GPU_ALIGNED = 2,
  KOLO_MBI_GPU = 3,
};

enum HostValueType : uint32_t {
  KOLO_VALUE_INTEGER = 0,
  KOLO_VALUE_PORT = 1,
};

struct HostUsecaseParam {
  int64_t key;          // HostUsecaseKey
  uint32_t value_type;  // HostValueType
  uint32_t reserved0;
  int64_t value;
  HostPortDesc port;  // with stride and scanlines 0 the layout comes with each call's controls
  uint32_t reserved1;
};
static_assert(sizeof(HostUsecaseParam) == 48);

// ---- Scratch ----

constexpr uint32_t kKoloScratchAlign = 4096;

// The vision engine takes only buffers with a file descriptor and a size that is a multiple of
// kKoloScratchAlign.
struct HostScratchBuf {
  int32_t fd;
  void* address;  // a multiple of kKoloScratchAlign
  uint64_t reserved;
  uint32_t size;
  uint32_t offset;  // must be 0
};
static_assert(sizeof(HostScratchBuf) == 16 + 2 * sizeof(void*));

// ---- The process call ----

enum HostMode : uint32_t {
  KOLO_MODE_OFF = 0,        // one output for each input
  KOLO_MODE_NORMAL = 1,     // as any unlisted value: draws on the second set of tuning presets
  KOLO_MODE_ALTERNATE = 2,  // draws on the first set
};

// How readily the engine interpolates instead of falling back to repeating frames.
enum HostLevel : int16_t {
  KOLO_LEVEL_MEDIUM = 0,
  KOLO_LEVEL_LOW = 1,
  KOLO_LEVEL_HIGH = 2,
  KOLO_LEVEL_BYPASS = 3,  // never: all new frames are repeats
  KOLO_LEVEL_FORCED = 4,  // as any unlisted value: always
};

struct HostDynCtrls {
  uint32_t valid;  // 0: keep the last controls; those after open double the rate
  uint32_t reserved0;
  uint32_t mode;             // HostMode
  int16_t level;             // HostLevel
  uint16_t smart_fb_level;   // percent: how readily frames are repeated where little moves
  int16_t input_copy;        // 0: leave out the outputs that coincide with an input; those that end an interval, with
                             // KOLO_KEY_ADVANCE_OUT_FRAME_SEQ, come all the same
  uint16_t left_frame_copy;  // 0: do not fill outputs that would repeat the previous input, except in an interval
                             // in which no output coincides with it, delivered or left out
  uint32_t reserved1;
  double frame_rate_hint;      // input frames/s; 0: the stream's last one, at first and after low power the use case's
  uint16_t interp_rate;        // new frames between two inputs, at most 16
  uint8_t use_nom_frame_rate;  // follow the next two instead of `interp_rate`
  uint8_t reserved2[5];
  double nom_input_frame_rate;  // both 0.1 to 1000 frames/s
  double nom_output_frame_rate;
  uint16_t ext_ds_stride;  // of this call's half-size frames; both 0 if the use case fixed them
  uint16_t ext_ds_scanlines;
  // Super resolution; super_res_ctrls_t says more. With `scaling_enable` 0 the four values below are not read: those of
  // the last frame enlarged hold, even of a call that failed or of another use case, and at first the neutral ones.
  // Give them anew after a reset: which frame was the last one enlarged differs between the pipelines.
  uint8_t scaling_enable;
  uint8_t reserved3[3];
  double residual_gain;        // neutral: 1
  double residual_clip_lower;  // neutral: -1
  double residual_clip_upper;  // neutral: 1
  uint32_t in_quality;         // neutral: 0; any other value smooths the picture, at a cost of up to 10 dB
  uint32_t reserved4;
};
static_assert(sizeof(HostDynCtrls) == 96);

// What can accompany an input. Kind k of input i has the index i x KOLO_NUM_META_KINDS + k, among
// the flags of a requirement and among the metadata buffers of a frame group.
enum HostMetaKind : uint32_t {
  KOLO_META_FWD_MBI,
  KOLO_META_BWD_MBI,
  KOLO_META_LOW_RES_FWD_MBI,
  KOLO_META_LOW_RES_BWD_MBI,
  KOLO_META_DOWNSCALED_FRAME,
  KOLO_NUM_META_KINDS,
};

// Bits of HostBufReq::result_flags.
constexpr uint32_t KOLO_RESULT_INPUT_COPY_BYPASSED = 0x1;  // the copy of the previous input was left out
constexpr uint32_t KOLO_RESULT_END_OF_SET = 0x2;           // the input interval has no more outputs

// What the next process call must bring, and how the last one went.
struct HostBufReq {
  int32_t num_in;        // at most 4
  int32_t num_out;       // at most 4; the call is due even when this is 0
  uint32_t num_meta;     // groups of flags in `meta`: one for each input
  uint32_t meta_stride;  // flags in a group: KOLO_NUM_META_KINDS
  uint8_t meta[60];      // 1: this metadata buffer is needed
  uint8_t reserved0[76];
  // Written by a process call that succeeds:
  uint32_t result_flags;  // only ever set: the host clears them
  uint16_t num_out_filled;
  uint16_t reserved1;
};
static_assert(sizeof(HostBufReq) == 160);

struct HostBufRef {
  void* address;
  int32_t size;
};
static_assert(sizeof(HostBufRef) == 2 * sizeof(void*));

// Bits of HostFrameResult::flags.
constexpr uint32_t KOLO_FRAME_FILLED = 0x1;      // the buffer holds a frame
constexpr uint32_t KOLO_FRAME_INPUT_COPY = 0x2;  // it is the previous input, at the start of its interval

struct HostFrameResult {
  uint32_t flags;
  uint32_t reserved;
  double time_point;  // 0.0 at the previous input, 1.0 at the next
};

constexpr int kKoloGroupSlots = 6;

// The inputs or the outputs of one process call. Output buffers are written without a further copy
// when they start at a multiple of 4096 and have a stride of a multiple of 256 and scanlines of one of 16.
struct HostFrameGroup {
  // Written by the service, in the output group only:
  uint16_t width;
  uint16_t height;
  uint32_t color_format;
  uint32_t tag;
  uint16_t num_attrs;
  uint16_t reserved;
  kolo_buffer_attributes attrs[kKoloGroupSlots];
  HostFrameResult results[kKoloGroupSlots];  // after a call that succeeds

  // Written by the host:
  const HostBufRef* bufs;  // ends early at an entry without address or size
  int32_t num_bufs;
  const HostBufRef* meta_bufs;  // input group only; see HostMetaKind
  int32_t num_meta_bufs;
};
static_assert(sizeof(HostFrameGroup) == 544 + 4 * sizeof(void*));

// ---- Queries ----

// What a buffer of motion metadata must be like.
struct HostMbiProps {
  uint8_t present;  // 0: the format has no such buffer
  uint8_t reserved0;
  uint16_t width_blocks;
  uint16_t height_blocks;
  uint16_t reserved1;
  uint32_t size;
  uint32_t alignment;
};
static_assert(sizeof(HostMbiProps) == 16);

// What the host should vote for on the engine's behalf: nothing, since the engine votes by itself.
struct HostPerfReq {
  uint32_t clock;
  uint32_t reserved[4];
  uint32_t bandwidth;
};
static_assert(sizeof(HostPerfReq) == 24);

// ---- Tuning ----

enum ZodTuneKind : uint32_t {
  ZOD_TUNE_Q16 = 0,  // unsigned fixed point: 65536 is 1.0
  ZOD_TUNE_INTEGER = 1,
};

struct ZodTuneDescriptor {
  char name[200];
  uint32_t id;    // its place in the table
  uint32_t kind;  // ZodTuneKind
  int32_t min;    // advice: values are cut to their field's width, never checked
  int32_t max;
  uint32_t count;  // 6: a value for each preset; 11: one for each fallback strength
};
static_assert(sizeof(ZodTuneDescriptor) == 220);

// ---- Functions ----

struct ZodServiceContext;

// Always 1: init allocates the context itself.
ZOX_API uint32_t kolo_svc_get_ctx_size_zod();
// The classes of message to print, for the whole process; see zox/log.h.
ZOX_API void kolo_svc_set_logflag_zod(uint32_t mask);

// `secure`: the content is protected. A failure leaves `*ctx_out` as it was.
ZOX_API uint32_t kolo_svc_init_zod(ZodServiceContext** ctx_out, uint32_t secure);
// Also closes and gives back whatever is still in use.
ZOX_API uint32_t kolo_svc_deinit_zod(ZodServiceContext* ctx);

// Scratch is sized for the largest use case that `params` allow: give all three the same list.
// It serves frames of up to 3840x2160 either way up.
// The number of buffers; 0 on failure, but KOLO_FAILED for a null context.
ZOX_API uint32_t kolo_svc_get_scratch_bufs_req_zod(ZodServiceContext* ctx, const HostUsecaseParam* params,
                                                   int32_t count);
// Their sizes in bytes. Writes nothing when `num_sizes` is too small.
ZOX_API void kolo_svc_get_scratch_bufs_len_zod(ZodServiceContext* ctx, const HostUsecaseParam* params, int32_t count,
                                               uint32_t* sizes, int32_t num_sizes);
// Lends the buffers until they are unset or replaced. Both calls are refused while a use case is open.
ZOX_API uint32_t kolo_svc_set_scratch_bufs_zod(ZodServiceContext* ctx, const HostUsecaseParam* params, int32_t count,
                                               const HostScratchBuf* bufs, int32_t num_bufs);
ZOX_API uint32_t kolo_svc_unset_scratch_bufs_zod(ZodServiceContext* ctx);

// Replaces any open use case. That one stays open if the ports or parameters are refused as such,
// and is closed if the new one turns out not to be possible. Outputs have at least 250x122 pixels; where motion is
// worked out at half size (KOLO_KEY_FORCE_HALF_RES), at least 498x242.
//
// What opens depends on KOLO_KEY_LATENCY. Inputs with more pixels than the last column says open too, but every output
// is then a copy of an input, and neither status nor flags tell.
//
//   latency  opens with                                              new frames are drawn up to
//   0        equal sizes and global motion estimation; any rates     2073600 (1920x1080); at half size 8294400
//   1, 2     BREL NV12 or NV21, motion at half size, KOLO_KEY_FORCE_GME_DISABLE, no KOLO_KEY_CAMERA_2X_INTO_1X_MV, and
//              equal sizes, at most 60 inputs/s                      14021984
//              1.5 times the size                                    2979840; from 60 to 120 frames/s 1458000
//              twice the size                                        1876598; from 45 to 90: 921600; from 60 to 120:
//                                                                    518400; above 60 inputs/s: 1658880
//
// An input rate counts as the next of 30, 45, 60, 90 and 120; between two output rates the limit is interpolated. The
// rates are those of KOLO_KEY_FRAME_RATE_HINT and of each call's hint, and also decide which clocks are asked for.
ZOX_API uint32_t kolo_svc_open_zod(ZodServiceContext* ctx, uint32_t reserved, const HostPortDesc* in_port,
                                   const HostPortDesc* out_port, const HostUsecaseParam* params, int32_t count);
ZOX_API uint32_t kolo_svc_close_zod(ZodServiceContext* ctx);

// What the next process call needs under the controls `dyn` (null: the current ones), or with `max`
// the most that any call can need. Changes nothing.
ZOX_API uint32_t kolo_svc_get_inout_bufs_req_zod(ZodServiceContext* ctx, const HostDynCtrls* dyn, uint32_t max,
                                                 HostBufReq* req);

// Takes the inputs, delivers one batch of outputs and writes the next requirement to `req`. The
// input buffers are free again on return. The number of inputs has a meaning:
//
//   as required                          the stream goes on
//   fewer                                it ends; call on while no inputs are required
//   more, up to what a new stream needs  a new stream starts; outputs still owed are dropped
//
// A clip without frames needs no call: one without inputs right after open fails.
//
// The parallel pipeline works ahead. A stream begins with 2, 3 or 4 inputs instead of 2, so new controls, and what is
// wrong with an input, show up to two calls later; draining takes more calls, some of which require neither inputs nor
// outputs.
//
// After a failure, ask anew what the next call must bring: `req` is not written, and with an older requirement the host
// may be refused for ever, or start a new stream unawares. The controls of a failed call are not kept.
//
//   the failed call             has taken                                             bring next
//   refused, also in low power  nothing                                               the same inputs
//   a stream's first            nothing, but any earlier stream is dropped            the same inputs
//   later, sequential           nothing                                               the same inputs
//   later, parallel:
//     while drawing             its input; the outputs due are lost                   the next input
//     the end, or after it      the end; as above, but the final copy is tried again  no inputs until it is complete
//     out of memory             the whole stream, which must be reset                 a new stream
//
// In the parallel pipeline only the log tells a refusal, a failure while drawing and a lack of memory apart. A host
// that takes the first for the second loses an input; one that errs the other way shows it twice. A reset is always
// safe.
ZOX_API uint32_t kolo_svc_process_zod(ZodServiceContext* ctx, const HostDynCtrls* dyn, const void* reserved0,
                                      const void* reserved1, const HostFrameGroup* in_group, HostFrameGroup* out_group,
                                      HostBufReq* req);
// Drops the stream; the use case stays open.
ZOX_API uint32_t kolo_svc_process_reset_zod(ZodServiceContext* ctx);

// Enters or leaves low power between two calls. A failure leaves the state as it was.
ZOX_API uint32_t kolo_svc_lpm_zod(ZodServiceContext* ctx, uint32_t enter);

// Accepts any change of parameters.
ZOX_API uint32_t kolo_svc_usecase_params_check_update_zod(ZodServiceContext* ctx, const HostUsecaseParam* params,
                                                          int32_t count);
ZOX_API uint32_t kolo_svc_get_perf_requirements_zod(const void* reserved0, const void* reserved1, const void* reserved2,
                                                    HostPerfReq* perf);
// The buffers of a HostMbiFormat for frames of `port`: props[0] at full, props[1] at low resolution.
ZOX_API uint32_t kolo_svc_query_zod_mbi_req_zod(uint32_t ext_mbi_format, const HostPortDesc* port,
                                                const HostUsecaseParam* params, int32_t count, HostMbiProps props[2]);

ZOX_API void kolo_svc_get_num_tuning_params_zod(uint32_t* count);
// Fills `buffer` with all ZodTuneDescriptor records; KOLO_BAD_TUNING_CONTENT if they do not fit `size` bytes.
ZOX_API uint32_t kolo_svc_get_tuning_params_zod(void* buffer, uint32_t size);
// `buffer` holds 32-bit words: the number of records, then for each {id, count, values}. They hold
// from the next process call until deinit. A bad record fails the call and one that is cut off ends
// it quietly; either way those before it stay applied.
// Not every value counts: with KOLO_KEY_MVR_NO_OVERLAP (games) or KOLO_KEY_CAMERA_2X_INTO_1X_MV the engine sets more
// than ten of them itself, and FRCTUNE_FBK_FRAME_RATE_THR never acts.
ZOX_API uint32_t kolo_svc_apply_tuning_params_frombuff_zod(ZodServiceContext* ctx, const void* buffer, uint32_t size);
