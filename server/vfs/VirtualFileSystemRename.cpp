#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "server/vfs/FixedPlaces.h"
#include "server/vfs/FolderReplacement.h"
#include "server/vfs/NameRules.h"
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
  void SetType(SSH2::SftpFileType type, uint32_t hardLinks);
  void SetNewName(const RealPath& at) { to_ = at; }
  void Run(const StatusCompletion& done);
  // Writes the log and runs triggers. Returns what the client gets.
  Status Report(const Status& status) const;

 private:
  Status Check() const;
  bool KeepsReading() const;
  bool GainsRights() const;
  bool MayMoveToOtherRoot() const;
  bool AreLocal() const { return files_.IsLocal(from_) && files_.IsLocal(to_); }

  bool ReplacesFolder() const;
  void ChooseWhetherToReplace();
  VString GetSourcePath() const;
  Status RunLocally();
  void RunRemotely(const StatusCompletion& done) const;

  const VirtualFileSystem& files_;
  RealPath from_, to_;  // hold the client's paths until those are resolved
  uint32_t flags_;
  bool isDirectory_ = false;
  bool isRegularFile_ = false;
  bool hasHardLinks_ = false;  // besides this name
  bool mayOnlyTakeFreeName_ = false;
};

void VirtualFileSystem::Rename(const VString& from, const VString& to, uint32_t flags,
                               StatusCompletion done) {
  const auto move = std::make_shared<Move>(*this, from, to, flags);
  const auto finish = AnswerAsSelf(StatusCompletion(
      [move, done = std::move(done)](const Status& status) { done(move->Report(status)); }));

  WorkOn(from, Expected::NameItself, 0, [&](const Status& found, const RealPath& source) {
    if (!found) return finish(found);
    move->SetSource(source);
    const auto findNewName = [this, move, to, finish](const Status& known, const auto& attributes) {
      if (known) move->SetType(attributes->type, attributes->linkCount);
      WorkOn(to, Expected::NameItself, 0, [&](const Status& reached, const RealPath& newName) {
        move->SetNewName(newName);
        if (!reached) return finish(GetErrorForNewName(reached, to));
        move->Run(finish);
      });
    };
    GetBackEnd(source).LStat(source.GetTarget(), 0, findNewName);
  });
}

void VirtualFileSystem::Move::SetType(SSH2::SftpFileType type, uint32_t hardLinks) {
  isDirectory_ = type == SSH2::SftpFileType::Directory;
  isRegularFile_ = type == SSH2::SftpFileType::Regular;
  hasHardLinks_ = hardLinks > 1;
}

Status VirtualFileSystem::Move::Report(const Status& status) const {
  files_.ReportChange(isDirectory_ ? TriggerEvent::FolderRename : TriggerEvent::FileRename, status,
                      to_, &from_);
  const bool isTaken = mayOnlyTakeFreeName_ && status.GetId() == EEXIST;
  return isTaken ? Status(EACCES) : status;
}

// ---- Why it may be refused. ----

// Checks the rules for renames; SFTP and HTTPS have a few more. Before this, WorkOn has refused
// paths that the user can't reach, and ChooseWhetherToReplace has found out whether the user may
// replace what has the new name. For a local rename, FixedPlaces keeps other sessions from moving
// folders meanwhile.
Status VirtualFileSystem::Move::Check() const {
  // With this answer, clients copy the file and delete the old one.
  if (!files_.AreServedTogether(from_, to_)) return Status(EXDEV);
  if (files_.IsRootItself(from_) || files_.IsRootItself(to_)) return Status(EACCES);

  const bool hasRights = files_.HasRights(from_, kDeleting.For(isDirectory_)) &&
                         files_.HasRights(to_, kCreating.For(isDirectory_));
  if (!hasRights || KeepsReading() || GainsRights()) return Status(EACCES);

  // The folder that is replaced is deleted with all that it holds. So neither may hold the other.
  const bool isNested = IsPathWithin(from_.GetTarget(), to_.GetTarget()) ||
                        IsPathWithin(to_.GetTarget(), from_.GetTarget());
  if (ReplacesFolder() && isNested) return Status(EACCES);

  Status named;
  if (!isDirectory_) named = CheckExtension(files_.session_, to_.path, msg::RenameFile);
  return named ? CheckCharacters(files_.session_, to_.path, msg::RenameFileOrDirectory) : named;
}

// Internal users share one account. So a user who has the file open, or a hard link to it, could go
// on reading what others write to it in a root where this user may not read.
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

// Whether the rename would give the user rights that the roots don't grant. Roots may lie within
// each other, so a new name can bring a file into another root, or put a link into the path of one.
bool VirtualFileSystem::Move::GainsRights() const {
  const VirtualDirectory* const root = files_.GetRoot(to_);
  if (!root) return false;
  const bool mayChangeRoot = MayMoveToOtherRoot();
  if (mayChangeRoot && isRegularFile_ && AreLocal()) return false;

  const RootReach reach(files_.session_, *root, files_.roots_);
  const VString &source = from_.GetTarget(), &target = to_.GetTarget();
  if (!mayChangeRoot && !reach.EntersNoOtherRoot(source, target)) return true;
  // A link in the path of a root would give the user that root's rights wherever the link leads.
  // Another server follows any link there, so nothing may take a name on the way to a root. Only a
  // directory may take that of the root itself.
  // On this machine, ResolveRootPath follows only links that the administrator has made. The user
  // could still move one of these links onto the way to a root, so only moving links is refused.
  return AreLocal() ? reach.PutsLinkOnWayToRoot(source, target)
                    : reach.IsOnWayToRoot(to_.path, isDirectory_);
}

// The user needs the rights to copy the file to the other root and to delete it here; for a
// directory, the rights to do so with all files in it. A file with other hard links can't be moved:
// through them it could be read and written from both roots. A directory may hold such files, so
// moving it takes the right to write, too.
bool VirtualFileSystem::Move::MayMoveToOtherRoot() const {
  if (hasHardLinks_ && !isDirectory_) return false;
  const uint32_t leaving =
      kReading.For(isDirectory_) | kDeleting.file | (isDirectory_ ? kWriting.file : 0);
  return files_.HasRights(from_, leaving) && files_.HasRights(to_, kCreating.file);
}

// ---- What has the new name. ----

// Over HTTP, a directory that is moved replaces a directory with the new name: with kOverwrite
// along with all that it holds, with kNative only if it is empty.
bool VirtualFileSystem::Move::ReplacesFolder() const {
  const bool isWeb = files_.protocol_ == Protocol::Http || files_.protocol_ == Protocol::Https;
  return isWeb && isDirectory_ && (flags_ & kReplacing);
}

// A user who may not delete what has the new name can still take a free one.
void VirtualFileSystem::Move::ChooseWhetherToReplace() {
  const uint32_t members = ReplacesFolder() ? kDeleting.file : 0;
  const bool mayReplace = files_.HasRights(to_, kDeleting.For(isDirectory_) | members);
  if (!(flags_ & kReplacing) || mayReplace) return;
  flags_ &= ~kReplacing;
  mayOnlyTakeFreeName_ = true;
}

// ---- The rename itself. ----

// A directory's path gets a "/" at the end. Then the system refuses a file that has taken the
// directory's name since the checks, which were those for directories.
VString VirtualFileSystem::Move::GetSourcePath() const {
  const VString& source = from_.GetTarget();
  return isDirectory_ && !std::string_view(source).ends_with('/') ? source + VString("/") : source;
}

void VirtualFileSystem::Move::Run(const StatusCompletion& done) {
  if (AreLocal()) return done(RunLocally());
  ChooseWhetherToReplace();
  if (const Status allowed = Check(); !allowed) return done(allowed);
  RunRemotely(done);
}

Status VirtualFileSystem::Move::RunLocally() {
  const HeldName from(GetSourcePath(), GetLinkRule(files_));
  if (!from) return Status::FromSystemResult(false);
  const HeldName to(to_.GetTarget(), GetLinkRule(files_));
  if (!to) return Status::FromSystemResult(false);

  std::optional<FixedPlaces> places;
  if (!files_.isUnrestricted_) {
    if (!places.emplace(from, to)) return Status::FromSystemResult(false);
    from_.target = places->GetFilePath();
    to_.target = places->GetNewPath();
    const struct stat& file = places->GetFileStatus();
    SetType(SSH2::SftpFileTypeFromMode(file.st_mode, SSH2::SftpAttrib::kLatestVersion),
            static_cast<uint32_t>(file.st_nlink));
  }
  ChooseWhetherToReplace();
  if (const Status allowed = Check(); !allowed) return allowed;

  if (!ReplacesFolder()) return files_.localFiles_->Rename(from, to, flags_);
  const bool mustBeEmpty = !(flags_ & rename_flag::kOverwrite);
  return ReplaceFolder(from, to, mustBeEmpty, files_.session_);
}

void VirtualFileSystem::Move::RunRemotely(const StatusCompletion& done) const {
  IVirtualRootBackEnd& server = files_.GetBackEnd(from_);
  if (!ReplacesFolder()) return server.Rename(GetSourcePath(), to_.path, flags_, done);
  // Another server deletes only an empty directory.
  server.DeleteDirectory(to_.path, [&server, move = *this, done](const Status& deleted) {
    if (!deleted && deleted.GetId() != ENOENT) return done(deleted);
    server.Rename(move.GetSourcePath(), move.to_.path, rename_flag::kOverwrite, done);
  });
}
