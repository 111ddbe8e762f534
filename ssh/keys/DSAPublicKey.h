/*
 * Holds the public numbers of an "ssh-dss" key: ReadValues fills them, PutValues and VerifyValue
 * work from them, and a clone is a copy of the whole object.
 */
#pragma once

#include <cryptopp/integer.h>

#include "ssh/keys/PlainPublicKey.h"

namespace SSH2 {

class DSAPublicKey final : public PlainPublicKey {
 public:
  std::unique_ptr<PublicKey> Clone() const override {
    return std::make_unique<DSAPublicKey>(*this);
  }
  VString GetAlgorithmName() const override { return "ssh-dss"; }
  // The size of a DSA key is that of p, so 0 before one is read.
  int GetBitSize() const override { return static_cast<int>(p_.BitCount()); }
  void PutValues(SSHPacket& out) const override;

  const CryptoPP::Integer& GetP() const { return p_; }
  const CryptoPP::Integer& GetQ() const { return q_; }
  const CryptoPP::Integer& GetG() const { return g_; }
  const CryptoPP::Integer& GetY() const { return y_; }

 protected:
  bool ReadValues(SSHPacket& values) override;
  bool VerifyValue(std::string_view name, SSHPacket::Bytes data,
                   SSHPacket::Bytes signature) const override;

 private:
  CryptoPP::Integer p_, q_, g_, y_;
};

}  // namespace SSH2
