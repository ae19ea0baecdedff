/*
 * Converts a clip from Y4M to Y4M through a library session, with single frames written as PNG
 * pictures on request. ConvertClip opens the input, plans the output from its header and opens the
 * session before any output is created. ClipExchange then runs three threads: one reads, the
 * caller's drives the session, one writes. They share a fixed set of buffers that travel through
 * channels. Closing a channel is how the end of the clip, or a failure, reaches the thread that
 * waits on it. Failures come back as a Status, and the first one ends the conversion.
 */
#include "host/convert.h"

#include <algorithm>
#include <future>

#include "host/channel.h"
#include "host/frame_layout.h"
#include "host/plan.h"
#include "host/png.h"
#include "host/session.h"
#include "host/y4m.h"

namespace host {
namespace {

// Nothing that is written may take the place of the input, or of something else that is written.
Status CheckPaths(const Options& options, const File& input) {
  std::vector<std::string> outputs = {options.output};
  for (const PictureRequest& picture : options.pictures) outputs.push_back(picture.path);

  // Each path is compared with the input and with the paths before it, so a pair of outputs is
  // tested once. The clip's own output is the first entry, so a picture that would overwrite it is
  // caught too.
  for (auto path = outputs.begin(); path != outputs.end(); ++path) {
    if (WritesInto(*path, input)) {
      return Failure(*path == kStandardStream ? "standard output" : *path,
                     " is the input; choose another name to write to");
    }
    if (std::any_of(outputs.begin(), path, [&](const std::string& other) { return WritesInto(*path, other); })) {
      return Failure(*path, " would be written twice; a picture needs a file of its own");
    }
  }
  return {};
}

Status LibraryFailure(const std::string& what) { return Failure("the library ", what, "; --verbose shows why"); }

// A reading and a writing thread around the session's. A few buffers go round between them:
//
//   reader -> filled_inputs_ -> session -> empty_inputs_ -> reader
//   writer -> empty_outputs_ -> session -> filled_outputs_ -> writer
class ClipExchange : public FrameExchange {
 public:
  ClipExchange(Y4mReader& reader, Y4mWriter& writer, const Plan& plan, const Options& options, Tally& tally)
      : reader_(reader),
        writer_(writer),
        plan_(plan),
        options_(options),
        tally_(tally),
        in_frame_(plan.in.width, plan.in.height, plan.in.Bits()),
        out_frame_(plan.out.width, plan.out.height, plan.out.Bits()) {
    // Puts all buffers into the two empty queues. None is added later, so a slow writer or session
    // holds the others back instead of letting memory grow.
    for (int i = 0; i < kBuffersEachWay; ++i) {
      empty_inputs_.Send(memory_.emplace_back(FrameBytes(plan.in_port)).ref());
      empty_outputs_.Send(memory_.emplace_back(FrameBytes(plan.out_port)).ref());
    }
  }

  Status Run(Session& session) {
    // Declared outside the block below: a future from std::async waits for its thread when
    // destroyed, so the closers must have run by then, even if the session throws.
    std::future<Status> reading, writing;
    uint32_t session_status;
    {
      // When the session is done, these two end the threads around it. The reader stops waiting
      // for a buffer, and the writer first drains what is still queued. Without them the calls of
      // get() could wait for ever.
      const Closer no_more_reading(empty_inputs_);
      const Closer no_more_writing(filled_outputs_);
      reading = std::async(std::launch::async, &ClipExchange::ReadFrames, this);
      writing = std::async(std::launch::async, &ClipExchange::WriteFrames, this);
      session_status = session.Run(*this);
    }
    const Status read_status = reading.get();
    const Status write_status = writing.get();

    // A failed write also cuts the session off from output buffers, so it is reported before the
    // session's own failure. A failed read just looks like an early end of input to the session,
    // hence its status comes last.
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
  // Even when a call holds as many frames as it may, two more buffers can be with the other thread
  // or in a queue.
  static constexpr int kBuffersEachWay = kMaxFramesPerCall + 2;

  struct Output {
    HostBufRef buffer;
    uint32_t flags;
  };

  Status ReadFrames() {
    // Closes on every return, at the end of the clip as well as after a failure, so that TakeInput
    // gives nothing instead of waiting.
    const Closer closer(filled_inputs_);
    while (const std::optional<HostBufRef> buffer = empty_inputs_.Receive()) {
      // The buffer just received is not handed back, as no more input will be read.
      if (reader_.AtEnd()) break;
      uint8_t* bytes = static_cast<uint8_t*>(buffer->address);
      // Each round may bring another buffer, so the frame is tied to it anew before the reader
      // fills it. PackFrame then completes the port's layout.
      ShareLuma(bytes, plan_.in_port, in_frame_);
      if (Status status = reader_.Read(in_frame_); !status.ok()) return status;
      PackFrame(in_frame_, plan_.in_port, bytes);
      filled_inputs_.Send(*buffer);
      ++tally_.frames_in;
    }
    return {};
  }

  Status WriteFrames() {
    const Closer closer(empty_outputs_);
    Progress progress;
    while (const std::optional<Output> output = filled_outputs_.Receive()) {
      // An output that the session left unfilled is not written or counted; its buffer goes
      // straight back.
      if (output->flags & KOLO_FRAME_FILLED) {
        if (Status status = WriteFrame(static_cast<uint8_t*>(output->buffer.address)); !status.ok()) return status;
        // Counted after the write, so during WriteFrame frames_out() is the number of the current
        // frame, starting at 0.
        ++(output->flags & KOLO_FRAME_INPUT_COPY ? tally_.copied : tally_.interpolated);
        progress.Update(tally_);
      }
      empty_outputs_.Send(output->buffer);
    }
    return {};
  }

  Status WriteFrame(uint8_t* bytes) {
    ShareLuma(bytes, plan_.out_port, out_frame_);
    UnpackFrame(bytes, plan_.out_port, options_.scale, out_frame_);
    for (const PictureRequest& picture : options_.pictures) {
      if (picture.frame != tally_.frames_out()) continue;
      const Status status =
          WritePng(picture.path, out_frame_, plan_.in.width, plan_.in.height, plan_.out.IsFullRange());
      if (!status.ok()) return status;
    }
    return writer_.Write(out_frame_);
  }

  Y4mReader& reader_;
  Y4mWriter& writer_;
  const Plan& plan_;
  const Options& options_;
  Tally& tally_;  // `frames_in` is the reader's, the rest the writer's
  PlanarFrame in_frame_;
  PlanarFrame out_frame_;
  std::vector<PageBuffer> memory_;
  Channel<HostBufRef> empty_inputs_;
  Channel<HostBufRef> filled_inputs_;
  Channel<HostBufRef> empty_outputs_;
  Channel<Output> filled_outputs_;
};

// How many frames come out is known only at the end. After 120 frames a picture of frame 119
// exists, and one of frame 120 is reported as a failure.
Status CheckPicturesWereWritten(const Options& options, const Tally& tally) {
  for (const PictureRequest& picture : options.pictures) {
    if (picture.frame >= tally.frames_out()) {
      return Failure("no picture of frame ", picture.frame, ": the output ends with frame ", tally.frames_out() - 1);
    }
  }
  return {};
}

Status WriteClip(const Options& options, const Plan& plan, Y4mReader& reader, Session& session, Y4mWriter& writer,
                 Tally& tally) {
  if (Status status = writer.Open(options.output, plan.out); !status.ok()) return status;
  tally = {.out_rate = plan.out.rate.PerSecond()};
  if (Status status = ClipExchange(reader, writer, plan, options, tally).Run(session); !status.ok()) {
    return status;
  }
  if (Status status = CheckPicturesWereWritten(options, tally); !status.ok()) return status;
  // Closing can fail too, and its status then becomes the result of the whole conversion.
  return writer.Close();
}

}  // namespace

Status ConvertClip(const Options& options, Tally& tally) {
  Y4mReader reader;
  Plan plan;
  if (Status status = reader.Open(options.input); !status.ok()) return status;
  if (Status status = MakePlan(options, reader.header(), plan); !status.ok()) return status;
  // Needs the opened input, since paths are compared with the file itself, and comes before
  // anything is written.
  if (Status status = CheckPaths(options, reader.file()); !status.ok()) return status;
  if (reader.AtEnd()) return Failure(reader.file().name(), ": it has no frames");

  Session session;
  SetUpSession(options, plan, session);
  if (session.Start() != KOLO_OK) {
    return LibraryFailure("does not start: it may lack memory, threads or a library beside it");
  }
  if (session.Open(plan.in_port, plan.out_port) != KOLO_OK) {
    return LibraryFailure("does not serve this clip, or lacks memory or threads for it");
  }

  Y4mWriter writer;
  // The output is opened in here, after the session has accepted the clip, so an earlier failure
  // leaves an existing file untouched.
  const Status status = WriteClip(options, plan, reader, session, writer, tally);
  // The writer outlives WriteClip so that its file can still add to the explanation of a failure.
  return status.ok() ? status : writer.file().Explain(status);
}

}  // namespace host
