// How the host's functions report: success, or one line for the user.
//
//   if (Status status = reader.ReadHeader(); !status.ok()) return status;
//   return Failure("frame ", number, " is cut off");
#pragma once

#include <cerrno>
#include <cstring>
#include <sstream>
#include <string>

namespace host {

struct [[nodiscard]] Status {
  std::string message;  // empty: success

  bool ok() const { return message.empty(); }
};

template <typename... Pieces>
Status Failure(const Pieces&... pieces) {
  std::ostringstream message;
  (message << ... << pieces);
  return {message.str()};
}

// The same, followed by the reason why the last system call failed.
template <typename... Pieces>
Status SystemFailure(const Pieces&... pieces) {
  return Failure(pieces..., ": ", std::strerror(errno));
}

}  // namespace host
