// The formats of the user-DMA engine: its descriptors and its configuration word.
//
// Descriptors lie on 32-byte boundaries, stay in place until they are done, and are read and written through the
// accessors below only. Most code wants the holders of zox/userdma.h instead.
#pragma once

#include <cstdint>

// ---- Descriptors ----

// A one-dimensional copy, and the start of every descriptor.
struct dma_desc_t {
  uintptr_t next;  // 0 ends the chain
  uint32_t control;
  uintptr_t src;
  uintptr_t dst;
};

// A rectangle. Row y of each side starts at its address + y x its stride + its width offset.
struct dma_desc_2d_t : dma_desc_t {
  uint32_t mode;
  uint32_t roi;
  uint32_t strides;
  uint32_t width_offsets;
};

constexpr uint32_t DMA_DESC_ALIGN = 32;
constexpr uint32_t DMA_DESC_TYPE_1D = 0;
constexpr uint32_t DMA_DESC_TYPE_2D = 1;
constexpr uint32_t DMA_DESC_MAX_LENGTH = (1u << 24) - 1;
constexpr uint32_t DMA_DESC_MAX_EXTENT = (1u << 16) - 1;  // of a width, a height, a stride and a width offset

namespace userdma_detail {

constexpr uint32_t GetBits(uint32_t word, int first, int count) { return (word >> first) & ((1u << count) - 1); }

constexpr void SetBits(uint32_t& word, int first, int count, uint32_t value) {
  const uint32_t mask = ((1u << count) - 1) << first;
  word = (word & ~mask) | ((value << first) & mask);
}

}  // namespace userdma_detail

// Each row below makes get_dma_desc_<name>(desc) and set_dma_desc_<name>(desc, value). They check nothing: a setter
// drops the bits that its field cannot hold.
// clang-format off
#define DMA_DESC_ADDRESS(name)                                                        \
  inline uintptr_t get_dma_desc_##name(const dma_desc_t* desc) { return desc->name; } \
  inline void set_dma_desc_##name(dma_desc_t* desc, uintptr_t value) { desc->name = value; }

#define DMA_DESC_FIELD(name, Desc, word, first, count)                                                                \
  inline uint32_t get_dma_desc_##name(const Desc* desc) { return userdma_detail::GetBits(desc->word, first, count); } \
  inline void set_dma_desc_##name(Desc* desc, uint32_t value) {                                                       \
    userdma_detail::SetBits(desc->word, first, count, value);                                                         \
  }

DMA_DESC_ADDRESS(next)
DMA_DESC_ADDRESS(src)
DMA_DESC_ADDRESS(dst)

//             name            descriptor     word  first bit, bits
DMA_DESC_FIELD(dstate,         dma_desc_t,    control,       31,  1)  // set by the engine when it is done
DMA_DESC_FIELD(order,          dma_desc_t,    control,       30,  1)
DMA_DESC_FIELD(bypasssrc,      dma_desc_t,    control,       29,  1)  // read around the cache
DMA_DESC_FIELD(bypassdst,      dma_desc_t,    control,       28,  1)  // write around the cache
DMA_DESC_FIELD(srccomp,        dma_desc_t,    control,       27,  1)
DMA_DESC_FIELD(dstcomp,        dma_desc_t,    control,       26,  1)
DMA_DESC_FIELD(desctype,       dma_desc_t,    control,       24,  2)
DMA_DESC_FIELD(length,         dma_desc_t,    control,        0, 24)  // bytes; 0 for a rectangle
DMA_DESC_FIELD(padding,        dma_desc_2d_t, mode,          28,  4)
DMA_DESC_FIELD(roiwidth,       dma_desc_2d_t, roi,            0, 16)  // bytes
DMA_DESC_FIELD(roiheight,      dma_desc_2d_t, roi,           16, 16)
DMA_DESC_FIELD(srcstride,      dma_desc_2d_t, strides,        0, 16)
DMA_DESC_FIELD(dststride,      dma_desc_2d_t, strides,       16, 16)
DMA_DESC_FIELD(srcwidthoffset, dma_desc_2d_t, width_offsets,  0, 16)
DMA_DESC_FIELD(dstwidthoffset, dma_desc_2d_t, width_offsets, 16, 16)

#undef DMA_DESC_ADDRESS
#undef DMA_DESC_FIELD
// clang-format on

// This platform has no descriptor trace.
inline void dump_dma_desc(const dma_desc_t*) {}

// ---- The configuration word DM2; kept, but without effect on this platform ----

// Each row below makes get_dma_dm2_cfg_<name>(config) and set_dma_dm2_cfg_<name>(&config, value).
// clang-format off
#define DMA_DM2_FIELD(name, first, count)                                                                           \
  inline uint32_t get_dma_dm2_cfg_##name(uint32_t config) { return userdma_detail::GetBits(config, first, count); } \
  inline void set_dma_dm2_cfg_##name(uint32_t* config, uint32_t value) {                                            \
    userdma_detail::SetBits(*config, first, count, value);                                                          \
  }

//            name                     first bit, bits
DMA_DM2_FIELD(guest_mode_stall,                0, 1)
DMA_DM2_FIELD(monitor_mode_stall,              1, 1)
DMA_DM2_FIELD(exception_stall,                 3, 1)
DMA_DM2_FIELD(debug_stall,                     4, 1)
DMA_DM2_FIELD(dlbc_enable,                     7, 1)
DMA_DM2_FIELD(ooo_write_ctrl,                  8, 1)
DMA_DM2_FIELD(error_exception_ctrl,            9, 1)
DMA_DM2_FIELD(outstanding_transactions_read,  16, 8)
DMA_DM2_FIELD(outstanding_transactions_write, 24, 8)

#undef DMA_DM2_FIELD
// clang-format on
