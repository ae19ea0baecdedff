#include "host/file.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <utility>

namespace host {
namespace {

// A pipe holds 64 KiB by default: a small part of one frame.
constexpr int kPipeBytes = 1 << 20;

// Calls `move` (readv or writev) until all pieces are done: 1. Else its answer: 0 at the end of a file, -1 on failure.
int MoveAll(ssize_t (*move)(int, const iovec*, int), int descriptor, iovec* pieces, size_t count) {
  for (iovec* const end = pieces + count; pieces != end;) {
    const ssize_t moved = move(descriptor, pieces, static_cast<int>(std::min<ptrdiff_t>(end - pieces, IOV_MAX)));
    if (moved < 0 && errno == EINTR) continue;
    if (moved <= 0) return static_cast<int>(moved);

    size_t rest = moved;
    while (pieces != end && rest >= pieces->iov_len) rest -= pieces++->iov_len;
    if (rest > 0) *pieces = {static_cast<char*>(pieces->iov_base) + rest, pieces->iov_len - rest};
  }
  return 1;
}

}  // namespace

File::~File() {
  if (descriptor_ >= 0) close(descriptor_);
}

Status File::OpenToRead(const std::string& path) {
  return path == kStandardStream ? Adopt(dup(STDIN_FILENO), "standard input")
                                 : Adopt(open(path.c_str(), O_RDONLY), path);
}

Status File::Adopt(int descriptor, const std::string& name) {
  if (descriptor < 0) return SystemFailure("cannot open ", name);
  descriptor_ = descriptor;
  name_ = name;
  fcntl(descriptor_, F_SETPIPE_SZ, kPipeBytes);  // anything but a pipe refuses, harmlessly
  return {};
}

Status File::Read(iovec* pieces, size_t count) {
  if (ended_) return {};
  const int result = MoveAll(readv, descriptor_, pieces, count);
  ended_ = result == 0;
  return result >= 0 ? Status{} : SystemFailure("cannot read ", name_);
}

Status File::Write(iovec* pieces, size_t count) {
  return MoveAll(writev, descriptor_, pieces, count) > 0 ? Status{} : SystemFailure("cannot write to ", name_);
}

Status File::Close() {
  return close(std::exchange(descriptor_, -1)) == 0 ? Status{} : SystemFailure("cannot write to ", name_);
}

}  // namespace host
