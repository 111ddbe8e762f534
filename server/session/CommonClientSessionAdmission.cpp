// Who may connect: a refusal from before, the filters with the names that they ask for, and the
// denied hosts.

#include <algorithm>
#include <chrono>
#include <thread>
#include <utility>

#include "Library/VUtils/net/InternetAddress.h"
#include "server/session/CommonClientSession.h"
#include "server/session/ResolveHelper.h"
#include "server/session/SessionMessages.h"

void CommonClientSession::SetRefusal(uint32_t reason, const VReportMessageParams& message) {
  refusalReason_ = reason;
  refusal_ = message;
}

void CommonClientSession::CheckConnectionAllowed() {
  if (refusal_.GetMessageId() != 0) return DisconnectWithReason(refusalReason_, refusal_);
  if (!isConfigured_) return EndSession();

  const FilterDecision decision = GetConnectionFilterList().Check(host_, 0);
  if (decision.answer == FilterAnswer::NameNeeded) return LookUpClientName();
  if (decision.answer == FilterAnswer::Denied) {
    Log(topic::kConnection, msg::ConnectionFiltered, GetClientAddressText(),
        std::to_string(decision.position));
  } else if (GetServer()->CheckDenyHosts(*this, host_)) {
    return Admit();
  }
  if (isCheckingUser_) return RefuseFilteredUser();
  EndSessionAfterDelay();
}

void CommonClientSession::CheckUserFilters() {
  isCheckingUser_ = true;
  if (HasUserSubconfiguration()) return CheckConnectionAllowed();
  Admit();
}

// The umask comes last, because finding it runs the user's login scripts.
void CommonClientSession::Admit() {
  if (std::exchange(isCheckingUser_, false)) user_->SettleUmask(*this, adoptedUmask_);
  OnConnectionAllowed();
}

void CommonClientSession::RefuseFilteredUser() {
  isCheckingUser_ = false;
  VReportMessageParams message(msg::FilteredBySubconfiguration);
  InsertSessionId(message);
  LogReport(topic::kAuthentication, message);
  DisconnectFilteredUser(message);
}

void CommonClientSession::DisconnectFilteredUser(const VReportMessageParams& message) {
  Terminate(message);
}

// Whoever runs the name server of the client's address can give it any name. One counts only when
// it leads back to the address.
void CommonClientSession::LookUpClientName() {
  const auto self = VUnknownPointer<CommonClientSession>::Retain(this);
  // An answer is stale when the user whose filters asked for it has logged off meanwhile.
  const auto isStale = [this, wasCheckingUser = isCheckingUser_] {
    return wasCheckingUser && !isCheckingUser_;
  };
  const auto confirm = [self, isStale](const IReportMessageParams& status,
                                       const HostnameResolution& client) {
    if (isStale()) return;
    if (status.GetMessageId() != 0) return self->RejectForLookup(status);
    const auto decide = [self, isStale, client](const IReportMessageParams& status,
                                                const HostnameResolution& found) {
      if (isStale()) return;
      if (status.GetMessageId() != 0) return self->RejectForLookup(status);
      self->TakeClientName(client, found);
    };
    GetServer()->GetHostnameResolver().ResolveName(MakeObject<ResolveHelper>(decide).Get(), nullptr,
                                                   client.name.c_str(), 0, IPPROTO_TCP);
  };
  ResolveClientHostName(MakeObject<ResolveHelper>(confirm).Get());
}

void CommonClientSession::TakeClientName(const HostnameResolution& client,
                                         const HostnameResolution& found) {
  const bool leadsBack =
      std::any_of(found.addresses.begin(), found.addresses.end(),
                  [&](const AddressPointer& address) { return address->IsEqual(client_.Get()); });
  if (!leadsBack) {
    Log(topic::kConnection, msg::ConnectionSpoofed, GetClientAddressText(), found.name);
    return CloseConnection();
  }
  host_.name = client.name;
  host_.aliases = client.aliases;
  CheckConnectionAllowed();
}

void CommonClientSession::RejectForLookup(const IReportMessageParams& status) {
  Log(topic::kConnection, msg::ConnectionFilterFailed, GetClientAddressText(),
      status.GetSingleLineTextTrimmed());
  CloseConnection();
}

void CommonClientSession::ResolveClientHostName(IHostnameResolverSink* sink) {
  if (clientName_) return sink->OnResolved(nullptr, &clientName_->status, &clientName_->result);
  const auto remember = [self = VUnknownPointer<CommonClientSession>::Retain(this),
                         sink = VUnknownPointer<IHostnameResolverSink>::Retain(sink)](
                            const IReportMessageParams& status, const HostnameResolution& result) {
    self->clientName_ = NameLookup{status.GetImplementation(), result};
    sink->OnResolved(nullptr, &status, &result);
  };
  GetServer()->GetHostnameResolver().ResolveAddress(MakeObject<ResolveHelper>(remember).Get(),
                                                    nullptr, client_.Get());
}

void CommonClientSession::OnConnectionAllowed() {
  Log(topic::kConnection, msg::ConnectionAccepted, client_->ToString(/*withPort=*/true));
  StartProtocol();
}

void CommonClientSession::EndSessionAfterDelay() {
  EndSession();
  // Its process counts as a connection meanwhile, which slows down whoever tries again and again.
  std::this_thread::sleep_for(std::chrono::seconds(1));
}

void CommonClientSession::CloseConnection() {
  if (isCheckingUser_) return RefuseFilteredUser();
  VReportMessageParams message(msg::SessionClosed);
  InsertSessionId(message);
  DisconnectWithReason(0, message);
}
