/*
 * Settles what a conversion will be and passes that on to a session. MakePlan fixes the output
 * rate first, because whether frames must be drawn or merely copied follows from the two rates,
 * and then plans either the same size or an enlargement. The first refusal ends the work and
 * leaves the plan half filled, so SetUpSession needs a plan for which MakePlan succeeded.
 */
#include "host/plan.h"

#include <algorithm>
#include <cmath>

#include "host/frame_layout.h"

namespace host {
namespace {

// The library's limits.
constexpr double kMinRate = 0.1;
constexpr double kMaxRate = 1000.0;
constexpr uint64_t kMaxRateFactor = 16;

// Without --rate the input's rate is doubled, or kept when enlarging: 30/1 becomes 60/1, or stays
// 30/1. `out` is written only on success.
Status ChooseOutputRate(FrameRate in, const Options& options, FrameRate& out) {
  const auto in_range = [](FrameRate rate) { return rate.PerSecond() >= kMinRate && rate.PerSecond() <= kMaxRate; };
  const auto out_of_range = [](const char* which, FrameRate rate) {
    return Failure("the ", which, " rate of ", rate.PerSecond(), " frames/s is not between ", kMinRate, " and ",
                   kMaxRate);
  };
  if (!in_range(in)) return out_of_range("input", in);
  const uint64_t default_factor = options.scale == Scale::kNone ? 2 : 1;
  const std::optional<FrameRate> wanted =
      options.rate ? options.rate : MakeFrameRate(default_factor * in.frames, in.seconds);
  if (!wanted) return Failure("twice the input rate does not fit a Y4M header; give --rate");
  if (!in_range(*wanted)) return out_of_range("output", *wanted);
  // Exactly 16 times still passes: 24 frames/s may become 384.
  if (wanted->PerSecond() > kMaxRateFactor * in.PerSecond()) {
    return Failure("the output rate of ", wanted->PerSecond(), " frames/s is more than ", kMaxRateFactor,
                   " times the input's ", in.PerSecond());
  }
  out = *wanted;
  return {};
}

// False when every output coincides with an input.
bool HasNewFrames(const Plan& plan) {
  const FrameRate in = plan.in.rate, out = plan.out.rate;
  // Output n lies at input n * in.frames * out.seconds / (out.frames * in.seconds), so all
  // coincide when that factor is whole. 60/1 to 30/1 leaves 60 % 30 = 0, while 30/1 to 60/1 leaves
  // 30. The products are taken in 64 bits.
  return uint64_t{in.frames} * out.seconds % (uint64_t{out.frames} * in.seconds) != 0;
}

Status PlanSameSize(std::optional<Motion> motion, Plan& plan) {
  const Y4mHeader& in = plan.in;
  plan.motion = motion.value_or(UsualMotion(in.width, in.height));
  if (Status status = ChoosePort(in.width, in.height, plan.motion, plan.in_port); !status.ok()) return status;
  // Keeps the size that ChoosePort settled and changes the format. This has to precede the copy to
  // out_port, or the two ports would differ.
  if (in.Bits() == 10) plan.in_port = BrelPort(plan.in_port.width, plan.in_port.height, KOLO_COLOR_P010_BREL);
  plan.out_port = plan.in_port;
  return {};
}

Status PlanScaling(Scale scale, Plan& plan) {
  const Y4mHeader& in = plan.in;
  if (in.Bits() != 8) return Failure("only clips of 8 bits can be enlarged; this one has ", in.Bits());
  if (Status status = ChooseScalingPorts(in.width, in.height, scale, plan.in_port, plan.out_port); !status.ok()) {
    return status;
  }
  // The user's choice of motion does not count here: AllowScaling forces half resolution as well.
  plan.motion = Motion::kHalf;
  plan.out.width = Scaled(in.width, scale);
  plan.out.height = Scaled(in.height, scale);

  const uint32_t area = uint32_t{plan.in_port.width} * plan.in_port.height;
  // Enlarging at a rate that needs no new frames is not held to this area.
  if (HasNewFrames(plan) && area > MaxAreaForNewFrames(scale, in.rate.PerSecond())) {
    return Failure(
        "frames of ", in.width, "x", in.height, " at ", in.rate.PerSecond(),
        " frames/s are too large to be enlarged and get new frames at once; convert twice: first with --rate ",
        plan.out.rate.PerSecond(), " alone, then what came out with --scale ", scale == Scale::kTwo ? "2" : "1.5",
        " alone");
  }
  return {};
}

}  // namespace

Status MakePlan(const Options& options, const Y4mHeader& in, Plan& plan) {
  plan = {.in = in, .out = in};
  if (Status status = ChooseOutputRate(in.rate, options, plan.out.rate); !status.ok()) return status;
  if (options.scale == Scale::kNone) return PlanSameSize(options.motion, plan);
  // Without new frames the option is let through, as SetUpSession then sets its key to 0.
  if (options.full_search && HasNewFrames(plan)) {
    return Failure("--full-search cannot draw new frames while it enlarges; leave it out, or enlarge in a second run");
  }
  return PlanScaling(options.scale, plan);
}

void SetUpSession(const Options& options, const Plan& plan, Session& session) {
  const double in_rate = plan.in.rate.PerSecond();
  session.AddParam(KOLO_KEY_PIPELINE, options.pipeline);
  // A rate below 0.5 would round to a hint of 0.
  session.AddParam(KOLO_KEY_FRAME_RATE_HINT, std::max(std::lround(in_rate), 1L));
  session.AddParam(KOLO_KEY_FORCE_HALF_RES, plan.motion == Motion::kHalf);
  // Without new frames nothing is searched, and the library refuses the key together with those that allow scaling.
  session.AddParam(KOLO_KEY_FULL_SEARCH_ME, options.full_search && HasNewFrames(plan));
  session.fallbacks = options.fallbacks;
  session.controls = ControlsFor(in_rate, plan.out.rate.PerSecond());
  session.controls.smart_fb_level = options.smart_fallback;
  // Has to follow ControlsFor, which sets the high level.
  if (!HasNewFrames(plan)) session.controls.level = KOLO_LEVEL_BYPASS;  // saves the motion search
  if (options.scale != Scale::kNone) session.AllowScaling();
}

}  // namespace host
