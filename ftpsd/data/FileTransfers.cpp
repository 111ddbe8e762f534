#include "ftpsd/data/FileTransfers.h"

#include "Library/VUtils/messages/PlatformMessages.h"
#include "Library/VUtils/objects/VBasicBuffer.h"
#include "ftpsd/protocol/Facts.h"
#include "ftpsd/protocol/FtpMessages.h"
#include "server/vfs/FileCalls.h"
#include "server/vfs/VfsMessages.h"

static constexpr size_t kTextBlockSize = 32 * 1024;

static Status OpenFile(VirtualFileSystem& files, const VString& path, OpenRequest request,
                       FilePointer& file) {
  request.attributes.SetType(SSH2::SftpFileType::Regular);
  HandlePointer handle;
  const Status status = file_calls::CreateFile(files, path, request, handle);
  if (!status) return status;
  file = dynamic_cast<IFileHandle*>(handle.Get());
  return file ? Status() : Status(EBADF);
}

// Up to the block's capacity. msg::EndOfFile at the end.
static Status ReadBlock(IFileHandle& file, uint64_t offset, IBuffer& block,
                        IFileHandle::Counting counting = IFileHandle::Counting::Transfer) {
  size_t count = 0;
  const Status status =
      file_calls::Read(file, {static_cast<uint8_t*>(block.GetData()), block.GetCapacity()}, block,
                       offset, counting, count);
  block.SetDataLength(count);
  return status;
}

static void CloseUnrecorded(IFileHandle& file) {
  file.SuppressAccessLog();
  (void)file.Close(0);  // nothing was written
}

// Moves `position` behind `left` bytes, counted as the network has them, or to the end of the file,
// with msg::EndOfFile. One byte is left in front of a line end of which the CR alone counts.
static Status SkipText(IFileHandle& file, uint64_t& position, uint64_t& left) {
  const auto block = MakeObject<VBasicBuffer>(kTextBlockSize);
  while (left > 0) {
    const Status status = ReadBlock(file, position, *block, IFileHandle::Counting::None);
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
  Status status = OpenFile(files, path, {.isDownload = true}, file);
  if (!status) return status;
  uint64_t position = 0, left = UINT64_MAX;
  status = SkipText(*file, position, left);
  CloseUnrecorded(*file);
  size = UINT64_MAX - left;
  return status.GetId() == msg::EndOfFile ? Status() : status;
}

// ---- Opening. ----

Status FileTransferBase::Open() {
  Status status = OpenHandle();
  if (status) status = FindPosition();
  if (status) return status;
  if (file_) CloseUnrecorded(*file_);
  files_.FireFileTrigger(request_.IsUpload(), request_.path, status.GetId());
  return status;
}

Status FileTransferBase::OpenHandle() {
  using namespace open_flag;
  if (request_.path.IsEmpty()) return Status(ENOENT);
  if (!request_.IsUpload()) {
    return OpenFile(files_, request_.path, {.isDownload = true}, file_);
  }
  const auto open = [this](uint32_t flags) {
    uint32_t access = file_access::kWriteData;
    if (request_.isText && request_.offset != 0) access |= file_access::kReadData;  // for SkipText
    return OpenFile(files_, request_.path, {.flags = flags | kBlockWrite, .access = access}, file_);
  };
  if (request_.offset != 0) {
    const Status status = open(kOpenExisting);
    return status.GetId() == ENOENT ? Status(msg::FtpOffsetInvalid) : status;
  }
  // The system finds the end anew for each write: several clients may append to one log.
  return open(request_.kind == TransferKind::Appe ? kOpenOrCreate | kAppend : +kCreateTruncate);
}

Status FileTransferBase::FindPosition() {
  if (request_.kind == TransferKind::Stor && request_.offset == 0) return {};
  // By the open file, as the user may have no right to search its folder.
  SSH2::SftpAttrib attributes(kAttributeVersion);
  const Status status = file_calls::Stat(*file_, attributes);
  // A directory opens too, and would fail only after the client was told that data is coming.
  if (IsDirectory(attributes)) return Status(EISDIR);
  if (request_.kind == TransferKind::Appe) {
    position_ = attributes.size;  // for another server that can't append
    return status;
  }
  if (request_.offset == 0) {
    if (status && !request_.isText) size_ = attributes.size;
    return {};
  }
  if (request_.isText) {
    uint64_t left = request_.offset;
    const Status found = SkipText(*file_, position_, left);
    isInLineEnd_ = left > 0;
    return found.GetId() == msg::EndOfFile ? Status(msg::FtpOffsetInvalid) : found;
  }
  position_ = request_.offset;
  return status && position_ > attributes.size ? Status(msg::FtpOffsetInvalid) : status;
}

Status FileTransferBase::Close(uint32_t reason) {
  if (reason != 0 && !request_.IsUpload()) file_->NoteUndelivered(reason);
  return file_->Close(reason);
}

// ---- Data. ----

Status Download::Move(IBuffer& block) {
  if (std::exchange(isInLineEnd_, false)) {
    ++position_;
    block.SetDataLength(0);
    block.Append("\n", 1);
    return {};
  }
  if (request_.isText && !text_) text_ = MakeObject<VBasicBuffer>(kTextBlockSize);
  IBuffer& read = request_.isText ? *text_ : block;
  const Status status = ReadBlock(*file_, position_, read);
  position_ += read.GetDataLength();
  if (!status || !request_.isText) return status;

  block.SetDataLength(0);
  ConvertToNetworkText(AsText(read), block);
  return {};
}

Status Upload::Move(IBuffer& block) {
  auto data = VUnknownPointer<IBuffer>::Retain(&block);
  if (request_.isText) {
    data = MakeObject<VBasicBuffer>(0);
    converter_.Convert(AsText(block), *data);
  }
  return Write(*data);
}

Status Upload::Write(IBuffer& data) {
  const std::span bytes(static_cast<const uint8_t*>(data.GetData()), data.GetDataLength());
  if (bytes.empty()) return {};
  const uint64_t offset = std::exchange(position_, position_ + bytes.size());
  return file_calls::Write(*file_, bytes, data, offset);
}
