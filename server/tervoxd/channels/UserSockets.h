#pragma once

#include "Library/VUtils/net/ISocket.h"
#include "server/interfaces/IUser.h"

// Makes sockets that belong to the user, so that firewalls and ident don't take them for the
// daemon's. The same holds for the connections that they accept.
SocketFactory GetUserSockets(const UserPointer& user);
