#pragma once

#include <deque>

#include "ssh/connection/PacketChannel.h"
#include "ssh/keys/PublicKey.h"

namespace SSH2 {

// Hears the server's replies. Its texts come without control characters but CR, LF and TAB.
class IPublicKeyChannelSink : public IUnknown {
 public:
  virtual void OnReady() = 0;  // requests may be sent
  // The end of each request; `failure` has identifier 0 when it succeeded.
  virtual void OnStatus(const VReportMessageParams& failure) = 0;
  // One of these for each key of a list, before its status.
  virtual void OnPublicKey(std::unique_ptr<PublicKey> key) = 0;
  virtual void OnUnsupportedKeyType(const VString& algorithm) = 0;
  virtual void OnServerText(const VString& line) = 0;  // of its standard error
  // Once: the subsystem couldn't be opened, or has ended. Identifier 0 is an orderly close.
  virtual void OnClosed(const VReportMessageParams& reason) = 0;
};

// The client's side of the public-key subsystem (RFC 4819), versions 1 and 2. The channel requests
// the subsystem by the suite's own name first, then by the standard one, and holds its sink until
// it is closed.
class PublicKeyChannel final : public VUnknown<IPacketChannelSink> {
 public:
  PublicKeyChannel(IPacketPump& pump, IPublicKeyChannelSink* sink);

  void Open();
  void List();
  void Add(const PublicKey& key);
  void Remove(const PublicKey& key);
  void Close();  // the sink hears when the server has closed, too

 private:
  // IPacketChannelSink
  void OnPacket(SSHPacket& reply) override;
  void OnWindowAdjust() override {}
  void OnChannelReceive(SSHPacket::Bytes, SSHPacket&) override {}
  void OnExtendedData(uint32_t type, SSHPacket::Bytes data, SSHPacket& holder) override;
  void OnEof() override {}  // the packet channel closes by itself
  void OnOpenRequest(SSHPacket&) override {}
  void OnOpenConfirmation() override { SendSubsystemRequest(); }
  void OnOpenFailure(uint32_t message, const wchar_t* description, const char* language) override;
  void OnClose(const IReportMessageParams& reason) override;
  void OnRequest(const char* name, bool wantReply, SSHPacket& packet) override;
  void OnRequestFailure() override;
  void OnRequestSuccess() override;
  VString GetDescription() const override { return "publickey assistant"; }
  VString GetChannelType() const override { return "publickey"; }

  void SendSubsystemRequest();
  void Send(const SSHPacketPointer& request);
  void OnVersion(SSHPacket& reply);
  void OnStatus(SSHPacket& reply);
  void OnKey(SSHPacket& reply);
  void FailProtocol(const VReportMessageParams& detail);
  void End(const VReportMessageParams& reason);

  IPacketPump& pump_;
  VUnknownPointer<IPublicKeyChannelSink> sink_;
  VUnknownPointer<PacketChannel> channel_;
  std::string_view subsystem_;
  uint32_t version_ = 0;  // the server's, once it has said it
};

// All keys of a key file of any format, or of another key store. The error is set when there are
// none, and when one can't be read.
std::deque<std::unique_ptr<PublicKey>> LoadPublicKeys(const VUnicodeString& name,
                                                      VReportMessageParams& error);

}  // namespace SSH2
