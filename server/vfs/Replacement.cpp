#include "server/vfs/Replacement.h"

#include <fcntl.h>
#include <unistd.h>

#include "Library/VUtils/system/Retry.h"
#include "server/vfs/NameCalls.h"
#include "server/vfs/VfsMessages.h"

Replacement::Replacement(const VString& path, Links links)
    : name_(path, links), replaced_(path, links, O_NOFOLLOW) {
  if (!name_ || !replaced_ || fstat(replaced_.GetDescriptor(), &status_) != 0) return;
  isAllowed_ = S_ISREG(status_.st_mode) && LetsGo(name_.GetFolder(), status_, status_);
}

int Replacement::Create() {
  made_ = MakeFreeName("upload");
  const int file = Retry([&] {
    return openat(name_.GetFolder(), made_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC,
                  S_IRUSR | S_IWUSR);
  });
  if (file == -1) return file;
  // Who isn't in the group has to leave the file to his own.
  (void)!fchown(file, -1, status_.st_gid);
  (void)!fchmod(file, status_.st_mode & ACCESSPERMS);  // some disks have no modes
  return file;
}

Status Replacement::TakeName() {
  const int folder = name_.GetFolder();
  Status status(msg::UploadedFileGone);
  if (IsUnchanged(folder, name_.GetName(), status_)) {
    status =
        Status::FromSystemResult(renameat(folder, made_.c_str(), folder, name_.GetName()) == 0);
  }
  if (!status) Discard();
  return status;
}

void Replacement::Discard() {
  Unlink(name_.GetFolder(), made_.c_str());
}
