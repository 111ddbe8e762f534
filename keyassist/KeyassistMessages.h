#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What keyassist says to its user.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "keyassist/KeyassistMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kKeyassistMessages;
