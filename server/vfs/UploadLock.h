#pragma once

#include <sys/stat.h>

#include <optional>

#include "server/vfs/LocalAccess.h"
#include "server/vfs/Status.h"

// The system's own lock on a file keeps its uploads and downloads apart.
//
// Normally an upload writes the file itself and holds the lock. If another upload has the lock, or
// if the client can't resume, as with a single HTTPS request, it writes a new file instead, which
// takes the old one's place once it is whole. So new uploads never mix, and none waits. A resumed
// upload takes no lock, and writes into the file as it is.
//
// Downloads over FTPS and HTTPS share the lock, and so does the server while it copies the file. If
// only these or a dead upload have it, an upload that the client can resume puts its new file in
// the old one's place at the beginning already, and they go on with the old one.
//
// The locks belong to the session's process and end with it. On a file system without locks, every
// file counts as unlocked.

bool LockForUpload(const VFile& file);  // false if another session has the lock

// Whether another session is uploading the file. An upload that has written nothing for 20 seconds
// counts as dead: its client may have lost the connection and be trying again, long before the
// server notices.
enum class UploadState { None, Alive, Dead };
UploadState FindUpload(const VFile& file);

// Takes the lock to send or copy the whole file. Fails with msg::FileBeingUploaded.
Status BeginDownload(const VFile& file);

// The old file whose place a new one will take.
struct ReplacedFile {
  std::optional<HeldName> name;
  struct stat status;   // from the time when the new file was made
  std::string newName;  // the new file's until it takes the place; empty if it has none
};

// Chooses, by the rule above, whether an upload that replaces the open `file` writes that file or a
// new one, which gets the same owner, permissions and access list. If the user may not put a new
// file in its place, the upload writes the old one after all, or fails with msg::FileInUse while
// another upload writes it.
//
// If `replaced` has a name afterwards, `file` is the new file. FinishReplacing gives it the old
// one's name. After a failure, GiveUpReplacing deletes it.
enum class Resuming { Possible, Impossible };  // whether the client can resume
Status BeginReplacing(VFile& file, Resuming resuming, ReplacedFile& replaced);
// All in the user's identity. A file server that is full may say so only at closing, so CloseCopy
// closes a copy of the descriptor while the upload can still be undone.
Status CloseCopy(const VFile& file);
Status FinishReplacing(const VFile& file, const ReplacedFile& replaced);
void GiveUpReplacing(const ReplacedFile& replaced);
