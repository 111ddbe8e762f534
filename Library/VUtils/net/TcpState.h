#pragma once

#include "Library/VUtils/net/ISocket.h"

// What the kernel knows of a TCP connection, without reading from it. Other sockets answer false
// and 0.

bool HasPeerHungUp(ISocket& socket);
bool HasPeerSentData(ISocket& socket);             // ever
uint64_t GetUnacknowledgedBytes(ISocket& socket);  // written, and not yet at the peer; an estimate
