#pragma once

#include <cstdint>
#include <span>

#include "ssh/packet/IDebugOutput.h"

namespace SSH2 {

enum class ChannelData { Show, Hide };

// The length and padding length of an SSH-2 packet, which dumps show before the payload. A packet
// that is still to be encoded has zeros there.
inline constexpr uint8_t kUnfilledHeader[5] = {};

// The hex dump of `header` and an SSH-1 or SSH-2 message. Passwords and keyboard-interactive
// answers are always shown as "XXXXXXXX", channel data when it is to be hidden. Every packet trace
// goes through here. Of a malformed message with secrets, only the fields that parse are shown.
VUnicodeString FormatPayload(std::span<const uint8_t> payload, ChannelData channelData,
                             std::span<const uint8_t> header = {});

// Traces the dump of FormatPayload after `prefix`, which may be null; from kLevelTraceFile on also
// to the process's trace file. `payload` begins with the message number.
void TracePayload(std::span<const uint8_t> payload, ChannelData channelData, int level,
                  const wchar_t* prefix, IDebugOutput& output,
                  std::span<const uint8_t> header = kUnfilledHeader);

}  // namespace SSH2
