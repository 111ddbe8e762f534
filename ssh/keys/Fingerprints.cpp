/*
 * Turns keys into fingerprint texts, one for a key file or a whole set for a host key.
 */
#include "ssh/keys/Fingerprints.h"

#include "ssh/keys/KeyFile.h"

namespace SSH2 {

VString GetKeyFileFingerprint(const wchar_t* path, FingerprintType type) {
  // The reason for a failure ends here; the caller gets only the empty string.
  VReportMessageParams error;
  const auto file = OpenKeyFile(path, error);
  const auto key = file ? file->GetKey() : nullptr;
  return key ? key->GetFingerprint(type, FingerprintEncoding::Hexadecimal) : VString();
}

VUnicodeString DescribeHostKeyFingerprints(const PublicKey& key) {
  constexpr auto kHexadecimal = FingerprintEncoding::Hexadecimal;
  VString base64 = key.GetFingerprint(FingerprintType::SHA256, FingerprintEncoding::Base64);
  // The 32 bytes of SHA-256 make 44 Base64 characters with one "=" at the end; 43 remain.
  base64.TrimRight('=');
  VUnicodeString text;
  text.FormatMessage(L"SHA-1: %1\nMD5: %2\nSHA-256: %3\nSHA-256 (Base64): %4\n",
                     key.GetFingerprint(FingerprintType::SHA1, kHexadecimal),
                     key.GetFingerprint(FingerprintType::MD5, kHexadecimal),
                     key.GetFingerprint(FingerprintType::SHA256, kHexadecimal), base64);
  return text;
}

}  // namespace SSH2
