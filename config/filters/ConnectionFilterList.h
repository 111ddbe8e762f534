#pragma once

#include <vector>

#include "Library/VUtils/text/VStringArray.h"
#include "config/filters/ConnectionFilterListEntry.h"

// A peer: its address first, and its names once they were looked up.
using ResolvedHost = HostnameResolution;

enum class FilterAnswer { Allowed, Denied, NameNeeded };

struct FilterDecision {
  FilterAnswer answer;
  size_t position;  // of the entry that decided, from 1 as log lines count; 0 when none did
};

// Who may connect, or which destinations a port may be forwarded to: the first entry that matches
// decides, and where none does the answer is no.
class ConnectionFilterList {
 public:
  // What the filter tables hold until they are configured: all is allowed.
  static VStringArray GetDefaultEntries();

  bool AddEntry(const VUnicodeString& text);  // false, with the list unchanged, for an invalid one
  const std::vector<ConnectionFilterListEntry>& GetEntries() const { return entries_; }

  // Port 0 stands for a client's connection to the server. NameNeeded: an entry that goes by names
  // comes before any match, and the host's name is empty. The caller looks it up and asks again.
  FilterDecision Check(const ResolvedHost& host, uint16_t port) const;

  // Both ask whether the list probably forgets `family` (AF_INET or AF_INET6), as it allows every
  // address of the other one. ForgetsFamily: no entry allows addresses of `family`, and none denies
  // it as a whole. RestrictsFamily: only some addresses of `family` are allowed.
  bool ForgetsFamily(int family) const;
  bool RestrictsFamily(int family) const;

  // Whether the first match allows this very address. Such a client isn't banned for failed
  // log-ins. Entries for networks don't count: the default ones would exempt everyone.
  bool IsTrustedAddress(const ResolvedHost& host) const;

 private:
  bool AllowsAll(int family) const;

  std::vector<ConnectionFilterListEntry> entries_;
};
