// What a conversion will be, worked out from the options and the clip's header before anything is opened.
#pragma once

#include "host/options.h"
#include "host/session.h"
#include "host/status.h"
#include "host/y4m.h"

namespace host {

struct Plan {
  Y4mHeader in;
  Y4mHeader out;
  Motion motion;
  HostPortDesc in_port;
  HostPortDesc out_port;
};

// Refuses in plain words what the library would refuse, or answer with mere copies.
Status MakePlan(const Options& options, const Y4mHeader& in, Plan& plan);

// Sets the keys and controls of a session that has not been started.
void SetUpSession(const Options& options, const Plan& plan, Session& session);

}  // namespace host
