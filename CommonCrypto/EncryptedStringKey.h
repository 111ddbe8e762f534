#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "CommonCrypto/IRandomSource.h"
#include "Library/VUtils/text/VBasicString.h"

// The key of protected strings: made from a pass phrase and a salt, and unchanged ever after. It
// keeps the pass phrase, enciphered under itself, to open texts that were given another salt.
class VEncryptedStringKeyData final : public VUnknown<IUnknown> {
 public:
  using Pointer = VUnknownPointer<VEncryptedStringKeyData>;
  using Salt = std::vector<uint8_t>;
  static constexpr size_t kSaltSize = 16;

  // A key with a new salt. A null source stands for the system's. Null on failure.
  static Pointer Create(std::wstring_view passphrase, IRandomSource* source);

  // The key for an existing salt, slow on purpose. An empty salt gives a key of the old form, a
  // plain digest. Null on failure.
  static Pointer Derive(std::wstring_view passphrase, const Salt& salt);

  // This key when the salt is its own, else one derived from the same pass phrase, or null on
  // failure.
  Pointer ForSalt(const Salt& salt);

  const Salt& GetSalt() const { return salt_; }

  // False only when the source fails or the secret has 4 GiB.
  bool Encipher(std::string_view secret, IRandomSource* source, std::vector<uint8_t>& out) const;
  // False, with `secret` unchanged, when the bytes are damaged or belong to another key.
  bool Decipher(std::span<const uint8_t> bytes, VString& secret) const;

 private:
  friend VString WriteEncryptedStringKey(const VEncryptedStringKeyData& key);
  friend Pointer ReadEncryptedStringKey(std::string_view bytes);

  explicit VEncryptedStringKeyData(const Salt& salt) : salt_(salt) {}
  ~VEncryptedStringKeyData() override;

  static constexpr size_t kKeySize = 32;
  static constexpr size_t kIvSize = 16;

  const Salt salt_;
  uint8_t material_[kKeySize + kIvSize] = {};
  std::vector<uint8_t> passphrase_;
};
