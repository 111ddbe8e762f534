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

  // The names it can sign with, the preferred one first, joined by ",".
  virtual VString GetSignatureAlgorithms([[maybe_unused]] bool allowSshRsa) const {
    return GetAlgorithmName();
  }
  virtual bool CanSign() const { return true; }
  // Appends string name and string signature, without a length around them. An RSA key signs as
  // "ssh-rsa" until its signature algorithm is set.
  virtual bool Sign(SSHPacket::Bytes data, SSHPacket& signature) = 0;

  // The private values as openssh-key-v1 files and agents have them, name included. What follows
  // them stays unread. Values that don't belong together are refused, so the public key is always
  // that of the private one.
  virtual bool ImportOpenSSHPrivate(SSHPacket& values) = 0;
  // Appends nothing if the private values can't leave their device.
  virtual void ExportOpenSSHPrivate(SSHPacket& out) const = 0;

  // Appends the 16 bytes that prove to a server of protocol version 1 that we have the key.
  // Only RSA keys can.
  virtual bool AnswerSsh1Challenge(SSHPacket::Bytes sessionId, SSHPacket::Bytes challenge,
                                   SSHPacket& answer);
};

// An empty key of that kind, also for the name of its certificates. Null for an unknown name.
std::unique_ptr<PrivateKey> CreatePrivateKey(const char* algorithm);

}  // namespace SSH2
