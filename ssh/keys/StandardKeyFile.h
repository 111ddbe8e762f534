#pragma once

#include <vector>

#include "ssh/keys/KeyFile.h"

namespace SSH2 {

// A public-key file of RFC 4716: one block for each key, each with headers of its own.
class StandardKeyFile final : public KeyFile {
 public:
  explicit StandardKeyFile(const wchar_t* path) : KeyFile(path) {}
  static bool Recognises(std::string_view contents);

  bool Parse(const VString& contents) override;
  std::unique_ptr<PrivateKey> GetPrivateKey(const wchar_t* passphrase) override;
  bool SavePublicKey(const PublicKey& key) override;
  // Deletes the file with its last key.
  bool RemoveKey(const PublicKey& key) override;

 protected:
  size_t GetKeyCount() const override { return blocks_.size(); }
  std::unique_ptr<PublicKey> ReadKey(size_t index) override;

 private:
  VString contents_;
  std::vector<std::string_view> blocks_;  // in the contents
};

// A key, with its attributes, as the text of such a file.
VString ExportPublicKeyRfc4716(const PublicKey& key);  // no program calls this yet

}  // namespace SSH2
