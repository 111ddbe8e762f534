#pragma once

#include <functional>

#include "config/profile/ConfigText.h"
#include "config/profile/IParser.h"

// Takes one statement. False, with the message in the report, for an unknown option or a refused
// value. After true, a message in the report is a warning.
using TakeConfigStatement = std::function<bool(const VUnicodeString& option, const VString& value,
                                               IParser& parser, IReportMessageParams& report)>;

// Passes the statements of a file to `take`, up to the first one that fails; those before it stay
// in force. Options may come in any order, and the last of equal ones counts. Warnings are logged,
// so after a success the report holds none.
bool ReadConfigFile(const ConfigText& file, const TakeConfigStatement& take,
                    IReportMessageParams& report);

// Logs the warning that a successful step has left in its report, and resets the report. Until
// ForgetConfigWarnings, each warning is logged only once: otherwise each session would repeat those
// of its sub-configurations, which the daemon has logged when it read them.
void LogConfigWarning(IReportMessageParams& report);
void ForgetConfigWarnings();

// Logs a warning with text inserts: WarnOfConfig(msg::OptionNeedsOther, option, other).
template <class... Inserts>
void WarnOfConfig(uint32_t id, const Inserts&... inserts) {
  VReportMessageParams message(id);
  (message.AddInsert(inserts), ...);
  LogConfigWarning(message);
}
