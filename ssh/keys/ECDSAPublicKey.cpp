/*
 * Converts a curve point to and from its SSH form and verifies signatures with it. ReadValues
 * stores a point only after the curve name, the length, the form and the point itself have been
 * checked, and PutValues writes the same two strings. VerifyValue refuses as long as the point is
 * at infinity, which means that there is no key.
 */
#include "ssh/keys/ECDSAPublicKey.h"

#include <algorithm>

#include "ssh/keys/KeyBytes.h"

namespace SSH2 {

bool ECDSAPublicKey::ReadValues(SSHPacket& values) {
  // For nistp256, encoded must have 1 + 2 * 32 = 65 bytes.
  SSHPacket::Bytes name, encoded;
  if (!values.GetStringInPlace(&name) || AsText(name) != curve_->name ||
      !values.GetStringInPlace(&encoded)) {
    return false;
  }
  // Only the uncompressed form: 4 and both coordinates.
  if (encoded.size() != 1 + 2 * curve_->GetNumberLength() || encoded[0] != 4) return false;
  const CryptoPP::ECP& curve = curve_->getParameters().GetCurve();
  CryptoPP::ECP::Point point;
  // DecodePoint only unpacks coordinates; VerifyPoint tests them against the curve's equation. It
  // would accept infinity, hence the separate test.
  if (!curve.DecodePoint(point, encoded.data(), encoded.size()) || point.identity ||
      !curve.VerifyPoint(point)) {
    return false;
  }
  point_ = point;
  return true;
}

std::vector<uint8_t> ECDSAPublicKey::EncodePoint() const {
  const CryptoPP::ECP& curve = curve_->getParameters().GetCurve();
  std::vector<uint8_t> encoded(curve.EncodedPointSize(false));
  curve.EncodePoint(encoded.data(), point_, false);
  return encoded;
}

void ECDSAPublicKey::PutValues(SSHPacket& out) const {
  out.PutString(curve_->name);
  out.PutString(EncodePoint());
}

// The signature holds r and s as numbers of any length; the verifier takes both at full length, and
// refuses 0 and what isn't below the order.
bool ECDSAPublicKey::VerifyValue(std::string_view name, SSHPacket::Bytes data,
                                 SSHPacket::Bytes signature) const {
  if (name != curve_->algorithm || point_.identity) return false;
  SSHPacket numbers = SSHPacket::View(signature);
  SSHPacketNoThrowScope quiet(numbers);
  const size_t length = curve_->GetNumberLength();
  std::vector<uint8_t> joined(2 * length);
  // Each number is right-aligned in its half: on nistp256 an r of 31 bytes has end 32, starts at 1
  // and keeps a zero byte before it.
  for (size_t end : {length, 2 * length}) {
    SSHPacket::Bytes number;
    if (!numbers.GetMPIntInPlace(&number) || number.size() > length) return false;
    std::ranges::copy(number, joined.begin() + static_cast<ptrdiff_t>(end - number.size()));
  }
  return numbers.GetRemaining() == 0 && curve_->createVerifier(point_)->VerifyMessage(
                                            data.data(), data.size(), joined.data(), joined.size());
}

}  // namespace SSH2
