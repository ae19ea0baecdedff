/*
 * Loads the classifier library at run time, runs its network on a frame and turns the two scores
 * into a flag. The context owns the library handle, the entry points found in it and the network
 * they work on, and the later calls go through those pointers. A successful configuration sets a
 * flag without which a frame is refused. The network has to be ended before the context is
 * deleted, because deleting it closes the library.
 */
#include "algo/fallback/scene_detect.h"

#include <array>
#include <cstdio>
#include <memory>
#include <new>

#include "loader.h"
#include "plon.h"
#include "scene_classifier.h"
#include "zox/os/log.h"

// Nobody sees a context before its network is initialised.
struct zod_scene_detect_ctx_t {
  // Also cleans up an init that fails half way, when the library may not be open yet. It does not
  // end the network; zod_scene_detect_term does that first.
  ~zod_scene_detect_ctx_t() {
    if (library != nullptr) loader.close(library);
  }

  // False from the value initialisation in init until a configuration succeeds.
  bool configured;
  void* network;
  alignas(8) uint8_t init_area[SCENE_CLASSIFIER_INIT_BYTES];
  void* library;
  // The types follow the declarations in the header, but decltype does not evaluate its operand,
  // so nothing here has to be linked against the library.
  decltype(&mobilenet_dsp_init) init;
  decltype(&mobilenet_dsp_get_scratch_requirements) get_scratch_requirements;
  decltype(&mobilenet_dsp_config) config;
  decltype(&mobilenet_dsp_execute) execute;
  decltype(&mobilenet_dsp_term) term;
  float logits[2];
};

namespace {

using Ctx = zod_scene_detect_ctx_t;

class CallTrace {
 public:
  explicit CallTrace(const char* name) : name_(name) { ZOX_LOG(ZOX_LOG_LOW, "%s: Enter\n", name_); }
  ~CallTrace() { ZOX_LOG(ZOX_LOG_LOW, "%s: Exit\n", name_); }

 private:
  const char* name_;
};

// The loader tells its text only once.
using LoaderText = std::array<char, 256>;

// Copies the loader's text at once, so that the caller can log it again after this function has
// logged it.
template <class Function>
bool load_symbol(void* library, const char* name, Function*& entry, LoaderText& error) {
  entry = loader_find<Function>(library, name);
  if (entry != nullptr) return true;
  std::snprintf(error.data(), error.size(), "%s", loader_error_text());
  if (error[0] == '\0') return ZOX_FAIL(false, "%s: Unable to access symbol [%s].", name);
  return ZOX_FAIL(false, "%s: Unable to access symbol [%s]. Error: %s", name, error.data());
}

// Stops at the first symbol that is missing, so the text is about that one.
bool LoadSymbols(Ctx& c, LoaderText& error) {
  return load_symbol(c.library, "mobilenet_dsp_init", c.init, error) &&
         load_symbol(c.library, "mobilenet_dsp_get_scratch_requirements", c.get_scratch_requirements, error) &&
         load_symbol(c.library, "mobilenet_dsp_config", c.config, error) &&
         load_symbol(c.library, "mobilenet_dsp_execute", c.execute, error) &&
         load_symbol(c.library, "mobilenet_dsp_term", c.term, error);
}

// A frame of 1920 by 1080 gives 1080, 1920, 1920, 1080, 0.
std::array<uint32_t, 5> FrameRecord(uint32_t width, uint32_t height) { return {height, width, width, height, 0}; }

// Whatever power `client` asks for in a scope is given back at its end.
struct PowerClient {
  // Runs on each way out of the scope, so a failed execution gives the power back too.
  ~PowerClient() { PLON_power_destroy_client(client); }

  // A refusal only makes the network slower.
  void AskForBurst() const {
    PlonPowerRequest request =
        PlonPowerRequest(PLON_POWER_BURST).Set<uint16_t>(8, 4096).Set<uint8_t>(16, 1).Set<uint16_t>(20, 7);
    PLON_power_set(client, &request);
  }

  void* client;
};

}  // namespace

// *ctx_out stays null until every step has succeeded; before that the unique_ptr destroys the
// partly built context on return.
int32_t zod_scene_detect_init(Ctx** ctx_out) {
  const CallTrace trace(__func__);
  if (ctx_out == nullptr) return ZOX_FAILED;
  *ctx_out = nullptr;
  std::unique_ptr<Ctx> ctx(new (std::nothrow) Ctx{});
  if (ctx == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to allocate required memory\n");

  ctx->library = loader.open(SCENE_CLASSIFIER_LIBRARY, LOADER_NOW);
  if (ctx->library == nullptr) return ZOX_FAIL(ZOX_FAILED, "%s: dlopen error: %s", loader_error_text());
  // Left unset here, as load_symbol fills it before it reports a failure.
  LoaderText error;
  if (!LoadSymbols(*ctx, error)) return ZOX_FAIL(ZOX_FAILED, "%s: Unable to resolve symbols: %s", error.data());
  if (ctx->init(&ctx->network, ctx->init_area) != 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Error initializing scene detect\n");
  }
  *ctx_out = ctx.release();
  return ZOX_OK;
}

int32_t zod_scene_detect_get_scratch_requirements(Ctx* ctx, int32_t width, int32_t height, uint32_t* size_out) {
  const CallTrace trace(__func__);
  if (ctx == nullptr || size_out == nullptr) return ZOX_FAILED;
  *size_out = 0;
  // The record is a temporary that lives until the call has returned.
  return ctx->get_scratch_requirements(ctx->network, FrameRecord(width, height).data(), size_out);
}

int32_t zod_scene_detect_config(Ctx* ctx, int32_t width, int32_t height, void* scratch, uint32_t scratch_size) {
  const CallTrace trace(__func__);
  if (ctx == nullptr) return ZOX_FAILED;
  if (ctx->config(ctx->network, FrameRecord(width, height).data(), scratch, scratch_size) != 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Error opening scene detect\n");
  }
  ctx->configured = true;
  return ZOX_OK;
}

// The flag is cleared before the run, so a failed execution leaves 0. The second score must be
// strictly larger: 0.3 and 1.2 give 1, equal scores give 0.
int32_t zod_scene_detect_process(Ctx* ctx, const uint8_t* frame, uint32_t frame_size, uint8_t* scene_flag) {
  const CallTrace trace(__func__);
  const PowerClient power = {ctx};
  if (ctx == nullptr || !ctx->configured || scene_flag == nullptr) return ZOX_FAILED;
  power.AskForBurst();
  *scene_flag = 0;
  if (ctx->execute(ctx->network, frame, frame_size, ctx->logits, sizeof ctx->logits) != 0) {
    return ZOX_FAIL(ZOX_FAILED, "%s: Execution error\n");
  }
  ZOX_TRACE("%s: logits %f %f\n", ctx->logits[0], ctx->logits[1]);
  *scene_flag = ctx->logits[1] > ctx->logits[0];
  return ZOX_OK;
}

int32_t zod_scene_detect_term(Ctx* ctx) {
  const CallTrace trace(__func__);
  if (ctx == nullptr) return ZOX_FAILED;
  if (ctx->term(ctx->network) != 0) return ZOX_FAIL(ZOX_FAILED, "%s: Error terming scene detect\n");
  // Only after term has returned, since the destructor closes the library that holds its code.
  delete ctx;
  return ZOX_OK;
}
