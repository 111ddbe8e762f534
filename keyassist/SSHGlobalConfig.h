#pragma once

#include "Library/VUtils/text/VBasicString.h"

// The settings of the SSH client that no option changes. The user's database lies in the home
// directory of his account, whatever HOME says.
struct SSHGlobalConfig {
  SSHGlobalConfig();

  VUnicodeString commonHostKeyDatabase = L"/usr/local/etc/known_hosts/";
  VUnicodeString hostKeyDatabase;
  bool addsPrivateKeysToAgent = true;
  bool triesAllAgentKeys = true;
  bool cachesSessionPassword = false;
};
