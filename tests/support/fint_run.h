// One output of the interpolation engine with all the memory that it needs, for driving the engine without its adapter.
//
//   FintRun run(640, 480);
//   run.previous.Write(a);  run.next.Write(b);  run.SetMotion(8, -4);  run.SetPhase(128);
//   engine.Run(run.param);  Picture drawn = run.output.Read();
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "brel_layout.h"
#include "jorv.h"
#include "mc/plane.h"
#include "support/buffers.h"
#include "support/pictures.h"
#include "zox/image_fmt.h"

namespace test {

// A 4:2:0 frame of any depth, linear or compressed, in exactly as many bytes as it needs.
class FormattedFrame {
 public:
  FormattedFrame(image_fmt_t format, int width, int height);

  void Write(const Picture& picture) const;
  Picture Read() const;  // the top eight bits

  const Buffer& memory() const { return memory_; }
  JorvFrame Describe() const;

 private:
  Buffer memory_;
  std::optional<brel::Frame> compressed_;
  brel::Plane luma_;
  brel::Plane chroma_;
};

class FintRun {
 public:
  struct Options {
    image_fmt_t input_format = IMAGE_FMT_NV12;
    image_fmt_t output_format = IMAGE_FMT_NV12;
    int block_size = 8;
  };

  // Two bytes for each block, in rows of 256.
  struct Field {
    Field(int rows, int cols) : memory(size_t{512} * rows), rows(rows), cols(cols) {}
    void Fill(int first, int second) const;

    Buffer memory;
    int rows;
    int cols;
  };

  // No motion, no fallback, phase 128.
  FintRun(int width, int height, Options options);
  FintRun(int width, int height) : FintRun(width, height, Options{}) {}

  void SetMotion(int dx, int dy) const;
  // Sets the blend map to match.
  void SetPhase(int phase);

  FormattedFrame previous, next, output;
  Field forward, backward, blend, fallback;
  JorvfrcParam param = {};
};

}  // namespace test
