// The host's port descriptors in the terms of the image framework.
#pragma once

#include <optional>

#include "kolo_svc.h"
#include "zox/image_fmt.h"

namespace zod::service {

// Nothing for a colour format that no port may have.
std::optional<image_fmt_t> ImageFmtOf(uint32_t color_format);

// The port with an odd size rounded up to even, where its layout has room for that.
HostPortDesc CopyPortFormat(const HostPortDesc& port);

// The layout of the port's frames; `desc` is written only on success.
int GetImageFmtDesc(const HostPortDesc& port, image_fmt_desc_t& desc);

}  // namespace zod::service
