/*
 * Deals out one flat array of buffers to a tree of batches: DriverData holds the batches listed in
 * kDataBatches, and an OpticalFlowMbi splits its share between a primary and a low resolution
 * batch. At each level CreateIndexRangeManager turns a descriptor into one index range per part,
 * and counting, GetBufReqs and Init all rely on these ranges. The same descriptor must therefore
 * be given to all three, in that order, with the buffers allocated before Init. Config comes later
 * and describes the existing buffers anew, within the capacity that Init recorded.
 */
#include "driver/data/data.h"

#include <optional>
#include <tuple>

#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::driver::impl {
namespace {

using BufPropScratchManager = zod::utils::ScratchManager<zod_buf_prop_t>;
using BufDescScratchManager = zod::utils::ScratchManager<const zod_buf_desc_t>;

// Adds up the ranges of all parts. A descriptor whose ranges cannot be built also gives 0, so the
// count alone does not tell a failure from an empty composite.
template <typename Composite>
int CountBufs(const typename Composite::Desc& desc) {
  IndexRangeManager ranges;
  return Composite::CreateIndexRangeManager(desc, ranges) == ZOX_OK ? ranges.total() : 0;
}

// Shares an array among the parts of a composite; none after a logged failure.
template <typename Composite, typename T>
std::optional<zod::utils::ScratchManager<T>> Share(const typename Composite::Desc& desc, zod::utils::Slice<T> all,
                                                   const char* reporter, const char* manager_name) {
  // The ranges are built again from the descriptor on each call and not stored, so the parts find
  // their own buffers only if the descriptor matches the one used for counting.
  IndexRangeManager ranges;
  if (Composite::CreateIndexRangeManager(desc, ranges) != ZOX_OK) {
    ZOX_LOG(ZOX_LOG_ERROR, "%s: Unable to create the IndexRangeManager\n", reporter);
    return std::nullopt;
  }
  // Fails by giving an empty optional, which is logged here and passed on, so callers only have to
  // test the result and return.
  auto manager = zod::utils::ScratchManager<T>::Create(all, ranges);
  if (!manager) ZOX_LOG(ZOX_LOG_ERROR, "%s: Unable to initialize the %s\n", reporter, manager_name);
  return manager;
}

// For the pass in which each part writes the properties of the buffers it wants into its own
// slice.
template <typename Composite>
std::optional<BufPropScratchManager> ShareProps(const typename Composite::Desc& desc, zod_buf_prop_t* props, int num) {
  return Share<Composite, zod_buf_prop_t>(desc, {props, num}, "GetBufReqs", "BufPropScratchManager");
}

// For the pass in which each part receives its allocated buffers, in the same order as their
// properties were written.
template <typename Composite>
std::optional<BufDescScratchManager> ShareBufs(const typename Composite::Desc& desc, const zod_buf_desc_t* bufs,
                                               int num) {
  return Share<Composite, const zod_buf_desc_t>(desc, {bufs, num}, "Init", "BufDescScratchManager");
}

// Unpacks a slice into the pointer and count that the parts take. Every part gets the same `req`.
template <typename Part>
int GetPartBufReqs(const typename Part::Desc& desc, ScratchReq* req, zod::utils::Slice<zod_buf_prop_t> props) {
  return Part::GetBufReqs(desc, req, props.data, props.count);
}

// The counterpart for Init: the arena is common to all parts, while the buffers are the part's own
// slice.
template <typename Part>
int InitPart(Part& part, const typename Part::Desc& desc, ScratchArena* arena,
             zod::utils::Slice<const zod_buf_desc_t> bufs) {
  return part.Init(desc, arena, bufs.data, bufs.count);
}

// ---- The parts of an OpticalFlowMbi ----

constexpr int kPrimaryId = 0;
// Ids tie a part to its range: the id used in CreateIndexRangeManager must be the one passed to
// Get.
constexpr int kLowResId = 1;
// Motion is kept for both directions between a pair of frames, so each resolution holds two grids.
constexpr int kNumDirections = 2;

MbiBatch::Desc PrimaryDesc(const OpticalFlowMbi::Desc& desc) {
  return {desc.mbi_desc, kNumDirections, desc.separate_bufs};
}

// When disabled, the low resolution part becomes a batch of size 0 instead of being left out, so
// every method can treat both parts alike.
MbiBatch::Desc LowResDesc(const OpticalFlowMbi::Desc& desc) {
  return {desc.low_res_mbi_desc, desc.low_res_en ? kNumDirections : 0, desc.separate_bufs};
}

// ---- The parts of DriverData ----

template <typename BatchType>
struct DataBatch {
  using Type = BatchType;
  // Used only in error messages.
  const char* name;
  // Pointers to members let one row serve any DriverData and any descriptor: the row says which
  // field, the caller supplies the object.
  typename BatchType::Desc DriverData::Desc::*desc;
  BatchType DriverData::*batch;
};

// Lets the rows below omit their type. BatchType is deduced from the last argument, since a nested
// name such as BatchType::Desc cannot be deduced from.
template <typename BatchType>
DataBatch(const char*, typename BatchType::Desc DriverData::Desc::*, BatchType DriverData::*) -> DataBatch<BatchType>;

// A batch's id is its place here.
constexpr std::tuple kDataBatches{
    DataBatch{"in_copy_image", &DriverData::Desc::in_copy_image, &DriverData::in_copy_image},
    DataBatch{"in_downshift_image", &DriverData::Desc::in_downshift_image, &DriverData::in_downshift_image},
    DataBatch{"optical_flow_mbi", &DriverData::Desc::optical_flow_mbi, &DriverData::optical_flow_mbi},
    DataBatch{"in_linear_image", &DriverData::Desc::in_linear_image, &DriverData::in_linear_image},
    DataBatch{"mv_interp_out", &DriverData::Desc::mv_interp_out, &DriverData::mv_interp_out},
    DataBatch{"in_upscaled_image", &DriverData::Desc::in_upscaled_image, &DriverData::in_upscaled_image},
    DataBatch{"out_linear_image", &DriverData::Desc::out_linear_image, &DriverData::out_linear_image},
    DataBatch{"McConfig", &DriverData::Desc::mc_config, &DriverData::mc_config},
    DataBatch{"mv_interp_out_equiv_map", &DriverData::Desc::mv_interp_out_equiv_map,
              &DriverData::mv_interp_out_equiv_map},
};

// `name` stays null unless a step failed, so it may be printed only after checking the status.
struct BatchResult {
  int status = ZOX_OK;
  const char* name = nullptr;  // of the batch that failed
};

// Calls `step(id, row)` for the rows of kDataBatches until one fails.
template <size_t id = 0, typename Step>
BatchResult ForEachBatch(Step step) {
  // Past the last row the recursion ends with a default result, which means success.
  if constexpr (id == std::tuple_size_v<decltype(kDataBatches)>) {
    return {};
  } else {
    // The rows differ in type, so the id is a template parameter and `step` is a generic lambda. A
    // plain loop could not index the tuple.
    const auto row = std::get<id>(kDataBatches);
    if (const int status = step(static_cast<int>(id), row)) return {status, row.name};
    return ForEachBatch<id + 1>(step);
  }
}

}  // namespace

// ---- OpticalFlowMbi ----

int OpticalFlowMbi::CreateIndexRangeManager(const Desc& desc, IndexRangeManager& ranges) {
  // Starts from nothing, so a manager that was used before does not keep its old ranges.
  ranges = {};
  if (const int status = ranges.AddRange({kPrimaryId, MbiBatch::GetNumBufsReq(PrimaryDesc(desc))})) return status;
  return ranges.AddRange({kLowResId, MbiBatch::GetNumBufsReq(LowResDesc(desc))});
}

int OpticalFlowMbi::GetNumBufsReq(const Desc& desc) { return CountBufs<OpticalFlowMbi>(desc); }

// Each part writes only into its own slice of `props`, and the primary grids come before the low
// resolution ones.
int OpticalFlowMbi::GetBufReqs(const Desc& desc, ScratchReq* req, zod_buf_prop_t* props, int num_props) {
  const auto shared = ShareProps<OpticalFlowMbi>(desc, props, num_props);
  if (!shared) return ZOX_FAILED;
  if (const int status = GetPartBufReqs<MbiBatch>(PrimaryDesc(desc), req, shared->Get(kPrimaryId))) {
    return ZOX_FAIL(status, "%s: Unable to retrieve primary res mbi buffer requirements\n");
  }
  if (const int status = GetPartBufReqs<MbiBatch>(LowResDesc(desc), req, shared->Get(kLowResId))) {
    return ZOX_FAIL(status, "%s: Unable to retrieve low res mbi buffer requirements\n");
  }
  return ZOX_OK;
}

// Must see the descriptor that the buffers were requested with. The first part that fails ends the
// call.
int OpticalFlowMbi::Init(const Desc& desc, ScratchArena* arena, const zod_buf_desc_t* bufs, int num_bufs) {
  const auto shared = ShareBufs<OpticalFlowMbi>(desc, bufs, num_bufs);
  if (!shared) return ZOX_FAILED;
  if (const int status = InitPart(primary_, PrimaryDesc(desc), arena, shared->Get(kPrimaryId))) {
    return ZOX_FAIL(status, "%s: Unable to initialize the primary res mbi batch\n");
  }
  if (const int status = InitPart(low_res_, LowResDesc(desc), arena, shared->Get(kLowResId))) {
    return ZOX_FAIL(status, "%s: Unable to initialize the low res mbi batch\n");
  }
  // Recorded only after both parts succeeded. `capacity_` then stays fixed as the bound for later
  // Config calls, while `desc_` follows the current use case.
  capacity_ = desc_ = desc;
  return ZOX_OK;
}

int OpticalFlowMbi::Config(const Desc& desc) {
  // Compared with the capacity, not with the current descriptor: low resolution can be switched
  // off and on again if Init had it, but never added later, because no buffers exist for it.
  if (desc.low_res_en && !capacity_.low_res_en) {
    return ZOX_FAIL(ZOX_FAILED,
                    "%s: Low resolution mbi is enabled in the descriptor but was not during initialization\n");
  }
  // Both checks come before `desc_` changes, so a descriptor refused here leaves the object as it
  // was.
  if (const int status = CheckSeparateBufs(desc.separate_bufs, capacity_.separate_bufs)) return status;
  desc_ = desc;
  if (const int status = primary_.Config(PrimaryDesc(desc))) return status;
  return low_res_.Config(LowResDesc(desc));
}

// ---- OpticalFlowMbiBatch ----

int OpticalFlowMbiBatch::CreateIndexRangeManager(const Desc& desc, IndexRangeManager& ranges) {
  // Every element has the same descriptor and so the same number of buffers, with its index as its
  // id. If one element needs 4 buffers, a batch of 2 needs 8.
  ranges = {};
  for (int i = 0; i < desc.batch_size; ++i) {
    if (const int status = ranges.AddRange({i, OpticalFlowMbi::GetNumBufsReq(desc.mbi)})) return status;
  }
  return ZOX_OK;
}

int OpticalFlowMbiBatch::GetNumBufsReq(const Desc& desc) { return CountBufs<OpticalFlowMbiBatch>(desc); }

// All elements share one descriptor, yet each is asked separately because each fills its own
// slice.
int OpticalFlowMbiBatch::GetBufReqs(const Desc& desc, ScratchReq* req, zod_buf_prop_t* props, int num_props) {
  const auto shared = ShareProps<OpticalFlowMbiBatch>(desc, props, num_props);
  if (!shared) return ZOX_FAILED;
  for (int i = 0; i < desc.batch_size; ++i) {
    if (const int status = GetPartBufReqs<OpticalFlowMbi>(desc.mbi, req, shared->Get(i))) {
      return ZOX_FAIL(status, "%s: Unable to retrieve optical flow mbi buffer requirements\n");
    }
  }
  return ZOX_OK;
}

// Builds the elements anew, which destroys those of an earlier Init, so pointers to them must not
// be kept across this call.
int OpticalFlowMbiBatch::Init(const Desc& desc, ScratchArena* arena, const zod_buf_desc_t* bufs, int num_bufs) {
  const auto shared = ShareBufs<OpticalFlowMbiBatch>(desc, bufs, num_bufs);
  if (!shared) return ZOX_FAILED;
  elements_ = std::make_unique<OpticalFlowMbi[]>(desc.batch_size);
  // Sets the bound for Config, which can use fewer elements than this but not more.
  capacity_ = desc.batch_size;
  for (int i = 0; i < desc.batch_size; ++i) {
    if (const int status = InitPart(elements_[i], desc.mbi, arena, shared->Get(i))) {
      return ZOX_FAIL(status, "%s: Unable to initialize optical flow mbi %d from batch\n", i);
    }
  }
  // Raised only when every element is ready.
  num_live_ = desc.batch_size;
  return ZOX_OK;
}

// Allocates nothing: a smaller batch uses the first elements and leaves the others idle until a
// later call needs them.
int OpticalFlowMbiBatch::Config(const Desc& desc) {
  if (const int status = CheckBatchSize(desc.batch_size, capacity_)) return status;
  // The member itself is the loop counter, so after a failure it counts the elements already
  // configured: if element 2 fails, it is 2, for elements 0 and 1.
  for (num_live_ = 0; num_live_ < desc.batch_size; ++num_live_) {
    if (const int status = elements_[num_live_].Config(desc.mbi)) {
      return ZOX_FAIL(status, "%s: Unable to configure optical flow mbi %d from batch\n", num_live_);
    }
  }
  return ZOX_OK;
}

// ---- DriverData ----

int DriverData::CreateIndexRangeManager(const Desc& desc, IndexRangeManager& ranges) {
  ranges = {};
  // `row` is taken by value so that decltype names the row's type itself; a reference type would
  // have no nested Type.
  const auto add_range = [&](int id, auto row) {
    return ranges.AddRange({id, decltype(row)::Type::GetNumBufsReq(desc.*row.desc)});
  };
  return ForEachBatch(add_range).status;
}

int DriverData::GetNumBufsReq(const Desc& desc) { return CountBufs<DriverData>(desc); }

// Visits the batches in table order, the same order in which their ranges were added, and stops at
// the first that fails.
int DriverData::GetBufReqs(const Desc& desc, ScratchReq* req, zod_buf_prop_t* props, int num_props) {
  const auto shared = ShareProps<DriverData>(desc, props, num_props);
  if (!shared) return ZOX_FAILED;
  const auto [status, name] = ForEachBatch([&](int id, auto row) {
    return GetPartBufReqs<typename decltype(row)::Type>(desc.*row.desc, req, shared->Get(id));
  });
  if (status != ZOX_OK) ZOX_ERROR("%s: Unable to retrieve buffer requirements for %s batch\n", name);
  return status;
}

// Batches before a failing one stay initialized, so DriverData is ready for use only when this
// returns ZOX_OK.
int DriverData::Init(const Desc& desc, ScratchArena* arena, const zod_buf_desc_t* bufs, int num_bufs) {
  const auto shared = ShareBufs<DriverData>(desc, bufs, num_bufs);
  if (!shared) return ZOX_FAILED;
  const auto [status, name] = ForEachBatch(
      [&](int id, auto row) { return InitPart(this->*row.batch, desc.*row.desc, arena, shared->Get(id)); });
  if (status != ZOX_OK) ZOX_ERROR("%s: Unable to initialize the %s batch\n", name);
  return status;
}

// Needs no ids, since no buffers are dealt out again. It stops at the first failure, by which time
// the earlier batches already have their new descriptors; only a ZOX_OK means that all of them
// match `desc`.
int DriverData::Config(const Desc& desc) {
  const auto [status, name] = ForEachBatch([&](int, auto row) { return (this->*row.batch).Config(desc.*row.desc); });
  if (status != ZOX_OK) ZOX_ERROR("%s: Unable to configure the %s batch\n", name);
  return status;
}

}  // namespace zod::driver::impl
