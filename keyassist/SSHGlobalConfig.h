#pragma once

#include "Library/VUtils/text/VBasicString.h"

// The settings of the SSH client that no option changes. The user's folders lie in the home
// directory of the Unix account, whatever HOME says.
struct SSHGlobalConfig {
  SSHGlobalConfig();

  VUnicodeString commonHostKeyDatabase = L"/usr/local/etc/known_hosts/";
  VUnicodeString hostKeyDatabase;
  VUnicodeString publicKeyFolder;
  bool triesPublicKeyFolder = false;  // without -i
  bool addsPrivateKeysToAgent = true;
  bool triesAllAgentKeys = true;
  bool cachesSessionPassword = false;
};
