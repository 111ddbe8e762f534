#pragma once

#include "Library/VUtils/messages/MessageList.h"

// The messages about key files.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "ssh/keys/KeyFileMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kKeyFileMessages;
