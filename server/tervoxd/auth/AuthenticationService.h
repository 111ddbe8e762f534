#pragma once

#include "server/session/LoginFailures.h"
#include "server/tervoxd/auth/IAuthenticator.h"
#include "ssh/transport/Service.h"

// The service "ssh-userauth" of one session. It gives each of the client's requests to the method
// that it names, answers with the verdict, and starts the connection once all that's required has
// succeeded.
//
// A method lives no longer than the request: it is cancelled before the next one is looked at, so
// that nothing said for one user can count for another.
class AuthenticationService final : public SSH2::Service, public IAuthenticationService {
 public:
  explicit AuthenticationService(SSH2::IPacketPump& pump);
  ~AuthenticationService() override { DropMethod(); }

  // Service
  void Start() override;
  bool OnPacket(SSH2::SSHPacket& packet) override;
  bool IsIdle() override { return true; }
  void OnTransportClosed(const IReportMessageParams&) override { AbandonMethod(); }

  // IAuthenticationService
  IClientSession& GetClientSession() const override { return *session_; }
  SSH2::IPacketPump& GetPacketPump() override { return pump_; }
  void AuthenticationSucceeded(IAuthenticator& method, bool accountChecked) override;
  void AuthenticationFailed(IAuthenticator& method, bool countFailure) override;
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
  bool IsForUser(const VString& method);  // else the client has its answer
  void DropMethod();

  // What becomes of them.
  void CheckLogon(const VString& method, bool accountChecked, IUser& user);
  bool HasSucceeded(const VString& method) const;
  bool IsMoreRequired(const IUser& user) const;
  bool IsStillRequired(const VString& method) const;
  bool IsPasswordAwaited(const IUser& user) const;  // so that his key can be saved
  void RefuseAfterAll(const VString& method, IUser& user, bool countFailure = true);
  void NoteFailure(const VString& method);
  void LeaveNothingToTry();
  void CompleteLogin(const VString& method, IUser& user);
  void SendBanner(const VUnicodeString& text);
  void SendPamMessage(const IUser& user);
  void Refuse(bool countFailure);
  bool AbandonMethod();  // true when the client may try no more
  void DisconnectAfterFailures();
  void DisconnectUnconfigured();
  void SendFailure(bool partialSuccess);

  SSH2::IPacketPump& pump_;
  const SessionPointer session_;
  AuthenticatorPointer method_;  // at work
  VArray<VString> continueList_;
  VUnicodeString userName_;    // as the client gave it last
  VArray<VString> succeeded_;  // for that user
  VArray<VString> proved_;     // the same; his account may still have refused him
  bool hasPasswordFailed_ = false;
  LoginFailures failures_;  // for all of them
  uint32_t requests_ = 0;
};
