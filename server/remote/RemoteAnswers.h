#pragma once

#include <sys/stat.h>

#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// Between the terms of an SFTP channel and those of the virtual file system.

// Also for how a connection ended. The server's texts are cut, as some clients end their connection
// at a long reply.
Status ToStatus(const SSH2::SftpReport& report);
SSH2::SftpChannel::StatusSink ToStatusSink(StatusCompletion done);
// The completion gets attributes of that version.
SSH2::SftpChannel::StatSink ToStatSink(AttribCompletion done, uint32_t version);

// With these bits a program would run as the account of the root, or with its group. They are left
// out of what a client sets.
constexpr uint32_t kIdentityBits = S_ISUID | S_ISGID;

// Names are UTF-8 here. A server before version 4 is taken to have the bytes that a local file
// would. False, with the last error set, for a path that can't be encoded.
bool ToServerPath(const SSH2::SftpChannel& channel, VString& path);
VString FromServerPath(const SSH2::SftpChannel& channel, const VString& path);
