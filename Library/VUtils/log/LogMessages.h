#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What log destinations tell of their own failures.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "Library/VUtils/log/LogMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kLogMessages;
