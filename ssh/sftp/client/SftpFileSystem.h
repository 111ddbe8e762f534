#pragma once

#include "Library/VUtils/system/VVolumeIterator.h"
#include "ssh/sftp/client/SftpChannel.h"

namespace SSH2 {

// What a server may offer beyond the standard requests, over a channel that is ready. Sinks are
// called as the channel's own are. No program uses this yet, only its tests.
class SftpFileSystem {
 public:
  using StatusSink = SftpChannel::StatusSink;
  using NameSink = SftpChannel::NameSink;
  template <class T>
  using Sink = std::function<void(const SftpReport&, std::optional<T>)>;

  explicit SftpFileSystem(SftpChannel& channel) : channel_(SftpChannelPointer::Retain(&channel)) {}

  VReportMessageParams GetServerInformation() const;  // for people
  // With "_" for each character that the server doesn't take in a name.
  VUnicodeString MakeValidName(const VUnicodeString& name) const;

  // ---- Files and folders. ----
  void CopyFile(const VString& from, const VString& to, bool overwrite, SftpAttrib attributes,
                StatusSink sink);
  void GetTempFolder(NameSink sink);
  void MakeTempFolder(SftpAttrib attributes, NameSink sink);
  void GetHomeDirectory(const VUnicodeString& user, NameSink sink);  // no user: the current one

  // ---- Hashes. ----
  struct HashRequest {
    VString algorithms;  // joined by ","
    uint64_t offset = 0, length = 0;
    uint32_t blockSize = 0;
  };
  struct Hashes {
    VString algorithm;
    std::vector<std::vector<uint8_t>> digests;  // one for each block
  };
  void CheckFileName(const VString& path, const HashRequest& request, Sink<Hashes> sink);
  void CheckFileHandle(const SftpHandleRep& handle, const HashRequest& request, Sink<Hashes> sink);

  // ---- Changes in a directory from SftpChannel::OpenDirectoryChanges. ----
  struct Change {
    static constexpr uint8_t kRenamed = 4;
    uint8_t kind = 0;
    VString name, newName;  // newName only for kRenamed
  };
  void ReadDirectoryChanges(const SftpHandleRep& handle, Sink<std::vector<Change>> sink);

  // ---- Volumes. ----
  struct Space {
    vfstat statistics;
    uint64_t userBlocks = 0;  // the size of the volume for this user
  };
  void GetSpaceAvailable(const VString& path, Sink<Space> sink);
  using Volumes = std::vector<VVolumeIterator::VolumeInformation>;
  void GetVolumeInformation(const VString& path, Sink<Volumes> sink);  // no path: all of them

  // ---- The session's user. ----
  void SwitchUser(const VUnicodeString& user, const VUnicodeString& password, StatusSink sink);
  void RevertUser(StatusSink sink);

 private:
  // Sends an extension whose reply `read` turns into a value; that may throw SSHPacketError.
  template <class T>
  void Ask(const char* name, const SSHPacket& data, T (*read)(SSHPacket&), Sink<T> sink);
  void CheckFile(const char* name, SSHPacket& data, const HashRequest& request, Sink<Hashes> sink);

  const SftpChannelPointer channel_;
};

}  // namespace SSH2
