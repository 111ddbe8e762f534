#pragma once

#include "server/vfs/Status.h"

// How clients write paths. By default a client path is the virtual path, «/docs/a.txt». Two further
// notations can be switched on, which no program does yet. Nothing here looks at files.
// ENAMETOOLONG reaches SFTP clients as «invalid filename».
struct ClientSyntax {
  bool hasRootPrefixes = false;    // «docs:/a.txt»; "/" is the top of the current root
  bool hasRootsFirstOnly = false;  // only a path's first name can be such a root
  bool hasNetworkPaths = false;    // «//host/share» keeps both slashes

  // Makes a client path a normalized virtual path. `base` is the virtual path of the current
  // directory. Fails with ENAMETOOLONG if `base` is needed and empty, and with
  // msg::PathSyntaxIncorrect if the path names no root or host.
  Status MakeAbsolute(VString& path, const VString& base) const;
  // These convert between «/docs/a.txt» and «docs:/a.txt». A path that has no other form fails with
  // ENAMETOOLONG.
  Status ToClientSyntax(VString& path) const;
  Status FromClientSyntax(VString& path) const;

 private:
  bool IsNetworkPath(std::string_view path) const;
  bool SplitAtRoot(std::string_view path, std::string_view& alias, std::string_view& rest) const;
};
