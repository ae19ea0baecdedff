/*
 * Makes the picture between two others by running the whole chain of engines on them. Interpolate
 * passes the pictures through half-size luma, a flow search in both directions and the conversion
 * of its records into vector fields, from which the result is drawn. The steps hand over their
 * data only through the members, so each needs the ones before it.
 */
#include "support/engine_road.h"

#include <cassert>

#include "algo/motion/mbi_load.h"
#include "kova/scaledown.h"
#include "zox/memory/align.h"

namespace test {
namespace {

// As a function and not a bare assert it still evaluates its argument, the engine call, when
// NDEBUG removes the check.
void Check([[maybe_unused]] int32_t status) { assert(status == 0); }

uint32_t* Words(const Buffer& buffer) { return reinterpret_cast<uint32_t*>(buffer.data()); }

}  // namespace

// The flow runs on a height that is a multiple of 8: 1080 gives 540 and then 544.
EngineRoad::EngineRoad(int width, int height) : run_(width, height), flow_height_(zox::AlignUp(height / 2, 8)) {
  for (Buffer& half : halves_) half = Buffer(width / 2 * flow_height_);
  for (Buffer& records : records_) records = Buffer(kovaFlowSize(width / 2, flow_height_));
}

Picture EngineRoad::Interpolate(const Picture& previous, const Picture& next) {
  Feed(previous, next);
  Downscale();
  FindFlow();
  LoadVectors();
  Draw();
  return Drawn();
}

void EngineRoad::Feed(const Picture& previous, const Picture& next) {
  run_.previous.Write(previous);
  run_.next.Write(next);
}

void EngineRoad::Downscale() {
  const int width = run_.param.width, height = run_.param.height;
  for (int i = 0; i < 2; ++i) {
    KovaLuma full((i == 0 ? run_.previous : run_.next).memory(), width, height);
    // Writes only the real half height. The rows up to `flow_height_` keep the zeros of the
    // allocation, alike in both pictures.
    KovaLuma half(halves_[i], width / 2, height / 2);
    Check(kova::Scaledown(full.image(), half.image(), false));
  }
}

void EngineRoad::FindFlow() {
  KovaLuma previous(halves_[0], run_.param.width / 2, flow_height_),
      next(halves_[1], run_.param.width / 2, flow_height_);
  Check(flow_.Run(previous.image(), next.image(), Words(records_[0]), Words(records_[1])));
}

void EngineRoad::LoadVectors() {
  for (int i = 0; i < 2; ++i) {
    // Has to match the order in which FindFlow passes the records: the first is forward, the
    // second backward.
    const FintRun::Field& field = i == 0 ? run_.forward : run_.backward;
    const zod_mbi_desc_t desc = {ZOD_MBI_DRUSK3_ALIGNED, static_cast<uint32_t>(field.cols),
                                 static_cast<uint32_t>(field.rows)};
    MvArrSetDesc_s set = {.level = {{.data = field.memory.data(),
                                     .rows = static_cast<int16_t>(field.rows),
                                     .cols = static_cast<int16_t>(field.cols)}}};
    SEBU_load_mvecs_binary_DRUSK3(Words(records_[i]), &desc, &set, 1, 1);
  }
}

void EngineRoad::Draw() { Check(fint_.Run(run_.param)); }

}  // namespace test
