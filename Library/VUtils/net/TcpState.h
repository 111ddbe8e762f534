#pragma once

#include "Library/VUtils/net/ISocket.h"

// What the kernel knows of a TCP connection, without reading from it. Other sockets answer false
// and 0.

bool HasPeerHungUp(ISocket& socket);  // he has ended his side at least, or the socket is closed
// Whoever has ended only his side still waits for an answer, and looks like one who has left until
// he is sent something. So this is true a few seconds after the last sign of him.
bool HasPeerLeft(ISocket& socket);
bool HasPeerSentData(ISocket& socket);  // ever
// Since his last sign, while he has yet to acknowledge something that was sent; else 0.
uint32_t GetMsUnacknowledged(ISocket& socket);
uint64_t GetUnacknowledgedBytes(ISocket& socket);  // written, and not yet at the peer; an estimate
uint64_t GetUnsentBytes(ISocket& socket);          // written, and still here; also after a reset
