// The BREL DMA library: transfers of whole frames between linear and compressed layouts (brel_layout.h).
//
// A session is opened, used for any number of transfers and votes, and closed. Transfers are complete when the
// call returns. Version 2 of the interface knows 8-bit frames only and takes the first part of version 3's record.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>

#include "brel_layout.h"

// Results of the calls below.
inline constexpr int kDmaOk = 0;
inline constexpr int kDmaRefused = 1;        // a handle that is not open, or a record that makes no sense
inline constexpr int kDmaWrongMetadata = 2;  // the compressed frame was never written in this format

// The library's format codes: 1 8-bit, 4 P010, 7 TP10; one more for luma only.
constexpr uint16_t DmaFormatCode(brel::Format format) {
  return static_cast<uint16_t>(3 * static_cast<int>(format.coding) + (format.has_chroma ? 1 : 2));
}

// A native pointer at a place that is not aligned for one.
class DmaAddress {
 public:
  void Set(const void* pointer) { std::memcpy(bytes_, &pointer, sizeof pointer); }
  uint8_t* Get() const {
    uint8_t* pointer;
    std::memcpy(&pointer, bytes_, sizeof pointer);
    return pointer;
  }

 private:
  uint8_t bytes_[8];
};

// Start from `{}`. A record that only describes a use case has no addresses, stride or extra rows.
struct DmaFrameRecord {
  DmaAddress src;
  uint16_t image_width;  // where the transfer stops inside the last tiles; 0: at `width` and `height`
  uint16_t image_height;
  uint8_t reserved0[20];
  uint16_t src_count = 1;
  uint8_t reserved1[2];
  DmaAddress dst;
  uint8_t reserved2[24];
  uint16_t dst_count = 1;
  uint16_t height;  // whole tiles
  uint16_t width;
  uint16_t stride;  // of the linear frame, in pixels
  uint16_t format_code;
  uint16_t frame_count = 1;
  uint8_t reserved3[10];
  uint16_t extra_rows;  // linear chroma starts at stride x (height + extra_rows)
};

struct DmaFrameProps {
  DmaFrameRecord frame;
  uint16_t cross_depth;        // 1: the linear frame has 8 bits, the top ones of the compressed frame's 10
  uint16_t linear_stride;      // as frame.stride
  uint16_t linear_extra_rows;  // as frame.extra_rows
  uint8_t pad;                 // 1 for nDmaApp3_memcpy
  uint8_t reserved0;
  uint16_t pad_rows;
  uint8_t reserved1[2];
};

static_assert(offsetof(DmaFrameRecord, src_count) == 32 && offsetof(DmaFrameRecord, dst) == 36);
static_assert(offsetof(DmaFrameRecord, dst_count) == 68 && offsetof(DmaFrameRecord, extra_rows) == 90);
static_assert(sizeof(DmaFrameRecord) == 92);
static_assert(offsetof(DmaFrameProps, pad_rows) == 100 && sizeof(DmaFrameProps) == 104);

// Bytes of scratch, aligned to 4096, that a user of version 3 must hold.
uint32_t u32DmaApp3_GetConfigBuffSize();
// Locked L2 bytes that a use case needs.
int nDmaApp3_RequiredLockedL2(const DmaFrameProps* props);
// Null for an unknown format code or a size of zero.
void* vpDmaApp3_open(const DmaFrameProps* first, const DmaFrameProps* second, uint32_t, uint32_t);
int nDmaApp3_close(void* handle);
int nDmaApp3_encode(void* handle, const DmaFrameProps* props);
int nDmaApp3_decode(void* handle, const DmaFrameProps* props);
// Adds `pad_rows` rows to a compressed frame in place, by repeating the last.
int nDmaApp3_memcpy(void* handle, const DmaFrameProps* props);
int nDmaApp3_voteforClkBW(void* handle, uint32_t clock, uint32_t bandwidth);

void* vpDmaApp2_open(const DmaFrameRecord* first, const DmaFrameRecord* second);
int nDmaApp2_close(void* handle);
int nDmaApp2_encode(void* handle, const DmaFrameRecord* record);
int nDmaApp2_decode(void* handle, const DmaFrameRecord* record);
