#pragma once

#include <utmpx.h>

#include <memory>

#include "server/interfaces/IClientSession.h"

// Who works on a terminal, as the system tells it (utmp, wtmp) while this lives.
class LoginRecord {
 public:
  LoginRecord(IClientSession& session, const VString& terminal, pid_t process);
  ~LoginRecord();
  LoginRecord(const LoginRecord&) = delete;
  LoginRecord& operator=(const LoginRecord&) = delete;

 private:
  void Write();
  void ResolveHost(IClientSession& session);

  const std::shared_ptr<utmpx> record_ = std::make_shared<utmpx>();
};

void SetWtmpFileForTests(const char* path);
