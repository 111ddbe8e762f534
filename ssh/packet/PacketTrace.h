#pragma once

#include <cstdint>
#include <span>

#include "ssh/packet/IDebugOutput.h"

namespace SSH2 {

enum class ChannelData { Show, Hide };

// The hex dump of a message, SSH-1 or SSH-2, with its secrets shown as "XXXXXXXX": passwords and
// answers always, the data of channels where it is to be hidden. Nothing that was sent or received
// reaches a trace but through here. Of a message that holds secrets only the fields that can be
// read are shown, so a malformed one gives none away.
VUnicodeString FormatPayload(std::span<const uint8_t> payload, ChannelData channelData);

// Traces that dump after `prefix`, which may be null; with a debug level above 15 to the process's
// trace file too. `payload` begins with the message number.
void TracePayload(std::span<const uint8_t> payload, ChannelData channelData, int level,
                  const wchar_t* prefix, IDebugOutput& output);

}  // namespace SSH2
