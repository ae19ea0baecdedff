// A neural runtime and a network library for tests, served in place of the real ones. Change their public fields before
// the calls that read them. Their one network answers what `network` says.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <deque>
#include <functional>
#include <string>
#include <vector>

#include "neml.h"
#include "super_res_networks.h"
#include "support/served_library.h"

namespace test {

// A channel of the input at a place; places outside are moved to the nearest one inside.
using InputAt = std::function<int(int x, int y, int channel)>;
// An element of the output for the block of input pixels whose top left is (x, y). 128 adds nothing.
using Network = std::function<uint8_t(const InputAt& input, int x, int y, int element)>;

class FakeNetworks {
 public:
  struct Module {
    uint32_t num, den, width, height;
    uint32_t cost = 1;
    uint32_t enabled = 1;
  };

  FakeNetworks() : FakeNetworks({{2, 1, 128, 96}, {3, 1, 128, 96}, {3, 2, 128, 96}}) {}
  explicit FakeNetworks(const std::vector<Module>& modules) {
    self_ = this;
    for (const Module& module : modules) Add(module);
  }

  // The runtime
  uint32_t num_providers = 1;
  neml_result_t backend_result = 0;
  std::atomic<neml_result_t> next_execute_result{0};
  Network network = [](const InputAt&, int, int, int) { return 128; };
  int logs = 0, backends = 0, contexts = 0;  // alive
  int executions = 0;
  std::string last_graph;

  // The networks: "graph0", "graph1" ... A module without a binary is damaged.
  uint32_t api_version = SUPER_RES_NETWORKS_API_VERSION;
  std::vector<super_res_nn_module_desc_t> descs;

  ServedLibrary runtime{NEML_LIBRARY, {{"NemlInterface_getProviders", Symbol(GetProviders)}}};
  ServedLibrary networks{
      SUPER_RES_NETWORKS_LIBRARY,
      {{"super_res_networks_get_api_version", Symbol(+[] { return self_->api_version; })},
       {"super_res_networks_get_num_nn_modules", Symbol(+[]() -> uint32_t { return self_->descs.size(); })},
       {"super_res_networks_get_nn_module_desc_grp", Symbol(+[] { return self_->descs.data(); })}}};

 private:
  struct Storage {
    std::string name;
    std::array<uint32_t, 4> in_dims, out_dims;
    neml_tensor_t in, out;
  };

  void Add(const Module& m) {
    Storage& s = storage_.emplace_back(Storage{"graph" + std::to_string(descs.size()),
                                               {1, m.height, m.width, 3},
                                               {1, m.height / m.den, m.width / m.den, m.num * m.num}});
    s.in = {.data_type = NEML_DATA_TYPE_UFIXED_8, .rank = 4, .dimensions = s.in_dims.data()};
    s.out = {.data_type = NEML_DATA_TYPE_UFIXED_8,
             .scale = 1.0f / 256,
             .offset = -128,
             .rank = 4,
             .dimensions = s.out_dims.data()};
    descs.push_back({{&s, 1, &s.in, 1, &s.out, 1}, s.name.c_str(), m.width, m.height, m.num, m.den, m.cost, m.enabled});
  }

  static neml_result_t Create(int& alive, neml_handle_t* handle, neml_result_t result = 0) {
    if (result == 0) *handle = &++alive;
    return result;
  }

  static neml_result_t Free(neml_handle_t alive) {
    --*static_cast<int*>(alive);
    return 0;
  }

  static neml_result_t Execute(neml_handle_t, const neml_tensor_t* in, uint32_t, neml_tensor_t* out, uint32_t, void*,
                               void*) {
    if (const neml_result_t result = self_->next_execute_result.exchange(0)) return result;
    ++self_->executions;
    const InputAt input = [in](int x, int y, int channel) {
      const int width = in->dimensions[2], height = in->dimensions[1];
      return static_cast<uint8_t*>(in->data)[(std::min(y, height - 1) * width + std::min(x, width - 1)) * 3 + channel];
    };
    const uint32_t den = in->dimensions[2] / out->dimensions[2];
    auto* next = static_cast<uint8_t*>(out->data);
    for (uint32_t y = 0; y < out->dimensions[1]; ++y) {
      for (uint32_t x = 0; x < out->dimensions[2]; ++x) {
        for (uint32_t i = 0; i < out->dimensions[3]; ++i) *next++ = self_->network(input, x * den, y * den, i);
      }
    }
    return 0;
  }

  static neml_result_t GetProviders(const neml_provider_t*** list, uint32_t* count) {
    static const neml_provider_t provider = {
        .backend_create =
            [](neml_handle_t, const void*, neml_handle_t* backend) {
              return Create(self_->backends, backend, self_->backend_result);
            },
        .get_api_version = [](neml_version_t* version) -> neml_result_t {
          *version = {4, 5, 6};
          return 0;
        },
        .backend_free = Free,
        .context_create_from_binary =
            [](neml_handle_t, void*, const void*, const void* binary, uint64_t, neml_handle_t* context, void*) {
              return Create(self_->contexts, context, binary != nullptr ? 0 : 77);
            },
        .context_free = [](neml_handle_t context, void*) { return Free(context); },
        .graph_retrieve = [](neml_handle_t, const char* name, neml_handle_t*) -> neml_result_t {
          self_->last_graph = name;
          return 0;
        },
        .graph_execute = Execute,
        .log_create = [](void*, uint32_t, neml_handle_t* log) { return Create(self_->logs, log); },
        .log_free = Free,
    };
    static const neml_provider_t* providers[] = {&provider, &provider};
    *list = providers;
    *count = self_->num_providers;
    return 0;
  }

  static inline FakeNetworks* self_;
  std::deque<Storage> storage_;
};

}  // namespace test
