#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What only the SSH-1 client reports.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "keyassist/ssh1/transport/Ssh1Reports.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSsh1Messages;
