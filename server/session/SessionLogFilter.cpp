#include "server/session/SessionLogFilter.h"

#include <algorithm>
#include <array>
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

bool AdmitClientRecord(const VLogEvent& event, const VUnicodeString& owner) {
  const LogAccounts::Answer answer =
      GetServer()->GetGlobalData().GetLogAccounts().Count(owner, GetSize(event));
  for (const auto& omission : answer.ofLastPeriod) {
    Report(topic::kWarning, msg::RecordsLeftOut, std::to_string(omission.records), omission.owner);
  }
  if (answer.isFirstOmission) {
    Report(topic::kWarning, msg::LeavingRecordsOut, owner,
           std::to_string(LogAccounts::kPeriod / 60));
  }
  return answer.isWritten;
}

VUnicodeString GetNetworkName(const IInternetAddress& client) {
  if (client.GetFamily() != AF_INET6) return client.ToString(false);
  const void* bytes = nullptr;
  int size = 0;
  client.GetRawAddress(&bytes, &size);
  std::array<uint8_t, 16> prefix = {};
  std::copy_n(static_cast<const uint8_t*>(bytes), 48 / 8, prefix.begin());
  const AddressPointer network = CreateInternetAddressOfFamily(AF_INET6);
  network->SetRawAddress(prefix.data(), prefix.size());
  return network->ToString(false) + L"/48";
}

SessionLogFilter::SessionLogFilter(const IClientSession& session, std::function<void()> onTooMuch)
    : session_(session), onTooMuch_(std::move(onTooMuch)) {
  GetReportRouter().SetFilter(this);
}

SessionLogFilter::~SessionLogFilter() {
  GetReportRouter().RemoveFilter(this);
}

bool SessionLogFilter::Admits(const VLogEvent& event) {
  if (!GetReportRouter().HasTopic(event.GetTopic())) return true;
  return session_.GetUser()->IsEnvironmentBuilt() ? AdmitsOfUser(event) : AdmitsOfStranger(event);
}

bool SessionLogFilter::AdmitsOfUser(const VLogEvent& event) const {
  const auto& user = *session_.GetUser();
  switch (event.GetTopic()) {
    case topic::kFiles:
    case topic::kAuthentication:
    case topic::kDebug:
      return true;
    default:
      // Of FTP's replies some tell of transfers.
      return event.GetStatus() != 0 || AdmitClientRecord(event, user.GetDisplayName());
  }
}

static bool IsBan(const VLogEvent& event) {
  const VReportMessageParams* const message = event.GetReportMessage();
  const uint32_t id = message ? message->GetMessageId() : 0;
  return id == msg::HostBannedTemporarily || id == msg::HostBannedInFile;
}

bool SessionLogFilter::AdmitsOfStranger(const VLogEvent& event) {
  size_ += GetSize(event);
  if (size_ >= kMostOfConnection && onTooMuch_) std::exchange(onTooMuch_, {})();
  const AddressPointer client = session_.GetClientAddress();
  if (!client || IsBan(event)) return true;
  const bool isOfLogin = event.GetTopic() == topic::kAuthentication;
  return AdmitClientRecord(event, GetNetworkName(*client) + (isOfLogin ? L" (log-ins)" : L""));
}
