#pragma once

#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/text/VBasicString.h"
#include "server/daemon/ListenSockets.h"

// Port scans, health checks and floods leave connections that need no process any more.

// Whether nothing can come of the new connection: its client has ended his side, or reset it.
bool HasClientLeft(ISocket& socket, const ListenEntry& entry);
// Tells the client the greeting, which may be empty, and closes the socket. At once: a process that
// is forked meanwhile would keep the connection open.
void DismissClient(ISocket& socket, const VString& greeting);
