#include "config/items/StoredNetworkMap.h"

#include "Library/VUtils/log/Report.h"
#include "config/items/ItemMessages.h"

static std::optional<SubconfigLocationInfo> ParseStoredEntry(const VUnicodeString& text) {
  const VUnicodeString start = text.Left(2);
  const bool isAddress = start.CompareNoCase(L"I,") == 0;
  if (!isAddress && start.CompareNoCase(L"N,") != 0) return {};
  return SubconfigLocationInfo::Create((isAddress ? L"IP " : L"Netmask ") + text.Mid(2));
}

bool ReadStoredNetworkMap(VProfileKey& key, const wchar_t* name, SubconfigLocationArray& out) {
  VStringArray entries;
  if (!key.ReadMultiString(name, entries)) return false;
  out.clear();
  for (const VUnicodeString& entry : entries) {
    if (auto location = ParseStoredEntry(entry)) {
      out.push_back(std::move(*location));
    } else {
      Report(topic::kWarning, msg::LocationSubconfigNotValid, entry);
    }
  }
  return true;
}
