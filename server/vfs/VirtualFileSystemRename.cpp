#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "server/vfs/NeededRights.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/RootReach.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// Renaming: why it may be refused, and what it replaces.

using needed_rights::kCreating, needed_rights::kDeleting, needed_rights::kReading,
    needed_rights::kWriting;

static constexpr uint32_t kReplacing = rename_flag::kOverwrite | rename_flag::kNative;

class VirtualFileSystem::Move {
 public:
  Move(const VirtualFileSystem& files, const VString& from, const VString& to, uint32_t flags)
      : files_(files), from_{from}, to_{to}, flags_(flags) {}

  void SetSource(const RealPath& at) { from_ = at; }
  void SetType(const SSH2::SftpAttrib& source);
  // Also finds out whether the name may be taken from another file.
  Status FindNewName(const VString& path);
  void Run(const StatusCompletion& done) const;

  const RealPath& GetSource() const { return from_; }
  const RealPath& GetNewName() const { return to_; }
  bool IsOfDirectory() const { return isDirectory_; }
  bool IsOverwriteRefused() const { return isOverwriteRefused_; }

 private:
  bool IsAllowed() const;
  bool IsAllowed(const NamePlaces& found) const;
  bool MayReplace() const;
  bool KeepsReading() const;
  bool MayLeaveItsRoots() const;
  bool AreLocal() const { return files_.IsLocal(from_) && files_.IsLocal(to_); }

  bool ReplacesFolder() const;
  VString GetSourcePath() const;

  const VirtualFileSystem& files_;
  RealPath from_, to_;
  uint32_t flags_;
  bool isDirectory_ = false;
  bool isFile_ = false;         // a regular one
  bool hasOtherNames_ = false;  // or may hold files that have
  bool isOverwriteRefused_ = false;
};

void VirtualFileSystem::Rename(const VString& from, const VString& to, uint32_t flags,
                               StatusCompletion done) {
  const auto move = std::make_shared<Move>(*this, from, to, flags);
  const auto finish =
      AnswerAsSelf(StatusCompletion([this, move, done = std::move(done)](const Status& status) {
        ReportChange(move->IsOfDirectory() ? TriggerEvent::FolderRename : TriggerEvent::FileRename,
                     status, move->GetNewName(), &move->GetSource());
        const bool isRefused = move->IsOverwriteRefused() && status.GetId() == EEXIST;
        done(isRefused ? Status(EACCES) : status);
      }));

  WorkOn(from, Place::NameItself, 0, [&](const Status& found, const RealPath& at) {
    if (!found) return finish(found);
    move->SetSource(at);
    GetBackEnd(at).LStat(at.GetTarget(), 0,
                         [this, move, to, finish](const Status& known, auto source) {
                           if (known) move->SetType(*source);
                           Status status = move->FindNewName(to);
                           if (status)
                             status = RunAsAccountOf(move->GetSource(), [&] { move->Run(finish); });
                           if (!status) finish(status);
                         });
  });
}

void VirtualFileSystem::Move::SetType(const SSH2::SftpAttrib& source) {
  isDirectory_ = source.type == SSH2::SftpFileType::Directory;
  isFile_ = source.type == SSH2::SftpFileType::Regular;
  hasOtherNames_ = isDirectory_ || source.linkCount > 1;
}

// ---- Why it may be refused. ----

// For a local rename this is asked once, with the two places as they are while no other session
// moves a folder.
bool VirtualFileSystem::Move::IsAllowed() const {
  if (files_.IsRootItself(to_)) return false;
  if (!files_.HasRights(from_, kDeleting.For(isDirectory_)) ||
      !files_.HasRights(to_, kCreating.For(isDirectory_))) {
    return false;
  }
  if (!MayReplace() || KeepsReading()) return false;

  const bool mayLeave = MayLeaveItsRoots();
  if (!mayLeave && !files_.AreServedTogether(from_, to_)) return false;
  const VirtualDirectory* const root = files_.GetRoot(to_);
  const bool mayHoldLink = !isFile_;
  if (!root || (mayLeave && AreLocal() && !mayHoldLink)) return true;

  const RootReach reach(files_.session_, *root, files_.roots_);
  const VString &source = from_.GetTarget(), &target = to_.GetTarget();
  if (!mayLeave && !reach.StaysInItsRoots(source, target)) return false;
  // Another server would follow a link in the path of a root wherever it leads. Here,
  // ResolveRootPath follows only the administrator's, but can't tell whether a user has moved them.
  return AreLocal() ? !(mayHoldLink && reach.PutsLinkOnWayToRoot(source, target))
                    : !reach.IsOnWayToRoot(to_.path, isDirectory_);
}

// The same for a local rename, while no other session moves a folder.
bool VirtualFileSystem::Move::IsAllowed(const NamePlaces& found) const {
  Move move = *this;
  move.from_.target = found.from;
  move.to_.target = found.to;
  move.isDirectory_ = S_ISDIR(found.mode);
  move.isFile_ = S_ISREG(found.mode);
  move.hasOtherNames_ = move.isDirectory_ || found.hasOtherNames;
  return move.IsAllowed();
}

bool VirtualFileSystem::Move::MayReplace() const {
  if (!(flags_ & kReplacing)) return true;
  const uint32_t members = ReplacesFolder() ? kDeleting.file : 0;
  return files_.HasRights(to_, kDeleting.For(isDirectory_) | members);
}

// Internal users share one account. If this user has the file open, or a hard link to it, they
// could go on reading what others write to it in a root where this user may not read.
bool VirtualFileSystem::Move::KeepsReading() const {
  const UserPointer user = files_.session_.GetUser();
  if (!AreLocal() || !user || !user->IsInternalUser()) return false;
  const auto mayRead = [&](const RealPath& at) {
    return std::ranges::any_of(files_.roots_, [&](const VirtualDirectory& root) {
      return root.isLocal && IsPathWithin(at.GetTarget(), root.directory) &&
             user->CheckAccess(root.accessList, kReading.For(isDirectory_));
    });
  };
  return mayRead(from_) && !mayRead(to_);
}

// To move a file into another root, the user needs the rights to copy it there, and for a directory
// those for all files in it. A file with other hard links stays, as through them it could be read
// and written from both roots. A directory may hold such files, so moving it takes the right to
// write, too.
bool VirtualFileSystem::Move::MayLeaveItsRoots() const {
  const uint32_t leaving =
      kReading.For(isDirectory_) | kDeleting.file | (hasOtherNames_ ? kWriting.file : 0);
  const bool leavesName = hasOtherNames_ && !isDirectory_;
  return !leavesName && files_.HasRights(from_, leaving) && files_.HasRights(to_, kCreating.file);
}

Status VirtualFileSystem::Move::FindNewName(const VString& path) {
  if (files_.IsRootItself(from_)) return Status(EACCES);
  Status status;
  files_.WorkOn(path, Place::NameItself, kCreating.For(isDirectory_),
                [&](const Status& found, const RealPath& at) {
                  status = found;
                  to_ = at;
                });
  if (!status) return status;
  if (!MayReplace()) {
    flags_ &= ~kReplacing;
    isOverwriteRefused_ = true;
  }
  if (!files_.IsLocal(from_) && !IsAllowed()) return Status(EACCES);

  if (!isDirectory_) status = files_.CheckExtension(to_.path, msg::RenameFile);
  if (status) status = files_.CheckCharacters(to_.path, msg::RenameFileOrDirectory);
  if (!status) return status;
  return files_.AreServedTogether(from_, to_) ? Status() : Status(EXDEV);
}

// ---- The rename itself. ----

// Over HTTP, a directory that is moved replaces a directory with the new name and all that it
// holds; without kOverwrite only an empty one.
bool VirtualFileSystem::Move::ReplacesFolder() const {
  const bool isWeb = files_.protocol_ == Protocol::Http || files_.protocol_ == Protocol::Https;
  return isWeb && isDirectory_ && (flags_ & kReplacing);
}

// With the "/" the system refuses a file that has taken the directory's name since the checks,
// which were those for directories.
VString VirtualFileSystem::Move::GetSourcePath() const {
  const VString& source = from_.GetTarget();
  return isDirectory_ && !std::string_view(source).ends_with('/') ? source + VString("/") : source;
}

void VirtualFileSystem::Move::Run(const StatusCompletion& done) const {
  const VString &from = from_.GetTarget(), &to = to_.GetTarget();
  if (ReplacesFolder() && (IsPathWithin(from, to) || IsPathWithin(to, from))) {
    return done(Status(EACCES));
  }
  if (files_.IsLocal(from_)) {
    PlaceRule isAllowed;
    if (from_.root || to_.root) isAllowed = [&](const auto& found) { return IsAllowed(found); };
    if (!ReplacesFolder()) {
      return done(files_.localFiles_->Rename(GetSourcePath(), to, flags_, isAllowed));
    }
    const bool mustBeEmpty = !(flags_ & rename_flag::kOverwrite);
    return done(files_.ReplaceFolder(GetSourcePath(), to_, mustBeEmpty, isAllowed));
  }

  IVirtualRootBackEnd& server = files_.GetBackEnd(from_);
  if (!ReplacesFolder()) return server.Rename(GetSourcePath(), to, flags_, done);
  // Another server deletes only an empty directory.
  server.DeleteDirectory(to_.path, [&server, move = *this, done](const Status& deleted) {
    if (!deleted && deleted.GetId() != ENOENT) return done(deleted);
    server.Rename(move.GetSourcePath(), move.to_.path, rename_flag::kOverwrite, done);
  });
}
