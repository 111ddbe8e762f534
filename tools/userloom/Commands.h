#pragma once

#include <functional>

#include "config/accounts/UserDatabaseFile.h"

// What a command does to the database, in memory. False with the reason in `error`: then nothing of
// it is to be saved.
using Command = std::function<bool(UserDatabaseFile& database, IReportMessageParams& error)>;

// Reads a command and its arguments, which begin at `first`: «add -u ann -p secret». Null with the
// reason in `error` when they make none.
Command ParseCommand(const VArray<VUnicodeString>& words, size_t first,
                     IReportMessageParams& error);

VReportMessageParams MakeUsage();
