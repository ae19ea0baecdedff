// The user-DMA engine in software. It copies at once, on the calling thread: another thread would only add latency.
#include "userdma_engine.h"

#include <cstring>

#include "platform_test.h"

namespace {

// Runs chains of DMA descriptors by copying memory within the call that starts, links, polls or
// waits. Each thread has its own engine, whose `pending` leads through the chain by the
// descriptors' next fields. A test can hold the chain back for some polls, so that callers see a
// transfer in progress; waiting ends it regardless.
struct Engine {
  dma_desc_t* pending = nullptr;  // the first descriptor that is not done
  uint32_t held_polls = 0;        // polls that must still come before it may run
  uint32_t dm2 = 0;
};

thread_local Engine engine;

void Copy(uintptr_t dst, uintptr_t src, size_t bytes) {
  // memcpy must not be given null pointers, even for 0 bytes.
  if (bytes != 0) std::memcpy(reinterpret_cast<void*>(dst), reinterpret_cast<const void*>(src), bytes);
}

void CopyRectangle(const dma_desc_2d_t* desc) {
  const uintptr_t dst = get_dma_desc_dst(desc) + get_dma_desc_dstwidthoffset(desc);
  const uintptr_t src = get_dma_desc_src(desc) + get_dma_desc_srcwidthoffset(desc);
  for (size_t y = 0; y < get_dma_desc_roiheight(desc); ++y) {
    Copy(dst + y * get_dma_desc_dststride(desc), src + y * get_dma_desc_srcstride(desc), get_dma_desc_roiwidth(desc));
  }
}

void RunPending() {
  while (dma_desc_t* desc = engine.pending) {
    if (get_dma_desc_desctype(desc) == DMA_DESC_TYPE_2D) {
      CopyRectangle(static_cast<const dma_desc_2d_t*>(desc));
    } else {
      Copy(get_dma_desc_dst(desc), get_dma_desc_src(desc), get_dma_desc_length(desc));
    }
    // The next field is read before the descriptor is marked as done, since its owner may reuse it
    // from then on.
    engine.pending = reinterpret_cast<dma_desc_t*>(get_dma_desc_next(desc));
    set_dma_desc_dstate(desc, 1);
  }
}

void RunUnlessHeld() {
  if (engine.held_polls == 0) RunPending();
}

}  // namespace

uint32_t userdma_get_dm2() { return engine.dm2; }

void userdma_set_dm2(uint32_t config) { engine.dm2 = config; }

void userdma_start(dma_desc_t* head) {
  platform_enter(__func__);
  // Finishes an earlier chain even during a hold, as the next line would lose it.
  RunPending();
  engine.pending = head;
  RunUnlessHeld();
}

void userdma_link(dma_desc_t* tail, dma_desc_t* head) {
  platform_enter(__func__);
  set_dma_desc_next(tail, reinterpret_cast<uintptr_t>(head));
  // If something is pending, the new head is reached through `tail`. Otherwise the chain has run
  // out and must be started again from here.
  if (engine.pending == nullptr) engine.pending = head;
  RunUnlessHeld();
}

uint32_t userdma_poll() {
  if (auto forced = platform_enter(__func__)) return *forced;
  // After a hold of 2, the first poll reports running; the second brings the count to 0, copies
  // and reports idle.
  if (engine.held_polls != 0) --engine.held_polls;
  RunUnlessHeld();
  return engine.pending != nullptr ? USERDMA_RUNNING : USERDMA_IDLE;
}

uint32_t userdma_wait() {
  // Copies before a forced result is looked up, so the data arrives even when the call is made to
  // fail.
  RunPending();
  return platform_enter(__func__).value_or(USERDMA_IDLE);
}

// Affects the calling thread's engine alone, and the reset clears that of the thread which calls
// platform_reset().
void platform_hold_userdma(uint32_t polls) {
  engine.held_polls = polls;
  platform_on_reset([] { engine = {}; });
}
