#include "config/filters/DenyUsersFilterList.h"

#include "Library/VUtils/text/Encoding.h"
#include "config/filters/FilterMessages.h"

static constexpr bool kHasComments = false;  // a name may hold a '#'

DenyUsersFilterList::DenyUsersFilterList()
    : DenyFilterListBase({L"users", L"Users", kHasComments, msg::DenyUsersFileUnsafe}) {}

bool DenyUsersFilterList::IsUserAllowed(const wchar_t* name) const {
  const std::lock_guard lock(lock_);
  return names_.FindNoCase(name) == VStringArray::npos;
}

void DenyUsersFilterList::Clear() {
  names_.RemoveAll();
}

bool DenyUsersFilterList::AddEntry(const VString& line) {
  std::wstring name;
  VUTF8ToWString(line.c_str(), line.length(), name, BadUTF8::KeepAsCharacters);
  names_.Add(VUnicodeString(name));
  for (const wchar_t* remark : {L" #", L"\t#"}) {
    VUnicodeString before(name.substr(0, name.find(remark)));
    before.Trim();
    if (before.length() < name.size() && !before.IsEmpty()) names_.Add(before);
  }
  return name.starts_with(L'#') || name.find_first_of(L"\",;:*") == name.npos;
}
