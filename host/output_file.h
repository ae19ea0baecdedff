// A file that appears whole or not at all. It is written beside its place as "NAME.<process>.part" and
// renamed by Finish; until then an earlier file of that name is left alone. Pipes, devices and the
// standard output are written directly.
#pragma once

#include <string>

#include "host/file.h"
#include "host/status.h"

namespace host {

class OutputFile {
 public:
  ~OutputFile();  // removes the part, if it was not finished

  Status Open(const std::string& path);
  Status Write(iovec* pieces, size_t count) { return file_.Write(pieces, count); }
  Status Write(const void* bytes, size_t size);
  Status Finish();

  // `failure`, and what becomes of this file by it.
  Status Explain(const Status& failure) const;

  // From now on a signal that ends the process first removes all parts, and says so behind `prefix`.
  // Call it before the process has other threads.
  static void RemovePartsOnSignals(const char* prefix);

 private:
  std::string Fate() const;

  File file_;
  std::string place_;  // the path, with links followed
  std::string part_;   // empty: written directly, or finished
};

// Whether what is written to `path` would land in the regular file that `other` is, or will be.
bool WritesInto(const std::string& path, const File& other);
bool WritesInto(const std::string& path, const std::string& other_output);

}  // namespace host
