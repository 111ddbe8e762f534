#include "ssh/pkcs11/TokenPublicKey.h"

#include "ssh/keys/DerCursor.h"
#include "ssh/keys/EllipticCurve.h"
#include "ssh/keys/KeyErrors.h"
#include "ssh/pkcs11/Pkcs11Messages.h"

namespace SSH2 {

using namespace cryptoki;

namespace {

// Makes the SSH blob of the object's attributes.
struct BlobBuilder {
  bool Build();
  bool PutNumbers(const char* name, std::initializer_list<AttributeType> types);
  bool PutCurvePoint();
  bool Read(AttributeType type, TokenBytes& out) {
    return session.ReadAttribute(object, type, out, error);
  }
  bool RefuseAlgorithm(int step) {
    error = KeyError(msg::CertificateAlgorithmUnsupported, key_step::kFile, step);
    return false;
  }

  const TokenSession& session;
  const Number object;
  VReportMessageParams& error;
  SSHPacket& blob;
};

// Numbers in error messages. Users quote them, so they are fixed.
constexpr int kCurveUnreadable = 1574, kCurveUnknown = 1601, kTypeUnknown = 1608;

bool BlobBuilder::Build() {
  using enum AttributeType;
  TokenBytes value;
  if (!Read(KeyType, value)) return false;
  if (value.empty()) return RefuseAlgorithm(kTypeUnknown);
  // Providers differ in the number's width and byte order; the types known here fit in one byte.
  switch (static_cast<cryptoki::KeyType>(value.front() != 0 ? value.front() : value.back())) {
    case cryptoki::KeyType::Rsa:
      return PutNumbers("ssh-rsa", {PublicExponent, Modulus});
    case cryptoki::KeyType::Dsa:
      return PutNumbers("ssh-dss", {Prime, Subprime, Base, Value});
    case cryptoki::KeyType::EllipticCurve:
      return PutCurvePoint();
  }
  return RefuseAlgorithm(kTypeUnknown);
}

bool BlobBuilder::PutNumbers(const char* name, std::initializer_list<AttributeType> types) {
  blob.PutString(name);
  for (const AttributeType type : types) {
    TokenBytes number;
    if (!Read(type, number)) return false;
    blob.PutMPIntBytes(number);
  }
  return true;
}

// The curve comes from the key object. A certificate on the token wouldn't tell it, as its
// signature algorithm is that of the issuer's key.
bool BlobBuilder::PutCurvePoint() {
  TokenBytes parameters, encoded;
  VString oid;
  DerCursor::Bytes point;
  if (!Read(AttributeType::CurveParameters, parameters) ||
      !DerCursor(parameters).ReadObjectIdentifier(oid) ||
      !Read(AttributeType::CurvePoint, encoded) || !DerCursor(encoded).ReadOctetString(point)) {
    return RefuseAlgorithm(kCurveUnreadable);
  }
  const EllipticCurve* curve = FindCurveByOid(oid);
  if (!curve) return RefuseAlgorithm(kCurveUnknown);
  blob.PutString(curve->algorithm);
  blob.PutString(curve->name);
  blob.PutString(point);
  return true;
}

}  // namespace

std::unique_ptr<PublicKey> ReadTokenPublicKey(const TokenSession& session, Number object,
                                              VReportMessageParams& error) {
  SSHPacket blob;
  if (!BlobBuilder{session, object, error, blob}.Build()) return nullptr;
  return ReadPublicKey(blob.GetView(), error);
}

}  // namespace SSH2
