#pragma once

#include <concepts>
#include <cstdint>

namespace SSH2 {

// One bit of a capability word.
enum class Capability : uint32_t {
  Rekey = 1 << 0,
  LanguageInPasswordChange = 1 << 1,
  ErrorTextInOpenFailure = 1 << 2,
  NameInServiceAccept = 1 << 3,
  PortInX11Open = 1 << 4,
  LongSha1MacKeys = 1 << 5,  // 160 bits, not 128
  NewGroupExchange = 1 << 6,
  UnknownSftpExtensions = 1 << 8,
  Utf8 = 1 << 9,
  GssapiOidWithHeader = 1 << 10,
  ConnectedAddressInForwardedTcpip = 1 << 11,
  SftpVersion4 = 1 << 12,
  Sha1InX509RsaSignatures = 1 << 13,
  PlainSftpVersions = 1 << 14,      // takes the "versions" extension as a plain string
  CertificateAlgorithms = 1 << 16,  // knows the "-cert-v01@openssh.com" names
  InvalidStatAttributes = 1 << 18,
  DelayedCompressionAtRekey = 1 << 20,
  NewerX509Signatures = 1 << 21,  // a client tries these before the oldest form
  X509RsaSha256 = 1 << 23,
  ServerSigAlgs = 1 << 25,
  // An SFTP client whose SYMLINK names the new link first, as the drafts have it. OpenSSH's server
  // takes the target first, and most clients send the target first to every server.
  SymlinkInDraftOrder = 1 << 27,
  SymlinkTakesTargetFirst = 1 << 28,  // a server whose SYMLINK is known to have OpenSSH's order
};

// The word that has these bits set.
template <std::same_as<Capability>... Bits>
constexpr uint32_t CapabilityWord(Bits... bits) {
  return (0u | ... | static_cast<uint32_t>(bits));
}

// How the peer's software speaks the protocols, known from its identification line. The layers
// above the transport ask before they choose the form of a message.
class IRemoteCapabilities {
 public:
  // The bits until the peer's identification has arrived, and for unknown software: everything but
  // CertificateAlgorithms, InvalidStatAttributes, SymlinkInDraftOrder, SymlinkTakesTargetFirst and
  // some bits that nothing reads.
  static constexpr uint32_t kDefault = 0x06F2FF7F;

  virtual ~IRemoteCapabilities() = default;
  virtual uint32_t GetCapabilities() const = 0;
  virtual bool SendsUtf8() const { return Has(Capability::Utf8); }

  bool CanRekey() const { return Has(Capability::Rekey); }
  bool SendsErrorTextInOpenFailure() const { return Has(Capability::ErrorTextInOpenFailure); }
  bool SendsNameInServiceAccept() const { return Has(Capability::NameInServiceAccept); }
  bool Uses160BitSha1MacKeys() const { return Has(Capability::LongSha1MacKeys); }
  bool SupportsNewGroupExchange() const { return Has(Capability::NewGroupExchange); }
  bool HandlesUnknownSftpExtensions() const { return Has(Capability::UnknownSftpExtensions); }
  bool EncodesGssapiOidCorrectly() const { return Has(Capability::GssapiOidWithHeader); }
  bool CanDoSftpVersion4() const { return Has(Capability::SftpVersion4); }
  bool HandlesDelayedCompressionAtRekey() const {
    return Has(Capability::DelayedCompressionAtRekey);
  }
  bool ReportsServerSigAlgs() const { return Has(Capability::ServerSigAlgs); }
  bool Has(Capability bit) const { return GetCapabilities() & CapabilityWord(bit); }
};

}  // namespace SSH2
