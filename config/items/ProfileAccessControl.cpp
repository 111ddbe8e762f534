#include "config/items/ProfileAccessControl.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "Library/VUtils/text/Tokenize.h"
#include "config/accounts/AccessListWarnings.h"
#include "config/accounts/AccountMessages.h"
#include "config/items/ItemMessages.h"
#include "config/profile/ReadConfigFile.h"

static constexpr RightWord kAccessTypes[] = {
    {L"login", access_type::kLogin},
    {L"logon", access_type::kLogin},
    {L"shell", access_type::kShell},
    {L"sftp", access_type::kSftp},
    {L"scp", access_type::kScp},
    {L"PortForwarding", access_type::kPortForwarding},
    {L"RemotePortForwarding", access_type::kRemotePortForwarding},
    {L"RemoteExecution", access_type::kRemoteExecution},
    {L"ftps", access_type::kFtps},
    {L"https", access_type::kHttps},
};

static constexpr RightWord kSftpCommands[] = {
    {L"setstat", sftp_command::kSetStat}, {L"fsetstat", sftp_command::kFSetStat},
    {L"rmdir", sftp_command::kRmdir},     {L"remove", sftp_command::kRemove},
    {L"rename", sftp_command::kRename},   {L"link", sftp_command::kLink},
};

VUnicodeString SftpOperationName(uint32_t command) {
  for (const RightWord& candidate : kSftpCommands) {
    if (!(command & candidate.rights)) continue;
    VUnicodeString name = candidate.word;
    name.MakeUpper();
    return name;
  }
  return {};
}

// There is no group «*». An entry that allows it something is left out with a warning. For one that
// denies it something, the option is refused: without that entry, the users whom it is meant to
// keep out would get in.
static bool AddNames(AccessControlList& out, const NamesList& list, uint32_t right,
                     const IParser& parser, IReportMessageParams& report) {
  for (const VUnicodeString& entry : list.names) {
    const VUnicodeString name = Unquote(entry);
    if (list.isGroup && name == L"*") {
      parser.Fail(report, VReportMessageParams(msg::EveryoneIsNoGroup));
      if (!list.isAllow) return false;
      LogConfigWarning(report);
      continue;
    }
    const ConfigPlace place = parser.FindPlace(entry);
    if (list.isAllow) {
      out.AddAllowEntry(VString(name), list.isGroup, right, place);
    } else {
      out.AddDenyEntry(VString(name), list.isGroup, right, place);
    }
  }
  return true;
}

// A right that no entry allows is refused to all users. An administrator who only denies it to some
// may think that the others have it, and that rights without an entry are allowed.
void AccessRightsForm::WarnOfRightsForNobody(const AccessControlList& list, uint32_t expected,
                                             const IParser& parser) const {
  VStringArray names;
  uint32_t rights = 0;
  for (const RightWord& word : words) {
    if (FindRightsForNobody(list, word.rights & ~rights) == 0) continue;
    names.Add(word.word);
    rights |= word.rights;
  }
  if ((rights & expected) == 0) return;
  parser.Warn(msg::RightsForNobody, VJoinStrings(names, L", "));
}

bool AccessRightsForm::ParseValue(AccessControlList& out, const VString& text, IParser& parser,
                                  IReportMessageParams& report) const {
  VStringArray clauses;
  if (!parser.ReadList(clauses, text, report)) return false;
  out.Clear();
  uint32_t named = 0, allowed = 0, denied = 0;
  std::map<uint32_t, std::vector<NamesList>> listsOf;  // by right, as one may be named twice
  for (const VUnicodeString& clause : clauses) {
    VUnicodeString word;
    VString block;
    if (!SplitClause(word, block, clause, parser, report)) return false;
    const uint32_t right = FindRights(words, word);
    if (right == 0) return parser.Fail(report, unknownWord, word);
    named |= right;
    std::vector<NamesList> lists;
    if (!ReadNamesLists(lists, block, parser, report)) return false;
    for (const NamesList& list : lists) {
      if (!AddNames(out, list, right, parser, report)) return false;
      (list.isAllow ? allowed : denied) |= right;
    }
    std::ranges::move(lists, std::back_inserter(listsOf[right]));
  }
  for (const auto& [right, lists] : listsOf) WarnBesideEverybody(lists, parser);
  // An option that allows no file transfers, or that only denies one right to some users, was
  // probably written in the belief that the rest is allowed. So all rights that nobody has are
  // worth a warning then.
  const bool isException = clauses.GetCount() == 1 && denied != 0;
  const bool isUseful = (allowed & usual) != 0 && !isException;
  WarnOfRightsForNobody(out, isUseful ? named | needed : ~0u, parser);
  return true;
}

// «*» needs no user database, so the defaults are in force at once.
static AccessControlList ForEverybody(uint32_t allowed, uint32_t denied) {
  AccessControlList list;
  list.AddAllowEntry("*", false, allowed);
  if (denied) list.AddDenyEntry("*", false, denied);
  VReportMessageParams report;
  list.ResolveEntries(nullptr, AccessControlList::Warnings::Log, report);
  return list;
}

ProfileAccessControl::ProfileAccessControl(const wchar_t* name)
    : ProfileAccessLists(name,
                         ForEverybody(access_type::kAll & ~access_type::kRemotePortForwarding,
                                      access_type::kRemotePortForwarding),
                         {{},
                          kAccessTypes,
                          msg::AccessTypeUnknown,
                          access_type::kLogin,
                          access_type::kFileTransfers}) {}

ProfileSftpCommandControl::ProfileSftpCommandControl(const wchar_t* name)
    : ProfileAccessLists(name, ForEverybody(sftp_command::kAll, 0),
                         {{}, kSftpCommands, msg::SftpCommandUnknown, sftp_command::kAll}) {}
