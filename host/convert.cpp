#include "host/convert.h"

#include <sys/stat.h>

#include <cmath>
#include <thread>

#include "host/channel.h"
#include "host/frame_layout.h"
#include "host/png.h"
#include "host/session.h"
#include "host/y4m.h"

namespace host {
namespace {

// ---- Before the first frame ----

// The library's limits.
constexpr double kMinRate = 0.1;
constexpr double kMaxRate = 1000.0;
constexpr uint64_t kMaxRateFactor = 16;

Status ChooseOutputRate(FrameRate in, std::optional<FrameRate> wanted, FrameRate& out) {
  const auto in_range = [](FrameRate rate) { return rate.PerSecond() >= kMinRate && rate.PerSecond() <= kMaxRate; };
  const auto out_of_range = [](const char* which, FrameRate rate) {
    return Failure("the ", which, " rate of ", rate.PerSecond(), " frames/s is not between ", kMinRate, " and ",
                   kMaxRate);
  };
  if (!in_range(in)) return out_of_range("input", in);
  if (!wanted) wanted = MakeFrameRate(uint64_t{2} * in.frames, in.seconds);
  if (!wanted) return Failure("twice the input rate does not fit a Y4M header; give --rate");
  if (!in_range(*wanted)) return out_of_range("output", *wanted);
  if (wanted->PerSecond() > kMaxRateFactor * in.PerSecond()) {
    return Failure("the output rate of ", wanted->PerSecond(), " frames/s is more than ", kMaxRateFactor,
                   " times the input's ", in.PerSecond());
  }
  out = *wanted;
  return {};
}

// Writing to `path` would destroy the input while it is being read.
Status CheckIsNotInput(const std::string& path, const File& input) {
  struct stat in, out;
  const bool same = path != kStandardStream && fstat(fileno(input.stream()), &in) == 0 && S_ISREG(in.st_mode) &&
                    stat(path.c_str(), &out) == 0 && in.st_dev == out.st_dev && in.st_ino == out.st_ino;
  return same ? Failure(path, " is the input; choose another name to write to") : Status{};
}

Status CheckPaths(const Options& options, const File& input) {
  for (const PictureRequest& picture : options.pictures) {
    if (Status status = CheckIsNotInput(picture.path, input); !status.ok()) return status;
  }
  return CheckIsNotInput(options.output, input);
}

Status LibraryFailure(const std::string& what) { return Failure("the library ", what, "; --verbose shows why"); }

Status OpenSession(const Options& options, FrameRate in, FrameRate out, const HostPortDesc& port, Session& session) {
  session.AddParam(KOLO_KEY_PIPELINE, options.pipeline);
  session.AddParam(KOLO_KEY_FRAME_RATE_HINT, std::max(std::lround(in.PerSecond()), 1L));
  if (NeedsForcedHalfRes(port)) session.AddParam(KOLO_KEY_FORCE_HALF_RES, 1);
  session.AddParam(KOLO_KEY_FULL_SEARCH_ME, options.full_search);
  session.fallbacks = options.fallbacks;
  session.controls = ControlsFor(in.PerSecond(), out.PerSecond());
  session.controls.smart_fb_level = options.smart_fallback;
  if (session.Start() == KOLO_OK && session.Open(port) == KOLO_OK) return {};
  return LibraryFailure("does not serve this clip");
}

// ---- The frames ----

// A reading and a writing thread around the session's. A few buffers go round between them:
//
//   reader -> filled_inputs_ -> session -> empty_inputs_ -> reader
//   writer -> empty_outputs_ -> session -> filled_outputs_ -> writer
class ClipExchange : public FrameExchange {
 public:
  ClipExchange(Y4mReader& reader, Y4mWriter& writer, const HostPortDesc& port,
               const std::vector<PictureRequest>& pictures, Tally& tally)
      : reader_(reader),
        writer_(writer),
        port_(port),
        pictures_(pictures),
        tally_(tally),
        in_frame_(reader.header().width, reader.header().height),
        out_frame_(in_frame_) {
    for (int i = 0; i < kBuffersEachWay; ++i) {
      empty_inputs_.Send(memory_.emplace_back(FrameBytes(port)).ref());
      empty_outputs_.Send(memory_.emplace_back(FrameBytes(port)).ref());
    }
  }

  Status Run(Session& session) {
    Status read_status;
    Status write_status;
    std::thread reading([&] {
      read_status = ReadFrames();
      filled_inputs_.Close();
    });
    std::thread writing([&] {
      write_status = WriteFrames();
      empty_outputs_.Close();
    });
    const uint32_t session_status = session.Run(*this);
    empty_inputs_.Close();
    filled_outputs_.Close();
    reading.join();
    writing.join();

    if (!write_status.ok()) return write_status;
    if (session_status != KOLO_OK)
      return LibraryFailure("failed at output frame " + std::to_string(tally_.frames_out()));
    return read_status;
  }

  std::optional<HostBufRef> TakeInput() override { return filled_inputs_.Receive(); }
  void ReturnInput(HostBufRef frame) override { empty_inputs_.Send(frame); }
  std::optional<HostBufRef> TakeOutput() override { return empty_outputs_.Receive(); }
  void ReturnOutput(HostBufRef frame, const HostFrameResult& result) override {
    filled_outputs_.Send({frame, result.flags});
  }

 private:
  static constexpr int kBuffersEachWay = kMaxFramesPerCall + 2;

  struct Output {
    HostBufRef buffer;
    uint32_t flags;
  };

  Status ReadFrames() {
    while (const std::optional<HostBufRef> buffer = empty_inputs_.Receive()) {
      if (reader_.AtEnd()) break;
      if (Status status = reader_.Read(in_frame_); !status.ok()) return status;
      PackFrame(in_frame_, port_, static_cast<uint8_t*>(buffer->address));
      filled_inputs_.Send(*buffer);
      ++tally_.frames_in;
    }
    return {};
  }

  Status WriteFrames() {
    Progress progress;
    while (const std::optional<Output> output = filled_outputs_.Receive()) {
      const bool filled = output->flags & KOLO_FRAME_FILLED;
      if (filled) UnpackFrame(static_cast<const uint8_t*>(output->buffer.address), port_, out_frame_);
      empty_outputs_.Send(output->buffer);
      if (!filled) continue;

      if (Status status = writer_.Write(out_frame_); !status.ok()) return status;
      if (Status status = WritePictures(tally_.frames_out()); !status.ok()) return status;
      ++(output->flags & KOLO_FRAME_INPUT_COPY ? tally_.copied : tally_.interpolated);
      progress.Update(tally_);
    }
    return writer_.Close();
  }

  Status WritePictures(uint64_t frame_number) const {
    for (const PictureRequest& picture : pictures_) {
      if (picture.frame != frame_number) continue;
      if (Status status = WritePng(picture.path, out_frame_, reader_.header().IsFullRange()); !status.ok())
        return status;
    }
    return {};
  }

  Y4mReader& reader_;
  Y4mWriter& writer_;
  const HostPortDesc port_;
  const std::vector<PictureRequest>& pictures_;
  Tally& tally_;  // `frames_in` is the reader's, the rest the writer's
  PlanarFrame in_frame_;
  PlanarFrame out_frame_;
  std::vector<PageBuffer> memory_;
  Channel<HostBufRef> empty_inputs_;
  Channel<HostBufRef> filled_inputs_;
  Channel<HostBufRef> empty_outputs_;
  Channel<Output> filled_outputs_;
};

Status CheckPicturesWereWritten(const Options& options, const Tally& tally) {
  for (const PictureRequest& picture : options.pictures) {
    if (picture.frame >= tally.frames_out()) {
      return Failure("no picture of frame ", picture.frame, ": the output ends with frame ", tally.frames_out() - 1);
    }
  }
  return {};
}

}  // namespace

Status ConvertClip(const Options& options, Tally& tally) {
  Y4mReader reader;
  if (Status status = reader.Open(options.input); !status.ok()) return status;
  const Y4mHeader& in = reader.header();
  Y4mHeader out = in;
  HostPortDesc port;
  if (Status status = ChoosePort(in.width, in.height, port); !status.ok()) return status;
  if (Status status = ChooseOutputRate(in.rate, options.rate, out.rate); !status.ok()) return status;
  if (Status status = CheckPaths(options, reader.file()); !status.ok()) return status;
  if (reader.AtEnd()) return Failure(reader.file().name(), ": it has no frames");

  Session session;
  Y4mWriter writer;
  if (Status status = OpenSession(options, in.rate, out.rate, port, session); !status.ok()) return status;
  if (Status status = writer.Open(options.output, out); !status.ok()) return status;

  tally = {.out_rate = out.rate.PerSecond()};
  ClipExchange exchange(reader, writer, port, options.pictures, tally);
  if (Status status = exchange.Run(session); !status.ok()) return status;
  return CheckPicturesWereWritten(options, tally);
}

}  // namespace host
