// Remembers a fatal event of any session that reports to it. Nothing clears the error.
//
//   session.Init(params, SessionWatch::SessionCb, &watch);   // the watch must outlive the session
#pragma once

#include <atomic>
#include <cstdint>

#include "engine/ocra/session.h"
#include "zox/os/log.h"
#include "zox/types.h"

namespace zod::ocra {

class SessionWatch {
 public:
  // Runs on a thread of the library.
  static void SessionCb(Session::Evt evt, void* context) {
    if (context == nullptr) {
      ZOX_ERROR("%s: Received NULL callback context\n");
    } else if (evt == Session::Evt::kFatal) {
      ZOX_ERROR("%s: Received async fatal session event\n");
      static_cast<SessionWatch*>(context)->failed_ = true;
    }
  }

  int32_t CheckSessionState() const {
    return failed_ ? ZOX_FAIL(ZOX_FAILED, "%s: Received async fatal session event\n") : ZOX_OK;
  }

 private:
  std::atomic<bool> failed_{false};
};

}  // namespace zod::ocra
