#pragma once

#include <vector>

#include "ssh/algorithms/Cipher.h"
#include "ssh/algorithms/Mac.h"
#include "ssh/keys/PublicKey.h"
#include "ssh/packet/SSHPacket.h"
#include "ssh/transport/IPacketPump.h"

namespace SSH2 {

// What a key-exchange method asks of its transport.
class IKexTransport {
 public:
  virtual ~IKexTransport() = default;
  virtual bool IsServer() const = 0;
  virtual void QueueTransportPacket(SSHPacketPointer packet) = 0;
  virtual void ReadyForNewKeys() = 0;  // the exchange hash exists
  virtual void SendNewKeys() = 0;
  // Called by a method whose CheckAvailable returned Pending.
  virtual void OnKexFilterComplete(const char* method, bool include) = 0;
  // Clients: the signature was good; is this the host's key? The answer comes to the method's
  // OnHostKeyAccepted, or the connection ends.
  virtual void VerifyHostKey(const PublicKey& key) = 0;
  virtual IPacketPump& GetPacketPump() = 0;
};

// A key-exchange method, made anew for every exchange. KexCandidates makes others, only to ask them
// whether the method can be offered.
class IKexMethod : public VUnknown<IUnknown> {
 public:
  // What both sides sent before the method began; all of it enters the exchange hash.
  struct Preamble {
    VString clientIdentification, serverIdentification;
    std::vector<uint8_t> clientKexInit, serverKexInit;  // payloads, message number first
    VString hostKeyAlgorithm;
  };
  enum class Availability { Include, Exclude, Pending };

  virtual bool Initialize(ITransportConfig*) { return true; }  // false: the user cancelled
  virtual Availability CheckAvailable() { return Availability::Include; }
  virtual bool AllowsNullHostKey() const { return false; }

  virtual void Start(Preamble preamble) = 0;
  virtual bool OnPacket(SSHPacket& packet) = 0;  // numbers 30 to 49; false: not expected now
  virtual void OnHostKeyAccepted() {}
  virtual bool WasWaitingForDssHostKey() const { return false; }  // when the peer hung up

  // After ReadyForNewKeys and until the next exchange.
  virtual SSHPacket::Bytes GetExchangeHash() const = 0;
  virtual std::unique_ptr<Cipher> CreateSendCipher(const char* name,
                                                   SSHPacket::Bytes sessionId) = 0;
  virtual std::unique_ptr<Cipher> CreateReceiveCipher(const char* name,
                                                      SSHPacket::Bytes sessionId) = 0;
  virtual std::unique_ptr<Mac> CreateSendMac(const char* name, SSHPacket::Bytes sessionId) = 0;
  virtual std::unique_ptr<Mac> CreateReceiveMac(const char* name, SSHPacket::Bytes sessionId) = 0;
  virtual IUnknown* GetGssapiContext() const { return nullptr; }
};

using KexMethodPointer = VUnknownPointer<IKexMethod>;

// Methods by their wire names. Filled by the rooms that implement them.
using KexMethodFactory =
    std::function<KexMethodPointer(IKexTransport& transport, const char* name)>;
void RegisterKexMethod(const char* name, KexMethodFactory factory);
KexMethodPointer CreateKexMethod(const char* name, IKexTransport& transport);
void ClearKexMethods();

}  // namespace SSH2
