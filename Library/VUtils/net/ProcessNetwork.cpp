/*
 * Holds the resolver in one global pointer, null until it is set, and creates each server socket
 * on the selector of the process's loop.
 */
#include "Library/VUtils/net/ProcessNetwork.h"

#include "Library/VUtils/loop/ProcessLoop.h"
#include "Library/VUtils/net/VSelectSocket.h"

static VUnknownPointer<IHostnameResolver> g_resolver;

IHostnameResolver* GetServerHostnameResolver() {
  return g_resolver.Get();
}

void SetServerHostnameResolver(IHostnameResolver* resolver) {
  g_resolver = resolver;
}

SocketPointer CreateServerSocket() {
  return SocketPointer(new VSelectSocket(GetSelector()));
}
