/*
 * Finds the public key inside an X.509 certificate and turns it into a key object. The certificate
 * is walked down to its key info, whose algorithm identifier selects a converter from a table. The
 * converter writes SSH's blob, and the ordinary ReadPublicKey parses that, so certificates need no
 * key classes of their own. Any step that fails ends in null.
 */
#include "ssh/keys/SubjectPublicKey.h"

#include "ssh/keys/DerCursor.h"
#include "ssh/keys/EllipticCurve.h"

namespace SSH2 {

using Bytes = SSHPacket::Bytes;

// Each of these functions makes SSH's blob from the algorithm's parameters and the key's bytes (RFC
// 3279, 5480, 8410).

static bool RsaToBlob(DerCursor, Bytes key, SSHPacket& blob) {
  DerCursor numbers;
  Bytes n, e;
  // The key's bytes are themselves a sequence, modulus first. SSH's blob wants the exponent first,
  // hence the swapped order in the loop below.
  if (!DerCursor(key).Enter(DerCursor::kSequence, numbers) ||
      !numbers.ReadUnsignedIntegerBytes(n) || !numbers.ReadUnsignedIntegerBytes(e)) {
    return false;
  }
  blob.PutString("ssh-rsa");
  for (const Bytes number : {e, n}) blob.PutMPIntBytes(number);
  return true;
}

static bool DsaToBlob(DerCursor parameters, Bytes key, SSHPacket& blob) {
  DerCursor group;
  Bytes p, q, g, y;
  // The group p, q, g stands in the algorithm's parameters; the key's bytes hold y alone.
  if (!parameters.Enter(DerCursor::kSequence, group) || !group.ReadUnsignedIntegerBytes(p) ||
      !group.ReadUnsignedIntegerBytes(q) || !group.ReadUnsignedIntegerBytes(g) ||
      !DerCursor(key).ReadUnsignedIntegerBytes(y)) {
    return false;
  }
  blob.PutString("ssh-dss");
  for (const Bytes number : {p, q, g, y}) blob.PutMPIntBytes(number);
  return true;
}

static bool EcToBlob(DerCursor parameters, Bytes key, SSHPacket& blob) {
  VString oid;
  // The parameters name the curve by its identifier; a curve that FindCurveByOid doesn't know is
  // refused. The point itself goes into the blob as it stands.
  const EllipticCurve* curve = parameters.ReadObjectIdentifier(oid) ? FindCurveByOid(oid) : nullptr;
  if (!curve) return false;
  blob.PutString(curve->algorithm);
  blob.PutString(curve->name);
  blob.PutString(key);
  return true;
}

static bool Ed25519ToBlob(DerCursor, Bytes key, SSHPacket& blob) {
  blob.PutString("ssh-ed25519");
  blob.PutString(key);
  return true;
}

static constexpr struct {
  const char* oid;
  // All converters share this signature, so those for RSA and Ed25519 take parameters they don't
  // use.
  bool (*toBlob)(DerCursor parameters, Bytes key, SSHPacket& blob);
} kKeyKinds[] = {
    {"1.2.840.113549.1.1.1", RsaToBlob},
    {"1.2.840.10040.4.1", DsaToBlob},
    {"1.2.840.10045.2.1", EcToBlob},
    {"1.3.101.112", Ed25519ToBlob},
};

static bool EnterSubjectPublicKeyInfo(Bytes certificate, DerCursor& info) {
  constexpr uint8_t kVersionTag = 0xA0;
  constexpr int kFieldsBefore = 5;  // serial number, signature, issuer, validity, subject
  DerCursor whole, fields, version;
  // The outer sequence wraps the signed part and its signature; the second Enter goes into the
  // signed part.
  if (!DerCursor(certificate).Enter(DerCursor::kSequence, whole) ||
      !whole.Enter(DerCursor::kSequence, fields)) {
    return false;
  }
  // The result is ignored because the field is optional; the five fields are counted from the
  // serial number in both cases.
  fields.Enter(kVersionTag, version);  // absent in version 1
  DerCursor::Element skipped;
  for (int i = 0; i < kFieldsBefore; ++i) {
    if (!fields.ReadElement(skipped)) return false;
  }
  return fields.Enter(DerCursor::kSequence, info);
}

std::unique_ptr<PublicKey> ReadSubjectPublicKey(Bytes certificate) {
  DerCursor info, algorithm;
  VString oid;
  Bytes bits;  // first the count of unused ones, which is 0 for a key
  if (!EnterSubjectPublicKeyInfo(certificate, info) ||
      !info.Enter(DerCursor::kSequence, algorithm) || !algorithm.ReadObjectIdentifier(oid) ||
      !info.ReadContent(DerCursor::kBitString, bits) || bits.empty() || bits[0] != 0) {
    return nullptr;
  }
  for (const auto& kind : kKeyKinds) {
    // Each candidate gets an empty blob, so a converter that fails can leave nothing behind for
    // another.
    SSHPacket blob;
    VReportMessageParams error;
    if (oid == kind.oid && kind.toBlob(algorithm, bits.subspan(1), blob)) {
      return ReadPublicKey(blob.GetView(), error);
    }
  }
  return nullptr;
}

}  // namespace SSH2
