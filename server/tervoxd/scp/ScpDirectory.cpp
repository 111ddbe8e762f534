#include "server/tervoxd/scp/ScpDirectory.h"

#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/text/Wildcard.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/SystemPath.h"

Status ScpDirectory::Open(VirtualFileSystem& files, const VString& path) {
  session_ = &files.GetSession();
  path_ = path;
  return file_calls::OpenDirectory(files, path, handle_);
}

const DirectoryEntry* ScpDirectory::Next(Status& status) {
  for (;;) {
    while (next_ < entries_.size()) {
      const DirectoryEntry& entry = entries_[next_++];
      if (entry.name != "." && entry.name != "..") return &entry;
    }
    if (isLast_) return nullptr;
    status = ReadEntries();
  }
}

Status ScpDirectory::ReadEntries() {
  if (session_->IsEnding()) {
    isLast_ = true;
    return Status(ECANCELED);
  }
  const Status status = file_calls::GetNextEntries(*handle_, entries_);
  next_ = 0;
  isLast_ = !status || entries_.empty();
  return status.GetId() == msg::NoMoreFiles ? Status() : status;
}

std::vector<VString> FindMatches(VirtualFileSystem& files, const ScpPath& path, Case letters) {
  const VString folder = VGetDirectoryPart(path.text);
  std::vector<VString> matches;
  ScpDirectory directory;
  if (path.pattern.IsEmpty() || !directory.Open(files, folder)) return matches;

  Status status;
  while (const DirectoryEntry* const entry = directory.Next(status)) {
    const VUnicodeString name = PathToText(entry->name);
    if (!VMatchWildcard(path.pattern, name, letters == Case::Matters)) continue;
    matches.push_back(folder.IsEmpty() ? entry->name : VCombinePath(folder, entry->name));
  }
  if (!status) matches.clear();  // it broke off: a part must not pass for all
  return matches;
}
