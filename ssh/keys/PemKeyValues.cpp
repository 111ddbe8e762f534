#include "ssh/keys/PemKeyValues.h"

#include <cryptopp/integer.h>

#include "Library/VUtils/text/ObjectIdentifier.h"
#include "ssh/keys/DerCursor.h"
#include "ssh/keys/DerWriter.h"
#include "ssh/keys/EllipticCurve.h"

namespace SSH2 {

using Bytes = SSHPacket::Bytes;
using CryptoPP::Integer;

// Reads `numbers` from a SEQUENCE that begins with this version. More values may follow them.
template <size_t kCount>
static bool ReadIntegers(Bytes der, uint8_t version, Bytes (&numbers)[kCount]) {
  DerCursor cursor(der), inside;
  Bytes first;
  if (!cursor.Enter(DerCursor::kSequence, inside) || !inside.ReadIntegerBytes(first) ||
      first.size() != 1 || first[0] != version) {
    return false;
  }
  for (Bytes& number : numbers) {
    if (!inside.ReadUnsignedIntegerBytes(number)) return false;
  }
  return true;
}

template <size_t kCount>
static bool ReadNumbers(SSHPacket& values, Integer (&numbers)[kCount]) {
  SSHPacketNoThrowScope quiet(values);
  Bytes name;
  if (!values.GetStringInPlace(&name)) return false;
  for (Integer& number : numbers) {
    if (!values.GetMPInt(&number)) return false;
  }
  return true;
}

static void PutSequence(SSHPacket& out, const SSHPacket& content) {
  PutDer(out, DerCursor::kSequence, content.GetView());
}

static bool RsaToValues(Bytes der, SSHPacket& values) {
  Bytes numbers[8];
  if (!ReadIntegers(der, 0, numbers)) return false;
  const auto& [n, e, d, p, q, dp, dq, iqmp] = numbers;
  values.PutString("ssh-rsa");
  for (const Bytes number : {n, e, d, iqmp, p, q}) values.PutMPIntBytes(number);
  return true;
}

static bool RsaToDer(SSHPacket& values, SSHPacket& der) {
  Integer numbers[6];
  if (!ReadNumbers(values, numbers)) return false;
  const auto& [n, e, d, iqmp, p, q] = numbers;
  SSHPacket content(0, /*sensitive=*/true);
  for (const Integer& number : {Integer::Zero(), n, e, d, p, q, d % (p - 1), d % (q - 1), iqmp}) {
    PutDerInteger(content, number);
  }
  PutSequence(der, content);
  return true;
}

static bool DsaToValues(Bytes der, SSHPacket& values) {
  Bytes numbers[5];  // p, q, g, y, x: both forms have this order
  if (!ReadIntegers(der, 0, numbers)) return false;
  values.PutString("ssh-dss");
  for (const Bytes number : numbers) values.PutMPIntBytes(number);
  return true;
}

static bool DsaToDer(SSHPacket& values, SSHPacket& der) {
  Integer numbers[5];
  if (!ReadNumbers(values, numbers)) return false;
  SSHPacket content(0, /*sensitive=*/true);
  PutDerInteger(content, Integer::Zero());
  for (const Integer& number : numbers) PutDerInteger(content, number);
  PutSequence(der, content);
  return true;
}

static constexpr uint8_t kCurveTag = 0xA0, kPointTag = 0xA1;

static bool EcToValues(Bytes der, SSHPacket& values) {
  DerCursor cursor(der), key, parameters, point;
  Bytes version, number, bits;
  VString oid;
  if (!cursor.Enter(DerCursor::kSequence, key) || !key.ReadIntegerBytes(version) ||
      !key.ReadOctetString(number) || !key.Enter(kCurveTag, parameters) ||
      !parameters.ReadObjectIdentifier(oid) || !key.Enter(kPointTag, point) ||
      !point.ReadContent(DerCursor::kBitString, bits) || bits.empty()) {
    return false;
  }
  const EllipticCurve* curve = FindCurveByOid(oid);
  if (!curve) return false;
  values.PutString(curve->algorithm);
  values.PutString(curve->name);
  values.PutString(bits.subspan(1));  // behind the count of unused bits
  values.PutMPIntBytes(number);
  return true;
}

static bool EcToDer(SSHPacket& values, SSHPacket& der) {
  SSHPacketNoThrowScope quiet(values);
  Bytes algorithm, name, point;
  Integer number;
  if (!values.GetStringInPlace(&algorithm) || !values.GetStringInPlace(&name) ||
      !values.GetStringInPlace(&point) || !values.GetMPInt(&number)) {
    return false;
  }
  const EllipticCurve* curve = FindCurveByAlgorithm(AsText(algorithm));
  if (!curve) return false;
  SecureBytes fixed(curve->GetNumberLength());
  number.Encode(fixed.data(), fixed.size());
  SSHPacket bits, bitString, content(0, true);
  bits.PutByte(0);
  bits.PutBytes(point);
  PutDer(bitString, DerCursor::kBitString, bits.GetView());
  PutDerInteger(content, Integer::One());
  PutDer(content, DerCursor::kOctetString, AsBytes(fixed));
  PutDer(content, kCurveTag, AsBytes(VOidFromText(curve->oid, true)));
  PutDer(content, kPointTag, bitString.GetView());
  PutSequence(der, content);
  return true;
}

const PemKeyKind kPemRsa = {RsaToValues, RsaToDer};
const PemKeyKind kPemDsa = {DsaToValues, DsaToDer};
const PemKeyKind kPemEc = {EcToValues, EcToDer};

}  // namespace SSH2
