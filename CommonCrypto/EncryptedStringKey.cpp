/*
 * Derives key material from a pass phrase and a salt and enciphers secrets with it by AES-256-CBC.
 * Create draws a random salt and calls Derive, which fills the material and then enciphers the
 * pass phrase under it. That lets ForSalt recover the phrase later and derive another key for
 * another salt. Each enciphered secret carries its length and digest, by which Decipher recognizes
 * a wrong key or damaged bytes.
 */
#include "CommonCrypto/EncryptedStringKey.h"

#include <cryptopp/secblock.h>
#include <cryptopp/sha.h>
#include <string.h>

#include "CommonCrypto/CipherAes.h"
#include "CommonCrypto/WeakRandomSource.h"
#include "CommonCrypto/primitives/BcryptPbkdf.h"
#include "CommonCrypto/primitives/ByteOrder.h"
#include "Library/VUtils/text/Encoding.h"

using CryptUtils::CipherAes;
using CryptUtils::CipherDirection;

// An enciphered secret holds its length, the secret, its SHA-256 and at least 8 random bytes.
static constexpr size_t kLengthSize = 4;
static constexpr size_t kCheckSize = CryptoPP::SHA256::DIGESTSIZE;
static constexpr size_t kMinPadding = 8;
// The count isn't stored with the texts, so after a change the existing salted ones would no
// longer open.
static constexpr unsigned kBcryptRounds = 16;

static bool Generate(IRandomSource* source, uint8_t* out, size_t length) {
  return source ? source->GenerateBlock(out, length)
                : VWeakRandomSource().GenerateBlock(out, length);
}

static void WriteSha256(uint8_t* out, const uint8_t* secret, size_t length) {
  CryptoPP::SHA256().CalculateDigest(out, secret, length);
}

VEncryptedStringKeyData::~VEncryptedStringKeyData() {
  explicit_bzero(material_, sizeof material_);
}

VEncryptedStringKeyData::Pointer VEncryptedStringKeyData::Create(std::wstring_view passphrase,
                                                                 IRandomSource* source) {
  Salt salt(kSaltSize);
  if (!Generate(source, salt.data(), salt.size())) return {};
  return Derive(passphrase, salt);
}

VEncryptedStringKeyData::Pointer VEncryptedStringKeyData::Derive(std::wstring_view passphrase,
                                                                 const Salt& salt) {
  VString utf8("", StringMode::Secure);
  if (!VTryUnicodeToUTF8(passphrase, utf8)) return {};

  Pointer key(new VEncryptedStringKeyData(salt));
  if (salt.empty()) {
    // The digest fills the 32 key bytes, and the initial vector behind them stays zero.
    WriteSha256(key->material_, reinterpret_cast<const uint8_t*>(utf8.c_str()), utf8.length());
  } else {
    // The derivation takes this form, not the UTF-8 one. Where the two differ, switching would
    // give another key, and existing texts would no longer open.
    const VString native(passphrase.data(), passphrase.size(), StringMode::Secure);
    const std::string_view saltBytes(reinterpret_cast<const char*>(salt.data()), salt.size());
    if (!DeriveBcryptKey(native, saltBytes, key->material_, sizeof key->material_, kBcryptRounds)) {
      return {};
    }
  }
  // Must follow the derivation, since the key enciphers its own pass phrase.
  if (!key->Encipher(utf8, nullptr, key->passphrase_)) return {};
  return key;
}

VEncryptedStringKeyData::Pointer VEncryptedStringKeyData::ForSalt(const Salt& salt) {
  // Any other salt costs a full derivation on each call, as the new key isn't remembered here.
  if (salt == salt_) return Pointer::Retain(this);
  VString utf8("", StringMode::Secure);
  VUnicodeString passphrase(L"", StringMode::Secure);
  if (!Decipher(passphrase_, utf8)) return {};
  if (!VUTF8ToUnicodeStrict(utf8.c_str(), utf8.length(), passphrase)) return {};
  return Derive(passphrase, salt);
}

bool VEncryptedStringKeyData::Encipher(std::string_view secret, IRandomSource* source,
                                       std::vector<uint8_t>& out) const {
  // The length has to fit into its four bytes.
  if (secret.size() >= UINT32_MAX) return false;
  const size_t used = kLengthSize + secret.size() + kCheckSize;
  // Rounds up so that 8 to 23 random bytes follow. A secret of 3 bytes uses 39, and 62 - 62 % 16
  // gives 48, which leaves 9.
  const size_t padded = used + kMinPadding + CipherAes::kBlockSize - 1;
  CryptoPP::SecByteBlock block(padded - padded % CipherAes::kBlockSize);
  if (!Generate(source, block + used, block.size() - used)) return false;

  StoreLittle(block.data(), static_cast<uint32_t>(secret.size()));
  memcpy(block + kLengthSize, secret.data(), secret.size());
  WriteSha256(block + kLengthSize + secret.size(), block + kLengthSize, secret.size());

  out.resize(block.size());
  CipherAes(CipherDirection::Encrypt, material_, kKeySize, material_ + kKeySize)
      .ProcessBlocks(out.data(), block, block.size());
  return true;
}

bool VEncryptedStringKeyData::Decipher(std::span<const uint8_t> bytes, VString& secret) const {
  // The smallest size that passes is 48, so the subtraction below can't wrap.
  if (bytes.size() < kLengthSize + kCheckSize || bytes.size() % CipherAes::kBlockSize != 0) {
    return false;
  }
  CryptoPP::SecByteBlock block(bytes.size());
  CipherAes(CipherDirection::Decrypt, material_, kKeySize, material_ + kKeySize)
      .ProcessBlocks(block, bytes.data(), bytes.size());

  const size_t length = LoadLittle<uint32_t>(block.data());
  // A wrong key gives an arbitrary length, so it is bounded before the digest behind the text is
  // read. With 48 bytes, a length of at most 12 passes.
  if (length > block.size() - kLengthSize - kCheckSize) return false;
  const uint8_t* text = block + kLengthSize;
  if (!CryptoPP::SHA256().VerifyDigest(text + length, text, length)) return false;
  secret = VString(reinterpret_cast<const char*>(text), length, StringMode::Secure);
  return true;
}
