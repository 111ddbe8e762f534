#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What sessions tell of their connections, whatever the protocol.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/session/SessionMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSessionMessages;
