#pragma once

#include "Library/VUtils/messages/MessageList.h"

// Of the internal user database and of access lists.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "config/accounts/AccountMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kAccountMessages;
