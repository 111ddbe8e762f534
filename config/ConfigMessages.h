#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What is found wrong with the configuration as a whole.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "config/ConfigMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kConfigMessages;
