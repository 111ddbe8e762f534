#pragma once

#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/KeyFile.h"

namespace SSH2 {

// A file that holds one private key, in clear or under a passphrase.
class PrivateKeyFile : public KeyFile {
 public:
  bool NeedsPassphrase() const override { return IsLoginRequired() && publicBlob_.empty(); }
  bool IsLoginRequired() const override { return IsEncrypted() && !unlocked_; }
  bool Login(const wchar_t* passphrase) override;
  std::unique_ptr<PrivateKey> GetPrivateKey(const wchar_t* passphrase) override;

 protected:
  using KeyFile::KeyFile;

  size_t GetKeyCount() const override { return isRead_; }
  std::unique_ptr<PublicKey> ReadKey(size_t index) override;

  virtual bool IsEncrypted() const = 0;
  // Decrypts the key; a comment stored with it becomes an attribute. The passphrase is UTF-8, and
  // not empty for an encrypted file. Null with the last error.
  virtual std::unique_ptr<PrivateKey> Decipher(const VString& passphrase) = 0;

  // Every successful Parse ends with this. `publicBlob` is the public key, if the file has it in
  // clear.
  bool FinishParsing(SSHPacket::Bytes publicBlob = {});

  // Gives the passphrase in UTF-8, an empty one for null. False, with the last error, if it can't
  // be encoded: if it counted as empty, the key would be saved in clear.
  bool EncodePassphrase(const wchar_t* passphrase, VString& encoded);

  // `values` must be empty. False, with the last error, for a key that never leaves its device.
  bool ExportKey(const PrivateKey& key, SSHPacket& values);
  // Builds the key from private values in the form of openssh-key-v1, name included.
  std::unique_ptr<PrivateKey> ImportKey(SSHPacket& values);

 private:
  std::unique_ptr<PrivateKey> Unlock(const wchar_t* passphrase);

  bool isRead_ = false;
  std::vector<uint8_t> publicBlob_;
  std::unique_ptr<PrivateKey> unlocked_;
};

}  // namespace SSH2
