/*
 * Fills descriptors for the user DMA engine, hands them over in chains and waits for them to
 * finish. The holder functions are used in order: initialize, submit alone or as a batch, then
 * poll, ask or wait for idle. A batch sent while the engine runs is hooked behind this thread's
 * previous one, so submitting and waiting share the thread-local tail pointer. The two blocking
 * zox copies wrap that whole sequence around a holder on the stack. The DMA_ copy functions work
 * on plain descriptors, without holders.
 */
#include "zox/userdma.h"

#include <algorithm>
#include <new>

#include "mosk.h"
#include "userdma_engine.h"
#include "zox/memory/align.h"
#include "zox/os/cache.h"
#include "zox/os/log.h"

// PlaceDescriptor may move the start forward by up to DMA_DESC_ALIGN - 1 bytes to reach an aligned
// address, and the larger descriptor kind must still fit behind that point.
static_assert(sizeof(zox_userdma_desc_t::storage) == DMA_DESC_ALIGN + sizeof(dma_desc_2d_t));

namespace {

constexpr uint32_t kCacheLine = 64;
constexpr uint32_t kPollPauseCycles = 128;
// Longer runs go in pieces of whole cache lines.
constexpr uint32_t kMaxPiece = zox::AlignDown(DMA_DESC_MAX_LENGTH, kCacheLine);

// What this thread's next batch is linked behind. Forgotten once it is seen done, since its owner may then free it.
thread_local const zox_userdma_desc_t* last_submitted = nullptr;

uintptr_t AddressOf(const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); }

uint32_t PollState() { return userdma_poll() & USERDMA_STATE_MASK; }

// What both kinds of descriptor have.
struct Transfer {
  void* dst;
  const void* src;
  bool order = false;
  bool bypass_dst = false;
  bool bypass_src = false;
};

struct Rectangle {
  uint32_t width;
  uint32_t height;
  uint32_t dst_stride;
  uint32_t src_stride;
  uint32_t dst_width_offset = 0;
  uint32_t src_width_offset = 0;
};

// `caller` is the exported function, for the messages.

int CheckLength(const char* caller, uint32_t length) {
  if (length <= DMA_DESC_MAX_LENGTH) return ZOX_OK;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Length %lu exceeds the descriptor maximum %lu\n", caller, length, DMA_DESC_MAX_LENGTH);
  return ZOX_FAILED;
}

int CheckRectangle(const char* caller, const Rectangle& rect) {
  // One comparison covers all six fields, since they share a limit. With a width of 100 and a
  // stride beyond the maximum, the stride is the value tested and logged.
  const uint32_t largest = std::max(
      {rect.width, rect.height, rect.dst_stride, rect.src_stride, rect.dst_width_offset, rect.src_width_offset});
  if (largest <= DMA_DESC_MAX_EXTENT) return ZOX_OK;
  ZOX_LOG(ZOX_LOG_ERROR, "%s: Size, stride or offset %lu exceeds the descriptor maximum %lu\n", caller, largest,
          DMA_DESC_MAX_EXTENT);
  return ZOX_FAILED;
}

void SetTransfer(dma_desc_t* desc, const Transfer& transfer) {
  set_dma_desc_dst(desc, AddressOf(transfer.dst));
  set_dma_desc_src(desc, AddressOf(transfer.src));
  set_dma_desc_order(desc, transfer.order);
  set_dma_desc_bypassdst(desc, transfer.bypass_dst);
  set_dma_desc_bypasssrc(desc, transfer.bypass_src);
}

// Clearing comes first because the setters only fill in single fields. It also zeroes the link to
// a next descriptor and the done mark, which zox_userdma_desc_batch_submit requires to be zero.
void DescribeRun(dma_desc_t* desc, const Transfer& transfer, uint32_t length) {
  *desc = {};
  SetTransfer(desc, transfer);
  set_dma_desc_desctype(desc, DMA_DESC_TYPE_1D);
  set_dma_desc_length(desc, length);
}

void DescribeRectangle(dma_desc_2d_t* desc, const Transfer& transfer, const Rectangle& rect) {
  *desc = {};
  SetTransfer(desc, transfer);
  set_dma_desc_desctype(desc, DMA_DESC_TYPE_2D);
  set_dma_desc_roiwidth(desc, rect.width);
  set_dma_desc_roiheight(desc, rect.height);
  set_dma_desc_dststride(desc, rect.dst_stride);
  set_dma_desc_srcstride(desc, rect.src_stride);
  set_dma_desc_dstwidthoffset(desc, rect.dst_width_offset);
  set_dma_desc_srcwidthoffset(desc, rect.src_width_offset);
}

// Builds a zeroed descriptor inside the holder's own storage and keeps its address in `desc`. A
// holder must therefore stay where it is from here until the engine is done: a copy would still
// point into the old one. The slot has room for the 2D kind, so 1D runs use it too.
dma_desc_2d_t* PlaceDescriptor(zox_userdma_desc_t* holder) {
  void* place = reinterpret_cast<void*>(zox::AlignUp(AddressOf(holder->storage), DMA_DESC_ALIGN));
  return holder->desc = new (place) dma_desc_2d_t{};
}

// The descriptors of holders are always ordered.
template <typename Params>
Transfer TransferOf(const Params& params) {
  return {params.dst, params.src, /*order=*/true, params.bypass_dst != 0, params.bypass_src != 0};
}

// A bypassing transfer goes to memory past the cache. Dirty source lines would hide newer data
// from it, and dirty destination lines could later be written over its result. The init functions
// for holders set the same bypass bits without a flush, so their callers have to look after the
// cache.
void FlushBypassedSides(const Transfer& transfer, uint32_t dst_bytes, uint32_t src_bytes) {
  // Always rounds to more than was asked: 100 bytes give 128, 128 give 192 and 0 gives 64. The
  // surplus makes the range reach past the last byte even when the start is not on a line
  // boundary.
  const auto whole_lines = [](uint32_t bytes) { return (bytes / kCacheLine + 1) * kCacheLine; };
  if (transfer.bypass_dst) zox::FlushCache(AddressOf(transfer.dst), whole_lines(dst_bytes));
  if (transfer.bypass_src) zox::FlushCache(AddressOf(transfer.src), whole_lines(src_bytes));
}

// Every test of the done mark goes through here, so that the tail pointer is dropped in the same
// step that tells the owner the holder is free.
bool SeenDone(const zox_userdma_desc_t* holder) {
  const bool done = get_dma_desc_dstate(holder->desc) != 0;
  if (done && holder == last_submitted) last_submitted = nullptr;
  return done;
}

// The holder is initialized in the argument list of the call, and its status arrives as
// `init_status`; a failed one is never submitted. On success the engine is idle at return, which
// lets callers keep the holder on the stack.
int SubmitAndWait(const char* caller, int init_status, zox_userdma_desc_t* holder) {
  const auto fail = [caller](int status, const char* format) {
    ZOX_LOG(ZOX_LOG_ERROR, format, caller);
    return status;
  };
  if (init_status != ZOX_OK) return fail(init_status, "%s: Failed to initialize userdma descriptor\n");
  if (const int status = zox_userdma_desc_submit(holder)) {
    return fail(status, "%s: Failed to submit userdma descriptor\n");
  }
  if (const int status = zox_userdma_wait_for_idle()) {
    return fail(status, "%s: Failed to wait for userdma idle state\n");
  }
  return ZOX_OK;
}

}  // namespace

// A rejected call leaves the holder as it was. Initializing a finished holder again is what makes
// it fit for another submit, because the new descriptor has no done mark.
int zox_userdma_desc_init_1d(zox_userdma_desc_t* holder, const zox_userdma_1d_params_t* params) {
  if (holder == nullptr || params == nullptr) return ZOX_NULL_ARG;
  if (const int status = CheckLength(__func__, params->length)) return status;
  DescribeRun(PlaceDescriptor(holder), TransferOf(*params), params->length);
  return ZOX_OK;
}

int zox_userdma_desc_init_2d(zox_userdma_desc_t* holder, const zox_userdma_2d_params_t* params) {
  if (holder == nullptr || params == nullptr) return ZOX_NULL_ARG;
  const Rectangle rect{params->width, params->height, params->dst_stride, params->src_stride};
  // With a width of 100 and a stride of 64, each row would run 36 bytes into the next.
  if (rect.width > rect.src_stride) return ZOX_FAIL(ZOX_FAILED, "%s: Source stride may not be less than width\n");
  if (rect.width > rect.dst_stride) return ZOX_FAIL(ZOX_FAILED, "%s: Destination stride may not be less than width\n");
  if (const int status = CheckRectangle(__func__, rect)) return status;
  DescribeRectangle(PlaceDescriptor(holder), TransferOf(*params), rect);
  return ZOX_OK;
}

// Checks and links the whole batch before the engine sees any of it, so a bad holder in the middle
// starts nothing. The holders must stay in place until the last is seen done or the engine is
// idle, because a later batch may be linked behind that one.
int zox_userdma_desc_batch_submit(zox_userdma_desc_t* holders, int32_t count) {
  if (holders == nullptr) return ZOX_NULL_ARG;
  if (count < 0) return ZOX_FAIL(ZOX_FAILED, "%s: The descriptor batch size cannot be negative\n");
  if (count == 0) return ZOX_OK;
  for (int32_t i = 0; i < count; ++i) {
    if (holders[i].desc == nullptr || get_dma_desc_dstate(holders[i].desc) != 0) {
      return ZOX_FAIL(ZOX_FAILED, "%s: Descriptor %d must be initialized before submitting\n", i);
    }
    // Three holders become 0 to 1 to 2, and the last gets a zero link that ends the chain. The
    // next holder's `desc` is read before it is checked, which is harmless as the following round
    // fails on null before anything starts.
    set_dma_desc_next(holders[i].desc, i + 1 < count ? AddressOf(holders[i + 1].desc) : 0);
  }

  const uint32_t state = PollState();
  if (state == USERDMA_IDLE) {
    userdma_start(holders[0].desc);
  } else if (state != USERDMA_RUNNING) {
    return ZOX_FAIL(ZOX_FAILED, "%s: DMA not idle or running. Submission failed\n");
  } else if (last_submitted == nullptr) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Last descriptor not found for linking. Submission failed\n");
  } else {
    userdma_link(last_submitted->desc, holders[0].desc);
  }
  userdma_poll();
  last_submitted = &holders[count - 1];
  return ZOX_OK;
}

int zox_userdma_desc_submit(zox_userdma_desc_t* holder) { return zox_userdma_desc_batch_submit(holder, 1); }

// Does not block. The return value speaks only of the arguments; the answer is in `done`.
int zox_userdma_desc_is_done(const zox_userdma_desc_t* holder, bool* done) {
  if (holder == nullptr || holder->desc == nullptr || done == nullptr) return ZOX_NULL_ARG;
  *done = SeenDone(holder);
  if (!*done) userdma_poll();
  return ZOX_OK;
}

int zox_userdma_desc_poll(const zox_userdma_desc_t* holder) {
  if (holder == nullptr || holder->desc == nullptr) return ZOX_NULL_ARG;
  while (!SeenDone(holder)) {
    // A numeric comparison, so it relies on the failure states lying above USERDMA_RUNNING.
    // Without this exit the loop would wait forever for a done mark.
    if (PollState() > USERDMA_RUNNING) {
      last_submitted = nullptr;  // the chain will not go on
      return ZOX_FAILED;
    }
    mosk_core_pause(kPollPauseCycles);
  }
  mosk_core_pause(kPollPauseCycles);
  return ZOX_OK;
}

// Waits for the engine as a whole, not for one descriptor. The tail is forgotten whatever the
// outcome, so the next batch from this thread has to start a new chain.
int zox_userdma_wait_for_idle() {
  const uint32_t state = userdma_wait() & USERDMA_STATE_MASK;
  last_submitted = nullptr;
  return state == USERDMA_IDLE ? ZOX_OK : ZOX_FAILED;
}

int zox_userdma_memcpy(void* dst, const void* src, uint32_t size) {
  if (dst == nullptr || src == nullptr) return ZOX_NULL_ARG;
  uint32_t copied = 0;
  // A size of kMaxPiece + 10 goes as kMaxPiece and then 10 bytes, each finished before the next is
  // built. A size of 0 still sends one empty descriptor. After a failure the earlier pieces have
  // already been copied.
  do {
    const zox_userdma_1d_params_t piece{static_cast<const uint8_t*>(src) + copied, static_cast<uint8_t*>(dst) + copied,
                                        std::min(size - copied, kMaxPiece)};
    zox_userdma_desc_t holder;
    if (const int status = SubmitAndWait(__func__, zox_userdma_desc_init_1d(&holder, &piece), &holder)) return status;
    copied += piece.length;
  } while (copied < size);
  return ZOX_OK;
}

int zox_userdma_memcpy_rect(void* dst, uint32_t width, uint32_t height, uint32_t dst_stride, const void* src,
                            uint32_t src_stride) {
  if (dst == nullptr || src == nullptr) return ZOX_NULL_ARG;
  // The parameter struct takes the source before the destination, the reverse of this function's
  // arguments. Nothing is split here: a rectangle beyond the descriptor's maximum is refused.
  const zox_userdma_2d_params_t params{src, dst, width, height, src_stride, dst_stride};
  zox_userdma_desc_t holder;
  return SubmitAndWait(__func__, zox_userdma_desc_init_2d(&holder, &params), &holder);
}

void DMA_Init() {
  // Read, change, write back: the other bits of the register keep their values.
  uint32_t config = userdma_get_dm2();
  set_dma_dm2_cfg_guest_mode_stall(&config, 1);
  set_dma_dm2_cfg_monitor_mode_stall(&config, 1);
  userdma_set_dm2(config);
}

// Returns the engine's raw status word of the last piece, not a ZOX status, so compare it only
// after masking with USERDMA_STATE_MASK. The first piece that does not end idle stops the copy.
// Waiting inside the loop keeps each stack descriptor alive while the engine reads it.
uint32_t DMA_memcopy(void* dst, const void* src, uint32_t length) {
  uint32_t copied = 0;
  uint32_t state = USERDMA_IDLE;
  do {
    const uint32_t piece = std::min(length - copied, kMaxPiece);
    alignas(DMA_DESC_ALIGN) dma_desc_t desc;
    DescribeRun(&desc, {static_cast<uint8_t*>(dst) + copied, static_cast<const uint8_t*>(src) + copied}, piece);
    userdma_start(&desc);
    state = userdma_wait();
    copied += piece;
  } while (copied < length && (state & USERDMA_STATE_MASK) == USERDMA_IDLE);
  return state;
}

// Only prepares `desc`, which the caller owns; nothing moves until the chain is started. The flush
// happens now, so bypassed buffers should not be written through the cache between this call and
// the transfer.
int DMA_memcopy_ex(void* dst, const void* src, uint32_t length, dma_desc_t* desc, uint32_t order, uint32_t bypass_dst,
                   uint32_t bypass_src) {
  if (const int status = CheckLength(__func__, length)) return status;
  const Transfer transfer{dst, src, order != 0, bypass_dst != 0, bypass_src != 0};
  FlushBypassedSides(transfer, length, length);
  DescribeRun(desc, transfer, length);
  return ZOX_OK;
}

int DMA_memcopy_2D_ex(void* dst, const void* src, dma_desc_2d_t* desc, uint32_t roi_width, uint32_t roi_height,
                      uint32_t dst_stride, uint32_t src_stride, uint32_t dst_width_offset, uint32_t src_width_offset,
                      uint32_t order, uint32_t bypass_dst, uint32_t bypass_src) {
  const Rectangle rect{roi_width, roi_height, dst_stride, src_stride, dst_width_offset, src_width_offset};
  if (const int status = CheckRectangle(__func__, rect)) return status;
  const Transfer transfer{dst, src, order != 0, bypass_dst != 0, bypass_src != 0};
  // Each side is flushed from its base address over full strides, gaps between rows included. An
  // offset of 16, a stride of 256 and 4 rows make 1040 bytes, flushed as 1088.
  FlushBypassedSides(transfer, dst_width_offset + dst_stride * roi_height, src_width_offset + src_stride * roi_height);
  DescribeRectangle(desc, transfer, rect);
  return ZOX_OK;
}

int zox_userdma_start(dma_desc_t* head) {
  if (head == nullptr) return ZOX_NULL_ARG;
  if (!zox::IsAligned(AddressOf(head), DMA_DESC_ALIGN)) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Descriptor %p is not aligned to %u bytes\n", head, DMA_DESC_ALIGN);
  }
  userdma_start(head);
  // This chain has no holders, so there is nothing for a later batch to link behind.
  last_submitted = nullptr;
  return ZOX_OK;
}
