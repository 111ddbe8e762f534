#include "server/tervoxd/scp/ScpMatches.h"

#include <algorithm>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/Encoding.h"
#include "Library/VUtils/text/Wildcard.h"
#include "server/vfs/DirectoryReader.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/SystemPath.h"

struct Matches {
  std::vector<VString> paths;
  size_t bytes = 0;
};

// Each folder of a pattern can multiply them, and links can lead back.
static constexpr size_t kMostBytesOfFolders = 64 << 20;

static VString Append(const VString& folder, const VString& name) {
  return folder.IsEmpty() ? name : VCombinePath(folder, name);
}

// False when the reading broke off: a part must not pass for all.
static bool AddMatches(VirtualFileSystem& files, const VString& folder, std::wstring_view pattern,
                       Case letters, Matches& matches) {
  VUnknownPointer<IDirectoryHandle> directory;
  if (!file_calls::OpenDirectory(files, folder, directory)) return true;
  DirectoryReader reader(files, directory);
  while (const DirectoryEntry* const entry = reader.Next()) {
    const VUnicodeString name = PathToText(entry->name);
    if (!VMatchWildcard(pattern, name, letters == Case::Matters)) continue;
    matches.paths.push_back(Append(folder, entry->name));
    matches.bytes += sizeof(VString) + matches.paths.back().GetLength();
  }
  return reader.GetEndStatus().Succeeded();
}

std::vector<VString> FindMatches(VirtualFileSystem& files, const ScpPath& path, Case letters) {
  if (path.pattern.IsEmpty()) return {};
  std::wstring_view rest = path.pattern;
  std::vector<VString> found = {rest.starts_with(L'/') ? "/" : ""};
  bool mayBeMissing = false;  // names without a pattern are only looked up at the end
  while (!rest.empty() && !found.empty()) {
    const std::wstring_view name = rest.substr(0, rest.find(L'/'));
    rest.remove_prefix(std::min(rest.size(), name.size() + 1));
    if (name.empty()) continue;
    mayBeMissing = VFindWildcardChar(name) == std::wstring_view::npos;
    if (mayBeMissing) {
      const VString literal = VUnicodeToUTF8(VRemoveWildcardEscapes(VUnicodeString(name)));
      for (VString& each : found) each = Append(each, literal);
      continue;
    }
    Matches matches;
    for (const VString& folder : found) {
      if (!AddMatches(files, folder, name, letters, matches)) return {};
      if (found.size() > 1 && matches.bytes > kMostBytesOfFolders) return {};
    }
    found = std::move(matches.paths);
  }
  if (mayBeMissing) {
    std::erase_if(found, [&files](const VString& each) {
      SSH2::SftpAttrib attributes(6);
      return !file_calls::Stat(files, each, attributes);
    });
  }
  std::ranges::sort(found);  // as a shell does
  return found;
}
