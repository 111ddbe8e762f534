#pragma once

#include "ssh/keys/PrivateKey.h"

namespace SSH2 {

// A source of keys: a key file, the agent, a token. Keys are visited one after the other; those it
// hands out are the caller's.
class KeyStore : public VUnknown<IUnknown> {
 public:
  const VUnicodeString& GetName() const { return name_; }
  void SetName(const wchar_t* name) { name_ = name; }

  // Not even the public key can be read without the passphrase.
  virtual bool NeedsPassphrase() const { return false; }
  // The private key needs a passphrase, or a token's PIN.
  virtual bool IsLoginRequired() const { return false; }
  // After the right passphrase, a key file answers false to both. A token's answer stays.
  virtual bool Login(const wchar_t* passphrase);
  virtual bool IsSmartCard() const { return false; }

  // To the first key, then the next. False with msg::ObjectNotFound at the end, and with
  // msg::IoPending while an agent is still listing its keys.
  virtual bool MoveNext() = 0;
  // Null for a key that can't be read or used; the last error says why.
  virtual std::unique_ptr<PublicKey> GetKey() = 0;
  // Null with msg::PassphraseIncorrect if a key file's passphrase is wrong or missing.
  virtual std::unique_ptr<PrivateKey> GetPrivateKey(const wchar_t* passphrase) = 0;
  // GetKey answers the certificate in that file when it certifies this store's key.
  virtual bool SetCertificateFile(const wchar_t* path);

  // Saving replaces the file by one with this key alone. Its attributes are the store's, and those
  // of the key that the store lacks. Without a passphrase, or with the cipher "none", the private
  // key is written in clear; a null cipher stands for the format's usual one.
  virtual bool CanSavePrivateKey() const { return false; }
  virtual bool SavePrivateKey(const PrivateKey& key, const wchar_t* passphrase, const char* cipher);
  virtual bool SavePublicKey(const PublicKey& key);
  virtual bool RemoveKey(const PublicKey& key);

  virtual bool GetAttribute(const wchar_t* name, VUnicodeString& out) const {
    return attributes_.Get(name, out);
  }
  void SetAttribute(const wchar_t* name, const wchar_t* value) {  // null removes it
    attributes_.Set(name, value);
  }
  size_t GetAttributeCount() const { return attributes_.GetCount(); }
  const KeyAttributes::Item& GetAttributeAt(size_t index) const { return attributes_[index]; }

  const VReportMessageParams& GetLastError() const { return lastError_; }
  void SetLastError(VReportMessageParams error) { lastError_ = std::move(error); }

 protected:
  bool Fail(VReportMessageParams error);  // keeps it and answers false
  const KeyAttributes& GetAttributes() const { return attributes_; }
  void SetAttributes(const KeyAttributes& attributes) { attributes_ = attributes; }

 private:
  VUnicodeString name_;
  KeyAttributes attributes_;
  VReportMessageParams lastError_;
};

using KeyStorePointer = VUnknownPointer<KeyStore>;

// Which keys of a token are offered, and how.
struct KeyStoreOptions {
  bool rawKeys = false;         // without their certificates
  bool ignoreValidity = false;  // also those whose certificates are out of date
};

// Opens a key store or key file by name: the registered openers are asked first, then the readers
// of key files. Null with the error set.
KeyStorePointer OpenKeyStore(const wchar_t* name, VReportMessageParams& error);
KeyStorePointer OpenKeyStoreEx(const wchar_t* name, const wchar_t* certificateFile,
                               VReportMessageParams& error, KeyStoreOptions options = {});

// An opener answers null without an error for a name that isn't one of its own.
using KeyStoreOpener = KeyStorePointer (*)(const wchar_t* name, KeyStoreOptions options,
                                           VReportMessageParams& error);
void RegisterKeyStoreOpener(KeyStoreOpener opener);
void ClearKeyStoreOpeners();

}  // namespace SSH2
