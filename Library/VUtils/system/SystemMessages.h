/*
 * Makes a named constant of each message number, from the definitions that also fill the table.
 */
#pragma once

#include "Library/VUtils/messages/MessageList.h"

namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "Library/VUtils/system/SystemMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSystemMessages;
