/*
 * Turns the peer's identification line into a RemoteIdentification and builds the line that goes
 * the other way. A received line is made printable first and then split at its first two hyphens
 * and the next blank, so the fields hold the printable form and not the raw bytes. Once the
 * protocol version is accepted, the software text is looked up in a table of wildcard patterns,
 * which changes the default capability word. A second table gives the trace lines for the bits of
 * such a word. Both tables are constant and the functions share no other state.
 */
#include "ssh/packet/RemoteIdentification.h"

#include <algorithm>
#include <string>

#include "Library/VUtils/text/Wildcard.h"
#include "ssh/packet/SshMessages.h"

namespace SSH2 {

using enum Capability;

// The order of the rows matters: "OpenSSH_2.3.0" also fits the general OpenSSH row, so the rows
// for old versions must stand before it.
static constexpr size_t kLongestLine = 253;  // RFC 4253: 255 with the line end

// Software whose capabilities differ from kDefault. Only the first pattern that matches counts.
static constexpr struct {
  const wchar_t* software;
  uint32_t clears;
  uint32_t sets;
} kPeers[] = {
    {L"OpenSSH_2.[0-4]*", CapabilityWord(Rekey, NewGroupExchange), 0},
    {L"OpenSSH_2.5.[0-2]*", CapabilityWord(Rekey, NewGroupExchange), 0},
    {L"OpenSSH*", CapabilityWord(SftpVersion4),
     CapabilityWord(CertificateAlgorithms, SymlinkTakesTargetFirst)},
    {L"dropbear*", 0, CapabilityWord(SymlinkTakesTargetFirst)},
    // Our client would ask for SFTP version 6, in which some of mod_sftp's listings never end.
    {L"mod_sftp*", CapabilityWord(SftpVersion4), CapabilityWord(SymlinkTakesTargetFirst)},
    {L"2.0.*", CapabilityWord(LongSha1MacKeys), 0},
    {L"2.1.0*", CapabilityWord(LongSha1MacKeys), 0},
    {L"2.2.0*", CapabilityWord(LongSha1MacKeys), 0},
    {L"2.3.0*", CapabilityWord(LongSha1MacKeys), 0},
    // These SFTP clients name a new link's target first only if the server is called OpenSSH.
    {L"AsyncSSH_*", 0, CapabilityWord(SymlinkInDraftOrder)},
    {L"libssh[-_]*", 0, CapabilityWord(SymlinkInDraftOrder)},
    {L"phpseclib_*", 0, CapabilityWord(SymlinkInDraftOrder)},
    {L"ssh2js*", 0, CapabilityWord(SymlinkInDraftOrder)},
};

static constexpr struct {
  Capability bit;
  const wchar_t* text;
} kCapabilityTexts[] = {
    {Rekey, L"CAP  : Remote can re-key"},
    {LanguageInPasswordChange, L"CAP  : Remote sends language in password change requests"},
    {ErrorTextInOpenFailure, L"CAP  : Remote sends error text in open failure packets"},
    {NameInServiceAccept, L"CAP  : Remote sends name in service accept packets"},
    {PortInX11Open, L"CAP  : Remote includes port number in x11 open packets"},
    {LongSha1MacKeys, L"CAP  : Remote uses 160 bit keys for SHA1 MAC"},
    {NewGroupExchange, L"CAP  : Remote supports new diffie-hellman group exchange messages"},
    {UnknownSftpExtensions, L"CAP  : Remote correctly handles unknown SFTP extensions"},
    {Utf8, L"CAP  : Remote correctly sends UTF8 where UTF8 is specified"},
    {GssapiOidWithHeader, L"CAP  : Remote correctly encodes OID for gssapi"},
    {ConnectedAddressInForwardedTcpip,
     L"CAP  : Remote correctly uses connected addresses in forwarded-tcpip requests"},
    {SftpVersion4, L"CAP  : Remote can do SFTP version 4"},
    {Sha1InX509RsaSignatures, L"CAP  : Remote uses SHA1 hash in RSA signatures for x.509v3"},
    {InvalidStatAttributes, L"CAP  : Remote does not send valid stat attributes"},
    {ServerSigAlgs, L"CAP  : Remote correctly reports server-sig-algs"},
    {SymlinkInDraftOrder, L"CAP  : Remote sends the new link before its target"},
    {SymlinkTakesTargetFirst, L"CAP  : Remote takes the target of a new link first"},
};

// Peers that fit no row keep the defaults. The pattern sees the software field alone, without the
// comments after the blank.
static uint32_t FindCapabilities(const VString& software) {
  const VUnicodeString name(software);
  for (const auto& peer : kPeers) {
    if (!VMatchWildcard(peer.software, name, true)) continue;
    // Bits are cleared before others are set, so a bit named in both columns of a row would end up
    // set.
    return (IRemoteCapabilities::kDefault & ~peer.clears) | peer.sets;
  }
  return IRemoteCapabilities::kDefault;
}

// Bytes from 0x80 up count as unprintable whether char is signed or not: they are either negative,
// below the blank, or greater than '~'. DEL is above '~' too.
static bool IsUnprintable(char c) {
  return c < ' ' || c > '~';
}

// The dots that mark a cut come on top of `longest`: 300 bytes with a limit of 256 give 259
// characters. Bytes are replaced one for one, so positions in a text that isn't cut stay the same.
VString MakePrintable(std::string_view text, size_t longest) {
  std::string shown(text.substr(0, longest));
  std::ranges::replace_if(shown, IsUnprintable, '.');
  if (text.size() > longest) shown += "...";
  return VString(shown);
}

static size_t FindDigit(const VString& software) {
  return std::string_view(software).find_first_of("0123456789");
}

// In "OpenSSH_9.2p1" the first digit is at 8, which leaves "OpenSSH_" and then "OpenSSH". Software
// that begins with a digit, such as "2.0.13", has an empty name, and the test for that keeps
// length() - 1 from wrapping around.
VString RemoteIdentification::GetSoftwareName() const {
  VString name = software.Left(FindDigit(software));
  if (!name.IsEmpty() && name[name.length() - 1] == '_') name.SetLength(name.length() - 1);
  return name;
}

// The version starts at the first digit, wherever it is: "ssh2js1.0" has the version "2js1.0".
VString RemoteIdentification::GetSoftwareVersion() const {
  const size_t digit = FindDigit(software);
  if (digit == std::string_view::npos) return {};
  VString version = software.Mid(digit);
  version.Replace('_', '.');
  return version;
}

bool ParseRemoteIdentification(RemoteIdentification& out, std::string_view line,
                               VReportMessageParams& error) {
  const VString printable = MakePrintable(line);
  const std::string_view text = printable;
  // A missing hyphen gives npos, and npos + 1 is 0. Without a first hyphen the second search fails
  // as well, so testing `software` for 0 covers both.
  const size_t version = text.find('-') + 1;
  const size_t software = text.find('-', version) + 1;
  if (!text.starts_with("SSH-") || software == 0 || software == text.size()) {
    error = VReportMessageParams(msg::IdentificationInvalid).With(printable);
    return false;
  }

  // In "SSH-2.0-OpenSSH_9.2p1 Debian" `version` is 4, `software` 8 and `blank` 21, so the comments
  // start at 22. Without a blank the software runs to the end, and the limits on both positions
  // leave the comments empty.
  const size_t blank = std::min(text.find(' ', software), text.size());
  out.protocolVersion = VString(text.substr(version, software - 1 - version));
  out.software = VString(text.substr(software, blank - software));
  out.comments = VString(text.substr(std::min(blank + 1, text.size())));
  // The texts are already filled in here, so that they are there for the caller even when the
  // protocol is refused.
  if (out.protocolVersion != "2.0" && out.protocolVersion != "1.99") {
    error =
        VReportMessageParams(msg::ProtocolVersionMismatch).With("2.0").With(out.protocolVersion);
    return false;
  }
  out.capabilities = FindCapabilities(out.software);
  return true;
}

VString BuildIdentificationString(std::string_view name, std::string_view version,
                                  std::string_view comment) {
  std::string line("SSH-2.0-");
  line += name;
  if (!name.empty() && !version.empty()) line += '_';
  line += version;
  if (!comment.empty()) (line += ' ') += comment;
  // This also removes CR and LF, so no part can end the line early. It comes before the cut, so
  // removed characters don't count towards the limit.
  std::erase_if(line, IsUnprintable);
  return VString(std::string_view(line).substr(0, kLongestLine));
}

// The lines come in the order of the table, and a bit without a row there is passed over.
void TraceCapabilities(uint32_t capabilities, IDebugOutput& output) {
  for (const auto& [bit, text] : kCapabilityTexts) {
    if (capabilities & CapabilityWord(bit)) output.Trace(kLevelEvents, text);
  }
}

}  // namespace SSH2
