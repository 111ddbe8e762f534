#pragma once

#include "server/tervoxd/sftp/SftpSubsystem.h"

// A request's turn. The next one waits for its end, when the last copy is gone: those who are to
// send the answer later hold one, and with it the subsystem.
class SftpSubsystem::Turn {
 public:
  explicit Turn(SftpSubsystem& subsystem)
      : subsystem_(VUnknownPointer<SftpSubsystem>::Retain(&subsystem)) {
    ++subsystem_->turns_;
    subsystem_->packets_->PauseInput();
  }
  Turn(const Turn& other) : Turn(*other.subsystem_) {}
  Turn& operator=(const Turn&) = delete;
  ~Turn() {
    if (--subsystem_->turns_ == 0) subsystem_->packets_->ResumeInput();
  }

 private:
  const VUnknownPointer<SftpSubsystem> subsystem_;
};
