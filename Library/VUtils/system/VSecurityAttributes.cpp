#include "Library/VUtils/system/VSecurityAttributes.h"

#include <sys/stat.h>
#include <unistd.h>

VUnicodeString VSecurityAttributes::SetCurrentUser() {
  owner_ = getuid();
  group_ = getgid();
  mode_ = S_IRWXU;
  char name[256];
  return getlogin_r(name, sizeof name) == 0 ? VUnicodeString(name) : VUnicodeString();
}
