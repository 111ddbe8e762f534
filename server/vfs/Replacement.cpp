#include "server/vfs/Replacement.h"

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>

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
  CopyAccess(file);
  return file;
}

// With an access list, the mode has the most that others get there in place of what the group may.
void Replacement::CopyAccess(int file) const {
  constexpr char kList[] = "system.posix_acl_access";
  char list[4096];
  const ssize_t size = getxattr(replaced_.GetPath().c_str(), kList, list, sizeof list);
  const bool hasList = size > 0 || errno == ERANGE;
  if (hasList) {
    (void)(size > 0 && fsetxattr(file, kList, list, size, 0) == 0);
  } else {
    (void)!fremovexattr(file, kList);                    // which comes from the folder
    (void)!fchmod(file, status_.st_mode & ACCESSPERMS);  // some disks have no modes
  }
}

void Replacement::NoteVersion() {
  fstat(replaced_.GetDescriptor(), &status_);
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

bool Replacement::FindPresent(struct stat& status) const {
  return StatName(name_, status) == 0;
}
