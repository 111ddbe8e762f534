/*
 * Writes DER elements to a packet, with the length in its shortest form.
 */
#include "ssh/keys/DerWriter.h"

#include <cryptopp/integer.h>

#include <bit>

#include "ssh/keys/DerCursor.h"
#include "ssh/keys/KeyBytes.h"

namespace SSH2 {

void PutDer(SSHPacket& out, uint8_t tag, SSHPacket::Bytes content) {
  const size_t length = content.size();
  out.PutByte(tag);
  if (length < 0x80) {
    out.PutByte(static_cast<uint8_t>(length));
  } else {
    // A length of 300 has 9 bits, so count is 2 and the bytes are 82 01 2C.
    const int count = (std::bit_width(length) + 7) / 8;
    out.PutByte(static_cast<uint8_t>(0x80 | count));
    for (int i = count - 1; i >= 0; --i) out.PutByte(static_cast<uint8_t>(length >> (8 * i)));
  }
  out.PutBytes(content);
}

// One bit more than the value has, for the sign.
void PutDerInteger(SSHPacket& out, const CryptoPP::Integer& value) {
  // 127 has 7 bits and takes one byte; 128 has 8 and takes two, 00 80; 0 still takes one.
  SecureBytes bytes(value.BitCount() / 8 + 1);
  value.Encode(bytes.data(), bytes.size());
  PutDer(out, DerCursor::kInteger, AsBytes(bytes));
}

}  // namespace SSH2
