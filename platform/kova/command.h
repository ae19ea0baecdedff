// A command with copies of all the records that it was submitted with, and the instances that carry
// commands out.
#pragma once

#include <cstdint>

#include "kova.h"
#include "kova/config.h"
#include "kova/flow.h"

namespace kova {

class Instance;
class Session;

struct HeldImage {
  _kovaMem memory;
  _kovaImageInfo info;

  _kovaImage view() { return {&memory, info}; }
};

struct Command {
  Instance* instance;
  void* request;
  // What was found wrong with the images or outputs at submission. Such a command is accepted all the
  // same: it does nothing, and completes with this status.
  int32_t objection;
  HeldImage first;    // source, or reference
  HeldImage second;   // destination, or current image
  bool bilinear;      // of a scaler
  uint32_t* forward;  // of an optical flow
  uint32_t* backward;
};

class Instance {
 public:
  Instance(Session& session, KovaDone done) : session_(session), done_(done) {}
  virtual ~Instance() = default;

  Session& session() const { return session_; }
  KovaDone done() const { return done_; }

  // Does the work, and returns a kovaStatus.
  virtual int32_t Run(Command& command) = 0;

 protected:
  // A command that holds both images, with an objection when one does not lie in the session's memory.
  Command BeginCommand(const _kovaImage& first, const _kovaImage& second, void* request);

 private:
  Session& session_;
  const KovaDone done_;
};

class Scaler final : public Instance {
 public:
  Scaler(Session& session, KovaDone done, const ScalerConfig& config) : Instance(session, done), config_(config) {}

  Command MakeCommand(const _kovaImage& src, const _kovaImage& dst, bool bilinear, void* request);
  int32_t Run(Command& command) override;

 private:
  bool CanScale(const _kovaImageInfo& src, const _kovaImageInfo& dst) const;

  const ScalerConfig config_;
};

class OpticalFlow final : public Instance {
 public:
  OpticalFlow(Session& session, KovaDone done, const FlowConfig& config) : Instance(session, done), config_(config) {}

  Command MakeCommand(const _kovaImage& ref, const _kovaImage& cur, const kovaOFOutput& output, void* request);
  int32_t Run(Command& command) override;

 private:
  bool CanRead(const _kovaImageInfo& info) const;
  uint32_t* RecordsIn(const _kovaMem* output) const;

  const FlowConfig config_;
  FlowEngine engine_;
};

// The layout of a compressed image; KOVA_BAD_ARGUMENT for a linear format or an impossible size.
int32_t DescribeCompressed(uint32_t format, uint32_t width, uint32_t height, _kovaImageInfo& info);

}  // namespace kova
