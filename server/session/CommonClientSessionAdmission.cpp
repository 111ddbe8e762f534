// Decides whether a client may connect: asks the connection filters, with the host names that they
// need, and the denied hosts. Later decides whether the user may log in from this client.

#include <netinet/in.h>

#include <chrono>
#include <thread>

#include "Library/VUtils/loop/VSelector.h"
#include "server/session/CommonClientSession.h"
#include "server/session/ConfirmHostName.h"
#include "server/session/ProcessTitle.h"
#include "server/session/ResolveHelper.h"
#include "server/session/SessionMessages.h"

void CommonClientSession::CheckConnectionAllowed() {
  if (refusal_.GetMessageId() != 0) return RefuseConnection(refusal_);
  if (!isNetworkSubconfigurationValid_) return EndSession();

  FilterDecision decision = GetConnectionFilterList().Check(host_, /*port=*/0);
  if (decision.answer == FilterAnswer::NameNeeded) {
    if (!FindClientHostName()) {
      return RefuseConnection(MakeSessionMessage(*this, msg::SessionClosed));
    }
    decision = GetConnectionFilterList().Check(host_, /*port=*/0);
  }
  if (decision.answer != FilterAnswer::Allowed) {
    Log(topic::kConnection, msg::ConnectionFiltered, GetClientAddressText(),
        std::to_string(decision.position));
    return EndSessionAfterDelay();
  }
  if (IsClientBanned()) return EndSessionAfterDelay();
  Log(topic::kConnection, msg::ConnectionAccepted, client_->ToString(/*withPort=*/true));
  StartProtocol();
}

void CommonClientSession::EndSessionAfterDelay() {
  EndSession();
  // The process still counts as a connection for this second, which slows down a client that tries
  // again and again.
  std::this_thread::sleep_for(std::chrono::seconds(1));
}

// ---- The client's host name. ----

using Lookup =
    std::function<void(IHostnameResolver&, IHostnameResolverSink*, IDeferredProcedureDispatcher*)>;

// Runs a look-up and waits for its answer: the session can do nothing for its client before.
static HostnameResolution WaitFor(const Lookup& lookUp, VReportMessageParams& status) {
  const auto loop = MakeObject<VSelector>();
  std::optional<HostnameResolution> answer;
  const auto take = [&](const IReportMessageParams& outcome, const HostnameResolution& result) {
    status = outcome.GetImplementation();
    answer = result;
  };
  lookUp(GetServer()->GetHostnameResolver(), MakeObject<ResolveHelper>(take).Get(), loop.Get());
  while (!answer) loop->RunOnce();
  return *answer;
}

bool CommonClientSession::FindClientHostName() {
  VReportMessageParams status;
  const auto askForName = [this](IHostnameResolver& resolver, auto* sink, auto* loop) {
    resolver.ResolveAddress(sink, nullptr, client_.Get(), loop);
  };
  const HostnameResolution named = WaitFor(askForName, status);
  if (HasFoundNothing(status)) {
    host_.isNameless = true;
    return true;
  }

  const auto askForAddresses = [&named](IHostnameResolver& resolver, auto* sink, auto* loop) {
    resolver.ResolveName(sink, nullptr, named.name.c_str(), 0, IPPROTO_TCP, loop);
  };
  HostnameResolution found;
  if (status == 0) found = WaitFor(askForAddresses, status);
  if (status != 0) {
    Log(topic::kConnection, msg::ConnectionFilterFailed, GetClientAddressText(),
        status.GetSingleLineTextTrimmed());
    return false;
  }
  if (!LeadsTo(found, client_)) {
    Log(topic::kConnection, msg::ConnectionSpoofed, GetClientAddressText(), found.name);
    return false;
  }
  host_.name = named.name;
  host_.otherNames = named.otherNames;
  return true;
}

// ---- The user's own rules. ----

bool CommonClientSession::IsUserFiltered() {
  if (!HasUserSubconfiguration()) return false;
  const auto check = [this] { return GetConnectionFilterList().Check(host_, /*port=*/0).answer; };
  FilterAnswer answer = check();
  if (answer == FilterAnswer::NameNeeded && FindClientHostName()) answer = check();
  if (answer == FilterAnswer::Allowed) return false;
  Log(topic::kAuthentication, msg::FilteredBySubconfiguration);
  return true;
}

bool CommonClientSession::IsUserBarred() {
  return user_->Exists() && (IsUserFiltered() || !user_->CheckLoginRight(*this));
}

bool CommonClientSession::AdmitUser() {
  if (IsUserFiltered()) return false;
  GetServer()->TellMasterOfLogin();
  SetProcessTitle(VString(user_->GetDisplayName()).c_str());
  return true;
}
