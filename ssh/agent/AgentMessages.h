#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the client of a key agent reports.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "ssh/agent/AgentMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kSshAgentMessages;
