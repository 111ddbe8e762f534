#pragma once

#include <functional>

#include "Library/VUtils/net/IHostnameResolver.h"
#include "Library/VUtils/objects/VUnknown.h"

// Gives every look-up a thread of its own, or does it on the spot when there can't be another
// thread. Outcomes arrive in the order in which the look-ups end.
//
// These threads are never joined: the process can end while a name server keeps one of them
// waiting, and a forked child, which doesn't have them, can drop the outcomes it inherits.
class VHostnameResolver final : public VUnknown<IHostnameResolver> {
 public:
  void ResolveName(IHostnameResolverSink* sink, void* context, const char* host, uint16_t port,
                   int protocol, IDeferredProcedureDispatcher* dispatcher = nullptr) override;
  void ResolveAddress(IHostnameResolverSink* sink, void* context, const IInternetAddress* address,
                      IDeferredProcedureDispatcher* dispatcher = nullptr) override;
};
