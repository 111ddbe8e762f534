#pragma once

#include "Library/VUtils/net/ISocket.h"
#include "server/interfaces/IUser.h"

// Makes sockets that belong to the user, as do the connections that they accept. So firewalls and
// ident don't take them for the daemon's.
SocketFactory GetUserSocketFactory(const UserPointer& user);
