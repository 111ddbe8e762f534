#pragma once

#include "Library/VUtils/system/VVolumeIterator.h"
#include "config/triggers/TriggerEvent.h"
#include "server/interfaces/RunAs.h"
#include "server/vfs/ClientSyntax.h"
#include "server/vfs/IVirtualRootBackEnd.h"
#include "server/vfs/VirtualDirectory.h"

class PathWalk;
class TriggerSubstitutions;
class VirtualFileSystemUnix;

// The server's files as one session sees them: the user's virtual roots side by side in "/", the
// home as "/" for a user who is restricted to it, or the whole file system for an unrestricted one.
// Every protocol reaches files through this class, which maps client paths to real ones, checks the
// root's access list and makes the system calls as the user. No path leaves the roots, not even
// through a symbolic link. A link into another root needs the rights of both.
//
// Paths are UTF-8. A client path is what the client writes; a relative one starts at the default
// directory. A virtual path names the same file in one form for all clients: «/docs/a.txt».
//
// Completions run in the daemon's identity; callers that would only wait for them use file_calls
// (FileCalls.h).
class VirtualFileSystem final : public VUnknown<IUnknown> {
 public:
  enum class Protocol { Sftp, Scp, Ftp, Ftps, Http, Https };

  // ---- When the session begins. ----
  VirtualFileSystem(IClientSession& session, Protocol protocol);  // the session must outlive it
  ~VirtualFileSystem() override;
  // The SFTP version of the attribute records that operations return.
  void SetAttributeVersion(uint32_t version) { attributeVersion_ = version; }
  // Sets up the roots that the configuration grants the user, and chooses the default directory.
  // `done` gets a failure in two wordings. By then it has been logged, and its triggers have been
  // fired.
  void SetupConfiguredRoots(
      std::function<void(const Status& forLog, const Status& forClient)> done);
  // Adds one root behind the others, and logs a failure. A root that can't be opened is listed all
  // the same (VirtualDirectory::isUnavailable).
  bool AddVirtualDirectory(const VirtualRoot& root);
  bool IsReady() const;  // whether there are files to serve, and a default directory

  // ---- Files and directories. ----
  // Opens a file, new or not. The virtual top directory "/" opens, too, as an IDirectoryHandle.
  void CreateFile(const VString& path, OpenRequest request, Completion<HandlePointer> done);
  // With `watch`, the handle is to tell of changes instead of the entries. No handle can do so yet.
  void OpenDirectory(const VString& path, Completion<VUnknownPointer<IDirectoryHandle>> done,
                     const std::optional<WatchRequest>& watch = {});
  void Stat(const VString& path, uint32_t attributes, AttribCompletion done);
  void LStat(const VString& path, uint32_t attributes, AttribCompletion done);
  void SetStat(const VString& path, SSH2::SftpAttrib attributes, StatusCompletion done);
  void GetSpaceAvailable(const VString& path, Completion<SSH2::vfstat> done);
  // Describes the volume that holds the path. Fails with ENOENT if the top directory of that volume
  // lies outside the roots. For an empty path, describes all volumes whose top directory lies
  // inside.
  using Volumes = std::vector<VVolumeIterator::VolumeInformation>;
  void GetVolumeInformation(const VString& path, Completion<Volumes> done);
  // Fires "Upload Failed" or "Download Failed" for a transfer whose handle doesn't: mostly because
  // the file couldn't be opened.
  void FireFileTrigger(bool isUpload, const VString& path, uint32_t error);

  // ---- Names. ----
  void CreateDirectory(const VString& path, SSH2::SftpAttrib attributes, StatusCompletion done);
  // For EACCES, `reason` says whether the virtual root's or the file system's permissions refused.
  void DeleteFile(const VString& path,
                  std::function<void(const Status&, const std::wstring& reason)> done);
  void DeleteDirectory(const VString& path, StatusCompletion done);
  void Rename(const VString& from, const VString& to, uint32_t flags, StatusCompletion done);
  void CopyFile(const VString& from, const VString& to, bool overwrite, SSH2::SftpAttrib attributes,
                StatusCompletion done);
  void CreateLink(const VString& link, const VString& target, bool symbolic, StatusCompletion done);
  // A relative target is returned as it is written, an absolute one as a client path.
  void ReadLink(const VString& path, PathCompletion done);

  // ---- Trees on this machine. ----
  // These walk through open folders, and follow no link below the paths given, whatever other users
  // rename meanwhile. A member that another user deletes meanwhile is no failure.
  //
  // Deletes a directory with all that it holds, up to the first failure. `failed` is then the
  // member that couldn't be deleted, as «/a/b» below the path; empty for the directory itself.
  Status DeleteTree(const VString& path, VString& failed);
  struct CopyOptions {
    bool isDeep = true;        // else the copy is an empty directory
    bool replaces = false;     // a directory with the new name, or a link to one, is replaced
    bool mustBeEmpty = false;  // with `replaces`: only an empty directory is replaced
    // Called for each member that couldn't be copied, with its path below `from`.
    std::function<void(const VString& member, const Status&)> failed = {};
    // Called for each link, pipe and device, which are left out.
    std::function<void(const VString& member)> leftOut = {};
  };
  Status CopyTree(const VString& from, const VString& to, const CopyOptions& options);

  // ---- Clients' paths. ----
  // The default directory as a client path. Fails with ENAMETOOLONG if there is none,
  // which SFTP clients get as an invalid name.
  Status GetDefaultDirectory(VString& path) const;
  // Takes an absolute path, virtual or real, of a directory that the user can enter.
  Status SetDefaultDirectory(const VString& path, bool isVirtual);
  // These make a client path absolute and remove "." and "..". Of its folders, only those before a
  // ".." need exist.
  Status MakeAbsoluteClientPath(VString& path) const;
  Status ComposeClientPath(VString& path, const VString& base) const;
  // The client path without links, as clients ask for it by SFTP's REALPATH. In a remote root, the
  // path keeps its links.
  struct CanonicalPath {
    VString path;
    std::optional<SSH2::SftpAttrib> attributes;
  };
  void FindCanonicalPath(const VString& path, Completion<CanonicalPath> done);
  bool IsTopDirectory(const VString& path) const;  // "/" above the roots, which lists them
  // No program calls this yet: all clients write paths in the plain syntax.
  void SetClientSyntax(const ClientSyntax& syntax) { syntax_ = syntax; }

  // ---- Roots, and real paths. ----
  // Whether the user has the whole file system instead of roots.
  bool IsUnrestricted() const { return isUnrestricted_; }
  // Whether the user is restricted to the home directory if no roots are configured.
  bool IsRestrictedToHome() const;
  const std::vector<VirtualDirectory>& GetRoots() const { return roots_; }
  bool IsRemoteRoot(std::optional<size_t> root) const;
  struct RealPath {
    VString path;                     // in the root's back end, links not resolved
    std::optional<size_t> root = {};  // index in GetRoots(); none for an unrestricted user
    VString target = {};              // with links resolved; always set within local roots
    // Nothing has this name yet. Known only if `target` is set, and not for Expected::NameItself.
    bool isNew = false;

    // The path that was checked, and so the one to work on.
    const VString& GetTarget() const { return target.IsEmpty() ? path : target; }
  };
  // Takes a client path, whose last name need not exist. The virtual top directory "/" fails with
  // msg::NoRealPath.
  // `rights` are bits of root_right; a user who lacks one there gets EACCES.
  Status VirtualToRealPath(const VString& path, RealPath& out, uint32_t rights = 0) const;
  VString DescribePlace(const RealPath& at) const;  // as the log shows it
  bool IsRootItself(const RealPath& at) const;

  // ---- For the other classes of server/vfs and server/remote. ----
  IClientSession& GetSession() const { return session_; }
  Protocol GetProtocol() const { return protocol_; }
  uint32_t GetAttributeVersion() const { return attributeVersion_; }
  VString GetRootPath(size_t root) const;  // the client path of one of GetRoots()
  // Replaces `at.path` with where its links lead; asks for no right of the root.
  Status FollowOnBackEnd(RealPath& at) const;
  // Turns a real path into the client's, by way of the preferred root if that holds the path, else
  // of the first one that does.
  Status RealToClientPath(VString& path, std::optional<size_t> preferredRoot = {}) const;
  // In a remote root, and outside all roots, the parent folder never counts as missing.
  bool IsParentMissing(const VString& path) const;

  // Removes the times if "Use Server Timestamp for SFTP Uploads" is set.
  void DropClientTimestamps(SSH2::SftpAttrib& attributes) const;
  // Removes mode and owner if `file` is an open folder whose access the user may not change.
  // Clients send them for each folder, and would take a refusal for a failed upload.
  void DropForbiddenAccess(int file, SSH2::SftpAttrib& attributes) const;
  bool MayChangeFolderAccess(bool areLocal) const;
  // A log record with the session's fields, and the file's where a path is given.
  VLogEvent MakeLogEvent(int32_t topic, const VString& path = {}, uint64_t bytesReceived = 0,
                         uint64_t bytesSent = 0) const;
  struct FileEvent {
    TriggerEvent event;
    VString path;
    const VString* oldPath = nullptr;
    uint64_t bytesReceived = 0, bytesSent = 0;
    uint32_t error = 0;
  };
  // Keeps the caller's last error.
  void RunFileEventTriggers(const FileEvent& event, TriggerSubstitutions& substitutions) const;

 private:
  // Each serves one kind of operation, and has a source file of its own.
  class RootSetup;
  class Move;
  class NewLink;
  class TreeWalk;
  class TreeDeletion;
  class TreeCopy;

  // ---- From a client's path to the answer. ----
  // What an operation expects at the path. If the last name is a link, all but NameItself mean the
  // file to which it leads.
  enum class Expected {
    Existing,
    Any,         // there or missing
    LinkTarget,  // of a new symbolic link: its folders may be missing, too
    NameItself,  // there or missing, as for a deletion or a new directory
  };
  // Resolves the path, checks the rights and calls `work` within RunAsAccountOf. If the path can't
  // be resolved, `work` gets the failure and the client path.
  using Work = std::function<void(const Status&, const RealPath&)>;
  void WorkOn(const VString& path, Expected expected, uint32_t rights, const Work& work) const;
  // Runs `work` as the user; for a remote root, as the daemon. Fails without running it when the
  // user has no account.
  Status RunAsAccountOf(const RealPath& at, const std::function<void()>& work) const;
  // Wraps a completion so that it runs as the daemon, and retains the file system until then. If it
  // is called within RunAsAccountOf, it runs after that, which saves two changes of identity.
  template <class... Results>
  std::function<void(Results...)> AnswerAsSelf(std::function<void(Results...)> done);
  void Answer(std::function<void()> answer) const;

  // ---- The root of a path. ----
  Status MapToRoot(const VString& path, RealPath& out) const;
  Status MakeVirtualPath(VString& clientPath, const VString& base) const;
  const VirtualDirectory* GetRoot(const RealPath& at) const;
  bool IsLocal(const RealPath& at) const { return !IsRemoteRoot(at.root); }
  IVirtualRootBackEnd& GetBackEnd(const RealPath& at) const;
  bool AreServedTogether(const RealPath& a, const RealPath& b) const;

  // ---- Where the links in a path lead. ----
  // Called within RunAsAccountOf. After a failure in a local root, `at.target` tells how far the
  // path could be followed.
  Status FollowLinks(RealPath& at, Expected expected) const;
  Status FollowStepByStep(const VString& path, Expected expected, RealPath& at) const;
  PathWalk WalkPath(const VString& path) const;
  bool IsRelativeToChroot(std::string_view link) const;
  bool IsMisled(const PathWalk& walk) const;
  uid_t FindSharedAccount() const;
  bool IsWithinRoots(std::string_view target) const;
  bool IsShown(std::string_view path) const;
  static Expected ExpectLinkOrTarget(const VString& path);  // the target if "/" ends the path
  // Whether the root's directory has vanished since the log-in. Then its files must not look
  // missing: programs that mirror the root would take them for deleted.
  bool HasLostRoot(const RealPath& at) const;
  // What the client gets if the path of a new name couldn't be resolved. ENOENT stays only if the
  // parent folder is missing, else it becomes EACCES. Other failures stay.
  Status GetErrorForNewName(const Status& failure, const VString& path) const;

  // ---- What the user may do there. ----
  bool HasRights(const RealPath& at, uint32_t rights) const;
  bool MayChangeAttributes(const RealPath& at) const;
  bool IsSharedRoot(const RealPath& at) const;

  // ---- ".." in a path, and the way back to clients' paths. ----
  Status ResolveDotDot(VString& clientPath, const VString& base) const;
  Status GoUp(VString& virtualPath) const;
  Status FindPathWithoutLinks(RealPath& at, VString& virtualPath) const;
  Status FollowAllLinks(RealPath& at) const;
  Status RealToVirtualPath(VString& path, std::optional<size_t> preferredRoot = {}) const;
  VString ToClientPath(VString virtualPath) const;
  Status GetParent(const VString& path, VString& parent) const;  // both are client paths

  // ---- Parts of single operations. ----
  // Tries to open the file with links refused, which suffices for most paths. If it doesn't, this
  // returns false without calling `done`, and the caller takes the longer way through WorkOn.
  bool OpenWithoutLinks(const VString& path, const OpenRequest& request,
                        const Completion<HandlePointer>& done) const;
  void OpenAt(RealPath at, OpenRequest request, Completion<HandlePointer> done) const;
  // For a file whose content will change: checks the name that the client has sent, and the one to
  // which it leads. If this follows links, it sets `at.target`, so that the caller opens the file
  // that was checked.
  Status CheckOpenedName(RealPath& at, uint32_t operation) const;
  Status CopyFoundFile(const RealPath& from, RealPath to, bool overwrite,
                       SSH2::SftpAttrib attributes) const;
  void ShowLinkText(const RealPath& link, const VString& text, const PathCompletion& done) const;
  void ListVolumes(const Completion<Volumes>& done) const;
  Status UseClientPath(VVolumeIterator::VolumeInformation& volume) const;

  void DropRoots();
  Status TryToEnter(const RealPath& at) const;
  Status TryToList(const RealPath& at) const;
  void LogDefaultDirectory() const;

  // ---- Log records and triggers of changed names. ----
  // ReportChange does both: it logs a success, and fires the trigger. The log has one line for each
  // request that changes names, however much a tree holds. Failures are logged by the protocol that
  // answers the client.
  void LogChange(uint32_t id, const RealPath& at, const RealPath* to = nullptr) const;
  void ReportChange(TriggerEvent event, const Status& status, const RealPath& at,
                    const RealPath* from = nullptr) const;
  void FireNamespaceTrigger(TriggerEvent event, const Status& status, const RealPath& at,
                            const RealPath* from = nullptr) const;

  IClientSession& session_;
  Protocol protocol_;
  uint32_t attributeVersion_ = SSH2::SftpAttrib::kLatestVersion;
  ClientSyntax syntax_;
  const VUnknownPointer<VirtualFileSystemUnix> localFiles_;  // the back end of all local roots
  bool isUnrestricted_ = false;
  mutable uid_t sharedAccount_ = 0;
  std::vector<VirtualDirectory> roots_;
  // The folder that the programs of a chrooted user have as "/", if it is the user's only root.
  VString chroot_;
  VString defaultDirectory_;                            // a virtual path
  mutable bool isRunningAsAccount_ = false;             // within RunAsAccountOf
  mutable std::vector<std::function<void()>> answers_;  // run when RunAsAccountOf ends
};

template <class... Results>
std::function<void(Results...)> VirtualFileSystem::AnswerAsSelf(
    std::function<void(Results...)> done) {
  return [self = VUnknownPointer<VirtualFileSystem>::Retain(this),
          done = std::move(done)](Results... results) {
    using Values = std::tuple<std::decay_t<Results>...>;
    self->Answer([self, done, values = Values(std::forward<Results>(results)...)]() mutable {
      std::apply(done, std::move(values));
    });
  };
}
