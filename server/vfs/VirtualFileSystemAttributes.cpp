/*
 * Answers questions about the attributes, free space and volumes behind a client path, and applies
 * attribute changes. Public calls wrap their completion with AnswerAsSelf, then give WorkOn the
 * path, the kind of name expected and the right needed. WorkOn's callback gets a status and the
 * resolved place, and passes the request to that place's back end. Volumes are the exception: they
 * are read on this machine, and their real directories are turned into client paths before the
 * client gets them.
 */
#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/RootListHandle.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"

// Attributes of files, and of the volumes that hold them.

void VirtualFileSystem::Stat(const VString& path, uint32_t attributes, AttribCompletion done) {
  done = AnswerAsSelf(std::move(done));
  if (IsTopDirectory(path)) {
    return MakeObject<RootListHandle>(*this)->Stat(attributes, std::move(done));
  }
  WorkOn(path, Expected::Existing, root_right::kReadAttributes,
         [&](const Status& found, const RealPath& at) {
           if (!found) return done(found, {});
           GetBackEnd(at).Stat(at.GetTarget(), attributes, done);
         });
}

// lstat(2) and readlink(2) follow a link that has a "/" behind it.
VirtualFileSystem::Expected VirtualFileSystem::ExpectLinkOrTarget(const VString& path) {
  // "/a/link/" gives Existing, so the link is followed, while "/a/link" gives NameItself. This
  // relies on NormalizePath keeping a slash at the end.
  return std::string_view(NormalizePath(path)).ends_with('/') ? Expected::Existing
                                                              : Expected::NameItself;
}

void VirtualFileSystem::LStat(const VString& path, uint32_t attributes, AttribCompletion done) {
  // Stat wraps the completion itself, so the top directory is handed over before the wrapping
  // below.
  if (IsTopDirectory(path)) return Stat(path, attributes, std::move(done));
  done = AnswerAsSelf(std::move(done));
  WorkOn(path, ExpectLinkOrTarget(path), root_right::kReadLinkAttributes,
         [&](const Status& found, const RealPath& at) {
           if (!found) return done(found, {});
           GetBackEnd(at).LStat(at.GetTarget(), attributes, done);
         });
}

void VirtualFileSystem::DropClientTimestamps(SSH2::SftpAttrib& attributes) const {
  if (!session_.GetConfig()->UseServerTimestampforSFTPUploads) return;
  // Only the flags are cleared. The times stay in the structure, but no longer count as set.
  attributes.flags &= ~(SSH2::sftp_attr::kAccessTime | SSH2::sftp_attr::kModifyTime);
}

void VirtualFileSystem::DropForbiddenAccess(int file, SSH2::SftpAttrib& attributes) const {
  struct stat found;
  // The cheap tests come first, so that fstat runs only for a user who may not change the access
  // of folders. It asks the open descriptor, so a rename meanwhile can't make it look at something
  // else.
  const bool isDropped = attributes.SetsAccess() && !MayChangeFolderAccess(/*areLocal=*/true) &&
                         fstat(file, &found) == 0 && S_ISDIR(found.st_mode);
  if (isDropped) attributes.DropAccess();
}

void VirtualFileSystem::SetStat(const VString& path, SSH2::SftpAttrib attributes,
                                StatusCompletion done) {
  done = AnswerAsSelf(std::move(done));
  DropClientTimestamps(attributes);
  WorkOn(path, Expected::Existing, root_right::kChangeAttributes,
         [&](const Status& found, const RealPath& at) {
           if (!found) return done(found);
           if (attributes.SetsAccess() && IsSharedRoot(at)) return done(Status(EACCES));
           // CheckOpenedName may follow links and fill in the target of the path it gets. It needs
           // a copy that it can change, and SetStat below must use that same copy, so that the
           // file checked is the file changed.
           RealPath file = at;
           if (attributes.Has(SSH2::sftp_attr::kSize)) {  // changes the content, like an upload
             if (const Status allowed = CheckOpenedName(file, msg::CreateFile); !allowed)
               return done(allowed);
           }
           GetBackEnd(at).SetStat(file.GetTarget(), attributes, done);
         });
}

void VirtualFileSystem::GetSpaceAvailable(const VString& path, Completion<SSH2::vfstat> done) {
  done = AnswerAsSelf(std::move(done));
  if (IsTopDirectory(path)) {
    // A program that mounts the top directory asks once how much space there is, and stores nothing
    // if there is none. So it gets the free space of the first local root.
    const auto first = std::ranges::find_if(roots_, &VirtualDirectory::isLocal);
    // Reports success even if the space is unknown, with zeros and a name length of 255. So the
    // ENOENT passed below, when there is no local root, only selects the zeros and never reaches
    // the client.
    const auto tell = [done](const Status& known, const std::optional<SSH2::vfstat>& space) {
      done({}, known ? *space : SSH2::vfstat{.maximumNameLength = 255});
    };
    // Asking again by the root's client path makes the usual check of kReadFreeSpace apply to that
    // root. If it is refused, the client gets zeros here, too.
    return first == roots_.end() ? tell(Status(ENOENT), {})
                                 : GetSpaceAvailable(ToClientPath(first->virtualPath), tell);
  }
  WorkOn(path, Expected::Existing, root_right::kReadFreeSpace,
         [&](const Status& found, const RealPath& at) {
           if (!found) return done(found, {});
           GetBackEnd(at).GetSpaceAvailable(at.GetTarget(), done);
         });
}

void VirtualFileSystem::GetVolumeInformation(const VString& path, Completion<Volumes> done) {
  done = AnswerAsSelf(std::move(done));
  if (path.IsEmpty()) return ListVolumes(done);
  WorkOn(path, Expected::Existing, root_right::kReadVolumeInformation,
         [&](const Status& found, const RealPath& at) {
           if (!found) return done(found, {});
           // FromPath reads a volume of this machine, so a path on another server can't be looked
           // up here.
           if (!IsLocal(at)) return done(Status(msg::CallNotImplemented), {});
           Volumes volumes(1);
           if (!volumes[0].FromPath(PathToText(at.GetTarget()).c_str())) {
             return done(Status(volumes[0].error), {});
           }
           const Status shown = UseClientPath(volumes[0]);
           if (!shown) return done(shown, {});
           done(shown, std::move(volumes));
         });
}

// The volumes whose top directory the user can see.
void VirtualFileSystem::ListVolumes(const Completion<Volumes>& done) const {
  // The lambda answers by itself, on success and on error. The status returned here matters only
  // if the lambda couldn't be run for the account, so the completion is called once.
  const Status status = RunAsAccountOf({}, [&] {
    Volumes volumes;
    VVolumeIterator iterator;
    for (VVolumeIterator::VolumeInformation volume; iterator.Next(volume);) {
      RealPath at;
      // The order counts: UseClientPath replaces the real directory with the client path, which
      // VirtualToRealPath then checks for the right. A volume that fails either step is left out
      // without an error.
      if (UseClientPath(volume) && VirtualToRealPath(VUnicodeToUTF8(volume.directory), at,
                                                     root_right::kReadVolumeInformation)) {
        volumes.push_back(volume);
      }
    }
    // Next returns false at the end of the list and on failure alike. Only the error tells them
    // apart, and after a failure the partial list is dropped.
    const VReportMessageParams& error = iterator.GetError();
    if (error.GetMessageId() != 0) return done(Status(error), {});
    done({}, std::move(volumes));
  });
  if (!status) done(status, {});
}

// Replaces the volume's directory with its client path.
Status VirtualFileSystem::UseClientPath(VVolumeIterator::VolumeInformation& volume) const {
  VString directory = VUnicodeToUTF8(volume.directory);
  const Status status = RealToClientPath(directory);
  if (status) volume.directory = PathToText(directory);
  return status;
}
