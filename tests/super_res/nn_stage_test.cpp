/*
 * Tests the stage that loads a library of network modules, picks one for a given input and output
 * size and runs it. Calls follow the state of the context: init, load the modules, open with the
 * sizes, read the tensor configurations, then process tensors built from them. Fake libraries let
 * a test switch modules off or break one symbol or descriptor. The last two tests look at what
 * contexts share: the runtime and the set of loaded modules.
 */
#include "super_res/nn_stage.h"

#include <gtest/gtest.h>

#include <thread>

#include "support/buffers.h"
#include "support/fake_networks.h"
#include "support/log_capture.h"

namespace test {
namespace {

// Ties a C context to a scope, so a test that stops early at an ASSERT still destroys it. Declare
// the fake libraries before any Stage: locals are destroyed in reverse order, and the destructor
// needs the libraries.
struct Stage : super_res_nn_ctx_t {
  Stage() { EXPECT_EQ(super_res_nn_init(this), ZOX_OK); }
  ~Stage() { super_res_nn_destroy(this); }
};

TEST(NnStage, ChoosesTheCheapestModuleThatFits) {
  const struct {
    const char* name;
    // A module lists its scale as numerator and denominator, its largest input width and height,
    // its cost and its enabled flag. A flag of 2 does not count as enabled, and a scale of 2/2 is
    // factor 1, so it does not match. On equal costs the earlier module wins, and one that costs
    // UINT32_MAX is not chosen even when it is alone.
    std::vector<FakeNetworks::Module> modules;
    uint32_t chosen_height;  // 0: none
  } cases[] = {
      {"cheaper", {{2, 1, 1920, 1088, 5}, {2, 1, 2560, 2560, 3}}, 2560},
      {"not enabled", {{2, 1, 1920, 1088, 5}, {2, 1, 2560, 2560, 3, 2}}, 1088},
      {"equal costs", {{2, 1, 1920, 1088, 5}, {2, 1, 2560, 2560, 5}}, 1088},
      {"too small, or another scale",
       {{2, 1, 1918, 1088}, {2, 1, 1920, 1078}, {3, 1, 1920, 1088}, {2, 2, 1920, 1088}},
       0},
      {"the highest cost", {{2, 1, 1920, 1088, UINT32_MAX}}, 0},
      {"no modules", {}, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    FakeNetworks libs(c.modules);
    LogCapture log;
    Stage stage;
    ASSERT_EQ(super_res_nn_load_modules(&stage), ZOX_OK);
    const super_res_nn_open_params_t params = {1920, 1080, 3840, 2160};
    // Zeroed, so the height reads 0 when the open failed and the configurations are not filled in.
    super_res_nn_tensor_configs_t configs = {};
    super_res_nn_open(&stage, &params);
    EXPECT_EQ(super_res_nn_get_tensor_configs(&stage, &configs), c.chosen_height != 0 ? ZOX_OK : ZOX_WRONG_STATE);
    // At factor 2 the output tensor is as high as the module's largest input, so this height tells
    // which module was picked.
    EXPECT_EQ(configs.out.desc.height, c.chosen_height);
    EXPECT_EQ(log.Contains("super_res_nn_open: Unsupported open params\n"), c.chosen_height == 0);
  }
}

TEST(NnStage, RunsTheModuleOnTensorsOfItsOwnConfiguration) {
  // The first two modules differ only in cost, and the third is wider. So graph1 can later stand
  // in for graph0, but graph2 cannot.
  FakeNetworks libs({{3, 2, 32, 24, 1}, {3, 2, 32, 24, 2}, {3, 2, 64, 24, 3}});
  LogCapture log;
  Stage stage;
  ASSERT_EQ(super_res_nn_load_modules(&stage), ZOX_OK);
  const super_res_nn_open_params_t params = {20, 12, 30, 18};
  ASSERT_EQ(super_res_nn_open(&stage, &params), ZOX_OK);
  super_res_nn_tensor_configs_t configs;
  ASSERT_EQ(super_res_nn_get_tensor_configs(&stage, &configs), ZOX_OK);
  const auto shape = [](const super_res_nn_tensor_config_t& c) {
    return std::array{c.desc.width, c.desc.height, c.desc.depth, c.tile.width, c.tile.height};
  };
  // Tensors take the module's size and tiles the picture's. At 3/2 the output tensor has half the
  // input's width and height, with 3 x 3 = 9 times as many pixels packed in its depth: a tile 10
  // wide becomes 10 x 3 = 30 pixels, the output width passed to open.
  EXPECT_EQ(shape(configs.in), (std::array{32u, 24u, 3u, 20u, 12u}));
  EXPECT_EQ(shape(configs.out), (std::array{16u, 12u, 9u, 10u, 6u}));

  const Buffer memory(8192);
  const image_tensor_buf_t in_buf = {memory.data(), 4096}, out_buf = {memory.data() + 4096, 4096};
  image_tensor_t in, out;
  ASSERT_EQ(image_tensor_init(&in, &configs.in.desc, &in_buf), ZOX_OK);
  ASSERT_EQ(image_tensor_init(&out, &configs.out.desc, &out_buf), ZOX_OK);
  super_res_nn_quant_params_t quant = {};
  EXPECT_EQ(super_res_nn_process(&stage, &in, &out, &quant), ZOX_OK);
  EXPECT_TRUE(quant.scale == 1.0f / 256 && quant.offset == -128);

  // The library may switch modules off while they are in use.
  libs.descs[0].enabled = 0;
  // With graph0 off, the module is looked up again and graph1 takes over without a new open.
  EXPECT_EQ(super_res_nn_process(&stage, &in, &out, nullptr), ZOX_OK);
  EXPECT_EQ(libs.last_graph, "graph1");
  libs.descs[1].enabled = 0;
  // Only graph2 is left. It is 64 wide instead of 32, so it does not fit the tensors made at open.
  EXPECT_EQ(super_res_nn_process(&stage, &in, &out, nullptr), ZOX_FAILED);
  libs.descs[2].enabled = 0;
  EXPECT_EQ(super_res_nn_process(&stage, &in, &out, nullptr), ZOX_FAILED);
  in.desc.plane_align = 64;
  // No module is enabled any more, yet the log names the input tensor: the tensors are checked
  // before a module is looked for.
  EXPECT_EQ(super_res_nn_process(&stage, &in, &out, nullptr), ZOX_FAILED);
  EXPECT_EQ(log.Text(),
            "super_res_nn_process: New module found does not match the parameters passed in at open\n"
            "super_res_nn_process: No valid module found for execution\n"
            "super_res_nn_process: Received non-compliant input tensor\n");
}

TEST(NnStage, AFailedLoadLeavesNoTrace) {
  const struct {
    void (*spoil)(FakeNetworks&);
    int status;
    const char* text;
    // How many modules were loaded before the failure and must be unloaded again. When graph2 is
    // refused, graph0 and graph1 are already in, so 2.
    size_t unloaded = 0;
  } cases[] = {
      {[](FakeNetworks& l) { l.networks.symbols.clear(); }, 1,
       "load_nn_modules_desc_grp: Failed to load networks lib zazuvev_uvar_izidozed.so, dlerror(): no such library\n"},
      {[](FakeNetworks& l) { l.networks.symbols.erase("super_res_networks_get_api_version"); }, 1,
       "Unable to access symbol [super_res_networks_get_api_version]. Error: no such symbol"},
      {[](FakeNetworks& l) { l.api_version = 4; }, 1,
       "load_nn_modules_desc_grp: Incompatible API version for networks lib\n"},
      {[](FakeNetworks& l) {
         // The unary plus turns the lambda into a plain function pointer.
         l.networks.symbols["super_res_networks_get_nn_module_desc_grp"] =
             Symbol(+[]() -> const super_res_nn_module_desc_t* { return nullptr; });
       },
       1, "load_nn_modules_desc_grp: Invalid network descriptor configuration\n"},
      {[](FakeNetworks& l) { l.descs[2].max_in_width = 2561; }, 1,
       "load_modules: Failed to load model graph2, resolution larger than maximum allowed\n", 2},
      {[](FakeNetworks& l) { l.descs[1].neml.binary = nullptr; }, 77,
       "load_modules: Failed to load model graph1, ret: 77\n", 1},
  };
  for (const auto& c : cases) {
    FakeNetworks libs;
    LogCapture log(ZOX_LOG_MEDIUM);
    Stage stage;
    // Comes after the Stage is built and still takes effect, because the networks library is
    // opened by the load and not by init.
    c.spoil(libs);
    EXPECT_EQ(super_res_nn_load_modules(&stage), c.status);
    EXPECT_TRUE(log.Contains(c.text)) << log.Text();
    EXPECT_EQ(log.Count("unload_modules: Unloaded module graph"), c.unloaded);
    EXPECT_TRUE(stage.state == SUPER_RES_INITIALIZED && libs.contexts == 0 && !libs.networks.IsOpen());
  }
}

TEST(NnStage, ASecondDestroyTakesNothingFromOthers) {
  FakeNetworks libs;
  // The other context keeps its own claim on the runtime. If the second destroy of stage dropped
  // the count again, the runtime would close under it.
  Stage other, stage;
  ASSERT_EQ(super_res_nn_load_modules(&stage), ZOX_OK);
  super_res_nn_destroy(&stage);
  EXPECT_FALSE(libs.networks.IsOpen());
  super_res_nn_destroy(&stage);
  EXPECT_TRUE(libs.runtime.IsOpen());

  super_res_nn_ctrls_t ctrls;
  LogCapture log;
  EXPECT_EQ(super_res_nn_get_ctrls(&stage, &ctrls), ZOX_WRONG_STATE);
  EXPECT_EQ(log.Text(), "super_res_nn_get_ctrls: Attempting to get controls from incorrect state: -1\n");
  EXPECT_EQ(super_res_nn_get_worst_case_in_tensor_size(&stage), 0u);
}

// For the thread sanitizer.
TEST(NnStage, AContextWithoutModulesMayAskWhileAnotherLoadsAndUnloads) {
  FakeNetworks libs;
  Stage asker, loader;
  const super_res_nn_open_params_t params = {64, 32, 128, 64};
  std::thread thread([&] {
    // The answer is ignored here, since it depends on how far the other thread has got.
    for (int i = 0; i < 200; ++i) super_res_nn_query_open_params_supported(&asker, &params);
  });
  for (int i = 0; i < 200; ++i) {
    EXPECT_EQ(super_res_nn_load_modules(&loader), ZOX_OK);
    EXPECT_EQ(super_res_nn_unload_modules(&loader), ZOX_OK);
  }
  thread.join();
  // This context loads nothing itself. Its answer goes from 0 to 1 with what loader has loaded, so
  // the set of modules is shared between contexts.
  EXPECT_EQ(super_res_nn_query_open_params_supported(&asker, &params), 0u);
  ASSERT_EQ(super_res_nn_load_modules(&loader), ZOX_OK);
  EXPECT_EQ(super_res_nn_query_open_params_supported(&asker, &params), 1u);
}

}  // namespace
}  // namespace test
