/*
 * Tests the adapter that opens the Neml runtime, loads network modules and runs them on image
 * tensors, with fake libraries standing in for the real ones. Handles share one counted runtime,
 * so the fake's counters of opens, closes, logs, backends and contexts show whether a path gave
 * back what it took. A full run goes through init, load, process, unload and destroy in that
 * order. The captured log text tells which check refused a call.
 */
#include "super_res/neml_adapter.h"

#include <gtest/gtest.h>

#include "support/buffers.h"
#include "support/fake_networks.h"
#include "support/log_capture.h"

namespace test {
namespace {

struct NemlAdapter : testing::Test {
  FakeNetworks libs{std::vector<FakeNetworks::Module>{{2, 1, 8, 4}}};
  LogCapture log;
  zox_neml_handle_t handle = {};
};

TEST_F(NemlAdapter, TheLastUserClosesTheRuntime) {
  zox_neml_handle_t second = {};
  ASSERT_EQ(zox_neml_init(&handle), ZOX_OK);
  ASSERT_EQ(zox_neml_init(&second), ZOX_OK);
  // Both handles share a runtime that was opened once, so this may only drop the count. The second
  // handle must still reach the version function afterwards.
  zox_neml_destroy(&handle);
  EXPECT_EQ(libs.runtime.opens, 1);
  neml_version_t version = {};
  EXPECT_EQ(zox_neml_get_version(&second, &version), ZOX_OK);
  EXPECT_EQ(version.minor, 5u);
  zox_neml_destroy(&second);
  EXPECT_EQ(libs.logs + libs.backends, 0);
  EXPECT_TRUE(log.Empty());

  // The count is already zero. The call finds cleared function pointers and logs them, but it must
  // not close the runtime a second time.
  zox_neml_destroy(&second);
  EXPECT_EQ(libs.runtime.closes, 1);
  EXPECT_EQ(log.Text(),
            "Failed to run static_ctx.neml_fptrs.backend_free, null function pointer\n"
            "Failed to run static_ctx.neml_fptrs.log_free, null function pointer\n"
            "zox_neml_destroy: Invalid reference count\n");
}

TEST_F(NemlAdapter, AFailedInitLeavesNothingThatPointsIntoTheRuntime) {
  const struct {
    uint32_t providers;
    // The result has 64 bits and the status is an int, so the low 32 bits are returned:
    // 0x500000007 gives 7. For 0x100000000 those bits are 0, which would read as success, so 1 is
    // returned instead. The log keeps the full value.
    neml_result_t backend_result;
    int status;
    const char* text;
  } cases[] = {
      {2, 0, 1,
       "load_neml_fptrs: Unexpected number of providers 2\n"
       "zox_neml_init: Failed to load Neml function pointers, ret: 1\n"},
      {1, 0x500000007, 7, "Failed to run static_ctx.neml_fptrs.backend_create, ret: 21474836487\n"},
      {1, 0x100000000, 1, "Failed to run static_ctx.neml_fptrs.backend_create, ret: 4294967296\n"},
  };
  for (const auto& c : cases) {
    libs.num_providers = c.providers;
    libs.backend_result = c.backend_result;
    log.Clear();
    EXPECT_EQ(zox_neml_init(&handle), c.status);
    EXPECT_EQ(log.Text(), c.text);
    EXPECT_FALSE(libs.runtime.IsOpen());
    EXPECT_EQ(libs.logs, 0);
    neml_version_t version;
    // Asks through the handle whose init just failed. The function pointers must be null again,
    // since a stale one would lead into a library that is closed.
    EXPECT_EQ(zox_neml_get_version(&handle, &version), ZOX_FAILED);
    EXPECT_TRUE(log.Contains("Failed to run static_ctx.neml_fptrs.get_api_version, null function pointer\n"));
  }

  // The library still opens but lacks the entry point. This message goes to standard output and
  // not to the log, hence the capture.
  libs.runtime.symbols = {{"another", nullptr}};
  testing::internal::CaptureStdout();
  EXPECT_EQ(zox_neml_init(&handle), ZOX_FAILED);
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "Unable to access symbol [NemlInterface_getProviders]. Error: no such symbol");
  EXPECT_FALSE(libs.runtime.IsOpen());
}

TEST_F(NemlAdapter, RefusesBadModules) {
  using Desc = zox_neml_module_desc_t;
  const struct {
    void (*spoil)(Desc&, neml_tensor_t& output);
    int status;
    const char* text;
  } cases[] = {
      {[](Desc&, neml_tensor_t& t) { t.encoding = 1; }, 1,
       "fill_tensor_info: Unsupported tensor encoding: 1\ntensors_info_init: Failed to fill info for tensor 0\n"},
      {[](Desc&, neml_tensor_t& t) { t.rank = 5; }, 1,
       "fill_tensor_info: Tensor rank 5 higher than max allowed rank 4\n"
       "tensors_info_init: Failed to fill info for tensor 0\n"},
      {[](Desc& d, neml_tensor_t&) { d.num_inputs = 0; }, 1,
       "tensors_info_init: Failed to allocate tensors info, cnt: 0\n"},
      {[](Desc& d, neml_tensor_t&) { d.outputs = nullptr; }, 1,
       "tensors_info_init: Failed to allocate tensors info, cnt: 1\n"},
      {[](Desc& d, neml_tensor_t&) {
         // Keeps just the binary. The other fields become zero or null, and having no tensor
         // information at all gets a message of its own.
         d = {d.binary, d.binary_size};
       },
       1, "get_module_desc_detailed: NEML system library support must be enabled to fill tensor information\n"},
      {[](Desc& d, neml_tensor_t&) { d.binary = nullptr; }, 77,
       "Failed to run static_ctx.neml_fptrs.context_create_from_binary, ret: 77\n"},
  };
  ASSERT_EQ(zox_neml_init(&handle), ZOX_OK);
  for (const auto& c : cases) {
    Desc desc = libs.descs[0].neml;
    // Copying the descriptor copies only the pointer to its outputs. Without a copy of the tensor
    // too, a spoiled encoding or rank would stay in libs and leak into the later cases.
    neml_tensor_t output = *desc.outputs;
    desc.outputs = &output;
    c.spoil(desc, output);
    log.Clear();
    // Not initialised, so the null and zero checked below have to be written by the failing load
    // itself.
    zox_neml_module_t module;
    // An error from the runtime, such as 77, is passed on as the status, while the adapter's own
    // checks give 1.
    EXPECT_EQ(zox_neml_load_module(&handle, &desc, &module), c.status);
    EXPECT_EQ(log.Text(), c.text);
    EXPECT_TRUE(module.inputs.infos == nullptr && module.outputs.count == 0 && libs.contexts == 0);
  }
  zox_neml_destroy(&handle);
}

TEST_F(NemlAdapter, RunsOnlyOnTensorsThatMatchTheModule) {
  ASSERT_EQ(zox_neml_init(&handle), ZOX_OK);
  zox_neml_module_t module;
  {
    // What the descriptor points to need not outlive the load.
    const std::vector<uint32_t> dimensions = {1, 4, 8, 3};
    // The dimensions multiply to 96, which is the volume of in_desc below: 4 high, 8 wide, 3 deep.
    const neml_tensor_t input = {.data_type = NEML_DATA_TYPE_UFIXED_8, .rank = 4, .dimensions = dimensions.data()};
    zox_neml_module_desc_t desc = libs.descs[0].neml;
    desc.inputs = &input;
    ASSERT_EQ(zox_neml_load_module(&handle, &desc, &module), ZOX_OK);
  }
  // Returns input element 2 plus the index of the output element. With an input full of tens,
  // element 0 becomes 10 and element 3 becomes 13, the first and last of the 8 x 4 x 4 = 128
  // output bytes.
  libs.network = [](const InputAt& input, int x, int y, int element) { return input(x, y, 2) + element; };

  using Desc = image_tensor_desc_t;
  const Desc in_desc = {
      .height = 4, .width = 8, .depth = 3, .bpp_num = 1, .bpp_denom = 1, .stride_align = 1, .plane_align = 1};
  Desc out_desc = in_desc;
  out_desc.depth = 4;
  const Buffer in_memory(1024, 10), out_memory(128);
  const image_tensor_buf_t in_buf = {in_memory.data(), 1024}, out_buf = {out_memory.data(), 128};
  image_tensor_t in, out;
  ASSERT_EQ(image_tensor_init(&out, &out_desc, &out_buf), ZOX_OK);

  const struct {
    // Each case breaks one property. Depth 4 makes the volume 128 instead of 96. A stride
    // alignment of 16 pads the 24-byte rows to 32, and a plane alignment of 64 pads the 32-byte
    // planes to 64: the volume still matches, but the data is no longer contiguous.
    void (*spoil)(Desc&);
    const char* text;
  } cases[] = {
      {[](Desc& d) { d.depth = 4; }, "check_volume_match: Tensor volume 128 mismatches expected tensor volume 96\n"},
      {[](Desc& d) { d.bpp_num = 2; }, "check_bpp_match: Tensor Bpp 2 does not match expected Neml bpp 1\n"},
      {[](Desc& d) { d.bpp_denom = 2; }, "check_bpp_match: Fractional tensor bpp not supported with Neml\n"},
      {[](Desc& d) { d.stride_align = 16; }, "check_tensor_tp: Tensor must be tightly packed\n"},
      {[](Desc& d) { d.depth_layout = IMAGE_TENSOR_PLANAR, d.plane_align = 64; },
       "check_tensor_tp: Tensor must be tightly packed\n"},
  };
  for (const auto& c : cases) {
    Desc desc = in_desc;
    c.spoil(desc);
    // This has to succeed for the spoiled descriptors too, so that the refusal comes from the
    // module. The 1024 bytes leave room for the padding.
    ASSERT_EQ(image_tensor_init(&in, &desc, &in_buf), ZOX_OK);
    log.Clear();
    EXPECT_EQ(zox_neml_module_process(&module, "graph0", &in, 1, &out, 1), ZOX_FAILED);
    EXPECT_EQ(log.Text(), std::string(c.text) +
                              "fill_tensor: Provided tensor not compliant with info\n"
                              "fill_tensor: Failed to process tensor 0\n");
  }

  ASSERT_EQ(image_tensor_init(&in, &in_desc, &in_buf), ZOX_OK);
  // Only one tensor stands behind the pointer, so the count has to be refused before a second one
  // is read.
  EXPECT_EQ(zox_neml_module_process(&module, "graph0", &in, 1, &out, 2), ZOX_FAILED);
  EXPECT_TRUE(log.Contains("fill_tensor: Number of received tensors 2 mismatches number of expected tensors 1\n"));
  EXPECT_EQ(zox_neml_module_process(&module, "graph0", &in, 1, &out, 1), ZOX_OK);
  EXPECT_EQ(out_memory[0], 10);
  EXPECT_EQ(out_memory[127], 13);
  zox_neml_unload_module(&module);
  EXPECT_EQ(libs.contexts, 0);
  zox_neml_destroy(&handle);
}

}  // namespace
}  // namespace test
