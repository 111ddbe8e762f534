#include "server/vfs/ClientNames.h"

#include "server/users/UserLocale.h"
#include "server/vfs/SystemPath.h"

VString PathFromClient(std::string_view bytes) {
  return PathFromUserLocale(FromPeerPath(bytes));
}

VString PathToClient(const VString& path) {
  return ToPeerPath(PathToUserLocale(path));
}

VString PathFromUserLocale(const VString& path) {
  if (!HasUserLocale()) return path;
  std::string native;
  // If the user's locale can't encode the name, no file can have it. With a NUL, every operation
  // refuses the path.
  if (const UserLocaleScope scope; !ToSystemPath(path, native)) return path + VString("\0", 1);
  return FromSystemPath(native);
}

VString PathToUserLocale(const VString& path) {
  std::string native;
  if (!HasUserLocale() || !ToSystemPath(path, native)) return path;
  const UserLocaleScope scope;
  return FromSystemPath(native);
}
