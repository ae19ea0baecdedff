// Collects the log lines of all threads for a scope, instead of printing them.
//
//   LogCapture log;                           // or LogCapture log(ZOX_LOG_LOW) to add a class
//   EXPECT_EQ(arena.Init(buffer, 16, 24), ZOX_FAILED);
//   EXPECT_TRUE(log.Contains("Init: Invalid minimum alignment specified\n")) << log.Text();
#pragma once

#include <algorithm>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "platform_test.h"
#include "zox/log.h"

class LogCapture {
 public:
  struct Line {
    std::string call;  // the platform call that got the line
    int level;
    std::string file;
    int line;
    std::string text;  // with its line end, if it had one
  };

  // The log mask is put back at the end, whoever changed it meanwhile.
  explicit LogCapture(uint32_t extra_classes = 0) {
    if (extra_classes != 0) zox_log_set_mask(saved_mask_ | extra_classes);
  }
  ~LogCapture() {
    if (zox_log_get_mask() != saved_mask_) zox_log_set_mask(saved_mask_);
  }

  std::vector<Line> Lines() const {
    std::lock_guard<std::mutex> lock(mutex_);
    return lines_;
  }

  // The texts alone, in order.
  std::vector<std::string> Texts() const {
    std::vector<std::string> texts;
    for (const Line& line : Lines()) texts.push_back(line.text);
    return texts;
  }

  // All texts in a row.
  std::string Text() const {
    std::string all;
    for (const Line& line : Lines()) all += line.text;
    return all;
  }

  // The number of lines that contain `piece`.
  size_t Count(std::string_view piece) const {
    const std::vector<Line> lines = Lines();
    return std::count_if(lines.begin(), lines.end(),
                         [&](const Line& line) { return line.text.find(piece) != std::string::npos; });
  }

  bool Contains(std::string_view piece) const { return Count(piece) != 0; }
  bool Empty() const { return Lines().empty(); }

  void Clear() {
    std::lock_guard<std::mutex> lock(mutex_);
    lines_.clear();
  }

 private:
  const uint32_t saved_mask_ = zox_log_get_mask();
  mutable std::mutex mutex_;  // guards lines_
  std::vector<Line> lines_;
  PlatformSink<PlatformLogLine> sink_{[this](const PlatformLogLine& line) {
    std::lock_guard<std::mutex> lock(mutex_);
    lines_.push_back({line.call, line.level, line.file, line.line, line.text});
  }};
};
