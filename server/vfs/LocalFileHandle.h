#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"
#include "server/vfs/LocalAccess.h"
#include "server/vfs/UploadLock.h"

// An open local file. Every operation runs its completion before it returns.
class LocalFileHandle : public IFileHandle {
 public:
  explicit LocalFileHandle(VirtualFileSystem& owner) : IFileHandle(owner) {}

  // Opens the file as the user whose identity is in force. That user owns a new file, and all later
  // operations run as that user.
  Status Open(const VString& path, const OpenRequest& request, Links links);

  void Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
            Completion<size_t> done) override;
  void WriteData(SSH2::SSHPacket::Bytes data, uint64_t offset, StatusCompletion done) override;
  void Sync(StatusCompletion done) override;
  Status CutOffRest() override;
  void Hash(const char* algorithm, uint64_t offset, uint64_t length,
            Completion<std::vector<uint8_t>> done) override;
  void Stat(uint32_t attributes, AttribCompletion done) override;
  void ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) override;
  Status Close(uint32_t reason) override;

 protected:
  Status ReadAt(std::span<uint8_t> buffer, uint64_t offset, Counting counting, size_t& count);
  Status CheckRegularFile() const { return Status::FromSystemResult(IsRegularFile(file_)); }
  // Fails once the session is ending. Asked between the blocks of a file that is read as a whole: a
  // sparse one can take days.
  Status CheckStillWanted() const;

 private:
  // Cheaper than RunAsOpener, and enough for reading and writing the open file.
  void RunWithOpenersUid(const std::function<void()>& work) const;

  Status OpenFile(const char* path, uint32_t access, const OpenRequest& request);
  Status BeginWithExistingFile(const OpenRequest& request);
  Status BeginWriting(uint64_t offset);
  bool WouldHideLoss(uint64_t size) const;
  bool HasLostName() const;
  void TakeCurrentName();
  void DeletePart() const;

  VFile file_;
  bool isDeletedWhenBroken_ = false;
  // The client has opened the file without emptying it. If its first write is at offset 0, it
  // replaces the file all the same.
  bool mayBeReplacing_ = false;
  // If that write was refused, the open file may be another client's upload, and isn't changed.
  Status begun_;
  // Set only with OpenRequest::keepsContent: where the client's data ends. Close cuts off the old
  // content behind it.
  std::optional<uint64_t> writtenEnd_;
  ReplacedFile replaced_;  // if this has a name, Close gives it to the open file
};
