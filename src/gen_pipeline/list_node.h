// An intrusive, circular, doubly linked list, which allocates nothing. A list is a node too, whose `data` is unused.
#pragma once

#include "gen_pipeline/os.h"

namespace gen_pipeline::impl {

template <typename T>
struct CircularListNode {
  CircularListNode() = default;
  explicit CircularListNode(T value) : data(value) {}
  CircularListNode(const CircularListNode&) = delete;
  CircularListNode& operator=(const CircularListNode&) = delete;
  ~CircularListNode() { CheckIfNodeUnlinked(); }

  // A node: it is in no list. A list: it is empty.
  bool unlinked() const { return next == this; }

  void CheckIfNodeUnlinked() const {
    GEN_PIPELINE_ASSERT("ZODDriver/libs/GenPipeline/src/gen_pipeline_circular_list_node", 210, unlinked());
  }

  void Append(CircularListNode& node) {
    node.CheckIfNodeUnlinked();
    node.prev = prev;
    node.next = this;
    prev->next = &node;
    prev = &node;
  }

  // Harmless for a node that is in no list.
  void Unlink() {
    prev->next = next;
    next->prev = prev;
    next = prev = this;
  }

  // Null when the list is empty.
  CircularListNode* PopFront() {
    if (unlinked()) return nullptr;
    CircularListNode* first = next;
    first->Unlink();
    return first;
  }

  T data{};
  CircularListNode* next = this;
  CircularListNode* prev = this;
};

}  // namespace gen_pipeline::impl
