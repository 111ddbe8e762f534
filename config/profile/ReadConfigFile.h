#pragma once

#include <functional>

#include "config/profile/IParser.h"

// Takes one statement: false, with the message in the report, for an unknown option or a refused
// value. What a successful one leaves in the report is a warning.
using TakeConfigStatement = std::function<bool(const VUnicodeString& option, const VString& value,
                                               IParser& parser, IReportMessageParams& report)>;

// Runs a configuration file from its start until the first statement that fails; what was read
// before it stays. Options may come in any order, and the last of equal ones counts. Warnings are
// logged, so after a success the report holds none.
bool ReadConfigFile(const wchar_t* path, const TakeConfigStatement& take,
                    IReportMessageParams& report);

// Logs what a successful step left in its report, and resets it.
void LogConfigWarning(IReportMessageParams& report);
