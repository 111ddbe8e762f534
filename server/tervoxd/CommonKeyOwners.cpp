/*
 * Gathers the owners of a folder and its files in a set, then warns once for each owner but root.
 */
#include "server/tervoxd/CommonKeyOwners.h"

#include <sys/stat.h>

#include <set>

#include "Library/VUtils/log/Report.h"
#include "Library/VUtils/system/VDirectoryIterator.h"
#include "server/tervoxd/TervoxdMessages.h"
#include "ssh/sftp/SftpNames.h"

void ReportCommonKeyOwners(const VUnicodeString& folder) {
  VDirectoryIterator entries;
  // A folder that can't be opened gives no warning.
  if (folder.IsEmpty() || entries.Open(folder.c_str()) != 0) return;
  // The folder's owner counts even if no file is his.
  std::set<uid_t> owners = {entries.GetOwnStat().st_uid};
  for (VUnicodeString name; entries.Next(name);) {
    if (!entries.IsDirectory()) owners.insert(entries.GetStat().st_uid);
  }
  owners.erase(0);  // root
  for (const uid_t owner : owners) {
    Report(topic::kWarning, msg::CommonKeysOfUser, folder,
           SSH2::SftpLocalName(SSH2::SftpNameFromId(owner, /*isGroup=*/false)));
  }
}
