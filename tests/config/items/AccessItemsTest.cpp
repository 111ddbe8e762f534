#include "Library/VUtils/net/InternetAddress.h"
#include "config/accounts/UserDatabaseFile.h"
#include "tests/config/items/ItemsFixture.h"

TEST_F(ItemsTest, AccessRights) {
  const struct {
    const char* value;  // null: the default
    uint32_t root, daemon, other;
  } cases[] = {
      {nullptr, 0x1EF, 0x1EF, 0x1EF},
      {"{}", 0, 0, 0},
      {"{LOGIN{AllowUsers{*}}, shell{AllowGroups{root} DenyUsers{daemon}}}", 3, 1, 1},
      {"{Logon{allowusers{root, no-such-user, daemon}}\n sftp {AllowUsers{}} }", 1, 1, 0},
      {"{Lo gin\n{AllowUsers{*} DenyGroups{\n 'root'\n \"daemon\"\n}}}", 0, 0, 1},
      {"{login{AllowUsers{*}} login{DenyGroups{daemon}} scp{AllowUsers{daemon}}}", 1, 0x40, 1},
      {"{portforwarding{AllowUsers{*}} remoteportforwarding{AllowUsers{*}}"
       " remoteexecution{AllowUsers{*}} ftps{AllowUsers{root}} https{AllowUsers{daemon}}}",
       0xB8, 0x138, 0x38},
  };
  for (const auto& c : cases) {
    if (c.value) {
      EXPECT_EQ(Read(std::string("AccessControl ") + c.value), "");
      EXPECT_TRUE(Resolve(options_.Access));
    }
    EXPECT_EQ(GetRights(options_.Access, kRoot), c.root) << c.value;
    EXPECT_EQ(GetRights(options_.Access, kDaemon), c.daemon) << c.value;
    EXPECT_EQ(GetRights(options_.Access, kOther), c.other) << c.value;
  }

  EXPECT_EQ(GetRights(options_.Commands, kOther), sftp_command::kAll);
  EXPECT_EQ(Read("SFTPCommandControl {setstat{AllowUsers{*}} fsetstat{AllowUsers{*}}"
                 "rmdir{AllowUsers{*}} remove{AllowUsers{root}} rename{AllowUsers{*}}}"),
            "");
  EXPECT_TRUE(Resolve(options_.Commands));
  EXPECT_EQ(GetRights(options_.Commands, kRoot), 0x1Fu);
  EXPECT_EQ(GetRights(options_.Commands, kOther), 0x17u);
  EXPECT_EQ(SftpOperationName(sftp_command::kRemove | sftp_command::kRename), L"REMOVE");
  EXPECT_EQ(SftpOperationName(0x40), L"");
}

TEST_F(ItemsTest, RightsInAVirtualRoot) {
  const struct {
    const char* lists;
    uint32_t root, daemon;
  } cases[] = {
      {"", 0, 0},
      {"AllowUsers{*}", 0xFFFF, 0xFFFF},
      {"AllowUsers{*:home} DenyUsers{daemon:perm={}:home}", 0x1FFFF, 0x1FFFE},
      {"AllowUsers{root:perm={READ, l}}, AllowGroups{daemon:perm={}}", 0xDA53, 1},
      {"AllowUsers{ 'root' : perm = {READ\n l}\n daemon:perm={} }", 0xDA53, 1},
      {"AllowUsers{*:PERM={w}, daemon:perm={create,dd,df}}", 0x783D, 0x7DBD},
      {"AllowUsers{root:perm={allfile}, daemon:home:perm={alldir}}", 0x7C3F, 0x1DBD1},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Read(std::string("SFTPVirtualDirectories {Unrestricted {") + c.lists + "}}"), "");
    EXPECT_TRUE(Resolve(options_.Roots));
    ASSERT_EQ(options_.Roots->size(), 1u);
    const VirtualRoot& root = options_.Roots->front();
    EXPECT_TRUE(root.IsUnrestricted());
    EXPECT_EQ(GetRights(root.accessList, kRoot), c.root) << c.lists;
    EXPECT_EQ(GetRights(root.accessList, kDaemon), c.daemon) << c.lists;
  }
}

TEST_F(ItemsTest, VirtualRoots) {
  EXPECT_EQ(Read("SFTPVirtualDirectories {\n"
                 "  Alias \"my docs\" { protocol local directory \"/srv/my docs\" AllowUsers{*} }\n"
                 "  ALIAS \"Docs\" {\n    Protocol Local\n    Directory \"$HOME\"\n }\n"
                 "  Alias \"docs\" { Protocol SFTP\n"
                 "    RemoteHost \"files.test\"\n RemotePort 2022 RemoteUsername "
                 "'ann'\nRemotePassword a=\\#b,\n"
                 "RemoteDirectory \"/pub\"\n    AllowUsers{root} } }"),
            "");
  ASSERT_EQ(options_.Roots->size(), 3u);
  const VirtualRoot& spaced = options_.Roots.GetValue()[0];
  EXPECT_EQ(spaced.alias, L"my docs");
  EXPECT_EQ(spaced.directory, L"/srv/my docs");
  EXPECT_EQ(options_.Roots.GetValue()[1].directory, L"$HOME");
  VirtualRoot remote = options_.Roots.GetValue()[2];
  EXPECT_EQ(remote.protocol, VirtualRoot::Protocol::Sftp);
  EXPECT_EQ(remote.remote.username, L"ann");
  EXPECT_EQ(remote.remote.password, L"a=#b,");
  EXPECT_TRUE(remote.remote.password.IsSecure());
  EXPECT_EQ(remote.GetDisplayName(), L"sftp://files.test:2022//pub");
  remote.remote.port = 22;
  EXPECT_EQ(remote.GetDisplayName(), L"sftp://files.test//pub");

  // Without roots, users would see the whole file system.
  EXPECT_NE(Read("SFTPVirtualDirectories {Alias}"), "");
  ASSERT_EQ(options_.Roots->size(), 1u);
  EXPECT_FALSE(options_.Roots->front().IsUnrestricted());
  EXPECT_TRUE(Resolve(options_.Roots));
  EXPECT_EQ(GetRights(options_.Roots->front().accessList, kRoot), 0u);
}

TEST_F(ItemsTest, LocationSubconfigs) {
  EXPECT_EQ(Read("SubconfigurationNetworkMap { {ip 10.1.1.1:22, /my own.conf, the lab, 2nd},\n"
                 "  {NETMASK 10.0.0.0/255.0.0.0, /ten}, {Netmask 192.0.2.0/120, /last byte}\n"
                 "  {Netmask fd00::/8, /six} {IP 10.2.2.2, /never} }"),
            "");
  const struct {
    const char* client;
    const wchar_t* path;
  } cases[] = {{"10.1.1.1:50000", L"/my own.conf"},
               {"10.2.2.2:1", L"/ten"},
               {"192.0.2.255:1", L"/last byte"},
               {"192.0.3.0:1", L""},
               {"[fd12::1]:1", L"/six"},
               {"[::ffff:10.1.1.1]:1", L""}};
  for (const auto& c : cases) {
    EXPECT_EQ(FindLocationSubconfig(options_.Locations, ParseInternetAddress(c.client).Get()),
              c.path)
        << c.client;
  }
  EXPECT_EQ(FindLocationSubconfig(options_.Locations, nullptr), L"");

  for (const char* entry :
       {"IP 10.0.0.1", "IP 10.0.0.1, ,", "IP host, /p", "IP 10.0.0.1:x, /p", "Netmask 10.0.0.0, /p",
        "Netmask 10.0.0.0/, /p", "Netmask 10.0.0.0/40, /p", "Netmask 10.0.0.0/255.0.255.0, /p"}) {
    EXPECT_FALSE(SubconfigLocationInfo::Create(VUnicodeString(entry))) << entry;
  }
}

TEST_F(ItemsTest, UserSubconfigs) {
  EXPECT_EQ(
      Read("SubconfigurationUserMap { {Path \"/my root\" USERS{ no-such-user , root }}\n"
           "  {groups{daemon\nroot}, path\"/groups\"}, {path\"/nobody\"} {users{*} path\"/all\"}"
           " }"),
      "");
  EXPECT_EQ(FindUserSubconfig(options_.Users, kRoot), L"");
  EXPECT_TRUE(Resolve(options_.Users));
  EXPECT_EQ(FindUserSubconfig(options_.Users, kRoot), L"/my root");
  EXPECT_EQ(FindUserSubconfig(options_.Users, kDaemon), L"/groups");
  EXPECT_EQ(FindUserSubconfig(options_.Users, kOther), L"/all");

  // The subconfiguration may hold limits. So it still applies to the Unix group after the user
  // database gets a group of that name.
  UserDatabaseFile database;
  UserDatabaseGroup group;
  VReportMessageParams report;
  ASSERT_TRUE(group.SetName(L"daemon", report) && database.AddGroup(group, report));
  EXPECT_TRUE(options_.Users.ResolveEntries(&database, AccessControlList::Warnings::Log, report));
  EXPECT_EQ(FindUserSubconfig(options_.Users, kDaemon), L"/groups");
}
