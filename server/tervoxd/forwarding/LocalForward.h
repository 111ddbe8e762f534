#pragma once

#include <deque>

#include "server/interfaces/IClientSession.h"
#include "ssh/connection/TcpChannel.h"

// What a client opens as a «direct-tcpip» channel.
VUnknownPointer<IUnknown> CreateLocalForward(SSH2::ITransportSink* session, SSH2::IPacketPump& pump,
                                             SSH2::IChannelProcessor& channel);

// Connects a channel to the host that the client names, if the user may. The filter judges each
// address that the host has; the allowed ones are tried one after the other. A host that the filter
// denies by name is also denied by its other names and by its addresses.
class LocalForward final : public VUnknown<SSH2::ITcpChannelSink> {
 public:
  explicit LocalForward(IClientSession& session) : session_(SessionPointer::Retain(&session)) {}

 private:
  void OnConnectRequest(SSH2::TcpChannel& channel) override;
  void OnConnectFailed(SSH2::TcpChannel& channel, SocketStatus status) override;

  void LookUpTarget();
  void LookUpName(const AddressPointer& address);
  void RefuseForLookup(const IReportMessageParams& status);
  FilterDecision AskFilter(const HostnameResolution& host) const;
  void Check(const HostnameResolution& target);
  void LookUpDenials();
  void LookUpDeniedHost(const VString& name, size_t position);
  void LookUpNames(size_t position);  // of the addresses that filters behind it allow
  void LookUpNamesOf(const AddressPointer& address, size_t position);
  void Deny(const VString& name, const AddressPointer& address);
  void TakeAway(const AddressPointer& address, size_t position);
  void TakeAwayAll(size_t position, const IInternetAddress* equal = nullptr);
  void EndLookup();
  void ConnectToNext();

  VReportMessageParams MakeMessage(uint32_t id) const;  // about the target
  VReportMessageParams MakeFailure(const IReportMessageParams& cause) const;
  void Refuse(SSH2::OpenFailure reason, int32_t topic, const VReportMessageParams& message);

  const SessionPointer session_;
  VUnknownPointer<SSH2::TcpChannel> channel_;  // until it is refused

  struct AllowedAddress {
    AddressPointer address;
    size_t position;  // of the filter that allows it
  };
  std::deque<AllowedAddress> addresses_;  // that are left to be tried
  size_t refusedBy_ = 0;                  // the position of the filter that was the first to refuse
  size_t lookups_ = 0;                    // for denials, that haven't ended
};
