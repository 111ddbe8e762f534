#pragma once

#include <cryptopp/integer.h>

#include "ssh/keys/PlainPublicKey.h"

namespace SSH1 {
class RsaAdapter;
}

namespace SSH2 {

class RSAPublicKey final : public PlainPublicKey {
 public:
  // Verifying with a larger key would take seconds.
  static constexpr unsigned kMaxBits = 16384;

  std::unique_ptr<PublicKey> Clone() const override {
    return std::make_unique<RSAPublicKey>(*this);
  }
  VString GetAlgorithmName() const override { return "ssh-rsa"; }
  bool HasPublicExponentThree() const override { return exponent_ == 3; }
  int GetBitSize() const override { return static_cast<int>(modulus_.BitCount()); }
  void PutValues(SSHPacket& out) const override;

  // False, with the key as it was, for numbers that are no key.
  bool SetNumbers(const CryptoPP::Integer& modulus, const CryptoPP::Integer& exponent);
  const CryptoPP::Integer& GetModulus() const { return modulus_; }
  const CryptoPP::Integer& GetExponent() const { return exponent_; }
  size_t GetModulusLength() const { return modulus_.ByteCount(); }

  // For protocol version 1, which enciphers with the bare operation. Input and output are as long
  // as the modulus.
  bool ImportFromAdapter(const SSH1::RsaAdapter& adapter);
  void ExportToAdapter(SSH1::RsaAdapter& adapter) const;
  bool ApplyRaw(uint8_t* output, SSHPacket::Bytes input);

 protected:
  bool ReadValues(SSHPacket& values) override;
  bool VerifyValue(std::string_view name, SSHPacket::Bytes data,
                   SSHPacket::Bytes signature) const override;

 private:
  CryptoPP::Integer modulus_, exponent_;
};

}  // namespace SSH2
