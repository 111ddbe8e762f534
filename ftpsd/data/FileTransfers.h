#pragma once

#include "ftpsd/data/Transfer.h"
#include "ftpsd/protocol/LineEnds.h"
#include "server/vfs/VirtualFileSystem.h"

using FilePointer = VUnknownPointer<IFileHandle>;

// The number of bytes that a download in text mode sends.
Status GetTextSize(VirtualFileSystem& files, const VString& path, uint64_t& size);

// What downloads and uploads share: the open file, and where in it the transfer begins.
class FileTransferBase : public Transfer {
 public:
  FileTransferBase(VirtualFileSystem& files, const TransferRequest& request)
      : files_(files), request_(request) {}

  Status Open() final;
  std::optional<uint64_t> GetSize() const final { return size_; }
  bool IsOfFile() const final { return true; }

 protected:
  virtual Status OpenFile() = 0;
  Status GoToRestartOffset(uint64_t fileSize);

  VirtualFileSystem& files_;
  TransferRequest request_;
  FilePointer file_;
  std::optional<uint64_t> size_;
  uint64_t position_ = 0;
  // Set if the client resumes between the CR and the LF of a line end. The file has only the LF.
  bool isInLineEnd_ = false;
};

class Download final : public FileTransferBase {
 public:
  using FileTransferBase::FileTransferBase;
  Status Read(IBuffer& block) override;
  Status Close(uint32_t reason) override;

 private:
  Status OpenFile() override;

  VUnknownPointer<IBuffer> text_;  // the file's text, before its line ends are converted
};

class Upload final : public FileTransferBase {
 public:
  using FileTransferBase::FileTransferBase;
  bool IsUpload() const override { return true; }
  Status Write(IBuffer& block) override;
  Status Close(uint32_t reason) override;

 private:
  Status OpenFile() override;

  ConverterToLocalText converter_;
};
