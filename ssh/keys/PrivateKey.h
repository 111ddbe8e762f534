#pragma once

#include <functional>

#include "ssh/keys/PublicKey.h"

namespace SSH2 {

class PrivateKey : public KeyBase {
 public:
  // Called now and then while a key is made; false cancels.
  using Progress = std::function<bool()>;

  virtual std::unique_ptr<PrivateKey> Clone() const = 0;
  virtual bool Generate(int bits, const Progress& progress = {}) = 0;  // 0: the kind's default
  virtual const PublicKey& GetPublicKey() const = 0;

  // The names it can sign with, the preferred one first.
  virtual VString GetSignatureAlgorithms(bool allowSshRsa) const = 0;
  virtual bool CanSign() const { return true; }
  // Appends string name and string signature, without a length around them.
  virtual bool Sign(SSHPacket::Bytes data, SSHPacket& signature) = 0;

  // The private values as openssh-key-v1 files and agents have them, name included.
  virtual bool ImportOpenSSHPrivate(SSHPacket& values) = 0;
  virtual void ExportOpenSSHPrivate(SSHPacket& out) const = 0;
};

std::unique_ptr<PrivateKey> CreatePrivateKey(const char* algorithm);

}  // namespace SSH2
