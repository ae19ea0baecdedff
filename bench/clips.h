// Real clips for the benchmarks.
#pragma once

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "host/frame_layout.h"
#include "host/y4m.h"
#include "support/buffers.h"
#include "support/pictures.h"

namespace bench {

using Clip = std::vector<test::Picture>;

// ReadFrames stops here even if the file goes on, so a longer clip is cut, not refused.
constexpr size_t kMaxFrames = 120;

inline host::Status ReadFrames(const std::string& path, Clip& clip) {
  host::Y4mReader reader;
  HostPortDesc port;
  if (host::Status status = reader.Open(path); !status.ok()) return status;
  const host::Y4mHeader& header = reader.header();
  const host::Motion motion = host::UsualMotion(header.width, header.height);
  if (host::Status status = host::ChoosePort(header.width, header.height, motion, port); !status.ok()) return status;
  host::PlanarFrame frame(header.width, header.height);
  // Luma takes stride x scanlines bytes and the chroma rows start right behind it. NV12 needs one
  // and a half times that area, so twice the area leaves room. Each frame is packed over the one
  // before.
  const test::Buffer nv12(size_t{2} * port.stride * port.scanlines);
  while (clip.size() < kMaxFrames && !reader.AtEnd()) {
    if (host::Status status = reader.Read(frame); !status.ok()) return status;
    host::PackFrame(frame, port, nv12.data());
    // Each side is rounded down to a multiple of 8 and then held to 1920: 854 x 480 becomes 848 x
    // 480, and 3840 x 2160 keeps only its top left 1920 x 1920.
    clip.push_back(test::Picture::From(nv12.data(), nv12.data() + port.stride * port.scanlines, port.stride,
                                       std::min(port.width / 8 * 8, 1920), std::min(port.height / 8 * 8, 1920)));
  }
  // Three frames are the least that leave one to make again between two that are kept.
  return clip.size() >= 3 ? host::Status{} : host::Failure(path, ": it has fewer than three frames");
}

// The first frames of a Y4M file, cropped to what the engine road takes. A failure ends the program.
inline Clip ReadClip(const std::string& path) {
  Clip clip;
  if (const host::Status status = ReadFrames(path, clip); !status.ok()) {
    std::fprintf(stderr, "%s\n", status.message.c_str());
    std::exit(EXIT_FAILURE);
  }
  return clip;
}

}  // namespace bench
