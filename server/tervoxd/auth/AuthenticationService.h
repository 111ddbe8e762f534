#pragma once

#include "server/session/LoginFailures.h"
#include "server/tervoxd/auth/Authenticator.h"
#include "ssh/transport/Service.h"

// The service "ssh-userauth" of one session. It gives each of the client's requests to the method
// that the request names, sends the verdict, and starts the connection service once all required
// methods have succeeded.
//
// A method object serves one request. It is cancelled before the next request is read, so that no
// answer for one user can count for another.
class AuthenticationService final : public SSH2::Service, public IAuthenticationService {
 public:
  explicit AuthenticationService(SSH2::IPacketPump& pump);
  ~AuthenticationService() override { CancelMethod(); }

  // Service
  void Start() override;
  bool OnPacket(SSH2::SSHPacket& packet) override;
  bool IsIdle() override { return true; }
  void OnTransportClosed(const IReportMessageParams&) override { CancelAndCountGuess(); }

  // IAuthenticationService
  IClientSession& GetClientSession() const override { return *session_; }
  SSH2::IPacketPump& GetPacketPump() override { return pump_; }
  void AuthenticationSucceeded(Authenticator& method) override;
  void AuthenticationFailed(Authenticator& method, bool countFailure) override;
  VString GetContinueList() const override;
  bool IsKeyAwaited() const override;

 private:
  // Requests.
  void SendFileAsBanner();
  bool Dispatch(SSH2::SSHPacket& packet);
  void OnRequest(SSH2::SSHPacket& request);
  void BeginAnew(IUser& user);
  void UpdateContinueList();
  bool CanContinueWith(const VString& method) const;
  static bool TakesPassword(const VString& method);
  void LogUnavailable(const VString& method) const;
  bool AllowOrRefuse(const VString& method);  // false: the client has been refused
  void CancelMethod();

  // Verdicts.
  void LogIn(const VString& method, IUser& user);
  bool HasSucceeded(const VString& method) const;
  bool IsMoreRequired(const IUser& user) const;
  bool IsStillRequired(const VString& method) const;
  // A key that is to be saved (AutosavedKeys.h) logs in only together with the password.
  bool IsPasswordAwaited(const IUser& user) const;
  void RefuseAfterSuccess(const VString& method, IUser& user, bool countFailure = true);
  void NoteFailure(const VString& method);
  void LeaveNothingToTry();
  void CompleteLogin(const VString& method, IUser& user);
  void SendBanner(const VUnicodeString& text);
  void SendPamMessage(const IUser& user);
  void Refuse(bool countFailure);
  bool CancelAndCountGuess();  // true: the client may not try again
  void DisconnectAfterFailures();
  void DisconnectMisconfigured();
  void SendFailure(bool partialSuccess);

  SSH2::IPacketPump& pump_;
  const SessionPointer session_;
  AuthenticatorPointer method_;  // null between requests
  VArray<VString> continueList_;
  VUnicodeString userName_;  // of the client's last request
  // `proved_` has the methods that this user has passed, `succeeded_` only those after which no
  // rule refused the log-in.
  VArray<VString> proved_, succeeded_;
  bool hasPasswordFailed_ = false;
  LoginFailures failures_;  // for all user names on this connection
  uint32_t requests_ = 0;
};
