#pragma once

#include "Library/VUtils/net/ISocket.h"

// Closes a socket whose writes have completed, but whose peer may still send. The kernel answers
// input on a closed socket with a reset and drops what it has not delivered yet. So until the peer
// has received everything, or stalls for a minute, this becomes the socket's sink, discards its
// input and keeps the process alive.
void CloseWhenDelivered(const SocketPointer& socket);
