// Power requests. No clock changes here: the requests are reported, and their clients counted.
#include <algorithm>
#include <array>
#include <cerrno>
#include <mutex>

#include "platform_test.h"
#include "plon.h"

namespace {

// Keeps a register of the clients that have made a power request, and reports requests to a test's
// sink. PLON_power_set enters a client through Accept, PLON_power_destroy_client removes it
// through Forget, and both reach the array under one mutex. The reports are made after that mutex
// is released.
constexpr std::array kKnownTypes = {PLON_POWER_MIPS_BW, PLON_POWER_APPTYPE, PLON_POWER_DCVS, PLON_POWER_BURST,
                                    PLON_POWER_PUMO_CLOCK};

// A client comes and goes with every stream, so they have fixed places. Null: free.
std::array<const void*, 256> clients;
std::mutex clients_mutex;  // guards clients

// The type comes first, so an unknown one registers nobody. The client's own place is sought
// through the whole array before a free one, as a free place may lie ahead of it and the client
// would then be entered twice.
int Accept(const void* client, uint8_t type) {
  if (std::find(kKnownTypes.begin(), kKnownTypes.end(), type) == kKnownTypes.end()) return EINVAL;
  std::lock_guard<std::mutex> lock(clients_mutex);
  auto place = std::find(clients.begin(), clients.end(), client);
  if (place == clients.end()) place = std::find(clients.begin(), clients.end(), nullptr);
  if (place == clients.end()) return ENOSPC;
  *place = client;
  return 0;
}

bool Forget(const void* client) {
  std::lock_guard<std::mutex> lock(clients_mutex);
  const auto place = std::find(clients.begin(), clients.end(), client);
  if (place == clients.end()) return false;
  *place = nullptr;
  return true;
}

}  // namespace

// A forced result replaces Accept, so the client is not registered even if that result is 0.
// Refused requests are reported too, with `accepted` false.
int PLON_power_set(void* context, void* request) {
  const std::optional<int32_t> forced = platform_enter(__func__);
  if (context == nullptr || request == nullptr) return EINVAL;
  PlatformPowerRequest event{.client = context};
  std::memcpy(event.bytes.data(), request, event.bytes.size());
  const int status = forced ? *forced : Accept(context, event.bytes[0]);
  event.accepted = status == 0;
  PlatformSink<PlatformPowerRequest>::Report(event);
  return status;
}

int PLON_power_destroy_client(void* context) {
  if (auto forced = platform_enter(__func__)) return *forced;
  if (context == nullptr || !Forget(context)) return ENOENT;
  PlatformSink<PlatformPowerEnd>::Report({context});
  return 0;
}

uint32_t platform_power_clients() {
  std::lock_guard<std::mutex> lock(clients_mutex);
  return clients.size() - std::count(clients.begin(), clients.end(), nullptr);
}
