// The record behind a session's handle. The session bridges between the caller's images and the algorithm part:
//
//   session.cpp           init and term, queries, controls, reset, low power
//   session_scratch.cpp   what the three scratch buffers hold; taking and returning them
//   session_open.cpp      a use case: checks, internal images, the two parts, threads
//   session_process.cpp   a frame: resolve the input, run the algorithm, resolve the output
#pragma once

#include <cstdint>

#include "super_res.h"
#include "super_res/algo.h"
#include "super_res/dma_part.h"
#include "super_res/state.h"
#include "zox/buf_desc.h"
#include "zox/image.h"
#include "zox/thread_group.h"

namespace zod::super_res {

enum ScratchIndex : uint32_t {
  kAlgoScratch,
  kSessionScratch,  // the four internal images, then the stacks of the three threads
  kDmaScratch,
};

constexpr uint32_t kThreadStackSize = 32768;

// Decodes, encodes or copies a frame; without one of the two images, or between one and itself, it does nothing.
struct ConvertJob {
  const image_t* src;
  image_t* dst;
  int32_t status;
};

struct AlgoJob {
  image_t* in;  // written only with `pad`, and then always an internal image
  image_t* out;
  uint32_t pad;
  int32_t status;
};

// What the input and the output side each have. With latency 1, the index is the parity of a call's frame count.
struct Side {
  image_t images[2];    // linear, and as the algorithm needs them
  image_t* pending[2];  // one of `images` that waits for the next call
  zox_thread_group_t thread;
  ConvertJob job;
  super_res_limits_t algo_limits;
};

}  // namespace zod::super_res

struct super_res_ctx_impl {
  super_res_state_t state;
  super_res_open_params_t params;
  buf_desc_grp_t scratch;
  zod::super_res::Side in;
  uint32_t frame_count;  // calls that succeeded in this stream
  zod::super_res::Side out;
  zox_thread_group_t algo_thread;  // is never given a job: the algorithm runs on the caller's thread
  zod::super_res::AlgoJob algo_job;
  uint32_t out_latency;  // of this stream
  bool end_of_stream;
  super_res_algo_ctx_t algo;
  super_res_dma_ctx_t dma;
  bool owned;  // the record is on the heap
  bool low_power;
};

// The input has padding, which is filled before the algorithm runs.
inline bool pad_required(const super_res_open_params_t* params) {
  return params->active_en && (params->in.width != params->active.width || params->in.height != params->active.height);
}

// The use case needs the DMA part.
inline bool uses_brel(const super_res_open_params_t* params) {
  return image_fmt_is_brel(params->in.fmt) || image_fmt_is_brel(params->out.fmt);
}
