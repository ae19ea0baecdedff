// The one vote table of the process.
#pragma once

#include "driver/vote/vote_table.h"

namespace zod::driver::synchronous::impl {

// The first call builds the table, on a thread that it waits for. The table is then never written or freed, and any
// thread may read it. Null when the build failed; the next call tries again.
const vote::VoteMap* CreateVoteMap();

}  // namespace zod::driver::synchronous::impl
