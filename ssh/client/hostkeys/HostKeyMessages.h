#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What a client reports about the host keys of servers.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "ssh/client/hostkeys/HostKeyMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSshHostKeyMessages;
