#pragma once

#include "Library/VUtils/net/IInternetAddress.h"
#include "ssh/keys/PublicKey.h"

namespace SSH2 {

// Takes the answer to a host-key question, at any later time. Only the first answer counts.
class IHostkeyProcessor : public IUnknown {
 public:
  virtual void ContinueKeyExchange() = 0;  // the connection goes on
  virtual void RejectHostKey() = 0;
  // The certificate comes from a known authority and fails its checks.
  virtual void OnCertificateAuthorityFailure() = 0;
};

// Decides whether a client trusts a server's host key. The object that is given to
// ITransport::SetClientObject must implement this, or no server is trusted.
class IHostKeyVerifier {
 public:
  struct Host {
    VString name;  // as the configuration has it
    uint16_t port = 0;
    AddressPointer address;  // null when it isn't known any more
  };

  virtual ~IHostKeyVerifier() = default;
  // The server has proved that it owns the key. `key` is valid only during the call.
  virtual void VerifyHostKey(const PublicKey& key, const Host& host,
                             IHostkeyProcessor* processor) = 0;
  // The algorithms of the host's known keys, joined by ",". The client prefers them, so that a
  // server with several keys shows a known one.
  virtual VString GetKnownHostKeyAlgorithms(const Host&) { return {}; }
};

}  // namespace SSH2
