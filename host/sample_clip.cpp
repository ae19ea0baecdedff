// sample_clip FILE: writes one second of known motion at 30 frames/s, a bright ball over a drifting ground.
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "host/y4m.h"
#include "support/pictures.h"

namespace {

constexpr uint32_t kWidth = 960;
constexpr uint32_t kHeight = 540;
constexpr uint32_t kFrames = 30;

// The ball moves by (16, 6) pixels a frame and the ground by (-4, 0). Unlike the tests' disc it stands out in a still.
double BallOverGround(double x, double y, double time) {
  constexpr double kRadius = 90;
  const double ball_x = x - (220 + 16 * time);
  const double ball_y = y - (180 + 6 * time);
  if (std::hypot(ball_x, ball_y) < kRadius) return 120 + test::Texture(ball_x, ball_y) / 2;
  return 20 + test::Texture(x + 4 * time, y) / 2;
}

void ToPlanar(const test::Picture& picture, host::PlanarFrame& frame) {
  std::memcpy(frame.y_row(0), picture.luma.data(), picture.luma.size());
  for (size_t i = 0; i < picture.chroma.size() / 2; ++i) {
    frame.u_row(0)[i] = picture.chroma[2 * i];
    frame.v_row(0)[i] = picture.chroma[2 * i + 1];
  }
}

host::Status WriteClip(const char* path) {
  host::Y4mWriter writer;
  const host::Y4mHeader header = {kWidth, kHeight, {kFrames, 1}, {"Ip", "A1:1", "C420jpeg"}};
  if (host::Status status = writer.Open(path, header); !status.ok()) return status;

  host::PlanarFrame frame(kWidth, kHeight);
  for (uint32_t time = 0; time < kFrames; ++time) {
    ToPlanar(test::Draw(BallOverGround, time, kWidth, kHeight), frame);
    if (host::Status status = writer.Write(frame); !status.ok()) return status;
  }
  return writer.Close();
}

}  // namespace

int main(int argc, char** argv) {
  const host::Status status = argc == 2 ? WriteClip(argv[1]) : host::Failure("name the file to write");
  if (!status.ok()) std::fprintf(stderr, "sample_clip: %s\n", status.message.c_str());
  return status.ok() ? EXIT_SUCCESS : EXIT_FAILURE;
}
