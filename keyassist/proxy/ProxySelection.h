#pragma once

#include "Library/VUtils/loop/ISelector.h"
#include "Library/VUtils/net/ISocket.h"
#include "keyassist/proxy/ProxySettings.h"

// The socket to connect with: one of the settings' kind around `plain`, or else `plain` itself.
SocketPointer CreateProxySocket(const ProxySettings& settings, SocketPointer plain,
                                IDeferredProcedureDispatcher* dispatcher);
