#pragma once

#include "config/profile/IParser.h"

// Log what an option holds in vain: it was meant to limit something.

// Words of an entry that are unknown or given again.
void WarnOfWords(const VStringArray& words, const IParser& parser, IReportMessageParams& report);
// An entry for `whom` that an earlier entry hides.
void WarnOfLateEntry(const VUnicodeString& whom, const ConfigPlace& place);
// A network that is larger than it looks: see ConnectionFilterListEntry::FindWiderNetwork.
void WarnOfWiderNetwork(const VUnicodeString& address, const VUnicodeString& wider,
                        const IParser& parser, IReportMessageParams& report);
// What stands in a user's path where $USER or $HOME is meant: «%u», «${USER}».
void WarnOfVariables(const VUnicodeString& path, const IParser& parser,
                     IReportMessageParams& report);
