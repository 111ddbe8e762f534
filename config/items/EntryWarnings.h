#pragma once

#include "config/profile/IParser.h"

// These warn of entries that probably do something else than the administrator meant.

// Words of an entry that are unknown or repeated.
void WarnOfIgnoredWords(const VStringArray& words, const IParser& parser);
// An entry for `whom` that an earlier entry hides.
void WarnOfLateEntry(const VUnicodeString& whom, const ConfigPlace& place);
// A network that is larger than it looks: see ConnectionFilterListEntry::FindWiderNetwork.
void WarnOfWiderNetwork(const VUnicodeString& address, const VUnicodeString& wider,
                        const IParser& parser);
// A variable of other programs in a path, «%u» or «${USER}», where $USER or $HOME is meant.
void WarnOfUnknownVariables(const VUnicodeString& path, const IParser& parser);
