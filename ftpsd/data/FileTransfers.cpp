#include "ftpsd/data/FileTransfers.h"

#include <algorithm>

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/VfsMessages.h"

static constexpr size_t kTextBlockSize = 32 * 1024;

static Status OpenToRead(VirtualFileSystem& files, const VString& path, FilePointer& file,
                         uint64_t& size) {
  HandlePointer handle;
  SSH2::SftpAttrib attributes;
  const Status status = file_calls::Open(files, path, {.isDownload = true}, handle, attributes);
  if (!status) return status;
  file = dynamic_cast<IFileHandle*>(handle.Get());
  size = attributes.size;
  return file ? Status() : Status(EISDIR);
}

// Fills the block with up to `limit` bytes. Returns msg::EndOfFile at the end of the file.
static Status ReadBlock(IFileHandle& file, uint64_t offset, IBuffer& block, uint64_t limit,
                        IFileHandle::Counting counting) {
  const size_t size = std::min<uint64_t>(limit, block.GetCapacity());
  size_t count = 0;
  const Status status = file_calls::Read(file, {static_cast<uint8_t*>(block.GetData()), size},
                                         block, offset, counting, count);
  block.SetDataLength(count);
  return status;
}

static void CloseUnrecorded(IFileHandle& file) {
  file.SuppressReport();
  (void)file.Close(0);  // nothing was written
}

// Skips `left` bytes of the text as it is sent, where lines end with CR LF. `position` then is the
// matching place in the file, and `left` is 0. If the last skipped byte is the CR of a line end,
// `left` stays 1, and `position` is that of the LF. Returns msg::EndOfFile if the file is shorter.
static Status SkipText(IFileHandle& file, uint64_t& position, uint64_t& left) {
  const auto block = MakeObject<VBasicBuffer>(kTextBlockSize);
  while (left > 0) {
    const Status status =
        ReadBlock(file, position, *block, UINT64_MAX, IFileHandle::Counting::None);
    if (!status) return status;
    for (const char ch : AsText(*block)) {
      const uint64_t size = ch == '\n' ? 2 : 1;
      if (left < size) return {};
      left -= size;
      ++position;
    }
  }
  return {};
}

Status GetTextSize(VirtualFileSystem& files, const VString& path, uint64_t& size) {
  FilePointer file;
  Status status = OpenToRead(files, path, file, size);
  if (!status) return status;
  uint64_t position = 0, left = UINT64_MAX;
  status = SkipText(*file, position, left);
  CloseUnrecorded(*file);
  size = UINT64_MAX - left;
  return status.GetId() == msg::EndOfFile ? Status() : status;
}

// ---- Opening. ----

Status FileTransferBase::Open() {
  const Status status = request_.path.IsEmpty() ? Status(ENOENT) : OpenFile();
  if (status) return status;
  if (file_) CloseUnrecorded(*file_);
  files_.FireFileTrigger(request_.IsUpload(), request_.path, status.GetId());
  return status;
}

Status FileTransferBase::GoToRestartOffset(uint64_t fileSize) {
  Status found;
  if (request_.isText) {
    uint64_t left = request_.offset;
    found = SkipText(*file_, position_, left);
    isInLineEnd_ = left > 0;
  } else {
    position_ = request_.offset;
    if (position_ > fileSize) found = Status(msg::EndOfFile);
  }
  return found.GetId() == msg::EndOfFile ? Status(msg::FtpOffsetInvalid) : found;
}

Status Download::OpenFile() {
  uint64_t size = 0;
  const Status status = OpenToRead(files_, request_.path, file_, size);
  if (!status) return status;
  // Files in /proc have a size of 0, whatever they contain.
  if (request_.offset == 0 && !request_.isText && size > 0) size_ = size;
  return GoToRestartOffset(size);
}

Status Upload::OpenFile() {
  using namespace open_flag;
  const bool resumes = request_.offset != 0, appends = request_.kind == TransferKind::Appe;
  OpenRequest request{.flags = kCreateTruncate, .access = file_access::kWriteData};
  if (resumes) request.flags = kOpenExisting;
  // The system finds the end anew for each write: several clients may append to one log.
  if (appends) request.flags = kOpenOrCreate | kAppend;
  request.flags |= kBlockWrite;  // a new upload locks its file (UploadLock.h)
  if (resumes && request_.isText) request.access |= file_access::kReadData;  // for SkipText

  HandlePointer handle;
  Status status = file_calls::CreateFile(files_, request_.path, request, handle);
  if (resumes && status.GetId() == ENOENT) return Status(msg::FtpOffsetInvalid);
  if (!status) return status;
  file_ = dynamic_cast<IFileHandle*>(handle.Get());
  if (!file_) return Status(EISDIR);
  if (!resumes && !appends) return {};

  // Asks the open file, since the user may have no right to search its folder.
  SSH2::SftpAttrib attributes;
  status = file_calls::Stat(*file_, attributes);
  if (status && resumes) return GoToRestartOffset(attributes.size);
  position_ = attributes.size;  // counts only if a remote root's server ignores the append flag
  return status;
}

// ---- Data. ----

Status Download::Read(IBuffer& block) {
  // Stops at the size that the client was told, even if the file has grown since.
  if (size_ && position_ >= *size_) {
    file_->NoteEnd();
    return Status(msg::EndOfFile);
  }
  if (std::exchange(isInLineEnd_, false)) {
    ++position_;
    block.SetDataLength(0);
    block.Append("\n", 1);
    return {};
  }
  if (request_.isText && !text_) text_ = MakeObject<VBasicBuffer>(kTextBlockSize);
  IBuffer& read = request_.isText ? *text_ : block;
  const uint64_t left = size_ ? *size_ - position_ : UINT64_MAX;
  const Status status = ReadBlock(*file_, position_, read, left, IFileHandle::Counting::Transfer);
  position_ += read.GetDataLength();
  if (!status || !request_.isText) return status;

  block.SetDataLength(0);
  ConvertToNetworkText(AsText(read), block);
  return {};
}

Status Upload::Write(IBuffer& block) {
  auto data = VUnknownPointer<IBuffer>::Retain(&block);
  if (request_.isText) {
    data = MakeObject<VBasicBuffer>(0);
    converter_.Convert(AsText(block), *data);
  }
  const std::span bytes(static_cast<const uint8_t*>(data->GetData()), data->GetDataLength());
  if (bytes.empty()) return {};
  const uint64_t offset = std::exchange(position_, position_ + bytes.size());
  return file_calls::Write(*file_, bytes, offset);
}

// ---- The end. ----

Status Download::Close(uint32_t reason) {
  if (reason != 0) file_->NoteUndelivered(reason);
  return file_->Close(reason);
}

Status Upload::Close(uint32_t reason) {
  // The converter may still hold a CR at the end of the text.
  const Status last = reason == 0 ? Write(*MakeObject<VBasicBuffer>(0)) : Status();
  const Status closed = file_->Close(last ? reason : last.GetId());
  return last ? closed : last;
}
