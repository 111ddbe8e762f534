#include <cerrno>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/vfs/CompletionWaiter.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"

// Where relative paths begin.

static Status GiveDirectory(const VString& directory, VString& out) {
  if (directory.IsEmpty()) return Status(ENAMETOOLONG);
  out = directory;
  return {};
}

Status VirtualFileSystem::GetDefaultDirectory(VString& path) const {
  return GiveDirectory(defaultDirectory_, path);
}

Status VirtualFileSystem::GetHomeDirectory(VString& path) const {
  return GiveDirectory(homeDirectory_, path);
}

Status VirtualFileSystem::SetDefaultDirectory(const VString& path, bool isVirtual) {
  VString directory = NormalizePath(path);
  if (directory[0] != '/') return Status(msg::PathSyntaxIncorrect);
  if (isVirtual && IsTopDirectory(directory)) {
    defaultDirectory_ = directory;
    return {};
  }

  RealPath at{directory};
  Status status;
  if (isVirtual) {
    status = VirtualToRealPath(directory, at);
  } else if (!isUnrestricted_) {
    status = FindCanonicalPath(at);
    directory = at.path;
    if (status) status = RealToClientPath(directory);
  }
  if (status) status = TryToList(at);
  if (status) defaultDirectory_ = directory;
  return status;
}

// `home` is the root that the configuration calls the user's home; empty for none.
void VirtualFileSystem::ChooseDefaultDirectory(const VString& home) {
  // Its name may be that of a real directory, too.
  if (!home.IsEmpty() && (SetDefaultDirectory(home, true) || SetDefaultDirectory(home, false))) {
    homeDirectory_ = home;
    return;
  }
  const VString real = VUnicodeToUTF8(session_.GetUser()->GetHomeDirectory(/*create=*/true));
  if (!SetDefaultDirectory(real, false) && !SetDefaultDirectory("/", true)) {
    defaultDirectory_.Empty();
  }
}

void VirtualFileSystem::LogDefaultDirectory() const {
  RealPath at;
  const bool isReal = VirtualToRealPath(defaultDirectory_, at).Succeeded();
  const VirtualDirectory* const root = GetRoot(at);
  const VUnicodeString alias = !isReal ? L"<The virtual root>"
                               : root  ? root->name
                                       : VUnicodeString(L"<Unrestricted>");
  VReportMessageParams message(msg::DefaultDirectoryChosen);
  session_.InsertSessionId(message);
  message.With(isReal ? PathToText(at.path) : VUnicodeString(L"/"))
      .With(alias)
      .With(session_.GetUser()->GetDisplayName());
  VLogEvent event = MakeLogEvent(topic::kAuthentication);
  event.SetReportMessage(message);
  PostLogEvent(event);
}

// ---- Is it there? ----

Status VirtualFileSystem::FindCanonicalPath(RealPath& at) const {
  CompletionWaiter waiter;
  std::optional<IVirtualRootBackEnd::Canonical> canonical;
  RunAsServer(at, [&] { GetBackEnd(at).RealpathR(at.path, waiter.GetCompletion(canonical)); });
  const Status status = waiter.Wait();
  if (status) at.path = canonical->path;
  return status;
}

Status VirtualFileSystem::TryToList(const RealPath& at) const {
  CompletionWaiter creation, opening;
  std::optional<VUnknownPointer<IDirectoryHandle>> directory;
  RunAsServer(at, [&] {
    GetBackEnd(at).CreateDirectoryObject(at.GetTarget(), creation.GetCompletion(directory));
  });
  if (const Status status = creation.Wait(); !status) return status;
  RunAsServer(at, [&] { (*directory)->Open(opening.GetCompletion()); });
  return opening.Wait();
}
