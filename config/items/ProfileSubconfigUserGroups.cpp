#include "config/items/ProfileSubconfigUserGroups.h"

#include "Library/VUtils/text/Tokenize.h"
#include "config/items/ItemMessages.h"

static constexpr uint32_t kMember = 1;  // the only right that the lists know

std::vector<AccessControlList*> GetAccessLists(SubconfigUserGroupArray& map) {
  std::vector<AccessControlList*> lists;
  for (SubconfigUserGroupInfo& entry : map) lists.push_back(&entry.members);
  return lists;
}

VUnicodeString FindUserSubconfig(const SubconfigUserGroupArray& map, const IUserInfo& user) {
  for (const SubconfigUserGroupInfo& entry : map) {
    if (entry.members.IsAccessAllowed(user, kMember)) return entry.path;
  }
  return {};
}

// What stands between the keyword, which ends with the opening character, and the closing one.
enum class Enclosed { Missing, Open, Found };
static Enclosed FindEnclosed(VUnicodeString& out, const VUnicodeString& entry,
                             const wchar_t* keyword, wchar_t close) {
  VUnicodeString lowerCase = entry;
  lowerCase.MakeLower();
  const size_t at = lowerCase.find(keyword);
  if (at == VUnicodeString::npos) return Enclosed::Missing;
  const size_t start = at + std::wstring_view(keyword).size();
  const size_t end = entry.find(close, start);
  if (end == VUnicodeString::npos) return Enclosed::Open;
  out = entry.Mid(start, end - start);
  return Enclosed::Found;
}

static bool ParseEntry(SubconfigUserGroupInfo& out, const VUnicodeString& text) {
  if (FindEnclosed(out.path, text, L"path\"", L'"') != Enclosed::Found) return false;
  for (const bool isGroup : {false, true}) {
    VUnicodeString names;
    if (FindEnclosed(names, text, isGroup ? L"groups{" : L"users{", L'}') == Enclosed::Open) {
      return false;
    }
    VArray<VUnicodeString> list;
    VSplitString(names.c_str(), list, L',');
    for (const VUnicodeString& name : list) {
      if (!name.IsEmpty()) out.members.AddAllowEntry(VString(name), isGroup, kMember);
    }
  }
  return true;
}

bool SubconfigUserGroupsForm::ParseValue(SubconfigUserGroupArray& out, const VString& text,
                                         IParser& parser, IReportMessageParams& report) const {
  VStringArray entries;
  if (!parser.ReadList(entries, text, report, true)) return false;
  out.clear();
  for (const VUnicodeString& entry : entries) {
    if (ParseEntry(out.emplace_back(), entry)) continue;
    VReportMessageParams reason(msg::SubconfigNotValid);
    reason.AddInsert(entry);
    reason.AddMessageInsert(msg::SubconfigUserWord);
    return parser.Fail(report, reason);
  }
  return true;
}
