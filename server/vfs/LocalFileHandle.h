#pragma once

#include "server/vfs/IVirtualRootBackEnd.h"
#include "server/vfs/LocalAccess.h"

// An open local file. Every operation runs its completion before it returns.
class LocalFileHandle : public IFileHandle {
 public:
  explicit LocalFileHandle(VirtualFileSystem& owner) : IFileHandle(owner) {}

  // Opens in the identity in force, which owns a new file and is used for all later operations.
  Status Open(const VString& path, const OpenRequest& request, Links links);

  void Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
            Completion<size_t> done) override;
  void Write(SSH2::SSHPacket::Bytes data, IUnknown* holder, uint64_t offset,
             StatusCompletion done) override;
  void Hash(const char* algorithm, uint64_t offset, uint64_t length,
            Completion<std::vector<uint8_t>> done) override;
  void Stat(uint32_t attributes, AttribCompletion done) override;
  void ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) override;
  Status Close(uint32_t reason) override;

 protected:
  Status ReadAt(std::span<uint8_t> buffer, uint64_t offset, Counting counting, size_t& count);
  Status CheckRegularFile() const { return Status::FromSystemResult(IsRegularFile(file_)); }
  // Between the blocks of a whole file, which may be sparse and take days to read.
  Status CheckStillWanted() const;

 private:
  void RunWithOpenersUid(const std::function<void()>& work) const;

  VFile file_;
  FileTransfer transfer_;
};
