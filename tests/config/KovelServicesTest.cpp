/*
 * Checks what a KovelConfig does once its text is loaded: the triggers, warnings, rights and ports
 * that result, and what a subconfiguration changes. The tests load a main text through the
 * fixture, and several put a second file beside it that the configuration then reads. Where the
 * joined log is compared as a whole, the wording and the order of the warnings both count. Access
 * lists keep their earlier result until the user database is reloaded and they are resolved anew,
 * so those calls have a fixed order.
 */
#include <sys/stat.h>

#include "config/accounts/UserDatabaseFile.h"
#include "tests/config/KovelFixture.h"

// Each action ends in a bar, so "old|" is one action, "a|b|" would be two, and an empty result
// means that the event has none.
static std::string GetCommand(const KovelConfig& config, TriggerEvent event) {
  std::string commands;
  for (const TriggerInfo& trigger : config.GetTriggers(event)) {
    for (const auto& action : trigger.actions) {
      commands += VWideToLocale(action.GetDisplayText().c_str()) + "|";
    }
  }
  return commands;
}

// UploadCommand takes precedence over SFTPUploadCommand even when it's empty: the last case ends
// with no upload action instead of falling back to old. The FolderDeleteCommand added to each case
// shows that another event keeps its own command meanwhile.
TEST_F(KovelTest, CommandsBecomeTriggers) {
  const struct {
    const char* text;
    const char* upload;
  } cases[] = {
      {"", ""},
      {"SFTPUploadCommand old", "old|"},
      {"UploadCommand new\nSFTPUploadCommand old", "new|"},
      {"UploadCommand \"\"\nSFTPUploadCommand old", ""},
  };
  for (const auto& c : cases) {
    KovelConfig config;
    EXPECT_EQ(Load(config, std::string(c.text) + "\nFolderDeleteCommand rm"), "");
    EXPECT_EQ(GetCommand(config, TriggerEvent::Upload), c.upload) << c.text;
    EXPECT_EQ(GetCommand(config, TriggerEvent::FolderDelete), "rm|");
    EXPECT_EQ(GetCommand(config, TriggerEvent::FileAdd), "");
  }
}

// Missing paths don't make Load fail, they only lead to warnings. A directory is checked up to its
// first variable, so /none/$USER/in is reported as /none/, while $HOME/none starts with a variable
// and isn't reported. Quotes decide what counts as the program: "/bin/sh $Filepath" is one word
// and names no existing file, but "/bin/sh" -c ls names the shell and passes.
TEST_F(KovelTest, PathsThatLeadNowhereAreTold) {
  KovelConfig config;
  EXPECT_EQ(
      Load(config,
           "UploadCommand \"/bin/sh $Filepath\"\nDownloadCommand \"/none\" $Filepath\n"
           "FileDeleteCommand \"/bin/sh\" -c ls\nFileRenameCommand /etc/passwd\n"
           "SFTPVirtualDirectories {Alias \"a\" {Directory \"/none/$USER/in\" AllowUsers {*}},\n"
           "Alias \"b\" {Directory \"$HOME/none\" AllowUsers {*}}}"),
      "");
  config.WarnOfMissingPaths();
  EXPECT_EQ(Join(log_->texts),
            "1 Invalid path specified for key 'SFTP Virtual Directories': '/none/'\n"
            "1 UploadCommand looks for a program named '/bin/sh $Filepath', for quotes make one "
            "word of what they hold.  Put none around the whole command\n"
            "1 Invalid path specified for key 'Download Command': '/none'\n"
            "1 FileRenameCommand can't run '/etc/passwd', which isn't executable\n");
}

TEST_F(KovelTest, ASubconfigurationChangesOnlyTheCopy) {
  KovelConfig config;
  EXPECT_EQ(Load(config,
                 "IdentProduct A\nIdentVersion 1\nUploadCommand a\nLoginCommand a\n"
                 "FTPSIdleTimeout 600\nSSH2IdleTimeout 600"),
            "");
  // Taken before the copy exists, so the later comparison also notices a change that reaches the
  // original through state shared with the copy.
  const std::string before = Store(config);

  KovelConfig copy(config);
  // The file starts with a UTF-8 byte order mark, which must not become part of the first option's
  // name. IdleTimeout 60 replaces the loaded SSH2IdleTimeout of 600, while FTPSIdleTimeout keeps
  // its own 90. IdentVersion isn't mentioned, so it stays 1.
  WriteTestFile(folder_ / "sub",
                "\xEF\xBB\xBFIdentProduct B\nUploadCommand b\nIdleTimeout 60\nFTPSIdleTimeout 90\n"
                "AccessControl {}");
  VReportMessageParams error;
  EXPECT_TRUE(copy.ApplySubconfiguration(ConfigText::Read(InFolder("sub")), error));
  EXPECT_EQ(copy.IdentProduct, L"B");
  EXPECT_EQ(copy.IdentVersion, L"1");
  EXPECT_EQ(copy.SSH2IdleTimeout, 60);
  EXPECT_EQ(copy.FTPSIdleTimeout, 90);
  EXPECT_EQ(GetCommand(copy, TriggerEvent::Upload), "b|");
  EXPECT_EQ(GetCommand(copy, TriggerEvent::Login), "a|");
  // An empty AccessControl block leaves even root without rights in the copy, though the original
  // still lets root log in.
  EXPECT_EQ(GetRights(copy.AccessControl, kRoot), 0u);

  EXPECT_EQ(Store(config), before);
  EXPECT_EQ(GetCommand(config, TriggerEvent::Upload), "a|");
  EXPECT_TRUE(config.AccessControl->IsAccessAllowed(kRoot, access_type::kLogin));

  WriteTestFile(folder_ / "sub", "IdentProduct C\nDenyRoot maybe");
  EXPECT_FALSE(copy.ApplySubconfiguration(ConfigText::Read(InFolder("sub")), error));
  EXPECT_EQ(error.GetMessageId(), msg::BooleanNotValid);
}

// Only the result of the whole file is checked, so its lines may stand in any order.
TEST_F(KovelTest, ASubconfigurationMayExchangeHomeAndVirtualDirectories) {
  // Virtual directories and RestrictSFTPToHome yes exclude each other. With roots loaded, home +
  // noRoots holds both after its first line and is still valid, because the second line empties
  // the directories. Home alone leaves both in place and fails.
  const std::string roots = "SFTPVirtualDirectories {Unrestricted {AllowUsers{*}}}\n";
  const std::string noRoots = "SFTPVirtualDirectories {}\n";
  const std::string home = "RestrictSFTPToHome yes\n", noHome = "RestrictSFTPToHome no\n";
  const struct {
    std::string main, sub;
    bool isValid;
  } cases[] = {
      {roots, home + noRoots, true}, {roots, noRoots + home, true}, {home, roots + noHome, true},
      {home, noHome + roots, true},  {roots, home, false},          {home, roots, false},
  };
  for (const auto& [main, sub, isValid] : cases) {
    WriteTestFile(folder_ / "sub", sub);
    KovelConfig config;
    EXPECT_EQ(Load(config, main), "");
    VReportMessageParams error;
    EXPECT_EQ(config.ApplySubconfiguration(ConfigText::Read(InFolder("sub")), error), isValid)
        << main << sub;
  }
}

TEST_F(KovelTest, WhatHoldsForTheWholeDaemonHasNoEffectInSubconfigurations) {
  WriteTestFile(folder_ / "sub", "IdleTimeout 60\nPort 23\n");
  KovelConfig config;
  // The division binds tighter than the addition, so the closing braces are simply joined to the
  // path as text.
  EXPECT_EQ(Load(config, "SubconfigurationNetworkMap {{IP 192.0.2.1, " + folder_ / "sub}}"), "");
  EXPECT_EQ(config.TestSubconfigurations(/*withSlowChecks=*/false), 0u);
  EXPECT_EQ(Join(log_->texts), "1 The option Port on line 2 : '" + folder_ / "sub" +
                                   "' has no effect in a subconfiguration\n");
}

TEST_F(KovelTest, WarnsOfOptionsThatComeTooLateForAUser) {
  const std::string late = "FailedAuthCommand x\nCiphers aes256-ctr";
  WriteTestFile(folder_ / "users",
                "AuthenticationsAllowed {publickey, password, keyboard-interactive}\n" + late);
  WriteTestFile(folder_ / "network", "AuthenticationsAllowed {keyboard-interactive}\n" + late);
  const std::string users =
      "SubconfigurationUserMap {{users{*} path\"" + folder_ / "users" + "\"}}\n";
  const std::string clients =
      "SubconfigurationNetworkMap {{IP 192.0.2.1, " + folder_ / "network}}\n";
  KovelConfig config;
  EXPECT_EQ(Load(config, users + clients + "AuthenticationsAllowed {publickey}"), "");
  EXPECT_EQ(config.TestSubconfigurations(/*withSlowChecks=*/false), 0u);
  const std::string log = Join(log_->texts);
  // The main text offers publickey and the network file keyboard-interactive, so of the three
  // methods in the users file only password is offered nowhere. The colon before it and the full
  // stop after it make sure that no other method is listed.
  EXPECT_NE(log.find("aren't offered: password.  "), std::string::npos);
  for (const std::string option : {"FailedAuthCommand", "Ciphers"}) {
    const std::string warning = option + " has no effect in the subconfiguration '";
    EXPECT_NE(log.find(warning + folder_ / "users"), std::string::npos);
    EXPECT_EQ(log.find(warning + folder_ / "network"), std::string::npos);
  }
}

// An account of the internal database.
struct InternalAccount : IUserInfo {
  // Only the identifier can match, so a denial in the test below proves that the name in DenyUsers
  // was resolved to this account's identifier.
  bool MatchesUser(const VString&) const override { return false; }
  bool MatchesGroup(gid_t) const override { return false; }
  bool MatchesIdentifier(const VSecurityIdentifier& other) const override {
    return other == identifier;
  }
  VSecurityIdentifier identifier;
};

TEST_F(KovelTest, AccessListsFindUsersThatAreCreatedLater) {
  const std::string database = folder_ / "users";
  KovelConfig config;
  EXPECT_EQ(Load(config, "EnableUserDatabase yes\nUserDatabaseFile " + database +
                             "\nAccessControl {login{AllowUsers{*} DenyUsers{tvxbob}}}"),
            "");

  VReportMessageParams error;
  UserDatabaseFile editor;
  editor.SetPath(InFolder("users"));
  UserDatabaseUser user;
  user.SetPasswordHash(L"hash");
  // The name must be set before the user is added. An assertion is used because the next lines
  // dereference the result of GetUser, which needs the saved user.
  ASSERT_TRUE(user.SetName(L"tvxbob", error) && editor.AddUser(user, error) && editor.Save(error));
  InternalAccount tvxbob;
  tvxbob.identifier = editor.GetUser(L"tvxbob")->GetSecurityIdentifier();
  // The configuration was loaded before tvxbob was added and hasn't looked again, so the denial
  // doesn't apply yet.
  EXPECT_TRUE(config.AccessControl->IsAccessAllowed(tvxbob, access_type::kLogin));

  // The reload comes first, so that resolving the lists finds the user that the editor saved.
  config.UserDatabaseFile.GetUserDatabase().Reload();
  EXPECT_TRUE(config.ResolveAccessLists(AccessControlList::Warnings::Log, error));
  EXPECT_FALSE(config.AccessControl->IsAccessAllowed(tvxbob, access_type::kLogin));

  // Another user of that name.
  ASSERT_TRUE(editor.DeleteUser(L"tvxbob") && editor.AddUser(user, error) && editor.Save(error));
  tvxbob.identifier = editor.GetUser(L"tvxbob")->GetSecurityIdentifier();
  config.UserDatabaseFile.GetUserDatabase().Reload();
  EXPECT_TRUE(config.ResolveAccessLists(AccessControlList::Warnings::Log, error));
  EXPECT_FALSE(config.AccessControl->IsAccessAllowed(tvxbob, access_type::kLogin));
}

TEST_F(KovelTest, DeniedUsersOutliveAReload) {
  WriteTestFile(folder_ / "denied", "Bob\n");
  ASSERT_EQ(chmod((folder_ / "denied").c_str(), 0600), 0);
  KovelConfig config;
  EXPECT_EQ(Load(config, "DenyUsersFile /denied"), "");
  // The list is read from the path given here, not from the /denied of the loaded text.
  config.ReloadDenyUsersList(InFolder("denied").c_str());

  KovelConfig next;
  next.TakeOverDenyUsersList(config);
  EXPECT_TRUE(next.IsUserAllowedByDenyUsers(L"ann"));
  // Taking over the list leaves the old configuration with its own denials intact. The file says
  // Bob and the query bob, so case doesn't matter.
  EXPECT_FALSE(config.IsUserAllowedByDenyUsers(L"bob"));
  EXPECT_FALSE(next.IsUserAllowedByDenyUsers(L"bob"));
}

TEST_F(KovelTest, PassivePortsComeInTurn) {
  KovelConfig config;
  EXPECT_EQ(Load(config, "FTPSPassivePortRangeMinimum 65534\nFTPSPassivePortRangeMaximum 65535"),
            "");
  // Both ends belong to the range, and after 65535, the highest port there is, the count returns
  // to the minimum.
  for (const int port : {65534, 65535, 65534}) EXPECT_EQ(config.NextPassivePort(), port);
}

TEST_F(KovelTest, TheDaemonsAcceptAllPlainKeys) {
  // Must be read before the call below, or the comparison would see the same state twice.
  const VUnicodeString all = defaults::PublicKeyAlgorithms();
  KovelConfig::EnablePublicKeyAlgorithms();
  EXPECT_EQ(defaults::PublicKeyAlgorithms(), all);
}
