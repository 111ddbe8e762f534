#pragma once

#include <vector>

#include "ssh/transport/KexCandidates.h"
#include "ssh/transport/KexNegotiation.h"
#include "ssh/transport/PacketKeys.h"

namespace SSH2 {

class Transport;

// Runs a transport's key exchanges: offers and chooses the algorithms, feeds the chosen method, and
// changes the keys of each direction after its NEWKEYS.
class KexDriver final : public IKexTransport {
 public:
  explicit KexDriver(Transport& transport);

  // Sends KEXINIT as soon as all methods have said whether they can be offered.
  void Start();
  void OnKexInit(SSHPacket& packet, uint32_t sequence);
  bool OnMethodPacket(SSHPacket& packet);  // false: not expected
  void OnNewKeys();                        // the peer's NEWKEYS has come
  void OnNewKeysWritten();                 // our NEWKEYS goes out
  void OnHostKeyAccepted();
  void OnConnectionLost();
  void Close();

  void Rekey();  // does nothing while keys are being exchanged
  // Counts bytes sent or received, and changes the keys at the limit (GetRekeyByteLimit).
  void CountTraffic(uint64_t bytes);

  bool IsInProgress() const { return inProgress_; }  // from our KEXINIT to our NEWKEYS
  bool IsFirstExchangeDone() const { return isFirstExchangeDone_; }
  bool IsStrict() const { return strict_; }
  bool HasPeerKeys() const { return hasPeerKeys_; }  // what the peer sends is encrypted
  // While true, received packets stay in the buffer: our KEXINIT isn't decided yet.
  bool IsWaitingForCandidates() const { return !candidates_.IsReady(); }

  bool AllowsNullHostKey() const { return candidates_.AllowsNullHostKey(); }
  const KexNegotiation& GetNegotiation() const { return negotiation_; }
  const KexProposal& GetPeerProposal() const { return peer_; }
  IKexMethod* GetMethod() const { return method_.Get(); }
  SSHPacket::Bytes GetSessionId() const { return sessionId_; }
  const VConfigFixupOffer* GetOffer() const { return offer_.Get(); }

  // IKexTransport
  bool IsServer() const override;
  void QueueTransportPacket(SSHPacketPointer packet) override;
  void ReadyForNewKeys() override;
  void SendNewKeys() override;
  void OnKexFilterComplete(const char* method, bool include) override;
  void VerifyHostKey(const PublicKey& key) override;
  IPacketPump& GetPacketPump() override;

 private:
  struct HeldPacket {
    std::vector<uint8_t> payload;
    uint32_t sequence = 0;
  };

  using CreateCipher = std::unique_ptr<Cipher> (IKexMethod::*)(const char*, SSHPacket::Bytes);
  using CreateMac = std::unique_ptr<Mac> (IKexMethod::*)(const char*, SSHPacket::Bytes);
  using Names = KexNegotiation::Direction;

  KexProposal MakeProposal();
  void StartMethod();
  void FinishExchange();
  void Fail(const VReportMessageParams& message,
            const VReportMessageParams& localError = VReportMessageParams());

  // What protects a direction from now on. False when the connection had to be ended.
  bool MakeKeys(const Names& names, CreateCipher createCipher, CreateMac createMac,
                PacketKeys& keys);
  bool RenewCompressor(const VString& name);
  bool RenewDecompressor(const VString& name);

  Transport& transport_;
  KexCandidates candidates_;
  bool inProgress_ = false;
  bool newKeysQueued_ = false;  // our NEWKEYS isn't written yet
  bool isFirstExchangeDone_ = false;
  bool hasPeerKeys_ = false;
  bool strict_ = false;
  bool ignoresNextPacket_ = false;  // of the method that the peer had guessed wrong

  KexProposal own_, peer_;
  std::vector<uint8_t> ownKexInit_, peerKexInit_;
  HeldPacket heldKexInit_;  // the peer's, if it came before ours could be sent
  KexNegotiation negotiation_;
  KexMethodPointer method_;
  std::vector<uint8_t> sessionId_;  // the first exchange's hash
  uint64_t traffic_ = 0;            // since our last KEXINIT
  VUnknownPointer<VConfigFixupOffer> offer_;
};

}  // namespace SSH2
