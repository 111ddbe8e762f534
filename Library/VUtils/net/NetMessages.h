#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What addresses, name look-ups and sockets report beside errno values.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "Library/VUtils/net/NetMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kNetMessages;
