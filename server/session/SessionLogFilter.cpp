#include "server/session/SessionLogFilter.h"

#include <utility>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/net/InternetAddress.h"
#include "server/interfaces/ITervox.h"
#include "server/interfaces/LogTopics.h"
#include "server/session/SessionMessages.h"
#include "server/session/VGlobalDataCache.h"

// A log-in that tries ten keys takes 4,000, and ten times as many with all traces.
static constexpr size_t kMostOfConnection = 250'000;

static size_t GetSize(const VLogEvent& event) {
  constexpr size_t kOtherColumns = 100;
  return kOtherColumns + event.GetText().size();
}

// `warn` tells of what is left out.
static bool Admit(LogAccounts& accounts, const VLogEvent& event, const VUnicodeString& owner,
                  const std::function<void(const VReportMessageParams&)>& warn) {
  const LogAccounts::Answer answer = accounts.Count(owner, GetSize(event));
  for (const auto& omission : answer.ofLastPeriod) {
    warn(VReportMessageParams(msg::RecordsLeftOut)
             .With(std::to_string(omission.records))
             .With(omission.owner));
  }
  if (answer.isFirstOmission) {
    warn(VReportMessageParams(msg::LeavingRecordsOut)
             .With(owner)
             .With(std::to_string(LogAccounts::kPeriod / 60)));
  }
  return answer.isWritten;
}

bool AdmitClientRecord(const VLogEvent& event, const VUnicodeString& owner) {
  return Admit(GetServer()->GetGlobalData().GetLogAccounts(), event, owner,
               [](const auto& message) { ReportMessage(topic::kWarning, message); });
}

bool AdmitRootRecord(const VLogEvent& event, const VUnicodeString& owner,
                     VReportMessageDestination& file) {
  return Admit(GetServer()->GetGlobalData().GetRootLogAccounts(), event, owner,
               [&file](const auto& message) {
                 VLogEvent warning(topic::kWarning);
                 warning.SetReportMessage(message);
                 file.LogEvent(warning);
               });
}

VUnicodeString GetNetworkName(const IInternetAddress& client) {
  return VUnicodeString(FormatClientNetwork(client, 48));
}

SessionLogFilter::SessionLogFilter(const IClientSession& session, std::function<void()> onTooMuch)
    : session_(session), onTooMuch_(std::move(onTooMuch)) {
  GetReportRouter().SetFilter(this);
}

SessionLogFilter::~SessionLogFilter() {
  GetReportRouter().RemoveFilter(this);
}

static bool IsOfLoginOrBan(const VLogEvent& event) {
  const VReportMessageParams* const message = event.GetReportMessage();
  const uint32_t id = message ? message->GetMessageId() : 0;
  return id == msg::AuthenticationAccepted || id == msg::HostBannedTemporarily ||
         id == msg::HostBannedInFile;
}

bool SessionLogFilter::Admits(const VLogEvent& event) {
  if (!GetReportRouter().HasTopic(event.GetTopic()) || IsOfLoginOrBan(event)) return true;
  return session_.GetUser()->IsEnvironmentBuilt() ? AdmitsOfUser(event) : AdmitsOfStranger(event);
}

// A record of what was done with a file has its path and, unlike a reply to the client, no status.
static bool IsOfFile(const VLogEvent& event) {
  return event.GetTopic() == topic::kFiles && !event.GetUriStem().IsEmpty() &&
         event.GetStatus() == 0;
}

bool SessionLogFilter::AdmitsOfUser(const VLogEvent& event) const {
  return event.GetTopic() == topic::kDebug || IsOfFile(event) ||
         AdmitClientRecord(event, session_.GetUser()->GetDisplayName());
}

bool SessionLogFilter::AdmitsOfStranger(const VLogEvent& event) {
  size_ += GetSize(event);
  if (size_ >= kMostOfConnection && onTooMuch_) std::exchange(onTooMuch_, {})();
  const AddressPointer client = session_.GetClientAddress();
  if (!client) return true;
  const bool isOfLogin = event.GetTopic() == topic::kAuthentication;
  return AdmitClientRecord(event, GetNetworkName(*client) + (isOfLogin ? L" (log-ins)" : L""));
}
