/*
 * Stores secrets and whole keys as bytes rather than hexadecimal text. A secret becomes a prefix,
 * the raw salt and the ciphertext, with the cryptography left to the key's own Encipher and
 * Decipher. A key becomes a version and length-prefixed fields, which TakeNumber and TakeField
 * read back by cutting the front off one view, so fields must be taken in the order in which they
 * were written.
 */
#include "CommonCrypto/EncryptedBinary.h"

#include <string.h>

#include "CommonCrypto/primitives/ByteOrder.h"
#include "Library/VUtils/text/Hex.h"

using Key = VEncryptedStringKeyData;

namespace {

constexpr std::string_view kCipherName = "aes256-cbc";

constexpr struct Version {
  uint32_t number;
  std::string_view prefix;
  size_t saltSize;
} kVersions[] = {{2, "02:", 0}, {3, "03:", Key::kSaltSize}};

const Version& GetVersion(const Key& key) {
  // False is index 0, the version without a salt; a salted key gives index 1.
  return kVersions[!key.GetSalt().empty()];
}

std::string_view AsText(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

std::span<const uint8_t> AsBytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

void Put(VString& out, std::string_view bytes) {
  if (!bytes.empty()) out.Append(bytes);
}

void PutNumber(VString& out, size_t number) {
  uint8_t bytes[4];
  StoreBig(bytes, static_cast<uint32_t>(number));
  Put(out, AsText(bytes));
}

bool TakeNumber(std::string_view& bytes, uint32_t& number) {
  if (bytes.size() < sizeof number) return false;
  number = LoadBig<uint32_t>(bytes.data());
  bytes.remove_prefix(sizeof number);
  return true;
}

bool TakeField(std::string_view& bytes, std::string_view& field) {
  uint32_t length;
  // The length is compared after its own four bytes are gone, so a field that claims more than
  // what remains is refused.
  if (!TakeNumber(bytes, length) || length > bytes.size()) return false;
  field = bytes.substr(0, length);
  bytes.remove_prefix(length);
  return true;
}

VString ToHex(std::span<const uint8_t> bytes) {
  return VString(VBytesToHex(bytes.data(), bytes.size(), hex_flags::kNoColons));
}

// What stands before the ciphertext in the text of a VEncryptedString.
VString GetTextHead(const Key& key) {
  return VString(GetVersion(key).prefix) + ToHex(key.GetSalt());
}

}  // namespace

bool EncipherBinary(std::string_view secret, const Key& key, IRandomSource* source, VString& out) {
  std::vector<uint8_t> ciphertext;
  // Enciphering comes first, so a failure leaves `out` as it was.
  if (!key.Encipher(secret, source, ciphertext)) return false;
  out = VString(GetVersion(key).prefix);
  Put(out, AsText(key.GetSalt()));
  Put(out, AsText(ciphertext));
  return true;
}

bool DecipherBinary(std::string_view bytes, const Key& key, VString& secret) {
  if (bytes.empty()) {
    secret.Empty();
    return true;
  }
  for (const Version& version : kVersions) {
    // The ciphertext starts at byte 3 for version 2 and at 3 + 16 = 19 for version 3. The salt is
    // skipped, not compared.
    const size_t head = version.prefix.size() + version.saltSize;
    if (bytes.starts_with(version.prefix) && bytes.size() >= head) {
      return key.Decipher(AsBytes(bytes.substr(head)), secret);
    }
  }
  return false;
}

VString WriteEncryptedStringKey(const Key& key) {
  const VString passphrase = GetTextHead(key) + ToHex(key.passphrase_);
  VString out("", StringMode::Secure);
  PutNumber(out, GetVersion(key).number);
  for (const std::string_view field :
       {kCipherName, AsText(key.salt_), AsText(key.material_), std::string_view(passphrase)}) {
    PutNumber(out, field.size());
    Put(out, field);
  }
  return out;
}

Key::Pointer ReadEncryptedStringKey(std::string_view bytes) {
  uint32_t number;
  std::string_view cipher, salt, material, passphrase;
  if (!TakeNumber(bytes, number) || !TakeField(bytes, cipher) || !TakeField(bytes, salt) ||
      !TakeField(bytes, material) || !TakeField(bytes, passphrase)) {
    return {};
  }
  Key::Pointer key(new Key(Key::Salt(salt.begin(), salt.end())));
  const Version& version = GetVersion(*key);
  // In hexadecimal the salt takes 32 digits, so the head has 35 characters for version 3 and 3 for
  // version 2.
  const size_t head = GetTextHead(*key).length();
  // The version follows from the salt, so a number that disagrees is refused, and so is a salt of,
  // say, 5 bytes. The material's size must be exact because the memcpy below fills a fixed array.
  if (number != version.number || salt.size() != version.saltSize || cipher != kCipherName ||
      material.size() != sizeof key->material_ || !passphrase.starts_with(version.prefix) ||
      passphrase.size() < head) {
    return {};
  }
  memcpy(key->material_, material.data(), material.size());
  const std::wstring digits(passphrase.begin() + head, passphrase.end());
  key->passphrase_.resize(digits.size() / 2);
  // Only the digits are checked. The pass phrase isn't deciphered here, so a damaged one shows
  // only when ForSalt needs it.
  return VHexToBytes(digits, key->passphrase_.data()) ? key : Key::Pointer();
}
