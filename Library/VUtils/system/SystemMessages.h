#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What files, templates, time and the console report.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "Library/VUtils/system/SystemMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSystemMessages;
