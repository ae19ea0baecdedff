// A configured module with all that a process call needs, for tests and the benchmark.
#pragma once

#include "algo/core/algo_desc.h"
#include "algo/core/mv_array.h"
#include "algo/project/project_twins.h"
#include "support/algo_resources.h"
#include "zod_algo_mv_interp.h"

namespace test::mv_interp {

using project_twins::Output;

// Sets up a configured module with input pair, output record, scratch, fast memory and worker
// pool, so that a test can change one thing and call Process. A Form picks the implementation:
// `use_ref` travels with the process input, the thread count with the usecase. The usual course is
// to build a Rig, load grids with SetPair, call Process, and take a copy of the record with
// Written. UsecaseOf and ScratchReqOf supply the sizes on which the rig's buffers are based.
struct Form {
  const char* name;
  bool use_ref;
  int32_t threads;
};

constexpr Form kReference = {"reference", true, 6};
constexpr Form kSequential = {"sequential", false, 1};
constexpr Form kSixWorkers = {"six workers", false, 6};

inline zod_algo_mv_interp_usecase_params_t UsecaseOf(uint32_t width, uint32_t height, int32_t threads = 1) {
  // Blocks of 8 pixels, rounded up: a height of 1080 gives 135 rows, a width of 255 gives 32
  // columns.
  const zod_algo_mv_desc_t grid = {0, (width + 7) / 8, (height + 7) / 8};
  return {grid,
          grid,
          grid,
          {.dim = {.width = width, .height = height}},
          grid,
          grid,
          {kInfoFormatAux, grid.width, grid.height},
          threads};
}

inline zod_buf_prop_t ScratchReqOf(const zod_algo_mv_interp_usecase_params_t& usecase) {
  zod_buf_prop_t req;
  zod_algo_mv_interp_get_scratch_req(&req, &usecase);
  return req;
}

// The grids and words of an output record.
struct Result {
  VectorPair mv;
  Words blend;
  Words fallback;
  // The order in which tests write their expected words; the two flags say that the output equals
  // the previous or the next frame.
  std::array<int, 4> words;  // left, right, phase, phase of the local fallback

  std::array<uint32_t, 5> Hashes() const {
    return {mv.bwd.Hash(), mv.fwd.Hash(), blend.Hash(), fallback.Hash(), Fnv1a(words.data(), 0, sizeof words, 1)};
  }
  // Compares fingerprints, so a mismatch does not tell which cell differs.
  bool operator==(const Result& other) const { return Hashes() == other.Hashes(); }
};

// Scratch and output record begin dirty.
class Rig {
 public:
  explicit Rig(Form form = kSequential, int width = 256, int height = 128, uint32_t vtcm_size = 4 << 20,
               uint32_t pool_threads = 6)
      : usecase(UsecaseOf(width, height, form.threads)), resources(pool_threads, vtcm_size) {
    in.use_ref = form.use_ref;
    // A constructor cannot use ASSERT, and a half-built rig would make later failures misleading,
    // so it aborts.
    if (zod_algo_mv_post_proc_out_init(&pair, &pair_desc_, pair_buffer_.data(), pair_buffer_.size()) != ZOX_OK ||
        zod_algo_mv_interp_out_init(&out, &out_desc_, out_buffer.data(), out_buffer.size()) != ZOX_OK ||
        zod_algo_mv_interp_init(&handle) != ZOX_OK || Configure(usecase, scratch) != ZOX_OK) {
      std::abort();
    }
    // Boxes include their last row and column: 256 by 128 pixels give {0, 127, 0, 255} and, in
    // blocks, {0, 15, 0, 31}.
    pair.meta = {.valid = 1,
                 .bb_box = {0, height - 1, 0, width - 1},
                 .bb_blk_box = {0, (height - 1) / 8, 0, (width - 1) / 8},
                 .grad_filter_mode = 2};
  }
  // Runs before the members are destroyed, so the scratch still exists while the module shuts
  // down.
  ~Rig() { zod_algo_mv_interp_destroy(&handle); }

  int32_t Configure(const zod_algo_mv_interp_usecase_params_t& new_usecase, const Buffer& buffer, uint32_t offset = 0) {
    // The offset moves the start and shortens the size by as much, so the end stays at the end of
    // the buffer.
    const zod_buf_desc_t desc = {-1, buffer.address() + offset, static_cast<uint32_t>(buffer.size() - offset)};
    return zod_algo_mv_interp_config(&handle, &new_usecase, &desc);
  }

  void SetPair(const Output& fields) {
    // The size comes from `fields`, so its grid must match the rig's; a larger one would write
    // past the pair's buffers. The metadata and `info2` stay as they were.
    const size_t bytes = MvArrDescGetSize(2, fields.cols, fields.rows);
    std::memcpy(pair.mv.backward.arrays.level[0].data, fields.source.bwd.desc()->data, bytes);
    std::memcpy(pair.mv.forward.arrays.level[0].data, fields.source.fwd.desc()->data, bytes);
    std::memcpy(pair.info.arrays.level[0].data, fields.info.desc()->data, bytes);
  }

  int32_t Process(int32_t index, int32_t phase) {
    in.interp_idx = index;
    in.interp_pos = phase;
    return zod_algo_mv_interp_process(&handle, &resources.desc, &in, &out_params);
  }

  // Returns copies, so a result remains comparable after further Process calls.
  Result Written() const {
    return {{Grid<mv_t_>(out.mv.backward), Grid<mv_t_>(out.mv.forward)},
            Grid<uint16_t>(out.blend_map),
            Grid<uint16_t>(out.fb_map),
            {int(out.left_equiv), int(out.right_equiv), out.interp_pos, out.interp_pos_lfb}};
  }

  // Must be declared before the descriptors and buffers below: members are initialized in
  // declaration order, and those take their sizes from it.
  const zod_algo_mv_interp_usecase_params_t usecase;

 private:
  template <class T>
  static Field<T> Grid(const zod_algo_mv_t& field) {
    const MvArrDesc_s& level = field.arrays.level[0];
    Field<T> grid(level.rows, level.cols);
    // Goes cell by cell, which keeps row padding out of the hashes.
    grid.Fill([&](int r, int c) { return level.at<T>(r, c); });
    return grid;
  }

  const zod_algo_mv_post_proc_out_desc_t pair_desc_ = {usecase.in_mv_desc, usecase.in_info_desc,
                                                       usecase.in_info_aux_desc};
  const zod_algo_mv_interp_out_desc_t out_desc_ = {usecase.out_mv_desc, usecase.out_blend_desc, usecase.out_fb_desc};
  Buffer pair_buffer_{zod::algo::MvPostProcOutSize(pair_desc_)};

 public:
  // RecordIsUntouched looks for this fill value.
  Buffer out_buffer{zod::algo::MvInterpOutSize(out_desc_), 0xCD};
  Buffer scratch{ScratchReqOf(usecase).size, 0xA5};
  AlgoResources resources;
  McConfig config = DefaultConfig();
  zod_algo_mv_post_proc_out_t pair = {};
  zod_algo_mv_interp_out_t out = {};
  // Points to sibling members, so a change to `pair` or `config` takes effect at the next Process
  // without configuring again. For the same reason a Rig must not be copied or moved.
  zod_algo_mv_interp_in_params_t in = {.mv_post_proc_out = &pair, .mc_config = &config};
  zod_algo_mv_interp_out_params_t out_params = {&out};
  zod_algo_mv_interp_t handle = nullptr;
};

}  // namespace test::mv_interp
