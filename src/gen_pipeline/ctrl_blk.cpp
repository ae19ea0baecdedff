#include "gen_pipeline/ctrl_blk.h"

#include <utility>

namespace gen_pipeline::impl {

RefCtrlBlk::RefCtrlBlk(const char* name, uint64_t id, PoolRefIntf& pool_intf, ResourceState state)
    : id_(id), pool_intf_(state == ResourceState::INVALIDATED ? nullptr : &pool_intf), resource_state_(state) {
  os::CopyName(name_, name);
}

RefCtrlBlk::~RefCtrlBlk() {
  GEN_PIPELINE_ASSERT(kRefSource, 48, external_ref_cnt_ == 0);
  GEN_PIPELINE_ASSERT(kRefSource, 49, ref_cnt_ == 0);
}

// ---- Counts ----

uint32_t RefCtrlBlk::AddRefMain() {
  os::Guard guard(mutex_);
  GEN_PIPELINE_ASSERT(kRefSource, 59, ref_cnt_);
  return ++ref_cnt_;
}

uint32_t RefCtrlBlk::RemoveRefMain() {
  os::Guard guard(mutex_);
  GEN_PIPELINE_ASSERT(kRefSource, 73, ref_cnt_);
  const uint32_t count = --ref_cnt_;
  const bool unlink = count == 0 && pool_intf_ != nullptr;
  guard.Unlock();
  if (unlink) UnlinkPool();
  return count;
}

uint32_t RefCtrlBlk::AddExternalRef() {
  os::Guard guard(mutex_);
  return ++external_ref_cnt_;
}

uint32_t RefCtrlBlk::RemoveExternalRef() {
  os::Guard guard(mutex_);
  GEN_PIPELINE_ASSERT(kRefSource, 106, external_ref_cnt_);
  const uint32_t count = --external_ref_cnt_;
  guard.Unlock();
  if (count == 0) UnlinkPool();
  return count;
}

void RefCtrlBlk::UnlinkPool() {
  os::Guard guard(mutex_);
  resource_state_ = ResourceState::INVALIDATED;
  PoolRefIntf* pool_intf = std::exchange(pool_intf_, nullptr);
  guard.Unlock();
  if (pool_intf != nullptr) pool_intf->UnlinkRefCtrlBlk(*this);
}

// ---- Requests ----

bool RefCtrlBlk::AssignResource(void* resource, void** previous) {
  os::Guard guard(mutex_);
  if (previous != nullptr) *previous = resource_;
  if (resource_state_ == ResourceState::INVALIDATED && resource != nullptr) return false;

  resource_ = resource;
  if (std::exchange(assign_state_, AssignState::ASSIGNED) == AssignState::REQUESTED) {
    if (resource_state_ == ResourceState::WRITEABLE) ProcessWaitingResourceRequests(RefType::WRITE);
    if (resource_state_ == ResourceState::READABLE) ProcessWaitingResourceRequests(RefType::READ);
  }
  return true;
}

bool RefCtrlBlk::RequestWriteResource(RequestNode* node) {
  os::Guard guard(mutex_);
  GEN_PIPELINE_ASSERT(kRefSource, 195, external_ref_cnt_);
  GEN_PIPELINE_ASSERT(kRefSource, 198, resource_state_ != ResourceState::READABLE);
  if (resource_state_ == ResourceState::INVALIDATED || assign_state_ == AssignState::ASSIGNED) return true;
  if (assign_state_ == AssignState::REQUESTED) {
    AddWaitingWriteRequest(node);
    return false;
  }

  assign_state_ = AssignState::REQUESTED;
  PoolRefIntf* pool_intf = pool_intf_;
  GEN_PIPELINE_ASSERT(kRefSource, 224, pool_intf);
  guard.Unlock();
  pool_intf->RequestResource(*this);
  return AssignedOrWait(RefType::WRITE, node);
}

bool RefCtrlBlk::RequestReadResource(RequestNode* node) {
  os::Guard guard(mutex_);
  GEN_PIPELINE_ASSERT(kRefSource, 274, external_ref_cnt_);
  if (resource_state_ == ResourceState::INVALIDATED) return true;
  if (resource_state_ == ResourceState::WRITEABLE || assign_state_ == AssignState::REQUESTED) {
    AddWaitingReadRequest(node);
    return false;
  }
  if (assign_state_ == AssignState::ASSIGNED) return true;

  // The writer has released without ever taking a resource.
  assign_state_ = AssignState::REQUESTED;
  PoolRefIntf* pool_intf = pool_intf_;
  GEN_PIPELINE_ASSERT(kRefSource, 303, pool_intf);
  GEN_PIPELINE_ASSERT(kRefSource, 307, resource_state_ == ResourceState::READABLE);
  guard.Unlock();
  pool_intf->RequestResource(*this);
  return AssignedOrWait(RefType::READ, node);
}

// After the pool has been asked: it, or another thread, may have assigned a resource while the lock was free.
bool RefCtrlBlk::AssignedOrWait(RefType type, RequestNode* node) {
  os::Guard guard(mutex_);
  if (assign_state_ == AssignState::ASSIGNED) return true;
  type == RefType::WRITE ? AddWaitingWriteRequest(node) : AddWaitingReadRequest(node);
  return false;
}

void RefCtrlBlk::RemoveResourceRequest(RequestNode& node) {
  os::Guard guard(mutex_);
  node.Unlink();
}

void RefCtrlBlk::AddWaitingWriteRequest(RequestNode* node) {
  if (node != nullptr) waiting_write_requests_.Append(*node);
}

void RefCtrlBlk::AddWaitingReadRequest(RequestNode* node) {
  if (node != nullptr) waiting_read_requests_.Append(*node);
}

// The callbacks must run under the lock. It is what keeps a notified task alive: neither running it nor dropping it can
// end without the lock of every block that still owes it a callback.
void RefCtrlBlk::ProcessWaitingResourceRequests(RefType type) {
  const bool write = type == RefType::WRITE;
  while (write ? write_request_waiting() : read_request_waiting()) {
    const RequestNode* node = (write ? waiting_write_requests_ : waiting_read_requests_).PopFront();
    if (node->data.callback) node->data.callback({type, id_});
  }
}

// ---- The writer's end ----

void RefCtrlBlk::MakeResourceReadable() {
  os::Guard guard(mutex_);
  GEN_PIPELINE_ASSERT(kRefSource, 470, resource_state_ == ResourceState::WRITEABLE);
  PoolRefIntf* pool_intf = pool_intf_;
  GEN_PIPELINE_ASSERT(kRefSource, 464, pool_intf);
  GEN_PIPELINE_ASSERT(kRefSource, 468, external_ref_cnt_);
  resource_state_ = ResourceState::READABLE;

  if (assign_state_ == AssignState::ASSIGNED) {
    ProcessWaitingResourceRequests(RefType::READ);
  } else if (assign_state_ == AssignState::NONE && read_request_waiting()) {
    assign_state_ = AssignState::REQUESTED;
    guard.Unlock();
    pool_intf->RequestResource(*this);
  }
}

void RefCtrlBlk::Invalidate(ErrorInfo error) {
  os::Guard guard(mutex_);
  GEN_PIPELINE_ASSERT(kRefSource, 525, resource_state_ == ResourceState::WRITEABLE);
  invalidate_error_info_ = error;
  if (error) error_info_ = error;
  PoolRefIntf* pool_intf = std::exchange(pool_intf_, nullptr);
  GEN_PIPELINE_ASSERT(kRefSource, 537, pool_intf);
  GEN_PIPELINE_ASSERT(kRefSource, 541, external_ref_cnt_);
  resource_state_ = ResourceState::INVALIDATED;
  ProcessWaitingResourceRequests(RefType::READ);
  guard.Unlock();
  pool_intf->UnlinkRefCtrlBlk(*this);
}

// ---- State ----

bool RefCtrlBlk::invalidated() const {
  os::Guard guard(mutex_);
  return resource_state_ == ResourceState::INVALIDATED;
}

ErrorInfo RefCtrlBlk::GetInvalidateErrorInfo() const {
  os::Guard guard(mutex_);
  return invalidate_error_info_;
}

void* RefCtrlBlk::GetResourceIn(ResourceState state) const {
  os::Guard guard(mutex_);
  return resource_state_ == state ? resource_ : nullptr;
}

bool RefCtrlBlk::SetErrorInfo(ErrorInfo error) {
  os::Guard guard(mutex_);
  if (error_info_) return false;
  error_info_ = error;
  return true;
}

ErrorInfo RefCtrlBlk::GetErrorInfo() const {
  os::Guard guard(mutex_);
  return error_info_;
}

// ---- Handles ----

void ReleaseRefMain(RefCtrlBlk* blk) {
  if (blk->RemoveRefMain() == 0) delete blk;
}

SharedRefCtrlBlk::SharedRefCtrlBlk(RefCtrlBlk* blk) : blk_(blk) {
  if (blk_ == nullptr) return;
  uint32_t ref_cnt = blk_->AddRefMain();
  GEN_PIPELINE_ASSERT(kRefSource, 681, ref_cnt > 1);
  ref_cnt = blk_->AddExternalRef();
  GEN_PIPELINE_ASSERT(kRefSource, 688, ref_cnt == 1);
}

SharedRefCtrlBlk::SharedRefCtrlBlk(const SharedRefCtrlBlk& other) : blk_(other.blk_) {
  if (blk_ != nullptr) blk_->AddExternalRef();
}

SharedRefCtrlBlk::SharedRefCtrlBlk(SharedRefCtrlBlk&& other) noexcept : blk_(std::exchange(other.blk_, nullptr)) {}

SharedRefCtrlBlk& SharedRefCtrlBlk::operator=(SharedRefCtrlBlk&& other) noexcept {
  GEN_PIPELINE_ASSERT(kRefSource, 753, this != &other);
  Release();
  blk_ = std::exchange(other.blk_, nullptr);
  return *this;
}

void SharedRefCtrlBlk::Release() {
  RefCtrlBlk* blk = std::exchange(blk_, nullptr);
  if (blk != nullptr && blk->RemoveExternalRef() == 0) ReleaseRefMain(blk);
}

}  // namespace gen_pipeline::impl
