#include "server/channels/LoginRecord.h"

#include <paths.h>
#include <utmp.h>

#include <algorithm>
#include <ctime>
#include <string_view>

#include "config/ServerConfig.h"
#include "server/channels/ChannelLog.h"
#include "server/channels/ChannelMessages.h"
#include "server/session/ResolveHelper.h"

// Fields that are full have no NUL at their end.
template <size_t kSize>
static void SetField(char (&field)[kSize], std::string_view text) {
  std::fill_n(field, kSize, '\0');
  text.copy(field, kSize);
}

static std::string_view WithoutPrefix(std::string_view text, std::string_view prefix) {
  return text.starts_with(prefix) ? text.substr(prefix.size()) : text;
}

// The client's name if it is known by now, else his address: the log-in isn't held up for it.
static VString GetClientHost(IClientSession& session) {
  const VString address = session.GetClientAddressText();
  if (!GetServerConfig()->ResolveHostnamesForUtmp) return address;
  const auto name = std::make_shared<VString>(address);
  session.ResolveClientHostName(
      MakeObject<ResolveHelper>([name, address, held = SessionPointer::Retain(&session)](
                                    const IReportMessageParams& status,
                                    const HostnameResolution& result) {
        if (status.GetMessageId() == 0) {
          *name = result.name;
        } else {
          LogForSession(*held, topic::kConnection, msg::ClientNameNotFound, address);
        }
      }).Get());
  return *name;
}

LoginRecord::LoginRecord(IClientSession& session, const VString& terminal, pid_t process) {
  const std::string_view line = WithoutPrefix(terminal, "/dev/");
  const std::string_view id = WithoutPrefix(line, "tty");
  record_.ut_type = USER_PROCESS;
  record_.ut_pid = process;
  SetField(record_.ut_line, line);
  SetField(record_.ut_id, id.substr(id.size() - std::min(id.size(), sizeof record_.ut_id)));
  SetField(record_.ut_user, VString(session.GetUser()->GetUserName()));
  SetField(record_.ut_host, GetClientHost(session));
  Write();
}

LoginRecord::~LoginRecord() {
  record_.ut_type = DEAD_PROCESS;
  SetField(record_.ut_user, {});
  SetField(record_.ut_host, {});
  Write();
}

void LoginRecord::Write() {
  record_.ut_tv.tv_sec = static_cast<decltype(record_.ut_tv.tv_sec)>(time(nullptr));
  setutxent();
  pututxline(&record_);
  endutxent();
  updwtmpx(_PATH_WTMP, &record_);
}
