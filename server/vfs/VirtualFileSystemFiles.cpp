#include <cerrno>

#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/RootListHandle.h"
#include "server/vfs/UploadTurn.h"
#include "server/vfs/UploadWait.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"

// Opening files and directories.

namespace {

using namespace open_flag;

// What the file will really be opened for. Some bits stand for several others, as clients of old
// versions of the protocol are translated, and appending is a way of writing.
uint32_t GetEffectiveAccess(const OpenRequest& request) {
  uint32_t access = ExpandGenericAccess(request.access);
  if (request.flags & (kAppend | kAppendAtomic)) {
    access = (access & ~file_access::kWriteData) | file_access::kAppendData;
  }
  return access;
}

// Creating is asked for apart: without that right, an existing file may still be opened.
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

}  // namespace

void VirtualFileSystem::CreateFile(const VString& path, OpenRequest request,
                                   Completion<HandlePointer> done) {
  done = AnswerAsSelf(std::move(done));
  if (IsTopDirectory(path)) return done({}, MakeObject<RootListHandle>(*this));

  request.access = GetEffectiveAccess(request);
  DropClientTimestamps(request.attributes);
  const bool isCreating = IsCreating(request.flags);
  const Place place = isCreating ? Place::New : Place::Existing;
  WorkOn(
      path, place, GetNeededRights(request),
      [&](const Status& found, const RealPath& at) {
        if (found) return OpenAt(at, std::move(request), done);
        const bool isMissing = isCreating && found.GetId() == ENOENT;
        done(isMissing ? ExplainMissing(path) : found, {});
      },
      ImpersonationPolicy::AsUser,
      [&](const RealPath& at) { return TryToOpen(at, request, done); });
}

bool VirtualFileSystem::TryToOpen(RealPath at, const OpenRequest& request,
                                  const Completion<HandlePointer>& done) const {
  if (!at.root || !IsLocal(at) || std::string_view(at.path).ends_with('/')) return false;
  at.target = at.path;
  // What keeps a file from being created depends on where the path leads.
  const bool isCreating = IsCreating(request.flags);
  if (isCreating && (HasNameRules() || !HasRights(at, root_right::kCreateFile))) return false;
  if (!HasRights(at, GetNeededRights(request))) return false;

  bool isDone = false;
  OpenAt(at, request, [&](const Status& status, auto file) {
    const uint32_t error = status.GetId();
    // ELOOP is that of a link, and the others may be those of a link to nothing.
    isDone = error != ELOOP && error != ENOENT && error != EEXIST;
    if (isDone) done(status, std::move(file));
  });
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
    if (const Status allowed = CheckFileName(at, msg::CreateFile); !allowed)
      return done(allowed, {});
  }
  std::shared_ptr<UploadTurn> turn;
  if (!IsLocal(at)) {
    if (const Status taken = TakeRemoteTurn(at, request, turn); !taken) return done(taken, {});
  }
  request.isResolved = !at.target.IsEmpty();
  // Web servers write a new file and give it the name, and their clients count on that: some delete
  // a file that they can't write, and try again.
  request.mayTakeName = IsWeb() && IsEmptying(request.flags) &&
                        HasRights(at, root_right::kDeleteFile | root_right::kCreateFile);
  const bool mayChange = MayChangeAttributes(at);
  const bool empties = IsEmptying(request.flags), isTry = request.isTry;
  const bool refusesOthers = request.flags & kBlockWrite;
  const VString shownPath = IsLocal(at) ? at.path : VString();
  const auto whenOpen = IsLocal(at) ? std::move(request.whenOpen) : nullptr;
  GetBackEnd(at).CreateFile(
      at.GetTarget(), std::move(request),
      [done = std::move(done), mayCreate, mayChange, shownPath, whenOpen, alias = GetRootAlias(at),
       turn, empties, isTry, refusesOthers](const Status& status, auto file) {
        if (turn && empties) turn->EndChange();
        if (turn && isTry && status) turn->SetCreated();
        if (turn && status) turn->SetOpen(refusesOthers);
        if (!status) {
          return done(!mayCreate && status.GetId() == ENOENT ? Status(EACCES) : status, {});
        }
        if (!mayChange) (*file)->ForbidAttributeChanges();
        if (!shownPath.IsEmpty()) (*file)->SetRealPath(shownPath);
        (*file)->SetRootAlias(alias);
        if (whenOpen) whenOpen(**file);
        done(status, std::move(*file));
      });
}

UploadTurn::Place VirtualFileSystem::LocateOnServer(const VString& path, size_t root) const {
  return UploadTurn::Locate(roots_[root].remote.Describe(path));
}

std::optional<UploadTurn::Place> VirtualFileSystem::FindOnServer(const VString& path) const {
  RealPath at;
  if (!VirtualToRealPath(path, at) || !IsRemoteRoot(at.root)) return {};
  return LocateOnServer(at.path, *at.root);
}

std::optional<UploadTurn::File> VirtualFileSystem::IdentifyFile(const VString& path) const {
  RealPath at;
  if (!VirtualToRealPath(path, at)) return {};
  if (IsRemoteRoot(at.root)) {
    return UploadTurn::IdentifyOnServer(roots_[*at.root].remote.Describe(at.path));
  }
  struct stat found;
  bool isFound = false;
  (void)RunAsAccountOf(at, [&] { isFound = stat(at.GetTarget().c_str(), &found) == 0; });
  return isFound ? std::optional(UploadTurn::Identify(found)) : std::nullopt;
}

bool VirtualFileSystem::HasBeenStoredSince(const VString& path,
                                           IClientSession::Moment moment) const {
  const auto file = IdentifyFile(path);
  return file && UploadTurn::HasBeenStoredSince(*file, moment);
}

bool VirtualFileSystem::IsBeingUploaded(const VString& path) const {
  const auto file = IdentifyFile(path);
  return file && UploadTurn::IsBeingUploaded(*file);
}

bool VirtualFileSystem::HasUnseenFiles(const VString& folder) const {
  const auto file = IdentifyFile(folder);
  return file && UploadTurn::HasUnseenFiles(*session_.GetUser(), *file);
}

bool VirtualFileSystem::HasBeenStoredOnServerSince(const VString& path,
                                                   IClientSession::Moment moment) const {
  const auto place = FindOnServer(path);
  return place && UploadTurn::HasBeenStoredSince(*place, moment);
}

bool VirtualFileSystem::IsBeingSent(const VString& path) const {
  const UserPointer user = session_.GetUser();
  const auto place = FindOnServer(path);
  if (place && UploadTurn::IsBeingSent(*user, *place)) return true;
  const auto file = IdentifyFile(path);
  return file && UploadTurn::HasSilentTry(*user, *file);
}

// Before the file is opened, or gets another size. If `request` is to empty it, the caller ends the
// change.
Status VirtualFileSystem::TakeRemoteTurn(const RealPath& at, OpenRequest& request,
                                         std::shared_ptr<UploadTurn>& turn) const {
  auto claim = UploadTurn::FindClaim(*this, request);
  if (!claim) return {};
  const bool empties = claim->empties = std::exchange(claim->isWhole, false);
  claim->isOpen = false;  // perhaps the user can't write it
  claim->timeBefore = request.timeBefore;
  claim->isLooking = static_cast<bool>(request.mayReplace);
  turn = std::make_shared<UploadTurn>();
  request.turn = turn;
  const UploadTurn::Place place = LocateOnServer(at.path, *at.root);
  if (Status entered = turn->EnterOnServer(place, *claim); !entered) return entered;
  if (request.mayReplace) {
    if (Status wanted = AskMayReplace(at, request); !wanted) return wanted;
  }
  if ((empties || request.isTry) && turn->HasRivals()) {
    // Nobody may break off an upload to a file that he can't write.
    UploadTurn::Written present;
    const Status found = LookForWriting(at, present);
    if (!found && found.GetId() != ENOENT) return found;
    if (request.isTry) {
      const auto written = found ? turn->TakeOwnTry() : std::nullopt;
      const bool isOwn = written && LookForWriting(at, present) && present == written;
      if (isOwn) request.flags = (request.flags & ~kDispositionMask) | kCreateTruncate;
    } else if (Status taken = turn->Take(0); !taken) {
      return taken;
    }
  }
  if (!IsEmptying(request.flags)) return {};
  const Status begun = turn->BeginChange();
  return begun ? AwaitEarlierWrites(*turn) : begun;
}

Status VirtualFileSystem::AskMayReplace(const RealPath& at, const OpenRequest& request) const {
  SSH2::SftpAttrib found(attributeVersion_);
  constexpr uint32_t kWanted =
      SSH2::sftp_attr::kSize | SSH2::sftp_attr::kPermissions | SSH2::sftp_attr::kModifyTime;
  const Status status =
      WaitFor(found, [&](auto done) { GetBackEnd(at).Stat(at.path, kWanted, done); });
  if (status) return request.mayReplace(found);
  return status.GetId() == ENOENT ? Status() : status;
}

Status VirtualFileSystem::LookForWriting(const RealPath& at, UploadTurn::Written& present) const {
  VUnknownPointer<IFileHandle> file;
  Status status = WaitFor(file, [&](auto done) {
    GetBackEnd(at).CreateFile(at.path, {.access = file_access::kWriteData}, done);
  });
  if (!status) return status;
  SSH2::SftpAttrib found(attributeVersion_);
  constexpr uint32_t kWanted = SSH2::sftp_attr::kSize | SSH2::sftp_attr::kModifyTime;
  status = WaitFor(found, [&](auto done) { file->Stat(kWanted, done); });
  present = {found.size, found.modifyTime.seconds, found.modifyTime.nanoseconds};
  file->SuppressAccessLog();
  (void)file->Close(0);
  return status;
}

void VirtualFileSystem::OpenDirectory(const VString& path, DirectoryCompletion done) {
  OpenDirectory(path, std::nullopt, std::move(done));
}

void VirtualFileSystem::OpenDirectory(const VString& path, const std::optional<WatchRequest>& watch,
                                      DirectoryCompletion done) {
  const auto open = [watch, done = AnswerAsSelf(std::move(done))](
                        const Status& created,
                        std::optional<VUnknownPointer<IDirectoryHandle>> directory) {
    if (!created) return done(created, {});
    const auto opened = [done, directory](const Status& status) {
      status ? done(status, directory) : done(status, {});
    };
    watch ? (*directory)->WatchChanges(*watch, opened) : (*directory)->Open(opened);
  };
  if (IsTopDirectory(path)) return open({}, MakeObject<RootListHandle>(*this));

  WorkOn(path, Place::Existing, root_right::kListDirectory,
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
