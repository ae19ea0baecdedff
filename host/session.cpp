#include "host/session.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>
#include <new>

#include "host/numbers.h"

namespace host {
namespace {

constexpr uint32_t kStrideAlign = 256;
constexpr uint32_t kScanlineAlign = 32;

// The engine tries the vectors on the frames itself and blends only where none fits, so most of the library's
// fallback rules spoil what it had drawn well. kCuts disarms them. The price: a cut between two dark scenes, or
// between wide bars, can be a blend. The comments say what the presets cost.
constexpr struct {
  Fallbacks choice;
  const char* name;
  uint32_t value;
} kFallbackTuning[] = {
    {Fallbacks::kCuts, "FRCTUNE_PRJ_L1_NORM_OFFSET", 64},  // blends at occlusions: 0.5 dB
    // Only a cut reaches 64; the filter of the flicker and motion rules stays below. The advised limit is too low.
    {Fallbacks::kCuts, "FRCTUNE_FBK_NO_FB_THR", 64},          // repeats in fast pans, and judder after them: 3 dB
    {Fallbacks::kCuts, "FRCTUNE_FBK_REL_TO_UNREL_RATIO", 2},  // false cuts in fades and on a first pair
    {Fallbacks::kCuts, "FRCTUNE_FBK_LOW_SAD_THR", 512},       // the same
    {Fallbacks::kCuts, "FRCTUNE_BLACK_BORDER_DETECT_EN", 0},  // credits: 3.6 dB, and real bars gain nothing
    {Fallbacks::kNone, "FRCTUNE_EN_FB", 0},
    {Fallbacks::kNone, "FRCTUNE_BLACK_BORDER_DETECT_EN", 0},
};
// The one rule of kCuts that is a key. Walking people: 2 dB, and repeats in fades.
constexpr HostUsecaseParam kNoLocalFallback = {.key = KOLO_KEY_LOCAL_FB_STRENGTH, .value = 0};

// The buffers of one process call, on loan from a clip for as long as this object lives.
class CallBuffers {
 public:
  // Takes what `req` asks for, as far as the clip gives it.
  CallBuffers(FrameExchange& clip, const HostBufReq& req) : clip_(clip) {
    while (in.num_bufs < req.num_in) {
      const std::optional<HostBufRef> frame = clip.TakeInput();
      if (!frame) break;
      inputs_[in.num_bufs++] = *frame;
    }
    while (out.num_bufs < req.num_out) {
      const std::optional<HostBufRef> frame = clip.TakeOutput();
      if (!frame) break;
      outputs_[out.num_bufs++] = *frame;
    }
  }

  ~CallBuffers() {
    for (int i = 0; i < in.num_bufs; ++i) clip_.ReturnInput(inputs_[i]);
    for (int i = 0; i < out.num_bufs; ++i) clip_.ReturnOutput(outputs_[i], out.results[i]);
  }

  HostFrameGroup in = {.bufs = inputs_};
  HostFrameGroup out = {.bufs = outputs_};

 private:
  FrameExchange& clip_;
  HostBufRef inputs_[kMaxFramesPerCall] = {};
  HostBufRef outputs_[kMaxFramesPerCall] = {};
};

}  // namespace

// Touching fresh memory in small pages would take most of a short conversion's time.
PageBuffer::PageBuffer(uint32_t min_size) : bytes_(nullptr, Unmap{RoundUp(min_size, kKoloScratchAlign)}) {
  constexpr size_t kHugePage = 2 << 20;
  void* mapped = mmap(nullptr, size() + kHugePage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  if (mapped == MAP_FAILED) throw std::bad_alloc();

  const size_t before = -reinterpret_cast<uintptr_t>(mapped) % kHugePage;
  bytes_.reset(static_cast<uint8_t*>(mapped) + before);
  if (before > 0) munmap(mapped, before);
  munmap(data() + size(), kHugePage - before);
  madvise(data(), size(), MADV_HUGEPAGE);  // only advice: it may be refused
}

void PageBuffer::Unmap::operator()(uint8_t* bytes) const { munmap(bytes, size); }

HostPortDesc Nv12Port(uint16_t width, uint16_t height) {
  return {width, height, static_cast<uint16_t>(RoundUp(width, kStrideAlign)),
          static_cast<uint16_t>(RoundUp(height, kScanlineAlign)), KOLO_COLOR_NV12};
}

HostPortDesc BrelPort(uint16_t width, uint16_t height, HostColorFormat format) {
  return {.width = width, .height = height, .color_format = format};
}

uint32_t FrameBytes(const HostPortDesc& port) {
  kolo_buffer_attributes attributes{};
  kolo_get_buffer_attributes(&attributes, port);
  uint32_t bytes = 0;
  for (const uint32_t plane_size : attributes.plane_size) bytes += plane_size;
  return bytes;
}

HostDynCtrls ControlsFor(double in_rate, double out_rate) {
  return {
      .valid = 1,
      .mode = KOLO_MODE_NORMAL,
      .level = KOLO_LEVEL_HIGH,
      .smart_fb_level = 0,  // it saves power by repeating frames wherever little moves
      .input_copy = 1,
      .left_frame_copy = 1,
      .frame_rate_hint = in_rate,
      .use_nom_frame_rate = 1,
      .nom_input_frame_rate = in_rate,
      .nom_output_frame_rate = out_rate,
  };
}

Session::~Session() {
  if (context_ == nullptr) return;
  kolo_svc_close_zod(context_);
  kolo_svc_unset_scratch_bufs_zod(context_);
  kolo_svc_deinit_zod(context_);
}

void Session::AllowScaling() {
  const auto disables_scaling = [](const HostUsecaseParam& param) { return param.key == KOLO_KEY_SCALE_MODE_DISABLE; };
  params.erase(std::remove_if(params.begin(), params.end(), disables_scaling), params.end());
  for (const HostUsecaseKey key : {KOLO_KEY_LATENCY, KOLO_KEY_FORCE_HALF_RES, KOLO_KEY_FORCE_GME_DISABLE}) {
    AddParam(key, 1);
  }
}

uint32_t Session::Start() {
  if (const uint32_t status = kolo_svc_init_zod(&context_, /*secure=*/0)) return status;
  if (const uint32_t status = ChooseFallbacks()) return status;

  const int32_t count = kolo_svc_get_scratch_bufs_req_zod(context_, params.data(), num_params());
  if (count <= 0) return KOLO_FAILED;
  std::vector<uint32_t> sizes(count);
  kolo_svc_get_scratch_bufs_len_zod(context_, params.data(), num_params(), sizes.data(), count);

  for (int32_t i = 0; i < count; ++i) {
    const PageBuffer& memory = scratch_memory_.emplace_back(sizes[i]);
    // Our engines share the host's address space: they ask for a descriptor, but any will do.
    scratch_.push_back({.fd = i, .address = memory.data(), .size = memory.size()});
  }
  return kolo_svc_set_scratch_bufs_zod(context_, params.data(), num_params(), scratch_.data(), count);
}

uint32_t Session::ChooseFallbacks() {
  if (fallbacks == Fallbacks::kCuts) params.insert(params.begin(), kNoLocalFallback);
  for (const auto& row : kFallbackTuning) {
    if (row.choice != fallbacks) continue;
    if (const uint32_t status = Tune(row.name, row.value)) return status;
  }
  return KOLO_OK;
}

uint32_t Session::Tune(const char* name, uint32_t value) {
  uint32_t count = 0;
  kolo_svc_get_num_tuning_params_zod(&count);
  std::vector<ZodTuneDescriptor> descriptors(count);
  if (const uint32_t status = kolo_svc_get_tuning_params_zod(descriptors.data(), count * sizeof descriptors[0])) {
    return status;
  }
  const auto found = std::find_if(descriptors.begin(), descriptors.end(),
                                  [&](const ZodTuneDescriptor& each) { return std::strcmp(each.name, name) == 0; });
  if (found == descriptors.end()) return KOLO_BAD_TUNING_CONTENT;

  std::vector<uint32_t> words = {/*records=*/1, found->id, found->count};
  words.insert(words.end(), found->count, value);
  return kolo_svc_apply_tuning_params_frombuff_zod(context_, words.data(), words.size() * sizeof words[0]);
}

uint32_t Session::Open(const HostPortDesc& in_port, const HostPortDesc& out_port) {
  const uint32_t status = kolo_svc_open_zod(context_, 0, &in_port, &out_port, params.data(), num_params());
  if (status == KOLO_OK) stream_ = Stream::kNone;
  return status;
}

uint32_t Session::Close() { return kolo_svc_close_zod(context_); }

uint32_t Session::Run(FrameExchange& clip) {
  do {
    if (const uint32_t status = Step(clip)) return status;
  } while (stream_running());
  return KOLO_OK;
}

uint32_t Session::Step(FrameExchange& clip) {
  req_ = {};
  if (const uint32_t status = kolo_svc_get_inout_bufs_req_zod(context_, &controls, /*max=*/0, &req_)) return status;

  CallBuffers buffers(clip, req_);
  if (stream_ == Stream::kNone && buffers.in.num_bufs == 0) return KOLO_OK;  // a clip without frames
  if (buffers.out.num_bufs < req_.num_out) {
    stream_ = Stream::kNone;
    return kolo_svc_process_reset_zod(context_);
  }
  // Bringing fewer inputs than required is what tells the library that the clip has ended.
  if (stream_ != Stream::kEnding) stream_ = buffers.in.num_bufs < req_.num_in ? Stream::kEnding : Stream::kRunning;

  const uint32_t status = kolo_svc_process_zod(context_, &controls, nullptr, nullptr, &buffers.in, &buffers.out, &req_);
  if (status == KOLO_OK && stream_ == Stream::kEnding && req_.num_in > 0) stream_ = Stream::kNone;
  return status;
}

}  // namespace host
