#pragma once

#include <array>

#include "keyassist/ssh1/transport/IPacketPump.h"
#include "ssh/algorithms/Cipher.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/keys/RSAPublicKey.h"

namespace SSH1 {

// The one key exchange of a connection. The client chooses the session key and encrypts it with
// both of the server's RSA keys, so only the owner of the host key can go on. What fails says why
// in GetLastError.
class KeyExchange {
 public:
  // Reads SSH_SMSG_PUBLIC_KEY, and chooses the first of `ciphers` that the server has. Throws
  // SSHPacketError.
  bool ReadServerKeys(SSHPacket& packet, const VString& ciphers, SSH2::IDebugOutput& trace);
  const SSH2::PublicKey& GetHostKey() const { return hostKey_; }
  uint32_t GetAuthenticationMask() const { return authenticationMask_; }
  const char* GetCipherName() const { return cipherName_; }  // empty until one is chosen
  SSHPacket::Bytes GetSessionId() const { return sessionId_; }

  // Once the host key is trusted: SSH_CMSG_SESSION_KEY, or null. Then the ciphers can be taken;
  // they are null for "none".
  SSHPacketPointer MakeSessionKeyMessage();
  std::unique_ptr<SSH2::Cipher> TakeReceiveCipher() { return std::move(receiveCipher_); }
  std::unique_ptr<SSH2::Cipher> TakeSendCipher() { return std::move(sendCipher_); }

  const VReportMessageParams& GetLastError() const { return lastError_; }

 private:
  bool ChooseCipher(const VString& ciphers, uint32_t serverMask, SSH2::IDebugOutput& trace);
  bool CreateCiphers(const SSH2::SecureBytes& sessionKey);
  bool Encrypt(SSH2::RSAPublicKey& key, SSH2::SecureBytes& data);
  bool Fail(uint32_t id);

  std::array<uint8_t, 8> cookie_{};
  SSH2::RSAPublicKey serverKey_, hostKey_;
  uint32_t authenticationMask_ = 0;
  const char* cipherName_ = "";
  uint8_t cipherNumber_ = 0;
  std::vector<uint8_t> sessionId_;
  std::unique_ptr<SSH2::Cipher> receiveCipher_, sendCipher_;
  VReportMessageParams lastError_;
};

}  // namespace SSH1
