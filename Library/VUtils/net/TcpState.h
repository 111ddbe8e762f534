#pragma once

#include "Library/VUtils/net/ISocket.h"

// What the kernel knows of a TCP connection, without reading from it. Other sockets answer false
// and 0.

bool HasPeerHungUp(ISocket& socket);  // it sends no more, or the socket is closed
// Since the peer's last packet, while it has yet to acknowledge something; else 0.
uint32_t GetMsUnacknowledged(ISocket& socket);
uint64_t GetUnacknowledgedBytes(ISocket& socket);  // written, and not yet at the peer; an estimate
