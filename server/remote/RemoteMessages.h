#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the connections of remote roots tell clients and the log.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/remote/RemoteMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kRemoteMessages;
