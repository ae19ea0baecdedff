// The table of network modules.
#include "super_res_networks.h"

uint32_t super_res_networks_get_api_version() { return SUPER_RES_NETWORKS_API_VERSION; }

uint32_t super_res_networks_get_num_nn_modules() { return 0; }

const super_res_nn_module_desc_t* super_res_networks_get_nn_module_desc_grp() { return nullptr; }
