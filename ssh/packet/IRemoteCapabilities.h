#pragma once

#include <cstdint>

namespace SSH2 {

// What the peer's software does correctly, known from its identification line. The layers above the
// transport ask before they choose the form of a message.
class IRemoteCapabilities {
 public:
  // The word of a peer that hasn't told its name, or whose software isn't known.
  static constexpr uint32_t kDefault = 0x06F2FF7F;

  virtual ~IRemoteCapabilities() = default;
  virtual uint32_t GetCapabilities() const = 0;
  virtual bool SendsUtf8() const { return Has(9); }

  bool CanRekey() const { return Has(0); }
  bool SendsLanguageInPasswordChange() const { return Has(1); }
  bool SendsErrorTextInOpenFailure() const { return Has(2); }
  bool SendsNameInServiceAccept() const { return Has(3); }
  bool IncludesPortInX11Open() const { return Has(4); }
  bool Uses160BitSha1MacKeys() const { return Has(5); }
  bool SupportsNewGroupExchange() const { return Has(6); }
  bool HandlesUnknownSftpExtensions() const { return Has(8); }
  bool EncodesGssapiOidCorrectly() const { return Has(10); }
  bool UsesConnectedAddressesInForwardedTcpip() const { return Has(11); }
  bool CanDoSftpVersion4() const { return Has(12); }
  bool UsesSha1InX509RsaSignatures() const { return Has(13); }
  bool SendsValidStatAttributes() const { return !Has(18); }
  bool HandlesDelayedCompressionAtRekey() const { return Has(20); }
  bool AcceptsX509RsaSha256() const { return Has(23); }
  bool ReportsServerSigAlgs() const { return Has(25); }
  bool Has(int bit) const { return GetCapabilities() >> bit & 1; }
};

}  // namespace SSH2
