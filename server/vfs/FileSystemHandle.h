#pragma once

#include <vector>

#include "server/interfaces/IClientSession.h"
#include "server/vfs/FileTransfer.h"
#include "server/vfs/Status.h"

class VirtualFileSystem;

// A file or directory that a client has open. Its system calls run as the user who opened it. The
// completions of a directory run as the daemon, those of a file in the caller's identity.
class FileSystemHandle : public VUnknown<IUnknown> {
 public:
  virtual void Stat(uint32_t attributes, AttribCompletion done) = 0;
  void SetStat(SSH2::SftpAttrib attributes, StatusCompletion done);
  // For a file, also logs the transfer and runs its triggers. `reason` is 0 if the client closes
  // the file, else the message that says why the transfer was cut short.
  virtual Status Close(uint32_t reason) = 0;

  // The path that the log and triggers show; «host:22:/path» for a remote file.
  const VString& GetRealPath() const { return realPath_; }
  void SetRealPath(const VString& path) { realPath_ = path; }
  // Makes SetStat fail with EACCES, as the root doesn't let the user change attributes.
  void ForbidAttributeChanges() { mayChangeAttributes_ = false; }

  // Makes Close report nothing: no log line, no entry among the transferred files, no trigger.
  void SuppressReport() { suppressesReport_ = true; }
  // Makes Close run no trigger. It still writes the log line.
  void SuppressTriggers() { suppressesTriggers_ = true; }

 protected:
  explicit FileSystemHandle(VirtualFileSystem& owner);
  ~FileSystemHandle() override;

  // Does the work of SetStat, which has removed the times if clients may not set them.
  virtual void ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) = 0;

  // The opener is the user whose identity is in force.
  void RememberOpener();
  void RunAsOpener(const std::function<void()>& work) const;
  // Whether a trigger will get the path of a file that was transferred whole. If not, Close is
  // spared the system calls that find out where the file lies by now.
  bool NeedsCurrentPath() const;
  // Called when a file is closed: writes the log and runs triggers unless they are suppressed.
  void ReportTransfer(const FileTransfer& transfer, uint32_t reason) const;

  const VUnknownPointer<VirtualFileSystem> owner_;
  UserPointer user_;  // the opener; null for the daemon itself

 private:
  VString realPath_;
  bool mayChangeAttributes_ = true;
  bool suppressesReport_ = false;
  bool suppressesTriggers_ = false;
};

using HandlePointer = VUnknownPointer<FileSystemHandle>;

class IFileHandle : public FileSystemHandle {
 public:
  enum class Counting { Transfer, None };  // whether the log counts the bytes as sent

  // Completes with the number of bytes read; `buffer` must stay valid until then. A read at the
  // end fails with msg::EndOfFile.
  virtual void Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
                    Completion<size_t> done) = 0;
  // Writes all of `data` or fails. The failure of a remote file may come later, from the next
  // write, Confirm or Close. The bytes need to be valid during the call only.
  void Write(SSH2::SSHPacket::Bytes data, uint64_t offset, StatusCompletion done);
  // Completes once all that was written is stored, with the first failure that the client hasn't
  // been told of. A local file has none, as each write tells its own.
  virtual void Confirm(StatusCompletion done) { done({}); }
  // Like Confirm, but waits until the data outlasts a power cut, as far as the disk or the other
  // server can tell.
  virtual void Sync(StatusCompletion done) { Confirm(std::move(done)); }
  // Cuts off what the client hasn't written over, for a file that was opened with
  // OpenRequest::keepsContent. Close does so, too. But cutting changes the file's times, so a
  // caller that sets or reads them calls this first.
  virtual Status CutOffRest() { return {}; }
  // To be called if the whole file was read, but no read has failed with msg::EndOfFile.
  void NoteEnd() { transfer_.reachedEnd = true; }
  // To be called if not all that was read has reached the client. The download has then failed.
  void NoteUndelivered(uint32_t error) {
    transfer_.reachedEnd = false;
    transfer_.lastError = error;
  }
  bool IsNew() const { return isNew_; }  // whether the open has created the file
  void SetNew(bool isNew) { isNew_ = isNew; }
  bool HasBeenWritten() const { return hasWritten_ || transfer_.bytesReceived > 0; }
  // The digest of a range; a length of 0 means up to the end. A range that is empty or exceeds the
  // file fails with msg::EndOfFile, a remote file with msg::CallNotImplemented.
  virtual void Hash(const char* algorithm, uint64_t offset, uint64_t length,
                    Completion<std::vector<uint8_t>> done);

 protected:
  using FileSystemHandle::FileSystemHandle;

  // The work of Write.
  virtual void WriteData(SSH2::SSHPacket::Bytes data, uint64_t offset, StatusCompletion done) = 0;
  // The error that the log shows for a failed write.
  virtual uint32_t ToLossError(const Status& status) const { return status.GetId(); }

  FileTransfer transfer_;
  bool isNew_ = false;
  bool hasWritten_ = false;  // set by remote files only, whose bytes are counted at the end
};

struct DirectoryEntry {
  VString name;  // UTF-8
  SSH2::SftpAttrib attributes;
};

// A client's request to be told of a directory's changes.
struct WatchRequest {
  bool includesSubtree = false;
  uint32_t filter = 0, bufferSize = 0;
};

class IDirectoryHandle : public FileSystemHandle {
 public:
  virtual void Open(StatusCompletion done) = 0;
  // Called instead of Open. No directory can do this yet: it fails with msg::CallNotImplemented.
  virtual void WatchChanges(const WatchRequest& request, StatusCompletion done);
  // Completes with up to `count` further entries; 0 stands for kUsualCount. The last batch comes
  // with msg::NoMoreFiles.
  static constexpr size_t kUsualCount = 50;
  virtual void GetNextEntries(
      size_t count, std::function<void(const Status&, std::vector<DirectoryEntry>)> done) = 0;

 protected:
  using FileSystemHandle::FileSystemHandle;
};
