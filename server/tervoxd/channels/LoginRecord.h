#pragma once

#include <utmpx.h>

#include <memory>

#include "server/interfaces/IClientSession.h"

// A terminal's entry in utmp and wtmp: logged in on construction, logged out on destruction.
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
