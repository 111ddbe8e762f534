#include "config/accounts/UserDatabaseEntity.h"

#include <algorithm>
#include <cwctype>

#include "Library/VUtils/text/Encoding.h"
#include "config/accounts/AccountMessages.h"
#include "config/accounts/PasswordHash.h"

static bool Refuse(IReportMessageParams& error, uint32_t id, const wchar_t* insert = nullptr) {
  error.Reset(id);
  if (insert) error.AddInsert(insert);
  return false;
}

static bool IsBlank(const VUnicodeString& text) {
  return std::ranges::all_of(std::wstring_view(text), iswspace);
}

// A line feed would end the entity's line in the file, and what follows would be read as another.
// Half a surrogate pair has no UTF-8 form, and would come back as something else.
static bool FitsIntoLine(const VUnicodeString& text) {
  VString utf8;
  return std::ranges::none_of(std::wstring_view(text), iswcntrl) && VTryUnicodeToUTF8(text, utf8);
}

// Reading strips white space before a name, which could then be another user's. «.» and «..» would
// lead out of the folders that are named after users.
static bool IsMisleading(const VUnicodeString& name) {
  return iswspace(name[0]) || !FitsIntoLine(name) || name == L"." || name == L"..";
}

bool UserDatabaseEntity::SetName(const VUnicodeString& name, IReportMessageParams& error,
                                 TextRules rules) {
  const wchar_t* kind = isUser_ ? L"user" : L"group";
  if (name.IsEmpty()) return Refuse(error, msg::EntityNameEmpty, kind);
  if (IsBlank(name)) return Refuse(error, msg::EntityNameBlank, kind);
  if (name.find_first_of(L"\"/\\[]:;|=,+*?<>@") != name.npos ||
      (rules == TextRules::New && IsMisleading(name))) {
    return Refuse(error, msg::EntityNameIllegal, isUser_ ? L"user name" : L"group name");
  }
  name_ = name;
  return true;
}

bool UserDatabaseEntity::SetText(const wchar_t* kind, const VUnicodeString& text,
                                 IReportMessageParams& error, TextRules rules) {
  if (text.find(L':') != text.npos || (rules == TextRules::New && !FitsIntoLine(text))) {
    return Refuse(error, msg::EntityTextIllegal, kind);
  }
  text_ = text;
  return true;
}

bool UserDatabaseUser::SetPassword(const VUnicodeString& password, IReportMessageParams& error) {
  if (password.IsEmpty()) return Refuse(error, msg::PasswordEmpty);
  if (IsBlank(password)) return Refuse(error, msg::PasswordBlank);
  return HashPassword(password, passwordHash_, error);
}

bool UserDatabaseUser::VerifyPassword(const VUnicodeString& password) const {
  return VerifyPasswordHash(passwordHash_, password);
}

bool UserDatabaseUser::IsMemberOf(const VSecurityIdentifier& group) const {
  return std::ranges::find(groups_, group) != groups_.end();
}

bool UserDatabaseUser::AddGroup(const VSecurityIdentifier& group) {
  if (IsMemberOf(group)) return false;
  groups_.push_back(group);
  return true;
}

bool UserDatabaseUser::RemoveGroup(const VSecurityIdentifier& group) {
  return std::erase(groups_, group) != 0;
}
