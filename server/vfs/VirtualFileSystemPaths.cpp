#include <pwd.h>

#include <algorithm>
#include <cassert>
#include <cerrno>
#include <climits>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/Retry.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/users/UserPaths.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/PathSyntax.h"
#include "server/vfs/PathWalk.h"
#include "server/vfs/RemoteBackslashes.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// From a client's path to a real one, in the steps of VirtualFileSystem::WorkOn, and the way back.

// ---- The root of a path. ----

Status VirtualFileSystem::MapToRoot(const VString& path, RealPath& out) const {
  VString absolute = path;
  // Without network paths, doubled separators are removed anyway.
  if (syntax_.hasNetworkPaths && session_.GetConfig()->RemoveDuplicatePathSeparators) {
    absolute.Replace("//", "/");
  }
  if (Status status = MakeVirtualPath(absolute, defaultDirectory_); !status) return status;

  const auto root = std::ranges::find_if(roots_, [&](const VirtualDirectory& candidate) {
    return IsPathWithin(absolute, candidate.virtualPath);
  });
  if (root != roots_.end()) {
    out.root = root - roots_.begin();
    out.path = MovePath(absolute, root->virtualPath, root->directory);
    // On some other servers, «\..\» leads upwards, too, and so out of the root.
    const bool isClosed = root->isUnavailable || (!root->isLocal && ClimbsByBackslash(absolute));
    // Not ENOENT: a program that mirrors the root would take missing files for deleted.
    return Status(isClosed ? EACCES : 0);
  }
  out.path = absolute;
  if (isUnrestricted_) return {};
  return Status(absolute == "/" ? EACCES : ENOENT);
}

Status VirtualFileSystem::MakeVirtualPath(VString& clientPath, const VString& base) const {
  // The system would read the path up to the NUL only, and so another name than the one that was
  // checked.
  if (std::string_view(clientPath).find('\0') != std::string_view::npos) return Status(EINVAL);
  VString path = clientPath;
  Status status = ResolveDotDot(path, base);
  if (status) status = syntax_.MakeAbsolute(path, base);
  if (status) clientPath = path;
  return status;
}

// ---- Where the links in a path lead. ----

Status VirtualFileSystem::FollowLinks(RealPath& at, Expected expected) const {
  assert(isRunningAsAccount_);  // else the daemon would look, which may see more than the user
  if (!at.root) return {};
  if (!IsLocal(at)) return ResolveBackslashes(GetBackEnd(at), GetRoot(at)->directory, at.path);

  // The name of a root itself lies outside the root, so a root is resolved like any folder.
  const bool isName = expected == Expected::NameItself && !IsRootItself(at);
  VString name;
  const VString path = isName ? VSplitPath(at.path, name) : at.path;
  // Most paths hold no link. One system call finds that out, however deep the path is.
  const HeldFile file(path, Links::Refuse);
  const bool isMissing = !file && VGetLastError() == ENOENT;  // and the path holds no link
  if (file || (isMissing && expected == Expected::Existing)) {
    at.target = NormalizePath(path);
    DropLastSlash(at.target);
    at.isNew = isMissing;
  } else if (const Status followed = FollowStepByStep(path, expected, at); !followed) {
    return followed;
  }
  if (isName) at.target = VCombinePath(at.target, name);
  // With a "/" at the end, the system accepts directories only.
  if ((isName || at.isNew) && std::string_view(at.path).ends_with('/')) at.target += "/";
  return isUnrestricted_ || IsWithinRoots(at.target) ? Status() : Status(ENOENT);
}

// A link to nothing stands for the new file that it names.
Status VirtualFileSystem::FollowStepByStep(const VString& path, Expected expected,
                                           RealPath& at) const {
  const PathWalk walk = WalkPath(path);
  const int error = walk.GetError();
  const bool isFree =
      walk.IsLastNameMissing() || (expected == Expected::LinkTarget && error == ENOENT);
  at.isNew = isFree && expected != Expected::NameItself;
  if (error == 0 || at.isNew) {
    at.target = walk.GetPath();
    return Status(IsMisled(walk) ? ENOENT : 0);
  }
  // Outside the roots everything looks missing, whatever the real failure is.
  at.target = FromSystemPath(walk.GetFolder());
  return Status(IsShown(at.target) ? error : ENOENT);
}

// The walk hides what lies outside the roots: by a link that leads out of them and back, a user
// could learn what exists there.
PathWalk VirtualFileSystem::WalkPath(const VString& path) const {
  PathWalk walk(path, [this](const VString& reached) { return IsShown(reached); });
  if (!chroot_.IsEmpty()) {
    walk.SetTop(chroot_, [this](const VString& link) { return IsRelativeToChroot(link); });
  }
  walk.FollowAll();
  return walk;
}

// Whether the "/" at the start of a link stands for the user's home, as it does for a chrooted
// user's own programs. It doesn't if the link names the home by its real path.
bool VirtualFileSystem::IsRelativeToChroot(std::string_view link) const {
  if (chroot_.IsEmpty() || !link.starts_with('/') || IsPathWithin(link, chroot_)) return false;
  const VUnicodeString home = session_.GetUser()->GetHomeDirectory(/*create=*/false);
  return !IsPathWithin(link, VUnicodeToUTF8(home));
}

// Whether the path leads through a link that an internal user may have made as a trap for others.
// Internal users share one account, so the owner of a link doesn't tell which of them has made it.
// That account's links lead users only to what lies below the link's own folder. But an internal
// user may follow them anywhere from a root that is this user's alone.
bool VirtualFileSystem::IsMisled(const PathWalk& walk) const {
  const UserPointer user = session_.GetUser();
  if (walk.GetFollowedLinks().empty() || !user) return false;
  const bool isInternal = user->IsInternalUser();
  const uid_t account = isInternal ? geteuid() : FindSharedAccount();
  const VString target = walk.GetPath();
  const auto liesInOwnRoot = [&](const VString& folder) {
    return isInternal && std::ranges::any_of(roots_, [&](const VirtualDirectory& root) {
             return root.isLocal && IsPathWithin(folder, root.directory) &&
                    IsPersonalPath(root.configuredDirectory);
           });
  };
  return account != 0 &&
         std::ranges::any_of(walk.GetFollowedLinks(), [&](const PathWalk::FollowedLink& link) {
           const VString folder = VGetDirectoryPart(link.path);
           return link.owner == account && !IsPathWithin(target, folder) && !liesInOwnRoot(folder);
         });
}

// The account that internal users share; 0 if there are none.
uid_t VirtualFileSystem::FindSharedAccount() const {
  const auto config = session_.GetConfig();
  if (sharedAccount_ == 0 && config->EnableUserDatabase) {
    const VString name(config->UserDatabaseLocalUserName.GetValue());
    const passwd* const account = Retry([&] { return getpwnam(name.c_str()); }, IsInterrupted);
    if (account) sharedAccount_ = account->pw_uid;
  }
  return sharedAccount_;
}

bool VirtualFileSystem::IsWithinRoots(std::string_view target) const {
  return std::ranges::any_of(roots_, [target](const VirtualDirectory& root) {
    return root.isLocal && IsPathWithin(target, root.directory);
  });
}

// Whether the client may know of the path: it lies in a root or above one.
bool VirtualFileSystem::IsShown(std::string_view path) const {
  return isUnrestricted_ || std::ranges::any_of(roots_, [path](const VirtualDirectory& root) {
           return root.isLocal &&
                  (IsPathWithin(path, root.directory) || IsPathWithin(root.directory, path));
         });
}

// ---- All steps, for callers that want only the path. ----

Status VirtualFileSystem::VirtualToRealPath(const VString& path, RealPath& out,
                                            uint32_t rights) const {
  if (IsTopDirectory(path)) return Status(msg::NoRealPath);
  Status status;
  WorkOn(path, Expected::Any, rights, [&](const Status& found, const RealPath& at) {
    status = found;
    if (found) out = at;
  });
  return status;
}

// ---- Questions about a path. ----

bool VirtualFileSystem::IsTopDirectory(const VString& path) const {
  VString absolute = path;
  return !isUnrestricted_ && MakeVirtualPath(absolute, defaultDirectory_) && absolute == "/" &&
         std::ranges::none_of(roots_, [](const auto& root) { return root.virtualPath == "/"; });
}

bool VirtualFileSystem::IsRootItself(const RealPath& at) const {
  return at.root && IsPathWithin(roots_[*at.root].directory, at.path);
}

bool VirtualFileSystem::HasLostRoot(const RealPath& at) const {
  std::string native;
  return at.root && IsLocal(at) && ToSystemPath(roots_[*at.root].directory, native) &&
         !VFileStatus(native.c_str()).Exists() && VGetLastError() == ENOENT;
}

Status VirtualFileSystem::GetErrorForNewName(const Status& failure, const VString& path) const {
  if (failure.GetId() != ENOENT) return failure;
  VString folder;
  if (const Status status = GetParent(path, folder); !status) return status;
  RealPath at;
  const bool exists = IsTopDirectory(folder) || (VirtualToRealPath(folder, at) && !at.isNew);
  return Status(exists ? EACCES : ENOENT);
}

// ---- ".." ----

// Removes ".." behind a name. «link/..» is the folder above the one to which the link leads, as for
// the system. But ".." at the beginning of a relative path, and in a remote root, shortens the path
// as text.
Status VirtualFileSystem::ResolveDotDot(VString& path, const VString& base) const {
  if (syntax_.hasRootPrefixes || syntax_.hasNetworkPaths) return {};
  std::string_view folder, rest;
  while (SplitAtParent(path, folder, rest)) {
    if (path.length() > PATH_MAX) return Status(ENAMETOOLONG);
    VString parent(folder);
    if (Status status = syntax_.MakeAbsolute(parent, base); !status) return status;
    if (Status status = GoUp(parent); !status) return status;
    path = parent + VString(rest);
  }
  return {};
}

// Replaces the path of a folder with the one above it. Above the roots lies their list.
Status VirtualFileSystem::GoUp(VString& path) const {
  RealPath at;
  Status status = MapToRoot(path + VString("/"), at);  // the "/" demands a folder
  // This must also work for a root that can't be opened.
  if (IsRootItself(at)) {
    path = VGetDirectoryPart(path);
    return {};
  }
  if (status) status = FindPathWithoutLinks(at, path);
  if (status) path = VGetDirectoryPart(path);
  return status;
}

// Replaces the virtual path of a local folder with the one without links. A folder outside the
// roots looks missing.
Status VirtualFileSystem::FindPathWithoutLinks(RealPath& at, VString& path) const {
  if (!IsLocal(at)) return {};
  Status status;
  const Status reached = RunAsAccountOf(at, [&] { status = FollowAllLinks(at); });
  if (!reached || !status) return reached ? status : reached;
  if (at.isNew) return Status(ENOENT);

  // Most paths hold no link. GoUp gives them a "/" at the end.
  if (at.target + VString("/") == at.path) return {};
  path = at.target;
  status = RealToVirtualPath(path, at.root);
  // Another root may lie at that virtual path and hide the folder.
  RealPath shown;
  const bool isShown = status && MapToRoot(path, shown) && shown.path == at.target;
  return Status(isShown ? 0 : ENOENT);
}

// Like FollowLinks, but also for an unrestricted user, for whom FollowLinks does nothing.
Status VirtualFileSystem::FollowAllLinks(RealPath& at) const {
  if (at.root) return FollowLinks(at, Expected::Any);
  PathWalk walk(at.path);
  walk.FollowAll();
  at.isNew = walk.IsLastNameMissing();
  if (walk.GetError() != 0 && !at.isNew) return Status(walk.GetError());
  at.target = walk.GetPath();
  return {};
}

// ---- Back to clients' paths. ----

Status VirtualFileSystem::RealToClientPath(VString& path,
                                           std::optional<size_t> preferredRoot) const {
  const Status status = RealToVirtualPath(path, preferredRoot);
  return status ? syntax_.ToClientSyntax(path) : status;
}

Status VirtualFileSystem::RealToVirtualPath(VString& path,
                                            std::optional<size_t> preferredRoot) const {
  const auto holdsPath = [&path](const VirtualDirectory& root) {
    return root.isLocal && IsPathWithin(path, root.directory);
  };
  auto root = roots_.begin() + preferredRoot.value_or(0);
  if (!preferredRoot || !holdsPath(*root)) root = std::ranges::find_if(roots_, holdsPath);
  if (root != roots_.end()) {
    path = MovePath(path, root->directory, root->virtualPath);
    return {};
  }
  if (!isUnrestricted_) return Status(ENOENT);
  path = NormalizePath(path);
  return {};
}

// A path that the client's syntax can't express stays as it is.
VString VirtualFileSystem::ToClientPath(VString virtualPath) const {
  (void)syntax_.ToClientSyntax(virtualPath);
  return virtualPath;
}

VString VirtualFileSystem::GetRootPath(size_t root) const {
  return ToClientPath(roots_.at(root).virtualPath);
}

Status VirtualFileSystem::MakeAbsoluteClientPath(VString& path) const {
  const Status status = MakeVirtualPath(path, defaultDirectory_);
  return status ? syntax_.ToClientSyntax(path) : status;
}

Status VirtualFileSystem::ComposeClientPath(VString& path, const VString& base) const {
  VString virtualBase = base;
  Status status = syntax_.FromClientSyntax(virtualBase);
  if (status) status = MakeVirtualPath(path, virtualBase);
  return status ? syntax_.ToClientSyntax(path) : status;
}

Status VirtualFileSystem::GetParent(const VString& path, VString& parent) const {
  parent = path;
  const Status status = MakeVirtualPath(parent, defaultDirectory_);
  if (status) parent = ToClientPath(VGetDirectoryPart(parent));
  return status;
}

void VirtualFileSystem::FindCanonicalPath(const VString& path, Completion<CanonicalPath> done) {
  done = AnswerAsSelf(std::move(done));
  if (IsTopDirectory(path)) {
    return Stat(path, SSH2::sftp_attr::kSize, [done](const Status& status, auto attributes) {
      done(status, CanonicalPath{"/", std::move(attributes)});
    });
  }

  WorkOn(path, Expected::Existing, root_right::kCanonicalizePath,
         [&](const Status& found, const RealPath& at) {
           if (!found) return done(found, {});
           const auto answer = [this, done, path, at](const Status& status, auto canonical) {
             if (!status) return done(status, {});
             // A real path on another server means nothing to the client.
             VString shown = IsLocal(at) ? canonical->path : path;
             const Status converted =
                 IsLocal(at) ? RealToClientPath(shown, at.root) : MakeAbsoluteClientPath(shown);
             if (!converted) return done(converted, {});
             DropLastSlash(shown);
             done(status, CanonicalPath{shown, std::move(canonical->attributes)});
           };
           if (at.target.IsEmpty()) return GetBackEnd(at).Realpath(at.path, answer);
           // The links have been resolved above. By now they could lead elsewhere.
           GetBackEnd(at).Stat(at.target, 0, [&](const Status& status, auto attributes) {
             using Canonical = IVirtualRootBackEnd::Canonical;
             answer(status, status ? std::optional(Canonical{at.target, std::move(*attributes)})
                                   : std::nullopt);
           });
         });
}
