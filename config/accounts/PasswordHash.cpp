/*
 * Makes password hashes as hexadecimal text and checks passwords against them. HashPassword draws
 * a new salt, while VerifyPasswordHash reads the salt back from the stored digits; both then call
 * HashSalted, so equal passwords give equal text. The length of the stored hash alone decides
 * which form it is checked as.
 */
#include "config/accounts/PasswordHash.h"

#include <cryptopp/misc.h>

#include "CommonCrypto/CryptoMessages.h"
#include "CommonCrypto/Hasher.h"
#include "CommonCrypto/RandomSource.h"
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Hex.h"

static constexpr size_t kSaltSize = 64;
static constexpr size_t kSaltDigits = 2 * kSaltSize;
// 128 digits of salt and 128 for the 64 bytes of SHA-512.
static constexpr size_t kSaltedDigits = 256;
static constexpr size_t kUnsaltedDigits = 64;

static VUnicodeString ToHex(const uint8_t* data, size_t size) {
  return VBytesToHex(data, size, hex_flags::kSecure | hex_flags::kNoColons);
}

static VUnicodeString Digest(const char* algorithm, const VString& text) {
  // Big enough for SHA-512, the longer of the two digests used here. ToHex takes the size that
  // ComputeDigest reports, which is 32 for SHA-256.
  uint8_t digest[64];
  size_t size = sizeof digest;
  ComputeDigest(text.c_str(), text.length(), algorithm, digest, &size);
  return ToHex(digest, size);
}

static VUnicodeString HashSalted(const uint8_t (&salt)[kSaltSize], const VString& password) {
  // The size is passed because a random salt may contain zero bytes.
  VString salted(reinterpret_cast<const char*>(salt), kSaltSize, StringMode::Secure);
  salted += password;
  return ToHex(salt, kSaltSize) + Digest("sha512", salted);
}

bool HashPassword(const VUnicodeString& password, VUnicodeString& hash,
                  IReportMessageParams& error) {
  VString utf8("", StringMode::Secure);
  if (!VTryUnicodeToUTF8(password, utf8)) {
    error.Reset(msg::NoUnicodeMapping);
    return false;
  }
  uint8_t salt[kSaltSize];
  const auto random = GetRandomSource();
  if (!random || !random->GenerateBlock(salt, kSaltSize)) {
    error.Reset(msg::RandomSourceFailed);
    return false;
  }
  hash = HashSalted(salt, utf8);
  return true;
}

bool VerifyPasswordHash(const VUnicodeString& hash, const VUnicodeString& password) {
  VString utf8("", StringMode::Secure);
  if (!VTryUnicodeToUTF8(password, utf8)) return false;

  // Stays empty if the hash has neither length, and the length comparison below then fails. An
  // empty hash would pass that comparison, so it is ruled out separately.
  VUnicodeString computed;
  if (hash.length() == kSaltedDigits) {
    uint8_t salt[kSaltSize];
    if (!VHexToBytes({hash.c_str(), kSaltDigits}, salt)) return false;
    // HashSalted puts the salt's digits in front again, so the result can be compared with the
    // whole stored text.
    computed = HashSalted(salt, utf8);
  } else if (hash.length() == kUnsaltedDigits) {
    computed = Digest("sha256", utf8);
  }
  // The comparison takes constant time, so that it doesn't tell how much of the hash was right.
  return !hash.IsEmpty() && computed.length() == hash.length() &&
         CryptoPP::VerifyBufsEqual(reinterpret_cast<const uint8_t*>(hash.c_str()),
                                   reinterpret_cast<const uint8_t*>(computed.c_str()),
                                   hash.length() * sizeof(wchar_t));
}
