// Everything that one interpolated frame is made from, and the module set up to draw it. For tests and the benchmark.
#pragma once

#include <algorithm>
#include <cstdint>

#include "support/algo_frame.h"
#include "support/fields.h"
#include "zod_algo_interp.h"
#include "zod_mc_config.h"
#include "zod_thread_group.h"

namespace test {

constexpr uint8_t kUnwritten = 0xEE;

// Starts black and still, with even weights, no fallback and no black bars.
struct InterpCase {
  // One vector covers 8 by 8 pixels, rounded up, so 1080 lines give 135 rows; the columns stop at
  // kMvRowElements.
  InterpCase(int width, int height)
      : prev(width, height),
        next(width, height),
        out(width, height, kUnwritten),
        backward(zox::DivUp(height, 8), std::min(zox::DivUp(width, 8), kMvRowElements)),
        forward(backward.rows, backward.cols),
        blend(backward.rows, backward.cols, PanVectors(32, 32)),
        fallback(backward.rows, backward.cols),
        box{0, height - 1, 0, width - 1},
        outer_box(box) {
    config.fallback.EN_FB = 1;
    config.interp.weight_gain = config.interp.grad_gain = 8;
  }

  // Noise, vectors up to `limit` in regions, and weights and factors that change here and there.
  void Randomise(uint32_t seed, int limit, int region_rows, int region_cols) {
    prev.FillRandom(seed);
    next.FillRandom(seed + 1);
    backward.Fill(RandomVectors(seed, limit, region_rows, region_cols));
    forward.Fill(RandomVectors(seed + 1, limit, region_rows, region_cols));
    Random random(seed);
    // The two weights of a block add up to 64, as the even 32 and 32 do.
    blend.Fill([&](int, int) {
      const int weight = random.Between(0, 3) == 0 ? random.Between(0, 64) : 32;
      return Mv(weight, 64 - weight);
    });
    // Only rows 1, 5, 9 and so on can get a factor; the second component is random everywhere.
    fallback.Fill([&](int row, int) { return Mv(row % 4 == 1 ? random.Between(0, 64) : 0, random.Byte()); });
  }

  zod_algo_mv_desc_t Grid() const {
    return {kMvFormat8, zox::DivUp(prev.dim()->width, 8), zox::DivUp(prev.dim()->height, 8)};
  }

  zod_algo_interp_usecase_params_t Usecase(uint32_t num_threads) const {
    return {{kAlgoImgFormat420, *prev.dim()}, {Grid(), Grid(), Grid()}, num_threads};
  }

  // The records hold copies of the descriptors and of the present settings, so build them after
  // the last change to the case and keep the case alive while they are in use.
  zod_algo_mv_interp_out_t Motion() const {
    const auto record = [&](const Vectors& field) {
      return zod_algo_mv_t{.arrays = {.level = {*field.desc()}}, .desc = Grid()};
    };
    return {.left_equiv = left_equiv,
            .right_equiv = right_equiv,
            .mv = {record(backward), record(forward)},
            .blend_map = record(blend),
            .fb_map = record(fallback),
            .meta = {.valid = 1, .bb_box = box, .bb_outer_box = outer_box},
            .interp_pos = t,
            .interp_pos_lfb = t_lfb};
  }

  AlgoFrame prev, next, out;
  // Members are built in the order of declaration, which the constructor needs: `forward`, `blend`
  // and `fallback` take their size from `backward`, and `outer_box` copies `box`.
  Vectors backward, forward, blend, fallback;
  black_border_coords_t box, outer_box;
  McConfig config = {};
  int t = 128;
  int t_lfb = 1;
  bool left_equiv = false;
  bool right_equiv = false;
};

struct InterpRoute {
  const char* name;
  uint32_t num_threads;
  bool reference;
};

constexpr InterpRoute kReferencePath = {"reference", 1, true};
constexpr InterpRoute kInterpRoutes[] = {
    kReferencePath, {"1 thread", 1, false}, {"2 threads", 2, false}, {"4 threads", 4, false}};

class InterpModule {
 public:
  explicit InterpModule(uint32_t group_threads = 4) {
    group_.Init({group_threads, nullptr, group_threads * 512 * 1024});
    zod_algo_interp_init(&handle);
  }
  // Runs before `scratch_` and `group_` are destroyed, so the module lets go of them first.
  ~InterpModule() { zod_algo_interp_destroy(&handle); }

  // With the scratch that the module asks for; the former one lives on if this fails.
  int Config(const zod_algo_interp_usecase_params_t& usecase) {
    zod_buf_prop_t req;
    zod_algo_interp_get_scratch_req(&req, &usecase);
    // Filled with a pattern, so that code which expects zeroed scratch shows up.
    Buffer scratch(req.size, kUnwritten);
    const zod_buf_desc_t desc = {-1, scratch.address(), req.size, 0};
    const int status = zod_algo_interp_config(&handle, &usecase, &desc);
    // Kept only on success; the module has been given the address by then, so moving the buffer
    // must not relocate its memory. After a failure the new one is freed on return.
    if (status == ZOX_OK) scratch_ = std::move(scratch);
    return status;
  }

  int Process(const zod_algo_interp_in_params_t& in, zod_algo_img_t* out_img) {
    const zod_algo_resource_desc_t resources = {&group_, nullptr};
    const zod_algo_interp_out_params_t out = {out_img};
    return zod_algo_interp_process(&handle, &resources, &in, &out);
  }

  int Process(InterpCase& given, bool reference = false) {
    // Must live until the call returns, as the module gets its address.
    const zod_algo_mv_interp_out_t motion = given.Motion();
    return Process({0, given.prev.img(), given.next.img(), &motion, &given.config, 0, reference}, given.out.img());
  }

  zod_algo_interp_t handle = nullptr;

 private:
  zod_thread_group_t group_;
  Buffer scratch_;
};

// Draws into a fresh `out`; returns the status.
inline int Interpolate(InterpCase& given, InterpRoute route) {
  given.out = AlgoFrame(given.prev.width(), given.prev.height(), kUnwritten);
  // A new module for each picture, so nothing carries over from one route to the next; the group
  // has its four threads whatever the route asks for.
  InterpModule module;
  const int status = module.Config(given.Usecase(route.num_threads));
  // After a failed config `out` is left with kUnwritten throughout.
  return status != ZOX_OK ? status : module.Process(given, route.reference);
}

}  // namespace test
