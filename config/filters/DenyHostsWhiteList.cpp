/*
 * Turns white-list texts into filter entries with the access «allow» and port 0, so that parsing
 * and matching are left to ConnectionFilterListEntry. The list takes in only texts that parse. A
 * lookup goes through the entries in turn, and one match is enough.
 */
#include "config/filters/DenyHostsWhiteList.h"

#include <algorithm>

#include "Library/VUtils/net/InternetAddress.h"

using Kind = ConnectionFilterListEntry::Kind;

std::optional<DenyHostsWhiteListEntry> DenyHostsWhiteListEntry::Create(const VUnicodeString& text) {
  std::wstring_view rest = text;
  VUnicodeString kind = TakeFilterField(rest);
  VUnicodeString address;
  if (kind.CompareNoCase(L"I") == 0 || kind.CompareNoCase(L"N") == 0) {
    address = TakeFilterField(rest);
  } else {
    address = kind;
    kind = L"I";
  }
  auto entry = ConnectionFilterListEntry::Create(
      FormatFilterEntry(kind, L"allow", address, L"0", VUnicodeString(rest)));
  if (!entry) return {};
  return DenyHostsWhiteListEntry(std::move(*entry));
}

VUnicodeString DenyHostsWhiteListEntry::Format() const {
  return VUnicodeString(static_cast<wchar_t>(GetKind())) + L"," + GetAddress() + L"," +
         entry_.GetComment();
}

// Entries of different kinds are never equal, even if they cover the same client.
bool DenyHostsWhiteListEntry::operator==(const DenyHostsWhiteListEntry& other) const {
  if (GetKind() != other.GetKind()) return false;
  if (GetKind() == Kind::Network) return GetAddress() == other.GetAddress();
  return AreSameAddress(GetAddress().c_str(), other.GetAddress().c_str());
}

bool DenyHostsWhiteList::AddText(const VUnicodeString& text) {
  auto entry = DenyHostsWhiteListEntry::Create(text);
  if (!entry) return false;
  entries_.push_back(std::move(*entry));
  return true;
}

// Removes the first equal entry only. AddText doesn't look for duplicates, so another may remain.
void DenyHostsWhiteList::Remove(const DenyHostsWhiteListEntry& entry) {
  const auto found = std::find(entries_.begin(), entries_.end(), entry);
  if (found != entries_.end()) entries_.erase(found);
}

bool DenyHostsWhiteList::Contains(const IInternetAddress* address) const {
  return std::any_of(entries_.begin(), entries_.end(),
                     [&](const auto& entry) { return entry.Matches(address); });
}
