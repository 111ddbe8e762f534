#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/SessionLog.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/RootReach.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// Creating, deleting, renaming and copying.

// ---- Directories and files. ----

void VirtualFileSystem::CreateDirectory(const VString& path, SSH2::SftpAttrib attributes,
                                        StatusCompletion done) {
  DropClientTimestamps(attributes);
  WorkOn(path, Place::NewName, root_right::kCreateDirectory,
         [&](const Status& found, const RealPath& at) {
           const auto finish = AnswerAsSelf(
               StatusCompletion([this, done = std::move(done), at](const Status& status) {
                 ReportChange(TriggerEvent::FolderCreate, status, at);
                 done(status);
               }));
           if (IsTopDirectory(path)) return finish(Status(EEXIST));
           if (found.GetId() == ENOENT) return finish(ExplainMissing(path));
           if (!found) return finish(found);
           const Status allowed = CheckCharacters(at.path, msg::CreateDirectory);
           if (!allowed) return finish(allowed);
           // Some clients make it private first, and give it its mode once it has its files.
           if (!MayChangeFolders(IsLocal(at))) attributes.DropAccess();
           GetBackEnd(at).CreateDirectory(at.GetTarget(), attributes, finish);
         });
}

bool VirtualFileSystem::IsFolderMissing(const VString& path) const {
  VString folder;
  RealPath at;
  if (!GetParent(path, folder) || !MapToRoot(folder, at) || !IsLocal(at)) return false;
  bool isMissing = false;
  (void)RunAsAccountOf(at, [&] {
    // Without roots nobody has looked yet.
    const Status found = at.root ? FollowLinks(at, Place::Any) : Canonicalize(at.path, at.target);
    // What lies beyond the roots looks missing, and must not show in the time either.
    const bool isInside = !at.root || IsWithinRoots(at.target);
    isMissing = found ? at.isNew : found.GetId() == ENOENT && isInside;
  });
  return isMissing;
}

void VirtualFileSystem::DeleteFile(
    const VString& path, std::function<void(const Status&, const std::wstring& reason)> done) {
  WorkOn(path, Place::NameItself, 0, [&](const Status& found, const RealPath& at) {
    const bool mayDelete = !found || HasRights(at, root_right::kDeleteFile);
    const uint32_t whose = mayDelete ? msg::FileSystemPermissions : msg::VirtualRootPermissions;
    const bool hasReason = !IsTopDirectory(path);
    const auto finish = AnswerAsSelf(StatusCompletion(
        [this, done = std::move(done), at, whose, hasReason](const Status& status) {
          ReportChange(TriggerEvent::FileDelete, status, at);
          const bool isExplained = hasReason && status.GetId() == EACCES;
          done(status, isExplained ? VReportMessageParams::GetMessageTextForId(whose) : L"");
        }));
    if (!found) return finish(found);
    if (!mayDelete) return finish(Status(EACCES));
    GetBackEnd(at).DeleteFile(at.GetTarget(), finish);
  });
}

void VirtualFileSystem::DeleteDirectory(const VString& path, StatusCompletion done) {
  WorkOn(path, Place::NameItself, root_right::kDeleteDirectory,
         [&](const Status& found, const RealPath& at) {
           const auto finish = AnswerAsSelf(
               StatusCompletion([this, done = std::move(done), at](const Status& status) {
                 ReportChange(TriggerEvent::FolderDelete, status, at);
                 done(status);
               }));
           if (!found) return finish(found);
           if (IsRootItself(at)) return finish(Status(EACCES));
           GetBackEnd(at).DeleteDirectory(at.GetTarget(), finish);
         });
}

// ---- Renaming. ----

struct VirtualFileSystem::Move {
  RealPath from, to;
  uint32_t flags;
  bool isDirectory = false;
  bool isFile = false;         // a regular one
  bool hasOtherNames = false;  // or may hold files that have
  bool isOverwriteRefused = false;

  // The "/" makes the system refuse a file that has taken the directory's name since the checks,
  // which would pass by the rules for files.
  VString GetSource() const {
    const VString& source = from.GetTarget();
    return isDirectory && !std::string_view(source).ends_with('/') ? source + VString("/") : source;
  }

  uint32_t GetDeleting() const {
    return isDirectory ? root_right::kDeleteDirectory : root_right::kDeleteFile;
  }
  uint32_t GetCreating() const {
    return isDirectory ? root_right::kCreateDirectory : root_right::kCreateFile;
  }
};

void VirtualFileSystem::Rename(const VString& from, const VString& to, uint32_t flags,
                               StatusCompletion done) {
  const auto move = std::make_shared<Move>(Move{{from}, {to}, flags});
  const auto finish =
      AnswerAsSelf(StatusCompletion([this, move, done = std::move(done)](const Status& status) {
        ReportChange(move->isDirectory ? TriggerEvent::FolderRename : TriggerEvent::FileRename,
                     status, move->to, &move->from);
        const bool isRefused = move->isOverwriteRefused && status.GetId() == EEXIST;
        done(isRefused ? Status(EACCES) : status);
      }));

  WorkOn(from, Place::NameItself, 0, [&](const Status& found, const RealPath& at) {
    if (!found) return finish(found);
    move->from = at;
    GetBackEnd(at).LStat(
        at.GetTarget(), 0, [this, move, to, finish](const Status& known, auto source) {
          move->isDirectory = known && source->type == SSH2::SftpFileType::Directory;
          move->isFile = known && source->type == SSH2::SftpFileType::Regular;
          move->hasOtherNames = move->isDirectory || (known && source->linkCount > 1);
          Status status = PrepareMove(*move, to);
          if (status) status = RunAsAccountOf(move->from, [&] { FinishMove(*move, finish); });
          if (!status) finish(status);
        });
  });
}

// Why a rename may be refused, from top to bottom. For a local one this is asked once, with the two
// places as they are while no other session moves a folder.
bool VirtualFileSystem::IsAllowed(const Move& move) const {
  const RealPath &from = move.from, &to = move.to;
  if (IsRootItself(to)) return false;
  if (!HasRights(from, move.GetDeleting()) || !HasRights(to, move.GetCreating())) return false;
  if (!MayReplace(move) || KeepsReading(move)) return false;

  const VirtualDirectory* const root = GetRoot(to);
  const bool isLocal = IsLocal(from) && IsLocal(to);
  const bool mayLeave = MayLeaveItsRoots(move);
  const bool mayHoldLink = !move.isFile;
  if (!root || (mayLeave && isLocal && !mayHoldLink))
    return mayLeave || AreServedTogether(from, to);
  const RootReach reach(session_, *root, roots_);
  const VString &source = from.GetTarget(), &target = to.GetTarget();
  if (!mayLeave && !(AreServedTogether(from, to) && reach.IsKept(source, target))) return false;
  // Another server follows a link in the path of a root wherever it leads. Here, ResolveRootPath
  // follows the administrator's, and cannot tell those of a user who works as root.
  return isLocal ? !(mayHoldLink && reach.GetsLink(source, target))
                 : !reach.IsOnWayToRoot(to.path, move.isDirectory);
}

// In another root a file counts as a copy, and a directory as all the files in it. Hard links that
// stay behind could be written through those that leave, and the other way round.
bool VirtualFileSystem::MayLeaveItsRoots(const Move& move) const {
  const uint32_t leaving = root_right::kReadFile | root_right::kDeleteFile |
                           (move.hasOtherNames ? +root_right::kWriteFile : 0) |
                           (move.isDirectory ? +root_right::kListDirectory : 0);
  const bool leavesName = move.hasOtherNames && !move.isDirectory;
  return !leavesName && HasRights(move.from, leaving) &&
         HasRights(move.to, root_right::kCreateFile);
}

// Internal users have one account in common. One who has the file open, or a hard link to it, would
// go on reading what others write into it in a root where this user may not read.
bool VirtualFileSystem::KeepsReading(const Move& move) const {
  const UserPointer user = session_.GetUser();
  const bool isLocal = IsLocal(move.from) && IsLocal(move.to);
  if (!isLocal || !user || !user->IsInternalUser()) return false;
  const uint32_t reading =
      root_right::kReadFile | (move.isDirectory ? +root_right::kListDirectory : 0);
  const auto mayRead = [&](const RealPath& at) {
    return std::ranges::any_of(roots_, [&](const VirtualDirectory& root) {
      return root.isLocal && IsPathWithin(at.GetTarget(), root.directory) &&
             user->CheckAccess(root.accessList, reading);
    });
  };
  return mayRead(move.from) && !mayRead(move.to);
}

// The same for a local move, while nobody else moves a folder.
bool VirtualFileSystem::IsAllowed(Move move, const NamePlaces& found) const {
  move.from.target = found.from;
  move.to.target = found.to;
  move.isDirectory = S_ISDIR(found.mode);
  move.isFile = S_ISREG(found.mode);
  move.hasOtherNames = move.isDirectory || found.hasOtherNames;
  return IsAllowed(move);
}

static constexpr uint32_t kReplacing = rename_flag::kOverwrite | rename_flag::kNative;

bool VirtualFileSystem::MayReplace(const Move& move) const {
  if (!(move.flags & kReplacing)) return true;
  const uint32_t members = IsTreeReplaced(move) ? +root_right::kDeleteFile : 0;
  return HasRights(move.to, move.GetDeleting() | members);
}

// Finds the new name, and whether that may be taken from another file.
Status VirtualFileSystem::PrepareMove(Move& move, const VString& to) const {
  if (IsRootItself(move.from)) return Status(EACCES);
  Status status;
  WorkOn(to, Place::NewName, move.GetCreating(), [&](const Status& found, const RealPath& at) {
    status = found;
    move.to = at;
  });
  if (!status) return status;
  if (!MayReplace(move)) {
    move.flags &= ~kReplacing;
    move.isOverwriteRefused = true;
  }
  if (!IsLocal(move.from) && !IsAllowed(move)) return Status(EACCES);

  if (!move.isDirectory) status = CheckExtension(move.to.path, msg::RenameFile);
  if (status) status = CheckCharacters(move.to.path, msg::RenameFileOrDirectory);
  if (!status) return status;
  return AreServedTogether(move.from, move.to) ? Status() : Status(EXDEV);
}

// Over HTTP a directory that moves replaces whatever has the name, with all that it holds; with
// kNative only an empty one.
bool VirtualFileSystem::IsTreeReplaced(const Move& move) const {
  return IsWeb() && move.isDirectory && (move.flags & rename_flag::kOverwrite);
}

void VirtualFileSystem::FinishMove(const Move& move, const StatusCompletion& done) const {
  const VString &from = move.from.GetTarget(), &to = move.to.GetTarget();
  const bool replacesTree = IsTreeReplaced(move);
  if (replacesTree && (IsPathWithin(from, to) || IsPathWithin(to, from))) {
    return done(Status(EACCES));
  }
  if (IsLocal(move.from)) {
    PlaceRule isAllowed;
    if (move.from.root || move.to.root) {
      isAllowed = [&](const auto& found) { return IsAllowed(move, found); };
    }
    return done(replacesTree ? MoveOntoTree(move, isAllowed)
                             : localFiles_->Rename(move.GetSource(), to, move.flags, isAllowed));
  }

  IVirtualRootBackEnd& files = GetBackEnd(move.from);
  if (!replacesTree) return files.Rename(move.GetSource(), to, move.flags, done);
  // Another server deletes only an empty directory.
  files.DeleteDirectory(move.to.path, [&files, move, done](const Status& deleted) {
    if (!deleted && deleted.GetId() != ENOENT) return done(deleted);
    files.Rename(move.GetSource(), move.to.path, rename_flag::kOverwrite, done);
  });
}

static bool AreSameFile(const HeldFile& one, const HeldFile& other) {
  struct stat found, known;
  return fstat(one.GetDescriptor(), &found) == 0 && fstat(other.GetDescriptor(), &known) == 0 &&
         IsSameFile(found, known);
}

// Others may have their own in a tree, which would lie under a secret name once it is replaced.
Status VirtualFileSystem::CheckReplacement(const VString& destination, const Spared* spared) const {
  const HeldFile old(destination, GetLinkRule(*this), O_NOFOLLOW);
  if (old && spared && !AreSameFile(old, spared->replaced)) return Status(msg::FileInUse);
  const timespec* const since = spared ? &spared->since : nullptr;
  if (!old || CanEmptyDirectory(old.GetDescriptor(), since) || errno == ENOTDIR) return {};
  return Status(errno == EBUSY ? msg::FileInUse : static_cast<uint32_t>(errno));
}

static constexpr uint32_t kOntoEmpty = rename_flag::kNative;

Status VirtualFileSystem::MoveOntoEmpty(const VString& source, const RealPath& to,
                                        const PlaceRule& isAllowed) const {
  const bool isThere{HeldFile(to.GetTarget(), GetLinkRule(*this), O_NOFOLLOW)};
  const Status moved = localFiles_->Rename(source, to.GetTarget(), kOntoEmpty, isAllowed);
  if (moved && isThere) RunAsSelf([&] { LogChange(msg::EarlierDeleted, to); });
  return moved.GetId() == EEXIST ? Status(ENOTEMPTY) : moved;  // as some file systems call it
}

Status VirtualFileSystem::MoveOntoTree(const Move& move, const PlaceRule& isAllowed) const {
  // A link holds nothing.
  if ((move.flags & rename_flag::kNative) && !IsLink(move.to.GetTarget())) {
    return MoveOntoEmpty(move.GetSource(), move.to, isAllowed);
  }
  if (const Status allowed = CheckReplacement(move.to.GetTarget()); !allowed) return allowed;
  return ReplaceTree(move.GetSource(), move.to, isAllowed);
}

void VirtualFileSystem::LogWhatIsLeft(const VString& destination, const VString& aside,
                                      const Status& cleared) const {
  if (cleared) return;
  LogForSession(session_, topic::kFiles, msg::ReplacedTreeLeft, PathToText(destination),
                PathToText(aside), cleared.GetReport().GetSingleLineTextTrimmed());
}

// The old tree never leaves its name before the new one has it: that may be refused, or somebody
// may take the name.
Status VirtualFileSystem::ReplaceTree(const VString& source, const RealPath& to,
                                      const PlaceRule& isAllowed, const Spared* spared) const {
  const VString& destination = to.GetTarget();
  const std::string name = MakeFreeName("replaced");
  const VString aside = VCombinePath(VGetDirectoryPart(destination), name);
  // Somebody may have saved something there after the first look.
  const auto clear = [&] {
    const HeldFile old(aside, GetLinkRule(*this), O_NOFOLLOW);
    Status cleared = spared ? CheckReplacement(aside, spared) : Status();
    if (cleared) cleared = localFiles_->DeleteTree(aside, old, spared ? &spared->source : nullptr);
    LogWhatIsLeft(destination, aside, cleared);
    if (cleared) RunAsSelf([&] { LogChange(msg::EarlierDeleted, to); });
  };
  // An empty folder needs no place aside, which one in a sticky folder may not get.
  const Status ontoEmpty = MoveOntoEmpty(source, to, isAllowed);
  const bool mustBeEmpty = spared && spared->mustBeEmpty;
  if (ontoEmpty || (mustBeEmpty && ontoEmpty.GetId() == ENOTEMPTY)) return ontoEmpty;
  const Status swapped = localFiles_->RenameSwapping(source, destination, name, isAllowed);
  if (swapped) {
    clear();
    return swapped;
  }
  const auto rename = [&] { return localFiles_->Rename(source, destination, 0, isAllowed); };
  if (swapped.GetId() == ENOENT) return rename();
  if (swapped.GetId() != EINVAL && swapped.GetId() != ENOSYS) return swapped;

  // The file system can't swap names. Somebody may make a folder in between, which is empty at
  // first and can be replaced.
  const Status setAside = localFiles_->Rename(destination, aside, 0, PlaceRule());
  if (!setAside) return setAside.GetId() == ENOENT ? rename() : setAside;
  const Status renamed = localFiles_->Rename(source, destination, kOntoEmpty, isAllowed);
  if (renamed) {
    clear();
  } else {
    LogWhatIsLeft(destination, aside,
                  localFiles_->Rename(aside, destination, kOntoEmpty, PlaceRule()));
  }
  return renamed;
}

// ---- Copies. ----

void VirtualFileSystem::CopyFile(const VString& from, const VString& to, bool overwrite,
                                 SSH2::SftpAttrib attributes, StatusCompletion done) {
  done = AnswerAsSelf(std::move(done));
  WorkOn(from, Place::Existing, root_right::kReadFile,
         [&](const Status& found, const RealPath& source) {
           if (!found) return done(found);
           WorkOn(to, Place::New, root_right::kWriteFile,
                  [&](const Status& reached, const RealPath& destination) {
                    done(reached ? CopyFoundFile(source, destination, overwrite, attributes)
                                 : reached);
                  });
         });
}

Status VirtualFileSystem::CopyFoundFile(const RealPath& from, RealPath to, bool overwrite,
                                        SSH2::SftpAttrib attributes) const {
  if (!IsLocal(from) || !AreServedTogether(from, to)) return Status(msg::CallNotImplemented);
  if (to.isNew && !HasRights(to, root_right::kCreateFile)) return Status(EACCES);
  if (const Status allowed = CheckFileName(to, msg::CopyFile); !allowed) return allowed;
  DropClientTimestamps(attributes);
  Status status;
  localFiles_->CopyFile(from.GetTarget(), to.GetTarget(), overwrite, attributes,
                        [&status](const Status& copied) { status = copied; });
  if (status) RunAsSelf([&] { LogChange(msg::Copied, from, &to); });
  return status;
}

// ---- Roots within roots. ----

// Whatever root shows the new place shows the old one too: no other rights hold there.
bool VirtualFileSystem::StaysInItsRoots(const RealPath& from, const RealPath& to) const {
  if (!AreServedTogether(from, to)) return false;
  const VirtualDirectory* const root = GetRoot(to);
  return !root || RootReach(session_, *root, roots_).IsKept(from.GetTarget(), to.GetTarget());
}

// Another server follows a link in the path of a root wherever it leads. Here, ResolveRootPath
// follows none that the user made.
bool VirtualFileSystem::LeadsARootAway(const RealPath& name, bool isDirectory) const {
  return !IsLocal(name) &&
         RootReach(session_, *GetRoot(name), roots_).IsOnWayToRoot(name.path, isDirectory);
}
