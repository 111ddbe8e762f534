/*
 * Declares an RSA private key that carries its public half along, so that name, exponent check and
 * modulus length come from one place. Both halves must describe the same key, and SetNumbers is
 * the step that fills them together.
 */
#pragma once

#include <cryptopp/rsa.h>

#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/PrivateKey.h"
#include "ssh/keys/RSAPublicKey.h"

namespace SSH2 {

class RSAPrivateKey final : public PrivateKey {
 public:
  std::unique_ptr<PrivateKey> Clone() const override {
    return std::make_unique<RSAPrivateKey>(*this);
  }
  bool Generate(int bits, const Progress& progress) override;
  const PublicKey& GetPublicKey() const override { return public_; }
  VString GetAlgorithmName() const override { return public_.GetAlgorithmName(); }
  bool HasPublicExponentThree() const override { return public_.HasPublicExponentThree(); }

  VString GetSignatureAlgorithms(bool allowSshRsa) const override;
  bool Sign(SSHPacket::Bytes data, SSHPacket& signature) override;

  bool ImportOpenSSHPrivate(SSHPacket& values) override;
  void ExportOpenSSHPrivate(SSHPacket& out) const override;

  // The bare private operation. The output is as long as the modulus.
  bool ApplyRaw(SecureBytes& output, SSHPacket::Bytes input);
  bool AnswerSsh1Challenge(SSHPacket::Bytes sessionId, SSHPacket::Bytes challenge,
                           SSHPacket& answer) override;

 private:
  // SetNumbers unpacks these by position, and all have the same type, so a changed order would
  // swap numbers without an error from the compiler.
  struct Numbers {
    CryptoPP::Integer n, e, d, iqmp, p, q;
  };
  bool SetNumbers(const Numbers& numbers);

  CryptoPP::InvertibleRSAFunction private_;
  RSAPublicKey public_;
};

}  // namespace SSH2
