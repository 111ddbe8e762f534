#include <cerrno>

#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/NameRules.h"
#include "server/vfs/RootListHandle.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"

// Opening files and directories.

namespace {

using namespace open_flag;

// What the file will be opened for. A client may send generic bits, which stand for several others,
// and ask by a flag to append.
uint32_t GetEffectiveAccess(const OpenRequest& request) {
  uint32_t access = ExpandGenericAccess(request.access);
  if (request.flags & (kAppend | kAppendAtomic)) {
    access = (access & ~file_access::kWriteData) | file_access::kAppendData;
  }
  return access;
}

// The right to create is checked later: without it, an existing file may still be opened.
uint32_t GetNeededRights(const OpenRequest& request) {
  const uint32_t disposition = request.flags & kDispositionMask;
  uint32_t rights = 0;
  if (request.access & file_access::kReadData) rights |= root_right::kReadFile;
  if (request.access & file_access::kReadAttributes) rights |= root_right::kReadAttributes;
  if (IsWriting(request.access)) rights |= root_right::kWriteFile;
  if (request.access & file_access::kWriteAttributes) rights |= root_right::kChangeAttributes;
  if (disposition == kCreateTruncate || disposition == kTruncateExisting) {
    rights |= root_right::kWriteFile;
  }
  return rights;
}

bool IsMissing(IVirtualRootBackEnd& server, const VString& path) {
  SSH2::SftpAttrib found;
  const auto stat = [&](auto done) { server.Stat(path, SSH2::sftp_attr::kSize, done); };
  return WaitFor(found, stat).GetId() == ENOENT;
}

}  // namespace

void VirtualFileSystem::CreateFile(const VString& path, OpenRequest request,
                                   Completion<HandlePointer> done) {
  done = AnswerAsSelf(std::move(done));
  if (IsTopDirectory(path)) return done({}, MakeObject<RootListHandle>(*this));

  request.access = GetEffectiveAccess(request);
  DropClientTimestamps(request.attributes);
  if (OpenWithoutLinks(path, request, done)) return;
  const bool isCreating = IsCreating(request.flags);
  const Expected expected = isCreating ? Expected::Any : Expected::Existing;
  WorkOn(path, expected, GetNeededRights(request), [&](const Status& found, const RealPath& at) {
    if (found) return OpenAt(at, std::move(request), done);
    done(isCreating ? GetErrorForNewName(found, path) : found, {});
  });
}

bool VirtualFileSystem::OpenWithoutLinks(const VString& path, const OpenRequest& request,
                                         const Completion<HandlePointer>& done) const {
  RealPath at;
  if (!MapToRoot(path, at) || !at.root || !IsLocal(at)) return false;
  if (std::string_view(at.path).ends_with('/')) return false;
  at.target = at.path;
  // If OpenAt may refuse to create the file, the path is followed first: it may have a missing
  // folder, and the client must hear of that instead.
  const bool mayCreate = !HasNameRules(session_) && HasRights(at, root_right::kCreateFile);
  if (IsCreating(request.flags) && !mayCreate) return false;
  if (!HasRights(at, GetNeededRights(request))) return false;

  bool isDone = false;
  const auto finish = [&](const Status& status, auto file) {
    const uint32_t error = status.GetId();
    // ELOOP means that the path holds a link, and EEXIST may come from a link to nothing. After
    // ENOENT, WorkOn finds out whether only the file is missing, its folder or the whole root.
    isDone = error != ELOOP && error != ENOENT && error != EEXIST;
    if (isDone) done(status, std::move(file));
  };
  (void)RunAsAccountOf(at, [&] { OpenAt(at, request, finish); });
  return isDone;
}

void VirtualFileSystem::OpenAt(RealPath at, OpenRequest request,
                               Completion<HandlePointer> done) const {
  const bool isCreating = IsCreating(request.flags);
  const bool mayCreate = !isCreating || HasRights(at, root_right::kCreateFile);
  if (!mayCreate) {
    if ((request.flags & kDispositionMask) != kOpenOrCreate) return done(Status(EACCES), {});
    request.flags = (request.flags & ~kDispositionMask) | kOpenExisting;
  }
  if (isCreating || (GetNeededRights(request) & root_right::kWriteFile)) {
    const Status allowed = CheckOpenedName(at, msg::CreateFile);
    if (!allowed) return done(allowed, {});
  }
  // Only HTTPS asks for all or nothing, and tells its clients whether the file is new. The server
  // of a remote root doesn't say so when it opens the file.
  const bool isNew = !IsLocal(at) && request.isAllOrNothing && IsMissing(GetBackEnd(at), at.path);
  request.isResolved = !at.target.IsEmpty();
  const bool mayChange = MayChangeAttributes(at);
  const VString pathForLog = IsLocal(at) ? at.path : VString();
  const auto whenOpen = IsLocal(at) ? std::move(request.whenOpen) : nullptr;
  GetBackEnd(at).CreateFile(
      at.GetTarget(), std::move(request),
      [done = std::move(done), mayCreate, mayChange, pathForLog, whenOpen, isNew](
          const Status& status, auto file) {
        if (!status) {
          return done(!mayCreate && status.GetId() == ENOENT ? Status(EACCES) : status, {});
        }
        if (isNew) (*file)->SetNew(true);
        if (!mayChange) (*file)->ForbidAttributeChanges();
        if (!pathForLog.IsEmpty()) (*file)->SetRealPath(pathForLog);
        if (whenOpen) whenOpen(**file);
        done(status, std::move(*file));
      });
}

Status VirtualFileSystem::CheckOpenedName(RealPath& at, uint32_t operation) const {
  if (!HasNameRules(session_)) return {};
  Status status = CheckFileName(session_, at.path, operation);
  // The links in an unrestricted user's path haven't been followed yet.
  if (status && isUnrestricted_ && IsLocal(at)) status = FollowAllLinks(at);
  return status ? CheckFileName(session_, at.GetTarget(), operation) : status;
}

void VirtualFileSystem::OpenDirectory(const VString& path,
                                      Completion<VUnknownPointer<IDirectoryHandle>> done,
                                      const std::optional<WatchRequest>& watch) {
  const auto open = [watch, done = AnswerAsSelf(std::move(done))](
                        const Status& created,
                        std::optional<VUnknownPointer<IDirectoryHandle>> directory) {
    if (!created) return done(created, {});
    const auto opened = [done, directory](const Status& status) {
      if (!status) return done(status, {});
      done(status, directory);
    };
    if (watch) return (*directory)->WatchChanges(*watch, opened);
    (*directory)->Open(opened);
  };
  if (IsTopDirectory(path)) return open({}, MakeObject<RootListHandle>(*this));

  WorkOn(path, Expected::Existing, root_right::kListDirectory,
         [&](const Status& found, const RealPath& at) {
           if (!found) return open(found, {});
           const bool mayChange = MayChangeAttributes(at);
           GetBackEnd(at).MakeDirectoryHandle(
               at.GetTarget(), [open, mayChange](const Status& status, auto directory) {
                 if (status && !mayChange) (*directory)->ForbidAttributeChanges();
                 open(status, std::move(directory));
               });
         });
}
