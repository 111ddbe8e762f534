#pragma once

#include "Library/VUtils/messages/MessageList.h"

// Failures of the cryptographic utilities.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "CommonCrypto/CryptoMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kCryptoMessages;
