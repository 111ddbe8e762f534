/*
 * Judges a file by the owner and mode in its status.
 */
#include "server/session/RootOnlyFile.h"

#include "Library/VUtils/system/VFileStatus.h"

bool IsRootOnlyFile(const wchar_t* path) {
  const VFileStatus status(path);
  // The mask 077 covers group and others: 0600 passes, 0640 doesn't.
  return status.Exists() && status.GetStat().st_uid == 0 && (status.GetStat().st_mode & 077) == 0;
}
