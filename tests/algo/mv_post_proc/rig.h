// A configured post-processing module with all that a process call needs, for tests and the benchmark.
//
//   Rig rig({.form = kSixWorkers});
//   rig.FillVectors({8, 0}, {-8, 0});
//   rig.Process();                       // counts the pairs by itself
//   rig.Output();
//
// All rigs share one scratch buffer, as dirty as the last one left it: use them one after the other.
#pragma once

#include <array>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "algo/core/algo_desc.h"
#include "algo/core/mv_array.h"
#include "algo/mv_post_proc/module.h"
#include "engine/mvr/mvr_hw.h"
#include "support/algo_frame.h"
#include "support/algo_resources.h"
#include "support/buffers.h"
#include "support/fields.h"
#include "support/pictures.h"
#include "zod_algo_mv_post_proc.h"
#include "zox/memory/align.h"

namespace test::post_proc {

using zod::algo::mv_post_proc::impl::BW;
using zod::algo::mv_post_proc::impl::FW;
using zod::algo::mv_post_proc::impl::NEXT;
using zod::algo::mv_post_proc::impl::PREV;

// Builds from one RigSetup what the post-processing module needs and runs frame pairs through it.
// UsecaseOf turns the setup into the module's use case, whose sizes fix the rig's frames, vector
// sets and output buffer; the constructor then creates and configures the module. The input
// parameters point to the rig's own frames, vectors and config, so filling or changing those
// between two calls takes effect in the next Process, which counts the pairs. Output copies the
// grids into a Result that outlives the following calls.
struct Form {
  const char* name;
  bool use_ref;
  uint32_t threads;

  // Outside the reference form a thread count other than 1 means parallel, 0 too; the reference
  // form is not, whatever its count.
  bool parallel() const { return !use_ref && threads != 1; }
};

constexpr Form kReference = {"reference", true, 1};
constexpr Form kSequential = {"sequential", false, 1};
constexpr Form kSixWorkers = {"six workers", false, 6};
constexpr Form kForms[] = {
    kReference, kSequential, {"two workers", false, 2}, {"four workers", false, 4}, {"five workers", false, 5},
    kSixWorkers};

// The defaults give 32 x 16 blocks of 8 x 8 pixels and 4 MiB of fast memory. pool_threads is the
// size of the thread pool, form.threads what the module is told to use.
struct RigSetup {
  Form form = kSequential;
  uint32_t width = 256;
  uint32_t height = 128;
  uint32_t stride = 0;  // 0: the least possible
  bool me = false;
  bool engine = false;
  bool full_search = false;
  bool gpu_mbi = false;
  uint32_t mv_dir = 0;
  uint32_t pool_threads = 6;
  uint32_t vtcm_size = 4 << 20;
};

// For the steps of setting a rig up, without which nothing can be shown.
inline void Must(int32_t status) {
  if (status != 0) std::abort();
}

inline zod_algo_mv_post_proc_usecase_params_t UsecaseOf(const RigSetup& setup) {
  // Rounds up, so a block cut by the frame edge gets a vector of its own: 514 pixels give 65
  // columns.
  const uint32_t cols = zox::DivUp(setup.width, 8), rows = zox::DivUp(setup.height, 8);
  zod_algo_mv_post_proc_usecase_params_t usecase = {.mv_desc = {kMvFormat8, cols, rows},
                                                    .info_desc = {kInfoFormat, cols, rows},
                                                    .info2_desc = {kInfoFormatAux, cols, rows},
                                                    .mv_dir = setup.mv_dir,
                                                    .num_threads = setup.form.threads,
                                                    .me_enable = setup.me,
                                                    .hw_mvr_enable = setup.engine,
                                                    .full_search_me = setup.full_search,
                                                    .gpu_mbi = setup.gpu_mbi};
  Must(zod_algo_get_img_desc(0, setup.width, setup.height, setup.stride, 0, &usecase.img_desc));
  return usecase;
}

inline McConfig DefaultConfig(uint32_t feature_flags = 0, uint16_t smart_strength = 0) {
  McConfig config;
  Must(zod_mc_config_setup(
      &config, {.strength = kMcStrengthDefault, .smart_fb_strength = smart_strength, .feature_flags = feature_flags}));
  return config;
}

// Every optional step is off.
inline McConfig BareConfig() {
  McConfig config = DefaultConfig();
  config.border.BLACK_BORDER_DETECT_EN = config.fallback.EN_FB = config.ref32.EN_REF = config.ref8.EN_REF = 0;
  config.interp.osd_en = config.local.LOCAL_FB_EN_UPDATELFBK = config.smart.SMART_FB_EN = config.interp.SCENE_FB_EN = 0;
  return config;
}

constexpr int kSceneFrames = 4;

// The same, but with the fallbacks that decide whether a pair is interpolated.
inline McConfig GatedConfig(bool scene_fallback) {
  McConfig config = BareConfig();
  // Replaces the whole smart part, so the SMART_FB_EN that BareConfig cleared comes from the
  // default configuration of strength 5 again.
  config.smart = DefaultConfig(0, /*smart_strength=*/5).smart;
  config.fallback.EN_FB = 1;
  config.interp.SCENE_FB_EN = scene_fallback;
  config.interp.SCENE_FB_FRAME_COUNTER = kSceneFrames;
  return config;
}

// The elements of a grid, row by row.
template <class T>
std::vector<T> GridOf(const MvArrDesc_s& field) {
  std::vector<T> grid;
  // Copies cols elements from each row, so padding between rows is left out. T must have the size
  // of the stored elements.
  for (int r = 0; r < field.rows; ++r) grid.insert(grid.end(), field.row<T>(r), field.row<T>(r) + field.cols);
  return grid;
}

inline void FillGrid(const MvArrDesc_s& field, mv_t_ vector) {
  for (int r = 0; r < field.rows; ++r) std::fill_n(field.row<mv_t_>(r), field.cols, vector);
}

using Metadata = std::array<int32_t, 22>;

struct Result {
  std::vector<mv_t_> mv[2];
  std::vector<mv_t_> mv32[2];
  std::vector<uint16_t> info;
  std::vector<uint16_t> info_aux;
  Metadata metadata;

  // The first part that differs, or "".
  const char* Difference(const Result& other) const {
    // The order sets what a test reports: a pair whose vectors differ is reported as such,
    // whatever happened to its info words and metadata.
    if (mv[BW] != other.mv[BW] || mv[FW] != other.mv[FW]) return "8x8 vectors";
    if (mv32[BW] != other.mv32[BW] || mv32[FW] != other.mv32[FW]) return "32x32 vectors";
    if (info != other.info || info_aux != other.info_aux) return "info words";
    return metadata != other.metadata ? "metadata" : "";
  }
};

inline AlgoFrame FrameLike(const FrameBufDim& dim) { return AlgoFrame(dim.width, dim.height, 0, dim.stride); }

// Two sets, each in an allocation without any slack behind it.
struct OwnedSets {
  explicit OwnedSets(const zod_algo_mv_desc_t& desc) {
    const uint32_t size = MvArrayGetBufSize(sizeof(mv_t_), desc.width, desc.height, true);
    for (const uint32_t direction : {BW, FW}) {
      // The sets made below point into this memory, so the buffers have to live as long as pair is
      // used.
      buffers[direction] = Buffer(size);
      zod_algo_mv_t& set = direction == BW ? pair.backward : pair.forward;
      set.desc = desc;
      Must(MvArrayBufSetup(&set.arrays, sizeof(mv_t_), desc.width, desc.height, true, buffers[direction].data(), size));
    }
  }
  const MvArrDesc_s& operator[](uint32_t direction) const {
    return (direction == BW ? pair.backward : pair.forward).arrays.level[0];
  }

  Buffer buffers[2];
  zod_algo_mv_bidir_t pair = {};
};

class Rig {
 public:
  explicit Rig(const RigSetup& setup = {}, const McConfig& mc_config = BareConfig())
      : usecase(UsecaseOf(setup)), config(mc_config), resources(setup.pool_threads, setup.vtcm_size) {
    const zod_algo_mv_post_proc_out_desc_t out_desc = {usecase.mv_desc, usecase.info_desc, usecase.info2_desc};
    // Filled with 0xCD, so output the module leaves unwritten does not pass for zeros.
    out_buffer = Buffer(zod::algo::MvPostProcOutSize(out_desc), 0xCD);
    Must(zod_algo_mv_post_proc_out_init(&out, &out_desc, out_buffer.data(), out_buffer.size()));

    in = {.frame_prev = frames[PREV].img(),
          .frame_next = frames[NEXT].img(),
          .mv_in = &vectors.pair,
          .mc_config = &config,
          .use_ref = setup.form.use_ref};
    if (setup.engine) {
      Must(engine_.Init());
      Must(engine_.Acquire({engine_config_.address(), static_cast<uint32_t>(engine_config_.size())}));
      in.hw_mvr = &engine_;
    }
    Must(zod_algo_mv_post_proc_init(&handle));
    Must(Configure(usecase));
  }

  // Runs before the members are destroyed, so the module goes while its buffers and threads still
  // exist.
  ~Rig() { zod_algo_mv_post_proc_destroy(&handle); }

  const Buffer& Scratch() const {
    static Buffer scratch;
    const uint32_t size = handle->GetScratchReq().size;  // depends on the scene classifier
    // A buffer of the right size is kept with its old contents; another size replaces it, and a
    // rig configured with the old one cannot go on.
    if (scratch.size() != size) scratch = Buffer(size, 0xA5);
    return scratch;
  }
  zod_buf_desc_t ScratchDesc() const { return {-1, Scratch().address(), static_cast<uint32_t>(Scratch().size()), 0}; }

  // Leaves the rig's usecase and frames as they were, which lets a test configure a stride the
  // frames do not have.
  int32_t Configure(const zod_algo_mv_post_proc_usecase_params_t& new_usecase) {
    const zod_buf_desc_t scratch = ScratchDesc();
    return zod_algo_mv_post_proc_config(&handle, &new_usecase, &scratch);
  }

  int32_t Process() {
    const int32_t status = zod_algo_mv_post_proc_process(&handle, &resources.desc, &in, &out_params);
    // Counts failed calls too, so a refused pair also uses up its number. Set frame_seq_no to 0 to
    // begin a new sequence.
    ++in.frame_seq_no;
    return status;
  }

  void FillVectors(mv_t_ backward, mv_t_ forward) const {
    FillGrid(vectors[BW], backward);
    FillGrid(vectors[FW], forward);
  }

  // The vectors of a pan by `motion`, one in `one_in` of them replaced by anything.
  void FillNoisyVectors(mv_t_ motion, uint32_t seed, int longest = 63, int one_in = 10) const {
    FillVectors({static_cast<int8_t>(-motion.x), static_cast<int8_t>(-motion.y)}, motion);
    Random random(seed);
    const auto component = [&] { return static_cast<int8_t>(random.Between(-longest, longest)); };
    for (const uint32_t direction : {BW, FW}) {
      const MvArrDesc_s& field = vectors[direction];
      for (int i = 0; i < field.rows * field.cols; ++i) {
        // With one_in = 10 a vector is replaced when 0 is drawn from 0 to 9; with 1 the draw is
        // from 0 to 0 and replaces them all. Braces evaluate their entries left to right, so x is
        // drawn before y whatever the compiler.
        if (random.Between(0, one_in - 1) == 0)
          field.at<mv_t_>(i / field.cols, i % field.cols) = {component(), component()};
      }
    }
  }

  void Show(const Picture& prev, const Picture& next) const {
    prev.CopyTo(frames[PREV].buf()->luma, frames[PREV].buf()->chroma, frames[PREV].stride());
    next.CopyTo(frames[NEXT].buf()->luma, frames[NEXT].buf()->chroma, frames[NEXT].stride());
  }

  // The next call's pair of a pan by `motion`, with its true vectors.
  void ShowPan(mv_t_ motion) const {
    const Scene pan = Pan(motion.x, motion.y);
    const int width = frames[PREV].width(), height = frames[PREV].height();
    // Uses the number of the coming call as the time, so ShowPan has to be called before Process,
    // and successive pairs continue the same motion.
    Show(Draw(pan, in.frame_seq_no, width, height), Draw(pan, in.frame_seq_no + 1, width, height));
    FillVectors(Mv(-motion.x, -motion.y), motion);
  }

  Result Output() const {
    const MvArrSetDesc_s& backward = out.mv.backward.arrays;
    const MvArrSetDesc_s& forward = out.mv.forward.arrays;
    Result result = {.mv = {GridOf<mv_t_>(backward.level[0]), GridOf<mv_t_>(forward.level[0])},
                     .mv32 = {GridOf<mv_t_>(backward.level[2]), GridOf<mv_t_>(forward.level[2])},
                     .info = GridOf<uint16_t>(out.info.arrays.level[0]),
                     .info_aux = GridOf<uint16_t>(out.info2.arrays.level[0])};
    // Takes the 22 words that start at gfb_factor in one piece, so it depends on the order and
    // size of those fields; one added or moved among them shifts the indices used by tests.
    std::memcpy(result.metadata.data(), &out.gfb_factor, sizeof(Metadata));
    return result;
  }

  zod_mv_post_proc_ctx_t& ctx() const { return *handle->ctx(); }

  // Has to stay ahead of the frames and vector sets: members are initialized in the order of
  // declaration, and those take their sizes from it.
  zod_algo_mv_post_proc_usecase_params_t usecase;
  McConfig config;
  AlgoFrame frames[2] = {FrameLike(usecase.img_desc.dim), FrameLike(usecase.img_desc.dim)};
  OwnedSets vectors{usecase.mv_desc};
  OwnedSets half_vectors{{kMvFormat8, zox::DivUp(usecase.mv_desc.width, 2), zox::DivUp(usecase.mv_desc.height, 2)}};
  Buffer out_buffer;
  zod_algo_mv_post_proc_out_t out;
  zod_algo_mv_post_proc_t handle = nullptr;

  // The arguments of the next call.
  AlgoResources resources;
  zod_algo_mv_post_proc_in_params_t in;
  zod_algo_mv_post_proc_out_params_t out_params = {&out};

 private:
  // Declared before the engine, which is given its address, so that it is destroyed after it.
  Buffer engine_config_{zod::hw::mvr::Mvr::GetConfigBufProp().size};
  zod::hw::mvr::Mvr engine_;
};

}  // namespace test::post_proc
