#include "config/profile/ProfileWords.h"

#include <syslog.h>

#include "config/profile/ProfileMessages.h"

static_assert(static_cast<int>(Syslog::Daemon) == LOG_DAEMON);
static_assert(static_cast<int>(Syslog::Local7) == LOG_LOCAL7);

template <class T>
struct Word {
  const char* text;
  T value;
};

template <class T, size_t kCount>
static bool FindWord(const Word<T> (&words)[kCount], T& out, const VString& text) {
  for (const Word<T>& word : words) {
    if (text.CompareNoCase(word.text) != 0) continue;
    out = word.value;
    return true;
  }
  return false;
}

bool ParseProfileWord(Syslog& out, const VString& text, IParser& parser,
                      IReportMessageParams& report) {
  static constexpr Word<Syslog> kWords[] = {
      {"LOG_DAEMON", Syslog::Daemon}, {"LOG_LOCAL0", Syslog::Local0},
      {"LOG_LOCAL1", Syslog::Local1}, {"LOG_LOCAL2", Syslog::Local2},
      {"LOG_LOCAL3", Syslog::Local3}, {"LOG_LOCAL4", Syslog::Local4},
      {"LOG_LOCAL5", Syslog::Local5}, {"LOG_LOCAL6", Syslog::Local6},
      {"LOG_LOCAL7", Syslog::Local7},
  };
  return FindWord(kWords, out, text) || parser.Fail(report, msg::SyslogFacilityNotValid);
}

bool ParseProfileWord(SyslogSetting& out, const VString& text, IParser& parser,
                      IReportMessageParams& report) {
  static constexpr Word<SyslogSetting> kWords[] = {{"udp", SyslogSetting::Udp},
                                                   {"tcp", SyslogSetting::Tcp}};
  return FindWord(kWords, out, text) || parser.Fail(report, msg::SyslogSettingNotValid);
}

bool ParseProfileWord(PublickeyPathPermissionChecking& out, const VString& text, IParser& parser,
                      IReportMessageParams& report) {
  static constexpr Word<PublickeyPathPermissionChecking> kWords[] = {
      {"VeryStrict", PublickeyPathPermissionChecking::VeryStrict},
      {"Strict", PublickeyPathPermissionChecking::Strict},
      {"None", PublickeyPathPermissionChecking::None},
  };
  return FindWord(kWords, out, text) || parser.Fail(report, msg::PathPermissionCheckingNotValid);
}
