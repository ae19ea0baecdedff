// Lets a module write its order of steps once, for all three forms in which it runs.
//
//   form | lanes of a batch                   | fast memory
//   ref  | one after the other, on the caller | not used
//   seq  | the same                           | taken and given back
//   par  | on the workers                     | taken and given back
//
// In every form all lanes of a batch run, and a failure of any shows in `status`, which the module returns.
//
//   Flow<Ctx> flow{ctx, Form::par, &workers, &scope};
//   const Block scratch = flow.block(2048, true);
//   if (!scratch) return ...;
//   flow.batch({{0, Project_cmd, &backward}, {1, Project_cmd, &forward}});
//   flow.bands(Statistics_cmd, 6);
//   flow.lap({"Project=%u\n", "SEBU_Project=%u\n", "2 x Project=%u\n"});
//   return flow.status;
#pragma once

#include <cassert>
#include <cstdint>
#include <initializer_list>
#include <utility>

#include "algo/runtime/heap_tab_mgr.h"
#include "algo/runtime/zod_workers.h"
#include "mosk.h"
#include "zox/os/log.h"

namespace zod::algo {

using zod::utils::CmdFn;

enum class Form { ref, seq, par };

// One command of a batch. Worker numbers wrap around, so a batch written for six workers also runs
// on two; lanes that meet on one worker run in the order in which they are listed.
template <class Ctx>
struct Lane {
  int worker;
  CmdFn<Ctx> cmd;
  void* rec = nullptr;
};

// The argument of a command that Flow::bands runs.
struct BandArg {
  int quota;  // which band, counted from 1; 0 is the whole range
  int count;  // of how many
  void* rec;  // what was given to Flow::bands
};

// A trace line in the wording of each form, with %u for the cycles; null for no line.
struct Label {
  constexpr Label(const char* all) : Label(all, all, all) {}
  constexpr Label(const char* ref, const char* seq, const char* par) : text{ref, seq, par} {}
  constexpr const char* operator[](Form form) const { return text[static_cast<int>(form)]; }

  const char* text[3];
};

// A piece of fast memory that gives itself back; false when it was refused. It must end before
// the heap does (HeapTabMgr::Release).
class Block {
 public:
  // No memory and no refusal: what the reference form gets.
  Block() = default;
  Block(heap_tab_t* heap, uint32_t bytes, bool one_page)
      : heap_(heap), address_(heap_tab_allocate(heap, bytes, one_page)) {}
  Block(Block&& other) noexcept : heap_(other.heap_), address_(std::exchange(other.address_, 0)) {}
  ~Block() {
    if (address_ != 0) heap_tab_free(heap_, address_);
  }

  explicit operator bool() const { return heap_ == nullptr || address_ != 0; }
  uint8_t* data() const { return reinterpret_cast<uint8_t*>(address_); }

 private:
  heap_tab_t* heap_ = nullptr;
  uintptr_t address_ = 0;
};

template <class Ctx>
struct Flow {
  Ctx& c;
  Form form;
  zod::utils::ZodWorkers<Ctx>* w = nullptr;  // par only
  utils::HeapTabMgr* vtcm = nullptr;         // seq and par
  int status = 0;                            // the OR of all batches so far
  int batches = 0;                           // hand-overs to the workers so far; each costs tens of microseconds
  uint64_t lap_start = Clock();

  // How many lanes run at the same time.
  int workers() const { return form == Form::par ? w->num_workers() : 1; }

  // Runs the lanes and returns when all are done.
  void batch(std::initializer_list<Lane<Ctx>> lanes) { batch(lanes.begin(), static_cast<int>(lanes.size())); }

  void batch(const Lane<Ctx>* lanes, int count) {
    if (form != Form::par) {
      for (int i = 0; i < count; ++i) status |= lanes[i].cmd(&c, lanes[i].rec);
      return;
    }
    for (int i = 0; i < count; ++i) status |= w->AddCmd(lanes[i].worker % workers(), lanes[i].cmd, lanes[i].rec);
    status |= w->ProcessCmds();
    w->ClearCmds();
    ++batches;
  }

  // Runs `cmd` with a BandArg: for each of `parts` bands (at most 6) on a worker of its own, or,
  // without workers, once for the whole range.
  void bands(CmdFn<Ctx> cmd, int parts, void* rec = nullptr) {
    if (form != Form::par) {
      BandArg whole{0, 1, rec};
      status |= cmd(&c, &whole);
      return;
    }
    assert(parts <= zod::utils::kMaxWorkers);
    BandArg args[zod::utils::kMaxWorkers];
    Lane<Ctx> lanes[zod::utils::kMaxWorkers];
    for (int i = 0; i < parts; ++i) {
      args[i] = {i + 1, parts, rec};
      lanes[i] = {i, cmd, &args[i]};
    }
    batch(lanes, parts);
  }

  [[nodiscard]] Block block(uint32_t bytes, bool one_page) {
    return form == Form::ref ? Block() : Block(vtcm->heap(), bytes, one_page);
  }

  // The cycles since the last lap, which starts the next one; 0 while tracing is off.
  uint32_t cycles() {
    const uint64_t now = Clock();
    return static_cast<uint32_t>(now - std::exchange(lap_start, now));
  }

  // Traces the cycles since the last lap; `more` fills the label's further conversions.
  template <class... Args>
  void lap(const Label& label, Args... more) {
    trace(label, cycles(), more...);
  }

  // Traces a line with any values, such as 0 cycles for a step that ran as part of the one before.
  template <class... Args>
  void trace(const Label& label, Args... values) const {
    if (label[form] != nullptr) ZOX_LOG(ZOX_LOG_LOW, label[form], values...);
  }

 private:
  static uint64_t Clock() { return zox::LogEnabled(ZOX_LOG_LOW) ? mosk_get_core_pcycles() : 0; }
};

}  // namespace zod::algo
