#pragma once

#include "server/tervoxd/auth/Authenticator.h"
#include "ssh/gssapi/GssapiLogin.h"

// "gssapi-with-mic" and its forerunner "gssapi", which exchange tokens until the context is
// complete, and "gssapi-keyex", which uses the context of the key exchange (RFC 4462).
class GssapiAuthenticator final : public Authenticator {
 public:
  GssapiAuthenticator(IAuthenticationService& service, const char* method)
      : Authenticator(service), method_(method) {}

  void Authenticate(SSH2::SSHPacket& request, IUser& user) override;
  bool HandleMethodMessage(SSH2::SSHPacket& packet) override;
  const char* GetMethodName() const override { return method_.c_str(); }

 private:
  void ChooseMechanism(SSH2::SSHPacket& request);
  bool IsForLogins(const VString& mechanism) const;  // if not, logs that
  bool AcquireServerCredentials();
  void OnToken(SSH2::SSHPacket& packet);
  void OnMic(SSH2::SSHPacket& packet);
  void OnExchangeComplete();
  void Finish();

  void Fail(const VReportMessageParams& error);
  void Refuse(int32_t topic, uint32_t reason);
  // A refused ticket isn't a guess: clients also offer the user's ticket for other accounts, and
  // the server's keytab may be wrong.
  void Refuse() { service_.AuthenticationFailed(*this, /*countFailure=*/false); }

  const VString method_;
  UserPointer user_;
  GssapiContextPointer context_;
  SSH2::SSHPacket micData_;
};

// Registers the three methods if the system has a GSSAPI provider.
void RegisterGssapiAuthenticators();
