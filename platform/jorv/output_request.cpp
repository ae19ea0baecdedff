/*
 * Translates the vector fields and byte maps of one output into the grid of 8x8 blocks on which
 * the motion code works, and recognises requests that amount to copying a frame. Field lays a
 * typed view over the caller's memory; AllOf scans such a view for the copy tests, and Spread
 * hands its elements to the blocks they cover. The reading methods work on a range of rows, so a
 * caller can split them into bands.
 */
#include "jorv/output_request.h"

#include <algorithm>

#include "mc/lines.h"
#include "mc/margin.h"

namespace jorv {
namespace {

constexpr int kLongestVector = 1000;  // pixels of the fields; in quarter pixels of the frame it still fits a mc::Vec

// Laid directly over the caller's memory, so it must stay two adjacent components and nothing
// else.
template <class Component>
struct Pair {
  Component first;
  Component second;
};

using MapEntry = Pair<uint8_t>;

uint8_t Weight(uint8_t byte) { return std::min<uint8_t>(byte, mc::kFullWeight); }

// A row is gathered without branching and tested once at its end, so the scan stops after the
// first row with a mismatch. An empty field counts as holding.
template <class Element, class Condition>
bool AllOf(mc::Plane<const Element> field, const Condition& holds) {
  for (int row = 0; row < field.rows; ++row) {
    uint8_t all = 1;
    for (int col = 0; col < field.cols; ++col) all &= holds(field.At(row, col));
    if (all == 0) return false;
  }
  return true;
}

// Calls convert(element, block) for each 8x8 block of the rows, with the element of `from` that covers it.
template <class From, class To, class Convert>
void Spread(mc::Plane<const From> from, mc::Plane<To> to, mc::RowRange rows, const Convert& convert) {
  // Fewer columns in the source mean 16x16 blocks. The block at row 3, column 5 then takes the
  // element at row 1, column 2.
  const bool large_blocks = from.cols < to.cols;
  for (int row = rows.begin; row < rows.end; ++row) {
    const From* __restrict elements = from.Row(large_blocks ? row / 2 : row);
    To* __restrict blocks = to.Row(row);
    for (int col = 0; col < to.cols; ++col) convert(elements[large_blocks ? col / 2 : col], blocks[col]);
  }
}

}  // namespace

// Buffer strides count bytes and plane strides count elements: 256 bytes of 16-bit pairs make a
// stride of 64.
template <class Element>
mc::Plane<const Element> OutputRequest::Field(const void* const* addresses, const JorvBuffer* buffers) const {
  const int block_size = has_large_blocks() ? 16 : 8;
  return {static_cast<const Element*>(addresses[index_]),
          static_cast<ptrdiff_t>(buffers[index_].stride / sizeof(Element)), param_.height / block_size,
          param_.width / block_size};
}

template <class Component>
bool OutputRequest::HasNoMotion() const {
  const auto is_zero = [](Pair<Component> v) { return (v.first | v.second) == 0; };
  return AllOf(Field<Pair<Component>>(param_.tail.forward, param_.forward), is_zero) &&
         AllOf(Field<Pair<Component>>(param_.tail.backward, param_.backward), is_zero);
}

// The phase is tested first, so the map is scanned only when the phase allows a copy. Factors
// above full weight count as full, as they do in Weight.
bool OutputRequest::RepeatsPrevious() const {
  return fallback_phase() == 0 && AllOf(Field<MapEntry>(param_.tail.fallback, param_.fallback),
                                        [](MapEntry factor) { return factor.first >= mc::kFullWeight; });
}

// The tests run from the cheapest to the two vector fields, and the first that fails ends the
// search.
bool OutputRequest::RepeatsNext() const {
  return phase() >= mc::kFullPhase - 1 &&
         AllOf(Field<MapEntry>(param_.tail.blend, param_.blend),
               [](MapEntry weights) { return weights.first >= mc::kFullWeight; }) &&
         AllOf(Field<MapEntry>(param_.tail.fallback, param_.fallback),
               [](MapEntry factor) { return factor.first == 0; }) &&
         (param_.mv_size == JORV_MV_8BIT ? HasNoMotion<int8_t>() : HasNoMotion<int16_t>());
}

template <class Component>
void OutputRequest::ReadVectors(const void* const* addresses, const JorvBuffer* buffers, int sign,
                                mc::Plane<mc::Vec> to, mc::RowRange rows) const {
  // With large blocks the vectors were found on frames of half the size.
  const int scale = sign * (has_large_blocks() ? 8 : 4);
  // Clamped before scaling, so a 16-bit 32767 becomes 1000 * 8 = 8000 with large blocks. There one
  // pixel of the field is two of the frame, or eight quarters.
  const auto quarters = [scale](int pixels) { return std::clamp(pixels, -kLongestVector, kLongestVector) * scale; };
  Spread(Field<Pair<Component>>(addresses, buffers), to, rows, [&](Pair<Component> v, mc::Vec& block) {
    block = {quarters(v.first), quarters(v.second)};
  });
  // Writes outside the grid, so the target needs a margin of this width, as Tracker::Resize gives
  // it.
  mc::RepeatEdges(to, rows, mc::kFieldMargin);
}

// The backward field is negated so that both point from the previous to the next frame: with 8x8
// blocks a backward -3 becomes 12.
void OutputRequest::ReadProposals(mc::Plane<mc::Vec> forward, mc::Plane<mc::Vec> backward, mc::RowRange rows) const {
  const auto read =
      param_.mv_size == JORV_MV_8BIT ? &OutputRequest::ReadVectors<int8_t> : &OutputRequest::ReadVectors<int16_t>;
  (this->*read)(param_.tail.forward, param_.forward, 1, forward, rows);
  (this->*read)(param_.tail.backward, param_.backward, -1, backward, rows);
}

// Sets the weight alone, so the other members of the plan must have been filled before.
void OutputRequest::ReadBlendWeights(mc::Plane<mc::BlockPlan> plan, mc::RowRange rows) const {
  Spread(Field<MapEntry>(param_.tail.blend, param_.blend), plan, rows,
         [](MapEntry weights, mc::BlockPlan& block) { block.next_weight = Weight(weights.first); });
}

void OutputRequest::ReadFallbackFactors(mc::Plane<uint8_t> factors, mc::RowRange rows) const {
  Spread(Field<MapEntry>(param_.tail.fallback, param_.fallback), factors, rows,
         [](MapEntry factor, uint8_t& block) { block = Weight(factor.first); });
}

}  // namespace jorv
