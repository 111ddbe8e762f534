#include "server/tervoxd/channels/Terminal.h"

#include <fcntl.h>
#include <grp.h>
#include <pty.h>
#include <sys/stat.h>
#include <unistd.h>

#include <utility>

#include "server/interfaces/SessionLog.h"
#include "server/tervoxd/channels/ChannelMessages.h"
#include "server/tervoxd/channels/TerminalModes.h"

std::unique_ptr<Terminal> Terminal::Open(const IUser& user, const winsize& size,
                                         SSH2::SSHPacket::Bytes modes,
                                         VReportMessageParams& error) {
  std::unique_ptr<Terminal> terminal(new Terminal);
  const uint32_t failure = terminal->Prepare(user, size, modes);
  if (failure == 0) return terminal;
  error = MakeSessionMessage(user, failure);
  if (failure == msg::TerminalOwnerNotSet) error.AddInsert(user.GetUserName());
  AddInsert(error, ErrorText());
  return nullptr;
}

Terminal::~Terminal() {
  for (const int end : {master_, streams_, slave_}) {
    if (end != -1) close(end);
  }
}

ProcessPipes Terminal::TakeStreams() {
  const int stream = std::exchange(streams_, -1);
  return {stream, stream, -1};
}

static gid_t GetTerminalGroup(const IUser& user) {
  const group* const entry = getgrnam("tty");
  return entry ? entry->gr_gid : user.GetGid();
}

// Returns 0, or the message of what failed, with the cause in the last error.
uint32_t Terminal::Prepare(const IUser& user, const winsize& size, SSH2::SSHPacket::Bytes modes) {
  if (openpty(&master_, &slave_, nullptr, nullptr, &size) != 0 ||
      fcntl(master_, F_SETFD, FD_CLOEXEC) != 0 || fcntl(slave_, F_SETFD, FD_CLOEXEC) != 0 ||
      (streams_ = fcntl(master_, F_DUPFD_CLOEXEC, 0)) == -1) {
    return msg::TerminalNotAllocated;
  }
  name_ = ttyname(slave_);
  if (name_.IsEmpty()) return msg::TerminalNotAllocated;

  termios attributes;
  if (tcgetattr(slave_, &attributes) != 0) return msg::TerminalModesNotRead;
  ApplyTerminalModes(modes, attributes);
  if (tcsetattr(slave_, TCSANOW, &attributes) != 0) return msg::TerminalModesNotSet;

  constexpr mode_t kWritableForGroup = 0620;  // «write» and «wall» run with the group tty
  if (fchown(slave_, user.GetUid(), GetTerminalGroup(user)) != 0) return msg::TerminalOwnerNotSet;
  return fchmod(slave_, kWritableForGroup) == 0 ? 0 : msg::TerminalRightsNotSet;
}
