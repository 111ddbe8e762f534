#pragma once

#include "ssh/keys/PrivateKey.h"

namespace SSH2 {

// A source of keys: a key file, the agent, a token. Keys are visited one after the other; those it hands
// out are the caller's.
class KeyStore : public VUnknown<IUnknown> {
 public:
  const VUnicodeString& GetName() const { return name_; }
  void SetName(const wchar_t* name) { name_ = name; }

  // Not even the public key can be read without the passphrase.
  virtual bool NeedsPassphrase() const { return false; }
  // The private key needs one.
  virtual bool IsLoginRequired() const { return false; }
  virtual bool Login(const wchar_t* passphrase);
  virtual bool IsSmartCard() const { return false; }

  virtual bool MoveNext() = 0;  // to the first key, then the next
  virtual std::unique_ptr<PublicKey> GetKey() = 0;
  virtual std::unique_ptr<PrivateKey> GetPrivateKey(const wchar_t* passphrase) = 0;
  virtual bool AcceptsSignatureAlgorithm(const char*) const { return true; }
  // GetKey answers the certificate in that file when it certifies this store's key.
  virtual bool SetCertificateFile(const wchar_t* path);

  virtual bool CanSavePrivateKey() const { return false; }
  virtual bool SavePrivateKey(const PrivateKey& key, const wchar_t* passphrase, const char* cipher);
  virtual bool SavePublicKey(const PublicKey& key);
  virtual bool RemoveKey(const PublicKey& key);

  bool GetAttribute(const wchar_t* name, VUnicodeString& out) const;
  void SetAttribute(const wchar_t* name, const wchar_t* value);
  const VReportMessageParams& GetLastError() const { return lastError_; }
  void SetLastError(VReportMessageParams error) { lastError_ = std::move(error); }

 private:
  VUnicodeString name_;
  std::vector<std::pair<VUnicodeString, VUnicodeString>> attributes_;
  VReportMessageParams lastError_;
};

using KeyStorePointer = VUnknownPointer<KeyStore>;

// Opens a key store or key file by name: the registered openers are asked first, then the readers of key
// files. Null with the error set.
KeyStorePointer OpenKeyStore(const wchar_t* name, VReportMessageParams& error);
KeyStorePointer OpenKeyStoreEx(const wchar_t* name, const wchar_t* certificateFile,
                               VReportMessageParams& error);
using KeyStoreOpener = KeyStorePointer (*)(const wchar_t* name, VReportMessageParams& error);
void RegisterKeyStoreOpener(KeyStoreOpener opener);

}  // namespace SSH2
