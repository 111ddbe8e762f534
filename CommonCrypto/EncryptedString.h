#pragma once

#include <string_view>

#include "CommonCrypto/EncryptedStringKey.h"

// A protected string: a secret, such as a password, that is held only as enciphered text. The key
// of one text opens all texts that were made with the same pass phrase.
//
// Operations that fail answer false and leave the text and the caller's string as they were.
class VEncryptedString {
 public:
  // The source gives the random part of each text; null stands for the system's.
  explicit VEncryptedString(IRandomSource* source = nullptr)
      : source_(VUnknownPointer<IRandomSource>::Retain(source)) {}

  // Plain ASCII, to be stored anywhere: a version, the key's salt and the ciphertext in
  // hexadecimal.
  const VUnicodeString& GetEncryptedText() const { return text_; }
  void SetEncryptedText(const VUnicodeString& text) { text_ = text; }  // taken as it is

  // Keeps the text when it already holds this secret. An empty text holds the empty secret.
  bool SetPlainText(std::wstring_view secret, VEncryptedStringKeyData* key);
  bool GetPlainText(VUnicodeString& secret, VEncryptedStringKeyData* key) const;

  bool SetPlainTextWithPassphrase(std::wstring_view secret, std::wstring_view passphrase);
  // No program calls this yet.
  bool GetPlainTextWithPassphrase(VUnicodeString& secret, std::wstring_view passphrase) const;

  // The key of this text, if `passphrase` is the right one; null when the text is malformed.
  VEncryptedStringKeyData::Pointer DeriveKey(std::wstring_view passphrase) const;

  // Hands the secret from one key to another. No program calls this yet.
  bool Reencipher(VEncryptedStringKeyData* oldKey, VEncryptedStringKeyData* newKey);

 private:
  bool Encipher(std::wstring_view secret, const VEncryptedStringKeyData& key);

  VUnicodeString text_;
  VUnknownPointer<IRandomSource> source_;
};
