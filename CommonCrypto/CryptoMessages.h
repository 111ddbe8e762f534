#pragma once

#include "Library/VUtils/messages/MessageList.h"

// Failures of the cryptographic utilities. They share the SSH library's facility.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "CommonCrypto/CryptoMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kCryptoMessages;
