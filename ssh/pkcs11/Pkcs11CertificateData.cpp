// What a Pkcs11Certificate tells of itself as an X.509 certificate.

#include <algorithm>
#include <ctime>

#include "Library/VUtils/system/VTime.h"
#include "Library/VUtils/text/Base64Codec.h"
#include "Library/VUtils/text/Hex.h"
#include "ssh/keys/Fingerprints.h"
#include "ssh/pkcs11/Pkcs11Certificate.h"
#include "ssh/pkcs11/TokenSignature.h"

namespace SSH2 {

using cryptoki::AttributeType;

bool Pkcs11Certificate::ReadAttribute(AttributeType type, TokenBytes& out) {
  VReportMessageParams error;
  return session_.ReadAttribute(object_.handle, type, out, error) || Fail(error);
}

// ---- Names. ----

std::optional<X500Name> Pkcs11Certificate::ReadName(AttributeType type) {
  TokenBytes der;
  return ReadAttribute(type, der) ? X500Name::Parse(der) : std::nullopt;
}

static bool GetText(const std::optional<X500Name>& name, VUnicodeString& out) {
  out = name ? name->text : L"";
  return name.has_value();
}

bool Pkcs11Certificate::GetSubject(VUnicodeString& out) {
  return GetText(GetSubjectName(), out);
}

bool Pkcs11Certificate::GetIssuer(VUnicodeString& out) {
  return GetText(GetIssuerName(), out);
}

// ---- The serial number. ----

bool Pkcs11Certificate::ReadSerialNumber(TokenBytes& out) {
  TokenBytes der;
  DerCursor::Bytes number;
  if (!ReadAttribute(AttributeType::SerialNumber, der) ||
      !DerCursor(der).ReadUnsignedIntegerBytes(number)) {
    return false;
  }
  out.assign(number.begin(), number.end());
  return true;
}

bool Pkcs11Certificate::GetSerialNumberText(VUnicodeString& out, bool grouped) {
  out.Empty();
  TokenBytes number;
  if (!ReadSerialNumber(number)) return false;
  for (size_t i = 0; i < number.size(); ++i) {
    if (i > 0 && (!grouped || i % 2 == 0)) out += L' ';
    out += VBytesToHex(&number[i], 1, hex_flags::kUpperCase);
  }
  return true;
}

bool Pkcs11Certificate::GetSerialNumber(VUnicodeString& out) {
  return GetSerialNumberText(out, /*grouped=*/false);
}

bool Pkcs11Certificate::SerialTextEquals(std::wstring_view text) {
  VUnicodeString own;
  GetSerialNumber(own);
  if (own.IsEmpty()) {
    own = VUnicodeString(GetFingerprint(FingerprintType::SHA256, FingerprintEncoding::Hexadecimal));
  }
  return own.CompareNoCase(text) == 0;
}

bool Pkcs11Certificate::HasSerialNumber(SSHPacket::Bytes reversed) {
  TokenBytes own;
  return ReadSerialNumber(own) &&
         std::equal(own.rbegin(), own.rend(), reversed.begin(), reversed.end());
}

bool Pkcs11Certificate::MatchesIssuerAndSerial(SSHPacket::Bytes serial, std::wstring_view issuer) {
  const auto own = GetIssuerName();
  return own && own->Equals(issuer) && HasSerialNumber(serial);
}

bool Pkcs11Certificate::MatchesIssuerAndSerialEncoded(SSHPacket::Bytes serial,
                                                      SSHPacket::Bytes issuer) {
  TokenBytes own;
  return ReadAttribute(AttributeType::Issuer, own) && std::ranges::equal(own, issuer) &&
         HasSerialNumber(serial);
}

// ---- Validity. ----

bool Pkcs11Certificate::IsInValidityPeriod() {
  if (options_.ignoreValidity) return true;
  const int64_t now = VFileTimeToTime(VGetSystemTimeAsFileTime());
  return fields_.validity && fields_.validity->notBefore <= now &&
         now <= fields_.validity->notAfter;
}

static VUnicodeString FormatLocalDate(time_t seconds) {
  tm local{};
  localtime_r(&seconds, &local);
  VUnicodeString text;
  text.FormatMessage(L"%1!d!/%2!d!/%3!d!", local.tm_mon + 1, local.tm_mday, local.tm_year + 1900);
  return text;
}

bool Pkcs11Certificate::GetValidityText(VUnicodeString& out) const {
  out.Empty();
  if (!fields_.validity) return false;
  out = FormatLocalDate(fields_.validity->notBefore) + L" to " +
        FormatLocalDate(fields_.validity->notAfter);
  return true;
}

// ---- Digests. ----

VString Pkcs11Certificate::GetFingerprint(FingerprintType type,
                                          FingerprintEncoding encoding) const {
  const TokenBytes digest = ComputeTokenDigest(GetHashName(type), object_.der);
  if (encoding == FingerprintEncoding::Base64) {
    return Base64Codec::EncodeToString(digest.data(), digest.size());
  }
  return VString(VBytesToHex(digest.data(), digest.size(), hex_flags::kUpperCase));
}

}  // namespace SSH2
