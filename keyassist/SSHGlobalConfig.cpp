#include "keyassist/SSHGlobalConfig.h"

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/ProcessEnvironment.h"

SSHGlobalConfig::SSHGlobalConfig() {
  VUnicodeString home;
  VGetCurrentUserHomeDirectory(home);
  hostKeyDatabase = VCombinePath(home, L".tervox/known_hosts/");
  publicKeyFolder = VCombinePath(home, L".tervox/publickey");
}
