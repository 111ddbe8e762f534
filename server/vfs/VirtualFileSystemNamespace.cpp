/*
 * Creates directories, deletes files and directories, and copies files on this machine. Creating
 * and deleting build `finish` inside WorkOn's callback, because the report of the change needs the
 * resolved place. From there on each way out goes through `finish`, which reports failures as well
 * as successes before it answers. Copying nests two WorkOn calls, source first, and logs only a
 * copy that succeeded.
 */
#include <cerrno>

#include "server/vfs/NameRules.h"
#include "server/vfs/NeededRights.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// Creating directories, deleting, and copying files.

void VirtualFileSystem::CreateDirectory(const VString& path, SSH2::SftpAttrib attributes,
                                        StatusCompletion done) {
  DropClientTimestamps(attributes);
  WorkOn(path, Expected::NameItself, needed_rights::kCreating.directory,
         [&](const Status& found, const RealPath& at) {
           // `done` is moved into `finish` and is empty afterwards, so this callback must run only
           // once and answer through `finish` alone.
           const auto finish = AnswerAsSelf(
               StatusCompletion([this, done = std::move(done), at](const Status& status) {
                 ReportChange(TriggerEvent::FolderCreate, status, at);
                 done(status);
               }));
           // Tested before `found`, so that the client hears that the top directory exists,
           // whatever came of resolving it.
           if (IsTopDirectory(path)) return finish(Status(EEXIST));
           if (!found) return finish(GetErrorForNewName(found, path));
           const Status allowed = CheckCharacters(session_, at.path, msg::CreateDirectory);
           if (!allowed) return finish(allowed);
           // Some clients create a private folder and open it to others later. If the user may not
           // change the mode of folders, the folder would stay private.
           if (!MayChangeFolderAccess(IsLocal(at))) attributes.DropAccess();
           GetBackEnd(at).CreateDirectory(at.GetTarget(), attributes, finish);
         });
}

bool VirtualFileSystem::IsParentMissing(const VString& path) const {
  VString folder;
  RealPath at;
  if (!GetParent(path, folder) || !MapToRoot(folder, at) || !IsLocal(at)) return false;
  // Stays false if the lambda can't be run for the account: a folder counts as missing only when
  // that has been seen.
  bool isMissing = false;
  (void)RunAsAccountOf(at, [&] {
    const Status found = FollowAllLinks(at);
    // Outside the roots a folder never counts as missing: if a new folder's parent is missing,
    // AwaitParentFolder waits for it, and the delay would tell the client what is really there.
    const bool isInside = !at.root || IsWithinRoots(at.target);
    // Following can succeed although the last name doesn't exist yet, and then isNew tells. An
    // ENOENT means that the path broke off earlier. Other errors, such as EACCES, don't show that
    // the folder is missing.
    isMissing = found ? at.isNew : found.GetId() == ENOENT && isInside;
  });
  return isMissing;
}

void VirtualFileSystem::DeleteFile(
    const VString& path, std::function<void(const Status&, const std::wstring& reason)> done) {
  // No right is demanded of WorkOn here. The right to delete is tested below instead, so that a
  // refusal by the virtual root can be told from one by the file system.
  WorkOn(path, Expected::NameItself, 0, [&](const Status& found, const RealPath& at) {
    const bool mayDelete = !found || HasRights(at, needed_rights::kDeleting.file);
    const uint32_t whose = mayDelete ? msg::FileSystemPermissions : msg::VirtualRootPermissions;
    const bool hasReason = !IsTopDirectory(path);
    const auto finish = AnswerAsSelf(StatusCompletion(
        [this, done = std::move(done), at, whose, hasReason](const Status& status) {
          ReportChange(TriggerEvent::FileDelete, status, at);
          // If the root lacks the right, the reason names the virtual root's permissions. If the
          // back end answers EACCES, it names those of the file system. For ENOENT or success it
          // is empty.
          const bool isExplained = hasReason && status.GetId() == EACCES;
          done(status, isExplained ? VReportMessageParams::GetMessageTextForId(whose) : L"");
        }));
    if (!found) return finish(found);
    if (!mayDelete) return finish(Status(EACCES));
    GetBackEnd(at).DeleteFile(at.GetTarget(), finish);
  });
}

void VirtualFileSystem::DeleteDirectory(const VString& path, StatusCompletion done) {
  WorkOn(path, Expected::NameItself, needed_rights::kDeleting.directory,
         [&](const Status& found, const RealPath& at) {
           const auto finish = AnswerAsSelf(
               StatusCompletion([this, done = std::move(done), at](const Status& status) {
                 ReportChange(TriggerEvent::FolderDelete, status, at);
                 done(status);
               }));
           if (!found) return finish(found);
           // A root's own directory stays, even if the user may delete directories: without it,
           // the root would lead nowhere.
           if (IsRootItself(at)) return finish(Status(EACCES));
           GetBackEnd(at).DeleteDirectory(at.GetTarget(), finish);
         });
}

void VirtualFileSystem::CopyFile(const VString& from, const VString& to, bool overwrite,
                                 SSH2::SftpAttrib attributes, StatusCompletion done) {
  done = AnswerAsSelf(std::move(done));
  WorkOn(from, Expected::Existing, needed_rights::kReading.file,
         [&](const Status& found, const RealPath& source) {
           if (!found) return done(found);
           // The destination may exist or not. Whether it may be created is decided in
           // CopyFoundFile, once isNew is known.
           WorkOn(to, Expected::Any, needed_rights::kWriting.file,
                  [&](const Status& reached, const RealPath& destination) {
                    done(reached ? CopyFoundFile(source, destination, overwrite, attributes)
                                 : reached);
                  });
         });
}

Status VirtualFileSystem::CopyFoundFile(const RealPath& from, RealPath to, bool overwrite,
                                        SSH2::SftpAttrib attributes) const {
  if (!IsLocal(from) || !AreServedTogether(from, to)) return Status(msg::CallNotImplemented);
  // A user with the right to write but not to create can overwrite an existing file, but gets
  // EACCES for a new name.
  if (to.isNew && !HasRights(to, needed_rights::kCreating.file)) return Status(EACCES);
  // This may fill in the target of `to`, which is why `to` is passed by value and GetTarget is
  // called only afterwards.
  if (const Status allowed = CheckOpenedName(to, msg::CopyFile); !allowed) return allowed;
  DropClientTimestamps(attributes);
  const Status status =
      localFiles_->CopyFile(from.GetTarget(), to.GetTarget(), overwrite, attributes);
  if (status) RunAsSelf([&] { LogChange(msg::Copied, from, &to); });
  return status;
}
