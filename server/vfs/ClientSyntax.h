#pragma once

#include "server/vfs/Status.h"

// How clients write paths. By default a client path is the virtual path, «/docs/a.txt»; two
// further notations can be switched on. Nothing here looks at files.
struct ClientSyntax {
  bool hasMultipleRoots = false;   // «docs:/a.txt»; "/" is the top of the current root
  bool hasRootsFirstOnly = false;  // only a path's first name can be such a root
  bool hasNetworkPaths = false;    // «//host/share» keeps both slashes

  // Makes a client path a normalized virtual path; `base` is the virtual path of the current
  // directory. Fails with ENAMETOOLONG when that is needed and empty, or msg::PathSyntaxIncorrect.
  Status MakeAbsolute(VString& path, const VString& base) const;
  // Between «/docs/a.txt» and «docs:/a.txt». ENAMETOOLONG for a path that has no other form.
  Status ToClientSyntax(VString& path) const;
  Status FromClientSyntax(VString& path) const;

 private:
  bool IsNetworkPath(std::string_view path) const;
  bool SplitAtRoot(std::string_view path, std::string_view& alias, std::string_view& rest) const;
};
