/*
 * Reads the leading fields of an X.509 certificate with nested DER cursors and uses the names to
 * line up a certificate with its issuers. Each step of the chain parses the candidates anew and
 * compares names without regard to case.
 */
#include "ssh/pkcs11/CertificateFields.h"

#include <algorithm>

#include "ssh/pkcs11/X500Name.h"

namespace SSH2 {

// A name that X500Name can't give whole leaves `text` empty but still counts as read, so the
// fields after it are reached.
static bool ReadName(DerCursor& fields, VUnicodeString& text) {
  DerCursor::Element element;
  if (!fields.ReadElement(element)) return false;
  const auto name = X500Name::Parse(element.whole);
  if (name && name->isWhole) text = name->text;
  return true;
}

CertificateFields::CertificateFields(DerCursor::Bytes der) {
  constexpr uint8_t kVersionTag = 0xA0;
  DerCursor whole, fields, version, algorithm, dates;
  if (!DerCursor(der).Enter(DerCursor::kSequence, whole) ||
      !whole.Enter(DerCursor::kSequence, fields)) {
    return;
  }
  fields.Enter(kVersionTag, version);  // absent in version 1
  DerCursor::Bytes serialNumber;
  Validity period;
  // The operands follow the order of the fields in the certificate. The first failure ends the
  // reading, and what was read before it stays.
  if (fields.ReadIntegerBytes(serialNumber) && fields.Enter(DerCursor::kSequence, algorithm) &&
      algorithm.ReadObjectIdentifier(signatureOid) && ReadName(fields, issuer) &&
      fields.Enter(DerCursor::kSequence, dates) && ReadName(fields, subject) &&
      dates.ReadTime(period.notBefore) && dates.ReadTime(period.notAfter)) {
    // Set only when both dates could be read, so a period is never half filled.
    validity = period;
  }
}

std::vector<TokenBytes> CollectChain(const TokenBytes& der,
                                     const std::vector<CertificateObject>& others) {
  std::vector<TokenBytes> chain{der};
  for (;;) {
    const CertificateFields last(chain.back());
    if (last.issuer.IsEmpty() || last.issuer.CompareNoCase(last.subject) == 0) return chain;
    const auto issuer = std::ranges::find_if(others, [&](const CertificateObject& other) {
      return CertificateFields(other.der).subject.CompareNoCase(last.issuer) == 0;
    });
    // Without the count, two certificates that name each other as issuer would keep the loop going
    // for ever.
    if (issuer == others.end() || std::ranges::count(chain, issuer->der) > 0) return chain;
    chain.push_back(issuer->der);
  }
}

}  // namespace SSH2
