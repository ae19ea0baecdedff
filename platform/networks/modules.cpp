// The table of network modules. A scale has one network, which is offered in several sizes: the runtime computes the
// whole tensor, however small the picture is.
#include <array>
#include <iterator>

#include "networks/weights.h"
#include "super_res_networks.h"

namespace {

// Builds the table of module descriptors at compile time. A Network gathers what one stored graph
// says about itself, a Module joins it to one input size and derives the output size, and Desc()
// turns that into the public descriptor. The descriptors point into the modules, and the modules
// at the stored weights, so all of these need static storage. The exported functions at the end
// just hand out the finished array and its length.
struct Network {
  template <class Binary>
  constexpr Network(uint32_t num, const Binary& stored)
      : binary(&stored),
        size(sizeof stored),
        name(stored.graph.name),
        num(num),
        den(stored.graph.block),
        weights(stored.CountWeights()) {}

  const void* binary;
  uint32_t size;
  const char* name;
  uint32_t num, den;
  uint64_t weights;
};

constexpr Network k2Over1(2, networks::kScale2Over1);
constexpr Network k3Over1(3, networks::kScale3Over1);
constexpr Network k3Over2(3, networks::kScale3Over2);

// It points into itself, and so does its descriptor.
class Module {
 public:
  // With num 3 and den 2, an input of 1920 x 1088 gives 960 x 544 cells of 9 values: a cell covers
  // den x den input pixels and holds num x num output pixels. The divisions drop a remainder, so
  // width and height must be multiples of den.
  constexpr Module(const Network& network, uint32_t width, uint32_t height)
      : network_(network),
        in_dims_{1, height, width, 3},
        out_dims_{1, height / network.den, width / network.den, network.num * network.num},
        in_{.data_type = NEML_DATA_TYPE_UFIXED_8, .scale = 1.0f / 256, .rank = 4, .dimensions = in_dims_},
        out_{.data_type = NEML_DATA_TYPE_UFIXED_8,
             .scale = 1.0f / 256,
             .offset = -128,
             .rank = 4,
             .dimensions = out_dims_} {}
  Module(const Module&) = delete;

  // The weights are 64 bits wide, so the product for the cost does not overflow in 32: 50,000
  // weights at 960 x 544 cells make 26,112.
  constexpr super_res_nn_module_desc_t Desc() const {
    return {
        .neml = {network_.binary, network_.size, &in_, 1, &out_, 1},
        .graph_name = network_.name,
        .max_in_width = in_dims_[2],
        .max_in_height = in_dims_[1],
        .scale_num = network_.num,
        .scale_den = network_.den,
        .cost = uint32_t(network_.weights * out_dims_[1] * out_dims_[2] / 1'000'000),  // millions of multiplications
        .enabled = 1};
  }

 private:
  Network network_;
  uint32_t in_dims_[4], out_dims_[4];
  neml_tensor_t in_, out_;
};

// Nothing is wider than 2432, the longest row that the session's chroma planes hold.
constexpr Module kModules[] = {
    {k2Over1, 640, 384},   {k2Over1, 1024, 576},  {k2Over1, 1280, 736},  {k2Over1, 768, 1280},
    {k2Over1, 1920, 1088}, {k2Over1, 1152, 1920}, {k2Over1, 1920, 1920},

    {k3Over1, 640, 384},   {k3Over1, 1280, 736},  {k3Over1, 768, 1280},  {k3Over1, 1280, 1280},

    {k3Over2, 1024, 576},  {k3Over2, 1280, 736},  {k3Over2, 768, 1280},  {k3Over2, 1920, 1088},
    {k3Over2, 1152, 1920}, {k3Over2, 2432, 1376}, {k3Over2, 2432, 2432},
};

// Takes its length from kModules, so a new row there needs no other change.
constexpr auto kDescs = [] {
  std::array<super_res_nn_module_desc_t, std::size(kModules)> descs{};
  for (size_t i = 0; i < descs.size(); ++i) descs[i] = kModules[i].Desc();
  return descs;
}();

}  // namespace

uint32_t super_res_networks_get_api_version() { return SUPER_RES_NETWORKS_API_VERSION; }

uint32_t super_res_networks_get_num_nn_modules() { return kDescs.size(); }

const super_res_nn_module_desc_t* super_res_networks_get_nn_module_desc_grp() { return kDescs.data(); }
