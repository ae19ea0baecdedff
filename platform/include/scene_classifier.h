// The scene classifier, a library that is opened at run time (loader.h) and may be missing. It gives a frame two
// scores; the second is the higher when the frame begins a new scene. All calls return 0 for success.
#pragma once

#include <cstdint>

constexpr char SCENE_CLASSIFIER_LIBRARY[] = "libmobilenet_dsp_zod.so";
constexpr uint32_t SCENE_CLASSIFIER_INIT_BYTES = 16;

#pragma GCC visibility push(default)
extern "C" {

int mobilenet_dsp_init(void** network, void* init_area);
// `frame` is {height, width, width, height, 0}, in pixels.
int mobilenet_dsp_get_scratch_requirements(void* network, const uint32_t frame[5], uint32_t* bytes);
// The scratch is the network's until it is configured again or ends.
int mobilenet_dsp_config(void* network, const uint32_t frame[5], void* scratch, uint32_t bytes);
// `frame` is a whole 4:2:0 frame of `bytes`, luma first.
int mobilenet_dsp_execute(void* network, const uint8_t* frame, uint32_t bytes, float* scores, uint32_t score_bytes);
int mobilenet_dsp_term(void* network);

}  // extern "C"
#pragma GCC visibility pop
