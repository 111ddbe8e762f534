#pragma once

#include <sys/stat.h>

#include "server/vfs/Status.h"
#include "ssh/sftp/client/SftpChannel.h"

// Translates between an SFTP channel and the virtual file system.

// Also for the reason why a connection ended.
Status ToStatus(const SSH2::SftpReport& report);
SSH2::SftpChannel::StatusSink ToStatusSink(StatusCompletion done);
// The completion gets attributes of SFTP's `version`.
SSH2::SftpChannel::StatSink ToStatSink(AttribCompletion done, uint32_t version);

// With these bits a program would run as the root's account, or with its group. So clients can't
// set them.
constexpr uint32_t kIdentityBits = S_ISUID | S_ISGID;

// Names are UTF-8 here. Servers before SFTP version 4 get the bytes that a local file would have.
// False, with the last error set, for a path that can't be encoded.
bool ToServerPath(const SSH2::SftpChannel& channel, VString& path);
VString FromServerPath(const SSH2::SftpChannel& channel, const VString& path);
