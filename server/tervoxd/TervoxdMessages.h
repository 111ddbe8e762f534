#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the SSH daemon tells of its keys and sessions.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/tervoxd/TervoxdMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kTervoxdMessages;
