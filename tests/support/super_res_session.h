// A super-resolution session with its scratch, which ends in order from any state.
//
//   test::SuperResSession session;
//   ASSERT_EQ(session.Open({.in = {IMAGE_FMT_NV12, 64, 32}, .out = {IMAGE_FMT_NV12, 128, 64}}), ZOX_OK);
//   super_res_process(session, &in.image, &out.image, 0);
#pragma once

#include <sys/mman.h>

#include <array>
#include <cstdlib>

#include "super_res.h"
#include "zox/buf_desc.h"

namespace test {

// A small use case at factor 2.
inline super_res_open_params_t Doubling(image_fmt_t in, image_fmt_t out) {
  return {.in = {in, 64, 32}, .out = {out, 128, 64}};
}

class SuperResSession {
 public:
  // Each scratch buffer gets `offset` bytes in front. Its pages come only when they are touched.
  explicit SuperResSession(uint32_t offset = 0) {
    uint32_t sizes[kSuperResNumScratch];
    if (super_res_init(&handle_, 0, nullptr) || super_res_get_scratch_req(handle_, sizes, std::size(sizes)))
      std::abort();
    for (uint32_t i = 0; i < kSuperResNumScratch; ++i) {
      const uint32_t size = offset + sizes[i];
      void* memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
      if (memory == MAP_FAILED) std::abort();
      scratch_[i] = {BUF_DESC_NO_FD, reinterpret_cast<uintptr_t>(memory), size, offset};
    }
  }
  ~SuperResSession() {
    if (open_) Close();
    if (has_scratch_) UnsetScratch();
    if (super_res_term(handle_) != ZOX_OK) std::abort();
    for (const buf_desc_t& buf : scratch_) munmap(reinterpret_cast<void*>(buf.addr), buf.size);
  }
  SuperResSession(const SuperResSession&) = delete;
  SuperResSession& operator=(const SuperResSession&) = delete;

  using Scratch = std::array<buf_desc_t, kSuperResNumScratch>;

  operator super_res_ctx_impl*() const { return handle_; }
  const Scratch& scratch() const { return scratch_; }

  int SetScratch() { return SetScratch(scratch_); }
  int SetScratch(const Scratch& bufs) {
    return Note(super_res_set_scratch_from_buf_desc_arr(handle_, bufs.data(), bufs.size()), has_scratch_, true);
  }
  int UnsetScratch() { return Note(super_res_unset_scratch(handle_), has_scratch_, false); }
  // Sets the scratch first, unless it is set.
  int Open(const super_res_open_params_t& params) {
    if (const int status = has_scratch_ ? ZOX_OK : SetScratch()) return status;
    return Note(super_res_open(handle_, &params), open_, true);
  }
  int Close() { return Note(super_res_close(handle_), open_, false); }

 private:
  static int Note(int status, bool& flag, bool value) {
    if (status == ZOX_OK) flag = value;
    return status;
  }

  super_res_ctx_impl* handle_ = nullptr;
  Scratch scratch_;
  bool has_scratch_ = false;
  bool open_ = false;
};

}  // namespace test
