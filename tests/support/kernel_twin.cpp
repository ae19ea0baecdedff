#include "support/kernel_twin.h"

#include <algorithm>

#include "zox/memory/align.h"

namespace test {
namespace {

constexpr size_t kGuardBytes = 4096;
constexpr uint8_t kGuardValue = 0xA5;

int RandomSize(Random& random, int min, int max, int step) {
  return min + step * random.Between(0, (max - min) / step);
}

}  // namespace

TwinPlanes::TwinPlanes(const KernelTwin& twin, int width, int height, uint32_t seed) {
  Random random(seed);
  const int alignment = std::max(twin.shape.row_alignment, twin.shape.bytes_per_sample);
  const auto slack = [&] { return seed == 0 ? 0 : alignment * random.Between(0, 7); };
  const ptrdiff_t stride = zox::AlignUp(width * twin.shape.bytes_per_sample, alignment) + slack();
  const size_t plane_bytes = stride * height;
  call_ = {.stride = stride, .width = width, .height = height, .random = random.Next() >> 8};

  const bool extreme = seed % 4 == 3;
  for (int i = 0; i < 4; ++i) {
    const size_t offset = slack();
    inputs_[i] = Buffer(offset + plane_bytes);
    for (uint8_t& byte : inputs_[i]) byte = extreme ? (random.Byte() < 128 ? 0 : 255) : random.Byte();
    call_.in[i] = inputs_[i].data() + offset;
  }
  output_ = Buffer(plane_bytes + 2 * kGuardBytes, kGuardValue);
  call_.out = output_.data() + kGuardBytes + slack();
}

std::string CompareTwins(const KernelTwin& twin, int rounds) {
  const TwinShape& shape = twin.shape;
  Random random(1);
  for (int round = 1; round <= rounds; ++round) {
    const bool smallest = round == 1;
    const int width =
        smallest ? shape.min_width : RandomSize(random, shape.min_width, shape.max_width, shape.width_step);
    const int height =
        smallest ? shape.min_height : RandomSize(random, shape.min_height, shape.max_height, shape.height_step);
    const uint32_t seed = random.Next() >> 8;
    const TwinPlanes plain(twin, width, height, seed), fast(twin, width, height, seed);
    twin.plain(plain.Call());
    twin.fast(fast.Call());

    const Buffer& expected = plain.guarded_output();
    const auto [wanted, got] = std::mismatch(expected.begin(), expected.end(), fast.guarded_output().begin());
    if (wanted == expected.end()) continue;
    const ptrdiff_t offset = wanted - plain.Call().out, stride = plain.Call().stride;
    using std::to_string;
    return std::string(twin.name) + " at " + to_string(width) + "x" + to_string(height) + ", stride " +
           to_string(stride) + ": byte " + to_string(offset % stride) + " of row " + to_string(offset / stride) +
           " is " + to_string(*got) + ", not " + to_string(*wanted);
  }
  return "";
}

}  // namespace test
