#pragma once

#include "ssh/pkcs11/Pkcs11Certificate.h"

namespace SSH2 {

// The private key of a certificate on a token. It signs there, and its values never leave it.
class Pkcs11PrivateKey final : public PrivateKey {
 public:
  // `pin` may be null.
  Pkcs11PrivateKey(const Pkcs11Certificate& certificate, VUnicodeString storeName,
                   const wchar_t* pin);

  std::unique_ptr<PrivateKey> Clone() const override;
  VString GetAlgorithmName() const override { return certificate_.GetAlgorithmName(); }
  bool HasPublicExponentThree() const override { return certificate_.HasPublicExponentThree(); }
  void SetCompatibilityFlags(uint32_t word) override;
  const PublicKey& GetPublicKey() const override { return certificate_; }
  bool Sign(SSHPacket::Bytes data, SSHPacket& signature) override;

  bool Generate(int bits, const Progress& progress) override;
  bool ImportOpenSSHPrivate(SSHPacket& values) override;
  void ExportOpenSSHPrivate(SSHPacket&) const override {}  // the token keeps them

  // What opens this key again: its store, and the PIN as EncipherConfigString writes it.
  // No program calls these yet.
  const VUnicodeString& GetStoreName() const { return storeName_; }
  const VUnicodeString& GetProtectedPassphrase() const { return protectedPin_; }

 private:
  Pkcs11Certificate certificate_;
  VUnicodeString storeName_;
  VUnicodeString protectedPin_;
};

}  // namespace SSH2
