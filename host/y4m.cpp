#include "host/y4m.h"

#include <fcntl.h>

#include <algorithm>
#include <cctype>
#include <sstream>

#include "host/numbers.h"

namespace host {
namespace {

constexpr std::string_view kSignature = "YUV4MPEG2";
constexpr std::string_view kFrameMark = "FRAME";
constexpr size_t kMaxLineLength = 4096;

// They differ only in where the chroma samples sit.
constexpr std::string_view kColorFields[] = {"C420", "C420jpeg", "C420mpeg2", "C420paldv"};

// A pipe holds 64 KiB by default: a small part of one frame. Anything but a pipe refuses, harmlessly.
void WidenPipe(const File& file) {
  constexpr int kPipeBytes = 1 << 20;
  fcntl(fileno(file.stream()), F_SETPIPE_SZ, kPipeBytes);
}

std::string_view FirstWord(std::string_view line) { return line.substr(0, line.find(' ')); }

// The start of a field, fit to be shown on a terminal.
std::string Printable(const std::string& field) {
  constexpr size_t kMaxShown = 32;
  std::string shown = field.substr(0, kMaxShown);
  std::replace_if(
      shown.begin(), shown.end(), [](unsigned char c) { return !std::isprint(c); }, '?');
  return shown;
}

Status CheckOtherField(const std::string& field) {
  if (field[0] == 'C' && std::find(std::begin(kColorFields), std::end(kColorFields), field) == std::end(kColorFields)) {
    return Failure("its colour format is ", Printable(field), "; only 8-bit 4:2:0 (yuv420p) is taken");
  }
  if (field == "Im") return Failure("it mixes interlaced and progressive frames; deinterlace it first");
  return {};
}

Status ParseFields(const std::string& line, Y4mHeader& header) {
  std::optional<FrameRate> rate;
  std::istringstream fields(line.substr(kSignature.size()));
  for (std::string field; fields >> field;) {
    const std::string_view value = std::string_view(field).substr(1);
    if (field[0] == 'W') {
      header.width = ParseNumber(value).value_or(0);
    } else if (field[0] == 'H') {
      header.height = ParseNumber(value).value_or(0);
    } else if (field[0] == 'F') {
      rate = ParseFrameRate(value);
    } else {
      if (Status status = CheckOtherField(field); !status.ok()) return status;
      header.other_fields.push_back(field);
    }
  }
  if (header.width == 0 || header.height == 0) return Failure("its header gives no valid size (W and H)");
  if (!rate) return Failure("its header gives no valid frame rate (F)");
  header.rate = *rate;
  return {};
}

}  // namespace

bool Y4mHeader::IsFullRange() const {
  return std::find(other_fields.begin(), other_fields.end(), "XCOLORRANGE=FULL") != other_fields.end();
}

Status Y4mReader::Open(const std::string& path) {
  if (Status status = file_.OpenToRead(path); !status.ok()) return status;
  WidenPipe(file_);
  if (AtEnd()) return ReadFailure("it is empty");

  std::string line;
  const bool whole_line = ReadLine(line);
  if (FirstWord(line) != kSignature) return ReadFailure("it is no Y4M clip; only 8-bit 4:2:0 Y4M is taken");
  if (!whole_line) return ReadFailure("its header has no end");
  if (Status status = ParseFields(line, header_); !status.ok()) return ReadFailure(status.message);
  return {};
}

bool Y4mReader::AtEnd() {
  // An error is not the end: the next read reports it.
  return std::ungetc(std::getc(file_.stream()), file_.stream()) == EOF && !std::ferror(file_.stream());
}

Status Y4mReader::Read(PlanarFrame& frame) {
  std::string line;
  const bool marked = ReadLine(line) && FirstWord(line) == kFrameMark;
  if (marked && std::fread(frame.data(), 1, frame.size(), file_.stream()) == frame.size()) {
    ++frames_read_;
    return {};
  }
  const char* problem = std::feof(file_.stream()) ? " is cut off" : " does not begin with FRAME";
  return ReadFailure("frame " + std::to_string(frames_read_) + problem);
}

// False when the file ends first, or the line is longer than any header.
bool Y4mReader::ReadLine(std::string& line) {
  while (line.size() < kMaxLineLength) {
    const int c = std::getc(file_.stream());
    if (c == EOF || c == '\n') return c == '\n';
    line.push_back(static_cast<char>(c));
  }
  return false;
}

Status Y4mReader::ReadFailure(const std::string& problem) const {
  if (std::ferror(file_.stream())) return SystemFailure("cannot read ", file_.name());
  return Failure(file_.name(), ": ", problem);
}

Status Y4mWriter::Open(const std::string& path, const Y4mHeader& header) {
  if (Status status = file_.OpenToWrite(path); !status.ok()) return status;
  WidenPipe(file_);

  std::ostringstream fields;
  fields << kSignature << " W" << header.width << " H" << header.height;
  fields << " F" << header.rate.frames << ':' << header.rate.seconds;
  for (const std::string& field : header.other_fields) fields << ' ' << field;
  const std::string line = fields.str() + '\n';
  return file_.Write(line.data(), line.size());
}

Status Y4mWriter::Write(const PlanarFrame& frame) {
  const std::string line = std::string(kFrameMark) + '\n';
  if (Status status = file_.Write(line.data(), line.size()); !status.ok()) return status;
  return file_.Write(frame.data(), frame.size());
}

}  // namespace host
