#include "server/session/SessionLogFilter.h"

#include <utility>

#include "Library/VUtils/log/Report.h"
#include "server/interfaces/LogTopics.h"
#include "server/session/SessionMessages.h"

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

// A record of what was done with a file has its path and, unlike a reply to the client, no status.
static bool IsOfFile(const VLogEvent& event) {
  return event.GetTopic() == topic::kFiles && !event.GetUriStem().IsEmpty() &&
         event.GetStatus() == 0;
}

bool SessionLogFilter::Admits(const VLogEvent& event) {
  if (!GetReportRouter().HasTopic(event.GetTopic()) || IsOfLoginOrBan(event)) return true;
  const UserPointer user = session_.GetUser();
  if (!user->IsEnvironmentBuilt()) {
    CountForStranger(event);
    return true;
  }
  return event.GetTopic() == topic::kDebug || IsOfFile(event) ||
         allowance_.Admits(event, user->GetDisplayName(), [](const VReportMessageParams& message) {
           ReportMessage(topic::kWarning, message);
         });
}

void SessionLogFilter::CountForStranger(const VLogEvent& event) {
  // A log-in that tries ten keys takes 4,000, and ten times as many with all traces.
  constexpr size_t kMost = 250'000;
  sizeWithoutLogin_ += LogAllowance::GetSize(event);
  if (sizeWithoutLogin_ >= kMost && onTooMuch_) std::exchange(onTooMuch_, {})();
}
