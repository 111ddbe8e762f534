#pragma once

#include <sys/ioctl.h>

#include <memory>

#include "server/interfaces/IUser.h"
#include "server/users/ProcessPipes.h"
#include "ssh/packet/SSHPacket.h"

// A pseudo-terminal of the user's. When it and the streams taken from it are gone, whoever still
// works on it is hung up.
class Terminal {
 public:
  // As the client wants it, with his terminal modes. Null with the reason in `error`.
  static std::unique_ptr<Terminal> Open(const IUser& user, const winsize& size,
                                        SSH2::SSHPacket::Bytes modes, VReportMessageParams& error);
  ~Terminal();
  Terminal(const Terminal&) = delete;
  Terminal& operator=(const Terminal&) = delete;

  const VString& GetName() const { return name_; }  // «/dev/pts/3»
  // False with the cause in the last error.
  bool SetSize(const winsize& size) { return ioctl(master_, TIOCSWINSZ, &size) == 0; }

  ProcessPipes GetProgramStreams() const { return {slave_, slave_, slave_}; }
  // Our side of them, to be closed by the caller.
  ProcessPipes TakeStreams();

 private:
  Terminal() = default;
  uint32_t Prepare(const IUser& user, const winsize& size, SSH2::SSHPacket::Bytes modes);

  int master_ = -1;
  int streams_ = -1;  // the same again
  // Stays open: programs may leave the terminal and come back to it, to ask for a password.
  int slave_ = -1;
  VString name_;
};
