/*
 * Moves Y4M clips between a file and the rows of a PlanarFrame, with no frame buffer of its own.
 * Reader and writer share AddPieces, which lists the frame's memory as iovecs, so samples go
 * directly to or from the frame. Y4mReader::Open must succeed before frames are read, since it
 * consumes the header line and leaves the file at the first FRAME line. AtEnd may take one byte
 * too many, which waits in `next_` until ReadLine puts it at the front of the next line.
 */
#include "host/y4m.h"

#include <algorithm>
#include <cctype>
#include <sstream>
#include <utility>

#include "host/numbers.h"

namespace host {
namespace {

constexpr std::string_view kSignature = "YUV4MPEG2";
constexpr std::string_view kFrameLine = "FRAME\n";
constexpr size_t kMaxLineLength = 4096;

// Those of 8 bits differ only in where the chroma samples sit.
constexpr std::string_view kTenBitField = "C420p10";
constexpr std::string_view kColorFields[] = {"C420", "C420jpeg", "C420mpeg2", "C420paldv", kTenBitField};
constexpr std::string_view kInterlacedFields[] = {"It", "Ib", "Im"};

template <typename Fields>
bool Contains(const Fields& fields, std::string_view field) {
  // Matches whole fields only: "C420p12" is not found by way of "C420".
  return std::find(std::begin(fields), std::end(fields), field) != std::end(fields);
}

// Without a separator, find_first_of gives npos and the whole line is the word. The result points
// into `line`, which must outlive it.
std::string_view FirstWord(std::string_view line) { return line.substr(0, line.find_first_of(" \n")); }

bool IsWhole(const std::string& line) { return !line.empty() && line.back() == '\n'; }

// Adds where the frame's samples lie, in the order of the file.
void AddPieces(const PlanarFrame& frame, std::vector<iovec>& pieces) {
  const auto add = [&](const uint8_t* bytes, size_t size) {
    // A row that starts where the last piece ends extends it. With 4-byte rows at 100 and 104, one
    // piece of 8 bytes results; with the second row at 164, there are two.
    if (!pieces.empty() && static_cast<uint8_t*>(pieces.back().iov_base) + pieces.back().iov_len == bytes) {
      pieces.back().iov_len += size;
    } else {
      pieces.push_back({const_cast<uint8_t*>(bytes), size});
    }
  };
  for (uint32_t y = 0; y < frame.height(); ++y) add(frame.y_row(y), frame.luma_row_bytes());
  // One piece covers both chroma planes, so V must follow U directly, without padding between
  // rows.
  add(frame.u_row(0), 2 * frame.chroma_size());
}

// The start of a field, fit to be shown on a terminal.
std::string Printable(const std::string& field) {
  constexpr size_t kMaxShown = 32;
  std::string shown = field.substr(0, kMaxShown);
  // The lambda takes unsigned char because isprint is undefined for negative values other than
  // EOF.
  std::replace_if(
      shown.begin(), shown.end(), [](unsigned char c) { return !std::isprint(c); }, '?');
  return shown;
}

Status CheckOtherField(const std::string& field) {
  if (field[0] == 'C' && !Contains(kColorFields, field)) {
    return Failure("its colour format is ", Printable(field), "; only 4:2:0 of 8 or 10 bits is taken");
  }
  if (Contains(kInterlacedFields, field)) return Failure("it has interlaced frames; deinterlace it first");
  return {};
}

Status ParseFields(const std::string& line, Y4mHeader& header) {
  std::optional<FrameRate> rate;
  std::istringstream fields(line.substr(kSignature.size()));
  // Extraction never yields an empty field, so field[0] and substr(1) are valid. If W, H or F is
  // repeated, the last one counts.
  for (std::string field; fields >> field;) {
    const std::string_view value = std::string_view(field).substr(1);
    if (field[0] == 'W') {
      // An unreadable number becomes 0, which the check after the loop refuses.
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

// A header without a C field counts as 8 bits.
uint32_t Y4mHeader::Bits() const { return Contains(other_fields, kTenBitField) ? 10 : 8; }

bool Y4mHeader::IsFullRange() const { return Contains(other_fields, "XCOLORRANGE=FULL"); }

Status Y4mReader::Open(const std::string& path) {
  std::string line;
  if (Status status = file_.OpenToRead(path); !status.ok()) return status;
  if (Status status = ReadLine(line); !status.ok()) return status;
  if (line.empty()) return Refusal("it is empty");
  // Tested before the line's end, so that a long binary file is reported as another format and not
  // as a Y4M clip with an endless header.
  if (FirstWord(line) != kSignature) return Refusal("it is no Y4M clip; ./run converts other videos");
  if (!IsWhole(line)) return Refusal("its header has no end");
  if (Status status = ParseFields(line, header_); !status.ok()) return Refusal(status.message);
  return {};
}

bool Y4mReader::AtEnd() {
  if (next_) return false;
  char byte;
  iovec piece = {&byte, 1};
  // An error is not the end: the next read meets it again.
  if (file_.Read(&piece, 1).ok() && !file_.ended()) next_ = byte;
  return file_.ended();
}

Status Y4mReader::Read(PlanarFrame& frame) {
  // Frames count from 0, and only complete ones advance the number.
  const auto refusal = [&](const char* problem) { return Refusal("frame " + std::to_string(frames_read_) + problem); };
  std::string line;
  if (Status status = ReadLine(line); !status.ok()) return status;
  // ReadLine reports success at the end of the file, so it has to be tested here. A clip that
  // ended properly would be refused too: ask AtEnd first.
  if (file_.ended()) return refusal(" is cut off");
  // Parameters after FRAME are accepted and dropped.
  if (!IsWhole(line) || FirstWord(line) != FirstWord(kFrameLine)) return refusal(" does not begin with FRAME");

  pieces_.clear();
  AddPieces(frame, pieces_);
  if (Status status = file_.Read(pieces_.data(), pieces_.size()); !status.ok()) return status;
  if (file_.ended()) return refusal(" is cut off");
  ++frames_read_;
  return {};
}

// With its line feed, unless the file ends first or the line is longer than any header.
Status Y4mReader::ReadLine(std::string& line) {
  if (next_) line.push_back(*std::exchange(next_, std::nullopt));
  // One byte at a time, because anything read past the line feed would be samples that belong in
  // the frame.
  while (!IsWhole(line) && line.size() < kMaxLineLength) {
    char byte;
    iovec piece = {&byte, 1};
    if (Status status = file_.Read(&piece, 1); !status.ok() || file_.ended()) return status;
    line.push_back(byte);
  }
  return {};
}

Status Y4mWriter::Open(const std::string& path, const Y4mHeader& header) {
  if (Status status = file_.Open(path); !status.ok()) return status;

  std::ostringstream fields;
  fields << kSignature << " W" << header.width << " H" << header.height;
  fields << " F" << header.rate.frames << ':' << header.rate.seconds;
  // W, H and F always come first, wherever they stood in the source; the rest keep their order.
  for (const std::string& field : header.other_fields) fields << ' ' << field;
  const std::string line = fields.str() + '\n';
  return file_.Write(line.data(), line.size());
}

Status Y4mWriter::Write(const PlanarFrame& frame) {
  // Assignment drops the previous frame's pieces. The const_cast is there because iovec has no
  // const form; the pieces are only written out.
  pieces_ = {{const_cast<char*>(kFrameLine.data()), kFrameLine.size()}};
  AddPieces(frame, pieces_);
  return file_.Write(pieces_.data(), pieces_.size());
}

}  // namespace host
