#include "Library/VUtils/system/VVolumeIterator.h"

#include <mntent.h>
#include <sys/statvfs.h>

#include <algorithm>

#include "Library/VUtils/messages/LastError.h"
#include "Library/VUtils/system/FileOperations.h"
#include "Library/VUtils/system/Paths.h"
#include "Library/VUtils/system/VFileStatus.h"
#include "Library/VUtils/text/Encoding.h"

static constexpr std::string_view kTypesWithoutFiles[] = {
    "autofs", "none",   "proc", "subfs", "kernfs", "ignore", "devfs",
    "fdesc",  "devpts", "ctfs", "mntfs", "objfs",  "fd",
};

void VVolumeIterator::Closer::operator()(FILE* table) const {
  endmntent(table);
}

VVolumeIterator::VVolumeIterator(const char* table) : table_(setmntent(table, "re")) {
  if (!table_) error_.Reset(static_cast<uint32_t>(VGetLastError()));
}

bool VVolumeIterator::Next(VolumeInformation& out) {
  out = {};
  if (!table_) return false;
  mntent entry;
  char line[4096];
  do {
    if (!getmntent_r(table_.get(), &entry, line, sizeof line)) return false;
  } while (std::ranges::find(kTypesWithoutFiles, entry.mnt_type) != std::end(kTypesWithoutFiles));

  out.device = VFileNameFromNative(entry.mnt_fsname);
  out.directory = VFileNameFromNative(entry.mnt_dir);
  out.type = VUnicodeString(entry.mnt_type);
  out.Query();
  return true;
}

bool VVolumeIterator::VolumeInformation::FromPath(const wchar_t* path) {
  *this = {};
  VUnicodeString top;
  if (!VGetRealPath(path, top, error)) return false;
  const VFileStatus status(top.c_str());
  if (!status.Exists()) return Fail();

  for (;;) {
    const VUnicodeString parent = VGetDirectoryPart(top);
    if (parent.IsEmpty()) break;
    const VFileStatus above(parent.c_str());
    if (!above.Exists()) return Fail();
    if (above.GetStat().st_dev != status.GetStat().st_dev) break;
    top = parent;
  }
  directory = top;
  return Query();
}

bool VVolumeIterator::VolumeInformation::Query() {
  isQueried = true;
  std::string native;
  struct statvfs limits;
  if (!VFileNameToNative(directory, native) || statvfs(native.c_str(), &limits) != 0) {
    return Fail();
  }
  maxNameLength = static_cast<uint32_t>(limits.f_namemax);
  return true;
}

bool VVolumeIterator::VolumeInformation::Fail() {
  error.Reset(static_cast<uint32_t>(VGetLastError()));
  return false;
}
