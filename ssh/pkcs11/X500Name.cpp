/*
 * Turns the DER form of a certificate's name into text and picks out some of its parts. Parse goes
 * through the parts in the order of the encoding; TakePart adds each to the text and, where
 * kAttributes names a member, stores it there too. A part that can't be read ends the loop, and
 * the name keeps what came before it, with isWhole false.
 */
#include "ssh/pkcs11/X500Name.h"

namespace SSH2 {

static constexpr struct {
  const char* oid;
  const wchar_t* label;
  VUnicodeString X500Name::*part = nullptr;
} kAttributes[] = {
    {"2.5.4.3", L"CN=", &X500Name::commonName},
    {"2.5.4.4", L"SN="},
    {"2.5.4.5", L"DeviceSerialNumber="},
    {"2.5.4.6", L"C="},
    {"2.5.4.7", L"L="},
    {"2.5.4.8", L"S="},
    {"2.5.4.9", L"Street="},
    {"2.5.4.10", L"O=", &X500Name::organization},
    {"2.5.4.11", L"OU=", &X500Name::unit},
    {"2.5.4.12", L"T="},
    {"2.5.4.42", L"G="},
    {"2.5.4.43", L"I="},
    {"2.5.29.7", L"", &X500Name::alternativeName},
    {"2.5.29.17", L"", &X500Name::alternativeName},
    {"1.2.840.113549.1.9.1", L"E=", &X500Name::email},
    {"0.9.2342.19200300.100.1.25", L"DC="},
};

// Of a part with several attributes only the first counts.
static bool TakePart(DerCursor& parts, X500Name& name) {
  constexpr uint8_t kSet = 0x31;
  DerCursor part, attribute;
  VString oid;
  VUnicodeString value;
  if (!parts.Enter(kSet, part) || !part.Enter(DerCursor::kSequence, attribute) ||
      !attribute.ReadObjectIdentifier(oid) || !attribute.ReadString(value)) {
    return false;
  }
  // An attribute that isn't in the table goes into the text without a label.
  for (const auto& known : kAttributes) {
    if (oid != known.oid) continue;
    name.text += known.label;
    // If a name has two OU parts, the text has both, but `unit` only the last.
    if (known.part) name.*known.part = value;
  }
  name.text += value.find(L',') == VUnicodeString::npos ? value : L"\"" + value + L"\"";
  if (parts.Remaining() > 0) name.text += L", ";
  return true;
}

std::optional<X500Name> X500Name::Parse(DerCursor::Bytes der) {
  DerCursor parts;
  if (!DerCursor(der).Enter(DerCursor::kSequence, parts)) return {};
  X500Name name;
  while (parts.Remaining() > 0) {
    if (!TakePart(parts, name)) return name;
  }
  // An empty sequence gets here too: it is a whole name without text.
  name.isWhole = true;
  return name;
}

const VUnicodeString& X500Name::GetDisplayName() const {
  for (const VUnicodeString* part : {&commonName, &alternativeName, &organization, &unit, &email}) {
    if (!part->IsEmpty()) return *part;
  }
  return text;
}

}  // namespace SSH2
