#include "server/tervoxd/forwarding/LocalForward.h"

#include "Library/VUtils/net/InternetAddress.h"
#include "Library/VUtils/net/NetMessages.h"
#include "server/interfaces/ITervox.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/SessionLog.h"
#include "server/session/ConfirmHostName.h"
#include "server/session/ResolveHelper.h"
#include "server/tervoxd/channels/UserSockets.h"
#include "server/tervoxd/forwarding/ForwardingMessages.h"
#include "server/tervoxd/forwarding/PortForwarding.h"

using SSH2::OpenFailure;

VUnknownPointer<IUnknown> CreateLocalForward(SSH2::ITransportSink* session, SSH2::IPacketPump& pump,
                                             SSH2::IChannelProcessor& channel) {
  const auto forward = MakeObject<LocalForward>(dynamic_cast<IClientSession&>(*session));
  const auto connection = MakeObject<SSH2::TcpChannel>(pump, *forward);
  ApplyForwardingSettings(*connection);
  connection->Serve(channel);
  return VUnknownPointer<SSH2::IChannelSink>(connection);
}

void LocalForward::OnConnectRequest(SSH2::TcpChannel& channel) {
  channel_ = &channel;
  if (!session_->HasRight(access_type::kPortForwarding)) {
    return Refuse(OpenFailure::AdministrativelyProhibited, topic::kWarning,
                  MakeSessionMessage(*session_, msg::PortForwardDenied));
  }
  LookUpTarget();
}

// ---- Where to. ----

// Where a connection to the address really leads: an IPv4 address may be written as an IPv6 one,
// and the address of no host in particular is this host.
static AddressPointer GetRealAddress(const AddressPointer& address) {
  const AddressPointer real = UnmapIPv4(address);
  if (!real->IsAnyAddress()) return real;
  const char* const loopback = real->GetFamily() == AF_INET6 ? "::1" : "127.0.0.1";
  return CreateInternetAddressFromText(loopback, real->GetPort());
}

// The resolver's alias joins the first label that was asked for with the domain that was found. For
// a full name that is one that nobody has looked up: with a domain of his own, a client could give
// any host any name in the host's domain.
static std::vector<VString> GetAliases(VString asked, const HostnameResolution& found) {
  asked.TrimRight('.');
  if (asked.find('.') == VString::npos) return found.aliases;
  return {asked};
}

void LocalForward::LookUpTarget() {
  const char* const host = channel_->GetTargetHost().c_str();
  const uint16_t port = channel_->GetTargetPort();
  if (IsNumericAddress(host)) return Check({{}, {CreateInternetAddressFromText(host, port)}, {}});

  const auto check = [self = VUnknownPointer<LocalForward>::Retain(this)](
                         const IReportMessageParams& status, const HostnameResolution& target) {
    if (status.GetMessageId() != 0) return self->RefuseForLookup(status);
    const char* const asked = self->channel_->GetTargetHost().c_str();
    self->Check({target.name, target.addresses, GetAliases(asked, target)});
  };
  GetServer()->GetHostnameResolver().ResolveName(MakeObject<ResolveHelper>(check).Get(), nullptr,
                                                 host, port, IPPROTO_TCP);
}

void LocalForward::LookUpName(const AddressPointer& address) {
  const auto self = VUnknownPointer<LocalForward>::Retain(this);
  const auto confirm = [self, address](const IReportMessageParams& status,
                                       const HostnameResolution& named) {
    if (status.GetMessageId() != 0) return self->RefuseForLookup(status);
    const auto check = [self, address, name = named.name](const IReportMessageParams& status,
                                                          const HostnameResolution&,
                                                          bool leadsBack) {
      if (status.GetMessageId() != 0) return self->RefuseForLookup(status);
      if (!leadsBack) return self->RefuseForLookup(VReportMessageParams(msg::HostNotFound));
      self->Check({name, {address}, {}});
    };
    ConfirmHostName(named.name, address, check);
  };
  GetServer()->GetHostnameResolver().ResolveAddress(MakeObject<ResolveHelper>(confirm).Get(),
                                                    nullptr, address.Get());
}

void LocalForward::RefuseForLookup(const IReportMessageParams& status) {
  Refuse(OpenFailure::AdministrativelyProhibited, topic::kForward, MakeFailure(status));
}

void LocalForward::Check(const HostnameResolution& target) {
  size_t position = 0;  // of the filter that was the first to refuse
  for (const AddressPointer& each : target.addresses) {
    const HostnameResolution host = {target.name, {GetRealAddress(each)}, target.aliases};
    const FilterDecision decision =
        session_->GetPortForwardFilterList().Check(host, channel_->GetTargetPort());
    if (decision.answer == FilterAnswer::NameNeeded) {
      return LookUpName(host.addresses.front());
    }
    if (decision.answer == FilterAnswer::Allowed) {
      addresses_.push_back(host.addresses.front());
    } else if (position == 0) {
      position = decision.position;
    }
  }
  if (addresses_.empty()) {
    return Refuse(OpenFailure::AdministrativelyProhibited, topic::kForward,
                  MakeMessage(msg::PortForwardFiltered).With(std::to_string(position)));
  }
  LogForSession(*session_, topic::kForward, MakeMessage(msg::PortForwardStarted));
  ConnectToNext();
}

// ---- The connection. ----

void LocalForward::ConnectToNext() {
  const AddressPointer address = std::move(addresses_.front());
  addresses_.pop_front();
  const auto channel = channel_;
  channel->Connect(GetUserSockets(session_->GetUser())(), address);
}

void LocalForward::OnConnectFailed(SSH2::TcpChannel&, SocketStatus status) {
  if (!addresses_.empty()) return ConnectToNext();
  Refuse(status == ENOMEM ? OpenFailure::ResourceShortage : OpenFailure::ConnectFailed,
         topic::kForward, MakeFailure(VReportMessageParams(status)));
}

VReportMessageParams LocalForward::MakeMessage(uint32_t id) const {
  return MakeSessionMessage(*session_, id, channel_->GetDescription());
}

VReportMessageParams LocalForward::MakeFailure(const IReportMessageParams& cause) const {
  return MakeMessage(msg::PortForwardFailed).With(cause.GetSingleLineTextTrimmed());
}

void LocalForward::Refuse(OpenFailure reason, int32_t topic, const VReportMessageParams& message) {
  LogForSession(*session_, topic, message);
  const auto channel = std::move(channel_);
  channel->Refuse(reason, message);
}
