#pragma once

#include <deque>
#include <optional>

#include "server/interfaces/IClientSession.h"
#include "ssh/connection/TcpChannel.h"

// The factory of the channel type «direct-tcpip».
VUnknownPointer<IUnknown> CreateLocalForward(SSH2::ITransportSink* session, SSH2::IPacketPump& pump,
                                             SSH2::IChannelProcessor& channel);

// Connects a channel to the host that the client names, if the user may. The filters judge each
// address that the host has; the allowed ones are tried one after the other. A host that a filter
// denies by name is also denied by its other names and by its addresses.
class LocalForward final : public VUnknown<SSH2::ITcpChannelSink> {
 public:
  explicit LocalForward(IClientSession& session) : session_(SessionPointer::Retain(&session)) {}

 private:
  // One of the host's addresses.
  struct Target {
    AddressPointer address;
    std::optional<bool> verdict = {};  // whether a filter allows it; empty before one decides
    std::optional<std::vector<VString>> names = {};  // from a reverse look-up, once it was made
  };

  void OnConnectRequest(SSH2::TcpChannel& channel) override;
  void OnConnectFailed(SSH2::TcpChannel& channel, SocketStatus status) override;

  void LookUpTarget();
  void AskFilters();
  bool Matches(const ConnectionFilterListEntry& filter, const Target& target) const;
  bool LookUpFor(const ConnectionFilterListEntry& filter);
  void LookUpName();
  void LookUpDeniedHost(const VString& name);
  void LookUpNamesOf(Target& target);
  void ConnectToNext();

  VReportMessageParams MakeMessage(uint32_t id) const;  // about the target
  VReportMessageParams MakeFailure(const IReportMessageParams& cause) const;
  void Refuse(SSH2::OpenFailure reason, int32_t topic, const VReportMessageParams& message);

  const SessionPointer session_;
  VUnknownPointer<SSH2::TcpChannel> channel_;  // until it is refused

  std::deque<Target> targets_;                 // the host's addresses that are still to be tried
  std::optional<std::vector<VString>> names_;  // of the host, once they are known
  size_t position_ = 0;                        // of the filter that is being asked
  std::optional<std::vector<AddressPointer>> deniedAddresses_;  // of a host that the filter denies
  size_t refusedBy_ = 0;  // the first filter that has refused an address, from 1; 0 if none has
};
