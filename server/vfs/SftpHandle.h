#pragma once

#include <vector>

#include "server/interfaces/IClientSession.h"
#include "server/vfs/FileTransfer.h"
#include "server/vfs/Status.h"

class VirtualFileSystem;
struct OpenRequest;

// A file or directory that a client has open. It works in the identity of the user who opened it,
// and answers in the daemon's.
class SftpHandle : public VUnknown<IUnknown> {
 public:
  virtual void Stat(uint32_t attributes, AttribCompletion done) = 0;
  virtual void SetStat(const SSH2::SftpAttrib& attributes, StatusCompletion done) = 0;
  // Also records a file's transfer and runs the triggers for it. `reason` is 0, or the message of a
  // connection that ended first.
  virtual Status Close(uint32_t reason) = 0;

  // On the server, for the log and triggers: of a remote file «host:22:/path».
  const VString& GetRealPath() const { return realPath_; }
  void SetRealPath(const VString& path) { realPath_ = path; }
  // The root doesn't let the user change attributes: SetStat fails with EACCES.
  void ForbidAttributeChanges() { mayChangeAttributes_ = false; }

  void SuppressAccessLog() { suppressesAccessLog_ = true; }
  void SuppressTriggers() { suppressesTriggers_ = true; }

  // The open flags of SFTP versions 3 and 4 as those of later ones: sets flags and access.
  static Status TranslateOpenFlags(uint32_t flags, const KovelConfig& config, OpenRequest& request);

 protected:
  explicit SftpHandle(VirtualFileSystem& owner);
  ~SftpHandle() override;

  // Whose identity is in force opens the handle.
  void TakeUser();
  void RunAsOpener(const std::function<void()>& work) const;
  bool MayChangeAttributes() const { return mayChangeAttributes_; }
  // For the end of a file: writes the log and runs triggers unless they are suppressed.
  void ReportTransfer(const FileTransfer& transfer, uint32_t reason) const;

  const VUnknownPointer<VirtualFileSystem> owner_;
  UserPointer user_;  // who opened it

 private:
  VString realPath_;
  bool mayChangeAttributes_ = true;
  bool suppressesAccessLog_ = false;
  bool suppressesTriggers_ = false;
};

using HandlePointer = VUnknownPointer<SftpHandle>;

// Reading and writing come in long runs: they answer in the identity of the caller.
class IFileHandle : public SftpHandle {
 public:
  enum class Counting { Transfer, None };  // None for reads that aren't the client's

  // Reads into `buffer`, which must last until the answer: how many bytes there are. A read at the
  // end fails with msg::EndOfFile.
  virtual void Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
                    Completion<size_t> done) = 0;
  // All of the data or a failure. `holder` keeps the bytes until the answer.
  virtual void Write(SSH2::SSHPacket::Bytes data, IUnknown* holder, uint64_t offset,
                     StatusCompletion done) = 0;
  // The digest of a range; a length of 0 goes to the end. A range that holds nothing, or isn't all
  // there, fails with msg::EndOfFile; files of other servers with msg::CallNotImplemented.
  virtual void Hash(const char* algorithm, uint64_t offset, uint64_t length,
                    Completion<std::vector<uint8_t>> done);

 protected:
  using SftpHandle::SftpHandle;
};

struct DirectoryEntry {
  VString name;  // UTF-8
  SSH2::SftpAttrib attributes;
};

class IDirectoryHandle : public SftpHandle {
 public:
  virtual void Open(StatusCompletion done) = 0;
  // The next entries, 50 for a count of 0. The last ones come with msg::NoMoreFiles.
  virtual void GetNextEntries(
      size_t count, std::function<void(const Status&, std::vector<DirectoryEntry>)> done) = 0;

 protected:
  using SftpHandle::SftpHandle;
};
