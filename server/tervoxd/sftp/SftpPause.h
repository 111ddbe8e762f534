#pragma once

#include "server/tervoxd/sftp/SftpSubsystem.h"

// Pauses the channel's input while a request is in progress. A completion captures a copy, which
// also retains the subsystem; the next request is read when the last copy is destroyed.
class SftpSubsystem::Pause {
 public:
  explicit Pause(SftpSubsystem& subsystem)
      : subsystem_(VUnknownPointer<SftpSubsystem>::Retain(&subsystem)) {
    ++subsystem_->pauses_;
    subsystem_->packets_->PauseInput();
  }
  Pause(const Pause& other) : Pause(*other.subsystem_) {}
  Pause& operator=(const Pause&) = delete;
  ~Pause() {
    if (--subsystem_->pauses_ == 0) subsystem_->packets_->ResumeInput();
  }

 private:
  const VUnknownPointer<SftpSubsystem> subsystem_;
};
