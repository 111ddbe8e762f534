#pragma once

#include "Library/VUtils/net/ISocket.h"

// The process's host-name resolver, set by the program at start-up after its event loop. No
// reference is added.
IHostnameResolver* GetServerHostnameResolver();
void SetServerHostnameResolver(IHostnameResolver* resolver);

// A new socket on the process's event loop, to listen or to connect.
SocketPointer CreateServerSocket();
