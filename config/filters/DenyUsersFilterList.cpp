#include "config/filters/DenyUsersFilterList.h"

#include <pwd.h>

#include "Library/VUtils/text/Encoding.h"
#include "config/accounts/UserDatabase.h"
#include "config/filters/FilterMessages.h"

static constexpr bool kHasComments = false;  // a name may hold a '#'

DenyUsersFilterList::DenyUsersFilterList()
    : DenyFilterListBase({L"users", L"Users", kHasComments, msg::DenyUsersFileUnsafe}) {}

bool DenyUsersFilterList::IsUserAllowed(const wchar_t* name) const {
  return names_.FindNoCase(name) == VStringArray::npos;
}

VStringArray DenyUsersFilterList::GetNamesWithDomain() const {
  VStringArray found;
  for (const VUnicodeString& name : names_) {
    if (name.find_first_of(L"@\\") != VUnicodeString::npos) found.Add(name);
  }
  return found;
}

void DenyUsersFilterList::Clear() {
  names_.RemoveAll();
}

// Whether the line has more than a name, such as «bob ann» or «bob left in May», and so would
// refuse nobody. But an account's name may have blanks; then the line is for that account.
static bool IsNameAndMore(const VUnicodeString& text) {
  const size_t blank = text.find_first_of(L" \t");
  return blank != VUnicodeString::npos && !getpwnam(VString(text).c_str()) &&
         getpwnam(VString(text.Left(blank)).c_str());
}

bool DenyUsersFilterList::AddEntry(const VString& line) {
  std::wstring name;
  VUTF8ToWString(line.c_str(), line.length(), name, BadUTF8::KeepAsCharacters);
  // The log has an internal user's name with this domain, and administrators copy it from there.
  const std::wstring domain = UserDatabase::kDomain + std::wstring(L"\\");
  if (name.starts_with(domain)) name.erase(0, domain.size());
  VUnicodeString shortest(name);  // without remarks
  names_.Add(shortest);
  for (const wchar_t* remark : {L" #", L"\t#"}) {
    VUnicodeString before(name.substr(0, name.find(remark)));
    before.Trim();
    if (before.length() < name.size() && !before.IsEmpty()) names_.Add(before);
    if (before.length() < shortest.length()) shortest = before;
  }
  if (name.starts_with(L'#')) return true;
  return name.find_first_of(L"\",;:*") == name.npos && !IsNameAndMore(shortest);
}
