#pragma once

#include "ssh/keys/KeyFileAccess.h"
#include "ssh/keys/KeyStore.h"

namespace SSH2 {

// A file of keys, held as it was read. A new object of a format is empty until it is saved to.
class KeyFile : public KeyStore {
 public:
  // Parses the contents. False, with the last error, for a damaged file.
  virtual bool Parse(const VString& contents) = 0;

  bool MoveNext() override;
  std::unique_ptr<PublicKey> GetKey() override;  // before MoveNext, the first one
  bool SetCertificateFile(const wchar_t* path) override;

 protected:
  explicit KeyFile(const wchar_t* path) { SetName(path); }

  virtual size_t GetKeyCount() const = 0;
  virtual std::unique_ptr<PublicKey> ReadKey(size_t index) = 0;

  // The attributes to save with a key.
  KeyAttributes JoinAttributes(const KeyBase& key) const;
  bool Save(const VString& contents, KeyFileSecrecy secrecy);

 private:
  size_t next_ = 0;
  std::unique_ptr<PublicKey> certificate_;
};

using KeyFilePointer = VUnknownPointer<KeyFile>;

// Reads a file of any format; ParseKeyFile takes what was read. Null with the error set.
KeyFilePointer OpenKeyFile(const wchar_t* path, VReportMessageParams& error);
KeyFilePointer ParseKeyFile(const wchar_t* path, const VString& contents,
                            VReportMessageParams& error);

}  // namespace SSH2
