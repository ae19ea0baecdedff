// The per-block fields of zod_algo_desc.h, and the records that are made of several.
#include <utility>

#include "algo/core/algo_desc.h"
#include "algo/core/mv_array.h"
#include "zod_algo_desc.h"
#include "zox/memory/align.h"
#include "zox/os/log.h"

namespace {

constexpr uint32_t kFormats = 2;

// What sets the four kinds of field apart: the bytes of one element, looked up by the descriptor's
// format, and whether the arrays are laid out as a pyramid.
struct FieldKind {
  uint32_t element_size[kFormats];
  bool pyramid;
};

constexpr FieldKind kMv = {{sizeof(mv_t_), sizeof(mv16_t_)}, false};
constexpr FieldKind kMvSet = {{sizeof(mv_t_), sizeof(mv16_t_)}, true};
// Info words are 16 bits in either format, so for these kinds the format has to be valid but does
// not change the size.
constexpr FieldKind kInfo = {{sizeof(uint16_t), sizeof(uint16_t)}, false};
constexpr FieldKind kInfoSet = {{sizeof(uint16_t), sizeof(uint16_t)}, true};

// Guards the table index: a format of 2 or more gives 0 instead of reading past the array.
uint32_t ElementSize(const FieldKind& kind, uint32_t format) {
  return format < kFormats ? kind.element_size[format] : 0;
}

// The arrays, and the slack for aligning them.
uint32_t FieldSize(const FieldKind& kind, const zod_algo_mv_desc_t* desc) {
  if (desc == nullptr) return 0;
  const uint32_t arrays = MvArrayGetBufSize(ElementSize(kind, desc->format), desc->width, desc->height, kind.pyramid);
  // The slack lets the caller pass a buffer at any address, since aligning skips at most
  // kMvArrayAlign - 1 bytes. A layout size of 0 stays 0 and does not turn into a buffer of slack
  // alone.
  return arrays == 0 ? 0 : arrays + kMvArrayAlign;
}

// A null buffer is let through only together with size 0; the size check that follows in each
// caller then refuses it if the descriptor needs any bytes.
bool ArgumentMissing(const void* record, const void* desc, const void* buffer, uint32_t size) {
  return record == nullptr || desc == nullptr || (buffer == nullptr && size != 0);
}

// Checks the arguments and the size before touching the field, so those two failures leave it as
// it was. A failure further down leaves it without a descriptor or buffer address, since those are
// filled in only after the arrays have been laid out.
int32_t MvArrayInit(const FieldKind& kind, zod_algo_mv_t* field, const zod_algo_mv_desc_t* desc, void* buffer,
                    uint32_t size) {
  if (ArgumentMissing(field, desc, buffer, size)) return ZOX_NULL_ARG;
  if (FieldSize(kind, desc) > size) return ZOX_FAIL(ZOX_FAILED, "%s: Buffer provided is not large enough");

  // The copy has to come before the reset: if the descriptor lies inside the field, clearing the
  // field would wipe the shape too.
  const zod_algo_mv_desc_t shape = *desc;  // `desc` may be the field's own
  *field = {};
  if (shape.format >= kFormats) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: format not supported", "GetVoidArrSetDesc");
    return ZOX_FAILED;
  }
  const auto address = reinterpret_cast<uintptr_t>(buffer);
  // The arrays begin at the first aligned address, and the bytes skipped to get there are taken
  // off the size handed on. The slack in FieldSize pays for them.
  const uintptr_t start = zox::AlignUp(address, kMvArrayAlign);
  if (MvArrayBufSetup(&field->arrays, ElementSize(kind, shape.format), shape.width, shape.height, kind.pyramid,
                      reinterpret_cast<void*>(start), size - (start - address)) != 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s: MvArrayBufSetup received invalid parameters");
  }
  field->desc = shape;
  // The address and size are kept as the caller gave them; the aligned start is known only to the
  // arrays.
  field->buf_address = address;
  field->buf_size = size;
  return ZOX_OK;
}

// Lays the parts of a record back to back into a buffer that is known to be large enough.
class PartCutter {
 public:
  explicit PartCutter(void* buffer) : next_(static_cast<uint8_t*>(buffer)) {}

  // Cuts exactly FieldSize bytes, which includes the part's own slack, so a part can be aligned
  // wherever the one before it ended.
  bool Field(const FieldKind& kind, zod_algo_mv_t& field, const zod_algo_mv_desc_t& desc) {
    const uint32_t size = FieldSize(kind, &desc);
    return MvArrayInit(kind, &field, &desc, Take(size), size) == ZOX_OK;
  }

  // Goes through the public pair functions, which cut the piece again into forward and backward.
  // For vector kinds only: `pyramid` alone picks the function, so an info kind would be set up as
  // vectors.
  bool Pair(const FieldKind& kind, zod_algo_mv_bidir_t& pair, const zod_algo_mv_desc_t& desc) {
    const uint32_t size = 2 * FieldSize(kind, &desc);
    return (kind.pyramid ? zod_algo_mv_bidir_set_init : zod_algo_mv_bidir_init)(&pair, &desc, Take(size), size) ==
           ZOX_OK;
  }

 private:
  // Hands out the current position and moves past the piece. Nothing here checks the end of the
  // buffer, so the caller must have compared the sum of all parts with the buffer size first.
  uint8_t* Take(uint32_t size) { return std::exchange(next_, next_ + size); }

  uint8_t* next_;
};

// What PairInit needs to serve both pair functions. `field` is a reference, so it must name
// something that outlives the call, such as the constants above.
struct PairKind {
  const FieldKind& field;
  const char* function;
  const char* forward;  // the parts' names in messages
  const char* backward;
};

int32_t PairInit(const PairKind& kind, zod_algo_mv_bidir_t* pair, const zod_algo_mv_desc_t* desc, void* buffer,
                 uint32_t size) {
  if (ArgumentMissing(pair, desc, buffer, size)) return ZOX_NULL_ARG;
  // Both halves share one descriptor, so the pair needs twice the bytes of one field, slack
  // included.
  if (2 * FieldSize(kind.field, desc) > size) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Buffer provided is not large enough", kind.function);
    return ZOX_FAILED;
  }
  // Clears the whole pair, so that a forward half that was already set up does not stay behind
  // next to a failed backward one.
  const auto fail = [&](const char* part) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Failed to initialize %s", kind.function, part);
    *pair = {};
    return ZOX_FAILED;
  };
  PartCutter parts(buffer);
  if (!parts.Field(kind.field, pair->forward, *desc)) return fail(kind.forward);
  // `desc` may be the forward field's own descriptor: MvArrayInit has written the shape back by
  // now, so it still reads correctly.
  if (!parts.Field(kind.field, pair->backward, *desc)) return fail(kind.backward);
  // This is also the address the forward half was given; the backward half was given the one
  // FieldSize bytes further on.
  pair->buf_address = reinterpret_cast<uintptr_t>(buffer);
  return ZOX_OK;
}

}  // namespace

// These four give the least size that passes the size check of the matching init function with the
// same descriptor, and 0 for null.
uint32_t zod_algo_mv_desc_get_size(const zod_algo_mv_desc_t* desc) { return FieldSize(kMv, desc); }
uint32_t zod_algo_mv_set_desc_get_size(const zod_algo_mv_desc_t* desc) { return FieldSize(kMvSet, desc); }
uint32_t zod_algo_mv_info_desc_get_size(const zod_algo_mv_desc_t* desc) { return FieldSize(kInfo, desc); }
uint32_t zod_algo_mv_info_set_desc_get_size(const zod_algo_mv_desc_t* desc) { return FieldSize(kInfoSet, desc); }

int32_t zod_algo_mv_init(zod_algo_mv_t* field, const zod_algo_mv_desc_t* desc, void* buffer, uint32_t size) {
  return MvArrayInit(kMv, field, desc, buffer, size);
}

int32_t zod_algo_mv_set_init(zod_algo_mv_t* field, const zod_algo_mv_desc_t* desc, void* buffer, uint32_t size) {
  return MvArrayInit(kMvSet, field, desc, buffer, size);
}

int32_t zod_algo_mv_info_init(zod_algo_mv_t* field, const zod_algo_mv_desc_t* desc, void* buffer, uint32_t size) {
  return MvArrayInit(kInfo, field, desc, buffer, size);
}

int32_t zod_algo_mv_info_set_init(zod_algo_mv_t* field, const zod_algo_mv_desc_t* desc, void* buffer, uint32_t size) {
  return MvArrayInit(kInfoSet, field, desc, buffer, size);
}

int32_t zod_algo_mv_bidir_init(zod_algo_mv_bidir_t* pair, const zod_algo_mv_desc_t* desc, void* buffer, uint32_t size) {
  // The function name is handed over because the messages are logged inside PairInit, where
  // __func__ would name the helper.
  return PairInit({kMv, __func__, "foward mv", "backward mv"}, pair, desc, buffer, size);
}

int32_t zod_algo_mv_bidir_set_init(zod_algo_mv_bidir_t* pair, const zod_algo_mv_desc_t* desc, void* buffer,
                                   uint32_t size) {
  return PairInit({kMvSet, __func__, "forward mv set", "backward mv set"}, pair, desc, buffer, size);
}

// Has to list the same parts and kinds as the init function below cuts. PartCutter relies on this
// sum, so a part added there but not here would run past the buffer.
uint32_t zod::algo::MvPostProcOutSize(const zod_algo_mv_post_proc_out_desc_t& desc) {
  return 2 * FieldSize(kMvSet, &desc.mv) + FieldSize(kInfoSet, &desc.info) + FieldSize(kInfoSet, &desc.info2);
}

int32_t zod_algo_mv_post_proc_out_init(zod_algo_mv_post_proc_out_t* out, const zod_algo_mv_post_proc_out_desc_t* desc,
                                       void* buffer, uint32_t size) {
  if (ArgumentMissing(out, desc, buffer, size)) return ZOX_NULL_ARG;
  if (zod::algo::MvPostProcOutSize(*desc) > size)
    return ZOX_FAIL(ZOX_FAILED, "%s: Buffer provided is not large enough\n");

  // Built aside, so once the size check has passed the caller's record becomes either complete or
  // all zero, not half filled.
  zod_algo_mv_post_proc_out_t built{};
  PartCutter parts(buffer);
  // The order of the calls is the order of the parts in the buffer: vectors, info, second info.
  // The first failure stops the rest.
  const bool ok = parts.Pair(kMvSet, built.mv, desc->mv) && parts.Field(kInfoSet, built.info, desc->info) &&
                  parts.Field(kInfoSet, built.info2, desc->info2);
  *out = ok ? built : zod_algo_mv_post_proc_out_t{};
  return ok ? ZOX_OK : ZOX_FAILED;
}

// Here the vector pair is laid out without a pyramid while both maps have one; each part's element
// size follows the format of its own descriptor.
uint32_t zod::algo::MvInterpOutSize(const zod_algo_mv_interp_out_desc_t& desc) {
  return 2 * FieldSize(kMv, &desc.mv) + FieldSize(kMvSet, &desc.blend_map) + FieldSize(kMvSet, &desc.fb_map);
}

int32_t zod_algo_mv_interp_out_init(zod_algo_mv_interp_out_t* out, const zod_algo_mv_interp_out_desc_t* desc,
                                    void* buffer, uint32_t size) {
  if (ArgumentMissing(out, desc, buffer, size)) return ZOX_NULL_ARG;
  if (zod::algo::MvInterpOutSize(*desc) > size) return ZOX_FAIL(ZOX_FAILED, "%s: Buffer provided is not large enough");

  zod_algo_mv_interp_out_t built{};
  PartCutter parts(buffer);
  // Parts lie in the order vector pair, blend map, fallback map, and have to match the sum in
  // MvInterpOutSize.
  const bool ok = parts.Pair(kMv, built.mv, desc->mv) && parts.Field(kMvSet, built.blend_map, desc->blend_map) &&
                  parts.Field(kMvSet, built.fb_map, desc->fb_map);
  *out = ok ? built : zod_algo_mv_interp_out_t{};
  return ok ? ZOX_OK : ZOX_FAILED;
}

// The records own nothing.
void zod_algo_mv_destroy(zod_algo_mv_t*) {}
// Destroying a record neither frees the buffer nor clears the record; the caller releases the
// memory.
void zod_algo_mv_set_destroy(zod_algo_mv_t*) {}
void zod_algo_mv_info_destroy(zod_algo_mv_t*) {}
void zod_algo_mv_info_set_destroy(zod_algo_mv_t*) {}
void zod_algo_mv_bidir_destroy(zod_algo_mv_bidir_t*) {}
void zod_algo_mv_bidir_set_destroy(zod_algo_mv_bidir_t*) {}
void zod_algo_mv_post_proc_out_destroy(zod_algo_mv_post_proc_out_t*) {}
void zod_algo_mv_interp_out_destroy(zod_algo_mv_interp_out_t*) {}
