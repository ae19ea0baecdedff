// Where the samples of a port's frame lie, whether it is linear NV12 or compressed.
//
//   const PortPlanes planes(port, buffer);
//   planes.luma.WriteRow(y, samples);   // with 8 bits also straight to planes.luma.Row(y)
//   planes.Finish();                    // of an input, after its last row
#pragma once

#include <cstdint>
#include <optional>

#include "brel_layout.h"
#include "kolo_svc.h"

namespace host {

class PortPlanes {
 public:
  PortPlanes(const HostPortDesc& port, uint8_t* buffer);

  void Finish() const;

  brel::Plane luma;
  brel::Plane chroma;  // U and V interleaved

 private:
  std::optional<brel::Frame> compressed_;
};

}  // namespace host
