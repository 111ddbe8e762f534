#include "config/filters/ConnectionFilterList.h"

#include <algorithm>

#include "Library/VUtils/net/InternetAddress.h"

VStringArray ConnectionFilterList::GetDefaultEntries() {
  VStringArray entries;
  if (IsIPv6Supported()) entries.Add(L"N,allow,::/0,0,Default IPv6 Allow All Entry");
  entries.Add(L"N,allow,0.0.0.0/0.0.0.0:0,Default Allow All Entry");
  return entries;
}

bool ConnectionFilterList::AddEntry(const VUnicodeString& text) {
  auto entry = ConnectionFilterListEntry::Create(text);
  if (!entry) return false;
  entries_.push_back(std::move(*entry));
  return true;
}

enum class Match { No, Yes, NameNeeded };

static Match MatchEntry(const ConnectionFilterListEntry& entry, const ResolvedHost& host,
                        uint16_t port) {
  const auto isNamed = [&](const VString& name) { return entry.MatchName(name, port); };
  if (std::ranges::any_of(host.aliases, isNamed)) return Match::Yes;
  // Nothing confirms that the other names are this host's, so they can only deny.
  if (!entry.IsAllow() && std::ranges::any_of(host.otherNames, isNamed)) return Match::Yes;
  if (entry.NeedsName()) {
    if (host.isNameless) return Match::No;
    if (host.name.IsEmpty()) return Match::NameNeeded;
    return isNamed(host.name) ? Match::Yes : Match::No;
  }
  const bool isAt =
      !host.addresses.empty() && entry.MatchAddress(host.addresses.front().Get(), port);
  return isAt ? Match::Yes : Match::No;
}

FilterDecision ConnectionFilterList::Check(const ResolvedHost& host, uint16_t port) const {
  for (size_t i = 0; i < entries_.size(); ++i) {
    switch (MatchEntry(entries_[i], host, port)) {
      case Match::Yes:
        return {entries_[i].IsAllow() ? FilterAnswer::Allowed : FilterAnswer::Denied, i + 1};
      case Match::NameNeeded:
        return {FilterAnswer::NameNeeded, 0};
      case Match::No:
        break;
    }
  }
  return {FilterAnswer::Denied, 0};
}

bool ConnectionFilterList::AllowsAll(int family) const {
  return std::ranges::any_of(entries_, [family](const auto& entry) {
    return entry.GetFamily() == family && entry.IsAllow() && entry.IsWholeFamily();
  });
}

static int GetOtherFamily(int family) {
  return family == AF_INET ? AF_INET6 : AF_INET;
}

bool ConnectionFilterList::ForgetsFamily(int family) const {
  const auto isMeant = [family](const auto& entry) {
    return entry.GetFamily() == family && (entry.IsAllow() || entry.IsWholeFamily());
  };
  return AllowsAll(GetOtherFamily(family)) && std::ranges::none_of(entries_, isMeant);
}

bool ConnectionFilterList::RestrictsFamily(int family) const {
  const auto isAllowed = [family](const auto& entry) {
    return entry.GetFamily() == family && entry.IsAllow();
  };
  return AllowsAll(GetOtherFamily(family)) && !AllowsAll(family) &&
         std::ranges::any_of(entries_, isAllowed);
}

bool ConnectionFilterList::IsTrustedAddress(const ResolvedHost& host) const {
  const auto match = std::find_if(entries_.begin(), entries_.end(), [&](const auto& entry) {
    return MatchEntry(entry, host, /*port=*/0) == Match::Yes;
  });
  return match != entries_.end() && match->IsAllow() &&
         match->GetKind() == ConnectionFilterListEntry::Kind::Address;
}
