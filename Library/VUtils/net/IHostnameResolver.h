#pragma once

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/net/IInternetAddress.h"
#include "Library/VUtils/reports/VReportMessageParams.h"

class IHostnameResolverSink : public IUnknown {
 public:
  // Called once for each request, on the dispatcher's thread. Both records last for the call only.
  virtual void OnResolved(void* context, const IReportMessageParams* status,
                          const HostnameResolution* result) = 0;
};

// Asynchronous name look-ups. The sink is called on `dispatcher`, or on the process's event loop
// when that is null. A request can't be cancelled and holds a reference to its sink.
class IHostnameResolver : public IUnknown {
 public:
  // Protocol 6 asks for stream addresses, 17 for datagram ones, 0 for any.
  virtual void ResolveName(IHostnameResolverSink* sink, void* context, const char* host,
                           uint16_t port, int protocol,
                           IDeferredProcedureDispatcher* dispatcher = nullptr) = 0;
  virtual void ResolveAddress(IHostnameResolverSink* sink, void* context,
                              const IInternetAddress* address,
                              IDeferredProcedureDispatcher* dispatcher = nullptr) = 0;
};
