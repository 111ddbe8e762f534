#include "server/tervoxd/forwarding/LocalForward.h"

#include <arpa/inet.h>

#include <algorithm>
#include <span>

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
// a full name that is a name that was never looked up: a client with a domain of its own could give
// any host any name in the host's domain.
static std::vector<VString> GetAliases(VString asked, const HostnameResolution& found) {
  asked.TrimRight('.');
  if (asked.find('.') == VString::npos) return found.aliases;
  return {asked};
}

// The resolver also takes «127.1», «0x7f.1» and «2130706433», and gives them back as names.
static bool IsNumber(const VString& name) {
  in_addr address;
  return inet_aton(name.c_str(), &address) != 0;
}

void LocalForward::LookUpTarget() {
  const char* const host = channel_->GetTargetHost().c_str();
  const uint16_t port = channel_->GetTargetPort();
  if (IsNumericAddress(host)) return Check({{}, {CreateInternetAddressFromText(host, port)}, {}});

  const auto check = [self = VUnknownPointer<LocalForward>::Retain(this)](
                         const IReportMessageParams& status, const HostnameResolution& target) {
    if (status.GetMessageId() != 0) {
      return self->Refuse(OpenFailure::ConnectFailed, topic::kForward, self->MakeFailure(status));
    }
    if (IsNumber(target.name)) return self->Check({{}, target.addresses, {}});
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
    if (HasNoName(status)) return self->Check({{}, {address}, {}, /*isNameless=*/true});
    if (status.GetMessageId() != 0) return self->RefuseForLookup(status);
    const auto check = [self, address, named](const IReportMessageParams& status,
                                              const HostnameResolution&, bool leadsBack) {
      if (status.GetMessageId() != 0) return self->RefuseForLookup(status);
      if (!leadsBack) return self->RefuseForLookup(VReportMessageParams(msg::HostNotFound));
      self->Check({named.name, {address}, {}, false, named.otherNames});
    };
    ConfirmHostName(named.name, address, check);
  };
  GetServer()->GetHostnameResolver().ResolveAddress(MakeObject<ResolveHelper>(confirm).Get(),
                                                    nullptr, address.Get());
}

void LocalForward::RefuseForLookup(const IReportMessageParams& status) {
  Refuse(OpenFailure::AdministrativelyProhibited, topic::kForward, MakeFailure(status));
}

FilterDecision LocalForward::AskFilter(const HostnameResolution& host) const {
  return session_->GetPortForwardFilterList().Check(host, channel_->GetTargetPort());
}

void LocalForward::Check(const HostnameResolution& target) {
  for (const AddressPointer& each : target.addresses) {
    const AddressPointer address = GetRealAddress(each);
    const FilterDecision decision =
        AskFilter({target.name, {address}, target.aliases, target.isNameless});
    if (decision.answer == FilterAnswer::NameNeeded) return LookUpName(address);
    if (decision.answer == FilterAnswer::Allowed) {
      addresses_.push_back({address, decision.position});
    } else if (refusedBy_ == 0) {
      refusedBy_ = decision.position;
    }
  }
  LookUpDenials();
}

// An address leads to its host, whatever the client has called it. So the hosts that the filter
// denies are looked up, and where it denies domains, the names of the addresses. What comes after
// the entries that allow them changes nothing.
void LocalForward::LookUpDenials() {
  lookups_ = 1;  // this one, which ends last if the others answer at once
  size_t last = 0, firstDomain = 0;
  for (const AllowedAddress& each : addresses_) last = std::max(last, each.position);
  const std::span entries(session_->GetPortForwardFilterList().GetEntries());
  for (size_t i = 0; i < last; ++i) {
    const VString& name = entries[i].GetName();
    if (entries[i].IsAllow() || !entries[i].MatchName(name, channel_->GetTargetPort())) continue;
    if (entries[i].GetKind() == ConnectionFilterListEntry::Kind::Host) {
      LookUpDeniedHost(name, i + 1);
    } else if (firstDomain == 0) {
      firstDomain = i + 1;
    }
  }
  if (firstDomain != 0) LookUpNames(firstDomain);
  EndLookup();
}

// While its name server fails, the host may have any address.
void LocalForward::LookUpDeniedHost(const VString& name, size_t position) {
  const auto judge = [self = VUnknownPointer<LocalForward>::Retain(this), name, position](
                         const IReportMessageParams& status, const HostnameResolution& found) {
    for (const AddressPointer& each : found.addresses) self->Deny(name, UnmapIPv4(each));
    if (status.GetMessageId() != 0 && !HasNoName(status)) self->TakeAwayAll(position);
    self->EndLookup();
  };
  ++lookups_;
  GetServer()->GetHostnameResolver().ResolveName(MakeObject<ResolveHelper>(judge).Get(), nullptr,
                                                 name.c_str(), 0, IPPROTO_TCP);
}

void LocalForward::LookUpNames(size_t position) {
  const auto allowed = addresses_;
  for (const AllowedAddress& each : allowed) {
    if (each.position > position) LookUpNamesOf(each.address, position);
  }
}

// An address without a name may belong to what the filter denies there by name.
void LocalForward::LookUpNamesOf(const AddressPointer& address, size_t position) {
  const auto deny = [self = VUnknownPointer<LocalForward>::Retain(this), address, position](
                        const IReportMessageParams&, const HostnameResolution& found) {
    if (found.name.IsEmpty()) self->TakeAway(address, position);
    self->Deny(found.name, address);
    for (const VString& other : found.otherNames) self->Deny(other, address);
    self->EndLookup();
  };
  ++lookups_;
  GetServer()->GetHostnameResolver().ResolveAddress(MakeObject<ResolveHelper>(deny).Get(), nullptr,
                                                    address.Get());
}

void LocalForward::Deny(const VString& name, const AddressPointer& address) {
  if (name.IsEmpty()) return;
  const FilterDecision decision = AskFilter({name, {address}, {}});
  if (decision.answer == FilterAnswer::Denied) TakeAway(address, decision.position);
}

// If the filter at that position comes before the one that allows the address.
void LocalForward::TakeAway(const AddressPointer& address, size_t position) {
  TakeAwayAll(position, address.Get());
}

void LocalForward::TakeAwayAll(size_t position, const IInternetAddress* equal) {
  const size_t taken = std::erase_if(addresses_, [&](const AllowedAddress& each) {
    return position != 0 && position < each.position && (!equal || each.address->IsEqual(equal));
  });
  if (taken != 0 && refusedBy_ == 0) refusedBy_ = position;
}

void LocalForward::EndLookup() {
  if (--lookups_ != 0) return;
  if (addresses_.empty()) {
    return Refuse(OpenFailure::AdministrativelyProhibited, topic::kForward,
                  MakeMessage(msg::PortForwardFiltered).With(std::to_string(refusedBy_)));
  }
  LogForSession(*session_, topic::kForward, MakeMessage(msg::PortForwardStarted));
  ConnectToNext();
}

// ---- The connection. ----

void LocalForward::ConnectToNext() {
  const AddressPointer address = std::move(addresses_.front().address);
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
