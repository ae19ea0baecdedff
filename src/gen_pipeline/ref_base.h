// The references of ref.h without their resource's type.
#pragma once

#include <cstdint>
#include <utility>

#include "gen_pipeline/ctrl_blk.h"

namespace gen_pipeline {

// A reference that is made from this, or assigned it, refers to nothing.
struct NullRef {};
constexpr ErrorInfo kNullRefError{0, 2};

namespace impl {

// A share of a block, and the one request that may wait there. Copies and moves never take the request along.
class RefCore {
 public:
  RefCore(NullRef = {}) {}
  explicit RefCore(SharedRefCtrlBlk ctrl_blk);
  RefCore(const RefCore& other) { CopyCommon(other); }
  RefCore(RefCore&& other) noexcept { MoveCommon(other); }
  RefCore& operator=(const RefCore& other);
  RefCore& operator=(RefCore&& other) noexcept;
  ~RefCore() { Release(); }

  const char* name() const { return name_; }
  uint64_t id() const { return id_; }

 protected:
  // True: the resource is available now. Only the first call leaves its callback; later ones just ask.
  bool RequestResource(RefType type, RequestCallback&& callback);
  void RemoveResourceRequest();
  void Release();

  SharedRefCtrlBlk ctrl_blk_;

 private:
  static constexpr uint64_t kNullId = UINT64_MAX;

  void CopyCommon(const RefCore& other);
  void MoveCommon(RefCore& other);

  os::Name name_ = "Null";
  uint64_t id_ = kNullId;
  RefCtrlBlk::RequestNode request_;
  bool first_request_ = true;
};

// What a reference has made of its request. One that has been moved from is null.
class RefBase : public RefCore {
 public:
  RefBase(NullRef = {}) {}
  explicit RefBase(SharedRefCtrlBlk ctrl_blk);
  RefBase(const RefBase&) = default;
  RefBase(RefBase&& other) noexcept { *this = std::move(other); }
  RefBase& operator=(const RefBase&) = default;
  RefBase& operator=(RefBase&& other) noexcept;

  // It holds a block.
  explicit operator bool() const { return static_cast<bool>(ctrl_blk_); }
  bool IsNull() const { return error_info_ == kNullRefError; }
  ErrorInfo GetErrorInfo() const { return error_info_; }
  // Settles the reference: TryAssignResource answers true from now on.
  void SetResource(void* resource);

 protected:
  void* resource() const { return ctrl_blk_ ? resource_ : nullptr; }
  void Release();

  ErrorInfo error_info_ = kNullRefError;
  void* resource_ = nullptr;
  bool assigned_ = true;
};

class WriteRefBase : public RefBase {
 public:
  using RefBase::RefBase;
  WriteRefBase(WriteRefBase&&) = default;
  WriteRefBase& operator=(WriteRefBase&& other) noexcept;
  WriteRefBase& operator=(NullRef);
  ~WriteRefBase() { Release(); }

  bool TryAssignResource(RequestCallback&& callback);
  // Publishes the resource to the readers, written or not.
  void Release();
  // The readers get `error` instead, and the resource is free at once.
  void Invalidate(ErrorInfo error);
};

class ReadRefBase : public RefBase {
 public:
  using RefBase::RefBase;
  ReadRefBase& operator=(NullRef);

  bool TryAssignResource(RequestCallback&& callback);
  using RefBase::Release;
  // Notes `error` on the block, which changes nothing for the other readers, and releases.
  void Invalidate(ErrorInfo error);
};

}  // namespace impl
}  // namespace gen_pipeline
