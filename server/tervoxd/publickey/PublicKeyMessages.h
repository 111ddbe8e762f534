#pragma once

#include "Library/VUtils/messages/MessageList.h"

// What the managing of public keys tells clients and the log.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "server/tervoxd/publickey/PublicKeyMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kPublicKeyMessages;
