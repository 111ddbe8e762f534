#pragma once

#include "server/remote/ReadAhead.h"
#include "server/remote/WriteBehind.h"
#include "server/vfs/IVirtualRootBackEnd.h"

// An open file of a remote root. A write completes before the server has answered it. If the server
// then refuses it, reads and writes fail until Confirm or Close has told the client. After the
// connection is lost, all calls fail, even if the root has connected again.
class RemoteSftpFileHandle final : public IFileHandle {
 public:
  // `file` was opened as `request` says, and had `size` bytes then.
  RemoteSftpFileHandle(VirtualFileSystem& owner, SSH2::SftpHandlePointer file,
                       const OpenRequest& request, uint64_t size, RemoteTrafficPointer traffic);

  void Read(std::span<uint8_t> buffer, uint64_t offset, Counting counting,
            Completion<size_t> done) override;
  void WriteData(SSH2::SSHPacket::Bytes data, uint64_t offset, StatusCompletion done) override;
  void Confirm(StatusCompletion done) override;
  void Sync(StatusCompletion done) override;
  void Stat(uint32_t attributes, AttribCompletion done) override;
  void ApplyAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done) override;
  Status Close(uint32_t reason) override;  // waits for the server's answers

 private:
  using Self = VUnknownPointer<RemoteSftpFileHandle>;

  uint32_t ToLossError(const Status& status) const override;
  void Append(std::shared_ptr<std::vector<uint8_t>> data, size_t from, uint64_t offset,
              StatusCompletion done);
  void SendAttributes(const SSH2::SftpAttrib& attributes, StatusCompletion done);
  Status CloseOnServer();

  const SSH2::SftpHandlePointer file_;
  const RemoteTrafficPointer traffic_;
  const std::shared_ptr<ReadAhead> reads_;
  const std::shared_ptr<WriteBehind> writes_;
  const bool canWrite_;
  const bool isFtpAppend_;            // an upload by APPE, which Append sends piece by piece
  std::optional<uint64_t> position_;  // only in text mode, where clients give no offsets
};
