// The user-DMA engine: it walks a chain of descriptors in memory and does the copy that each describes.
//
// Every thread has an engine of its own. Most code wants the holders of zox/userdma.h instead.
#pragma once

#include <cstdint>

#include "zox/userdma_desc.h"

uint32_t userdma_get_dm2();
void userdma_set_dm2(uint32_t config);

// The two low bits of what userdma_poll and userdma_wait return. Other values are errors.
constexpr uint32_t USERDMA_STATE_MASK = 3;
constexpr uint32_t USERDMA_IDLE = 0;
constexpr uint32_t USERDMA_RUNNING = 1;

// Starts a chain, after an earlier one has ended. Like a link, it is a release barrier: the engine sees all that
// the thread wrote before.
void userdma_start(dma_desc_t* head);
// Appends a chain behind `tail`, the last descriptor that the engine was given. It runs even if `tail` is done.
void userdma_link(dma_desc_t* tail, dma_desc_t* head);
uint32_t userdma_poll();
// Returns when the engine has no more work.
uint32_t userdma_wait();
