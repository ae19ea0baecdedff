// What the host's tests share: a folder of their own, and clips as strings.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>
#include <sstream>
#include <string>

#include "host/planar_frame.h"
#include "support/buffers.h"

namespace host_test {

using namespace host;
using testing::HasSubstr;

// The same seed gives the same frame, which MakePan relies on for chroma that stands still.
inline PlanarFrame NoiseFrame(uint32_t width, uint32_t height, uint32_t seed, uint32_t bits = 8) {
  PlanarFrame frame(width, height, bits);
  test::Random(seed).Fill(frame.data(), frame.size());
  // Ten-bit samples take two bytes, low byte first. Masking the high byte with 3 keeps them within
  // 1023; 8-bit frames skip the loop.
  for (size_t high_byte = 1; bits == 10 && high_byte < frame.size(); high_byte += 2) frame.data()[high_byte] &= 3;
  return frame;
}

inline std::string FrameRecord(const PlanarFrame& frame) {
  // Building the string from two pointers keeps zero bytes, which would end a C string.
  return "FRAME\n" + std::string(frame.data(), frame.data() + frame.size());
}

// Each test runs in an empty folder.
class HostTest : public testing::Test {
 protected:
  void SetUp() override {
    // mkdtemp replaces the six X's in `folder_` itself, which from then on names the real folder.
    ASSERT_NE(mkdtemp(folder_.data()), nullptr);
    std::filesystem::current_path(folder_);
  }
  void TearDown() override {
    // The process leaves the folder before it is deleted, so the next test starts from a directory
    // that exists.
    std::filesystem::current_path(previous_folder_);
    std::filesystem::remove_all(folder_);
  }

  static void WriteFile(const std::string& path, const std::string& bytes) { std::ofstream(path) << bytes; }
  // A missing file reads as an empty string, not as a failure.
  static std::string ReadFile(const std::string& path) {
    std::ostringstream bytes;
    bytes << std::ifstream(path).rdbuf();
    return bytes.str();
  }
  // The set sorts the names, as a directory lists them in no fixed order.
  static std::set<std::string> FileNames() {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(".")) names.insert(entry.path().filename());
    return names;
  }

 private:
  const std::filesystem::path previous_folder_ = std::filesystem::current_path();
  std::string folder_ = testing::TempDir() + "host_test_XXXXXX";
};

}  // namespace host_test
