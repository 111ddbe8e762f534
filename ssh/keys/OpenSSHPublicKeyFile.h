#pragma once

#include <map>
#include <vector>

#include "ssh/keys/KeyFile.h"

namespace SSH2 {

// Public keys as OpenSSH writes them, a line for each: its «.pub» files and authorized_keys.
//
// Options become attributes of the key, command="..." the attribute «X-Command». If an option
// restricts the key in a way that nothing enforces, the line is reported and gives no key. Later
// lines with the same key give none either, as people limit a key by a new line above the old one.
class OpenSSHPublicKeyFile final : public KeyFile {
 public:
  explicit OpenSSHPublicKeyFile(const wchar_t* path) : KeyFile(path) {}
  // Also a file without any key, if it has nothing but comments.
  static bool Recognises(std::string_view contents);

  bool Parse(const VString& contents) override;
  std::unique_ptr<PrivateKey> GetPrivateKey(const wchar_t* passphrase) override;
  bool SavePublicKey(const PublicKey& key) override;

 protected:
  size_t GetKeyCount() const override { return lines_.size(); }
  std::unique_ptr<PublicKey> ReadKey(size_t index) override;

 private:
  struct Line {
    size_t number;
    std::string_view text;  // in the contents
  };

  struct Refusal {
    size_t index;
    std::string_view option;
  };

  VString contents_;
  std::vector<Line> lines_;
  std::map<std::string_view, Refusal> refused_;  // by the text of the key
};

}  // namespace SSH2
