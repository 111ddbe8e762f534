/*
 * Answers a server's identification line with the client's own, after checking that the version
 * has the form digit, dot, digit.
 */
#include "keyassist/ssh1/transport/Identification.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "ssh/packet/SshMessages.h"

namespace SSH1 {

static bool IsDigit(char c) {
  return c >= '0' && c <= '9';
}

VString AnswerIdentification(const VString& line, VReportMessageParams& error) {
  constexpr long kOldestMinor = 3, kOwnMinor = 5;
  const std::string_view rest = std::string_view(line).substr(sizeof "SSH-" - 1);
  const std::string version(rest.substr(0, rest.find('-')));
  // Without a second '-', find gives npos and version equals rest, which is refused.
  if (version == rest || version.size() < 3 || !IsDigit(version[0]) || version[1] != '.' ||
      !IsDigit(version[2])) {
    error = VReportMessageParams(msg::IdentificationInvalid).With(line);
    return {};
  }
  const long minor = strtol(&version[2], nullptr, 10);
  if (version[0] != '1' || minor < kOldestMinor) {
    error = VReportMessageParams(msg::ProtocolVersionMismatch).With("1.3 - 1.99").With(version);
    return {};
  }
  // For "SSH-1.99-x" the minor is 99, so the answer is "SSH-1.5-1.0"; for 1.3 it keeps 3.
  return ("SSH-1." + std::to_string(std::min(minor, kOwnMinor)) + "-1.0").c_str();
}

}  // namespace SSH1
