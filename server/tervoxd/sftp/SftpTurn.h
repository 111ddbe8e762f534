#pragma once

#include "server/tervoxd/sftp/SftpSubsystem.h"

// Pauses the channel's input while a request is in progress. A completion captures a copy, which
// also retains the subsystem; the next request is read when the last copy is destroyed.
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
