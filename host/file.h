// An open file or standard stream, with the name by which messages call it.
#pragma once

#include <cstdio>
#include <memory>
#include <string>

#include "host/status.h"

namespace host {

// As a path: standard input or standard output.
inline const std::string kStandardStream = "-";

class File {
 public:
  Status OpenToRead(const std::string& path) { return Open(path, "rb", stdin, "standard input"); }
  Status OpenToWrite(const std::string& path) { return Open(path, "wb", stdout, "standard output"); }

  Status Write(const void* bytes, size_t size) {
    return std::fwrite(bytes, 1, size, stream()) == size ? Status{} : WriteFailure();
  }
  // Only this tells whether the last bytes were written.
  Status Close() { return std::fclose(stream_.release()) == 0 ? Status{} : WriteFailure(); }

  std::FILE* stream() const { return stream_.get(); }
  const std::string& name() const { return name_; }

 private:
  struct Closer {
    void operator()(std::FILE* stream) const { std::fclose(stream); }
  };

  Status Open(const std::string& path, const char* mode, std::FILE* standard_stream, const char* standard_name) {
    name_ = path == kStandardStream ? standard_name : path;
    stream_.reset(path == kStandardStream ? standard_stream : std::fopen(path.c_str(), mode));
    return stream_ != nullptr ? Status{} : SystemFailure("cannot open ", name_);
  }
  Status WriteFailure() const { return SystemFailure("cannot write to ", name_); }

  std::unique_ptr<std::FILE, Closer> stream_;
  std::string name_;
};

}  // namespace host
