#pragma once

#include "Library/VUtils/net/ISocket.h"
#include "Library/VUtils/text/VBasicString.h"
#include "server/daemon/ListenSockets.h"

// For connections of port scans, health checks and floods, which need no process of their own.

// Whether the client has closed the new connection already, and waits for no answer.
bool HasClientLeft(ISocket& socket, const ListenEntry& entry);
// Sends the client the greeting, which may be empty, and closes the socket at once: a process that
// is forked later would keep the connection open.
void DismissClient(ISocket& socket, const VString& greeting);
