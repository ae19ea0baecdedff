// Reads and writes 8-bit 4:2:0 clips in the Y4M format: a header line such as
//
//   YUV4MPEG2 W1920 H1080 F30000:1001 Ip A1:1 C420mpeg2
//
// and then, for each frame, a line "FRAME" and the three planes.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "host/file.h"
#include "host/frame_rate.h"
#include "host/planar_frame.h"

namespace host {

struct Y4mHeader {
  uint32_t width = 0;
  uint32_t height = 0;
  FrameRate rate;
  std::vector<std::string> other_fields;  // as they stood, in their order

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
  // `frame` has the header's size.
  Status Read(PlanarFrame& frame);

 private:
  bool ReadLine(std::string& line);
  Status ReadFailure(const std::string& problem) const;

  File file_;
  Y4mHeader header_;
  uint64_t frames_read_ = 0;
};

class Y4mWriter {
 public:
  Status Open(const std::string& path, const Y4mHeader& header);
  Status Write(const PlanarFrame& frame);
  Status Close() { return file_.Close(); }

 private:
  File file_;
};

}  // namespace host
