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
      {"SFTPVirtualDirectories {Root {}}", "AT Unknown root type should be Unrestriced or Alias\n"},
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
      {"SFTPVirtualDirectories {Unrestricted {AllowUsers{ann:root}}}",
       "Unknown SFTP virtual directory parameter on line 1 in file 'FILE'\n"},
      {"SFTPVirtualDirectories {Unrestricted {AllowUsers{ann:perm={read,home}}}}",
       "Unknown SFTP virtual directory permission on line 1 in file 'FILE'\nValid permissions are "
       "read, write, deletefile, list, create, deletedir, all,\nallfile, alldir\n"},
      {"SFTPVirtualDirectories {Unrestricted {AllowUsers{ann:perm={}:perm={all}}}}",
       "Unsupported multiple specifications of SFTP virtual directory permission on line 1 in file "
       "'FILE'\n"},
      // Left out, it would open the root.
      {"SFTPVirtualDirectories {Unrestricted {DenyGroups{*}}}",
       "AT All ('*') access can only be set for AllowUsers and DenyUsers (ex. Login{ AllowUsers{*} "
       "})\n"},

      {"SubconfigurationNetworkMap {{Subnet 10.0.0.0/8, /p}}",
       "AT The following location subconfiguration was invalid: 'Subnet 10.0.0.0/8, /p'\n"},
      {"SubconfigurationNetworkMap { IP 10.1.2.3, /p }",
       "The entry 'IP 10.1.2.3' on line 1 : 'FILE' must stand in braces of its own\n"},
      {"HTTPSListenAddresses { {address 1.2.3.4} address 1.2.3.5 }",
       "The entry 'address 1.2.3.5' on line 1 : 'FILE' must stand in braces of its own\n"},
      {"SubconfigurationUserMap {{users{ann}}}",
       "AT The '{users{ann}}' user subconfiguration was invalid\n"},
      {"SubconfigurationUserMap {{users{ann} path\"/p}}",
       "AT The '{users{ann}path\"/p}' user subconfiguration was invalid\n"},

      {"HTTPSListenAddresses {{address 1.2.3.4:443, certificatepath}}",
       "AT Invalid listen address: address 1.2.3.4:443, certificatepath\n"},
      {"FTPSImplicitListenAddressesV2 {{address 1.2.3.4, requiredencryptionlevel high}}",
       "AT Invalid listen address: address 1.2.3.4, requiredencryptionlevel high\n"},
      {"ConnectionFilterTableV2 {{netmask 10.0.0.0/33, access deny}}",
       "AT Invalid filter type or missing address found in filter: netmask 10.0.0.0/33, access "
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
       {"1 Error on line 1 in file 'FILE': Invalid white list entry: I,192.168.0.0/16,\n",
        "1 The entry '192.168.0.0/16' on line 1 : 'FILE' must stand in braces of its own\n",
        "1 The entry '10.0.0.1' on line 1 : 'FILE' must stand in braces of its own\n"}},
      {"HTTPSListenAddresses { {address 1.2.3.4, certificate /c.p12} {address 1.2.3.5, cert /c} }",
       {"1 Unknown word 'certificate' in a listen address on line 1 : 'FILE'\n",
        "1 Unknown word 'cert' in a listen address on line 1 : 'FILE'\n"}},
      {"AccessControl { login{AllowGroups{*, root}} }",
       {"1 Error on line 1 in file 'FILE': All ('*') access can only be set for AllowUsers and "
        "DenyUsers (ex. Login{ AllowUsers{*} })\n"}},
  };
  for (auto c : cases) {
    log_->texts.clear();
    EXPECT_EQ(Read(c.text), "") << c.text;
    for (std::string& warning : c.warnings) warning.replace(warning.find("FILE"), 4, path_);
    EXPECT_EQ(log_->texts, c.warnings) << c.text;
  }
}
