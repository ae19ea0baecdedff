// Asks a classifier network, which lives in an optional library, whether a frame begins a new scene.
//
//   init, get_scratch_requirements, config, then process for any frame, term
//
// The functions return ZOX_OK or ZOX_FAILED. The library is that of scene_classifier.h.
#pragma once

#include <cstdint>

#include "zox/types.h"

struct zod_scene_detect_ctx_t;

// After a failure the context is null, and the caller does without.
ZOX_API int32_t zod_scene_detect_init(zod_scene_detect_ctx_t** ctx_out);
ZOX_API int32_t zod_scene_detect_get_scratch_requirements(zod_scene_detect_ctx_t* ctx, int32_t width, int32_t height,
                                                          uint32_t* size_out);
ZOX_API int32_t zod_scene_detect_config(zod_scene_detect_ctx_t* ctx, int32_t width, int32_t height, void* scratch,
                                        uint32_t scratch_size);
// `frame` is a whole 4:2:0 frame. *scene_flag becomes 1 for a scene change, else 0.
ZOX_API int32_t zod_scene_detect_process(zod_scene_detect_ctx_t* ctx, const uint8_t* frame, uint32_t frame_size,
                                         uint8_t* scene_flag);
// If the library refuses, the context stays.
ZOX_API int32_t zod_scene_detect_term(zod_scene_detect_ctx_t* ctx);
