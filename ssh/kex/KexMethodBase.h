#pragma once

#include "ssh/algorithms/Hasher.h"
#include "ssh/keys/KeyBytes.h"
#include "ssh/transport/IKexMethod.h"

namespace SSH2 {

// What all key exchanges share: the exchange hash over everything that both sides said, and the
// keys that follow from it and the shared secret.
class KexMethodBase : public IKexMethod {
 public:
  void Start(Preamble preamble) final;
  bool OnPacket(SSHPacket& packet) final;

  SSHPacket::Bytes GetExchangeHash() const final { return exchangeHash_; }
  std::unique_ptr<Cipher> CreateSendCipher(const char* name, SSHPacket::Bytes sessionId) final;
  std::unique_ptr<Cipher> CreateReceiveCipher(const char* name, SSHPacket::Bytes sessionId) final;
  std::unique_ptr<Mac> CreateSendMac(const char* name, SSHPacket::Bytes sessionId) final;
  std::unique_ptr<Mac> CreateReceiveMac(const char* name, SSHPacket::Bytes sessionId) final;

 protected:
  using Bytes = SSHPacket::Bytes;

  KexMethodBase(IKexTransport& transport, const char* hash) : transport_(transport), hash_(hash) {}

  // Implemented by each method. This class catches SSHPacketError and Crypto++'s exceptions.
  virtual void Begin() = 0;
  virtual bool OnMessage(uint8_t number, SSHPacket& packet) = 0;  // false: not expected now

  // Ends the connection. The peer only learns that the key exchange failed.
  void Fail(const VReportMessageParams& error);
  // Fails because the peer's values can't be accepted.
  void Refuse(const char* file = __builtin_FILE(), int line = __builtin_LINE());

  // `secret`, a big-endian number, is kept to derive the keys from.
  void ComputeExchangeHash(Bytes hostKeyBlob, Bytes secret);

  IKexTransport& transport_;
  Preamble preamble_;
  SSHPacket exchanged_;  // what the method's messages add to the hash, written as they pass

 private:
  // What tells the derived keys apart (RFC 4253, section 7.2).
  struct Letters {
    char iv, key, mac;
  };
  const Letters& GetLetters(bool sending) const;
  std::unique_ptr<Mac> CreateMac(const char* name, Bytes sessionId, char letter);
  SecureBytes DeriveKey(char letter, size_t length, Bytes sessionId);
  void Hash(Bytes bytes) { hash_.Update(bytes.data(), bytes.size()); }
  void HashString(Bytes bytes);

  Hasher hash_;
  SSHPacket secret_{0, /*sensitive=*/true};  // as an mpint
  std::vector<uint8_t> exchangeHash_;
};

}  // namespace SSH2
