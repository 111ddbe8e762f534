/*
 * Reads the map from users and groups to configuration files, and finds the file for a user. Every
 * entry has an access list with a single right, so membership is decided by the same code as
 * access. Parsing builds the entries one after the other, then looks for names that an earlier
 * entry has taken. The lists are handed out by pointer for their names to be looked up later.
 */
#include "config/items/ProfileSubconfigUserGroups.h"

#include <algorithm>
#include <set>
#include <utility>

#include "config/items/EntryWarnings.h"
#include "config/items/ItemMessages.h"
#include "config/profile/ReadConfigFile.h"

static constexpr uint32_t kMember = 1;  // the only right in these access lists

// The pointers lead into the map's own entries, so they must not be kept beyond a change to the
// map.
std::vector<AccessControlList*> GetAccessLists(SubconfigUserGroupArray& map) {
  std::vector<AccessControlList*> lists;
  for (SubconfigUserGroupInfo& entry : map.Change()) lists.push_back(&entry.members);
  return lists;
}

VUnicodeString FindUserSubconfig(const SubconfigUserGroupArray& map, const IUserInfo& user) {
  for (const SubconfigUserGroupInfo& entry : *map) {
    if (entry.members.IsAccessAllowed(user, kMember)) return entry.path;
  }
  return {};
}

namespace {

// Reads an entry: words, each with a value in braces or quotes behind it, such as
// «users{ann, bob} path"/etc/sub/admins.conf"».
class EntryReader {
 public:
  EntryReader(IParser& parser, IReportMessageParams& report) : parser_(parser), report_(report) {}

  bool Read(SubconfigUserGroupInfo& out, std::wstring_view entry) {
    if (!entry.starts_with(L'{')) return false;
    VStringArray unknown;
    // The outer braces are cut off. The loop also ends at text that TakeWord can't read, which is
    // why `rest_` must be empty afterwards: only then was the whole entry understood.
    for (rest_ = entry.substr(1, entry.size() - 2); TakeWord();) {
      const bool isGroup = word_.CompareNoCase(L"groups") == 0;
      if (word_.CompareNoCase(L"path") == 0 && isInQuotes_) {
        if (!out.path.IsEmpty()) return false;  // two entries without braces between them
        out.path = VUnicodeString(value_.substr(1, value_.size() - 2));
        out.path.Trim();
      } else if ((isGroup || word_.CompareNoCase(L"users") == 0) && !isInQuotes_) {
        if (!AddMembers(out.members, isGroup)) return false;
      } else {
        // A known word with the wrong kind of value lands here too, such as «path{x}». The entry
        // then fails unless it also has a path in quotes.
        unknown.Add(word_);
      }
    }
    if (!rest_.empty() || out.path.IsEmpty()) return false;
    WarnOfIgnoredWords(unknown, parser_);
    if (out.members.GetEntries().empty()) parser_.Warn(msg::SubconfigForNobody, out.path);
    return true;
  }

 private:
  // False at the end, and for a text that has another form.
  bool TakeWord() {
    static constexpr std::wstring_view kBetween = L" \t\r\n,";
    // If nothing but separators is left, find_first_not_of gives npos, and the minimum turns that
    // into «remove everything». So a comma at the end is allowed.
    rest_.remove_prefix(std::min(rest_.find_first_not_of(kBetween), rest_.size()));
    const size_t open = rest_.find_first_of(L"{\"");
    // At 0 there is a value without a word before it.
    if (open == rest_.npos || open == 0) return false;
    isInQuotes_ = rest_[open] == L'"';
    const size_t close = rest_.find(isInQuotes_ ? L'"' : L'}', open + 1);
    if (close == rest_.npos) return false;
    word_ = VUnicodeString(rest_.substr(0, open));
    word_.Trim();
    value_ = rest_.substr(open, close + 1 - open);
    rest_.remove_prefix(close + 1);
    return true;
  }

  bool AddMembers(AccessControlList& members, bool isGroup) {
    VStringArray names;
    if (!parser_.ReadList(names, VString(VUnicodeString(value_)), report_)) return false;
    for (const VUnicodeString& name : names) {
      // The place is looked up with the name as written, quotes included, but the list gets it
      // without them. Several «users» or «groups» blocks in one entry add up.
      members.AddMember(VString(Unquote(name)), isGroup, kMember, parser_.FindPlace(name));
    }
    return true;
  }

  IParser& parser_;
  IReportMessageParams& report_;
  std::wstring_view rest_;
  VUnicodeString word_;
  std::wstring_view value_;  // with its braces or quotes
  bool isInQuotes_ = false;
};

}  // namespace

// For each user only the first entry that matches counts, so a name that comes again has no effect.
static void WarnOfLateEntries(const std::vector<SubconfigUserGroupInfo>& map,
                              const IParser& parser) {
  std::set<std::pair<bool, VString>> earlier;  // true: a group
  for (const SubconfigUserGroupInfo& entry : map) {
    const ConfigPlace place = parser.FindPlace(entry.path);
    // Tested before the entry's own names are added, so its own «*» doesn't count against it. If
    // «*» came earlier, the whole entry is reported by its path.
    if (earlier.contains({false, "*"})) WarnOfLateEntry(entry.path, place);
    for (const AccessControlList::Entry& member : entry.members.GetEntries()) {
      // Only names are compared. That a user belongs to a group named earlier isn't noticed here.
      const bool isLate = !earlier.emplace(member.isGroup, member.name).second;
      if (isLate && member.name != "*") WarnOfLateEntry(VUnicodeString(member.name), place);
    }
  }
}

bool SubconfigUserGroupsForm::ParseValue(SubconfigUserGroupArray& out, const VString& text,
                                         IParser& parser, IReportMessageParams& report) const {
  VStringArray entries;
  if (!parser.ReadList(entries, text, report)) return false;
  // Built aside, so that `out` keeps its old value if an entry is refused.
  std::vector<SubconfigUserGroupInfo> map;
  EntryReader reader(parser, report);
  for (const VUnicodeString& entry : entries) {
    if (reader.Read(map.emplace_back(), entry)) continue;
    return parser.Fail(report, VReportMessageParams(msg::SubconfigNotValid).With(entry));
  }
  WarnOfLateEntries(map, parser);
  out = SubconfigUserGroupArray(std::move(map));
  return true;
}
