/*
 * Stores the 32 bytes of an "ssh-ed25519" public key, which are a single string in SSH form;
 * nothing verifies until they are imported.
 */
#pragma once

#include "ssh/keys/PlainPublicKey.h"

namespace SSH2 {

class EdDSAPublicKey final : public PlainPublicKey {
 public:
  static constexpr size_t kLength = 32;

  std::unique_ptr<PublicKey> Clone() const override {
    return std::make_unique<EdDSAPublicKey>(*this);
  }
  VString GetAlgorithmName() const override { return "ssh-ed25519"; }
  // Fixed by the algorithm, so the same before a key is imported.
  int GetBitSize() const override { return 256; }
  void PutValues(SSHPacket& out) const override { out.PutString(value_); }

 protected:
  bool ReadValues(SSHPacket& values) override;
  bool VerifyValue(std::string_view name, SSHPacket::Bytes data,
                   SSHPacket::Bytes signature) const override;

 private:
  std::vector<uint8_t> value_;  // empty until imported
};

}  // namespace SSH2
