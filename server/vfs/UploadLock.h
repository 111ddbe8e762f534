#pragma once

#include <sys/stat.h>

#include <optional>

#include "server/vfs/LocalAccess.h"
#include "server/vfs/Status.h"

// What keeps uploads and downloads of one file apart: the system's own lock on it.
//
// An upload writes the file itself and holds the lock. It writes a new file aside, which takes the
// place once it is whole, in two cases: another upload has the lock; or it comes over HTTPS, where
// no client can resume, and would replace a file. So uploads never mix, and none waits.
//
// Downloads over FTPS and HTTPS share the lock. If only they have it, an upload puts a new file in
// its place at once, and they go on with the old one.
//
// Locks belong to the process, which is the session, and end with it. A file system without locks
// counts as unlocked.

bool LockForUpload(const VFile& file);  // false: another session has it

// Whether another session uploads the file. After its connection has died, a client may try again
// long before the server notices: an upload that has written nothing for 20 seconds is dead.
enum class UploadState { None, Alive, Dead };
UploadState FindUpload(const VFile& file);

// For a file that is to be read as a whole. Fails with msg::FileBeingUploaded.
Status BeginDownload(const VFile& file);

// The file that a new one will replace, as it was at first.
struct ReplacedFile {
  std::optional<HeldName> name;
  struct stat status;
};

// Chooses, by the rule above, whether an upload that replaces the open `file` writes that file or a
// new one, which gets the same owner, permissions and access list. If `replaced` has a name
// afterwards, TakePlace has to follow. Fails with msg::FileInUse if another upload has the lock and
// the user may not replace the file.
enum class Resuming { Possible, Impossible };  // whether the client can resume
Status BeginReplacing(VFile& file, Resuming resuming, ReplacedFile& replaced);
Status TakePlace(const VFile& file, const ReplacedFile& replaced);  // in the user's identity
