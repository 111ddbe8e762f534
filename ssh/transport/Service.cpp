#include "ssh/transport/Service.h"

#include <algorithm>
#include <vector>

namespace SSH2 {
namespace {

struct GlobalService {
  bool isServer;
  VString name;
  ServiceFactory create;
};

std::vector<GlobalService>& GetServices() {
  static std::vector<GlobalService> services;
  return services;
}

void Register(bool isServer, const char* name, ServiceFactory factory) {
  for (GlobalService& service : GetServices()) {
    if (service.isServer != isServer || service.name != name) continue;
    service.create = std::move(factory);
    return;
  }
  GetServices().push_back({isServer, name, std::move(factory)});
}

}  // namespace

void RegisterClientService(const char* name, ServiceFactory factory) {
  Register(false, name, std::move(factory));
}

void RegisterServerService(const char* name, ServiceFactory factory) {
  Register(true, name, std::move(factory));
}

VUnknownPointer<Service> CreateGlobalService(const char* name, bool isServer, IPacketPump& pump) {
  pump.Trace(kLevelServices, L"Searching for %1!hs! in global service map", name);
  for (const GlobalService& service : GetServices()) {
    pump.Trace(kLevelServiceSearch, L"...Considering %1!hs! in global service map", service.name);
    if (service.isServer == isServer && service.name == name) return service.create(pump);
  }
  pump.Trace(kLevelServices, L"%1!hs! not found in global service map", name);
  return {};
}

void ClearGlobalServiceMap() {
  GetServices().clear();
}

}  // namespace SSH2
