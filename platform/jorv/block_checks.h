// Which parameter blocks Prepare accepts: those on which an engine stays inside the buffers that they name.
#pragma once

#include "jorv.h"

namespace jorv {

bool IsPossible(const JorvfrcParam& param);
bool IsPossible(const JorvmvrParam& param, bool full_size);

}  // namespace jorv
