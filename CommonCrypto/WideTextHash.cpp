/*
 * Hashes text character by character, so no converted copy of it is made.
 */
#include "CommonCrypto/WideTextHash.h"

#include <cryptopp/sha.h>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "Library/VUtils/text/Hex.h"

VUnicodeString HashWideTextSha1(std::wstring_view text) {
  CryptoPP::SHA1 hash;
  CryptoPP::FixedSizeSecBlock<uint8_t, CryptoPP::SHA1::DIGESTSIZE> bytes;  // wiped at the end
  for (const wchar_t character : text) {
    // The digest buffer first serves as scratch space: L'A' goes in as 41 00 00 00.
    StoreLittle(bytes.data(), static_cast<uint32_t>(character));
    hash.Update(bytes, sizeof(uint32_t));
  }
  hash.Final(bytes);
  return VBytesToHex(bytes.data(), bytes.size(), hex_flags::kNoColons | hex_flags::kSecure);
}
