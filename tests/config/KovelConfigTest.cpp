/*
 * Checks how the server's options are read from a configuration file or a settings store, and what
 * becomes of wrong values. In the larger tests a table row gives the input, a fresh KovelConfig
 * loads it, and the option, the log or the error text is compared with the row. In a file many
 * doubtful values are corrected or dropped and the load still succeeds, while text that can't be
 * understood makes it fail. The tests of SettingsStoreTest take the options through Server.ini
 * instead, and check what is written there, too.
 */
#include "config/CredentialSwitch.h"
#include "tests/config/KovelFixture.h"

// Ends where the number follows, so a row adds the value that is used and a line end: for 50
// retries that is 20. AtPath() puts the path of the loaded file in the place of 'FILE'.
static const char kRange[] = "1 Option value on line 1 : 'FILE' is out of range.  Using value of ";

// Each row is a configuration that has to load, whatever is wrong with it. A number out of range
// gives way to a permitted one, but not always to the nearest: -1 for
// PublicKeyTypeRSAMinimumBitSize ends at 16384. Zero may have a meaning of its own, so it stays
// for MaximumAuthenticationRetries, while KeyRe-ExchangeTimeout turns it into 600. Some
// corrections are silent, such as that of SessionChannelWindowSize from 100 to 256.
TEST_F(KovelTest, ValuesAreChecked) {
  using Config = const KovelConfig&;
  const struct {
    // Line numbers in the log count from the start of this text, so an added line end shifts them.
    // Units matter as well: 40d are 3456000 seconds and are cut to 30 days, 2592000, but
    // HTTPSHardExpireTimeout knows no units and takes 7d as 7 minutes. Quotes are removed from
    // FTPSIdentVersion and DenyUsersFile, yet stay part of a RemotePassword.
    const char* text;
    // Looks at the value that is left after the load, and returns true where a row is only about
    // the log. Lists come out in one form: MACs written over several lines are joined by commas,
    // without blanks. Unknown users stay in ChrootUsers although the log names them, while unknown
    // algorithms and methods are dropped.
    std::function<bool(Config)> isSet;
    std::string log = "";
  } cases[] = {
      {"MaximumAuthenticationRetries 0",
       [](Config c) { return c.MaximumAuthenticationRetries == 0; }},
      {"MaximumAuthenticationRetries -3",
       [](Config c) { return c.MaximumAuthenticationRetries == 1; }, std::string(kRange) + "1\n"},
      {"MaximumAuthenticationRetries 50",
       [](Config c) { return c.MaximumAuthenticationRetries == 20; }, std::string(kRange) + "20\n"},
      {"AuthenticationTimeout 0", [](Config c) { return c.AuthenticationTimeout == 0; }},
      {"AuthenticationTimeout 10", [](Config c) { return c.AuthenticationTimeout == 30; },
       std::string(kRange) + "30\n"},
      {"KeyRe-ExchangeTimeout 0", [](Config c) { return c.KeyReExchangeTimeout == 600; },
       std::string(kRange) + "600\n"},
      {"SSH2IdleTimeout 0", [](Config c) { return c.SSH2IdleTimeout == 0; }},
      {"IdleNOOPTimeout 40d", [](Config c) { return c.IdleNOOPTimeout == 2592000; },
       std::string(kRange) + "2592000\n"},
      {"CompressionLevel 10", [](Config c) { return c.CompressionLevel == 5; },
       std::string(kRange) + "5\n"},
      {"PublicKeyTypeRSAMinimumBitSize -1",
       [](Config c) { return c.PublicKeyTypeRSAMinimumBitSize == 16384; },
       std::string(kRange) + "16384\n"},
      {"SessionChannelWindowSize 100", [](Config c) { return c.SessionChannelWindowSize == 256; }},
      {"SessionChannelMaximumPacket 300000",
       [](Config c) { return c.SessionChannelMaximumPacket == 262144; }},
      {"EnableSharingForSFTPOpen -1", [](Config c) { return c.EnableSharingForSFTPOpen == 2; }},
      {"ForceSftpVersion 0", [](Config c) { return c.ForceSftpVersion == 0; }},
      {"ForceSftpVersion 7", [](Config c) { return c.ForceSftpVersion == 6; },
       std::string(kRange) + "6\n"},
      {"ForceSftpVersion 1", [](Config c) { return c.ForceSftpVersion == 3; },
       std::string(kRange) + "3\n"},
      {"Ciphers none-such,aes128-ctr", [](Config c) { return c.Ciphers == L"aes128-ctr"; },
       "1 The option Ciphers in file 'FILE' on line 1 has the following invalid algorithm(s): "
       "none-such.  Valid algorithms are aes256-gcm@openssh.com,aes128-gcm@openssh.com,"
       "chacha20-poly1305@openssh.com,aes256-ctr,aes192-ctr,aes128-ctr,aes256-cbc,aes192-cbc,"
       "aes128-cbc,twofish-cbc,3des-cbc,none\n"},
      {"Compressions none,zlib",
       [](Config c) { return c.Compressions == L"zlib@openssh.com,zlib,none"; }},
      {"Compressions zlib", [](Config c) { return c.Compressions == L"zlib"; }},
      {"AllowSHA-1AlgorithmsForRSAKeys no\nPublicKeyAlgorithms ssh-rsa,ssh-ed25519",
       [](Config c) { return c.PublicKeyAlgorithms == L"ssh-ed25519"; },
       "1 The option PublicKeyAlgorithms in file 'FILE' on line 2 has the following invalid "
       "algorithm(s): ssh-rsa.  Valid algorithms are rsa-sha2-512,rsa-sha2-256,ecdsa-sha2-nistp256,"
       "ecdsa-sha2-nistp384,ecdsa-sha2-nistp521,ssh-ed25519,ssh-rsa,ssh-dss\n"},
      {"HostKeyAlgorithms ssh-ed25519, rsa-sha2-512",
       [](Config c) { return c.HostKeyAlgorithms == L"ssh-ed25519,rsa-sha2-512"; }},
      {"MACs {\n  hmac-sha2-256 ,hmac-sha1\n  hmac-sha2-512\n}",
       [](Config c) { return c.MACs == L"hmac-sha2-256,hmac-sha1,hmac-sha2-512"; }},
      {"AuthenticationsAllowed {passwd, publickey}",
       [](Config c) { return Join(c.AuthenticationsAllowed) == "publickey|"; },
       "1 The option AuthenticationsAllowed in file 'FILE' on line 1 has the following invalid "
       "entries: passwd\n"},
      {"AuthenticationsAllowed {}", [](Config c) { return c.AuthenticationsAllowed->IsEmpty(); },
       "1 The option AuthenticationsAllowed on line 1 : 'FILE' lets nobody log in over SSH\n"},
      {"EnabledTLSVersions 1.3,1.2=0,", [](Config) { return true; },
       "1 The option EnabledTLSVersions in file 'FILE' on line 1 has the following invalid "
       "entries: 1.3, \"\"\n"},
      {"HTTPSHardExpireTimeout 7d", [](Config c) { return c.HTTPSHardExpireTimeout == 7; },
       "1 The value '7d' on line 1 : 'FILE' is taken as 7 minutes.  This option knows no units\n"},
      {"SFTPVirtualDirectories {Alias \"far\" {Protocol SFTP RemoteHost h RemotePort 22 "
       "RemoteUsername u RemotePassword \"p\" RemoteDirectory \"/\" AllowUsers{*}}}",
       [](Config c) { return c.SFTPVirtualDirectories->front().remote.password == L"\"p\""; },
       "1 The quotes in RemotePassword of the virtual root 'far' are taken as part of the "
       "password. Write it without them; it can hold no blanks\n"},
      {"AccessControl {login{AllowUsers{*}} sftp{AllowUsers{*}}}\n\naccesscontrol {\n "
       "login{AllowUsers{root, !bob}} sftp{AllowUsers{*}}}",
       [](Config) { return true; },
       "1 The option AccessControl on line 3 : 'FILE' replaces the one on line 1\n"
       "1 Warning on line 4 in file 'FILE': Parse ACL: Could not resolve user name !bob: User name "
       "not found\n"},
      {"FileExtensionsDenied {exe\nbat, *, a.b, com cmd, {cmd}}",
       [](Config c) {
         // A line end parts entries as a comma does, so 'exe' and 'bat' are two, but a blank
         // doesn't, which makes 'com cmd' a single bad one. The good entries are kept beside the
         // bad.
         return c.FileExtensionsDenied->Contains("exe") && c.FileExtensionsDenied->Contains("bat");
       },
       "1 The option FileExtensionsDenied in file 'FILE' on line 2 has the following invalid "
       "entries: *, a.b, com cmd, {cmd}\n"},
      {"PortForwardFilterTableV2 {{netmask 0.0.0.0/0, port 443, access allow}\n"
       "{netmask ::/0, access allow}}",
       [](Config) { return true; },
       "1 The option PortForwardFilterTableV2 on line 1 : 'FILE' allows all addresses of IPv6, but "
       "only some of IPv4.  A client that is refused by IPv4 may come by IPv6\n"},
      {"LogFolder = /var/log/tervox", [](Config) { return true; },
       "1 Malformed statement on line 1 in file 'FILE'\nConfiguration options may be separated by "
       "spaces or tabs (option_name option_value)\n"},
      {"ConnectionFilterTableV2 {{ip 10.1.2.3}}", [](Config) { return true; },
       "1 The option ConnectionFilterTableV2 on line 1 : 'FILE' allows nothing, for what no entry "
       "matches is refused\n"},
      {"ConnectionFilterTableV2 {{ip 0.0.0.0, access allow}}", [](Config) { return true; },
       "1 The option ConnectionFilterTableV2 on line 1 : 'FILE' allows nothing, for what no entry "
       "matches is refused\n"},
      {"ConnectionFilterTableV2 {{host a.test} {netmask 0.0.0.0/0, access allow}}\n"
       "PortForwardFilterTableV2 {{netmask ::/0, access allow}}",
       [](Config) { return true; },
       "1 The option ConnectionFilterTableV2 on line 1 : 'FILE' allows all addresses but those of "
       "IPv6, which it refuses.  An entry with netmask ::/0 lets them in\n"
       "1 The option PortForwardFilterTableV2 on line 2 : 'FILE' allows all addresses but those of "
       "IPv4, which it refuses.  An entry with netmask 0.0.0.0/0 lets them in\n"},
      {"ConnectionFilterTableV2 {{netmask ::/0, access allow} {ip 10.1.2.3, access allow}}",
       [](Config) { return true; },
       "1 The option ConnectionFilterTableV2 on line 1 : 'FILE' allows all addresses of IPv6, but "
       "only some of IPv4.  A client that is refused by IPv4 may come by IPv6\n"},
      {"ConnectionFilterTableV2 {{netmask ::/0, access deny} {netmask 0.0.0.0/0, access allow}}",
       [](Config) { return true; }},
      {"SubsystemList {sftp=/usr/lib/sftp-server}", [](Config) { return true; },
       "1 SubsystemList replaces the server's own SFTP, whose rules for files, such as "
       "SFTPVirtualDirectories and triggers, don't hold for other programs\n"},
      {"EnableUserDatabase yes\nUserDatabaseFile /none", [](Config) { return true; },
       "1 The option EnableUserDatabase has no effect without UserDatabaseLocalUserName\n"},
      {"UserDatabaseLocalUserName no-such-user", [](Config) { return true; },
       "1 The option UserDatabaseLocalUserName in file 'FILE' on line 1 has the following invalid "
       "entries: no-such-user\n"
       "1 The option UserDatabaseLocalUserName has no effect without EnableUserDatabase\n"},
      {"EnableUserDatabase yes\nUserDatabaseFile /none\nUserDatabaseLocalUserName root\n"
       "AccessControl {login{AllowUsers{*} AllowGroups{root}}\n sftp{AllowUsers{*}}\n"
       "scp{AllowGroups{daemon, root}}}\nSFTPVirtualDirectories {\n"
       "Alias \"a\" {Directory \"/\" AllowGroups{root} AllowUsers{*:perm={list}}}\n"
       "Alias \"b\" {Directory \"/\" AllowGroups{root, ALL_INTERNAL_USERS}}\n"
       "Alias \"c\" {Directory \"/\" AllowGroups{root} DenyGroups{ALL_INTERNAL_USERS}}}",
       [](Config) { return true; },
       "1 'root' on line 4 : 'FILE' restricts nobody: '*' is allowed beside it, and any user in "
       "one of the lists is allowed\n"
       "1 What the group 'root' is allowed on line 8 : 'FILE' is allowed to all internal users, as "
       "their account 'root' is a member.  If you mean that, allow it to the group "
       "ALL_INTERNAL_USERS, too\n"
       "1 What the group 'root' is allowed on line 4 : 'FILE' is allowed to all internal users, as "
       "their account 'root' is a member.  If you mean that, allow it to the group "
       "ALL_INTERNAL_USERS, too\n"},
      {"EnableUserDatabase yes\nUserDatabaseFile /none\nUserDatabaseLocalUserName root",
       [](Config) { return true; },
       "1 All internal users may use the shell of 'root', as UserDatabaseLocalUserName names that "
       "account.  An account of their own, with the shell /usr/sbin/nologin, gives them none\n"},
      {"EnableUserDatabase yes\nUserDatabaseFile /none\nUserDatabaseLocalUserName bin\n"
       "SFTPVirtualDirectories {\nAlias \"a\" {Directory \"/\" AllowUsers{bin, daemon}}}",
       [](Config) { return true; },
       "1 What 'bin' is allowed on line 5 : 'FILE' is allowed to all internal users, as that is "
       "their account.  If you mean that, allow it to the group ALL_INTERNAL_USERS, too\n"},
      {"SubconfigurationUserMap {\n{groups{nogroup} path\"/dev/null\"}\n"
       "{users{daemon, nobody} path\"/dev/null\"}}",
       [](Config) { return true; },
       "1 The entry for 'nobody' on line 3 : 'FILE' has no effect, for the first entry that "
       "matches "
       "counts, and an earlier one does\n"},
      {"SFTPVirtualDirectories {\n"
       "Alias \"a\" {Directory \"/\" AllowUsers{root:perm={read}, bin:perm={read}}\n"
       "AllowGroups{root}}\n"
       "Alias \"b\" {Directory \"/\" AllowUsers{root:perm={read}} AllowGroups{root:perm={list}}}}",
       [](Config) { return true; },
       "1 The permissions of 'root' on line 2 : 'FILE' take nothing away, for those of 'root' are "
       "added to them\n"},
      {"ConnectionLimit 0", [](Config) { return true; },
       "1 ConnectionLimit 0 lets nobody in.  Without a limit it is -1\n"},
      {"UploadCommand /bin/bash -lc \"scan $1 $HOME $Date $Protocol\" - $Filepath\n"
       "DownloadCommand /bin/tar -c $Filepath\nLogoutCommand /bin/su ann -c \"scan $filepath\"\n"
       "FailedAuthCommand /bin/sh -c \"note $ShortUsername $SessionID\"",
       [](Config) { return true; },
       "1 LogoutCommand has a shell run what stands for $filepath, which a client may choose.  "
       "Write \"$1\" in its place, and add - \"$filepath\" behind the text\n"
       "1 FailedAuthCommand has a shell run what stands for $ShortUsername, which a client may "
       "choose.  Write \"$1\" in its place, and add - \"$ShortUsername\" behind the text\n"},
      {"UploadCommand /bin/scan $Filepath || rm\nLoginCommand /bin/note '$User'\n"
       "DownloadCommand /bin/sh -c \"cd / && ls $1\" - \"$User\"\n"
       "LogoutCommand /bin/sh -c \"echo $Filename\"",
       [](Config) { return true; },
       "1 LoginCommand runs its program without a shell, so ''$User'' is an argument like any "
       "other\n"
       "1 LogoutCommand has a shell run what stands for $Filename, which a client may choose.  "
       "Write \"$1\" in its place, and add - \"$Filename\" behind the text\n"
       "1 UploadCommand runs its program without a shell, so '||' is an argument like any other\n"},
      {"EnvironmentVariableFilter {LANG LC_*}\nSubsystemList {sftp=internal-sftp, a=b}\n"
       "HTTPSRedirectHostname https://files.test/\nFTPSAlternatePASVAddress files.test\n"
       "FTPSUseAlternatePASVAddress yes",
       [](Config c) {
         // A refused value counts as not given. That leaves the host name empty, and
         // FTPSUseAlternatePASVAddress is reported as having no effect, though an address was
         // written for it.
         return Join(c.SubsystemList) == "a=b|" && c.HTTPSRedirectHostname->IsEmpty();
       },
       "1 The option EnvironmentVariableFilter in file 'FILE' on line 1 has the following invalid "
       "entries: LANG LC_*\n"
       "1 The option SubsystemList in file 'FILE' on line 2 has the following invalid entries: "
       "sftp=internal-sftp\n"
       "1 The option HTTPSRedirectHostname in file 'FILE' on line 3 has the following invalid "
       "entries: https://files.test/\n"
       "1 The option FTPSAlternatePASVAddress in file 'FILE' on line 4 has the following invalid "
       "entries: files.test\n"
       "1 The option FTPSUseAlternatePASVAddress has no effect without FTPSAlternatePASVAddress\n"},
      {"DenyHostAfterFailureTime 0", [](Config c) { return c.DenyHostAfterFailureTime == 1; },
       "1 Option value on line 1 : 'FILE' is out of range.  Using value of 1\n"},
      {"PublicKeyFolder $HOME/.ssh/authorized_keys\nUserDatabaseHomeDirectory /srv/home/%u",
       [](Config) { return true; },
       "1 The option PublicKeyFolder on line 1 : 'FILE' names a file where a folder is wanted, "
       "so no key opens an account\n"
       "1 '%u' in the path '/srv/home/%u' on line 2 : 'FILE' stands for itself.  The variables are "
       "$USER and $HOME, and each is replaced once\n"
       "1 The option UserDatabaseHomeDirectory on line 2 : 'FILE' has no $USER, so all users of "
       "the database share one home directory\n"},
      {"DenyUsersFile '/etc/denied'", [](Config c) { return c.DenyUsersFile == L"/etc/denied"; },
       "1 The option DenyUsersFile has no effect without EnableDenyUsers\n"},
      {"DenyHostAfterFailure yes\nEnableDenyUsers yes", [](Config) { return true; },
       "1 The option EnableDenyUsers has no effect without DenyUsersFile\n"
       "1 The option DenyHostAfterFailure has no effect without DenyHostsTemporarily or "
       "DenyHostsFile\n"},
      {"FTPSPassivePortRangeMinimum 50000\nFTPSAlternatePASVAddress 10.1.2.3",
       [](Config) { return true; },
       "1 The option FTPSPassivePortRangeMinimum has no effect without FTPSEnablePassivePortRange\n"
       "1 The option FTPSAlternatePASVAddress has no effect without FTPSUseAlternatePASVAddress\n"},
      {"FTPSUseAlternatePASVAddress yes", [](Config) { return true; },
       "1 The option FTPSUseAlternatePASVAddress has no effect without FTPSAlternatePASVAddress\n"},
      {"ConnectionFilterTable {{ip 10.1.2.3, access allow}}\n"
       "ConnectionFilterTableV2 {{ip 10.1.2.3, access allow}}\n"
       "PortForwardFilterTable {{ip 10.1.2.3, access allow}}\nPortForwardFilterTableV2 {}\n"
       "FileExtensionsAllowed {txt}\nFileExtensionsDenied {exe}",
       [](Config) { return true; },
       "1 The option ConnectionFilterTable has no effect beside ConnectionFilterTableV2\n"
       "1 The option PortForwardFilterTable has no effect beside PortForwardFilterTableV2\n"
       "1 The option FileExtensionsAllowed has no effect beside FileExtensionsDenied\n"},
      {"FTPSIdentVersion \"Our files\"",
       [](Config c) { return c.FTPSIdentVersion == L"Our files"; }, ""},
      {"ConnectionFilterTable {}", [](Config c) { return !c.ConnectionFilterTableV2->IsEmpty(); },
       ""},
      {"ChrootUsers {*, root, no-such-user}",
       [](Config c) { return c.ChrootUsers->GetCount() == 3; },
       "1 Warning on line 1 in file 'FILE': Parse Chroot: Could not resolve user name "
       "no-such-user: "
       "User not found\n"},
      {"ChrootUsers {such-no,\nno-such}", [](Config c) { return c.ChrootUsers->GetCount() == 2; },
       "1 Warning on line 1 in file 'FILE': Parse Chroot: Could not resolve user name such-no: "
       "User "
       "not found\n"
       "1 Warning on line 2 in file 'FILE': Parse Chroot: Could not resolve user name no-such: "
       "User "
       "not found\n"},
      {"ChrootGroups {*}", [](Config c) { return c.ChrootGroups->GetCount() == 1; },
       "1 Warning on line 1 in file 'FILE': Parse Chroot: Could not resolve group name *: Group "
       "not "
       "found\n"},
      {"AuthenticationsAllowed {password}\nAuthenticationsRequired {password, publickey, gssapi}",
       [](Config c) { return c.AuthenticationsRequired->GetCount() == 3; },
       "1 The following methods on the required authentications list are not on the allowed "
       "authentications list: publickey, gssapi\n"},
  };
  for (const auto& c : cases) {
    // The log belongs to the fixture and outlives the row, so lines of earlier rows would be
    // compared as well.
    log_->texts.clear();
    KovelConfig config;
    EXPECT_EQ(Load(config, c.text), "") << c.text;
    // Judges the options as loaded, so it comes after Load(), and before the log is compared,
    // which has to hold its lines too.
    config.WarnOfUselessLimits();
    EXPECT_TRUE(c.isSet(config)) << c.text;
    EXPECT_EQ(Join(log_->texts), AtPath(c.log)) << c.text;
  }
}

// An option that is missing takes its value from a related one, but what is given for the option
// itself wins: ListenV4Addresses fills ListenAddresses with Port behind the address, and is
// ignored once ListenAddresses is there. In that list an address without a port gets 22,
// '[::1]:23' keeps its own, and a host name stays as it is.
TEST_F(KovelTest, WhatIsNotGivenFollowsFromOtherOptions) {
  const struct {
    const char* text;
    std::string (*get)(const KovelConfig&);
    // Join() puts a '|' behind each entry, so an empty text means an empty list.
    const char* value;
  } cases[] = {
      {"ListenV4Addresses {10.0.0.1}\nPort 2022",
       [](const auto& c) { return Join(c.ListenAddresses); }, "10.0.0.1:2022|"},
      {"ListenAddresses {10.0.0.1, [::1]:23, host}\nListenV4Addresses {10.0.0.2}",
       [](const auto& c) { return Join(c.ListenAddresses); }, "10.0.0.1:22|[::1]:23|host|"},
      {"HostKeyFilename /a", [](const auto& c) { return Join(c.HostKeyFilenames); }, "/a|"},
      {"HostKeyFilename /a\nHostKeyFilenames {/b}",
       [](const auto& c) { return Join(c.HostKeyFilenames); }, "/b|"},
      {"", [](const auto& c) { return Join(c.X11ListenAddresses); }, "127.0.0.1|"},
      {"X11UseLocalhost no", [](const auto& c) { return Join(c.X11ListenAddresses); }, "0.0.0.0|"},
      {"ConnectionFilterTable { {ip 10.1.2.3} }",
       [](const auto& c) { return Join(c.ConnectionFilterTableV2); }, "I,deny,10.1.2.3,0|"},
      {"PortForwardFilterTable {}", [](const auto& c) { return Join(c.PortForwardFilterTableV2); },
       ""},
      {"PortForwardFilterTable {}\nPortForwardFilterTableV2 { {ip 10.1.2.3, port 22} }",
       [](const auto& c) { return Join(c.PortForwardFilterTableV2); }, "I,deny,10.1.2.3,22|"},
      {"IdleTimeout 60\nFTPSIdleTimeout 0",
       [](const auto& c) {
         // IdleTimeout reaches SSH2IdleTimeout, which is not given. The 0 of FTPSIdleTimeout is a
         // value and not a gap, so it stays, and HTTPSIdleTimeout keeps 600 in spite of the 60.
         return std::to_string(c.SSH2IdleTimeout) + " " + std::to_string(c.FTPSIdleTimeout) + " " +
                std::to_string(c.HTTPSIdleTimeout);
       },
       "60 0 600"},
  };
  for (const auto& c : cases) {
    KovelConfig config;
    EXPECT_EQ(Load(config, c.text), "") << c.text;
    EXPECT_EQ(c.get(config), c.value) << c.text;
  }
}

// An empty table would refuse everything.
TEST_F(KovelTest, WithoutFilterTablesAllIsAllowed) {
  KovelConfig config;
  EXPECT_EQ(Load(config, "Port 22"), "");
  for (const auto* table : {&config.ConnectionFilterTableV2, &config.PortForwardFilterTableV2}) {
    // The address comes from a block reserved for documentation, so an entry for all addresses has
    // to be what lets it in.
    const ResolvedHost host{{}, {CreateInternetAddressFromText("192.0.2.1", 0)}, {}};
    EXPECT_EQ(table->CreateFilterList(0).Check(host, 22).answer, FilterAnswer::Allowed);
  }
}

TEST_F(KovelTest, FailuresNameTheirPlace) {
  const struct {
    const char* text;
    // A list fails only when no valid entry is left: 'Compressions lzma' ends here, whereas
    // 'Ciphers none-such,aes128-ctr' above loads with a line in the log. Case counts in such
    // entries, so 'Password' is not 'password'.
    const char* message;
  } cases[] = {
      {"Port 23\n\nPort23 1",
       "Unknown option specified on line 3 : 'FILE'.\nCheck spelling of the option name or use '#' "
       "to indicate comments\n"},
      {"Port 70000", "Error on line 1 in file 'FILE': Numerical result out of range\n"},
      {"Port 08", "Error on line 1 in file 'FILE': Invalid argument\n"},
      {"LogFilesMaintained 10y", "Error on line 1 in file 'FILE': Invalid argument\n"},
      {"DefaultUmask 088", "Error on line 1 in file 'FILE': Invalid argument\n"},
      {"DefaultUmask 1000", "Error on line 1 in file 'FILE': Bad default umask 1000\n"},
      {"RestrictSFTPToHome yes\nSFTPVirtualDirectories {Unrestricted {AllowUsers{*}}}",
       "Error on line 2 in file 'FILE': RestrictSFTPToHome and SftpVirtualDirectories may not be "
       "used together\n"},
      {"SFTPVirtualDirectories {Unrestricted {AllowUsers{*}}}\n\nRestrictSFTPToHome yes",
       "Error on line 3 in file 'FILE': RestrictSFTPToHome and SftpVirtualDirectories may not be "
       "used together\n"},
      {"\nCompressions lzma",
       "The option Compressions in file 'FILE' on line 2 has no valid algorithms.  Valid "
       "algorithms are zlib@openssh.com,zlib,none\n"},
      {"Compressions +zlib,none",  // in sshd this adds to the defaults
       "The option Compressions in file 'FILE' on line 1 : '+zlib' can't change the defaults.  "
       "Name all algorithms that are to be allowed, of zlib@openssh.com,zlib,none\n"},
      {"HostKeyAlgorithms rsa,ed25519",
       "The option HostKeyAlgorithms in file 'FILE' on line 1 has no valid algorithms.  Valid "
       "algorithms are rsa-sha2-512,rsa-sha2-256,ecdsa-sha2-nistp256,ecdsa-sha2-nistp384,"
       "ecdsa-sha2-nistp521,ssh-ed25519,ssh-rsa,ssh-dss\n"},
      {"AuthenticationsAllowed {Password}",
       "Error on line 1 in file 'FILE': The option 'AuthenticationsAllowed' has no valid entry.  "
       "Valid ones are password, publickey, keyboard-interactive, gssapi-with-mic, gssapi-keyex, "
       "gssapi, none\n"},
      {"AccessControl {login{AllowUsers{*} DenyGroups{*}}}",
       "Error on line 1 in file 'FILE': All ('*') access can only be set for AllowUsers and "
       "DenyUsers (ex. Login{ AllowUsers{*} "
       "})\n"},
  };
  for (const auto& c : cases) {
    KovelConfig config;
    EXPECT_EQ(Load(config, c.text), AtPath(c.message)) << c.text;
  }
  // A file that can't be opened has no line to name, so the message gives its path and the reason
  // of the system.
  KovelConfig config;
  VReportMessageParams error;
  EXPECT_FALSE(config.Load(L"/none", error));
  EXPECT_EQ(VWideToLocale(error.GetText()),
            "Unable to open the config file: '/none' : No such file or directory\n");
}

TEST_F(KovelTest, HyphensInOptionNamesMayBeLeftOut) {
  // The second spelling also shows that case doesn't count in names. Either way 2h become 2 * 3600
  // = 7200 seconds.
  for (const std::string name : {"KeyRe-ExchangeTimeout", "keyreexchangetimeout"}) {
    KovelConfig config;
    EXPECT_EQ(Load(config, name + " 2h"), "");
    EXPECT_EQ(config.KeyReExchangeTimeout, 7200);
  }
}

// Has the options kept in a store within the test's folder. The constructor sets its root, so each
// test begins with a store of its own that is still empty.
class SettingsStoreTest : public KovelTest {
 protected:
  SettingsStoreTest() { UseStore(); }

  // Separate from the constructor, because a test may point the root elsewhere for a while and
  // then come back.
  void UseStore() { SetProfileStoreRoot(InFolder("store").c_str()); }
  std::string ReadStore() { return ReadTestFile(folder_ / "store/Server.ini"); }
};

TEST_F(SettingsStoreTest, KeepsAndReloadsTheConfiguration) {
  SetProfileStoreRoot(L"");
  KovelConfig written;
  EXPECT_EQ(Load(written,
                 "Port 2022\nConnectionLimit -2\nKeepAlive no\nSSH2IdleTimeout 0\n"
                 "MaximumAuthenticationRetries 7\nIdentProduct A b\nDefaultUmask 22\n"
                 "ChrootUsers {root}\nConnectionFilterTableV2 {{ip 10.1.2.3}}\n"
                 "DenyHostsWhiteList {{ip 10.1.2.3}}\nFileExtensionsAllowed {txt}\n"
                 "InvalidFilepathCharacters {0x3a}\nSyslogFacility LOG_LOCAL7\n"
                 "EnabledTLSVersions 1.3=0\nUserDatabaseFile /none\nLoginCommand run\n"),
            "");
  UseStore();
  // The key is a temporary and is released at the end of this statement, before the file is read.
  written.SaveToKey(*OpenProfileStore()->OpenSubKey(L"Server"));
  const std::string stored = ReadStore();

  KovelConfig read;
  VReportMessageParams error;
  EXPECT_TRUE(read.Load(L"", error));
  // Loading a complete store must not alter it.
  EXPECT_EQ(ReadStore(), stored);
  // Writing back what was read has to give the same text. An option that got lost or changed on
  // the way would show here, without a check for each.
  EXPECT_EQ(Store(read), stored);
  EXPECT_EQ(read.Port, 2022);
  EXPECT_EQ(read.GetTriggers(TriggerEvent::Login).size(), 1u);
}

TEST_F(SettingsStoreTest, CanDoWithoutCredentials) {
  KovelConfig config;
  for (const bool isEnabled : {false, true}) {
    // The round without credentials comes first, while the store has no such entry yet. The other
    // way round, one left over from the round before could be found.
    EnableStoredCredentials(config, isEnabled);
    config.SaveToKey(*OpenProfileStore()->OpenSubKey(L"Server"));
    EXPECT_EQ(ReadStore().find("Local User Name") != std::string::npos, isEnabled);
  }
}

TEST_F(SettingsStoreTest, GetsTheDefaultsOfWhatItLacks) {
  {
    // The block ends the life of the key before Load() opens the same store.
    const auto key = OpenProfileStore()->OpenSubKey(L"Server");
    key->WriteDword(L"Maximum Authentication Retries", 0);
    key->WriteDword(L"Authentication Timeout", 0);
    key->WriteDword(L"Use UNIX Format For SFTP File Listing", 0);
    key->WriteMultiString(L"FTPS Explicit Listen Addresses", {L"10.0.0.1"});
    key->WriteString(L"FTPS Certificate Path", L"/cert");
  }
  KovelConfig config;
  VReportMessageParams error;
  EXPECT_TRUE(config.Load(L"", error));
  // The store is stricter than a file here: 0 becomes 1, and for the timeout below 30, where a
  // file may set both to 0.
  EXPECT_EQ(config.MaximumAuthenticationRetries, 1);
  EXPECT_EQ(config.AuthenticationTimeout, 30);
  // A stored 0 is a value, so the default must not replace it.
  EXPECT_FALSE(config.UseUNIXFormatForSFTPFileListing);
  EXPECT_EQ(Join(config.X11ListenAddresses), "127.0.0.1|");
  // The list of addresses and the single certificate path become entries that hold both, with port
  // 21 added to the address. The size is asserted first, because front() of an empty list is
  // undefined.
  ASSERT_EQ(config.FTPSExplicitListenAddressesV2->size(), 1u);
  EXPECT_EQ(config.FTPSExplicitListenAddressesV2->front().address, L"10.0.0.1:21");
  EXPECT_EQ(config.FTPSExplicitListenAddressesV2->front().certificatePath, L"/cert");
  // Load() also writes the defaults of missing options back to the store. The number is
  // hexadecimal: 0x16 is port 22.
  EXPECT_NE(ReadStore().find("D:\"Port\"=00000016\n"), std::string::npos);
}

TEST_F(SettingsStoreTest, RefusesWhatAFileCouldNotHold) {
  const struct {
    std::function<void(VProfileKey&)> write;
    // There is no line to point to, so these messages name the option as the store spells it, or
    // the bad value. The mask is written as octal 01000, which is 512, and is shown in octal
    // again.
    const char* message;
  } cases[] = {
      {[](auto& key) { key.WriteDword(L"Default Umask", 01000); }, "Bad default umask 1000\n"},
      {[](auto& key) {
         key.WriteMultiString(L"Connection Filter Table V2", {L"N,deny,10.0.0.0/x,0"});
       },
       "Invalid filter type or missing address found in filter: N,deny,10.0.0.0/x,0\n"},
      {[](auto& key) { key.WriteString(L"Compressions", L"lzma"); },
       "The option 'Compressions' has no valid entry.  Valid ones are "
       "zlib@openssh.com,zlib,none\n"},
      {[](auto& key) { key.WriteMultiString(L"Authentications Allowed", {L"passwd"}); },
       "The option 'Authentications Allowed' has no valid entry.  Valid ones are password, "
       "publickey, keyboard-interactive, gssapi-with-mic, gssapi-keyex, gssapi, none\n"},
  };
  for (const auto& c : cases) {
    // The bad value of the row before would otherwise still be there and could fail the load in
    // place of this one.
    std::filesystem::remove_all(folder_ / "store");
    c.write(*OpenProfileStore()->OpenSubKey(L"Server"));
    KovelConfig config;
    VReportMessageParams error;
    EXPECT_FALSE(config.Load(L"", error));
    EXPECT_EQ(VWideToLocale(error.GetText()), c.message);
  }
}

// Values behind the bad line are lost, so a confined user might see the whole file system.
TEST_F(SettingsStoreTest, RefusesAKeyThatIsNotWhole) {
  // A key has its values in an .ini file and its subkeys in a folder of the same name, so an entry
  // of this list has a file that can be damaged while Server.ini is in order.
  const std::string addresses = folder_ / "store/Server/HTTPS Listen Addresses";
  std::filesystem::create_directories(addresses);
  for (const std::string& file :
       {folder_ / "store/Server.ini", addresses + "/Listen Address [0].ini"}) {
    WriteTestFile(file, "# of mine\nD:\"Restrict SFTP To Home\"=00000001\n");
    KovelConfig config;
    VReportMessageParams error;
    EXPECT_FALSE(config.Load(L"", error));
    EXPECT_EQ(VWideToLocale(error.GetText()),
              "Invalid entry on line 1 of the settings store file '" + file + "'\n");
    // Only one of the two files may be bad in a round, or the error could come from the wrong one.
    std::filesystem::remove(file);
  }
  const std::string server = folder_ / "store/Server.ini";
  EXPECT_FALSE(std::filesystem::exists(server));  // nothing was saved

  // 'S:' marks a text, but this option is stored as a number with 'D:'. Were the entry taken for
  // missing, the default would count instead, and the restriction that somebody meant to set would
  // be gone without a word.
  const std::string text = "S:\"Restrict SFTP To Home\"=yes\n";
  WriteTestFile(server, text);
  KovelConfig config;
  VReportMessageParams error;
  EXPECT_FALSE(config.Load(L"", error));
  EXPECT_EQ(VWideToLocale(error.GetText()),
            "The value 'Restrict SFTP To Home' of the settings store "
            "file '" +
                server + "' has another type than the option\n");
  // The refused load has written no default over the bad value, so it can still be found and
  // corrected.
  EXPECT_EQ(ReadTestFile(server), text);
}
