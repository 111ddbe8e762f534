#pragma once

#include "Library/VUtils/net/ISocket.h"
#include "server/interfaces/IUser.h"

// Sockets that belong to the user, with all that they accept, so that firewalls and ident don't
// take him for the daemon.
SocketFactory GetUserSockets(const UserPointer& user);
