/*
 * Takes paths apart at slashes and puts them together again. The directories given to the prefix
 * functions may end in a slash or not: it is stripped first, which turns "/" into an empty prefix
 * that fits each absolute path.
 */
#include "server/vfs/PathSyntax.h"

#include <algorithm>
#include <vector>

VString NormalizePath(std::string_view path) {
  const bool isAbsolute = path.starts_with('/');
  std::vector<std::string_view> parts;
  for (std::string_view rest = path; !rest.empty();) {
    const std::string_view part = rest.substr(0, rest.find('/'));
    rest.remove_prefix(std::min(part.size() + 1, rest.size()));
    if (part.empty() || part == ".") continue;
    if (part != "..") {
      parts.push_back(part);
    } else if (!parts.empty() && parts.back() != "..") {
      parts.pop_back();
    } else if (!isAbsolute) {
      parts.push_back(part);
    }
  }

  std::string normal;
  normal.reserve(path.size() + 1);
  for (const std::string_view part : parts) {
    if (isAbsolute || !normal.empty()) normal += '/';
    normal += part;
  }
  const bool isFolder = path.ends_with('/') || path.ends_with("/.");
  // "a/../../b/" becomes "../b/". If no part is left, an absolute path is "/", while a relative
  // one is empty, even if it was "./".
  if (parts.empty() ? isAbsolute : isFolder) normal += '/';
  return VString(normal);
}

void DropLastSlash(VString& path) {
  if (path != "/" && std::string_view(path).ends_with('/')) path.SetLength(path.length() - 1);
}

bool SplitAtParent(std::string_view path, std::string_view& folder, std::string_view& rest) {
  // Only a quick test: it also finds "/..b", which the loop then passes over.
  if (path.find("/..") == path.npos) return false;
  size_t folderEnd = 0;
  for (size_t at = 0, end; at < path.size(); at = end + 1) {
    end = std::min(path.find('/', at), path.size());
    const std::string_view part = path.substr(at, end - at);
    if (part != ".." && part != "." && !part.empty()) folderEnd = end;
    // A ".." before the first name is skipped, so "../a/../f" is divided into "../a" and "/f".
    if (part != ".." || folderEnd == 0) continue;
    folder = path.substr(0, folderEnd);
    rest = path.substr(end);
    return true;
  }
  return false;
}

static std::string_view WithoutSlash(std::string_view directory) {
  if (directory.ends_with('/')) directory.remove_suffix(1);
  return directory;
}

bool IsPathWithin(std::string_view path, std::string_view directory) {
  directory = WithoutSlash(directory);
  // The test for a slash keeps "/ab" out of "/a".
  return path.starts_with(directory) &&
         (path.size() == directory.size() || path[directory.size()] == '/');
}

VString MovePath(std::string_view path, std::string_view from, std::string_view to) {
  path.remove_prefix(WithoutSlash(from).size());
  if (path.empty() || path == "/") return VString(to);
  return VString(WithoutSlash(to)) + VString(path);
}

VString MoveBackslashPath(std::string_view path, std::string_view from, std::string_view to) {
  VString inside = MovePath(path, from, "/");
  // The path is normalized while its root is "/", so climbing stops there: from "/r",
  // "/r/a\..\..\b" becomes "/a/../../b", then "/b", and only then goes below `to`.
  inside.Replace('\\', '/');
  return MovePath(NormalizePath(inside), "/", to);
}

bool ClimbsByBackslash(std::string_view path) {
  // The added slashes let one search find a ".." at either end, too.
  std::string parts = '/' + std::string(path) + '/';
  std::ranges::replace(parts, '\\', '/');
  return parts.find("/../") != std::string::npos;
}
