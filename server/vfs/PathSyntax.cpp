#include "server/vfs/PathSyntax.h"

#include <algorithm>
#include <vector>

#include "Library/VUtils/text/Encoding.h"

static bool IsAscii(std::string_view text) {
  return std::ranges::all_of(text, [](char ch) { return static_cast<unsigned char>(ch) < 0x80; });
}

VString RepairPath(std::string_view path) {
  if (IsAscii(path)) return VString(path);
  std::wstring characters;
  VUTF8ToWString(path.data(), path.size(), characters, BadUTF8::KeepAsCharacters);
  VUnicodeString repaired(characters.data(), characters.size());
  VReplaceHalfPairs(repaired);  // which have no UTF-8: the whole path would be lost
  return VUnicodeToUTF8(repaired);
}

VString NormalizePath(std::string_view path) {
  VString repaired;
  if (!IsAscii(path)) path = repaired = RepairPath(path);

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
  if (parts.empty() ? isAbsolute : path.ends_with('/')) normal += '/';
  return VString(normal);
}

static std::string_view WithoutSlash(std::string_view directory) {
  if (directory.ends_with('/')) directory.remove_suffix(1);
  return directory;
}

bool IsPathWithin(std::string_view path, std::string_view directory) {
  directory = WithoutSlash(directory);
  return path.starts_with(directory) &&
         (path.size() == directory.size() || path[directory.size()] == '/');
}

bool IsPathWithinIgnoringCase(std::string_view path, std::string_view directory) {
  const auto toLower = [](std::string_view text) {
    std::string lower(text);
    for (char& ch : lower) {
      if (ch >= 'A' && ch <= 'Z') ch += 'a' - 'A';
    }
    return lower;
  };
  return IsPathWithin(toLower(path), toLower(directory));
}

VString MovePath(std::string_view path, std::string_view from, std::string_view to) {
  path.remove_prefix(WithoutSlash(from).size());
  if (path.empty() || path == "/") return VString(to);
  return VString(WithoutSlash(to)) + VString(path);
}

VString MovePathToServer(std::string_view path, std::string_view from, std::string_view to) {
  VString inside = MovePath(path, from, "/");
  inside.Replace('\\', '/');
  return MovePath(NormalizePath(inside), "/", to);
}

bool ClimbsByBackslash(std::string_view path) {
  std::string parts = '/' + std::string(path) + '/';
  std::ranges::replace(parts, '\\', '/');
  return parts.find("/../") != std::string::npos;
}
