#pragma once

#include <string_view>

#include "Library/VUtils/reports/VReportMessageParams.h"
#include "ssh/packet/IDebugOutput.h"
#include "ssh/packet/IRemoteCapabilities.h"

namespace SSH2 {

// The peer's identification line, «SSH-2.0-OpenSSH_9.2p1 Debian». All texts are safe to log: bytes
// outside printable ASCII have become ".".
struct RemoteIdentification {
  VString protocolVersion;  // 2.0
  VString software;         // OpenSSH_9.2p1
  VString comments;
  uint32_t capabilities = IRemoteCapabilities::kDefault;

  VString GetSoftwareName() const;     // OpenSSH
  VString GetSoftwareVersion() const;  // 9.2p1; empty when the software tells none
};

// `line` has no line end. False with msg::IdentificationInvalid, or with
// msg::ProtocolVersionMismatch for a protocol other than 2.0 and 1.99. After a mismatch all of
// `out` but the capabilities is filled, for an SSH-1 client.
bool ParseRemoteIdentification(RemoteIdentification& out, std::string_view line,
                               VReportMessageParams& error);

// A text from the peer as logs and answers may show it: printable ASCII, cut after `longest`
// characters.
inline constexpr size_t kLongestShownText = 256;
VString MakePrintable(std::string_view text, size_t longest = kLongestShownText);

// Our identification line, «SSH-2.0-name_version comment». Empty parts are left out.
VString BuildIdentificationString(std::string_view name, std::string_view version,
                                  std::string_view comment);

// Traces what the bits of a capability word say.
void TraceCapabilities(uint32_t capabilities, IDebugOutput& output);

}  // namespace SSH2
