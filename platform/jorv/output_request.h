// What a parameter block asks of one output: its phases, fields and maps.
#pragma once

#include <cstdint>

#include "jorv.h"
#include "mc/predict.h"
#include "mc/vec.h"

namespace jorv {

class OutputRequest {
 public:
  OutputRequest(const JorvfrcParam& param, int index) : param_(param), index_(index) {}

  int phase() const { return param_.phase[index_]; }
  int fallback_phase() const { return param_.fallback_phase[index_]; }
  bool has_large_blocks() const { return param_.block_size == JORVFRC_BLOCK_16; }

  // The two requests that stand for an exact copy.
  bool RepeatsPrevious() const;
  bool RepeatsNext() const;

  // These fill rows of the grid of 8x8 blocks; a large block gives its values to four of them.
  // Vectors become quarter pixels from the previous to the next frame, map bytes are held to 64.
  void ReadProposals(mc::Plane<mc::Vec> forward, mc::Plane<mc::Vec> backward, mc::RowRange rows) const;
  void ReadBlendWeights(mc::Plane<mc::BlockPlan> plan, mc::RowRange rows) const;
  void ReadFallbackFactors(mc::Plane<uint8_t> factors, mc::RowRange rows) const;

 private:
  template <class Element>
  mc::Plane<const Element> Field(const void* const* addresses, const JorvBuffer* buffers) const;
  template <class Component>
  void ReadVectors(const void* const* addresses, const JorvBuffer* buffers, int sign, mc::Plane<mc::Vec> to,
                   mc::RowRange rows) const;
  template <class Component>
  bool HasNoMotion() const;

  const JorvfrcParam& param_;
  int index_;
};

}  // namespace jorv
