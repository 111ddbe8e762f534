#pragma once

#include "Library/VUtils/messages/MessageList.h"

namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "httpsd/message/HttpMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kHttpMessages;

// The title of the answer to a request that can't be read.
inline constexpr char kMalformedTitle[] = "Malformed Protocol Request";
