#pragma once

#include <vector>

#include "config/filters/ConnectionFilterListEntry.h"

// An address or a network that is never banned. As text it has the fields of a filter entry that
// matter, «N,10.0.0.0/8,office»; without a kind it is an address, «10.1.2.3,home».
class DenyHostsWhiteListEntry {
 public:
  // Nothing for a text that is no valid entry.
  static std::optional<DenyHostsWhiteListEntry> Create(const VUnicodeString& text);

  ConnectionFilterListEntry::Kind GetKind() const { return entry_.GetKind(); }
  const VUnicodeString& GetAddress() const { return entry_.GetAddress(); }
  // The entry's network, if it is larger than it looks; else empty.
  VUnicodeString FindWiderNetwork() const { return entry_.FindWiderNetwork(); }
  VUnicodeString Format() const;  // no program calls this yet

  bool Matches(const IInternetAddress* address) const { return entry_.MatchAddress(address, 0); }
  // Compares addresses by value and networks by their text, without the comments.
  bool operator==(const DenyHostsWhiteListEntry& other) const;

 private:
  explicit DenyHostsWhiteListEntry(ConnectionFilterListEntry entry) : entry_(std::move(entry)) {}

  ConnectionFilterListEntry entry_;
};

class DenyHostsWhiteList {
 public:
  bool AddText(const VUnicodeString& text);  // false, with the list unchanged, for an invalid one
  void Remove(const DenyHostsWhiteListEntry& entry);  // no program calls this yet
  bool Contains(const IInternetAddress* address) const;

 private:
  std::vector<DenyHostsWhiteListEntry> entries_;
};
