#pragma once

#include <vector>

#include "ssh/keys/PublicKey.h"

namespace SSH2 {

// An X.509 certificate that an agent offers as a key: its blob is the bare certificate. The agent
// signs with it; nothing here verifies one.
class X509PublicKey final : public PublicKey {
 public:
  static constexpr const char* kName = "x509v3-sign-rsa";

  std::unique_ptr<PublicKey> Clone() const override {
    return std::make_unique<X509PublicKey>(*this);
  }
  VString GetAlgorithmName() const override { return kName; }
  bool ImportBlob(SSHPacket& blob) override;
  void GetBlob(SSHPacket& out) const override { out.PutBytes(certificate_); }
  int GetBitSize() const override { return 0; }
  bool Verify(SSHPacket::Bytes data, SSHPacket::Bytes signature) override;

 private:
  std::vector<uint8_t> certificate_;
};

}  // namespace SSH2
