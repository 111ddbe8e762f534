/*
 * Joins an Ed25519 public key with the secret bytes behind it. Both start empty and are filled by
 * ImportOpenSSHPrivate, which Generate goes through as well.
 */
#pragma once

#include "ssh/keys/EdDSAPublicKey.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/PrivateKey.h"

namespace SSH2 {

class EdDSAPrivateKey final : public PrivateKey {
 public:
  std::unique_ptr<PrivateKey> Clone() const override {
    return std::make_unique<EdDSAPrivateKey>(*this);
  }
  // Takes 256 bits, or 0 for the same.
  bool Generate(int bits, const Progress& progress) override;
  const PublicKey& GetPublicKey() const override { return public_; }
  VString GetAlgorithmName() const override { return public_.GetAlgorithmName(); }
  bool Sign(SSHPacket::Bytes data, SSHPacket& signature) override;
  bool ImportOpenSSHPrivate(SSHPacket& values) override;
  void ExportOpenSSHPrivate(SSHPacket& out) const override;

 private:
  EdDSAPublicKey public_;
  SecureBytes value_;  // the seed and the public key; empty until there is a key
};

}  // namespace SSH2
