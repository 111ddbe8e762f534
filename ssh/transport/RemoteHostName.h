#pragma once

#include <vector>

#include "Library/VUtils/net/ISocket.h"
#include "ssh/packet/IDebugOutput.h"

namespace SSH2 {

// The peer's host name, looked up once for all callers.
class RemoteHostName {
 public:
  explicit RemoteHostName(IDebugOutput& trace) : trace_(trace) {}

  // True when the look-up is done; `name` is empty when it found none. Otherwise `waiter`, which
  // may be null, is called later. `resolverSink` must forward the resolver's result to OnResolved.
  bool Get(ISocket* socket, IHostnameResolverSink* resolverSink, IHostnameResolverSink* waiter,
           void* context, IDeferredProcedureDispatcher* dispatcher, VString& name);
  void OnResolved(const IReportMessageParams* status, const HostnameResolution* result);

 private:
  struct Waiter {
    VUnknownPointer<IHostnameResolverSink> sink;
    void* context;
  };

  void Record(const IReportMessageParams* status, const VString& found);

  IDebugOutput& trace_;
  bool resolved_ = false;
  VString name_;
  VString nameFromConnect_;  // what the client found when it connected; used if name_ isn't found
  std::vector<Waiter> waiters_;
};

}  // namespace SSH2
