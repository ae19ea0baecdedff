// A fixed set of resources that are lent out again and again, one to each control block. Blocks that find none free
// are served strictly in the order in which they asked; that is what bounds the work in flight, without blocking a
// thread. A pool does not own its resources, and must outlive every reference made from it.
#pragma once

#include <utility>
#include <vector>

#include "gen_pipeline/ref.h"

namespace gen_pipeline {

struct PoolOpts {};

namespace impl {

class CircularPoolBase {
 public:
  CircularPoolBase();
  CircularPoolBase(const CircularPoolBase&) = delete;
  CircularPoolBase& operator=(const CircularPoolBase&) = delete;
  ~CircularPoolBase() { Clear(); }

  int Init(const char* name, const PoolOpts& opts);
  int AddResource(void* resource);
  // Forgets every resource; none may be lent out.
  void Clear();

  // A null name is the pool's. The block asks for its resource with the first request.
  std::pair<ReadRefBase, WriteRefBase> CreateRef(const char* name);
  uint64_t next_ref_id();

 private:
  struct ResourceBlk {
    void* resource;
    RefCtrlBlk* ctrl_blk;  // null: free
  };

  class CircularPoolBaseRefIntf final : public PoolRefIntf {
   public:
    explicit CircularPoolBaseRefIntf(CircularPoolBase* pool) : pool_(pool) {}
    void RequestResource(RefCtrlBlk& blk) override { pool_->RequestResource(blk); }
    void UnlinkRefCtrlBlk(RefCtrlBlk& blk) override { pool_->UnlinkRefCtrlBlk(blk); }

   private:
    CircularPoolBase* pool_;
  };

  void RequestResource(RefCtrlBlk& blk);
  void UnlinkRefCtrlBlk(RefCtrlBlk& blk);
  static void HandOver(ResourceBlk lent);

  // With the lock held.
  ResourceBlk* FindFreeResourceBlk() { return FindResourceBlk(nullptr); }
  ResourceBlk* FindResourceBlk(const RefCtrlBlk* owner);
  RefCtrlBlk* PopNextWaitingCtrlBlk();
  bool RemoveWaitingCtrlBlk(const RefCtrlBlk& blk);
  ResourceBlk* RemoveAssignedCtrlBlk(const RefCtrlBlk& blk);
  ResourceBlk LendToNextWaiting(ResourceBlk& resource_blk);

  os::Name name_ = "";
  CircularPoolBaseRefIntf ref_intf_{this};

  os::RankedMutex<os::Rank::kPool> mutex_;  // guards all below
  uint64_t next_ref_id_ = 0;
  std::vector<ResourceBlk> resource_blks_;
  std::vector<RefCtrlBlk*> waiting_ctrl_blks_;  // oldest first
};

}  // namespace impl

template <typename T>
class CircularPool : public impl::CircularPoolBase {
 public:
  virtual ~CircularPool() = default;

  int AddResource(T* resource) { return CircularPoolBase::AddResource(resource); }

  std::pair<ReadRef<T>, WriteRef<T>> CreateRef(const char* name = nullptr) {
    auto [reader, writer] = CircularPoolBase::CreateRef(name);
    return {ReadRef<T>(std::move(reader)), WriteRef<T>(std::move(writer))};
  }
};

}  // namespace gen_pipeline
