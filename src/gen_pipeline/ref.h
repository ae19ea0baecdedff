// References to a pooled resource, the only thing that the tasks of a pipeline share.
//
//   auto [reader, writer] = pool.CreateRef();        // no resource yet
//   if (writer.TryAssignResource(callback)) ...      // else `callback` tells when to ask again
//   *writer = ...;
//   writer.Release();                                // or Invalidate(error): every reader then reports `error`
//   if (reader.TryAssignResource(callback)) ...      // true only after the writer's end
//
// The resource goes back to its pool with the last reference. Readers can be copied, the writer only moved. A reference
// belongs to one thread at a time; only the control block behind it is shared.
#pragma once

#include "gen_pipeline/ref_base.h"

namespace gen_pipeline {
namespace impl {

template <typename Base, typename T>
class TypedRef : public Base {
 public:
  using Base::Base;
  TypedRef() = default;
  explicit TypedRef(Base&& base) : Base(std::move(base)) {}
  TypedRef& operator=(NullRef null) {
    Base::operator=(null);
    return *this;
  }

  // Null unless a resource is assigned.
  T* get() const { return static_cast<T*>(Base::resource()); }
  T& operator*() const { return *get(); }
  T* operator->() const { return get(); }
};

}  // namespace impl

template <typename T>
using ReadRef = impl::TypedRef<impl::ReadRefBase, T>;
template <typename T>
using WriteRef = impl::TypedRef<impl::WriteRefBase, T>;

// The first error among the references; a null one is an error.
template <typename... Refs>
ErrorInfo CheckRefs(const Refs&... refs) {
  for (const ErrorInfo error : {refs.GetErrorInfo()...}) {
    if (error) return error;
  }
  return {};
}

// The same among those that are not null.
template <typename... Refs>
ErrorInfo CheckRefsAllowNull(const Refs&... refs) {
  for (const ErrorInfo error : {(refs.IsNull() ? ErrorInfo{} : refs.GetErrorInfo())...}) {
    if (error) return error;
  }
  return {};
}

}  // namespace gen_pipeline
