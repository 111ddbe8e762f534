#include "tests/config/items/ItemsFixture.h"

// FILE stands for the path of the configuration file, AT for the beginning of messages that only
// give a reason.
TEST_F(ItemsTest, RefusalsSayWhatAndWhere) {
  const std::string malformed =
      "Malformed statement on line 1 in file 'FILE'\nConfiguration options may be separated by "
      "spaces or tabs (option_name option_value)\n";
  const std::string lists =
      "' on line 1 in file 'FILE'\nValid access allow or deny types are AllowUsers, AllowGroups, "
      "DenyUsers,\nand DenyGroups\n";
  const struct {
    std::string text;
    std::string message;
  } cases[] = {
      {"AccessControl {login}", malformed},
      {"AccessControl {login{ann}}", malformed},
      {"AccessControl {{AllowUsers{*}}}", malformed},
      {"AccessControl {\n login{Allow{*}}}",
       "Unknown access allow or deny 'Allow' on line 2 in file 'FILE'\nValid access allow or deny "
       "types are AllowUsers, AllowGroups, DenyUsers,\nand DenyGroups\n"},
      {"AccessControl {login AllowUsers{*}}",
       "Unknown access type 'loginAllowUsers' on line 1 in file 'FILE'\nValid access types are "
       "Login, Sftp, Scp, Ftps, Https, Shell,\nPortForwarding, RemotePortForwarding, and "
       "RemoteExecution\n"},
      {"SFTPCommandControl {chmod{AllowUsers{*}}}",
       "Unknown access type 'chmod' on line 1 in file 'FILE'\nValid access types are Setstat, "
       "Fsetstat, Rmdir, Remove, Rename, and Link\n"},

      {"SFTPVirtualDirectories {Alias \"a\"}", malformed},
      {"SFTPVirtualDirectories {Alias \"a\" {Directory \"/\"\n AllowUsers ann\n}\n}",
       "Malformed statement on line 2 in file 'FILE'\nConfiguration options may be separated by "
       "spaces or tabs (option_name option_value)\n"},
      {"SFTPVirtualDirectories {Root {}}",
       "AT Unknown root type should be Unrestricted or Alias\n"},
      {"SFTPVirtualDirectories {Alias \" {}}", "AT Alias name must be enclosed in quotes\n"},
      {"SFTPVirtualDirectories {Alias \"\" {}}", "AT Alias name must not be empty\n"},
      {"SFTPVirtualDirectories {Alias \"a:b\" {}}",
       "AT Alias name must not contain a \\ / : * ? \" < > or |.\n"},
      {"SFTPVirtualDirectories {Alias \".\" {}}", "AT Alias name must not be . or ..\n"},
      {"SFTPVirtualDirectories {Alias \"..\" {}}", "AT Alias name must not be . or ..\n"},
      {"SFTPVirtualDirectories {Unrestricted{}, unrestricted{}}",
       "AT Duplicate Unrestricted block, which must be unique\n"},
      {"SFTPVirtualDirectories {Alias \"a\" {Directory \"/\"} Alias \"a\" {Directory \"/\"}}",
       "AT Duplicate Alias name a, which must be unique\n"},
      {"SFTPVirtualDirectories {\n Alias \"a\" {Directory \"/\"}\n\n Alias \"b\" {\n Directory /b "
       "}\n}",
       "Error on line 4 in file 'FILE': Directory must be enclosed in quotes\n"},
      {"SFTPVirtualDirectories {Alias \"a\" {Protocol FTP}}",
       "AT Unknown Protocol set for virtual root\n"},
      {"SFTPVirtualDirectories {Alias \"a\" {AllowUsers{*}}}", "AT Directory key word missing\n"},
      {"SFTPVirtualDirectories {Alias \"a\" {Directory \"\" AllowUsers{\"}}}",
       "AT Directory must be enclosed in quotes\n"},
      {"SFTPVirtualDirectories {Alias \"a\" {Protocol SFTP Directory \"/\"}}",
       "AT No remote host set for the remote virtual root\n"},
      {"SFTPVirtualDirectories {Alias \"a\" {Protocol SFTP RemoteHost h RemotePort 70000 }}",
       "AT Numerical result out of range\n"},
      {"SFTPVirtualDirectories {Alias \"a\" {Protocol SFTP RemoteHost h RemotePort ssh }}",
       "AT Invalid argument\n"},
      {"SFTPVirtualDirectories {Alias \"a\" {Protocol SFTP RemoteHost h RemotePort 22 "
       "RemoteUsername u RemotePassword p AllowUsers{*}}}",
       "AT No remote directory set for the remote virtual root\n"},
      {"SFTPVirtualDirectories {Unrestricted {Allow{*}}}",
       "Unknown access allow or deny 'Allow" + lists},
      {"SFTPVirtualDirectories {Unrestricted {AllowUsers{ann:perm=read}}}",
       "Invalid SFTP virtual directory format on line 1 in file 'FILE'\n"},
      {"SFTPVirtualDirectories {\nUnrestricted {AllowUsers{ann:root}}\n}\n",
       "Unknown SFTP virtual directory parameter on line 2 in file 'FILE'\n"},
      {"SFTPVirtualDirectories {Unrestricted {AllowUsers{ann:home\n perm={read}}}}",
       "Unknown SFTP virtual directory parameter on line 2 in file 'FILE'\n"},
      {"SFTPVirtualDirectories {Unrestricted {AllowUsers{ann:home={read,list}}}}",
       "Unknown SFTP virtual directory parameter on line 1 in file 'FILE'\n"},
      {"SFTPVirtualDirectories {Unrestricted {AllowUsers{ann\n :perm={read}}}}",
       "Unknown SFTP virtual directory parameter on line 2 in file 'FILE'\n"},
      {"SFTPVirtualDirectories {Unrestricted {AllowUsers{ann:perm={read,home}}}}",
       "Unknown SFTP virtual directory permission on line 1 in file 'FILE'\nValid permissions are "
       "read, write, deletefile, list, create, deletedir, all,\nallfile, alldir\n"},
      {"SFTPVirtualDirectories {Unrestricted {AllowUsers{ann:perm={}:perm={all}}}}",
       "Unsupported multiple specifications of SFTP virtual directory permission on line 1 in file "
       "'FILE'\n"},
      // If a deny entry were left out, its groups could get in.
      {"SFTPVirtualDirectories {Unrestricted {DenyGroups{*}}}",
       "AT All ('*') access can only be set for AllowUsers and DenyUsers (ex. Login{ AllowUsers{*} "
       "})\n"},

      {"SubconfigurationNetworkMap {{Subnet 10.0.0.0/8, /p}}",
       "AT The following location subconfiguration was invalid: 'Subnet 10.0.0.0/8, /p'\n"},
      {"SubconfigurationNetworkMap { IP 10.1.2.3, /p }",
       "The entry 'IP 10.1.2.3' on line 1 : 'FILE' must stand in braces of its own\n"},
      {"HTTPSListenAddresses { {address 1.2.3.4} address 1.2.3.5 }",
       "The entry 'address 1.2.3.5' on line 1 : 'FILE' must stand in braces of its own\n"},
      {"SubconfigurationNetworkMap {{IP 10.1.2.3, /p, IP 10.1.2.4, /q}}",
       "AT The following location subconfiguration was invalid: 'IP 10.1.2.3, /p, IP 10.1.2.4, "
       "/q'\n"},
      {"SubconfigurationNetworkMap {{IP 10.1.2.3, /p, comment lab, ip\t10.1.2.4, /q}}",
       "AT The following location subconfiguration was invalid: 'IP 10.1.2.3, /p, comment lab, "
       "ip\t10.1.2.4, /q'\n"},
      {"SubconfigurationUserMap {{users{ann} path\"/p\" users{bob} path\"/q\"}}",
       "AT The '{users{ann} path\"/p\" users{bob} path\"/q\"}' user subconfiguration was "
       "invalid\n"},
      {"SubconfigurationUserMap {{users{ann}}}",
       "AT The '{users{ann}}' user subconfiguration was invalid\n"},
      {"SubconfigurationUserMap {{users{ann} path\"/p}}",
       "AT The '{users{ann} path\"/p}' user subconfiguration was invalid\n"},
      {"SubconfigurationUserMap {\n{users{ann}}\n{users{bob} path\"/p\"}\n}",
       "Error on line 2 in file 'FILE': The '{users{ann}}' user subconfiguration was invalid\n"},

      {"HTTPSListenAddresses {{address 1.2.3.4:443, certificatepath}}",
       "AT Invalid listen address: address 1.2.3.4:443, certificatepath\n"},
      {"FTPSImplicitListenAddressesV2 {{address 1.2.3.4, requiredencryptionlevel high}}",
       "AT Invalid listen address: address 1.2.3.4, requiredencryptionlevel high\n"},
      {"ConnectionFilterTableV2 {{netmask 10.0.0.0/33, access deny}}",
       "AT Invalid filter type or missing address found in filter: netmask 10.0.0.0/33, access "
       "deny\n"},
      {"ConnectionFilterTableV2 {\n {ip 10.1.2.3\n}\n {ip 10.1.2.300,\n access deny\n}\n\n}",
       "Error on line 4 in file 'FILE': Invalid filter type or missing address found in filter: ip "
       "10.1.2.300, access deny\n"},
      {"ConnectionFilterTableV2 {{domain *.evil.test access deny}}",
       "AT Invalid filter type or missing address found in filter: domain *.evil.test access "
       "deny\n"},
      {"DenyHostsWhiteList {{host a.test}}",
       "AT Invalid white list entry - missing type: host a.test\n"},
  };
  for (auto c : cases) {
    if (c.message.starts_with("AT")) c.message.replace(0, 2, "Error on line 1 in file 'FILE':");
    const size_t file = c.message.find("FILE");
    if (file != std::string::npos) c.message.replace(file, 4, path_);
    EXPECT_EQ(Read(c.text), c.message) << c.text;
  }
}

TEST_F(ItemsTest, WhatIsLeftOutIsTold) {
  const struct {
    const char* text;
    std::vector<std::string> warnings;
  } cases[] = {
      {"DenyHostsWhiteList { 192.168.0.0/16, {ip 192.168.0.0/16}, 10.0.0.1 }",
       {"1 Warning on line 1 in file 'FILE': Invalid white list entry: I,192.168.0.0/16,\n",
        "1 The entry '192.168.0.0/16' on line 1 : 'FILE' must stand in braces of its own\n",
        "1 The entry '10.0.0.1' on line 1 : 'FILE' must stand in braces of its own\n"}},
      {"DenyHostsWhiteList a {{ip 10.0.0.1}\n}, ip 10.0.0.2",
       {"1 'a , ip 10.0.0.2' on line 2 : 'FILE' stands outside of the braces and has no effect\n"}},
      {"HTTPSListenAddresses { {address 1.2.3.4, certificate /c.p12} {address 1.2.3.5, cert /c} }",
       {"1 The word 'certificate' on line 1 : 'FILE' has no effect: its entry holds as if it "
        "weren't "
        "there\n",
        "1 The word 'cert' on line 1 : 'FILE' has no effect: its entry holds as if it weren't "
        "there\n"}},
      {"SubconfigurationNetworkMap {\n {netmask 10.0.0.0/8, /in}\n {netmask 0.0.0.0/0, /out}\n}",
       {"1 The entry for '0.0.0.0/0' on line 3 : 'FILE' is for all addresses but those of IPv6, "
        "which no entry names.  An entry with netmask ::/0 is for them\n"}},
      {"SubconfigurationNetworkMap {{netmask 0.0.0.0/0, /out} {netmask ::/0, /out}}", {}},
      {"PortForwardFilterTableV2 {\n {host a, access allow,\n  ports 80}\n}\n",
       {"1 The word 'ports' on line 3 : 'FILE' has no effect: its entry holds as if it weren't "
        "there\n"}},
      {"SubconfigurationUserMap {\n {user{bob} path\"/p\"}\n {users{user} path\"/q\"} }",
       {"1 The word 'user' on line 2 : 'FILE' has no effect: its entry holds as if it weren't "
        "there\n",
        "1 The subconfiguration '/p' on line 2 : 'FILE' names neither users nor groups, so it is "
        "for "
        "nobody\n"}},
      {"AccessControl { login{AllowUsers{*}} shell{DenyUsers{guest}} scp{DenyUsers{*}} }",
       {"1 The access list on line 1 : 'FILE' gives nobody these rights: shell, sftp, "
        "PortForwarding, RemotePortForwarding, RemoteExecution, ftps, https.  What isn't allowed "
        "is "
        "refused\n"}},
      {"AccessControl { login{AllowUsers{*}} shell{AllowGroups{root}} }",
       {"1 The access list on line 1 : 'FILE' gives nobody these rights: sftp, scp, "
        "PortForwarding, RemotePortForwarding, RemoteExecution, ftps, https.  What isn't allowed "
        "is refused\n"}},
      {"AccessControl { login{AllowGroups{root}} }",
       {"1 The access list on line 1 : 'FILE' gives nobody these rights: shell, sftp, scp, "
        "PortForwarding, RemotePortForwarding, RemoteExecution, ftps, https.  What isn't allowed "
        "is refused\n"}},
      {"SFTPCommandControl { remove{AllowUsers{*} DenyGroups{root}} }",
       {"1 The access list on line 1 : 'FILE' gives nobody these rights: setstat, fsetstat, rmdir, "
        "rename, link.  What isn't allowed is refused\n"}},
      {"SFTPVirtualDirectories { Unrestricted { AllowUsers{*} DenyUsers{guest:perm={write}} } }",
       {"1 The denial of 'guest' on line 1 : 'FILE' holds for the whole virtual directory, "
        "whatever permissions it names\n"}},
      {"SFTPVirtualDirectories { Alias \"home\" { Directory \"~\" AllowUsers{*} } }",
       {"1 The directory '~' on line 1 : 'FILE' is for nobody, as it begins with neither / nor a "
        "variable\n"}},
      {"SFTPVirtualDirectories { Alias \"a\" { Directory \"/home/%u\" AllowUsers{*} }\n"
       " Alias \"b\" { Directory \"$HOME/${USER}/$USER\" AllowUsers{*} }\n"
       " Alias \"c\" { Directory \"/100%/$Home/$User\" AllowUsers{*} } }",
       {"1 '%u' in the path '/home/%u' on line 1 : 'FILE' stands for itself.  The variables are "
        "$USER and $HOME, and each is replaced once\n",
        "1 '${USER}' in the path '$HOME/${USER}/$USER' on line 2 : 'FILE' stands for itself.  The "
        "variables are $USER and $HOME, and each is replaced once\n"}},
      {"SFTPVirtualDirectories { Unrestricted { AllowUsers{*, guest:perm={read,list}} } }",
       {"1 'guest:perm={read,list}' on line 1 : 'FILE' restricts nobody: '*' is allowed beside it, "
        "and any user in one of the lists is allowed\n",
        "1 The permissions in 'Unrestricted' on line 1 : 'FILE' have no effect. Those of the "
        "system's files hold there\n"}},
      {"ConnectionFilterTableV2 { {netmask 10.0.0.0/8, access allow}\n {ip 10.1.2.3}\n {ip "
       "1.2.3.4}\n"
       " {netmask 0.0.0.0/0, access allow} {host a.test} }",
       {"1 The entry for '10.1.2.3' on line 2 : 'FILE' has no effect, for the first entry that "
        "matches counts, and an earlier one does\n",
        "1 The entry for 'a.test' on line 4 : 'FILE' has no effect, for the first entry that "
        "matches "
        "counts, and an earlier one does\n"}},
      {"ConnectionFilterTableV2 { {netmask 192.168.7.0/2, access allow} {netmask ::/0} }\n"
       "DenyHostsWhiteList { {netmask 2001:db8:1::/4} {netmask 10.0.0.0/8} }\n"
       "SubconfigurationNetworkMap { {Netmask 10.1.2.3/255.255.0.0, /a} {Netmask ::/0, /b} }",
       {"1 The network '192.168.7.0/2' on line 1 : 'FILE' is all of 192.0.0.0/2\n",
        "1 The network '2001:db8:1::/4' on line 2 : 'FILE' is all of 2000::/4\n",
        "1 The network '10.1.2.3/255.255.0.0' on line 3 : 'FILE' is all of 10.1.0.0/16\n"}},
      {"ConnectionFilterTableV2 { {netmask 0.0.0.0/0} {ip 10.1.2.3, access allow} }",
       {"1 The entry for '10.1.2.3' on line 1 : 'FILE' has no effect, for the first entry that "
        "matches counts, and an earlier one does\n"}},
      {"SubconfigurationNetworkMap { {Netmask 10.0.0.0/8, /a} {Netmask 10.1.0.0/16, /b} }\n"
       "SubconfigurationUserMap { {users{*} path\"/c\"} {users{ann} path\"/d\"} }",
       {"1 The entry for '10.1.0.0/16' on line 1 : 'FILE' has no effect, for the first entry that "
        "matches counts, and an earlier one does\n",
        "1 The entry for '/d' on line 2 : 'FILE' has no effect, for the first entry that matches "
        "counts, and an earlier one does\n"}},
      {"SubconfigurationUserMap {\n{groups{b} users{ann} path\"/c\"}\n{users{b, "
       "\"ann\"}\npath\"/d\"}\n"
       "{groups{b} path\"/e\"} }",
       {"1 The entry for 'ann' on line 4 : 'FILE' has no effect, for the first entry that matches "
        "counts, and an earlier one does\n",
        "1 The entry for 'b' on line 5 : 'FILE' has no effect, for the first entry that matches "
        "counts, and an earlier one does\n"}},
      {"AccessControl { login{AllowUsers{*}} sftp{AllowUsers{*}} }", {}},
      {"AccessControl { login{DenyUsers{*} AllowUsers{root}} sftp{AllowUsers{*}} }",
       {"1 The access list on line 1 : 'FILE' gives nobody these rights: login, shell, scp, "
        "PortForwarding, RemotePortForwarding, RemoteExecution, ftps, https.  What isn't allowed "
        "is refused\n"}},
      {"SFTPVirtualDirectories { Alias \"a\" { Directory \"/\" AllowUsers{*:home} "
       "AllowGroups{daemon} } }",
       {"1 'daemon' on line 1 : 'FILE' restricts nobody: '*' is allowed beside it, and any user "
        "in "
        "one of the lists is allowed\n"}},
      {"SFTPVirtualDirectories { Unrestricted { AllowUsers{*} AllowGroups{root} } }",
       {"1 'root' on line 1 : 'FILE' restricts nobody: '*' is allowed beside it, and any user in "
        "one of the lists is allowed\n"}},
      {"AccessControl { login{AllowUsers{*}} shell{AllowUsers{*}}\n sftp{AllowUsers{*}} "
       "shell{AllowGroups{root}} }",
       {"1 'root' on line 2 : 'FILE' restricts nobody: '*' is allowed beside it, and any user in "
        "one of the lists is allowed\n"}},
      {"SFTPCommandControl { rename{AllowGroups{staff}} }",
       {"1 The access list on line 1 : 'FILE' gives nobody these rights: setstat, fsetstat, rmdir, "
        "remove, link.  What isn't allowed is refused\n"}},
      {"SFTPVirtualDirectories { Alias \"docs\" { Directory \"/\" DenyUsers{guest} } }",
       {"1 The virtual directory 'docs' on line 1 : 'FILE' is for nobody, as it allows nobody\n"}},
      {"AccessControl { login{AllowGroups{*, root}} sftp{AllowUsers{*}} }",
       {"1 Warning on line 1 in file 'FILE': All ('*') access can only be set for AllowUsers and "
        "DenyUsers (ex. Login{ AllowUsers{*} })\n"}},
  };
  for (auto c : cases) {
    log_->texts.clear();
    EXPECT_EQ(Read(c.text), "") << c.text;
    for (std::string& warning : c.warnings) warning.replace(warning.find("FILE"), 4, path_);
    EXPECT_EQ(log_->texts, c.warnings) << c.text;
  }
}
