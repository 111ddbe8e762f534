/*
 * Accepts an Ed25519 public key by its length alone and verifies signatures with it.
 */
#include "ssh/keys/EdDSAPublicKey.h"

#include "CommonCrypto/curves/Ed25519.h"

namespace SSH2 {

bool EdDSAPublicKey::ReadValues(SSHPacket& values) {
  SSHPacket::Bytes value;
  if (!values.GetStringInPlace(&value) || value.size() != kLength) return false;
  value_.assign(value.begin(), value.end());
  return true;
}

bool EdDSAPublicKey::VerifyValue(std::string_view name, SSHPacket::Bytes data,
                                 SSHPacket::Bytes signature) const {
  // Both lengths are tested first, since Ed25519Verify gets signature and key as bare pointers.
  return name == "ssh-ed25519" && signature.size() == 64 && value_.size() == kLength &&
         Ed25519Verify(signature.data(), data.data(), data.size(), value_.data());
}

}  // namespace SSH2
