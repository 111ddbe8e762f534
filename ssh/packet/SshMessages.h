#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the SSH library reports: its transport, key exchanges, keys and key files.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "ssh/packet/SshMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSshMessages;
