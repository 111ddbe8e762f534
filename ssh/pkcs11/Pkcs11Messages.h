#pragma once

#include "Library/VUtils/messages/MessageList.h"

// Why a key on a token can't be used.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "ssh/pkcs11/Pkcs11Messages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kPkcs11Messages;
