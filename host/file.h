// An open file or standard stream, with the name by which messages call it. It has no buffer: the
// system moves a frame's rows straight between the file and where they lie.
#pragma once

#include <sys/uio.h>

#include <string>

#include "host/status.h"

namespace host {

// As a path: standard input or standard output.
inline const std::string kStandardStream = "-";

class File {
 public:
  File() = default;
  ~File();
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  Status OpenToRead(const std::string& path);
  // Takes over a descriptor; fails, by errno, for -1.
  Status Adopt(int descriptor, const std::string& name);

  // Both use `pieces` up. Reading may come to the end of the file first: that is no failure.
  Status Read(iovec* pieces, size_t count);
  Status Write(iovec* pieces, size_t count);
  bool ended() const { return ended_; }
  // After writing: only this tells whether the last bytes arrived.
  Status Close();

  int descriptor() const { return descriptor_; }
  const std::string& name() const { return name_; }

 private:
  int descriptor_ = -1;
  std::string name_;
  bool ended_ = false;
};

}  // namespace host
