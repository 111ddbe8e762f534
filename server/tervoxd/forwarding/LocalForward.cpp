#include "server/tervoxd/forwarding/LocalForward.h"

#include <arpa/inet.h>

#include <algorithm>
#include <span>

#include "Library/VUtils/net/InternetAddress.h"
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
// and "0.0.0.0" and "::" lead to this machine.
static AddressPointer GetRealAddress(const AddressPointer& address) {
  const AddressPointer real = UnmapIPv4(address);
  if (!real->IsAnyAddress()) return real;
  const char* const loopback = real->GetFamily() == AF_INET6 ? "::1" : "127.0.0.1";
  return CreateInternetAddressFromText(loopback, real->GetPort());
}

// The names by which the filters may know the host, besides the canonical one. The resolver's alias
// joins the first part of the name that the client asks for with the canonical name's domain. If
// the client asks for a full name, the alias doesn't count, as clients could choose it: if their
// db.evil.org leads to web.example.org, the alias is db.example.org.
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
  if (IsNumericAddress(host)) {
    targets_.push_back({GetRealAddress(CreateInternetAddressFromText(host, port))});
    return AskFilters();
  }
  const auto take = [self = VUnknownPointer<LocalForward>::Retain(this)](
                        const IReportMessageParams& status, const HostnameResolution& found) {
    if (status.GetMessageId() != 0) {
      return self->Refuse(OpenFailure::ConnectFailed, topic::kForward, self->MakeFailure(status));
    }
    if (!IsNumber(found.name)) {
      self->names_ = GetAliases(self->channel_->GetTargetHost(), found);
      self->names_->push_back(found.name);
    }
    for (const AddressPointer& each : found.addresses) {
      self->targets_.push_back({GetRealAddress(each)});
    }
    self->AskFilters();
  };
  GetServer()->GetHostnameResolver().ResolveName(MakeObject<ResolveHelper>(take).Get(), nullptr,
                                                 host, port, IPPROTO_TCP);
}

// ---- What the filters say. ----

// For each address of the target the first filter that matches decides. A filter with a name may
// need a look-up, which then calls this function again to go on with that filter.
//
//   the filter                  looks up
//   allows a host or domain     the target's name, if the client has given an address
//   denies a host               that host's addresses, as the client may have used another name
//   denies a domain             the names of each of the target's addresses, for the same reason
void LocalForward::AskFilters() {
  const std::span filters(session_->GetPortForwardFilterList().GetEntries());
  const auto isUndecided = [](const Target& target) { return !target.verdict; };
  for (; position_ < filters.size() && std::ranges::any_of(targets_, isUndecided); ++position_) {
    const ConnectionFilterListEntry& filter = filters[position_];
    if (LookUpFor(filter)) return;
    for (Target& target : targets_) {
      if (target.verdict || !Matches(filter, target)) continue;
      target.verdict = filter.IsAllow();
      if (!filter.IsAllow() && refusedBy_ == 0) refusedBy_ = position_ + 1;
    }
    deniedAddresses_.reset();
  }
  std::erase_if(targets_, [](const Target& target) { return !target.verdict.value_or(false); });
  if (targets_.empty()) {
    return Refuse(OpenFailure::AdministrativelyProhibited, topic::kForward,
                  MakeMessage(msg::PortForwardFiltered).With(std::to_string(refusedBy_)));
  }
  LogForSession(*session_, topic::kForward, MakeMessage(msg::PortForwardStarted));
  ConnectToNext();
}

// Whether the filter has a name, and is for this port.
static bool HasNameForPort(const ConnectionFilterListEntry& filter, uint16_t port) {
  return filter.MatchName(filter.GetName(), port);
}

bool LocalForward::Matches(const ConnectionFilterListEntry& filter, const Target& target) const {
  const uint16_t port = channel_->GetTargetPort();
  const auto isMeant = [&](const VString& name) { return filter.MatchName(name, port); };
  if (names_ && std::ranges::any_of(*names_, isMeant)) return true;
  if (!filter.NeedsName()) return filter.MatchAddress(target.address.Get(), port);
  if (filter.IsAllow() || !HasNameForPort(filter, port)) return false;
  if (filter.GetKind() == ConnectionFilterListEntry::Kind::Host) {
    return std::ranges::any_of(*deniedAddresses_, [&](const AddressPointer& denied) {
      return denied->IsEqual(target.address.Get());
    });
  }
  // An address without a name may belong to the denied domain.
  return target.names->empty() || std::ranges::any_of(*target.names, isMeant);
}

// Begins a look-up that the filter needs. False if all is known.
bool LocalForward::LookUpFor(const ConnectionFilterListEntry& filter) {
  if (!HasNameForPort(filter, channel_->GetTargetPort())) return false;
  if (filter.IsAllow()) {
    if (names_) return false;
    LookUpName();
  } else if (filter.GetKind() == ConnectionFilterListEntry::Kind::Host) {
    if (deniedAddresses_) return false;
    LookUpDeniedHost(filter.GetName());
  } else {
    const auto target = std::ranges::find_if(
        targets_, [](const Target& each) { return !each.verdict && !each.names; });
    if (target == targets_.end()) return false;
    LookUpNamesOf(*target);
  }
  return true;
}

// Finds the name of the address that the client has given. A name counts only if it leads back to
// the address.
void LocalForward::LookUpName() {
  names_.emplace();
  const AddressPointer address = targets_.front().address;
  const auto confirm = [self = VUnknownPointer<LocalForward>::Retain(this), address](
                           const IReportMessageParams&, const HostnameResolution& named) {
    if (named.name.IsEmpty()) return self->AskFilters();
    const auto take = [self, name = named.name](const IReportMessageParams&,
                                                const HostnameResolution&, bool leadsBack) {
      if (leadsBack) self->names_->push_back(name);
      self->AskFilters();
    };
    ConfirmHostName(named.name, address, take);
  };
  GetServer()->GetHostnameResolver().ResolveAddress(MakeObject<ResolveHelper>(confirm).Get(),
                                                    nullptr, address.Get());
}

void LocalForward::LookUpDeniedHost(const VString& name) {
  const auto take = [self = VUnknownPointer<LocalForward>::Retain(this)](
                        const IReportMessageParams& status, const HostnameResolution& found) {
    auto& denied = self->deniedAddresses_.emplace();
    for (const AddressPointer& each : found.addresses) denied.push_back(UnmapIPv4(each));
    // If the name server fails, the denied host may have any of the target's addresses.
    if (status.GetMessageId() != 0 && !HasFoundNothing(status)) {
      for (const Target& target : self->targets_) denied.push_back(target.address);
    }
    self->AskFilters();
  };
  GetServer()->GetHostnameResolver().ResolveName(MakeObject<ResolveHelper>(take).Get(), nullptr,
                                                 name.c_str(), 0, IPPROTO_TCP);
}

void LocalForward::LookUpNamesOf(Target& target) {
  const auto take = [self = VUnknownPointer<LocalForward>::Retain(this), &target](
                        const IReportMessageParams&, const HostnameResolution& found) {
    target.names = found.otherNames;
    if (!found.name.IsEmpty()) target.names->push_back(found.name);
    self->AskFilters();
  };
  GetServer()->GetHostnameResolver().ResolveAddress(MakeObject<ResolveHelper>(take).Get(), nullptr,
                                                    target.address.Get());
}

// ---- The connection. ----

void LocalForward::ConnectToNext() {
  const AddressPointer address = targets_.front().address;
  targets_.pop_front();
  const auto channel = channel_;
  channel->Connect(GetUserSocketFactory(session_->GetUser())(), address);
}

void LocalForward::OnConnectFailed(SSH2::TcpChannel&, SocketStatus status) {
  if (!targets_.empty()) return ConnectToNext();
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
