/*
 * Carries each operation from a client's path to its answer: WorkOn finds the root, changes
 * identity through RunAsAccountOf, follows links, checks rights and then calls the work. Answers
 * given meanwhile are queued in `answers_` and run once the outermost RunAsAccountOf has left the
 * account. The small functions at the end choose the back end for a path.
 */
#include "server/vfs/VirtualFileSystem.h"

#include <cerrno>
#include <utility>

#include "server/vfs/VirtualFileSystemUnix.h"

VirtualFileSystem::VirtualFileSystem(IClientSession& session, Protocol protocol)
    : session_(session),
      protocol_(protocol),
      localFiles_(MakeObject<VirtualFileSystemUnix>(*this)) {}

VirtualFileSystem::~VirtualFileSystem() {
  DropRoots();
}

// Calls `work` exactly once: either within the account, or below with the failure that kept
// checkAndWork from running.
void VirtualFileSystem::WorkOn(const VString& path, Expected expected, uint32_t rights,
                               const Work& work) const {
  RealPath at;
  const auto checkAndWork = [&] {
    const Status found = FollowLinks(at, expected);
    const bool isMissing = at.isNew || found.GetId() == ENOENT;
    if (isMissing && HasLostRoot(at)) return work(Status(EACCES), {path});
    if (!found) return work(found, {path});
    // Rights are checked after the links were followed, so that they can be judged by where the
    // path really leads.
    if (!HasRights(at, rights)) return work(Status(EACCES), at);
    work(at.isNew && expected == Expected::Existing ? Status(ENOENT) : Status(), at);
  };
  Status status = MapToRoot(path, at);
  if (status) status = RunAsAccountOf(at, std::ref(checkAndWork));
  if (!status) work(status, {path});
}

Status VirtualFileSystem::RunAsAccountOf(const RealPath& at,
                                         const std::function<void()>& work) const {
  const UserPointer user = session_.GetUser();
  if (!user || !user->Exists()) return Status(EACCES);

  // Calls can be nested, and only the outermost one may clear the flag and run the answers. An
  // inner one would run them while the outer work is still going on.
  const bool isNested = std::exchange(isRunningAsAccount_, true);
  if (IsLocal(at)) {
    RunAsUser(*user, work);
  } else {
    RunAsSelf(work);
  }
  if (isNested) return {};

  isRunningAsAccount_ = false;
  // The list is taken out first, since an answer may start another operation, which queues answers
  // of its own. With the flag already cleared, that operation counts as outermost and empties its
  // own list.
  const auto answers = std::exchange(answers_, {});
  for (const auto& answer : answers) RunAsSelf(answer);
  return {};
}

void VirtualFileSystem::Answer(std::function<void()> answer) const {
  if (!isRunningAsAccount_) return RunAsSelf(answer);
  answers_.push_back(std::move(answer));
}

const VirtualDirectory* VirtualFileSystem::GetRoot(const RealPath& at) const {
  // Points into `roots_`, so it holds only until that vector changes.
  return at.root ? &roots_[*at.root] : nullptr;
}

bool VirtualFileSystem::IsRemoteRoot(std::optional<size_t> root) const {
  return root && *root < roots_.size() && !roots_[*root].isLocal;
}

IVirtualRootBackEnd& VirtualFileSystem::GetBackEnd(const RealPath& at) const {
  if (at.root) return *roots_[*at.root].backEnd;
  return *localFiles_;
}

// Whether one back end can work on both paths in one identity.
bool VirtualFileSystem::AreServedTogether(const RealPath& a, const RealPath& b) const {
  // Two different local roots qualify, and so does a path without a root, which counts as local.
  // Two different remote roots don't.
  return a.root == b.root || (IsLocal(a) && IsLocal(b));
}
