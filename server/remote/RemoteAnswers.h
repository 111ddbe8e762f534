#pragma once

#include <sys/stat.h>

#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// Translates between an SFTP channel and the virtual file system.

// `report` tells how a request ended, or why a connection did.
Status ToStatus(const SSH2::SftpReport& report);
SSH2::SftpChannel::StatusSink ToStatusSink(StatusCompletion done);
// The completion gets the attributes as `version` of SFTP has them.
SSH2::SftpChannel::StatSink ToStatSink(AttribCompletion done, uint32_t version);

// A program with these bits would run as the account with which the daemon logs in to the server,
// or with its group. So clients can't set them on files.
constexpr uint32_t kSetIdBits = S_ISUID | S_ISGID;

// Paths are UTF-8 in this daemon. A server that doesn't use UTF-8 gets the bytes that a local
// file's name would have. ToServerPath returns false, with the last error set, if a path has no
// such form.
bool ToServerPath(const SSH2::SftpChannel& channel, VString& path);
VString FromServerPath(const SSH2::SftpChannel& channel, const VString& path);
