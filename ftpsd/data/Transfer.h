#pragma once

#include <optional>

#include "Library/VUtils/objects/IBuffer.h"
#include "server/vfs/Status.h"

enum class TransferKind { List, Retr, Stor, Mlsd, Nlst, Appe };

struct TransferRequest {
  TransferKind kind;
  VString path;
  uint64_t offset = 0;  // from REST, in bytes as sent on the network; always 0 for APPE
  bool isText = false;  // TYPE A
  uint32_t facts = 0;   // for MLSD

  bool IsUpload() const { return kind == TransferKind::Stor || kind == TransferKind::Appe; }
  bool IsListing() const { return !IsUpload() && kind != TransferKind::Retr; }
};

// The file system's side of a transfer: where its data comes from, or goes to.
class Transfer {
 public:
  virtual ~Transfer() = default;

  virtual Status Open() = 0;  // after a failure, Close must not be called
  // The number of bytes to be sent, if it is known. Clients show their progress by it.
  virtual std::optional<uint64_t> GetSize() const { return {}; }
  virtual bool IsUpload() const { return false; }
  virtual bool IsOfFile() const { return false; }  // if true, Close writes a log record of the file
  // For a download or a listing: fills the block, which may grow. Returns msg::EndOfFile after the
  // last one.
  virtual Status Read(IBuffer&) { return Status(EBADF); }
  // For an upload.
  virtual Status Write(IBuffer&) { return Status(EBADF); }
  // `reason` is 0 if the transfer is complete. The log and the triggers are told of it.
  virtual Status Close(uint32_t reason) = 0;
};
