// The vision engine reaches only buffers that it has been told of: these tell it of the driver data, and make it
// forget. Both work only while no use case is open.
#pragma once

#include "driver/data/data.h"
#include "driver/modules.h"

namespace zod::driver::impl {

// After a failure nothing is registered.
int RegisterDataBufs(const DriverData& data, DriverModules& modules);
// Clears the lists of all engines that keep one.
int DeRegisterDataBufs(DriverModules& modules);

}  // namespace zod::driver::impl
