/*
 * Keeps a process-wide list of service names with their factories, from which CreateGlobalService
 * builds a service for a transport. There is no lock, so calls must not overlap.
 */
#include "ssh/transport/Service.h"

#include <algorithm>
#include <vector>

namespace SSH2 {

struct GlobalService {
  VString name;
  ServiceFactory create;
};

static std::vector<GlobalService>& GetServices() {
  // Created at first use, so services can be registered even while other static objects are being
  // initialized.
  static std::vector<GlobalService> services;
  return services;
}

void RegisterServerService(const char* name, ServiceFactory factory) {
  // A name stays unique: registering it again replaces its factory.
  const auto known = std::ranges::find(GetServices(), name, &GlobalService::name);
  if (known != GetServices().end()) {
    known->create = std::move(factory);
  } else {
    GetServices().push_back({name, std::move(factory)});
  }
}

VUnknownPointer<Service> CreateGlobalService(const char* name, IPacketPump& pump) {
  pump.Trace(kLevelServices, L"Searching for %1!hs! in global service map", name);
  for (const GlobalService& service : GetServices()) {
    pump.Trace(kLevelServiceSearch, L"...Considering %1!hs! in global service map", service.name);
    if (service.name == name) return service.create(pump);
  }
  pump.Trace(kLevelServices, L"%1!hs! not found in global service map", name);
  return {};
}

void ClearGlobalServiceMap() {
  GetServices().clear();
}

}  // namespace SSH2
