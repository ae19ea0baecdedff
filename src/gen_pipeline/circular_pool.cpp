#include "gen_pipeline/circular_pool.h"

#include <algorithm>

namespace gen_pipeline::impl {
namespace {

constexpr const char* kSource = "ZODDriver/libs/GenPipeline/src/gen_pipeline_circular_pool_base";

// Up to this many resources and waiting blocks, lending allocates nothing.
constexpr size_t kReserved = 32;

}  // namespace

CircularPoolBase::CircularPoolBase() {
  resource_blks_.reserve(kReserved);
  waiting_ctrl_blks_.reserve(kReserved);
}

int CircularPoolBase::Init(const char* name, const PoolOpts&) {
  if (mutex_.init_status != ZOX_OK) return ZOX_FAIL(ZOX_FAILED, "%s: Failed to initialize mutex\n");
  os::CopyName(name_, name);
  return ZOX_OK;
}

int CircularPoolBase::AddResource(void* resource) {
  if (resource == nullptr) return ZOX_NULL_ARG;
  os::Guard guard(mutex_);
  const ResourceBlk lent = LendToNextWaiting(resource_blks_.emplace_back(ResourceBlk{resource, nullptr}));
  guard.Unlock();
  HandOver(lent);
  return ZOX_OK;
}

void CircularPoolBase::Clear() {
  os::Guard guard(mutex_);
  for (const ResourceBlk& resource_blk : resource_blks_) {
    GEN_PIPELINE_ASSERT(kSource, 139, resource_blk.ctrl_blk == nullptr);
  }
  GEN_PIPELINE_ASSERT(kSource, 142, waiting_ctrl_blks_.size() == 0);
  resource_blks_.clear();
}

std::pair<ReadRefBase, WriteRefBase> CircularPoolBase::CreateRef(const char* name) {
  auto* blk =
      new RefCtrlBlk(name != nullptr ? name : name_, next_ref_id(), ref_intf_, RefCtrlBlk::ResourceState::WRITEABLE);
  SharedRefCtrlBlk handle(blk);
  ReleaseRefMain(blk);
  return {ReadRefBase(handle), WriteRefBase(std::move(handle))};
}

uint64_t CircularPoolBase::next_ref_id() {
  os::Guard guard(mutex_);
  return next_ref_id_++;
}

void CircularPoolBase::RequestResource(RefCtrlBlk& blk) {
  os::Guard guard(mutex_);
  ResourceBlk* free_blk = FindFreeResourceBlk();
  if (free_blk == nullptr) {
    waiting_ctrl_blks_.push_back(&blk);
    return;
  }
  free_blk->ctrl_blk = &blk;
  void* resource = free_blk->resource;
  guard.Unlock();

  const bool assigned = blk.AssignResource(resource);
  if (!assigned) ZOX_ERROR("%s: GenPipeline internal error: Failed to assign resource to control block\n");
  GEN_PIPELINE_ASSERT(kSource, 200, assigned);
}

void CircularPoolBase::UnlinkRefCtrlBlk(RefCtrlBlk& blk) {
  os::Guard guard(mutex_);
  if (RemoveWaitingCtrlBlk(blk)) return;
  ResourceBlk* freed = RemoveAssignedCtrlBlk(blk);
  if (freed == nullptr) return;
  const ResourceBlk lent = LendToNextWaiting(*freed);
  guard.Unlock();

  blk.AssignResource(nullptr);
  HandOver(lent);
}

// Makes the oldest waiting block the owner, and pins it until HandOver. The result is a copy: the array may grow as
// soon as the lock is free.
CircularPoolBase::ResourceBlk CircularPoolBase::LendToNextWaiting(ResourceBlk& resource_blk) {
  resource_blk.ctrl_blk = PopNextWaitingCtrlBlk();
  if (resource_blk.ctrl_blk != nullptr) resource_blk.ctrl_blk->AddRefMain();
  return resource_blk;
}

// A block that has left meanwhile refuses, and has given the resource back by itself.
void CircularPoolBase::HandOver(ResourceBlk lent) {
  if (lent.ctrl_blk == nullptr) return;
  lent.ctrl_blk->AssignResource(lent.resource);
  ReleaseRefMain(lent.ctrl_blk);
}

CircularPoolBase::ResourceBlk* CircularPoolBase::FindResourceBlk(const RefCtrlBlk* owner) {
  for (ResourceBlk& resource_blk : resource_blks_) {
    if (resource_blk.ctrl_blk == owner) return &resource_blk;
  }
  return nullptr;
}

RefCtrlBlk* CircularPoolBase::PopNextWaitingCtrlBlk() {
  if (waiting_ctrl_blks_.empty()) return nullptr;
  RefCtrlBlk* oldest = waiting_ctrl_blks_.front();
  waiting_ctrl_blks_.erase(waiting_ctrl_blks_.begin());
  return oldest;
}

bool CircularPoolBase::RemoveWaitingCtrlBlk(const RefCtrlBlk& blk) {
  const auto found = std::find(waiting_ctrl_blks_.begin(), waiting_ctrl_blks_.end(), &blk);
  if (found == waiting_ctrl_blks_.end()) return false;
  waiting_ctrl_blks_.erase(found);
  return true;
}

CircularPoolBase::ResourceBlk* CircularPoolBase::RemoveAssignedCtrlBlk(const RefCtrlBlk& blk) {
  ResourceBlk* resource_blk = FindResourceBlk(&blk);
  if (resource_blk != nullptr) resource_blk->ctrl_blk = nullptr;
  return resource_blk;
}

}  // namespace gen_pipeline::impl
