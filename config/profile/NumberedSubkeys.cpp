#include "config/profile/NumberedSubkeys.h"

#include <algorithm>

#include "Library/VUtils/text/NumberText.h"

// A name of the present form: the prefix, a blank and something in brackets.
static bool IsNumbered(const VUnicodeString& name, const wchar_t* prefix) {
  const size_t bracket = name.find(L'[');
  return std::wstring_view(name).starts_with(prefix) && bracket != VUnicodeString::npos &&
         bracket > 0 && name[bracket - 1] == L' ';
}

static bool HasOlderPrefix(const VUnicodeString& name, const wchar_t* prefix) {
  VUnicodeString joined = prefix;
  joined.Remove(L' ');
  const std::wstring_view view = name;
  return view.starts_with(prefix) || view.starts_with(joined);
}

void NumberedSubkeys::Load(VProfileKey& list, const LoadRecord& load) {
  loaded_.clear();
  for (const VUnicodeString& name : list.GetSubKeys()) {
    const bool isNumbered = IsNumbered(name, prefix_);
    if (!isNumbered && !HasOlderPrefix(name, prefix_)) continue;
    const std::unique_ptr<VProfileKey> key = list.OpenSubKey(name.c_str());
    if (load(*key, isNumbered ? name : VUnicodeString())) loaded_.push_back(name);
  }
}

std::optional<uint32_t> ParseSubkeyIndex(const VUnicodeString& name) {
  const size_t open = name.find(L'[');
  if (open == VUnicodeString::npos) return {};
  const size_t close = name.find(L']', open);
  uint32_t number;
  if (close == VUnicodeString::npos ||
      !VParseUInt32(name.Mid(open + 1, close - open - 1).c_str(), &number)) {
    return {};
  }
  return number;
}

// The number above the highest one in use.
static uint32_t FindNextNumber(VProfileKey& list, const wchar_t* prefix) {
  uint32_t next = 0;
  for (const VUnicodeString& name : list.GetSubKeys()) {
    if (!IsNumbered(name, prefix)) continue;
    if (const auto number = ParseSubkeyIndex(name)) next = std::max(next, *number + 1);
  }
  return next;
}

bool NumberedSubkeys::Save(VProfileKey& list, std::span<VUnicodeString* const> names,
                           const SaveRecord& save) {
  uint32_t next = FindNextNumber(list, prefix_);
  std::vector<VUnicodeString> saved;
  for (size_t i = 0; i < names.size(); ++i) {
    if (names[i]->IsEmpty()) names[i]->FormatMessage(L"%1 [%2!u!]", prefix_, next++);
    const std::unique_ptr<VProfileKey> key = list.OpenSubKey(names[i]->c_str());
    if (!save(*key, i) || !key->Save()) return false;
    saved.push_back(*names[i]);
  }
  for (const VUnicodeString& name : loaded_) {
    if (std::ranges::find(saved, name) == saved.end()) list.DeleteSubKey(name.c_str());
  }
  loaded_ = std::move(saved);
  return true;
}
