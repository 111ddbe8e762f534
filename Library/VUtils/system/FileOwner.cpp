#include "Library/VUtils/system/FileOwner.h"

#include <sys/sysmacros.h>

#include <cstdlib>
#include <fstream>
#include <string>

#include "Library/VUtils/system/VFileStatus.h"

// A line of mountinfo:
// «45 27 0:54 / /mnt rw … - fuse.sshfs ann@host: rw,user_id=1000,group_id=1000».
uid_t FindOwner(const struct stat& status) {
  if (major(status.st_dev) != 0) return status.st_uid;  // a disk, which users can't mount
  constexpr std::string_view kMounter = ",user_id=";
  const std::string volume =
      std::to_string(major(status.st_dev)) + ":" + std::to_string(minor(status.st_dev)) + " ";
  std::ifstream mounts("/proc/self/mountinfo");
  for (std::string line; std::getline(mounts, line);) {
    const size_t third = line.find(' ', line.find(' ') + 1) + 1;
    if (line.compare(third, volume.size(), volume) != 0) continue;
    const size_t mounter = line.rfind(kMounter);  // the names before it may hold anything
    if (mounter == std::string::npos) break;
    const auto user =
        static_cast<uid_t>(std::strtoul(line.c_str() + mounter + kMounter.size(), nullptr, 10));
    return user != 0 ? user : status.st_uid;
  }
  return status.st_uid;
}

bool IsWrittenByRootAlone(int folder) {
  struct stat status, below = {};
  std::string path = ".";
  // In a folder above, as in /tmp, the sticky bit is enough: users can't rename what belongs to
  // others there. In the folder itself they could make links.
  for (mode_t harmless = 0; fstatat(folder, path.c_str(), &status, 0) == 0; harmless = S_ISVTX) {
    // The topmost folder is its own parent, but so is that of a disk that is being unmounted.
    if (IsSameFile(status, below)) return stat("/", &below) == 0 && IsSameFile(status, below);
    const bool isShared = status.st_mode & (S_IWGRP | S_IWOTH) && !(status.st_mode & harmless);
    if (isShared || FindOwner(status) != 0) return false;
    below = status;
    path += "/..";
  }
  return false;
}
