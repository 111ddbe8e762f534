#pragma once

#include <memory>

#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/channels/SubsystemSink.h"
#include "ssh/connection/PacketChannel.h"
#include "ssh/keys/PublicKey.h"

// Lets users manage their own public keys, as the subsystem «publickey@marvoss.com». Called while
// the daemon starts.
void RegisterPublicKeySubsystem();

// Lists, adds and removes keys in the folder of the session's user. The records are those of
// RFC 4819; the status codes are Tervox's own.
class PublicKeyChannel final : public SubsystemSink<SSH2::IPacketChannelSink> {
 public:
  PublicKeyChannel(IClientSession& session, SSH2::IPacketPump& pump,
                   SSH2::IChannelProcessor& channel, bool wantReply);

 private:
  enum class StatusCode : uint32_t {
    Success = 0,
    AccessDenied = 1,
    RequestNotSupported = 3,
    KeyNotFound = 4,
    KeyTypeNotSupported = 5,
    GeneralFailure = 6,
  };

  struct Request {
    std::string_view name;
    bool concernsKeys;  // answered as the user, and only after the client has told its version
    void (PublicKeyChannel::*answer)(SSHPacket& request);
  };
  static const Request kRequests[];

  // ---- IPacketChannelSink. ----
  void OnPacket(SSHPacket& record) override;
  void OnExtendedData(uint32_t, SSHPacket::Bytes, SSHPacket&) override;
  VString GetDescription() const override { return "publickey-subsystem"; }
  VString GetPeerDescription() const override { return "publickey-subsystem"; }
  VString GetChannelType() const override { return "publickey"; }

  // ---- Requests. One that can't be read ends the channel. ----
  void AnswerVersion(SSHPacket& request);
  void AnswerAdd(SSHPacket& request);
  void AnswerRemove(SSHPacket& request);
  void AnswerList(SSHPacket& request);
  void AnswerListAttributes(SSHPacket& request);
  void AnswerAsUser(const Request& type, SSHPacket& request);

  // Null if the key can't be used. The client has then been told, or the channel has ended.
  std::unique_ptr<SSH2::PublicKey> ReadKey(SSHPacket& request);
  static bool ReadAttributes(SSHPacket& request, SSH2::PublicKey& key);
  VUnicodeString GetKeyFolder() const;
  void SendKey(const SSH2::PublicKey& key);
  void RefuseFolder(StatusCode code, const VUnicodeString& folder,
                    const VReportMessageParams& cause);

  // ---- Replies. ----
  static SSH2::SSHPacketPointer MakeReply(const char* name);
  void Send(SSH2::SSHPacketPointer reply) { packets_->QueuePacket(std::move(reply)); }
  void SendStatus(StatusCode code);
  void SendStatus(StatusCode code, const VReportMessageParams& text);

  template <class... Inserts>
  void Log(uint32_t message, const Inserts&... inserts) const {
    LogForSession(*session_, topic::kConnection, message, inserts...);
  }
  void LogError(const VReportMessageParams& error) const;
  void LogChange(uint32_t message, const SSH2::PublicKey& key) const;
  template <class... Inserts>
  void End(uint32_t message, const Inserts&... inserts) {
    Log(message, inserts...);
    packets_->Close(/*sendExitStatus=*/false);
  }

  const SessionPointer session_;
  const VUnknownPointer<SSH2::PacketChannel> packets_;
  uint32_t clientVersion_ = 0;  // 0 until the client has told it
};
