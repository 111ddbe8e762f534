#include "server/tervoxd/channels/LoginRecord.h"

#include <paths.h>
#include <utmp.h>

#include <algorithm>
#include <ctime>
#include <string_view>

#include "config/ServerConfig.h"
#include "server/interfaces/ITervox.h"
#include "server/interfaces/SessionLog.h"
#include "server/session/ResolveHelper.h"
#include "server/tervoxd/channels/ChannelMessages.h"

// A text that fills its field has no NUL at its end.
template <size_t kSize>
static void SetField(char (&field)[kSize], std::string_view text) {
  std::fill_n(field, kSize, '\0');
  text.copy(field, kSize);
}

static std::string_view WithoutPrefix(std::string_view text, std::string_view prefix) {
  return text.starts_with(prefix) ? text.substr(prefix.size()) : text;
}

static const char* wtmpFile = _PATH_WTMP;

void SetWtmpFileForTests(const char* path) {
  wtmpFile = path;
}

static void UpdateUtmp(const utmpx& record) {
  setutxent();
  pututxline(&record);
  endutxent();
}

LoginRecord::LoginRecord(IClientSession& session, const VString& terminal, pid_t process) {
  const std::string_view line = WithoutPrefix(terminal, "/dev/");
  const std::string_view id = WithoutPrefix(line, "tty");
  record_->ut_type = USER_PROCESS;
  record_->ut_pid = process;
  SetField(record_->ut_line, line);
  SetField(record_->ut_id, id.substr(id.size() - std::min(id.size(), sizeof record_->ut_id)));
  SetField(record_->ut_user, VString(session.GetUser()->GetUserName()));
  SetField(record_->ut_host, session.GetClientAddressText());
  if (GetServerConfig()->ResolveHostnamesForUtmp) ResolveHost(session);
  Write();
}

LoginRecord::~LoginRecord() {
  record_->ut_type = DEAD_PROCESS;
  SetField(record_->ut_user, {});
  SetField(record_->ut_host, {});
  Write();
}

void LoginRecord::Write() {
  record_->ut_tv.tv_sec = static_cast<decltype(record_->ut_tv.tv_sec)>(time(nullptr));
  UpdateUtmp(*record_);
  updwtmpx(wtmpFile, record_.get());
}

// The log-in doesn't wait for the client's host name. Once found, it replaces the address in utmp.
void LoginRecord::ResolveHost(IClientSession& session) {
  const auto take = [record = std::weak_ptr(record_), held = SessionPointer::Retain(&session)](
                        const IReportMessageParams& status, const HostnameResolution& result) {
    if (status.GetMessageId() != 0) {
      return LogForSession(*held, topic::kConnection, msg::ClientNameNotFound,
                           held->GetClientAddressText());
    }
    const auto current = record.lock();
    if (!current) return;
    SetField(current->ut_host, result.name);
    UpdateUtmp(*current);
  };
  GetServer()->GetHostnameResolver().ResolveAddress(MakeObject<ResolveHelper>(take).Get(), nullptr,
                                                    session.GetClientAddress().Get());
}
