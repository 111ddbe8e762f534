/*
 * Converts between the paths that clients write and normalized virtual paths. MakeAbsolute looks
 * first for a root prefix, then for a network path, and joins what is left to the current
 * directory. Paths with a root go through JoinToRoot, which keeps them below it. The other two
 * conversions change nothing while root prefixes are off.
 */
#include "server/vfs/ClientSyntax.h"

#include <algorithm>
#include <cerrno>

#include "server/vfs/PathSyntax.h"
#include "server/vfs/VfsMessages.h"

static constexpr size_t kNowhere = std::string_view::npos;

// Puts `rest` below the root. A ".." in it never leads out of the root.
static Status JoinToRoot(std::string_view alias, std::string_view rest, VString& out) {
  const VString root = NormalizePath(VString("/") + VString(alias));
  // An empty alias, "." or ".." leaves just "/", which names no root. The two views may point into
  // `out`, so `out` is assigned last.
  if (root == "/") return Status(msg::PathSyntaxIncorrect);
  out = MovePath(NormalizePath(VString("/") + VString(rest)), "/", root);
  return {};
}

bool ClientSyntax::IsNetworkPath(std::string_view path) const {
  return hasNetworkPaths && path.size() > 3 && path.starts_with("//");
}

// Splits the path behind its last name that stands for a root.
bool ClientSyntax::SplitAtRoot(std::string_view path, std::string_view& alias,
                               std::string_view& rest) const {
  bool isFound = false;
  for (size_t at = 0, end; hasRootPrefixes && at < path.size(); at = end + 1) {
    end = std::min(path.find('/', at), path.size());
    if (end == at || path[end - 1] != ':') continue;
    if (hasRootsFirstOnly) {
      const VString before = NormalizePath(path.substr(0, at));
      if (isFound || !(before.IsEmpty() || before == "/")) continue;
    }
    // Unless roots must come first, a later root replaces an earlier one: «/docs:/a/pics:/b» gives
    // the alias «pics» and the rest «/b».
    alias = path.substr(at, end - at - 1);
    rest = path.substr(end);
    isFound = true;
  }
  return isFound;
}

Status ClientSyntax::MakeAbsolute(VString& path, const VString& base) const {
  std::string_view alias, rest;
  if (SplitAtRoot(path, alias, rest)) return JoinToRoot(alias, rest, path);

  // Normalizing merges the leading slashes, so the form is noted before it, and one slash is put
  // back after it.
  const bool isNetwork = IsNetworkPath(path);
  path = NormalizePath(path);
  if (isNetwork) {
    if (path == "/") return Status(msg::PathSyntaxIncorrect);
    path = VString("/") + path;
    return {};
  }
  const bool isRelative = path[0] != '/';
  if (!isRelative && !hasRootPrefixes) return {};
  if (base[0] != '/') return Status(ENAMETOOLONG);

  const VString joined = path.IsEmpty() ? base : base + VString("/") + path;
  if (IsNetworkPath(base)) {
    if (!isRelative) return Status(msg::PathSyntaxIncorrect);
    // The joined path starts with "//" again, so the second call takes the network branch and
    // needs no base.
    return MakeAbsolute(path = joined, {});
  }
  if (!hasRootPrefixes || (isRelative && base == "/")) {
    path = NormalizePath(joined);
    return {};
  }
  // The base's first name is the current root. With the base «/docs/sub», «a.txt» becomes
  // «/docs/sub/a.txt», and «/a.txt» becomes «/docs/a.txt». If the base is "/", the alias is empty
  // and JoinToRoot fails.
  alias = std::string_view(base).substr(1);
  alias = alias.substr(0, alias.find('/'));
  return JoinToRoot(
      alias,
      isRelative ? std::string_view(joined).substr(alias.size() + 1) : std::string_view(path),
      path);
}

Status ClientSyntax::ToClientSyntax(VString& path) const {
  if (!hasRootPrefixes || IsNetworkPath(path)) return {};
  if (path[0] != '/' || path == "/") return Status(ENAMETOOLONG);
  const std::string_view rest = std::string_view(path).substr(1);
  const size_t slash = rest.find('/');
  // A root without a rest gets a slash: «/docs» becomes «docs:/».
  path = VString(rest.substr(0, slash)) + VString(":") +
         VString(slash == kNowhere ? "/" : rest.substr(slash));
  return {};
}

Status ClientSyntax::FromClientSyntax(VString& path) const {
  if (!hasRootPrefixes || IsNetworkPath(path)) return {};
  const std::string_view text = path;
  const size_t colon = text.find(':'), slash = text.find('/');
  // If there is no colon, `colon` is npos, the largest value, so the last test refuses that path,
  // too.
  if (text.size() <= 2 || slash == kNowhere || colon > slash) return Status(ENAMETOOLONG);
  path = VString("/") + VString(text.substr(0, colon)) + VString(text.substr(slash));
  return {};
}
