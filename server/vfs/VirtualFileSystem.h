#pragma once

#include "Library/VUtils/system/VVolumeIterator.h"
#include "server/triggers/TriggerEvent.h"
#include "server/vfs/VirtualDirectory.h"

class TriggerSubstitutions;

// The files of the server as one session sees them: its virtual roots side by side in "/", or the
// whole file system for who isn't restricted. Whatever serves files, serves them through here: it
// turns the client's paths into real ones, asks the root's access list, and works in the identity
// of the user. No path leads out of the roots, through no link either.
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
  bool IsReady() const;
  bool IsUnrestricted() const { return isUnrestricted_; }
  const std::vector<VirtualDirectory>& GetRoots() const { return roots_; }

  // Relative paths begin here. Failure 36 while there is none.
  Status GetDefaultDirectory(VString& path) const;
  Status GetHomeDirectory(VString& path) const;
  // A virtual path, or a real one. The user must be able to list it.
  Status SetDefaultDirectory(const VString& path, bool isVirtual);

  // ---- Paths. ----
  struct RealPath {
    VString path;
    std::optional<size_t> root;  // none: outside all roots, for who isn't restricted
    bool isNew = false;          // its last name doesn't exist, or is a link to nothing
  };
  void VirtualToRealPath(const VString& path, Completion<RealPath> done);
  Status VirtualToRealPath(const VString& path, RealPath& out);
  struct CanonicalPath {
    VString path;
    std::optional<SSH2::SftpAttrib> attributes;
  };
  void Realpath(const VString& path, Completion<CanonicalPath> done);
  // A directory that the server proposes: its client path and attributes, if the user can list it.
  Status CheckRealPath(VString& path, SSH2::SftpAttrib& attributes);
  Status RealToClientPath(VString& path) const;
  // Absolute and without dots; nothing needs to exist.
  Status MakeAbsoluteClientPath(VString& path) const;
  Status ComposeClientPath(VString& path, const VString& base) const;

  // ---- Files. ----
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
  // A transfer that failed before there was a handle.
  void FireFileTrigger(bool isUpload, const VString& path, uint32_t error);
  struct FileEvent {
    TriggerEvent event;
    VString path;
    const VString* oldPath = nullptr;
    VUnicodeString rootAlias = {};
    uint64_t bytesReceived = 0, bytesSent = 0;
    uint32_t error = 0;
  };
  void RunFileEventTriggers(const FileEvent& event, TriggerSubstitutions& substitutions);

 private:
  IClientSession& session_;
  Protocol protocol_;
  uint32_t attributeVersion_ = 6;
  bool isUnrestricted_ = false;
  std::vector<VirtualDirectory> roots_;
  VString defaultDirectory_, homeDirectory_;
};
