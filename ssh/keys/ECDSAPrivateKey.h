/*
 * Pairs a secret exponent with its public key. The curve is fixed at construction; Generate or
 * ImportOpenSSHPrivate then supplies the numbers.
 */
#pragma once

#include "ssh/keys/ECDSAPublicKey.h"
#include "ssh/keys/PrivateKey.h"

namespace SSH2 {

class ECDSAPrivateKey final : public PrivateKey {
 public:
  explicit ECDSAPrivateKey(const EllipticCurve& curve) : public_(curve) {}

  std::unique_ptr<PrivateKey> Clone() const override {
    return std::make_unique<ECDSAPrivateKey>(*this);
  }
  bool Generate(int bits, const Progress& progress) override;  // only as many as the curve has
  const PublicKey& GetPublicKey() const override { return public_; }
  VString GetAlgorithmName() const override { return public_.GetAlgorithmName(); }
  bool Sign(SSHPacket::Bytes data, SSHPacket& signature) override;
  bool ImportOpenSSHPrivate(SSHPacket& values) override;
  void ExportOpenSSHPrivate(SSHPacket& out) const override;

 private:
  ECDSAPublicKey public_;
  // Zero until a key is generated or imported, then from 1 to the order of the base point less 1.
  CryptoPP::Integer exponent_;
};

}  // namespace SSH2
