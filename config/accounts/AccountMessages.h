#pragma once

#include "Library/VUtils/messages/MessageList.h"

// Messages about the internal user database and access lists.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "config/accounts/AccountMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kAccountMessages;
