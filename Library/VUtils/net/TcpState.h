#pragma once

#include "Library/VUtils/net/ISocket.h"

// What the kernel knows of a TCP connection, without reading from it. Other sockets answer false
// and 0.

bool HasPeerHungUp(ISocket& socket);  // he has ended his side at least, or the socket is closed
// Whoever has ended only his side still waits for an answer, and looks like one who has left until
// he is sent something. So this is true a few seconds after the last sign of him.
bool HasPeerLeft(ISocket& socket);
bool HasPeerSentData(ISocket& socket);     // ever
uint32_t GetMsSinceData(ISocket& socket);  // that he has sent
// Since his last sign, while he has yet to acknowledge something that was sent; else 0.
uint32_t GetMsUnacknowledged(ISocket& socket);
uint64_t GetUnacknowledgedBytes(ISocket& socket);  // written, and not yet at the peer; an estimate
uint64_t GetUnsentBytes(ISocket& socket);          // written, and still here; also after a reset

// Has the system ask for a sign of life whenever the peer is silent. If none comes for about 15
// seconds, the connection ends as one that has timed out. But it doesn't ask while something is on
// its way to him: it repeats that, after minutes at last, and GetMsUnacknowledged tells more.
void ProbePeer(ISocket& socket);
void LeavePeerAlone(ISocket& socket, bool keepAlive);  // again
