#include "algo/motion/mbi_load.h"

#include <algorithm>
#include <cassert>

#include "algo/core/views.h"
#include "algo/kernels/column_loop.h"
#include "mc/block_median.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace {

using Records = mc::Plane<const uint32_t>;

constexpr int kRecordBytes = sizeof(uint32_t);
constexpr int16_t kMaxComponent = 127;

// ---- One record for each block, row by row ----

Records Drusk3Records(const uint32_t* records, const zod_mbi_desc_t& desc, const MvArrDesc_s& level, bool aligned) {
  return {records, aligned ? zox::AlignUp<ptrdiff_t>(level.cols, 32) : ptrdiff_t{desc.width}, level.rows, level.cols};
}

Records GpuRecords(const uint32_t* records, const zod_mbi_desc_t& desc, const MvArrDesc_s& level, bool aligned) {
  if (!aligned) return {records, ptrdiff_t{desc.width}, level.rows, level.cols};
  const ptrdiff_t stride = zox::AlignUp<ptrdiff_t>(level.cols, 64);
  return {records + desc.height % 2 * stride, stride, level.rows, level.cols};
}

SEBU_INLINE int8_t Drusk3Component(uint16_t half) {
  const int16_t sixteenths = static_cast<int16_t>(half << 4) >> 4;
  const int16_t pixels = static_cast<int16_t>(sixteenths + 8) >> 4;
  return static_cast<int8_t>(std::clamp<int16_t>(pixels, -kMaxComponent, kMaxComponent));
}

SEBU_INLINE int8_t GpuComponent(uint16_t half) {
  const int16_t pixels = std::min<int16_t>(static_cast<uint16_t>((half & 0x7FFF) + 16) >> 5, kMaxComponent);
  return static_cast<int8_t>(half & 0x8000 ? -pixels : pixels);
}

// Half i of a row of records is component i of a row of vectors.
template <int8_t (*Component)(uint16_t)>
SEBU_CLONES void LoadRows(Records records, const MvArrDesc_s& level) {
  for (int row = 0; row < records.rows; ++row) {
    const auto* halves = reinterpret_cast<const uint16_t*>(records.Row(row));
    auto* components = reinterpret_cast<int8_t*>(level.row<mv_t_>(row));
    zod::algo::ForEachColumn(0, 2 * records.cols,
                             [=](ptrdiff_t i) SEBU_LAMBDA { components[i] = Component(halves[i]); });
  }
}

// ---- Generation 2 ----

class Drusk2Records {
 public:
  Drusk2Records(const uint32_t* records, const zod_mbi_desc_t& desc)
      : records_(records), cols_(zox::AlignUp<ptrdiff_t>(desc.width, 2)) {}

  // The buffer has whole 32x32 blocks downwards, but only whole 16x16 blocks across.
  bool HasColumn(int col) const { return col < cols_; }

  mv_t_ At(int row, int col) const {
    const uint32_t record = records_[row / 2 * 2 * cols_ + 2 * col + row % 2];
    return {static_cast<int8_t>(record), static_cast<int8_t>(static_cast<int16_t>(record) >> 9)};
  }

 private:
  const uint32_t* records_;
  ptrdiff_t cols_;
};

void LoadDrusk2(Drusk2Records records, MvArrDesc_s level) {
  for (int row = 0; row < level.rows; ++row) {
    for (int col = 0; col < level.cols; ++col) level.at<mv_t_>(row, col) = records.At(row, col);
  }
}

// Each vector of `level` covers size x size records.
void LoadDrusk2Medians(const Drusk2Records& records, int size, const MvArrDesc_s& level) {
  for (int row = 0; row < level.rows; ++row) {
    for (int col = 0; col < level.cols; ++col) {
      int16_t x[kMedianLimit], y[kMedianLimit];
      for (int i = 0; i < size * size; ++i) {
        const int fine_col = col * size + i % size;
        const mv_t_ vector = records.HasColumn(fine_col) ? records.At(row * size + i / size, fine_col) : mv_t_{};
        x[i] = vector.x;
        y[i] = vector.y;
      }
      level.at<mv_t_>(row, col) = {static_cast<int8_t>(find_median(x, size * size)),
                                   static_cast<int8_t>(find_median(y, size * size))};
    }
  }
}

// ---- For the traces ----

int LowBits(const void* address) { return static_cast<int>(reinterpret_cast<uintptr_t>(address)); }
int RowBytes(Records records) { return static_cast<int>(records.stride) * kRecordBytes; }
int RowVectors(Records records) { return zox::DivUp(RowBytes(records), sebu::kVectorBytes); }
int Drusk2RecordCount(const MvArrSetDesc_s& set) { return 16 * set.level[2].rows * set.level[2].cols; }

}  // namespace

void load_mvecs_binary_DRUSK3(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out, int,
                              int aligned) {
  const MvArrDesc_s& level = out->level[0];
  ZOX_LOG(ZOX_LOG_LOW, "KOLO_SVC: load_mvecs_binary() %d", LowBits(level.data));
  ZOX_LOG(ZOX_LOG_LOW, "size of rec %d bytes, num of recs %d\n", kRecordBytes, level.rows * level.cols);
  LoadRows<Drusk3Component>(Drusk3Records(records, *desc, level, aligned), level);
}

void SEBU_load_mvecs_binary_DRUSK3(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out,
                                   int aligned, int) {
  const Records rows = Drusk3Records(records, *desc, out->level[0], aligned);
  ZOX_TRACE("%s mbi_vec=%d mbi_byte_width %d mv_byte_wid %d\n", RowVectors(rows), RowBytes(rows), 2 * rows.cols);
  LoadRows<Drusk3Component>(rows, out->level[0]);
}

void load_mvecs_binary_GPU1(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out, int,
                            int aligned) {
  const MvArrDesc_s& level = out->level[0];
  ZOX_LOG(ZOX_LOG_LOW, "KOLO_SVC: load_mvecs_binary_GPU() %08x", LowBits(level.data));
  ZOX_LOG(ZOX_LOG_LOW, "size of rec %d bytes, num of recs %d\n", kRecordBytes, level.rows * level.cols);
  LoadRows<GpuComponent>(GpuRecords(records, *desc, level, aligned), level);
}

void SEBU_load_mvecs_binary_GPU1(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out, int aligned,
                                 int) {
  const Records rows = GpuRecords(records, *desc, out->level[0], aligned);
  ZOX_TRACE("%s mbi_vec=%d mbi_byte_width %d mv_byte_wid %d mbi_ht %d\n", RowVectors(rows), RowBytes(rows),
            2 * rows.cols, rows.rows & ~1);
  LoadRows<GpuComponent>(rows, out->level[0]);
}

void load_mvecs_binary_DRUSK2(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out, int medians,
                              int) {
  ZOX_LOG(ZOX_LOG_LOW, "KOLO_SVC: load_mvecs_binary() %d,%d,%d ", LowBits(out->level[0].data),
          LowBits(out->level[1].data), LowBits(out->level[2].data));
  ZOX_LOG(ZOX_LOG_LOW, "size of rec %d, num of recs %d\n", kRecordBytes, Drusk2RecordCount(*out));
  const Drusk2Records groups(records, *desc);
  LoadDrusk2(groups, out->level[0]);
  if (medians == 0) return;
  LoadDrusk2Medians(groups, 2, out->level[1]);
  LoadDrusk2Medians(groups, 4, out->level[2]);
}

void SEBU_load_mvecs_binary_DRUSK2(const uint32_t* records, const zod_mbi_desc_t* desc, MvArrSetDesc_s* out, int, int) {
  ZOX_TRACE("%s LCU_size=%d, LCU_no=%d\n", kRecordBytes, Drusk2RecordCount(*out));
  LoadDrusk2(Drusk2Records(records, *desc), out->level[0]);
}

int16_t find_median(int16_t* values, int n) {
  assert(n <= kMedianLimit);
  if (n <= 0) return 0;
  int16_t* median = values + (n - 1) / 2;
  std::nth_element(values, median, values + n);
  return *median;
}

int CalculateBlockMedianx2x4(const MvArrDesc_s* src, MvArrDesc_s* dst) {
  mc::BlockMedian(zod::algo::MvView(*src), zod::algo::MvView(*dst));
  return 0;
}
