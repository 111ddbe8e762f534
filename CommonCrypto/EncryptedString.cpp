/*
 * Keeps a secret as text made of a version prefix, the salt and the ciphertext, and opens or
 * replaces it with a key object. GetPlainText goes from Decode, which splits the text, through
 * ForSalt, which gives the key for that salt, to Decipher. New secrets go through Encipher, which
 * changes the text only as its last step. Keys work on UTF-8, so wide strings are converted here.
 */
#include "CommonCrypto/EncryptedString.h"

#include <optional>

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Hex.h"

namespace {

constexpr std::wstring_view kPrefix = L"03:";
constexpr std::wstring_view kPrefixWithoutSalt = L"02:";  // the old form

struct EncipheredText {
  VEncryptedStringKeyData::Salt salt;
  std::vector<uint8_t> bytes;
};

std::optional<EncipheredText> Decode(std::wstring_view text) {
  const bool isSalted = text.starts_with(kPrefix);
  if (!isSalted && !text.starts_with(kPrefixWithoutSalt)) return {};
  // Both prefixes have three characters, so one length serves for both.
  text.remove_prefix(kPrefix.size());

  std::vector<uint8_t> bytes(text.size() / 2);
  const size_t saltSize = isSalted ? VEncryptedStringKeyData::kSaltSize : 0;
  // A salted text of 163 characters has 160 digits: 16 bytes of salt and 64 of ciphertext. With
  // fewer bytes than the salt has, saltEnd would lie past the end.
  if (!VHexToBytes(text, bytes.data()) || bytes.size() < saltSize) return {};
  const auto saltEnd = bytes.begin() + static_cast<ptrdiff_t>(saltSize);
  return EncipheredText{{bytes.begin(), saltEnd}, {saltEnd, bytes.end()}};
}

bool Decipher(const EncipheredText& text, const VEncryptedStringKeyData* key,
              VUnicodeString& secret) {
  VString utf8("", StringMode::Secure);
  VUnicodeString wide(L"", StringMode::Secure);
  // Both results go to locals first, so `secret` changes only when everything has succeeded.
  if (!key || !key->Decipher(text.bytes, utf8)) return false;
  if (!VUTF8ToUnicodeStrict(utf8.c_str(), utf8.length(), wide)) return false;
  secret = std::move(wide);
  return true;
}

}  // namespace

bool VEncryptedString::SetPlainText(std::wstring_view secret, VEncryptedStringKeyData* key) {
  if (!key) return false;
  VUnicodeString current;
  // Only the salted form is kept. A text that is empty, of the old form, or closed to `key` is
  // enciphered anew, even if the secret is the same.
  const bool isKept = std::wstring_view(text_).starts_with(kPrefix) && GetPlainText(current, key) &&
                      std::wstring_view(current) == secret;
  return isKept || Encipher(secret, *key);
}

bool VEncryptedString::GetPlainText(VUnicodeString& secret, VEncryptedStringKeyData* key) const {
  if (text_.IsEmpty()) {
    secret.Empty();
    return true;
  }
  const auto text = Decode(text_);
  // The temporary pointer from ForSalt lives until the end of this statement, so the key stays
  // valid while Decipher runs.
  return text && key && Decipher(*text, key->ForSalt(text->salt).Get(), secret);
}

bool VEncryptedString::SetPlainTextWithPassphrase(std::wstring_view secret,
                                                  std::wstring_view passphrase) {
  // Create makes a new salt, but SetPlainText keeps a salted text that already holds this secret,
  // and then the new key is dropped.
  return SetPlainText(secret, VEncryptedStringKeyData::Create(passphrase, source_.Get()).Get());
}

bool VEncryptedString::GetPlainTextWithPassphrase(VUnicodeString& secret,
                                                  std::wstring_view passphrase) const {
  // For an empty text DeriveKey gives null, yet GetPlainText answers true, as it looks at the text
  // before the key.
  return GetPlainText(secret, DeriveKey(passphrase).Get());
}

VEncryptedStringKeyData::Pointer VEncryptedString::DeriveKey(std::wstring_view passphrase) const {
  const auto text = Decode(text_);
  if (!text) return {};
  return VEncryptedStringKeyData::Derive(passphrase, text->salt);
}

bool VEncryptedString::Reencipher(VEncryptedStringKeyData* oldKey,
                                  VEncryptedStringKeyData* newKey) {
  if (!newKey) return false;
  if (text_.IsEmpty()) return true;
  VUnicodeString secret;
  const auto text = Decode(text_);
  // A text that `newKey` already opens is left alone, and `oldKey` isn't needed then.
  if (text && text->salt == newKey->GetSalt() && Decipher(*text, newKey, secret)) return true;
  return GetPlainText(secret, oldKey) && Encipher(secret, *newKey);
}

bool VEncryptedString::Encipher(std::wstring_view secret, const VEncryptedStringKeyData& key) {
  VString utf8("", StringMode::Secure);
  std::vector<uint8_t> bytes;
  if (!VTryUnicodeToUTF8(secret, utf8) || !key.Encipher(utf8, source_.Get(), bytes)) return false;
  const auto& salt = key.GetSalt();
  text_ = VUnicodeString(salt.empty() ? kPrefixWithoutSalt : kPrefix) +
          VBytesToHex(salt.data(), salt.size(), hex_flags::kNoColons) +
          VBytesToHex(bytes.data(), bytes.size(), hex_flags::kNoColons);
  return true;
}
