#include "server/vfs/VirtualFileSystem.h"

#include <cerrno>
#include <utility>

#include "server/vfs/VirtualFileSystemUnix.h"

VirtualFileSystem::VirtualFileSystem(IClientSession& session, Protocol protocol)
    : session_(session),
      protocol_(protocol),
      localFiles_(MakeObject<VirtualFileSystemUnix>(*this)) {}

VirtualFileSystem::~VirtualFileSystem() = default;

const wchar_t* VirtualFileSystem::GetProtocolName() const {
  static constexpr const wchar_t* kNames[] = {L"sftp", L"scp", L"ftp", L"ftps", L"http", L"https"};
  return kNames[static_cast<size_t>(protocol_)];
}

void VirtualFileSystem::WorkOn(const VString& path, Place place, uint32_t rights,
                               const Work& work) const {
  RealPath at;
  const Status mapped = MapToRoot(path, at);
  if (!mapped) return work(mapped, {path});

  RunAsServer(at, [&] {
    if (const Status found = FollowLinks(at, place); !found) return work(found, {path});
    if (!HasRights(at, rights)) return work(Status(EACCES), at);
    work(at.isNew && place == Place::Existing ? Status(ENOENT) : Status(), at);
  });
}

void VirtualFileSystem::RunAsServer(const RealPath& at, const std::function<void()>& work) const {
  const bool isNested = std::exchange(isServing_, true);
  const VirtualDirectory* const root = GetRoot(at);
  if (!IsLocal(at)) {
    RunAsSelf(work);
  } else {
    RunAsUser(root && root->connectAs ? *root->connectAs : *session_.GetUser(), work);
  }
  if (isNested) return;

  isServing_ = false;
  const auto answers = std::exchange(answers_, {});
  for (const auto& answer : answers) RunAsSelf(answer);
}

void VirtualFileSystem::Answer(std::function<void()> answer) const {
  if (!isServing_) return RunAsSelf(answer);
  answers_.push_back(std::move(answer));
}

const VirtualDirectory* VirtualFileSystem::GetRoot(const RealPath& at) const {
  return at.root ? &roots_[*at.root] : nullptr;
}

bool VirtualFileSystem::IsLocal(const RealPath& at) const {
  return !at.root || roots_[*at.root].isLocal;
}

IVirtualRootBackEnd& VirtualFileSystem::GetBackEnd(const RealPath& at) const {
  return at.root ? *roots_[*at.root].backEnd : *localFiles_;
}

// One back end can work on both in one identity.
bool VirtualFileSystem::AreServedTogether(const RealPath& a, const RealPath& b) const {
  const auto getAccount = [this](const RealPath& at) {
    return at.root ? roots_[*at.root].connectAs.Get() : nullptr;
  };
  return a.root == b.root || (IsLocal(a) && IsLocal(b) && getAccount(a) == getAccount(b));
}
