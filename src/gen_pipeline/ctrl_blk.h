// A control block stands for one future value: one writer fills a resource of a pool, then any number of readers read
// it. References (ref.h) share the block; when the last is gone, the resource goes back to the pool.
//
//   WRITEABLE --- the writer releases ---> READABLE --- the last reference goes ---> INVALIDATED
//       '-------- the writer fails, or the last reference goes ------------------------^
//
// A request never blocks and never allocates: it succeeds at once, or leaves a callback that is called, once, by the
// thread that makes the resource available.
#pragma once

#include <cstdint>
#include <functional>

#include "gen_pipeline/list_node.h"
#include "gen_pipeline/os.h"

namespace gen_pipeline {

struct ErrorInfo {
  uint32_t origin = 0;  // carried, never interpreted
  uint32_t status = 0;  // 0: no error

  explicit operator bool() const { return status != 0; }
  bool operator==(const ErrorInfo& other) const { return origin == other.origin && status == other.status; }
};

enum class RefType : uint32_t { READ = 0, WRITE = 1 };

// Which kind of request was served, on which block.
struct RefInfo {
  RefType type;
  uint64_t id;
};

// Runs under the block's lock, so it must not call into the same block.
using RequestCallback = std::function<void(RefInfo)>;

namespace impl {

constexpr const char* kRefSource = "ZODDriver/libs/GenPipeline/src/gen_pipeline_ref_base";

class RefCtrlBlk;

// A pool as its blocks see it. They never call it with their lock held.
class PoolRefIntf {
 public:
  // Gives the block a resource, now or later, through its AssignResource.
  virtual void RequestResource(RefCtrlBlk& blk) = 0;
  // The block leaves: it loses its place in the line, or its resource.
  virtual void UnlinkRefCtrlBlk(RefCtrlBlk& blk) = 0;

 protected:
  ~PoolRefIntf() = default;
};

class RefCtrlBlk {
 public:
  enum class ResourceState : uint32_t { WRITEABLE = 0, READABLE = 1, INVALIDATED = 2 };
  enum class AssignState : uint32_t { NONE = 0, REQUESTED = 1, ASSIGNED = 2 };

  struct ResourceRequestCtx {
    RequestCallback callback;
  };
  using RequestNode = CircularListNode<ResourceRequestCtx>;

  // The creator holds one main reference.
  RefCtrlBlk(const char* name, uint64_t id, PoolRefIntf& pool_intf, ResourceState state);
  ~RefCtrlBlk();

  const char* name() const { return name_; }
  uint64_t id() const { return id_; }

  // These return the new count. Either count at 0 unlinks the pool; the main count at 0 leaves the block to be deleted.
  uint32_t AddRefMain();
  uint32_t RemoveRefMain();
  uint32_t AddExternalRef();
  uint32_t RemoveExternalRef();
  void UnlinkPool();

  // For the pool. False: the block has left meanwhile, and takes no resource.
  bool AssignResource(void* resource, void** previous = nullptr);

  // True: the resource can be used now, or never will be. False: `node`, unless it is null, waits.
  bool RequestWriteResource(RequestNode* node);
  bool RequestReadResource(RequestNode* node);
  void RemoveResourceRequest(RequestNode& node);

  // The writer ends with one of these two, once.
  void MakeResourceReadable();
  void Invalidate(ErrorInfo error);

  bool invalidated() const;
  ErrorInfo GetInvalidateErrorInfo() const;
  // Null in any other state.
  void* GetWriteResource() const { return GetResourceIn(ResourceState::WRITEABLE); }
  void* GetReadResource() const { return GetResourceIn(ResourceState::READABLE); }
  // The first error stays; tells whether this is it.
  bool SetErrorInfo(ErrorInfo error);
  ErrorInfo GetErrorInfo() const;

 private:
  void* GetResourceIn(ResourceState state) const;
  bool AssignedOrWait(RefType type, RequestNode* node);

  // With the lock held.
  bool read_request_waiting() const { return !waiting_read_requests_.unlinked(); }
  bool write_request_waiting() const { return !waiting_write_requests_.unlinked(); }
  void AddWaitingWriteRequest(RequestNode* node);
  void AddWaitingReadRequest(RequestNode* node);
  void ProcessWaitingResourceRequests(RefType type);

  os::Name name_;
  const uint64_t id_;

  mutable os::RankedMutex<os::Rank::kCtrlBlk> mutex_;  // guards all below
  PoolRefIntf* pool_intf_;                             // null once unlinked
  uint32_t ref_cnt_ = 1;           // one for all references together, and one while a pool hands a resource over
  uint32_t external_ref_cnt_ = 0;  // the references
  ErrorInfo error_info_;
  ErrorInfo invalidate_error_info_;
  ResourceState resource_state_;
  AssignState assign_state_ = AssignState::NONE;
  void* resource_ = nullptr;
  RequestNode waiting_write_requests_;
  RequestNode waiting_read_requests_;
};

// Drops a main reference, and with the last one the block.
void ReleaseRefMain(RefCtrlBlk* blk);

// One external reference of a block, or of none.
class SharedRefCtrlBlk {
 public:
  SharedRefCtrlBlk() = default;
  // The first handle of a new block.
  explicit SharedRefCtrlBlk(RefCtrlBlk* blk);
  SharedRefCtrlBlk(const SharedRefCtrlBlk& other);
  SharedRefCtrlBlk(SharedRefCtrlBlk&& other) noexcept;
  SharedRefCtrlBlk& operator=(const SharedRefCtrlBlk& other) { return *this = SharedRefCtrlBlk(other); }
  SharedRefCtrlBlk& operator=(SharedRefCtrlBlk&& other) noexcept;
  ~SharedRefCtrlBlk() { Release(); }

  void Release();

  explicit operator bool() const { return blk_ != nullptr; }
  RefCtrlBlk* operator->() const { return blk_; }

 private:
  RefCtrlBlk* blk_ = nullptr;
};

}  // namespace impl
}  // namespace gen_pipeline
