/*
 * Logs warnings about configuration values that contradict one another or do not fit the machine
 * they are used on. The cheap checks compare options with each other and look into command texts,
 * and WarnOfMistakes runs them in one go; the checks of paths and of the shared account also ask
 * the file system and the account database. No check changes an option or returns a result:
 * findings leave through the warning functions alone. The list applied_ steers several of them:
 * while it is empty the main configuration is being judged, and afterwards its last entry names
 * the file that was laid over.
 */
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cwctype>

#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Tokenize.h"
#include "config/ConfigMessages.h"
#include "config/KovelConfig.h"
#include "config/accounts/AccessListWarnings.h"
#include "config/accounts/ListedUser.h"
#include "config/accounts/LoginShell.h"
#include "config/accounts/UserDatabaseFile.h"

// Values that are valid, but that the administrator has probably meant otherwise.

static void WarnOfRequiredMethods(const KovelConfig& config) {
  // An empty list of allowed methods ends the check here; otherwise each required method would be
  // reported as missing from it.
  if (config.AuthenticationsAllowed->IsEmpty()) return;
  VArray<VUnicodeString> missing;
  for (const VUnicodeString& method : config.AuthenticationsRequired.GetValue()) {
    if (config.AuthenticationsAllowed->Find(method.c_str()) == VStringArray::npos) {
      missing.Add(method);
    }
  }
  if (missing.IsEmpty()) return;
  WarnOfConfig(msg::RequiredMethodsNotAllowed, VJoinStrings(missing, L", "));
}

// Warns of values whose switch is off, and of switches whose value is missing.
static void WarnOfMissingSwitches(const KovelConfig& config) {
  const bool hasAccount = !config.UserDatabaseLocalUserName->IsEmpty();
  const bool hasUsers = !config.DenyUsersFile->IsEmpty();
  const bool hasHosts = !config.DenyHostsFile->IsEmpty();
  const bool hasAddress = !config.FTPSAlternatePASVAddress->IsEmpty();
  // A limit or port counts as set only if it differs from its default, so a default value that is
  // written out in the file causes no warning.
  const bool hasLimit = config.ConcurrentTriggerActionLimit != defaults::ConcurrentTriggerActions();
  const bool hasFirst = config.FTPSPassivePortRangeMinimum != defaults::kFirstPassivePort;
  const bool hasLast = config.FTPSPassivePortRangeMaximum != defaults::kLastPassivePort;
  // Each row reads: this option, if set, needs the one named beside it. Where two options need
  // each other there are two rows, one for each direction. The rows hold references to the options
  // of config and are used only within this call.
  const struct {
    const VProfileData& option;
    bool isSet;
    const wchar_t* needed;
    bool isNeededSet;
  } pairs[] = {
      {config.EnableUserDatabase, config.EnableUserDatabase, L"UserDatabaseLocalUserName",
       hasAccount},
      {config.UserDatabaseLocalUserName, hasAccount, L"EnableUserDatabase",
       config.EnableUserDatabase},
      {config.DenyUsersFile, hasUsers, L"EnableDenyUsers", config.EnableDenyUsers},
      {config.EnableDenyUsers, config.EnableDenyUsers, L"DenyUsersFile", hasUsers},
      {config.DenyHostsFile, hasHosts, L"DenyHostAfterFailure", config.DenyHostAfterFailure},
      {config.DenyHostsTemporarily, config.DenyHostsTemporarily, L"DenyHostAfterFailure",
       config.DenyHostAfterFailure},
      {config.DenyHostAfterFailure, config.DenyHostAfterFailure,
       L"DenyHostsTemporarily or DenyHostsFile", hasHosts || config.DenyHostsTemporarily},
      {config.ConcurrentTriggerActionLimit, hasLimit, L"ConcurrentTriggerActionLimitEnabled",
       config.ConcurrentTriggerActionLimitEnabled},
      {config.FTPSPassivePortRangeMinimum, hasFirst, L"FTPSEnablePassivePortRange",
       config.FTPSEnablePassivePortRange},
      {config.FTPSPassivePortRangeMaximum, hasLast, L"FTPSEnablePassivePortRange",
       config.FTPSEnablePassivePortRange},
      {config.FTPSAlternatePASVAddress, hasAddress, L"FTPSUseAlternatePASVAddress",
       config.FTPSUseAlternatePASVAddress},
      {config.FTPSUseAlternatePASVAddress, config.FTPSUseAlternatePASVAddress,
       L"FTPSAlternatePASVAddress", hasAddress},
  };
  // With DenyUsersFile filled and EnableDenyUsers off, the row of the file warns, while the
  // opposite row stays silent because its own option is not set. So such a pair gives one warning
  // at most.
  for (const auto& [option, isSet, needed, isNeededSet] : pairs) {
    if (isSet && !isNeededSet) WarnOfConfig(msg::OptionNeedsOther, option.GetOptionName(), needed);
  }
}

// Warns of lists that have no effect because another one counts, and of a subsystem that takes the
// place of the server's own SFTP.
static void WarnOfReplacedRules(const KovelConfig& config) {
  const auto warn = [](const VProfileData& option, const VProfileData& other) {
    WarnOfConfig(msg::OptionGivesWay, option.GetOptionName(), other.GetOptionName());
  };
  // The newer table is tested with IsGiven and not for content: one that is given but empty still
  // displaces the older table.
  if (!config.ConnectionFilterTable->IsEmpty() &&
      KovelConfig::IsGiven(config.ConnectionFilterTableV2)) {
    warn(config.ConnectionFilterTable, config.ConnectionFilterTableV2);
  }
  if (!config.PortForwardFilterTable->IsEmpty() &&
      KovelConfig::IsGiven(config.PortForwardFilterTableV2)) {
    warn(config.PortForwardFilterTable, config.PortForwardFilterTableV2);
  }
  if (!config.FileExtensionsAllowed->IsEmpty() && !config.FileExtensionsDenied->IsEmpty()) {
    warn(config.FileExtensionsAllowed, config.FileExtensionsDenied);
  }
  for (const VUnicodeString& subsystem : config.SubsystemList.GetValue()) {
    if (std::wstring_view(subsystem).starts_with(L"sftp=")) WarnOfConfig(msg::SftpReplaced);
  }
}

// An administrator who comments out the last entry may mean to close that folder, but opens the
// whole file system.
static void WarnOfEmptiedRoots(const KovelConfig& config) {
  // IsGiven separates a list that was given and came out empty from one that was never mentioned;
  // only the first is worth a warning.
  const bool isEmptied =
      KovelConfig::IsGiven(config.SFTPVirtualDirectories) && config.SFTPVirtualDirectories->empty();
  if (isEmptied && !config.RestrictSFTPToHome) WarnOfConfig(msg::NoVirtualDirectories);
}

// Quotes around RemotePassword belong to the password, unlike those around RemoteDirectory.
static void WarnOfQuotedPasswords(const KovelConfig& config) {
  for (const VirtualRoot& root : config.SFTPVirtualDirectories.GetValue()) {
    const std::wstring_view password = root.remote.password;
    // The message carries the alias of the folder, so the password itself does not get into the
    // log.
    if (password.starts_with(L'"')) WarnOfConfig(msg::RemotePasswordQuoted, root.alias);
  }
}

// The first variable in the text whose value a client may choose: the name of a user or of a file.
static std::wstring_view FindChosenVariable(std::wstring_view text) {
  // Of $User, $Filepath and so on, and of their short forms, such as $U and $P.
  static constexpr std::wstring_view kInitials = L"uapnxfoUAPNXFO";
  // A name ends at the first character that is not a letter: "$Filepath.tmp" yields "$Filepath".
  const auto isName = [](wchar_t ch) { return std::iswalpha(ch) != 0; };
  for (size_t at = text.find(L'$'); at != text.npos; at = text.find(L'$', at + 1)) {
    const auto end = std::find_if_not(text.begin() + at + 1, text.end(), isName);
    const std::wstring_view name = text.substr(at, end - text.begin() - at);
    // Both would match by their initials, N and P, although a client does not choose their text.
    // They are compared with exact case, and $Num as a prefix, so that it covers every name that
    // begins with it.
    const bool isCount = name.starts_with(L"$Num"), isProtocol = name == L"$Protocol";
    // A size of 1 is a dollar sign without a name. In "$$User" the first sign is skipped this way
    // and the search goes on to find "$User".
    if (name.size() == 1 || isCount || isProtocol) continue;
    // This one needs its own test, because its initial S is not in kInitials.
    const bool isShortUsername = VUnicodeString(name).CompareNoCase(L"$ShortUsername") == 0;
    // The result is a view into the caller's text and is valid only as long as that text.
    if (isShortUsername || kInitials.find(name[1]) != kInitials.npos) return name;
  }
  return {};
}

// «sh -c "scan $Filepath"», «su ann -c "…"»; but not «tar -c $Filepath».
static bool IsForShell(std::wstring_view option, std::wstring_view text) {
  // Combined options such as "-lc" count too. The space is what tells a whole command line from a
  // single argument, so the word must still hold its quoted text in one piece.
  return option.starts_with(L"-") && option.ends_with(L"c") && text.find(L' ') != text.npos;
}

// Commands run without a shell: operators and single quotes reach the program as arguments. And a
// text that a shell is to run must hold nothing that a client may choose.
static void WarnOfShellCommands(const KovelConfig& config) {
  // These are compared with whole words: "a | b" is reported, but "a|b" is a single word that
  // equals none of them.
  static constexpr std::wstring_view kOperators[] = {L"|", L"||", L"&&", L"&",
                                                     L";", L">",  L">>", L"<"};
  for (const auto& [event, command] : KovelConfig::GetCommandOptions()) {
    VArray<VUnicodeString> words;
    VSplitStringQuoted((config.*command)->c_str(), words, L' ');
    // Starts at the second word, since each word is judged together with the option before it.
    for (size_t i = 1; i < words.GetCount(); ++i) {
      const std::wstring_view variable = FindChosenVariable(words[i]);
      if (variable.empty() || !IsForShell(words[i - 1], words[i])) continue;
      WarnOfConfig(msg::ShellRunsVariable, (config.*command).GetOptionName(),
                   VUnicodeString(variable));
    }
    for (const VUnicodeString& word : words) {
      const std::wstring_view text = word;
      if (!text.starts_with(L'\'') && std::ranges::find(kOperators, text) == std::end(kOperators)) {
        continue;
      }
      WarnOfConfig(msg::CommandWithoutShell, (config.*command).GetOptionName(), word);
    }
  }
}

void KovelConfig::WarnOfMistakes() const {
  // ApplySubconfiguration adds its path before it reads the file, so the list is no longer empty
  // when a file laid over the main one is judged.
  const bool isMainFile = applied_.empty();
  if (isMainFile) {
    WarnOfMissingSwitches(*this);
    if (ConnectionLimit == 0) WarnOfConfig(msg::LimitForNobody);  // for some users it makes sense
  }
  WarnOfReplacedRules(*this);
  WarnOfRequiredMethods(*this);
  WarnOfEmptiedRoots(*this);
  WarnOfQuotedPasswords(*this);
  WarnOfShellCommands(*this);
}

// Looks at the disk for each path and program, which is why TestSubconfigurations calls it only
// when slow checks are wanted.
void KovelConfig::WarnOfMissingPaths() const {
  static const VStringArray kBlanks = {L" ", L"\t"}, kQuotes = {L"\"\""};
  VReportMessageParams report;
  const auto check = [&report](const IProfileDataValidator& path) {
    if (!path.Validate(report)) LogConfigWarning(report);
  };
  if (EnableAuthenticationBanner) check(AuthenticationBannerPath);
  check(MOTDPath);
  check(CommonPublicKeyFolder);
  for (const VirtualRoot& root : SFTPVirtualDirectories.GetValue()) {
    std::wstring_view folder = root.directory;
    const size_t variable = folder.find(L'$');
    // Only the fixed part before the first variable can be checked. In "/data/u$User" the variable
    // is at 7 and the last slash before it at 5, which leaves "/data/". Without a slash before the
    // variable, rfind gives npos, adding 1 wraps to 0, and the folder becomes empty.
    if (variable != folder.npos) folder = folder.substr(0, folder.rfind(L'/', variable) + 1);
    check(ProfilePathname(SFTPVirtualDirectories.GetName(), VUnicodeString(folder)));
  }
  for (const auto& [event, command] : GetCommandOptions()) {
    VArray<VUnicodeString> words;
    (this->*command)->Tokenize(words, kBlanks, kQuotes, /*skipEmpty=*/true, /*stripQuotes=*/true);
    // An unset command has no words, and the lines below read words[0].
    if (words.IsEmpty()) continue;
    const ProfileFilename program((this->*command).GetName(), words[0]);
    // A space inside the first word suggests that the whole command was put in quotes. If a
    // program of that very name exists, the path is taken as meant and goes through the next
    // branch.
    if (words[0].find(L' ') != words[0].npos && !program.Validate(report)) {
      // Drops the report of the failed validation, as the more fitting message below takes its
      // place.
      report.Reset(0);
      WarnOfConfig(msg::CommandIsOneWord, (this->*command).GetOptionName(), words[0]);
    } else if (words[0].find(L'/') == 0) {
      // Only absolute paths get here; a bare name such as "scan" is not looked up.
      const bool isThere = program.Validate(report);
      if (!isThere) LogConfigWarning(report);
      // Asked only once the file is known to be there, so a missing program gives one warning and
      // not two. The answer of access holds for the real user ID of this process.
      if (isThere && access(VUnicodeToUTF8(words[0]).c_str(), X_OK) != 0) {
        WarnOfConfig(msg::CommandNotExecutable, (this->*command).GetOptionName(), words[0]);
      }
    }
  }
}

void KovelConfig::WarnOfSharedAccount() const {
  const auto* const database = GetEnabledDatabase();
  // Without an enabled database there are no internal users who could share the account.
  if (!database) return;
  UserDatabaseUser anybody;
  // This made-up user is in no group but that of all users, so it stands for what the users of the
  // database have in common rather than for one of them.
  anybody.AddGroup(database->GetAllUsersGroup().GetSecurityIdentifier());
  const ListedUser anyInternalUser(VString(UserDatabaseLocalUserName), anybody);
  for (const VirtualRoot& root : SFTPVirtualDirectories.GetValue()) {
    ::WarnOfSharedAccount(root.accessList, anyInternalUser, root_right::kAll);
  }
  ::WarnOfSharedAccount(AccessControl, anyInternalUser, access_type::kAll);
  ::WarnOfSharedAccount(SFTPCommandControl, anyInternalUser, sftp_command::kAll);

  const passwd* const account = getpwnam(anyInternalUser.GetAccount().c_str());
  // getpwnam returns null for an unknown account, and its result may be overwritten by the next
  // lookup. So the shell is judged here at once, before the access lists are asked.
  const bool hasShell = account && !IsNoShell(account->pw_shell);
  const bool mayRunIt =
      AccessControl->IsAccessAllowed(anyInternalUser, access_type::kShell) ||
      AccessControl->IsAccessAllowed(anyInternalUser, access_type::kRemoteExecution);
  if (hasShell && mayRunIt) WarnOfConfig(msg::SharedAccountHasShell, UserDatabaseLocalUserName);
}

void KovelConfig::WarnOfUselessLimits() const {
  // The database pointer is null when no database is enabled, and it is passed on as it is.
  const AccountSources accounts = {VString(UserDatabaseLocalUserName), GetEnabledDatabase()};
  for (const VirtualRoot& root : SFTPVirtualDirectories.GetValue()) {
    ::WarnOfUselessLimits(root.accessList, accounts, root_right::kAll);
  }
  if (!applied_.empty()) return;  // only the daemon's own map counts
  // Pointers into the entries of the map, in the order of the map, which must stay unchanged while
  // they are in use.
  std::vector<const AccessControlList*> members;
  for (const auto& entry : *SubconfigurationUserMap.GetValue()) members.push_back(&entry.members);
  WarnOfLateMembers(members, accounts);
}

void KovelConfig::WarnOfLateOptions(const KovelConfig& forUser, const VStringArray& offered) const {
  // Needs a forUser to which a file has been applied, because back() on an empty list is
  // undefined. TestSubconfigurations calls this only after ApplySubconfiguration has succeeded.
  const VUnicodeString& path = forUser.applied_.back();
  VArray<VUnicodeString> late;
  for (const VUnicodeString& method : forUser.AuthenticationsAllowed.GetValue()) {
    // If the main file allows "password", a network file adds "publickey" and the user's file
    // allows "publickey" and "hostbased", only "hostbased" is late. The network files must
    // therefore be gone through first, to fill the offered list.
    if (offered.Find(method.c_str()) == VStringArray::npos) late.Add(method);
  }
  if (!late.IsEmpty()) WarnOfConfig(msg::MethodsComeTooLate, path, VJoinStrings(late, L", "));

  const auto warnIfChanged = [&](auto option) {
    // Values are compared, not whether the option was written, so a file that merely repeats the
    // current value gives no warning.
    if ((forUser.*option).GetValue() == (this->*option).GetValue()) return;
    WarnOfConfig(msg::OptionComesTooLate, path, (this->*option).GetOptionName());
  };
  warnIfChanged(&KovelConfig::FailedAuthCommand);
  warnIfChanged(&KovelConfig::EnableAuthenticationBanner);
  warnIfChanged(&KovelConfig::AuthenticationBannerPath);
  // SSH negotiates key exchange, host key, ciphers, MACs and compression before the client names
  // its user, so a file chosen by user comes after that first negotiation.
  warnIfChanged(&KovelConfig::KeyExchangeMethods);
  warnIfChanged(&KovelConfig::HostKeyAlgorithms);
  warnIfChanged(&KovelConfig::Ciphers);
  warnIfChanged(&KovelConfig::MACs);
  warnIfChanged(&KovelConfig::Compressions);
  warnIfChanged(&KovelConfig::CompressionLevel);
}
