// Reads and writes progressive 4:2:0 clips of 8 or 10 bits in the Y4M format: a header line such as
//
//   YUV4MPEG2 W1920 H1080 F30000:1001 Ip A1:1 C420mpeg2
//
// and then, for each frame, a line "FRAME" and the three planes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "host/file.h"
#include "host/frame_rate.h"
#include "host/output_file.h"
#include "host/planar_frame.h"

namespace host {

struct Y4mHeader {
  uint32_t width = 0;
  uint32_t height = 0;
  FrameRate rate;
  std::vector<std::string> other_fields;  // as they stood, in their order

  uint32_t Bits() const;
  // Samples use all of 0 to 255, not the usual 16 to 235.
  bool IsFullRange() const;
};

class Y4mReader {
 public:
  // Reads the header, and refuses any other kind of clip. The size is not bounded: check it before
  // making a frame of it.
  Status Open(const std::string& path);

  const Y4mHeader& header() const { return header_; }
  const File& file() const { return file_; }

  // No further frame follows. Waits, on a pipe, until that is known.
  bool AtEnd();
  // `frame` has the header's size and bits.
  Status Read(PlanarFrame& frame);

 private:
  Status ReadLine(std::string& line);
  Status Refusal(const std::string& problem) const { return Failure(file_.name(), ": ", problem); }

  File file_;
  Y4mHeader header_;
  uint64_t frames_read_ = 0;
  std::optional<char> next_;  // the byte that AtEnd has read ahead
  std::vector<iovec> pieces_;
};

class Y4mWriter {
 public:
  Status Open(const std::string& path, const Y4mHeader& header);
  Status Write(const PlanarFrame& frame);
  // Without this a regular file does not appear.
  Status Close() { return file_.Finish(); }

  const OutputFile& file() const { return file_; }

 private:
  OutputFile file_;
  std::vector<iovec> pieces_;
};

}  // namespace host
