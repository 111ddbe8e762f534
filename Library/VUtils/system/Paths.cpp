/*
 * Splits, joins and compares paths purely as text. The templates do the work once for both
 * character types, on views that copy nothing, and the public functions pick the type. Results
 * become strings of their own before an output is written, since the input may lie in that very
 * output.
 */
#include "Library/VUtils/system/Paths.h"

#include <algorithm>
#include <vector>

namespace {

template <class C>
using View = std::basic_string_view<C>;

template <class C>
struct SplitView {
  View<C> directory;
  View<C> name;
};

template <class C>
SplitView<C> Split(View<C> path) {
  constexpr C kSlash = '/';
  // Without this, «/» would be its own directory, and a walk upwards would never end.
  if (path.size() == 1 && path[0] == kSlash) return {};
  while (path.size() > 1 && path.back() == kSlash) path.remove_suffix(1);
  const size_t slash = path.rfind(kSlash);
  if (slash == path.npos) return {{}, path};
  // At least one character stays, so «/usr» gives «/» rather than nothing; «/usr/bin» has its
  // slash at 4 and gives «/usr».
  return {path.substr(0, std::max<size_t>(slash, 1)), path.substr(slash + 1)};
}

template <class C>
VBasicString<C> SplitInto(View<C> path, VBasicString<C>& name) {
  const SplitView<C> parts = Split(path);
  VBasicString<C> directory(parts.directory);  // first: the path may lie in `name`
  name = VBasicString<C>(parts.name);
  return directory;
}

template <class C>
VBasicString<C> Combine(View<C> directory, View<C> name, C separator) {
  // «a/» and «/b» both bring a separator, so one goes; «a» and «b» bring none, so the next step
  // adds it.
  if (directory.ends_with(separator) && name.starts_with(separator)) directory.remove_suffix(1);
  VBasicString<C> path(directory);
  if (!directory.ends_with(separator) && !name.starts_with(separator)) path.Append(separator);
  path.Append(name);
  return path;
}

// Empty parts are dropped: «/a//b/» gives «a» and «b», just as «a\b» does.
template <class C>
std::vector<VBasicString<C>> GetParts(View<C> path) {
  // The 0 ends the list for find_first_of and separates nothing.
  constexpr C kSeparators[] = {'/', '\\', 0};
  std::vector<VBasicString<C>> parts;
  while (!path.empty()) {
    const size_t length = std::min(path.find_first_of(kSeparators), path.size());
    if (length) parts.emplace_back(path.substr(0, length));
    // Skips the separator as well; the last part may have none, and then the minimum keeps the
    // step within the view.
    path.remove_prefix(std::min(length + 1, path.size()));
  }
  return parts;
}

template <class C>
bool MakeRelative(VBasicString<C>& out, View<C> base, View<C> target, bool caseSensitive) {
  if (base.empty()) {
    out = VBasicString<C>(target);
    return true;
  }
  // The parts no longer tell whether a path began with a separator, so without this test «a/b»
  // would lie within «/a».
  if (target.empty() || base[0] != target[0]) return false;

  const auto baseParts = GetParts(base);
  const auto parts = GetParts(target);
  const auto isSame = [&](const VBasicString<C>& a, const VBasicString<C>& b) {
    return (caseSensitive ? a.Compare(b) : a.CompareNoCase(b)) == 0;
  };
  // The sizes come first: std::equal reads as many parts of the target as the base has.
  if (baseParts.size() > parts.size() ||
      !std::equal(baseParts.begin(), baseParts.end(), parts.begin(), isSame)) {
    return false;
  }

  // Joined anew, always with "/": base «/a» and target «/a\b//c» give «b/c». `out` changes only on
  // success.
  VBasicString<C> rest;
  for (size_t i = baseParts.size(); i < parts.size(); ++i) {
    if (i > baseParts.size()) rest.Append(C('/'));
    rest += parts[i];
  }
  out = rest;
  return true;
}

template <class C>
View<C> Extension(View<C> path, bool withDot) {
  const size_t dot = path.rfind(C('.'));
  return dot == path.npos ? View<C>() : path.substr(withDot ? dot : dot + 1);
}

}  // namespace

VUnicodeString VSplitPath(std::wstring_view path, VUnicodeString& name) {
  return SplitInto(path, name);
}
VString VSplitPath(std::string_view path, VString& name) {
  return SplitInto(path, name);
}

VUnicodeString VGetDirectoryPart(std::wstring_view path) {
  return VUnicodeString(Split(path).directory);
}
VString VGetDirectoryPart(std::string_view path) {
  return VString(Split(path).directory);
}

void VSplitDirectoryAndName(std::wstring_view path, VUnicodeString& directory,
                            VUnicodeString& name) {
  const size_t slash = path.rfind(L'/');
  const std::wstring_view last = path.substr(slash + 1);  // all of it without a "/"
  std::wstring_view rest = slash == path.npos ? std::wstring_view() : path.substr(0, slash);
  // Before a name, all slashes go: «a//b» gives «a». Without a name only the last one does: «a//»
  // gives «a/».
  if (!last.empty()) {
    while (rest.ends_with(L'/')) rest.remove_suffix(1);
  }
  // Nothing but slashes stood before the name, as in «/usr» or «//usr», so the directory is the
  // root.
  if (rest.empty() && slash != path.npos) rest = path.substr(0, 1);
  const VUnicodeString found(rest);  // first: the path may lie in `name` or `directory`
  name = VUnicodeString(last);
  directory = found;
}

VUnicodeString VCombinePath(std::wstring_view directory, std::wstring_view name,
                            wchar_t separator) {
  return Combine(directory, name, separator);
}
VString VCombinePath(std::string_view directory, std::string_view name, char separator) {
  return Combine(directory, name, separator);
}

bool VMakeRelativePath(VUnicodeString& out, std::wstring_view base, std::wstring_view target,
                       bool caseSensitive) {
  return MakeRelative(out, base, target, caseSensitive);
}
bool VMakeRelativePath(VString& out, std::string_view base, std::string_view target,
                       bool caseSensitive) {
  return MakeRelative(out, base, target, caseSensitive);
}

std::wstring_view VGetExtension(std::wstring_view path, bool withDot) {
  return Extension(path, withDot);
}
std::string_view VGetExtension(std::string_view path, bool withDot) {
  return Extension(path, withDot);
}

// One "_" for each character found, so the length stays: «a/b» becomes «a_b».
VUnicodeString VReplaceCharacters(std::wstring_view text, std::wstring_view characters) {
  std::wstring out(text);
  for (wchar_t& ch : out) {
    if (characters.find(ch) != characters.npos) ch = L'_';
  }
  return VUnicodeString(out);
}
