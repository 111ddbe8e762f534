#include "server/vfs/FileCopy.h"

#include <fcntl.h>

#include <cerrno>
#include <memory>

#include "Library/VUtils/system/VFileStatus.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/UploadLock.h"

static bool CopyData(VFile& source, uint64_t size, VFile& copy, const IClientSession& session) {
  constexpr uint64_t kSmallFile = 64 << 20;
  constexpr size_t kBlockSize = 64 << 10;
  // Not on the stack: if the compiler inlines this function, each level of a copied tree would have
  // a block there.
  const auto block = std::make_unique_for_overwrite<uint8_t[]>(kBlockSize);
  for (uint64_t copied = 0; copied <= kSmallFile || !session.IsEnding();) {
    size_t count;
    if (!source.Read(block.get(), kBlockSize, &count)) return false;
    if (!copy.WriteAll(block.get(), count)) return false;
    copied += count;
    // Most files end where they did when they were opened, and are spared another read.
    if (count == 0 || (count < kBlockSize && copied == size)) return true;
  }
  errno = ECANCELED;
  return false;
}

// Prepares to replace the file that has the copy's name. That must not be the source itself.
static Status BeginReplacingByCopy(const struct stat& source, VFile& file, ReplacedFile& replaced) {
  struct stat status;
  if (!file.GetStatus(&status)) return Status::FromSystemResult(false);
  if (IsSameFile(source, status)) return Status(EACCES);
  if (!S_ISREG(status.st_mode)) return {};
  // From here on, `file` is normally a new, empty one.
  const Status begun = BeginReplacing(file, Resuming::Impossible, replaced);
  return begun ? Status::FromSystemResult(file.Truncate()) : begun;
}

Status CopyOpenFile(VFile& source, const struct stat& status, const CopyTarget& target,
                    const IClientSession& session) {
  if (const Status begun = BeginDownload(source); !begun) return begun;  // still being uploaded
  VFile copy;
  copy.AttachDescriptor(openat(target.folder, target.name,
                               O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW | O_CLOEXEC, target.mode));
  const bool isNew = copy.IsOpen();
  ReplacedFile replaced;
  if (isNew) {
    LockForUpload(copy);
  } else {
    const bool isOpen = errno == EEXIST && target.openExisting && target.openExisting(copy);
    if (!isOpen) return Status::FromSystemResult(false);
    const Status begun = BeginReplacingByCopy(status, copy, replaced);
    if (!begun) return begun;
  }
  Status copied = Status::FromSystemResult(
      CopyData(source, static_cast<uint64_t>(status.st_size), copy, session) &&
      target.setAttributes(copy.GetDescriptor()));
  if (!copied && replaced.name) GiveUpReplacing(replaced);
  if (copied && replaced.name) copied = FinishReplacing(copy, replaced);
  if (!copied && isNew) Unlink(target.folder, target.name);
  const Status closed = Status::FromSystemResult(copy.Close());
  return copied ? closed : copied;
}
