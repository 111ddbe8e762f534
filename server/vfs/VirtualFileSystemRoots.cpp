#include <algorithm>
#include <cerrno>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/DirectoryTree.h"
#include "Library/VUtils/system/MonotonicClock.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"
#include "server/actions/SessionTriggers.h"
#include "server/interfaces/LogTopics.h"
#include "server/interfaces/SessionLog.h"
#include "server/vfs/RootPath.h"
#include "server/vfs/SystemPath.h"
#include "server/vfs/VfsMessages.h"
#include "server/vfs/VirtualFileSystem.h"
#include "server/vfs/VirtualFileSystemUnix.h"

// The roots that a session has, from those in the configuration.

namespace {

// The "Log Topic Debug Level" from which the progress of the setup and each root are logged.
constexpr int32_t kLevelOfProgress = 3, kLevelOfEachRoot = 8;

void LogProgress(const IClientSession& session, uint32_t id) {
  if (session.GetConfig()->LogTopicDebugLevel < kLevelOfProgress) return;
  LogForSession(session, topic::kDebug, id);
}

}  // namespace

class VirtualFileSystem::RootSetup {
 public:
  explicit RootSetup(VirtualFileSystem& files)
      : files_(files), session_(files.session_), roots_(files.roots_) {}

  bool AddGrantedRoots();  // false when the configuration has none for the user
  bool Add(const VirtualRoot& root);

 private:
  VString FindConfiguredHome() const;
  void AddHomeAsRoot();
  void ChooseDefaultDirectory(const VString& home);
  uint32_t FindRefusal(const VirtualDirectory& added) const;
  Status Open(const VirtualRoot& root, VirtualDirectory& directory);
  void CreatePersonalDirectory(const VirtualRoot& root, const RealPath& at) const;

  VirtualFileSystem& files_;
  IClientSession& session_;
  std::vector<VirtualDirectory>& roots_;
};

// ---- What the session asks for. ----

void VirtualFileSystem::SetupConfiguredRoots(
    std::function<void(const Status& forLog, const Status& forClient)> done) {
  done = AnswerAsSelf(std::move(done));
  LogProgress(session_, msg::RootSetupBegun);
  const bool isGranted = RootSetup(*this).AddGrantedRoots();
  if (IsReady()) {
    LogDefaultDirectory();
    LogProgress(session_, msg::RootSetupCompleted);
    return done({}, {});
  }

  uint32_t forLog = msg::NoDefaultDirectory, forClient = msg::NoDefaultDirectory;
  if (roots_.empty() && !isUnrestricted_) {
    forLog = isGranted ? msg::NoRootsAvailable : msg::NoRootsGranted;
    forClient = isGranted ? msg::NoRootsAvailableForClient : msg::NoRootsGrantedForClient;
  }
  const UserPointer user = session_.GetUser();
  const auto failure = MakeSessionMessage(session_, forLog, user->GetDisplayName());
  LogForSession(session_, topic::kFiles, failure);
  FireSessionTriggers(TriggerEvent::NoVirtualRoots, session_);
  done(Status(failure), Status(MakeSessionMessage(session_, forClient, user->GetDisplayName())));
}

bool VirtualFileSystem::AddVirtualDirectory(const VirtualRoot& root) {
  return RootSetup(*this).Add(root);
}

bool VirtualFileSystem::IsReady() const {
  return (isUnrestricted_ || !roots_.empty()) && !defaultDirectory_.IsEmpty();
}

bool VirtualFileSystem::IsRestrictedToHome() const {
  const UserPointer user = session_.GetUser();
  return user && user->IsRestrictedToHome(*session_.GetConfig());
}

// ---- All roots. ----

bool VirtualFileSystem::RootSetup::AddGrantedRoots() {
  const auto config = session_.GetConfig();
  const UserPointer user = session_.GetUser();
  const auto granted = FindGrantedRoots(*config, *user);

  const bool hasRoots = !config->SFTPVirtualDirectories->empty();
  const bool grantsWholeTree =
      !hasRoots || std::ranges::any_of(granted, &VirtualRoot::IsUnrestricted);
  const bool isUnrestricted =
      grantsWholeTree && !(hasRoots ? user->IsChrooted(*config) : files_.IsRestrictedToHome());
  files_.isUnrestricted_ = false;
  files_.chroot_.Empty();

  for (const VirtualRoot* root : granted) {
    if (!root->IsUnrestricted()) Add(*root);
  }
  // Roots that can't be opened are listed only beside one that can.
  if (std::ranges::all_of(roots_, &VirtualDirectory::isUnavailable)) files_.DropRoots();
  // The whole file system replaces the other roots. They were set up all the same, so that their
  // directories are created and logged.
  if (isUnrestricted) {
    files_.isUnrestricted_ = true;
    files_.DropRoots();
    ChooseDefaultDirectory({});
    return true;
  }
  const VString home = FindConfiguredHome();
  if (grantsWholeTree && roots_.empty()) {
    AddHomeAsRoot();
    if (!roots_.empty() && user->IsChrooted(*config)) files_.chroot_ = roots_.back().directory;
  }
  if (!roots_.empty()) ChooseDefaultDirectory(home);
  return !granted.empty();
}

// A user who is restricted to the home directory sees it as "/".
void VirtualFileSystem::RootSetup::AddHomeAsRoot() {
  VirtualRoot home;
  home.directory = L"$HOME";
  home.accessList.AddAllowEntry("*", /*isGroup=*/false, root_right::kAll);
  VReportMessageParams error;
  home.accessList.ResolveEntries(nullptr, AccessControlList::Warnings::Log, error);
  if (!Add(home)) files_.DropRoots();
}

// The first root, in the order of the configuration, that is marked as the user's home. A root that
// is granted to the user or to everybody goes before one that is granted to a group.
VString VirtualFileSystem::RootSetup::FindConfiguredHome() const {
  const UserPointer user = session_.GetUser();
  VString groupHome;
  for (const VirtualDirectory& root : roots_) {
    if (!user->CheckAccess(root.accessList, root_right::kHome)) continue;
    if (user->HasDirectGrant(root.accessList, root_right::kHome)) return root.virtualPath;
    if (groupHome.IsEmpty()) groupHome = root.virtualPath;
  }
  return groupHome;
}

// `home` is the root that the configuration marks as the user's home. If there is none, the session
// begins in the account's home directory, or in "/" if no root shows that. If there is one but it
// can't be opened, the session begins in "/", too: in another root, the user might replace other
// files.
void VirtualFileSystem::RootSetup::ChooseDefaultDirectory(const VString& home) {
  const auto root = std::ranges::find(roots_, home, &VirtualDirectory::virtualPath);
  if (root != roots_.end() && !root->isUnavailable) {
    files_.defaultDirectory_ = home;
    return;
  }
  const VString real = VUnicodeToUTF8(session_.GetUser()->GetHomeDirectory(/*create=*/true));
  const bool isInHome = home.IsEmpty() && files_.SetDefaultDirectory(real, /*isVirtual=*/false);
  if (!isInHome && !files_.SetDefaultDirectory("/", /*isVirtual=*/true)) {
    files_.defaultDirectory_.Empty();
  }
}

// ---- One root. ----

bool VirtualFileSystem::RootSetup::Add(const VirtualRoot& root) {
  const VFileTime start = VGetMonotonicTime();
  const UserPointer user = session_.GetUser();
  VirtualDirectory directory = MakeVirtualDirectory(root, *user);
  directory.backEnd =
      directory.isLocal ? files_.localFiles_.Get() : CreateRemoteBackEnd(files_, directory).Get();

  const auto describe = [&](uint32_t id, const VUnicodeString& whom) {
    const VUnicodeString alias = root.alias.IsEmpty() ? L"<home-dir>" : root.alias;
    return MakeSessionMessage(session_, id, alias, directory.name, PathToText(directory.directory),
                              whom);
  };
  // Remote roots aren't checked, as every log-in would wait for their servers.
  const bool isVerbose =
      directory.isLocal && session_.GetConfig()->LogTopicDebugLevel >= kLevelOfEachRoot;
  const VUnicodeString who =
      VReportMessageParams(msg::RootUser).With(user->GetDisplayName()).GetSingleLineTextTrimmed();
  if (isVerbose) LogForSession(session_, topic::kDebug, describe(msg::RootBeingChecked, who));

  uint32_t refusal = FindRefusal(directory);
  Status opened;
  if (refusal == 0) {
    opened = Open(root, directory);
    if (!opened) refusal = msg::RootNotAccessible;
  }
  if (refusal != 0 || isVerbose) {
    VReportMessageParams outcome = refusal != 0 ? describe(refusal, user->GetDisplayName())
                                                : describe(msg::RootAccessible, who);
    outcome.With(opened.GetReport().GetSingleLineTextTrimmed())
        .With(std::to_wstring(VFileTimeToSeconds(VGetElapsedSince(start))));
    LogForSession(session_, refusal != 0 ? topic::kFiles : topic::kDebug, outcome);
  }
  return refusal == 0;
}

// The message that says why the root has no place beside the others; 0 when it has one.
uint32_t VirtualFileSystem::RootSetup::FindRefusal(const VirtualDirectory& added) const {
  if (added.isLocal && added.directory[0] != '/') return msg::RootPathNotAbsolute;
  const auto same = std::ranges::find(roots_, added.virtualPath, &VirtualDirectory::virtualPath);
  if (same != roots_.end()) return msg::RootNameInUse;
  // A root that has the name "/" leaves no place for any other.
  const bool isTop = added.virtualPath == "/";
  const bool isTopTaken = !roots_.empty() && roots_[0].virtualPath == "/";
  const bool isFirst = roots_.empty() && !files_.isUnrestricted_;
  return isTopTaken || (isTop && !isFirst) ? msg::RootMisplaced : 0;
}

static bool HasVariable(const VirtualRoot& root, const wchar_t* variable) {
  VUnicodeString directory = root.directory;
  return ReplaceToken(directory, variable, L"", /*caseSensitive=*/false) != VUnicodeString::npos;
}

// Adds the root. Fails if it is a local one and the user can't enter its directory; then the root
// is marked as unavailable.
Status VirtualFileSystem::RootSetup::Open(const VirtualRoot& root, VirtualDirectory& directory) {
  roots_.push_back(directory);
  if (!directory.isLocal) return {};
  RealPath at{directory.directory, roots_.size() - 1};
  Status status(EACCES);
  (void)files_.RunAsAccountOf(at, [&] { status = ResolveRootPath(session_, at.path); });
  // An account for a chroot that sshd makes may have "/" as its home. Without the chroot, that is
  // the whole machine.
  if (status && at.path == "/" && HasVariable(root, L"$HOME")) {
    status = Status(msg::HomeIsWholeMachine);
  }
  if (status) CreatePersonalDirectory(root, at);
  if (status) status = files_.TryToEnter(at);
  if (status) roots_.back().directory = directory.directory = at.path;
  roots_.back().isUnavailable = !status;
  return status;
}

// Creates the root's directory if it is missing and has the user's name in its configured path.
void VirtualFileSystem::RootSetup::CreatePersonalDirectory(const VirtualRoot& root,
                                                           const RealPath& at) const {
  if (!HasVariable(root, L"$USER") || !session_.GetConfig()->AutoCreateUserVirtualRootPath) return;

  const VUnicodeString path = PathToText(at.path);
  bool isMissing = false;
  int error = 0;
  (void)files_.RunAsAccountOf(at, [&] {
    isMissing = !VFileStatus(path.c_str()).Exists() && VGetLastError() == ENOENT;
    if (isMissing) session_.SettleUmask();
    if (isMissing && !CreateDirectoryTree(path.c_str())) error = VGetLastError();
  });
  if (!isMissing) return;
  VReportMessageParams outcome = MakeSessionMessage(
      session_, error ? msg::RootDirectoryNotCreated : msg::RootDirectoryCreated, path, root.alias,
      files_.GetRoot(at)->name, session_.GetUser()->GetDisplayName());
  if (error) outcome.AddMessageInsert(static_cast<uint32_t>(error));
  LogForSession(session_, topic::kFiles, outcome);
}

void VirtualFileSystem::DropRoots() {
  for (const VirtualDirectory& root : std::exchange(roots_, {})) root.backEnd->Disconnect();
}
