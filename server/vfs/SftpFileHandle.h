#pragma once

#include "Library/VUtils/system/VFile.h"
#include "server/vfs/IVirtualRootBackEnd.h"

// A file of this machine. All its operations are done when they return.
class SftpFileHandle : public IFileHandle {
 public:
  explicit SftpFileHandle(VirtualFileSystem& owner) : IFileHandle(owner) {}

  // In the identity of the user, whose file it will be if it is created.
  Status Open(const VString& path, const OpenRequest& request);

  void Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
            Completion<size_t> done) override;
  void Write(SSH2::SSHPacket::Bytes data, IUnknown* holder, uint64_t offset,
             StatusCompletion done) override;
  void Hash(const char* algorithm, uint64_t offset, uint64_t length,
            Completion<std::vector<uint8_t>> done) override;
  void Stat(uint32_t attributes, AttribCompletion done) override;
  void SetStat(const SSH2::SftpAttrib& attributes, StatusCompletion done) override;
  Status Close(uint32_t reason) override;

 protected:
  Status ReadAt(std::span<uint8_t> buffer, uint64_t offset, Counting counting, size_t& count);

 private:
  VFile file_;
  FileTransfer transfer_;
};
