#include "keyassist/GssapiUI.h"

#include "keyassist/Questions.h"

void GssapiUI::OnReady(SSH2::IAuthenticator* method) {
  method->Begin(commandLine_.user.c_str());
}

void GssapiUI::OnFailed(const VReportMessageParams& status, SSH2::IAuthenticator* method) {
  ShowFailure(status);
  method->NextMethod();
}
