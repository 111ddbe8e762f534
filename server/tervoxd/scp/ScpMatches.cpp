#include "server/tervoxd/scp/ScpMatches.h"

#include <algorithm>

#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/Wildcard.h"
#include "server/vfs/DirectoryReader.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/SystemPath.h"

std::vector<VString> FindMatches(VirtualFileSystem& files, const ScpPath& path, Case letters) {
  const VString folder = VGetDirectoryPart(path.text);
  std::vector<VString> matches;
  VUnknownPointer<IDirectoryHandle> directory;
  if (path.pattern.IsEmpty() || !file_calls::OpenDirectory(files, folder, directory)) {
    return matches;
  }

  DirectoryReader reader(files, directory);
  while (const DirectoryEntry* const entry = reader.Next()) {
    const VUnicodeString name = PathToText(entry->name);
    if (!VMatchWildcard(path.pattern, name, letters == Case::Matters)) continue;
    matches.push_back(folder.IsEmpty() ? entry->name : VCombinePath(folder, entry->name));
  }
  if (!reader.GetEndStatus()) matches.clear();  // an incomplete listing must not pass for all
  std::ranges::sort(matches);                   // as a shell does
  return matches;
}
