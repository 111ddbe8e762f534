#include "server/vfs/TreeReplacement.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/SessionLog.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// As rename(2), which replaces a folder only if it is empty.
static constexpr uint32_t kOntoEmpty = rename_flag::kNative;

static bool AreSameFile(const HeldFile& one, const HeldFile& other) {
  struct stat found, known;
  return fstat(one.GetDescriptor(), &found) == 0 && fstat(other.GetDescriptor(), &known) == 0 &&
         IsSameFile(found, known);
}

Status VirtualFileSystem::TreeReplacement::Check(const VString& old) const {
  const HeldFile tree(old, GetLinkRule(files_), O_NOFOLLOW);
  if (tree && spared_ && !AreSameFile(tree, spared_->replaced)) return Status(msg::FileInUse);
  const timespec* const since = spared_ ? &spared_->since : nullptr;
  if (!tree || CanEmptyDirectory(tree.GetDescriptor(), since) || errno == ENOTDIR) return {};
  return Status(errno == EBUSY ? msg::FileInUse : static_cast<uint32_t>(errno));
}

Status VirtualFileSystem::TreeReplacement::ReplaceEmpty(const VString& source) const {
  const bool isThere{HeldFile(to_.GetTarget(), GetLinkRule(files_), O_NOFOLLOW)};
  const Status moved = files_.localFiles_->Rename(source, to_.GetTarget(), kOntoEmpty, isAllowed_);
  if (moved && isThere) RunAsSelf([&] { files_.LogChange(msg::EarlierDeleted, to_); });
  return moved.GetId() == EEXIST ? Status(ENOTEMPTY) : moved;  // as some file systems call it
}

void VirtualFileSystem::TreeReplacement::LogWhatIsLeft(const VString& aside,
                                                       const Status& cleared) const {
  if (cleared) return;
  LogForSession(files_.session_, topic::kFiles, msg::ReplacedTreeLeft, PathToText(to_.GetTarget()),
                PathToText(aside), cleared.GetReport().GetSingleLineTextTrimmed());
}

// Another user may have saved a file in the old tree since it was checked.
void VirtualFileSystem::TreeReplacement::Clear(const VString& aside) const {
  const HeldFile old(aside, GetLinkRule(files_), O_NOFOLLOW);
  Status cleared = spared_ ? Check(aside) : Status();
  if (cleared) {
    cleared = files_.localFiles_->DeleteTree(aside, old, spared_ ? &spared_->source : nullptr);
  }
  LogWhatIsLeft(aside, cleared);
  if (cleared) RunAsSelf([&] { files_.LogChange(msg::EarlierDeleted, to_); });
}

// The old tree keeps its name until the new one has it, as the rename may be refused.
Status VirtualFileSystem::TreeReplacement::Replace(const VString& source) const {
  const VirtualFileSystemUnix& files = *files_.localFiles_;
  const VString& destination = to_.GetTarget();
  const std::string name = MakeFreeName("replaced");
  const VString aside = VCombinePath(VGetDirectoryPart(destination), name);
  // An empty folder is replaced at once. In a sticky folder, the user might not be allowed to set
  // it aside.
  const Status ontoEmpty = ReplaceEmpty(source);
  const bool mustBeEmpty = spared_ && spared_->mustBeEmpty;
  if (ontoEmpty || (mustBeEmpty && ontoEmpty.GetId() == ENOTEMPTY)) return ontoEmpty;
  const Status swapped = files.RenameSwapping(source, destination, name, isAllowed_);
  if (swapped) {
    Clear(aside);
    return swapped;
  }
  const auto rename = [&] { return files.Rename(source, destination, 0, isAllowed_); };
  if (swapped.GetId() == ENOENT) return rename();
  if (swapped.GetId() != EINVAL && swapped.GetId() != ENOSYS) return swapped;

  // The file system can't swap names. Another user may create a folder with the name in between,
  // which is empty at first and can be replaced.
  const Status setAside = files.Rename(destination, aside, 0, PlaceRule());
  if (!setAside) return setAside.GetId() == ENOENT ? rename() : setAside;
  const Status renamed = files.Rename(source, destination, kOntoEmpty, isAllowed_);
  if (renamed) {
    Clear(aside);
  } else {
    LogWhatIsLeft(aside, files.Rename(aside, destination, kOntoEmpty, PlaceRule()));
  }
  return renamed;
}
