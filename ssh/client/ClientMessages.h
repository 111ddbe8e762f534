#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What a client reports while it logs in.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "ssh/client/ClientMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSshClientMessages;
