/*
 * Reads, writes and checks "ssh-dss" keys as the four numbers p, q, g and y, in that order both
 * ways. The members are set only after all four have passed, so a refused key leaves the earlier
 * one in place, and a zero p_ means that there is no key to verify with.
 */
#include "ssh/keys/DSAPublicKey.h"

#include <cryptopp/dsa.h>

namespace SSH2 {

using CryptoPP::Integer;

bool DSAPublicKey::ReadValues(SSHPacket& values) {
  // Signatures have room for 160 bits, so q has that many.
  constexpr unsigned kOrderBits = 160, kMaxBits = 3072;
  Integer p, q, g, y;
  if (!values.GetMPInt(&p) || !values.GetMPInt(&q) || !values.GetMPInt(&g) ||
      !values.GetMPInt(&y)) {
    return false;
  }
  // Crypto++ computes modulo p in Montgomery form, which needs an odd modulus.
  const bool isKey = p.IsOdd() && p.BitCount() <= kMaxBits && q.BitCount() == kOrderBits && q < p &&
                     g > 1 && g < p && y > 1 && y < p;
  if (!isKey) return false;
  p_ = p;
  q_ = q;
  g_ = g;
  y_ = y;
  return true;
}

void DSAPublicKey::PutValues(SSHPacket& out) const {
  for (const Integer* value : {&p_, &q_, &g_, &y_}) out.PutMPInt(*value);
}

bool DSAPublicKey::VerifyValue(std::string_view name, SSHPacket::Bytes data,
                               SSHPacket::Bytes signature) const {
  if (name != "ssh-dss" || p_.IsZero()) return false;
  const CryptoPP::DSA::Verifier verifier(p_, q_, g_, y_);
  // With q of 160 bits the length is 2 * 20 = 40 bytes.
  return signature.size() == verifier.SignatureLength() &&
         verifier.VerifyMessage(data.data(), data.size(), signature.data(), signature.size());
}

}  // namespace SSH2
