#pragma once

#include "server/interfaces/IUser.h"

// The user object of a session.
UserPointer CreateUser(uint32_t sessionId);
