// Edits the internal user database from the command line: one command a run.

#include <unistd.h>

#include <cstring>
#include <set>

#include "CommonCrypto/CryptoMessages.h"
#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/log/VConsoleDestination.h"
#include "Library/VUtils/net/NetMessages.h"
#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/SystemMessages.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"
#include "config/ConfigMessages.h"
#include "config/KovelConfig.h"
#include "config/accounts/AccessControlPrincipal.h"
#include "config/accounts/AccountMessages.h"
#include "config/filters/FilterMessages.h"
#include "config/items/ItemMessages.h"
#include "ssh/algorithms/AlgorithmMessages.h"
#include "tools/userloom/Commands.h"
#include "tools/userloom/UserloomMessages.h"

namespace {

// Passwords are overwritten where the process list shows them.
VArray<VUnicodeString> TakeArguments(int argc, char** argv) {
  // The words come out in the order of argv without the program's name, so argument 1 is word 0.
  VArray<VUnicodeString> words;
  for (int i = 1; i < argc; ++i) {
    // The test looks at argv after earlier words were overwritten. In «-p -p x» the second -p is
    // the password and becomes «XX», so x isn't taken for another one.
    if (i > 1 && strcmp(argv[i - 1], "-p") == 0) {
      words.Add(VUnicodeString(argv[i], StringMode::Secure));
      // Has to follow the copy above, as it destroys the text. Writing over exactly strlen
      // characters leaves the terminator in place.
      memset(argv[i], 'X', strlen(argv[i]));
    } else {
      words.Add(VFileNameFromNative(argv[i]));
    }
  }
  return words;
}

VReportMessageParams AddUsage(const VReportMessageParams& error) {
  return VReportMessageParams(msg::ErrorWithUsage)
      .With(error.GetSingleLineTextTrimmed())
      .With(MakeUsage().GetTextTrimmed());
}

// --config may only come first.
Command ParseCommandLine(const VArray<VUnicodeString>& words, VUnicodeString& configPath,
                         VReportMessageParams& error) {
  // Index of the command's name: 0, or 2 behind «--config» and its path.
  size_t first = 0;
  if (!words.IsEmpty() && words[0].CompareNoCase(L"--config") == 0) {
    if (words.GetCount() == 1) {
      error = AddUsage(VReportMessageParams(msg::ArgumentMissing).With(words[0]));
      return {};
    }
    configPath = words[1];
    first = 2;
  }
  // With nothing left to run, as in a bare call or after «--config file», the usage alone is the
  // error.
  if (first == words.GetCount()) {
    error = MakeUsage();
    return {};
  }
  const Command command = ParseCommand(words, first, error);
  // The reason that ParseCommand left is wrapped together with the usage. Errors from running the
  // command later don't get it.
  if (!command) error = AddUsage(error);
  return command;
}

// Without warnings: they are about options that don't concern the database, and the daemons log
// them.
bool LoadSilently(KovelConfig& config, const VUnicodeString& path, VConsoleDestination& console,
                  VReportMessageParams& error) {
  // While the console is out of the router, nothing reported during the load reaches it. A failure
  // still reaches the user, through `error`.
  GetReportRouter().RemoveDestination(&console);
  const bool isLoaded = config.Load(path.c_str(), error);
  // Comes before the result is returned, so that the console is back after a failed load too; main
  // reports that failure through it.
  GetReportRouter().AddDestination(&console);
  return isLoaded;
}

using Names = std::set<VUnicodeString>;

// The set holds names, not pointers to the entities, so it can be compared after a command has
// added or deleted some.
Names ListNames(const UserDatabase& database, bool ofUsers) {
  Names names;
  for (const UserDatabaseEntity* const entity : database.GetEntities()) {
    if (entity->IsUser() == ofUsers) names.insert(entity->GetName());
  }
  return names;
}

// Warns of the home of each name that isn't among `others`. A home depends on the name alone: the
// next user of that name gets the files in it, and the keys there open that user's account.
void TellOfHomes(const Names& names, const Names& others, const KovelConfig& config, uint32_t id) {
  for (const VUnicodeString& name : names) {
    // Starts from the configured pattern for each name: with «/home/$USER» and bob the path
    // examined is «/home/bob».
    VUnicodeString home = config.UserDatabaseHomeDirectory;
    const bool isOwn =
        ReplaceToken(home, L"$USER", name.c_str(), /*caseSensitive=*/false) != home.npos;
    // Without $USER in the pattern the home isn't tied to one name, so there is nothing to say
    // about a single user.
    if (!isOwn || others.contains(name) || !VFileStatus(home.c_str()).Exists()) continue;
    Report(topic::kWarning, id, home, name);
  }
}

// Warns of each name that isn't among `others` and that a Unix account or group has, too: an
// internal user or group hides that of Unix. Access lists find names in any letter case.
void TellOfSystemAccounts(const Names& names, const Names& others, bool areUsers, uint32_t id) {
  for (const VUnicodeString& name : names) {
    if (others.contains(name)) continue;
    VUnicodeString lower = name;
    lower.MakeLower();
    AccessControlPrincipal account;
    // The name is looked up as written and then in lower case, so adding «Ann» also warns when
    // Unix has just «ann».
    if (account.Resolve(VString(name), !areUsers, nullptr) != PrincipalLookup::Found &&
        account.Resolve(VString(lower), !areUsers, nullptr) != PrincipalLookup::Found) {
      continue;
    }
    Report(topic::kWarning, id, name);
  }
}

bool Run(const Command& command, const VUnicodeString& configPath, VConsoleDestination& console,
         VReportMessageParams& error) {
  VUnicodeString path;
  // The configuration is loaded from the real path, but the message below shows the path as the
  // user gave it.
  if (!VGetRealPath(configPath.c_str(), path, error)) {
    error = VReportMessageParams(msg::ConfigFileNotOpened)
                .With(configPath)
                .With(error.GetSingleLineTextTrimmed());
    return false;
  }
  KovelConfig config;
  if (!LoadSilently(config, path, console, error)) return false;

  UserDatabaseFile& database = config.UserDatabaseFile.GetUserDatabase();
  // Comes before the command runs, so a database that can't be saved is refused before any work on
  // it.
  if (!database.UseTemporaryFile(error)) {
    // A temporary file that exists already is a more exact reason than «not writable», and its
    // path tells the user where to look.
    if (error == msg::FileNotWritable && database.TemporaryFileExists()) {
      error = VReportMessageParams(msg::TemporaryFileExists).With(database.GetTemporaryPath());
    }
    return false;
  }
  // Both lists must be taken before the command changes the database, as the warnings below
  // compare them with the lists after it.
  const Names users = ListNames(database, /*ofUsers=*/true);
  const Names groups = ListNames(database, /*ofUsers=*/false);
  if (!command(database, error)) return false;
  // A command like «help» changes nothing, so the file isn't rewritten and no warning can apply.
  if (!database.IsModified()) return true;
  // The warnings come after the commit, so they speak of changes that have been made.
  if (!database.Save(error) || !database.CommitTemporaryFile(error)) return false;
  const Names newUsers = ListNames(database, /*ofUsers=*/true);
  const Names newGroups = ListNames(database, /*ofUsers=*/false);
  // Each pair of calls swaps the two lists: new against old finds the names added, old against new
  // those removed. If «rm -u ann» turns {ann, bob} into {bob}, the first call finds nothing and
  // the second looks at ann's home.
  TellOfHomes(newUsers, users, config, msg::HomeExistsAlready);
  TellOfHomes(users, newUsers, config, msg::HomeStays);
  TellOfSystemAccounts(newUsers, users, /*areUsers=*/true, msg::SystemUserHidden);
  TellOfSystemAccounts(users, newUsers, /*areUsers=*/true, msg::SystemUserShown);
  TellOfSystemAccounts(newGroups, groups, /*areUsers=*/false, msg::SystemGroupHidden);
  TellOfSystemAccounts(groups, newGroups, /*areUsers=*/false, msg::SystemGroupShown);
  return true;
}

}  // namespace

int main(int argc, char** argv) {
  UseProgramLocale();
  CarryMessages({kUserloomMessages, kConfigMessages, kProfileMessages, kItemMessages,
                 kAccountMessages, kFilterMessages, kAlgorithmMessages, kCryptoMessages,
                 kNetMessages, kSystemMessages});
  const auto console = MakeObject<VConsoleDestination>();
  console->AddTopic(topic::kError, L"err ");
  console->AddTopic(topic::kWarning, L"warn ");
  console->AddTopic(topic::kInformation, L"info ");
  GetReportRouter().AddDestination(console.Get());

  constexpr int kFailure = 255;
  // Done before the exits for help and for users other than root, so passwords are overwritten on
  // those paths too.
  const VArray<VUnicodeString> words = TakeArguments(argc, argv);
  // Answered before the check for root, so anyone can read the usage this way. The command «help»
  // goes through Run and needs root and a configuration that loads.
  if (!words.IsEmpty() && (words[0] == L"--help" || words[0] == L"-h")) {
    ReportMessage(topic::kInformation, MakeUsage());
    return 0;
  }
  if (geteuid() != 0) {
    Report(topic::kError, msg::OnlyForRoot);
    return kFailure;
  }
  VReportMessageParams error;
  // The default, which ParseCommandLine replaces when --config is given.
  VUnicodeString configPath = L"/usr/local/etc/tervoxd_config";
  const Command command = ParseCommandLine(words, configPath, error);
  // An empty command means that parsing failed. Both that and a failed run leave their reason in
  // `error`, so one report serves for both.
  if (command && Run(command, configPath, *console, error)) return 0;
  ReportMessage(topic::kError, error);
  return kFailure;
}
