/*
 * Applies tuning records from a buffer to a McConfigTuning store, and describes the parameters
 * that such records may set. Both jobs rest on one compile-time table, in which each row ties an
 * id, a name and a range to the place and type of a field. ApplyTuningRecords reads the buffer
 * word by word through WordReader, finds the row by id and lets StoreValues spread the values over
 * the records of an array in the store. MakeDescriptors turns the same rows into
 * kTuningDescriptors, so the two cannot disagree about ids or counts.
 */
#include "service/tuning_params.h"

#include <array>
#include <cstddef>
#include <cstring>
#include <iterator>
#include <type_traits>

#include "zox/os/log.h"

namespace zod::service {
namespace {

// Where the values of a parameter go: the same field in each record of one of the store's arrays.
struct Destination {
  // A field at byte 100, in an array of 3 records of 40 bytes, has offset 100, stride 40 and count
  // 3, and is written at bytes 100, 140 and 180.
  uint32_t offset;  // of the field of the first record, in the store
  uint32_t stride;  // bytes from record to record
  uint32_t count;   // records
  // The bytes that StoreValues copies for an integer, so at most the 4 of a word. For ZOD_TUNE_Q16
  // it writes a float and does not look at this.
  uint32_t field_bytes;
  ZodTuneKind kind;
};

// Array is the type of a whole array in the store, and Field that of one member of its records.
// All but the offset is read off these types, so a change of the array's length or of a field's
// width reaches the table, the descriptors and the count check without an edit here.
template <typename Array, typename Field>
constexpr Destination DestinationOf(uint32_t offset) {
  // A floating-point field becomes ZOD_TUNE_Q16 whatever its width, but StoreValues writes a float
  // there, so such a field has to be a float and not a double.
  return {offset, sizeof(std::remove_extent_t<Array>), std::extent_v<Array>, sizeof(Field),
          std::is_floating_point_v<Field> ? ZOD_TUNE_Q16 : ZOD_TUNE_INTEGER};
}

// The id, name and limits go into the descriptor as they stand. The destination adds only its kind
// and count; the offset, stride and field width stay out of the descriptor.
struct Parameter {
  uint32_t id;
  const char* name;
  // The limits are whole numbers for both kinds. A word of 3276800, the largest limit in the
  // table, would be stored in a floating-point field as 50.0, and in a 4-byte integer field as it
  // is.
  int32_t min;
  int32_t max;
  Destination destination;
};

// decltype and offsetof look only at types, so no store has to exist. The member access has no
// parentheses of its own, which makes decltype give the field's declared type; with extra
// parentheses it would give a reference, and std::is_floating_point_v would be false for a float
// field.
#define FIELD_IN(array, field)                                                              \
  DestinationOf<decltype(McConfigTuning::array), decltype(McConfigTuning::array[0].field)>( \
      offsetof(McConfigTuning, array[0].field))
// These three differ only in the array they name. Count and stride come from that array, so
// parameters of different groups may need different numbers of values in a record.
#define PRESET(field) FIELD_IN(record, field)
#define SMART(field) FIELD_IN(smart, field)
#define LOCAL(field) FIELD_IN(local, field)

// Hosts keep these ids in their tuning files: add new rows at the end.
// clang-format off
constexpr Parameter kParameters[] = {
    {  0, "FRCTUNE_BLENDWGT_OCCL_THR",                             0,     255, PRESET(blend.BLENDWGT_OCCL_THR)},
    {  1, "FRCTUNE_BLENDWGT_EN_MODULATION",                        0,       1, PRESET(blend.BLENDWGT_EN_MODULATION)},
    {  2, "FRCTUNE_EN_FB",                                         0,       1, PRESET(fallback.EN_FB)},
    {  3, "FRCTUNE_FBK_SAD_THR_UNREL_OFFSET",                      0,   65535, PRESET(fallback.FBK_SAD_THR_UNREL_OFFSET)},
    {  4, "FRCTUNE_FBK_SAD_THR_REL_OFFSET",                        0,   65535, PRESET(fallback.FBK_SAD_THR_REL_OFFSET)},
    {  5, "FRCTUNE_FBK_SELFSAD_THR_REL_SCALE",                     0,      64, PRESET(fallback.FBK_SELFSAD_THR_REL_SCALE)},
    {  6, "FRCTUNE_FBK_SELFSAD_THR_UNREL_SCALE",                   0,      64, PRESET(fallback.FBK_SELFSAD_THR_UNREL_SCALE)},
    {  7, "FRCTUNE_FBK_LFB_THR_MAX",                               0,     255, PRESET(fallback.FBK_LFB_THR_MAX)},
    {  8, "FRCTUNE_FBK_LFB_THR_MIN",                               0,     255, PRESET(fallback.FBK_LFB_THR_MIN)},
    {  9, "FRCTUNE_FBK_REL_THR_MAX",                               0,     255, PRESET(fallback.FBK_REL_THR_MAX)},
    { 10, "FRCTUNE_FBK_REL_THR_MIN",                               0,     255, PRESET(fallback.FBK_REL_THR_MIN)},
    { 11, "FRCTUNE_EN_GFB",                                        0,       1, PRESET(fallback.EN_GFB)},
    { 12, "FRCTUNE_FBK_FULL_FB_MODE",                              0,       1, PRESET(fallback.FBK_FULL_FB_MODE)},
    { 13, "FRCTUNE_FBK_PARTIAL_FB_MODE",                           0,       1, PRESET(fallback.FBK_PARTIAL_FB_MODE)},
    { 14, "FRCTUNE_FBK_IIR_HISTORY_FACTOR",                        0,      16, PRESET(fallback.FBK_IIR_HISTORY_FACTOR)},
    { 15, "FRCTUNE_FBK_HIST_BASED_DIFF_THR",                       0,   65535, PRESET(fallback.FBK_HIST_BASED_DIFF_THR)},
    { 16, "FRCTUNE_FBK_HIGH_SAD_THR",                              0,   65535, PRESET(fallback.FBK_HIGH_SAD_THR)},
    { 17, "FRCTUNE_FBK_LOW_SAD_THR",                               0,   65535, PRESET(fallback.FBK_LOW_SAD_THR)},
    { 18, "FRCTUNE_FBK_UNREL_RATIO_THR",                           0,   65536, PRESET(fallback.FBK_UNREL_RATIO_THR)},
    { 19, "FRCTUNE_FBK_REL_TO_UNREL_RATIO",                        0,     255, PRESET(fallback.FBK_REL_TO_UNREL_RATIO)},
    { 20, "FRCTUNE_FBK_SAD_DIFF",                                  0,   65535, PRESET(fallback.FBK_SAD_DIFF)},
    { 21, "FRCTUNE_FBK_OSR_LAST_BIN_THR",                          0,   10000, PRESET(fallback.FBK_OSR_LAST_BIN_THR)},
    { 22, "FRCTUNE_FBK_COLOCATED_MEAN_DIFF_THR",                   0,      15, PRESET(fallback.FBK_COLOCATED_MEAN_DIFF_THR)},
    { 23, "FRCTUNE_FBK_MAJORITY_DIFF_THR",                         0,      15, PRESET(fallback.FBK_MAJORITY_DIFF_THR)},
    { 24, "FRCTUNE_FBK_TOP4_THR",                                  0,   65536, PRESET(fallback.FBK_TOP4_THR)},
    { 25, "FRCTUNE_FBK_FRAME_RATE_THR",                            0,   65535, PRESET(fallback.FBK_FRAME_RATE_THR)},
    { 26, "FRCTUNE_FBK_FULL_FB_THR",                              32,      64, PRESET(fallback.FBK_FULL_FB_THR)},
    { 27, "FRCTUNE_FBK_NO_FB_THR",                                 0,      32, PRESET(fallback.FBK_NO_FB_THR)},
    { 28, "FRCTUNE_FBK_SMALL_OBJ_FB_EN",                           0,       1, PRESET(fallback.FBK_SMALL_OBJ_FB_EN)},
    { 29, "FRCTUNE_FBK_SML_OBJ_ACCEPT_THR",                        0,   65536, PRESET(fallback.FBK_SML_OBJ_ACCEPT_THR)},
    { 30, "FRCTUNE_FBK_SML_OBJ_ACCEPT_RANGE_THR",                  0,   65535, PRESET(fallback.FBK_SML_OBJ_ACCEPT_RANGE_THR)},
    { 31, "FRCTUNE_REF32_UNREL_FIXED_COST",                        0,   65535, PRESET(ref32.UNREL_FIXED_COST)},
    { 32, "FRCTUNE_REF32_BORDER_FIXED_COST",                       0,   65535, PRESET(ref32.BORDER_FIXED_COST)},
    { 33, "FRCTUNE_REF32_MV_MAG_COST_SCALE",                       0,      63, PRESET(ref32.MV_MAG_COST_SCALE)},
    { 34, "FRCTUNE_REF32_MV_BIAS_COST_SCALE",                      0,      63, PRESET(ref32.MV_BIAS_COST_SCALE)},
    { 35, "FRCTUNE_REF32_BLK_STRIDE",                              0,      63, PRESET(ref32.BLK_STRIDE)},
    { 36, "FRCTUNE_REF32_BLK_SIZE",                                0,      63, PRESET(ref32.BLK_SIZE)},
    { 37, "FRCTUNE_REF32_EN_REF",                                  0,       1, PRESET(ref32.EN_REF)},
    { 38, "FRCTUNE_REF32_EN_COMPUTE_TEMP",                         0,       1, PRESET(ref32.EN_COMPUTE_TEMP)},
    { 39, "FRCTUNE_REF32_MIN_PIX_SAD_THR",                         0,   65535, PRESET(ref32.MIN_PIX_SAD_THR)},
    { 40, "FRCTUNE_REF32_SMJ_SCALE_FACTOR",                        0,   65535, PRESET(ref32.SMJ_SCALE_FACTOR)},
    { 41, "FRCTUNE_REF32_EN_SML_MARK",                             0,       1, PRESET(ref32.EN_SML_MARK)},
    { 42, "FRCTUNE_REF8_UNREL_FIXED_COST",                         0,   65535, PRESET(ref8.UNREL_FIXED_COST)},
    { 43, "FRCTUNE_REF8_BORDER_FIXED_COST",                        0,   65535, PRESET(ref8.BORDER_FIXED_COST)},
    { 44, "FRCTUNE_REF8_MV_MAG_COST_SCALE",                        0,      63, PRESET(ref8.MV_MAG_COST_SCALE)},
    { 45, "FRCTUNE_REF8_MV_BIAS_COST_SCALE",                       0,      63, PRESET(ref8.MV_BIAS_COST_SCALE)},
    { 46, "FRCTUNE_REF8_BLK_STRIDE",                               0,      63, PRESET(ref8.BLK_STRIDE)},
    { 47, "FRCTUNE_REF8_BLK_SIZE",                                 0,      63, PRESET(ref8.BLK_SIZE)},
    { 48, "FRCTUNE_REF8_EN_REF",                                   0,       1, PRESET(ref8.EN_REF)},
    { 49, "FRCTUNE_REF8_EN_COMPUTE_TEMP",                          0,       1, PRESET(ref8.EN_COMPUTE_TEMP)},
    { 50, "FRCTUNE_REF8_MIN_PIX_SAD_THR",                          0,   65535, PRESET(ref8.MIN_PIX_SAD_THR)},
    { 51, "FRCTUNE_REF8_SMJ_SCALE_FACTOR",                         0,   65535, PRESET(ref8.SMJ_SCALE_FACTOR)},
    { 52, "FRCTUNE_REF8_EN_SML_MARK",                              0,       1, PRESET(ref8.EN_SML_MARK)},
    { 53, "FRCTUNE_OCCLU_CONSOLIDATION_THR",                       0,      64, PRESET(occlusion.OCCLU_CONSOLIDATION_THR)},
    { 54, "FRCTUNE_OCCLU_BLK_SIZE",                                0,      63, PRESET(occlusion.OCCLU_BLK_SIZE)},
    { 55, "FRCTUNE_OCCLU_REL_MV_WEIGHT",                           0,       7, PRESET(occlusion.OCCLU_REL_MV_WEIGHT)},
    { 56, "FRCTUNE_OCCLU_UNREL_MV_WEIGHT",                         0,       7, PRESET(occlusion.OCCLU_UNREL_MV_WEIGHT)},
    { 57, "FRCTUNE_OCCLU_MIN_DIV_THR",                             0,      64, PRESET(occlusion.OCCLU_MIN_DIV_THR)},
    { 58, "FRCTUNE_OCCLU_L1_NORM_SHIFT",                           0,       4, PRESET(occlusion.OCCLU_L1_NORM_SHIFT)},
    { 59, "FRCTUNE_OCCLU_L1_NORM_SCALE",                           0,      16, PRESET(occlusion.OCCLU_L1_NORM_SCALE)},
    { 60, "FRCTUNE_OCCLU_MAX_DIV_THR",                             0,     255, PRESET(occlusion.OCCLU_MAX_DIV_THR)},
    { 61, "FRCTUNE_OCCLU_EN_BORDER_OCCL",                          0,       1, PRESET(occlusion.OCCLU_EN_BORDER_OCCL)},
    { 62, "FRCTUNE_PRJ_BLK_SIZE",                                  0,      32, PRESET(projection.PRJ_BLK_SIZE)},
    { 63, "FRCTUNE_PRJ_L1_NORM_SHIFT",                             0,       3, PRESET(projection.PRJ_L1_NORM_SHIFT)},
    { 64, "FRCTUNE_PRJ_L1_NORM_OFFSET",                            0,      64, PRESET(projection.PRJ_L1_NORM_OFFSET)},
    { 65, "FRCTUNE_PRJ_REL_MV_WEIGHT",                             0,       7, PRESET(projection.PRJ_REL_MV_WEIGHT)},
    { 66, "FRCTUNE_PRJ_UNREL_MV_WEIGHT",                           0,       7, PRESET(projection.PRJ_UNREL_MV_WEIGHT)},
    { 67, "FRCTUNE_XCHK8_L1_NORM_SCALE",                           0,      16, PRESET(xchk8.L1_NORM_SCALE)},
    { 68, "FRCTUNE_XCHK8_THR_OFFSET",                              0,      63, PRESET(xchk8.THR_OFFSET)},
    { 69, "FRCTUNE_XCHK8_BLK_SIZE_LOG2",                           1,       5, PRESET(xchk8.BLK_SIZE_LOG2)},
    { 70, "FRCTUNE_XCHK32_L1_NORM_SCALE",                          0,      16, PRESET(xchk32.L1_NORM_SCALE)},
    { 71, "FRCTUNE_XCHK32_THR_OFFSET",                             0,      63, PRESET(xchk32.THR_OFFSET)},
    { 72, "FRCTUNE_XCHK32_BLK_SIZE_LOG2",                          1,       5, PRESET(xchk32.BLK_SIZE_LOG2)},
    { 73, "FRCTUNE_SMART_FB_EN",                                   0,       1, SMART(SMART_FB_EN)},
    { 74, "FRCTUNE_SMART_FB_EN_TRANSITION_FRAME",                  0,       1, SMART(SMART_FB_EN_TRANSITION_FRAME)},
    { 75, "FRCTUNE_SMART_FB_EN_PARTIAL_SMART_FB",                  0,       1, SMART(SMART_FB_EN_PARTIAL_SMART_FB)},
    { 76, "FRCTUNE_SMART_FB_START_INTERP_MV_MAG",                  0, 3276800, SMART(SMART_FB_START_INTERP_MV_MAG)},
    { 77, "FRCTUNE_SMART_FB_FULL_INTERP_MV_MAG",                   0, 3276800, SMART(SMART_FB_FULL_INTERP_MV_MAG)},
    { 78, "FRCTUNE_SMART_FB_START_INTERP_MV_PTG",                  0,   58982, SMART(SMART_FB_START_INTERP_MV_PTG)},
    { 79, "FRCTUNE_SMART_FB_FULL_INTERP_MV_PTG",                   0,   58982, SMART(SMART_FB_FULL_INTERP_MV_PTG)},
    { 80, "FRCTUNE_SMART_FB_SCALED_MV_AVG_THRES",                  0,  524288, SMART(SMART_FB_SCALED_MV_AVG_THRES)},
    { 81, "FRCTUNE_SMART_FB_RELIABLE_CHECK_THRESHOLD",             0,      50, SMART(SMART_FB_RELIABLE_CHECK_THRESHOLD)},
    { 82, "FRCTUNE_SMART_FB_RELIABLE_CHECK_SHIFT_AMOUNT",          0,      50, SMART(SMART_FB_RELIABLE_CHECK_SHIFT_AMOUNT)},
    { 83, "FRCTUNE_SMART_FB_LEFT_BOUNDARY_PTG",                    0,   65536, SMART(SMART_FB_LEFT_BOUNDARY_PTG)},
    { 84, "FRCTUNE_SMART_FB_LEFT_BOUNDARY_MAG",                    0, 3276800, SMART(SMART_FB_LEFT_BOUNDARY_MAG)},
    { 85, "FRCTUNE_SMART_FB_RIGHT_BOUNDARY_PTG",                   0,   65536, SMART(SMART_FB_RIGHT_BOUNDARY_PTG)},
    { 86, "FRCTUNE_SMART_FB_RIGHT_BOUNDARY_MAG",                   0, 3276800, SMART(SMART_FB_RIGHT_BOUNDARY_MAG)},
    { 87, "FRCTUNE_SMART_FB_LOWER_BOUNDARY_PTG",                   0,   65536, SMART(SMART_FB_LOWER_BOUNDARY_PTG)},
    { 88, "FRCTUNE_SMART_FB_LOWER_BOUNDARY_MAG",                   0, 3276800, SMART(SMART_FB_LOWER_BOUNDARY_MAG)},
    { 89, "FRCTUNE_SMART_FB_UPPER_BOUNDARY_PTG",                   0,   65536, SMART(SMART_FB_UPPER_BOUNDARY_PTG)},
    { 90, "FRCTUNE_SMART_FB_UPPER_BOUNDARY_MAG",                   0, 3276800, SMART(SMART_FB_UPPER_BOUNDARY_MAG)},
    { 91, "FRCTUNE_BLACK_BORDER_DETECT_EN",                        0,       1, PRESET(border.BLACK_BORDER_DETECT_EN)},
    { 92, "FRCTUNE_SCENE_FB_EN",                                   0,       1, PRESET(interp.SCENE_FB_EN)},
    { 93, "FRCTUNE_SCENE_FB_FRAME_COUNTER",                        0,     255, PRESET(interp.SCENE_FB_FRAME_COUNTER)},
    { 94, "FRCTUNE_LOCAL_FB_EN_UPDATELFBK",                        0,       1, LOCAL(LOCAL_FB_EN_UPDATELFBK)},
    { 95, "FRCTUNE_LOCAL_FB_FIRST_BIN_MOTION_THR",                 0,   65536, LOCAL(LOCAL_FB_FIRST_BIN_MOTION_THR)},
    { 96, "FRCTUNE_LOCAL_FB_LFB_EDGE_PTG_SMALL_MOTION_GFB_THR",    0,   65536, LOCAL(LOCAL_FB_LFB_EDGE_PTG_SMALL_MOTION_GFB_THR)},
    { 97, "FRCTUNE_LOCAL_FB_LFB_EDGE_PTG_LARGE_MOTION_GFB_THR",    0,   65536, LOCAL(LOCAL_FB_LFB_EDGE_PTG_LARGE_MOTION_GFB_THR)},
    { 98, "FRCTUNE_LOCAL_FB_LFB_FRAME_PTG_SMALL_MOTION_GFB_THR",   0,   65536, LOCAL(LOCAL_FB_LFB_FRAME_PTG_SMALL_MOTION_GFB_THR)},
    { 99, "FRCTUNE_LOCAL_FB_LFB_FRAME_PTG_LARGE_MOTION_GFB_THR",   0,   65536, LOCAL(LOCAL_FB_LFB_FRAME_PTG_LARGE_MOTION_GFB_THR)},
    {100, "FRCTUNE_LOCAL_FB_EDGE_SELF_SAD_THR",                    0,   65535, LOCAL(LOCAL_FB_EDGE_SELF_SAD_THR)},
    {101, "FRCTUNE_LOCAL_FB_SMALL_OBJ_THR",                        0,     255, LOCAL(LOCAL_FB_SMALL_OBJ_THR)},
    {102, "FRCTUNE_LOCAL_FB_UNRELIABLE_FB_THR",                    0,     255, LOCAL(LOCAL_FB_UNRELIABLE_FB_THR)},
    {103, "FRCTUNE_LOCAL_FB_SMALL_OBJ_LARGE_MOTION_FB_THR",        0,     255, LOCAL(LOCAL_FB_SMALL_OBJ_LARGE_MOTION_FB_THR)},
    {104, "FRCTUNE_LOCAL_FB_SMALL_OBJ_SMALL_MOTION_FB_THR",        0,     255, LOCAL(LOCAL_FB_SMALL_OBJ_SMALL_MOTION_FB_THR)},
    {105, "FRCTUNE_LOCAL_FB_SMALL_OBJ_SM_UNRELIABLE_FB_THR",       0,     255, LOCAL(LOCAL_FB_SMALL_OBJ_SM_UNRELIABLE_FB_THR)},
    {106, "FRCTUNE_LOCAL_FB_LARGE_OBJ_LARGE_MOTION_FB_THR",        0,     255, LOCAL(LOCAL_FB_LARGE_OBJ_LARGE_MOTION_FB_THR)},
    {107, "FRCTUNE_LOCAL_FB_LARGE_OBJ_SMALL_MOTION_FB_THR",        0,     255, LOCAL(LOCAL_FB_LARGE_OBJ_SMALL_MOTION_FB_THR)},
    {108, "FRCTUNE_LOCAL_FB_LARGE_OBJ_SM_UNRELIABLE_FB_THR",       0,     255, LOCAL(LOCAL_FB_LARGE_OBJ_SM_UNRELIABLE_FB_THR)},
    {109, "FRCTUNE_LOCAL_FB_COVER_UNCOVER_THR_HIGH",               0,     255, LOCAL(LOCAL_FB_COVER_UNCOVER_THR_HIGH)},
    {110, "FRCTUNE_LOCAL_FB_COVER_UNCOVER_THR_LOW",                0,     255, LOCAL(LOCAL_FB_COVER_UNCOVER_THR_LOW)},
    {111, "FRCTUNE_LOCAL_FB_OCC_THR",                              0,     255, LOCAL(LOCAL_FB_OCC_THR)},
    {112, "FRCTUNE_LOCAL_FB_COVER_UNCOVER_THR_HIGH_2",             0,     255, LOCAL(LOCAL_FB_COVER_UNCOVER_THR_HIGH_2)},
    {113, "FRCTUNE_LOCAL_FB_COVER_UNCOVER_THR_LOW_2",              0,     255, LOCAL(LOCAL_FB_COVER_UNCOVER_THR_LOW_2)},
    {114, "FRCTUNE_LOCAL_FB_OCC_THR_2",                            0,     255, LOCAL(LOCAL_FB_OCC_THR_2)},
    {115, "FRCTUNE_LOCAL_FB_UNRELIABLE_EXTEND_THR_LM",             0,     255, LOCAL(LOCAL_FB_UNRELIABLE_EXTEND_THR_LM)},
    {116, "FRCTUNE_LOCAL_FB_UNRELIABLE_EXTEND_THR_LM_2",           0,     255, LOCAL(LOCAL_FB_UNRELIABLE_EXTEND_THR_LM_2)},
    {117, "FRCTUNE_LOCAL_FB_EXTENSION_THR",                        0,     255, LOCAL(LOCAL_FB_EXTENSION_THR)},
    {118, "FRCTUNE_LOCAL_FB_EXTENSION_THR_LM",                     0,     255, LOCAL(LOCAL_FB_EXTENSION_THR_LM)},
    {119, "FRCTUNE_LOCAL_FB_EXTENSION_THR_2",                      0,     255, LOCAL(LOCAL_FB_EXTENSION_THR_2)},
    {120, "FRCTUNE_LOCAL_FB_EXTENSION_THR_LM_2",                   0,     255, LOCAL(LOCAL_FB_EXTENSION_THR_LM_2)},
};
// clang-format on

#undef LOCAL
#undef SMART
#undef PRESET
#undef FIELD_IN

// ApplyTuningRecords indexes kParameters directly with the id from the buffer. If two rows were
// swapped, a record would set the other parameter's field; this check turns such a slip into a
// compile error.
constexpr bool IdsArePlaces() {
  for (uint32_t i = 0; i < std::size(kParameters); ++i) {
    if (kParameters[i].id != i) return false;
  }
  return true;
}
// The ids run from 0 to 120, so kNumTuningParams has to be 121, and a new row needs it raised.
// ApplyTuningRecords compares ids with kNumTuningParams, and the equal sizes make that comparison
// a bound on the table too.
static_assert(std::size(kParameters) == kNumTuningParams && IdsArePlaces());

// The compiler evaluates this for kTuningDescriptors, and there a write outside an array is an
// error: a name too long for the descriptor's array stops the build instead of overwriting what
// follows.
constexpr TuningDescriptors MakeDescriptors() {
  // Zero-filled, which is what ends each name: the copy below stops before the terminating zero,
  // so a name has to be shorter than its array.
  TuningDescriptors descriptors{};
  for (const Parameter& parameter : kParameters) {
    ZodTuneDescriptor& descriptor = descriptors[parameter.id];
    for (int i = 0; parameter.name[i] != 0; ++i) descriptor.name[i] = parameter.name[i];
    descriptor.id = parameter.id;
    descriptor.kind = parameter.destination.kind;
    descriptor.min = parameter.min;
    descriptor.max = parameter.max;
    descriptor.count = parameter.destination.count;
  }
  return descriptors;
}

// Walks the 32-bit words of a buffer that need not be aligned.
class WordReader {
 public:
  // The size is in bytes and is rounded down to whole words: 11 bytes give 2 words, and the last 3
  // bytes are not read.
  WordReader(const void* buffer, uint32_t size)
      : next_(static_cast<const uint8_t*>(buffer)), words_left_(size / sizeof(uint32_t)) {}

  // Compares in words, with no conversion to bytes, so that a huge count from the buffer cannot
  // wrap round to a small one: 0x40000001 words would come to 4 bytes in 32 bits.
  bool Has(uint32_t words) const { return words <= words_left_; }

  uint32_t Next() {
    uint32_t word;
    // memcpy may read from any address, where a cast pointer would need an aligned one. The bytes
    // are taken in the machine's own order.
    std::memcpy(&word, next_, sizeof word);
    next_ += sizeof word;
    --words_left_;
    return word;
  }

 private:
  const uint8_t* next_;
  uint32_t words_left_;
};

void StoreValues(const Destination& destination, WordReader& words, McConfigTuning& store) {
  constexpr float kQ16One = 65536.0f;
  uint8_t* field = reinterpret_cast<uint8_t*>(&store) + destination.offset;
  for (uint32_t i = 0; i < destination.count; ++i, field += destination.stride) {
    const uint32_t value = words.Next();
    if (destination.kind == ZOD_TUNE_Q16) {
      // A word of 65536 becomes 1.0 and 98304 becomes 1.5. The word is unsigned, so a negative
      // value cannot be given. Above 16777216 the conversion may round, as a float holds 24
      // significant bits.
      const float real = static_cast<float>(value) / kQ16One;
      std::memcpy(field, &real, sizeof real);
    } else {
      // A word of 255 is the bytes FF 00 00 00, and a one-byte field takes just the FF. Copying
      // the whole word would overwrite the three bytes after the field.
      std::memcpy(field, &value, destination.field_bytes);  // little-endian: the low bytes
    }
  }
}

}  // namespace

constexpr TuningDescriptors kTuningDescriptors = MakeDescriptors();

// The buffer holds the number of records, then each record as id, count and count values, all
// 32-bit words. The words 1, 14, 2, 8, 9 are one record that puts 8 and 9 in the two places of
// parameter 14, if its array has two. Values are stored as they are read: a refusal leaves those
// of earlier records in the store, and of two records with the same id the later one wins.
uint32_t ApplyTuningRecords(const char* reporter, const void* buffer, uint32_t size, McConfigTuning& store) {
  constexpr uint32_t kHeaderWords = 2;
  WordReader words(buffer, size);
  // Ends after the declared number of records or when fewer than two words are left, whichever
  // comes first. Both ends give KOLO_OK, and words after the last declared record are ignored.
  for (uint32_t records = words.Next(); records > 0 && words.Has(kHeaderWords); --records) {
    const uint32_t id = words.Next();
    const uint32_t count = words.Next();
    // Comes before the id check: a record whose values run past the buffer ends the walk with
    // KOLO_OK and is not stored, whatever its id.
    if (!words.Has(count)) break;

    ZOX_LOG(ZOX_LOG_LOW, "%s: Processing tunable with ID %u, Len %u.\n", reporter, id, count);
    // The id comes from the buffer and is about to index the table. An unknown one ends the call
    // with an error; it is not skipped.
    if (id >= kNumTuningParams) {
      ZOX_LOG(ZOX_LOG_ERROR, "%s: Tunable ID %u is invalid\n", reporter, id);
      return KOLO_BAD_TUNING_CONTENT;
    }
    const Parameter& parameter = kParameters[id];
    // Having more values than needed is refused too. StoreValues reads destination.count words,
    // and only if count equals that does the Has check above cover them. With unequal numbers the
    // reader would also stop at the wrong word, and the next id would be read from the wrong
    // place.
    if (count != parameter.destination.count) {
      ZOX_LOG(ZOX_LOG_ERROR, "%s: %s contains incorrect body contents\n", reporter, parameter.name);
      return KOLO_BAD_TUNING_CONTENT;
    }
    StoreValues(parameter.destination, words, store);
  }
  return KOLO_OK;
}

}  // namespace zod::service
