/*
 * Ties a reference to its share of a control block and to the one request that may wait there.
 * TryAssignResource asks the block, and once served keeps the resource, or for a reader the error,
 * so later calls need not ask again. A writer also tells the block how it ended, which is what the
 * readers wait for.
 */
#include "gen_pipeline/ref_base.h"

namespace gen_pipeline::impl {

RefCore::RefCore(SharedRefCtrlBlk ctrl_blk) : ctrl_blk_(std::move(ctrl_blk)) {
  if (!ctrl_blk_) return;
  // Copied, so that both can still be read after the block has been released.
  os::CopyName(name_, ctrl_blk_->name());
  id_ = ctrl_blk_->id();
}

RefCore& RefCore::operator=(const RefCore& other) {
  if (this == &other) return *this;
  Release();
  CopyCommon(other);
  return *this;
}

RefCore& RefCore::operator=(RefCore&& other) noexcept {
  // Moving onto itself would release the very block that is to be moved.
  GEN_PIPELINE_ASSERT(kRefSource, 753, this != &other);
  Release();
  MoveCommon(other);
  return *this;
}

void RefCore::CopyCommon(const RefCore& other) {
  ctrl_blk_ = other.ctrl_blk_;
  os::CopyName(name_, other.name_);
  id_ = other.id_;
  first_request_ = true;
}

void RefCore::MoveCommon(RefCore& other) {
  // Must come before the block is moved away: without it `other` could no longer take its node out
  // of the block's list.
  other.RemoveResourceRequest();
  ctrl_blk_ = std::move(other.ctrl_blk_);
  os::CopyName(name_, other.name_);
  os::CopyName(other.name_, "Null");
  id_ = std::exchange(other.id_, kNullId);
  first_request_ = true;
}

bool RefCore::RequestResource(RefType type, RequestCallback&& callback) {
  if (!ctrl_blk_) return true;
  RefCtrlBlk::RequestNode* node = nullptr;
  // Later calls pass no node: the first may still be waiting in the list, where it must be neither
  // linked twice nor given another callback.
  if (std::exchange(first_request_, false)) {
    request_.data.callback = std::move(callback);
    node = &request_;
  }
  return type == RefType::READ ? ctrl_blk_->RequestReadResource(node) : ctrl_blk_->RequestWriteResource(node);
}

void RefCore::RemoveResourceRequest() {
  if (ctrl_blk_) ctrl_blk_->RemoveResourceRequest(request_);
}

void RefCore::Release() {
  // The node is part of this object, so it leaves the list while the block is still held.
  RemoveResourceRequest();
  ctrl_blk_.Release();
}

RefBase::RefBase(SharedRefCtrlBlk ctrl_blk) : RefCore(std::move(ctrl_blk)), error_info_{}, assigned_(false) {}

RefBase& RefBase::operator=(RefBase&& other) noexcept {
  RefCore::operator=(std::move(other));
  // The base has moved only its own part, so these fields of `other` are still intact. They are
  // left as in a null reference, which counts as settled.
  error_info_ = std::exchange(other.error_info_, kNullRefError);
  resource_ = std::exchange(other.resource_, nullptr);
  assigned_ = std::exchange(other.assigned_, true);
  return *this;
}

void RefBase::SetResource(void* resource) {
  resource_ = resource;
  assigned_ = true;
}

void RefBase::Release() {
  RefCore::Release();
  SetResource(nullptr);
}

// ---- The writer ----

WriteRefBase& WriteRefBase::operator=(WriteRefBase&& other) noexcept {
  Release();  // or the readers of the old block would wait for ever
  RefBase::operator=(std::move(other));
  return *this;
}

WriteRefBase& WriteRefBase::operator=(NullRef) {
  Invalidate(kNullRefError);
  return *this;
}

bool WriteRefBase::TryAssignResource(RequestCallback&& callback) {
  // Covers two cases: true if settled earlier, false if the request must still wait.
  if (assigned_ || !RequestResource(RefType::WRITE, std::move(callback))) return assigned_;
  const SharedRefCtrlBlk& ctrl_blk = ctrl_blk_;
  if (ctrl_blk) GEN_PIPELINE_ASSERT(kRefSource, 962, !ctrl_blk->invalidated());
  SetResource(ctrl_blk ? ctrl_blk->GetWriteResource() : nullptr);
  return true;
}

void WriteRefBase::Release() {
  if (ctrl_blk_) ctrl_blk_->MakeResourceReadable();
  RefBase::Release();
}

void WriteRefBase::Invalidate(ErrorInfo error) {
  if (ctrl_blk_) ctrl_blk_->Invalidate(error);
  // Calls the base's Release, since the writer's own would make the resource readable.
  error_info_ = error;
  RefBase::Release();
}

// ---- The readers ----

ReadRefBase& ReadRefBase::operator=(NullRef) {
  Invalidate(kNullRefError);
  return *this;
}

bool ReadRefBase::TryAssignResource(RequestCallback&& callback) {
  if (assigned_ || !RequestResource(RefType::READ, std::move(callback))) return assigned_;
  if (ctrl_blk_ && ctrl_blk_->invalidated()) {
    // Read before the release, which gives up the block. The reader then settles with a null
    // resource and this error.
    error_info_ = ctrl_blk_->GetInvalidateErrorInfo();
    Release();
  }
  SetResource(ctrl_blk_ ? ctrl_blk_->GetReadResource() : nullptr);
  return true;
}

void ReadRefBase::Invalidate(ErrorInfo error) {
  if (ctrl_blk_) ctrl_blk_->SetErrorInfo(error);
  error_info_ = error;
  Release();
}

}  // namespace gen_pipeline::impl
