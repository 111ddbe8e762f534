#pragma once

#include "Library/VUtils/system/VVolumeIterator.h"
#include "config/triggers/TriggerEvent.h"
#include "server/interfaces/RunAs.h"
#include "server/vfs/VirtualDirectory.h"

class TriggerSubstitutions;

// The files of the server as one session sees them: its virtual roots side by side in "/", or the
// whole file system for who isn't restricted. Whatever serves files, serves them through here: it
// turns the client's paths into real ones, asks the root's access list, and works in the identity
// of the user. No path leads out of the roots, through no link either; a link into another root
// needs that root's rights too.
//
// Paths are UTF-8. A client path may be relative: to the default directory. Answers arrive in the
// daemon's identity.
class VirtualFileSystem final : public VUnknown<IUnknown> {
 public:
  enum class Protocol { Sftp, Scp, Ftp, Ftps, Http, Https };  // as triggers name it

  VirtualFileSystem(IClientSession& session, Protocol protocol);  // the session outlives it
  ~VirtualFileSystem() override;

  void SetProtocol(Protocol protocol) { protocol_ = protocol; }
  const wchar_t* GetProtocolName() const;
  // Of the records that it makes.
  void SetAttributeVersion(uint32_t version) { attributeVersion_ = version; }
  uint32_t GetAttributeVersion() const { return attributeVersion_; }

  // ---- Roots. ----
  // Gives the user what the configuration grants him, and finds his default directory. A failure,
  // once for the log and once for the client, leaves nothing to serve; it was logged and the
  // triggers for it run.
  void SetupConfiguredRoots(
      std::function<void(const Status& forLog, const Status& forClient)> done);
  // One more root, for everybody whom its list names. Another user than the session's may serve it.
  // False was logged.
  bool AddVirtualDirectory(const VirtualRoot& root, IUser* connectAs = nullptr);
  bool IsReady() const;
  bool IsUnrestricted() const { return isUnrestricted_; }
  const std::vector<VirtualDirectory>& GetRoots() const { return roots_; }

  // What was set up, for another file system of the same user, which is spared the work.
  struct RootSet {
    bool isUnrestricted;
    VString defaultDirectory, homeDirectory;
    Protocol protocol;
    std::vector<VirtualDirectory> roots;
  };
  RootSet GetRootSet() const;
  void CopyRootsFrom(const RootSet& saved);

  // Relative paths begin here. Failure 36 while there is none.
  Status GetDefaultDirectory(VString& path) const;
  Status GetHomeDirectory(VString& path) const;
  // A virtual path, or a real one. The user must be able to list it.
  Status SetDefaultDirectory(const VString& path, bool isVirtual);

  // ---- Paths. ----
  struct RealPath {
    VString path;                     // as the root's back end takes it, with the links in it
    std::optional<size_t> root = {};  // none: outside all roots, for who isn't restricted
    VString target = {};              // where the links lead; only of a path within a local root
    bool isNew = false;               // its last name doesn't exist there, or is a link to nothing

    // What is to be opened: what was checked, and no link that took its place since.
    const VString& GetTarget() const { return target.IsEmpty() ? path : target; }
  };
  // With rights of root_right, the user must have them there. msg::NoRealPath is the answer for "/"
  // above the roots.
  Status VirtualToRealPath(const VString& path, RealPath& out, uint32_t rights = 0) const;
  struct CanonicalPath {
    VString path;
    std::optional<SSH2::SftpAttrib> attributes;
  };
  void Realpath(const VString& path, Completion<CanonicalPath> done);
  // A directory that the server proposes: its client path and attributes, if the user can list it.
  Status CheckRealPath(VString& path, SSH2::SftpAttrib& attributes);
  // As the first root that holds it shows it, if not the preferred one.
  Status RealToClientPath(VString& path, std::optional<size_t> preferredRoot = {}) const;
  // Absolute and without dots; nothing needs to exist.
  Status MakeAbsoluteClientPath(VString& path) const;
  Status ComposeClientPath(VString& path, const VString& base) const;

  // ---- Files. ----
  // "/" above the roots opens too, as the directory that it is.
  void CreateFile(const VString& path, OpenRequest request, Completion<HandlePointer> done);
  void OpenDirectory(const VString& path, Completion<VUnknownPointer<IDirectoryHandle>> done);
  void Stat(const VString& path, uint32_t attributes, AttribCompletion done);
  void LStat(const VString& path, uint32_t attributes, AttribCompletion done);
  void SetStat(const VString& path, const SSH2::SftpAttrib& attributes, StatusCompletion done);
  void ReadLink(const VString& path, PathCompletion done);
  void GetSpaceAvailable(const VString& path, Completion<SSH2::vfstat> done);
  // Of the volume that holds the path; of all volumes within the roots for an empty one.
  using Volumes = std::vector<VVolumeIterator::VolumeInformation>;
  void GetVolumeInformation(const VString& path, Completion<Volumes> done);

  // Waits a little for a folder that is still missing: another connection may be creating it.
  void CreateDirectory(const VString& path, SSH2::SftpAttrib attributes, StatusCompletion done);
  // With a failure comes whose permissions were missing, where that is known.
  void DeleteFile(const VString& path,
                  std::function<void(const Status&, const std::wstring& reason)> done);
  void DeleteDirectory(const VString& path, StatusCompletion done);
  void Rename(const VString& from, const VString& to, uint32_t flags, StatusCompletion done);
  void CopyFile(const VString& from, const VString& to, bool overwrite, SSH2::SftpAttrib attributes,
                StatusCompletion done);
  void CreateLink(const VString& link, const VString& target, bool symbolic, StatusCompletion done);

  // ---- Records and triggers. ----
  IClientSession& GetSession() const { return session_; }
  // A record of the log: with the session, and the file where there is one.
  VLogEvent MakeLogEvent(int32_t topic, const VString& path = {}, uint64_t bytesReceived = 0,
                         uint64_t bytesSent = 0) const;
  // A transfer that failed before there was a handle.
  void FireFileTrigger(bool isUpload, const VString& path, uint32_t error);
  struct FileEvent {
    TriggerEvent event;
    VString path;
    const VString* oldPath = nullptr;
    uint64_t bytesReceived = 0, bytesSent = 0;
    uint32_t error = 0;
  };
  // The caller's last error stays.
  void RunFileEventTriggers(const FileEvent& event, TriggerSubstitutions& substitutions);

 private:
  // ---- Roots. ----
  bool AddGrantedRoots();
  void AddHomeAsRoot();
  uint32_t FindRefusal(const VirtualDirectory& added) const;
  Status OpenRoot(const VirtualRoot& root, VirtualDirectory& directory);
  void CreatePersonalDirectory(const VirtualRoot& root, const RealPath& at) const;
  void ChooseDefaultDirectory(const VString& home);
  void LogDefaultDirectory() const;
  Status FindCanonicalPath(RealPath& at) const;
  Status TryToList(const RealPath& at) const;

  // What an operation works on. Existing and New follow a link that is the last name; a New one
  // may be missing.
  enum class Place { Existing, New, NameItself };

  // ---- Paths. ----
  bool IsTopDirectory(const VString& path) const;  // "/" above the roots
  Status MapToRoot(const VString& path, RealPath& out) const;
  Status FollowLinks(RealPath& at, Place place) const;  // in the identity of who serves the path
  static Status Canonicalize(const VString& path, VString& out);
  bool IsWithinRoots(std::string_view target) const;
  bool IsRootItself(const RealPath& at) const;
  bool HasRights(const RealPath& at, uint32_t rights) const;
  Status ExplainMissing(const VString& path) const;
  // `operation` is the message that names what is refused.
  Status CheckExtension(const VString& path, uint32_t operation) const;
  Status CheckCharacters(const VString& path, uint32_t operation) const;

  // ---- Operations. ----
  // Finds the path, asks for the rights, and works in the identity of whoever serves it. With a
  // failure comes the client's path if it wasn't found.
  using Work = std::function<void(const Status&, const RealPath&)>;
  void WorkOn(const VString& path, Place place, uint32_t rights, const Work& work) const;
  // The user, or the root's own account. Other servers' files need no identity here.
  void RunAsServer(const RealPath& at, const std::function<void()>& work) const;
  const VirtualDirectory* GetRoot(const RealPath& at) const;
  bool IsLocal(const RealPath& at) const;
  IVirtualRootBackEnd& GetBackEnd(const RealPath& at) const;
  bool AreServedTogether(const RealPath& a, const RealPath& b) const;
  // Brings an answer to the daemon's identity, and keeps the file system until it came. Local files
  // answer while they are worked on: such an answer waits for the end of that work, for changes of
  // identity take longer than most of it.
  template <class... Results>
  std::function<void(Results...)> AnswerAsSelf(std::function<void(Results...)> done);
  void Answer(std::function<void()> answer) const;

  void ListVolumes(const Completion<Volumes>& done) const;
  Status ShowVolume(VVolumeIterator::VolumeInformation& volume) const;
  void WaitForFolder(const VString& path) const;
  bool IsFolderMissing(const VString& path) const;
  bool StaysInItsRoots(const RealPath& from, const RealPath& to) const;

  struct Move;
  Status PrepareMove(Move& move, const VString& to) const;
  bool IsTreeReplaced(const Move& move) const;
  void FinishMove(const Move& move, const StatusCompletion& done) const;
  Status ReplaceTree(const Move& move) const;

  void FireNamespaceTrigger(TriggerEvent event, const Status& status, const VString& path,
                            const VString* oldPath = nullptr);

  IClientSession& session_;
  Protocol protocol_;
  uint32_t attributeVersion_ = 6;
  const VUnknownPointer<IVirtualRootBackEnd> localFiles_;  // the back end of all local roots
  bool isUnrestricted_ = false;
  std::vector<VirtualDirectory> roots_;
  VString defaultDirectory_, homeDirectory_;
  mutable bool isServing_ = false;
  mutable std::vector<std::function<void()>> answers_;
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
