// Whether a client may connect: a refusal that the server has decided, the connection filters with
// the host names that they need, and the denied hosts. Then, whether the user may log in from there.

#include <chrono>
#include <thread>
#include <utility>

#include "Library/VUtils/net/InternetAddress.h"
#include "server/session/CommonClientSession.h"
#include "server/session/ConfirmHostName.h"
#include "server/session/ProcessTitle.h"
#include "server/session/ResolveHelper.h"
#include "server/session/SessionMessages.h"
#include "server/session/VGlobalDataCache.h"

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
    return AdmitConnection();
  }
  EndSessionAfterDelay();
}

void CommonClientSession::AdmitConnection() {
  if (!socket_) return;  // the session has ended while a name was looked up
  Log(topic::kConnection, msg::ConnectionAccepted, client_->ToString(/*withPort=*/true));
  StartProtocol();
}

void CommonClientSession::EndSessionAfterDelay() {
  EndSession();
  // Meanwhile its process counts as a connection, which slows down a client that tries again and
  // again.
  std::this_thread::sleep_for(std::chrono::seconds(1));
}

void CommonClientSession::CloseConnection() {
  DisconnectWithReason(0, MakeSessionMessage(*this, msg::SessionClosed));
}

// ---- The client's name. ----

void CommonClientSession::LookUpClientName() {
  const auto self = VUnknownPointer<CommonClientSession>::Retain(this);
  const auto confirm = [self](const IReportMessageParams& status,
                              const HostnameResolution& client) {
    if (HasNoName(status)) return self->TakeClientName({{}, {}, {}, /*isNameless=*/true});
    if (status.GetMessageId() != 0) return self->RejectForLookup(status);
    const auto decide = [self, client](const IReportMessageParams& status,
                                       const HostnameResolution& found, bool leadsBack) {
      if (status.GetMessageId() != 0) return self->RejectForLookup(status);
      if (!leadsBack) return self->RejectForSpoofing(found.name);
      self->TakeClientName(client);
    };
    ConfirmHostName(client.name, self->client_, decide);
  };
  ResolveClientHostName(MakeObject<ResolveHelper>(confirm).Get());
}

void CommonClientSession::TakeClientName(const HostnameResolution& client) {
  host_.name = client.name;
  host_.otherNames = client.otherNames;
  host_.isNameless = client.isNameless;
  CheckConnectionAllowed();
}

void CommonClientSession::RejectForSpoofing(const VString& name) {
  Log(topic::kConnection, msg::ConnectionSpoofed, GetClientAddressText(), name);
  CloseConnection();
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

// ---- The user's own rules. ----

bool CommonClientSession::IsUserFiltered() {
  if (!HasUserSubconfiguration()) return false;
  const auto check = [this] { return GetConnectionFilterList().Check(host_, 0).answer; };
  FilterAnswer answer = check();
  VReportMessageParams failure;
  if (answer == FilterAnswer::NameNeeded && FindHostName(client_, host_, failure)) answer = check();
  if (answer == FilterAnswer::Allowed) return false;
  if (failure != 0) {
    Log(topic::kConnection, msg::ConnectionFilterFailed, GetClientAddressText(),
        failure.GetSingleLineTextTrimmed());
  }
  Log(topic::kAuthentication, msg::FilteredBySubconfiguration);
  return true;
}

bool CommonClientSession::IsUserBarred() {
  VReportMessageParams refusal;
  return user_->Exists() && (IsUserFiltered() || !user_->CheckLoginRight(*this, refusal));
}

bool CommonClientSession::AdmitUser() {
  if (IsUserFiltered()) return false;
  GetServer()->NoteLogin();
  SetProcessTitle(VString(user_->GetDisplayName()).c_str());
  if (adoptedUmask_) user_->SettleUmask(*this, adoptedUmask_);
  return true;
}
