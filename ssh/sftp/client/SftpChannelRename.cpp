// Renaming. Before version 5, RENAME never overwrites.

#include <unistd.h>

#include <cerrno>

#include "Library/VUtils/system/Paths.h"
#include "ssh/client/ServerText.h"
#include "ssh/sftp/client/SftpChannel.h"

namespace SSH2 {

// Renames files, also over an existing one where the protocol has no means for it. With
// kOverwrite, the extension "posix-rename" is preferred below version 5, and later versions get
// the flags in RENAME itself. Otherwise a plain RENAME is tried first, and only if it fails over
// an existing file does ReplaceFile move that file away and try again.
void SftpChannel::Rename(const VString& from, const VString& to, uint32_t flags, StatusSink sink) {
  if (!(flags & kOverwrite)) return SendRename(from, to, flags, std::move(sink));
  if (info_.hasPosixRename && (version_ < 5 || options_.usesPosixRename)) {
    SSHPacket data;
    data.PutString(from);
    data.PutString(to);
    // The make of server that uses CR LF expects them.
    if (pump_.Has(kCrLfServer)) data.PutUInt32(flags);
    return ExtendedForStatus("posix-rename@openssh.com", data, std::move(sink));
  }
  if (version_ >= 5) return SendRename(from, to, flags, std::move(sink));

  const auto self = SftpChannelPointer::Retain(this);
  SendRename(from, to, flags, [=](const SftpReport& renamed) {
    // With equal names, setting the target aside would take away the source itself.
    if (renamed == 0 || renamed == ENOENT || from == to) return sink(renamed);
    // LSTAT looks at a symbolic link itself, so a link at the target is replaced and not what it
    // leads to.
    self->LStat(to, 0, [=](const SftpReport&, const std::optional<SftpAttrib>& target) {
      const bool isFile = target && target->type != SftpFileType::Directory &&
                          target->type != SftpFileType::Unknown;
      if (isFile) {
        self->ReplaceFile(from, to, sink);
      } else {
        sink(renamed);
      }
    });
  });
}

void SftpChannel::SendRename(const VString& from, const VString& to, uint32_t flags,
                             StatusSink sink) {
  if (version_ < 2) return SendForStatus({}, std::move(sink));  // fails, as there is no request
  pump_.Trace(kLevelEvents, L"SEND : Rename %1 to %2", DecodeServerText(from),
              DecodeServerText(to));
  const SSHPacketPointer request = Begin(SSH_FXP_RENAME);
  request->PutString(from);
  request->PutString(to);
  if (version_ >= 5) request->PutUInt32(flags);
  SendForStatus(request, std::move(sink));
}

// The old file is set aside, and comes back when the new one can't take its place.
void SftpChannel::ReplaceFile(const VString& from, const VString& to, const StatusSink& sink) {
  // For "/x/b" this gives "/x/.replaced-<process>-<time>". Staying in the target's folder keeps
  // the renames within one directory.
  const VString name(".replaced-" + std::to_string(getpid()) + "-" +
                     std::to_string(VGetSystemTimeAsFileTime()));
  const VString folder = VGetDirectoryPart(to);
  const VString aside = folder.IsEmpty() ? name : VCombinePath(folder, name);

  const auto self = SftpChannelPointer::Retain(this);
  SendRename(to, aside, 0, [=](const SftpReport& setAside) {
    if (setAside != 0) return sink(setAside);
    self->SendRename(from, to, 0, [=](const SftpReport& renamed) {
      // The sink hears how the second rename went, once the removal or the move back has been
      // answered.
      const auto finish = [=](const SftpReport&) { sink(renamed); };
      renamed == 0 ? self->Remove(aside, finish) : self->SendRename(aside, to, 0, finish);
    });
  });
}

}  // namespace SSH2
