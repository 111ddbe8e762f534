#pragma once

#include "Library/VUtils/messages/MessageList.h"

// Failures of hashes, ciphers and the other algorithms that are chosen by name.
namespace msg {
#define MESSAGE(id, name, text) inline constexpr uint32_t name = id;
#include "ssh/algorithms/AlgorithmMessages.def"
#undef MESSAGE
}  // namespace msg

extern const MessageList kAlgorithmMessages;
