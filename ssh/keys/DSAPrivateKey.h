/*
 * Keeps a DSA key as its public half and the private exponent, and answers questions about name
 * and public key from the public half.
 */
#pragma once

#include "ssh/keys/DSAPublicKey.h"
#include "ssh/keys/PrivateKey.h"

namespace SSH2 {

class DSAPrivateKey final : public PrivateKey {
 public:
  std::unique_ptr<PrivateKey> Clone() const override {
    return std::make_unique<DSAPrivateKey>(*this);
  }
  bool Generate(int bits, const Progress& progress) override;
  const PublicKey& GetPublicKey() const override { return public_; }
  VString GetAlgorithmName() const override { return public_.GetAlgorithmName(); }
  bool Sign(SSHPacket::Bytes data, SSHPacket& signature) override;
  bool ImportOpenSSHPrivate(SSHPacket& values) override;
  void ExportOpenSSHPrivate(SSHPacket& out) const override;

 private:
  DSAPublicKey public_;
  // Zero until an import succeeds; from then on 0 < x < q, and g^x mod p is the y in public_.
  CryptoPP::Integer x_;
};

}  // namespace SSH2
