#include "config/accounts/LoginShell.h"

#include <unistd.h>

#include <string_view>

bool IsNoShell(const char* path) {
  // Some machines list these two as shells, because vsftpd admits only users whose shell is listed.
  const std::string_view name =
      std::string_view(path).substr(std::string_view(path).rfind('/') + 1);
  if (name == "nologin" || name == "false") return true;
  if (access(path, F_OK) != 0) return false;  // it may be a shell in the user's chroot
  bool isShell = false;
  setusershell();
  while (const char* const shell = getusershell()) isShell |= std::string_view(shell) == path;
  endusershell();
  return !isShell;
}
