/*
 * Converts RSA public keys between the packet fields of protocol version 1 and big-endian byte
 * vectors. Reading fills both vectors from a packet, while Set fills them from big integers.
 */
#include "ssh/keys/RsaAdapter.h"

#include <bit>

namespace SSH1 {

using SSH2::SSHPacket;

bool GetInteger(SSHPacket& packet, SSHPacket::Bytes* out) {
  uint16_t bits;
  // The count is rounded up to whole bytes: 17 bits take (17 + 7) / 8 = 3.
  return packet.GetUInt16(&bits) && packet.GetBytesInPlace(out, (bits + 7) / 8);
}

void PutInteger(SSHPacket& packet, SSHPacket::Bytes magnitude) {
  while (!magnitude.empty() && magnitude[0] == 0) magnitude = magnitude.subspan(1);
  // Leading zeros are gone by now, so 01 00 01 gives 8 * 2 + 1 = 17 bits.
  const size_t bits =
      magnitude.empty() ? 0 : 8 * (magnitude.size() - 1) + std::bit_width(magnitude[0]);
  packet.PutUInt16(static_cast<uint16_t>(bits));
  packet.PutBytes(magnitude);
}

bool RsaAdapter::ReadSsh1PublicKey(SSHPacket& packet) {
  SSH2::SSHPacketNoThrowScope quiet(packet);
  uint32_t bits;
  SSHPacket::Bytes exponent, modulus;
  if (!packet.GetUInt32(&bits) || !GetInteger(packet, &exponent) || !GetInteger(packet, &modulus)) {
    return false;
  }
  // Both numbers are copied only after every read has succeeded, so a failure leaves the old key.
  exponent_.assign(exponent.begin(), exponent.end());
  modulus_.assign(modulus.begin(), modulus.end());
  return true;
}

static std::vector<uint8_t> Encode(const CryptoPP::Integer& value) {
  std::vector<uint8_t> bytes(value.ByteCount());
  value.Encode(bytes.data(), bytes.size());
  return bytes;
}

void RsaAdapter::Set(const CryptoPP::Integer& modulus, const CryptoPP::Integer& exponent) {
  modulus_ = Encode(modulus);
  exponent_ = Encode(exponent);
}

}  // namespace SSH1
