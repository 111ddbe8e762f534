#pragma once

#include "config/profile/VProfile.h"

// Settings that the configuration file writes as a word, in upper or lower case: VProfile<Syslog>
// and so on. The settings store holds their numbers.

// «LOG_DAEMON», «LOG_LOCAL0» to «LOG_LOCAL7»: the system's facility codes.
enum class Syslog : uint32_t {
  Daemon = 3 << 3,
  Local0 = 16 << 3,
  Local1 = 17 << 3,
  Local2 = 18 << 3,
  Local3 = 19 << 3,
  Local4 = 20 << 3,
  Local5 = 21 << 3,
  Local6 = 22 << 3,
  Local7 = 23 << 3
};
bool ParseProfileWord(Syslog& out, const VString& text, IParser& parser,
                      IReportMessageParams& report);

// The protocol by which a remote syslog daemon is reached.
enum class SyslogSetting : uint32_t { Udp = 1, Tcp = 2 };
bool ParseProfileWord(SyslogSetting& out, const VString& text, IParser& parser,
                      IReportMessageParams& report);

// To which folders above a user's public keys other users must not be able to write.
enum class PublickeyPathPermissionChecking : uint32_t {
  VeryStrict = 42,  // all up to the root
  Strict = 43,      // those below the user's home
  None = 44
};
bool ParseProfileWord(PublickeyPathPermissionChecking& out, const VString& text, IParser& parser,
                      IReportMessageParams& report);
