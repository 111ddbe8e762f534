#pragma once

#include <sys/ioctl.h>

#include <memory>

#include "server/interfaces/IUser.h"
#include "server/users/ProcessPipes.h"
#include "ssh/packet/SSHPacket.h"

// A pseudo-terminal that belongs to the user. Once this object is destroyed and the descriptors
// taken from it are closed, the program that was started in the terminal gets SIGHUP.
class Terminal {
 public:
  // `size` and `modes` are the client's. If it fails, returns null, with the reason in `error`.
  static std::unique_ptr<Terminal> Open(const IUser& user, const winsize& size,
                                        SSH2::SSHPacket::Bytes modes, VReportMessageParams& error);
  ~Terminal();
  Terminal(const Terminal&) = delete;
  Terminal& operator=(const Terminal&) = delete;

  const VString& GetName() const { return name_; }  // «/dev/pts/3»
  // False with the cause in the last error.
  bool SetSize(const winsize& size) { return ioctl(master_, TIOCSWINSZ, &size) == 0; }

  ProcessPipes GetProgramStreams() const { return {slave_, slave_, slave_}; }
  // The master side; the caller closes it.
  ProcessPipes TakeStreams();

 private:
  Terminal() = default;
  uint32_t Prepare(const IUser& user, const winsize& size, SSH2::SSHPacket::Bytes modes);

  int master_ = -1;
  int streams_ = -1;  // a duplicate of the master, for TakeStreams
  // Stays open: programs may leave the terminal and come back to it, to ask for a password.
  int slave_ = -1;
  VString name_;
};
