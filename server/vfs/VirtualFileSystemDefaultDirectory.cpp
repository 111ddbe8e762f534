/*
 * Keeps the directory where relative paths begin, and sets, returns and logs it. A new directory
 * is made absolute, mapped to its real place and entered on trial, and is stored only if all that
 * succeeds, so a failure leaves the old one in force. Back ends answer through completions.
 * CompletionWaiter turns these into a plain status: the call is started under the user's account,
 * and the wait follows outside it.
 */
#include <fcntl.h>

#include <cerrno>

#include "server/interfaces/SessionLog.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// The default directory, where relative paths begin.

Status VirtualFileSystem::GetDefaultDirectory(VString& path) const {
  if (defaultDirectory_.IsEmpty()) return Status(ENAMETOOLONG);
  path = defaultDirectory_;
  return syntax_.ToClientSyntax(path);
}

Status VirtualFileSystem::SetDefaultDirectory(const VString& path, bool isVirtual) {
  const VString given = isVirtual ? ToClientPath(path) : path;
  VString directory = given;
  const ClientSyntax syntax = isVirtual ? syntax_ : ClientSyntax();
  if (!syntax.MakeAbsolute(directory, {})) return Status(msg::PathSyntaxIncorrect);
  // The virtual top directory has no single real folder that could be entered, so it is stored
  // without a trial.
  if (isVirtual && IsTopDirectory(given)) {
    defaultDirectory_ = directory;
    return {};
  }

  // There are three cases. A virtual path is mapped to its real place. A real path of a restricted
  // user is followed first, then mapped back to a virtual one in `directory`, while `at` keeps the
  // real path for the trial. A real path of an unrestricted user is used as it is.
  RealPath at{directory};
  Status status;
  if (isVirtual) {
    status = VirtualToRealPath(given, at);
  } else if (!isUnrestricted_) {
    status = FollowOnBackEnd(at);
    directory = at.path;
    if (status) status = RealToVirtualPath(directory);
  }
  if (status) status = TryToEnter(at);
  if (!status) return status;
  // The path is kept without links. So a local folder stays the default directory, as after a
  // chdir(2), even if another user changes the links that have led to it.
  VString entered = directory;
  // `entered` is a separate copy, so `directory` is still intact if no path without links is
  // found.
  defaultDirectory_ = FindPathWithoutLinks(at, entered) ? entered : directory;
  return {};
}

void VirtualFileSystem::LogDefaultDirectory() const {
  RealPath at;
  const bool isReal = VirtualToRealPath(ToClientPath(defaultDirectory_), at).Succeeded();
  const VirtualDirectory* const root = GetRoot(at);
  const VUnicodeString alias = !isReal ? L"<The virtual root>"
                               : root  ? root->name
                                       : VUnicodeString(L"<Unrestricted>");
  LogForSession(session_, topic::kAuthentication, msg::DefaultDirectoryChosen,
                isReal ? PathToText(at.path) : VUnicodeString(L"/"), alias,
                session_.GetUser()->GetDisplayName());
}

// ---- Whether a directory can be entered. ----

Status VirtualFileSystem::FollowOnBackEnd(RealPath& at) const {
  CompletionWaiter waiter;
  std::optional<IVirtualRootBackEnd::Canonical> canonical;
  Status status = RunAsAccountOf(
      at, [&] { GetBackEnd(at).Realpath(at.path, waiter.GetCompletion(canonical)); });
  if (status) status = waiter.Wait();
  // The canonical path may be read only after the wait has succeeded, as it is the completion that
  // fills it in.
  if (status) at.path = canonical->path;
  return status;
}

// The user needn't be allowed to list a local folder: some folders only take uploads.
Status VirtualFileSystem::TryToEnter(const RealPath& at) const {
  if (!IsLocal(at)) return TryToList(at);
  Status status;
  const Status reached = RunAsAccountOf(at, [&] {
    struct stat found;
    const HeldFile folder(at.GetTarget(), GetLinkRule(*this), O_DIRECTORY);
    // Looking up "." inside the folder takes search permission on it, which is what chdir(2) would
    // ask for.
    status =
        Status::FromSystemResult(folder && fstatat(folder.GetDescriptor(), ".", &found, 0) == 0);
  });
  // `reached` tells whether the account could be used at all, and `status` what came of the
  // folder.
  return reached ? status : reached;
}

Status VirtualFileSystem::TryToList(const RealPath& at) const {
  CompletionWaiter creation, opening;
  std::optional<VUnknownPointer<IDirectoryHandle>> directory;
  Status status = RunAsAccountOf(at, [&] {
    GetBackEnd(at).MakeDirectoryHandle(at.GetTarget(), creation.GetCompletion(directory));
  });
  if (status) status = creation.Wait();
  // The first completion supplies the handle, so it must have been awaited before Open is called.
  // Close follows only a successful Open, and its result doesn't change the answer.
  if (status) status = RunAsAccountOf(at, [&] { (*directory)->Open(opening.GetCompletion()); });
  if (status) status = opening.Wait();
  if (status) (void)(*directory)->Close(0);
  return status;
}
