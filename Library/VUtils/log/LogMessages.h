#pragma once

#include "Library/VUtils/messages/MessageList.h"

// Messages for the failures of log destinations.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "Library/VUtils/log/LogMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kLogMessages;
