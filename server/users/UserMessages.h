#pragma once

#include "Library/VUtils/messages/MessageList.h"

// Messages about users: identity, log-ins, PAM, and the programs started for them.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/users/UserMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kUserMessages;
